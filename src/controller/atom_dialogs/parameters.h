// The description of an effect's parameters: an atom container, big-endian. Under its root:
//
//   'what' 1    the effect's type
//   'srcs' 1    how many sources it has
//   'enum' id   a list: a count, then for each entry a value (4) and a counted name
//
// A parameter is the atoms of one id, under the root or under the 'data' atom of a group:
//
//   'type'      type and id of its value atom (4 each), flags (4), a counted label
//   'ditl'      its kind, the kind's flags, the id of the group that depends on it, and the value
//               that it is compared with for that (4 each)
//   'data'      the type of its data (4); a group has its members here
//   'rang'      long, fixed: minimum, maximum, scale, decimals (4 each)
//               double: the same, the first three of 8 bytes     colour: least and most (6 each)
//               Instead, or too, it begins with a list's id, a check box's mask, or a text's width
//               in characters and its further lines.
//   'dflt'      the default value: bytes or children
//   'use '      the key of its units; on a group, '3by3'
//
// It is read once, into a tree that also keeps where the parameters' items are.
#pragma once

#include <lumenfold/atom_containers.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "storage/contained_atoms.h"

namespace lumenfold {

using AtomBytes = std::vector<std::uint8_t>;

namespace parameterKind {
inline constexpr FourCharacterCode header = "divi"_4cc, line = "line"_4cc, remark = "stat"_4cc,
                                   checkBox = "chex"_4cc, radioButtons = "radi"_4cc,
                                   popUp = "popu"_4cc, textField = "edit"_4cc,
                                   longField = "long"_4cc, fixedField = "fixd"_4cc,
                                   doubleField = "doub"_4cc, slider = "cntl"_4cc,
                                   imageWell = "imag"_4cc, swatch = "pick"_4cc;
}

namespace parameterData {
inline constexpr FourCharacterCode longInteger = 2, fixed = 3, color = 8, real = 11,
                                   listed = "enum"_4cc, image = "imag"_4cc;
}

/// Of 'ditl'; which of them count depends on the kind.
namespace parameterFlag {
inline constexpr std::uint32_t grey = 1, hasDependents = 1, storesText = 0x10000;
inline constexpr std::uint32_t inColumns = 0x10000, framed = 0x20000, twoColumnsOfButtons = 0x40000,
                               hidesTitle = 0x80000;
}  // namespace parameterFlag

/// Both the values of a pair and their controls.
enum PairSide { startSide, endSide };

struct AtomParameter {
  static constexpr std::int32_t noMinimum = INT32_MAX, noMaximum = INT32_MIN;
  struct Choice {
    std::int32_t value;
    std::string name;
  };

  AtomId id = 0;
  FourCharacterCode valueType = 0;
  AtomId valueId = 0;
  bool isNeverPair = false;
  std::string label;
  FourCharacterCode kind = 0;
  std::uint32_t flags = 0;
  AtomId dependentsId = 0;
  std::int32_t comparedWith = 0;
  std::optional<FourCharacterCode> dataType;
  AtomBytes range;
  std::vector<Choice> choices;
  AtomReference defaultAtom = 0;
  FourCharacterCode use = 0;
  bool isGroup = false;
  std::vector<AtomParameter> members;
  /// It lacks an atom that its items need, or part of one.
  bool isIncomplete = false;

  // In a dialog
  int items[2] = {};  // its controls, or their first buttons; 0: none
  int closingItem = 0;
  std::optional<AtomBytes> contents[2];  // a well's picture, a swatch's colour

  bool hasValue() const { return valueType != "none"_4cc; }
  bool isField() const;
  bool hasDependents() const;
  /// How many items follow each other from `items[side]` on.
  int itemCount() const;
  /// Those that have a control.
  std::span<const PairSide> sides() const;

  // Of the range; 0 behind its end
  std::int32_t rangeLong(int index) const;
  double rangeReal(int index) const;
  std::int32_t decimals() const;
};

using AtomParameters = std::vector<AtomParameter>;

ErrorCode readParameters(AtomContainer description, AtomParameters* out);

/// Visits each parameter, and a group's members behind it, until a visit answers an error.
template <typename Visit>
ErrorCode AtomDialogWalkParameters(AtomParameters& parameters, const Visit& visit) {
  for (AtomParameter& each : parameters) {
    if (const ErrorCode error = visit(each)) return error;
    if (const ErrorCode error = AtomDialogWalkParameters(each.members, visit)) return error;
  }
  return noError;
}

inline constexpr FourCharacterCode dataAtom = "data"_4cc;

}  // namespace lumenfold
