/*
 * Reads and writes parameter values in a values container and fills it with an effect's defaults.
 * Callers name a parameter and a side; the number of 'data' children under its atom then tells
 * whether there is a single value, a pair joined in one block, or a pair in separate parts.
 * Storing an end can turn one form into another, so the start has to be stored first. Filling
 * defaults copies the effect type, reads the parameter tree and visits each parameter, leaving
 * atoms that already exist alone.
 */
#include "controller/atom_dialogs/values.h"

#include <lumenfold/effects.h>

#include "controller/atom_dialogs/atom_dialog.h"
#include "controller/atom_dialogs/pictures.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// Of one of two values that share an atom; 0 for the types whose values don't.
std::size_t joinedSize(const AtomParameter& parameter) {
  // Two long integers share a block of 8 bytes, two colours one of 12. List values are not among
  // these types, so their pairs get separate parts.
  switch (parameter.dataType.value_or(0)) {
    case parameterData::longInteger:
    case parameterData::fixed:
      return 4;
    case parameterData::color:
      return 6;
    case parameterData::real:
      return 8;
    default:
      return 0;
  }
}

/// A child of the root, which may be missing. Changes within it leave its reference valid.
class ValueAtom {
 public:
  // The reference is looked up once, here; setData replaces it if it has to create the atom. The
  // methods for parts and children need an atom that exists.
  ValueAtom(AtomContainer values, FourCharacterCode type, AtomId id)
      : values_(values), type_(type), id_(id), atom_(childAtom(values, rootAtom, type, id)) {}
  ValueAtom(AtomContainer values, const AtomParameter& parameter)
      : ValueAtom(values, parameter.valueType, parameter.valueId) {}

  bool exists() const { return atom_ != 0; }
  AtomBytes data() const { return dataOfAtom(values_, atom_); }

  /// Its parts are its 'data' children, from 1.
  int partCount() const { return exists() ? AtomCountChildrenOfType(values_, atom_, dataAtom) : 0; }
  AtomBytes part(int index) const { return dataOfAtom(values_, partAtom(index)); }
  ErrorCode setPart(int index, const AtomBytes& bytes) const {
    return AtomSetData(values_, partAtom(index), sizeOf(bytes), bytes.data());
  }

  ErrorCode addChild(FourCharacterCode type, AtomId id, const AtomBytes& bytes) const {
    return AtomInsertChild(values_, atom_, type, id, 0, sizeOf(bytes), bytes.data(), nullptr);
  }

  ErrorCode setData(const AtomBytes& bytes) {
    if (!exists())
      return AtomInsertChild(values_, rootAtom, type_, id_, 0, sizeOf(bytes), bytes.data(), &atom_);
    // An atom has either children or data, so a pair's parts, and its 'twnt' with them, go before
    // the single value is set.
    if (partCount() > 0) AtomRemoveChildren(values_, atom_);
    return AtomSetData(values_, atom_, sizeOf(bytes), bytes.data());
  }

 private:
  static std::int32_t sizeOf(const AtomBytes& bytes) {
    return static_cast<std::int32_t>(bytes.size());
  }
  AtomReference partAtom(int index) const { return childAtomAt(values_, atom_, dataAtom, index); }

  AtomContainer values_;
  FourCharacterCode type_;
  AtomId id_;
  AtomReference atom_;
};

// ---- Pairs

ErrorCode makePair(ValueAtom& atom, const AtomParameter& parameter, const AtomBytes& end) {
  // The start is copied out first, because clearing the atom below destroys it.
  AtomBytes start = atom.data();
  // Equal values need no pair; the atom stays as it is.
  if (start == end) return noError;
  const bool joins = joinedSize(parameter) != 0;
  AtomBytes pairType(sizeof(FourCharacterCode));
  storeBigEndian(pairType.data(), joins ? *parameter.dataType : "atom"_4cc);
  // Long integers 5 and 9 become one 8-byte part, 00000005 00000009.
  if (joins) start.insert(start.end(), end.begin(), end.end());
  // Emptying the atom makes it ready for children, and creates it if it was missing.
  if (const ErrorCode error = atom.setData({})) return error;
  if (const ErrorCode error = atom.addChild("twnt"_4cc, 0, pairType)) return error;
  if (const ErrorCode error = atom.addChild(dataAtom, 1, start)) return error;
  return joins ? noError : atom.addChild(dataAtom, 0, end);
}

ErrorCode storeInJoinedPair(ValueAtom& atom, PairSide side, const AtomBytes& value) {
  AtomBytes block = atom.part(1);
  // A block that is too short for two values grows and is filled up with zeros.
  block.resize(std::max(block.size(), 2 * value.size()));
  // An end equal to the start dissolves the pair: with 5 and 9 stored, an end of 5 leaves the
  // single value 5. A start of 9 gives 9 and 9, still a pair until the end is stored.
  if (side == endSide && std::equal(value.begin(), value.end(), block.begin()))
    return atom.setData(value);
  std::ranges::copy(value, side == startSide ? block.begin() : block.end() - std::ssize(value));
  return atom.setPart(1, block);
}

ErrorCode storeInParts(ValueAtom& atom, PairSide side, const AtomBytes& value) {
  if (side == startSide) return atom.setPart(1, value);
  const int count = atom.partCount();
  bool allEqual = true;
  // Compares all parts but the last, which the new end would replace; a sole part is compared as
  // the start.
  for (int index = 1; index < std::max(count, 2); ++index) allEqual &= atom.part(index) == value;
  if (allEqual) return atom.setData(value);
  // A sole part gets a second one behind it; otherwise the last is overwritten, and any parts
  // between stay.
  return count == 1 ? atom.addChild(dataAtom, 0, value) : atom.setPart(count, value);
}

// ---- Defaults

ErrorCode copyChildren(AtomContainer description, AtomReference parent, const ValueAtom& to) {
  // Starting from 0 asks for the first child; each one found is the starting point for the next.
  AtomReference child = 0;
  while (AtomGetNextChild(description, parent, child, &child) == noError && child != 0) {
    FourCharacterCode type = 0;
    AtomId id = 0;
    AtomGetTypeAndId(description, child, &type, &id);
    if (const ErrorCode error = to.addChild(type, id, dataOfAtom(description, child))) return error;
  }
  return noError;
}

ErrorCode fillDefault(AtomContainer description, const AtomParameter& parameter,
                      AtomContainer values) {
  ValueAtom atom(values, parameter);
  // A value that is already there wins. So if two parameters name the same atom, the first one
  // visited supplies its default.
  if (!parameter.hasValue() || !parameter.dataType || !parameter.defaultAtom || atom.exists())
    return noError;
  // A default with children, such as a pair, is copied child by child into an atom that is first
  // created empty.
  if (AtomCountChildrenOfType(description, parameter.defaultAtom, 0) > 0) {
    if (const ErrorCode error = atom.setData({})) return error;
    return copyChildren(description, parameter.defaultAtom, atom);
  }
  AtomBytes value = dataOfAtom(description, parameter.defaultAtom);
  // An image default too short for a picture header is read as a colour, and a plain picture is
  // recorded from it. Missing bytes count as 0, so an empty default gives black.
  if (parameter.dataType == parameterData::image && value.size() < pictureHeaderSize) {
    if (const ErrorCode error = recordPlainPicture(storedColor(value), &value)) return error;
  }
  return atom.setData(value);
}

}  // namespace

std::optional<AtomBytes> storedValue(AtomContainer values, const AtomParameter& parameter,
                                     PairSide side) {
  const ValueAtom atom(values, parameter);
  if (!atom.exists()) return std::nullopt;
  const int count = atom.partCount();
  if (count == 0) return atom.data();
  // The end is the last part. With a single part, both sides start from the same bytes.
  AtomBytes bytes = atom.part(side == startSide ? 1 : count);
  const std::size_t size = joinedSize(parameter);
  // In a joined block the end is the last value: of 8 bytes of long integers, the last 4. The
  // start keeps the whole block, so its readers must take only the leading bytes.
  if (side == endSide && count == 1 && size != 0 && bytes.size() > size)
    bytes.erase(bytes.begin(), bytes.end() - static_cast<std::ptrdiff_t>(size));
  return bytes;
}

ErrorCode AtomDialogStoreValue(AtomContainer values, const AtomParameter& parameter, PairSide side,
                               const AtomBytes& value) {
  ValueAtom atom(values, parameter);
  const int count = atom.partCount();
  // Without parts, the start simply replaces the data, and the end is compared with that data to
  // decide whether a pair is needed.
  if (count == 0) return side == startSide ? atom.setData(value) : makePair(atom, parameter, value);
  if (count == 1 && joinedSize(parameter) != 0) return storeInJoinedPair(atom, side, value);
  return storeInParts(atom, side, value);
}

ErrorCode storeSingleValue(AtomContainer values, const AtomParameter& parameter,
                           const AtomBytes& value) {
  return ValueAtom(values, parameter).setData(value);
}

ErrorCode copyEffectType(AtomContainer description, AtomContainer values) {
  const ValueAtom type(description, effectTypeAtom, 1);
  // A description without a type is no error here; the values then keep whatever type they had.
  return type.exists() ? ValueAtom(values, effectTypeAtom, 1).setData(type.data()) : noError;
}

ErrorCode AtomDialogFillDefaults(AtomContainer description, AtomContainer values) {
  AtomParameters parameters;
  if (const ErrorCode error = copyEffectType(description, values)) return error;
  if (const ErrorCode error = readParameters(description, &parameters)) return error;
  // The walk also reaches the members of groups and stops at the first error, with the defaults
  // filled so far left in place.
  return AtomDialogWalkParameters(parameters, [&](const AtomParameter& parameter) {
    return fillDefault(description, parameter, values);
  });
}

}  // namespace lumenfold
