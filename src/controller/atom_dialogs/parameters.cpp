/*
 * Reads the parameters described in an atom container into a tree, and answers questions about
 * each one. readParameters starts a reader at the root; for each 'type' atom of a level it reads
 * the atoms beside it that have the same id, then goes down into the data of a group. An
 * unreadable type, too many parameters or too deep nesting ends the reading with parameterError,
 * while a short or absent kind or range only marks the parameter incomplete. Ranges are kept as
 * stored and decoded on request, so the size checks and the accessors must agree on where each
 * number lies.
 */
#include "controller/atom_dialogs/parameters.h"

#include <bit>

#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// A damaged container may name one group many times.
constexpr int mostParameters = 4096, deepestNesting = 32;

// Kind, flags and the two numbers about dependents take 4 bytes each: 16 with dependents, 8 where
// flags are needed, otherwise 4.
std::size_t neededKindSize(const AtomParameter& parameter) {
  using namespace parameterKind;
  if (parameter.hasDependents()) return 16;
  constexpr FourCharacterCode withFlags[] = {header, line,   checkBox, radioButtons,
                                             popUp,  slider, swatch};
  return std::ranges::count(withFlags, parameter.kind) != 0 ? 8 : 4;
}

std::size_t neededRangeSize(const AtomParameter& parameter) {
  using namespace parameterKind;
  const FourCharacterCode kind = parameter.kind;
  if (kind == checkBox) return 4;
  if (kind == textField) return 8;
  if (kind == swatch) return 12;
  if (kind == popUp && parameter.flags & parameterFlag::storesText) return 4;
  if (!parameter.isField() && kind != slider && kind != popUp && kind != radioButtons) return 0;
  // The decimals follow the three numbers of a range: at byte 12 after longs, making 16 bytes, and
  // at byte 24 after doubles, making 28.
  const std::size_t decimals = kind == slider || kind == fixedField || kind == doubleField ? 4 : 0;
  if (parameter.dataType == parameterData::longInteger) return 12;
  if (parameter.dataType == parameterData::fixed) return 12 + decimals;
  if (parameter.dataType == parameterData::real) return 24 + decimals;
  return 4;
}

class DescriptionReader {
 public:
  explicit DescriptionReader(AtomContainer description) : description_(description) {}

  ErrorCode readAll(AtomReference parent, int depth, AtomParameters& parameters) {
    const int count = AtomCountChildrenOfType(description_, parent, "type"_4cc);
    // The total runs over the whole tree, so a group reached twice counts twice. It is tested
    // before the resize, so an excessive count allocates nothing.
    if (depth > deepestNesting || (total_ += count) > mostParameters) return parameterError;
    // Sized once, before the loop takes references to its elements; the recursion fills only the
    // members of one.
    parameters.resize(count);
    for (int index = 0; index < count; ++index) {
      AtomParameter& parameter = parameters[index];
      const AtomReference type =
          AtomFindChildByIndex(description_, parent, "type"_4cc, index + 1, &parameter.id);
      if (!readType(dataOfAtom(description_, type), parameter)) return parameterError;
      readOthers(parent, parameter);
      if (!parameter.isGroup) continue;
      const AtomReference data = find(parent, dataAtom, parameter.id);
      if (const ErrorCode error = readAll(data, depth + 1, parameter.members)) return error;
    }
    return noError;
  }

 private:
  AtomReference find(AtomReference parent, FourCharacterCode type, AtomId id) const {
    return childAtom(description_, parent, type, id);
  }

  static bool readType(const AtomBytes& bytes, AtomParameter& parameter) {
    BigEndianReader in(bytes);
    parameter.valueType = in.u32();
    parameter.valueId = in.i32();
    parameter.isNeverPair = in.u32() & 1;
    parameter.label = charactersOf(in.take(in.u8()));
    return !in.failed();
  }

  // Reads first and checks the size afterwards, since the size needed depends on the kind and
  // flags just read.
  static bool readKind(const AtomBytes& bytes, AtomParameter& parameter) {
    BigEndianReader in(bytes);
    parameter.kind = in.u32();
    parameter.flags = in.u32();
    parameter.dependentsId = in.i32();
    parameter.comparedWith = in.i32();
    return bytes.size() >= neededKindSize(parameter);
  }

  void readOthers(AtomReference parent, AtomParameter& parameter) const {
    const auto own = [&](FourCharacterCode type) { return find(parent, type, parameter.id); };
    const auto numberOf = [&](AtomReference atom) {
      return storedNumberOfAtom(description_, atom).value_or(0);
    };
    // Comes first, because the tests of the range below go by the kind and flags.
    parameter.isIncomplete = !readKind(dataOfAtom(description_, own("ditl"_4cc)), parameter);
    parameter.defaultAtom = own("dflt"_4cc);
    parameter.use = numberOf(own("use "_4cc));
    if (const AtomReference data = own(dataAtom)) {
      parameter.dataType = numberOf(data);
      // A data atom with children makes a group, and readAll then reads these as its members.
      parameter.isGroup = AtomCountChildrenOfType(description_, data, 0) > 0;
    }
    if (!parameter.hasValue()) return;
    const AtomReference range = own("rang"_4cc);
    parameter.range = dataOfAtom(description_, range);
    // A missing range is tested by itself, since a kind that needs 0 bytes would pass the size
    // test without one.
    if (range == 0 || !parameter.dataType || parameter.range.size() < neededRangeSize(parameter))
      parameter.isIncomplete = true;
    if (parameter.dataType == parameterData::listed || parameter.kind == parameterKind::popUp ||
        parameter.kind == parameterKind::radioButtons)
      readChoices(parameter);
  }

  /// A list ends with its data, whatever its count says.
  void readChoices(AtomParameter& parameter) const {
    // The range's first number is the id of a list at the root, so several parameters can share
    // one list.
    const AtomBytes list =
        dataOfAtom(description_, find(rootAtom, "enum"_4cc, parameter.rangeLong(0)));
    BigEndianReader in(list);
    for (std::int32_t count = in.i32(); count > 0; --count) {
      const std::int32_t value = in.i32();
      const std::string_view name = charactersOf(in.take(in.u8()));
      if (in.failed()) return;
      parameter.choices.push_back({value, std::string(name)});
    }
  }

  const AtomContainer description_;
  int total_ = 0;
};

}  // namespace

bool AtomParameter::isField() const {
  using namespace parameterKind;
  return kind == textField || kind == longField || kind == fixedField || kind == doubleField;
}

bool AtomParameter::hasDependents() const {
  using namespace parameterKind;
  // For other kinds the flag is ignored, and so their shorter kind data is accepted.
  return flags & parameterFlag::hasDependents &&
         (kind == slider || kind == checkBox || kind == popUp || kind == radioButtons);
}

int AtomParameter::itemCount() const {
  return kind == parameterKind::radioButtons ? static_cast<int>(choices.size()) : 1;
}

std::span<const PairSide> AtomParameter::sides() const {
  static constexpr PairSide both[] = {startSide, endSide};
  // Item 0 means that none was recorded. An end item without a start item gives no sides.
  return std::span(both).first(items[startSide] == 0 ? 0 : items[endSide] == 0 ? 1 : 2);
}

std::int32_t AtomParameter::rangeLong(int index) const {
  BigEndianReader in(range);
  in.seek(index * sizeof(std::int32_t));
  return in.i32();
}

// Counts in steps of 8 bytes where rangeLong counts in 4, so index 1 starts at byte 8.
double AtomParameter::rangeReal(int index) const {
  BigEndianReader in(range);
  in.seek(index * sizeof(double));
  return std::bit_cast<double>(in.u64());
}

std::int32_t AtomParameter::decimals() const {
  return rangeLong(dataType == parameterData::real ? 6 : 3);
}

// After an error, out keeps what was read until then.
ErrorCode readParameters(AtomContainer description, AtomParameters* out) {
  out->clear();
  return DescriptionReader(description).readAll(rootAtom, 0, *out);
}

}  // namespace lumenfold
