// What atom dialogs need from outside: their resources, and descriptions of parameters.
//
//   ParameterDescription effect;
//   effect.add({.kind = "long", .label = "Count", .range = longs({0, 99, 0}), .value =
//   longs({7})});
#pragma once

#include <lumenfold/atom_containers.h>

#include <bit>
#include <vector>

#include "frame/owned_handle.h"
#include "storage/byte_order.h"
#include "support/stored_atoms.h"

namespace lumenfold {

/// Dialog 500 has OK, the pane and an item for the preview.
inline constexpr std::string_view atomDialogResources = R"(
  dialog 500 "Ripple" { bounds 60 60 430 700 window 5 hidden }
  items 500 { button 330 40 355 130 "OK"  user 42 172 358 628  user 42 12 154 160 }

  items -18902 { text 0 0 16 99 "" }
  items -18903 { control 0 0 20 99 0  text 0 0 16 99 ""  control 0 0 20 99 0 }
  items -18904 { radio 0 0 16 99 "" }
  items -18905 { text 0 0 16 99 ""  control 0 0 42 99 500  text 0 0 16 99 ""
                 control 0 0 42 99 500  text 0 0 16 99 "" }
  items -18906 { text 0 0 16 99 ""  user 0 0 16 99  text 0 0 16 99 ""  user 0 0 16 99 }
  items -18907 { checkbox 0 0 16 99 ""  checkbox 0 0 16 99 "" }
  items -18908 { user 0 0 1 99  user 0 0 16 1  user 0 0 16 1  text 0 0 16 99 "" }
  items -18909 { user 0 0 1 99 }
  items -18910 { text 0 0 16 99 ""  edit 0 0 20 99 ""  text 0 0 16 99 ""  edit 0 0 20 99 ""
                 text 0 0 16 99 "" }
  control 500 "" { bounds 0 0 42 99 definition 1632 }
  strings -18911 { "" ":" " to " ", " }
  strings -18910 { "pixl" "pixels" "pcnt" "%" }
  picture -18911 { times 3 "0000" }
  picture -18910 { times 3 "ffff" }
)";

// The length goes into one byte, so the text may have at most 255.
inline std::string counted(const std::string& text) { return char(text.size()) + text; }

// Splits a double into two 32-bit numbers, high half first: 22.125 becomes 40362000 and 00000000
// in hexadecimal.
inline std::string reals(std::initializer_list<double> values) {
  std::string bytes;
  for (const double value : values) {
    const auto bits = std::bit_cast<std::int64_t>(value);
    bytes += stored::longs({bits >> 32, bits});
  }
  return bytes;
}

/// Its value atom is 'valu' with its id; ids count from 1 in the order of adding.
struct DescribedParameter {
  // Many descriptions are written without field names, so the order of the fields matters: kind,
  // label, type, range, value, end value, flags.
  std::string kind, label;
  FourCharacterCode dataType = 2;
  std::string range;     // empty: it has no value
  std::string value;     // its default
  std::string endValue;  // not empty: a pair
  std::uint32_t flags = 0;
  AtomId dependents = 0;
  std::int32_t comparedWith = 0;
  std::string use;
  // Makes this a group. A group has no range, since its value and its members would both claim the
  // "data" atom with its id.
  std::vector<DescribedParameter> members;
};

// Builds the container as it goes. A parameter becomes several atoms under one parent, which share
// its id and differ in type.
class ParameterDescription {
 public:
  ParameterDescription() {
    AtomContainerNew(container_.place());
    insert(rootAtom, "what", 1, "test");
  }
  operator AtomContainer() const { return container_; }

  AtomReference insert(AtomReference parent, std::string_view type, AtomId id,
                       std::string_view data) const {
    AtomReference atom = 0;
    // Four bytes of `type` are read whatever its length, hence "use " with a space.
    AtomInsertChild(container_, parent, loadBigEndian<FourCharacterCode>(type.data()), id, 0,
                    static_cast<std::int32_t>(data.size()), data.data(), &atom);
    return atom;
  }

  /// The values count from the first in steps of `step`.
  void addList(AtomId id, const std::vector<std::string>& names, int first, int step) const {
    // Holds the count, then a number and a counted name in turn: In and Out from 0 in steps of 1
    // give 2, 0, "In", 1, "Out".
    std::string list = stored::longs({std::ssize(names)});
    for (const std::string& name : names)
      list += stored::longs({std::exchange(first, first + step)}) + counted(name);
    insert(rootAtom, "enum", id, list);
  }

  void add(const DescribedParameter& parameter, AtomReference parent = rootAtom) {
    using stored::longs;
    // Taken before the members are added, so a group comes before its members: Waves gets 2 and
    // Strength 3.
    const AtomId id = ++count_;
    const bool hasValue = !parameter.range.empty();
    // The number after the id is 1 for a single value and 0 for a pair.
    insert(parent, "type", id,
           (hasValue ? "valu" : "none") + longs({id, parameter.endValue.empty()}) +
               counted(parameter.label));
    insert(parent, "ditl", id,
           parameter.kind + longs({parameter.flags, parameter.dependents, parameter.comparedWith}));
    if (!parameter.use.empty()) insert(parent, "use ", id, parameter.use);
    if (hasValue) addValue(parameter, parent, id);
    if (parameter.members.empty()) return;
    // Members hang below this atom, while their ids go on counting from the group's.
    const AtomReference group = insert(parent, "data", id, "");
    for (const DescribedParameter& member : parameter.members) add(member, group);
  }

 private:
  void addValue(const DescribedParameter& parameter, AtomReference parent, AtomId id) const {
    insert(parent, "data", id, stored::longs({parameter.dataType}));
    insert(parent, "rang", id, parameter.range);
    const AtomReference value = insert(parent, "dflt", id, parameter.value);
    // A pair with equal ends is still marked as a pair in its "type" atom, but stores just the
    // default.
    if (parameter.endValue.empty() || parameter.endValue == parameter.value) return;
    // Types below 12 keep both ends in one "data" atom: Strength stores 0x4000 and 0xC000
    // together. Four-character types such as "text" are far larger numbers and use two atoms, with
    // ids 1 and 2.
    const bool joined = parameter.dataType < 12;
    insert(value, "twnt", 1, joined ? stored::longs({parameter.dataType}) : "atom");
    insert(value, "data", 1, parameter.value + (joined ? parameter.endValue : ""));
    if (!joined) insert(value, "data", 2, parameter.endValue);
  }

  OwnedHandle container_;
  // The last id given, shared by groups and members at whatever depth.
  AtomId count_ = 0;
};

/// The ids of what describeEveryKind adds.
namespace ripple {
// Has to follow the order of adding in describeEveryKind; a parameter put in between shifts the
// ids after it.
enum Id {
  remark = 1,
  waves,
  strength,
  count,
  speed,
  shape,
  edges,
  tinted,
  tint,
  color,
  opacity,
  line,
  backdrop,
  caption,
  font,
  phase,
  matrix,
  // The six cells of the matrix take 18 to 23.
  direction = 24,
  mirrored
};
}

/// For two pages of dialog 500.
inline void describeEveryKind(ParameterDescription& effect) {
  using stored::longs;
  using stored::word;
  // Values of type `fixed` count in 65536ths, so 0x4000 is 0.25 and 0xC000 is 0.75.
  constexpr FourCharacterCode fixed = 3, color = 8, real = 11, listed = "enum"_4cc;
  constexpr std::uint32_t framed = 0x20000, inColumns = 0x10000, twoColumns = 0x40000;
  // A colour is three 16-bit parts, red, green and blue; here they are FFFF, 8000 and 0.
  const std::string anyColor = longs({0, 0xFFFF, -1}), orange = longs({0xFFFF8000}) + word(0);
  // The names get 10, 20 and 30, so the value 20 of Shape below means Squares.
  effect.addList(1, {"Circles", "Squares", "Lines/Bars"}, 10, 10);
  // These get 5 to 8, the same numbers as the range of Edges below.
  effect.addList(5, {"Clamp", "Wrap", "Mirror", "Fade"}, 5, 1);
  effect.addList(2, {"In", "Out"}, 0, 1);
  effect.add({"stat", "Rings spread from the middle"});
  effect.add(
      {.kind = "divi",
       .label = "Waves",
       .flags = framed | inColumns | twoColumns,
       .members = {{.kind = "cntl",
                    .label = "Strength",
                    .dataType = fixed,
                    .range = longs({0, 1 << 16, 100 << 16, 0}),
                    .value = longs({0x4000}),
                    .endValue = longs({0xC000}),
                    .use = "pcnt"},
                   {"long", "Count", 2, longs({1, 500, 0}), longs({12})},
                   {"fixd", "Speed", fixed, longs({0x7FFFFFFF, 0x80000000, 0, 2}), longs({0x4000})},
                   {"popu", "Shape", listed, longs({1}), longs({20})},
                   {"radi", "Edges", 2, longs({5, 8, 0}), longs({7})}}});
  // Refers to the Tint group before it is added, so ripple::tint has to match the id that the next
  // call will give.
  effect.add({.kind = "chex",
              .label = "Tinted",
              .range = longs({4}),
              .value = longs({0x16}),
              .flags = 1,
              .dependents = ripple::tint,
              .comparedWith = 1});
  effect.add(
      {.kind = "divi",
       .label = "Tint",
       .flags = framed,
       .members = {{"pick", "Colour", color, anyColor, orange, word(0) + longs({0x4000FFFF})},
                   {.kind = "long",
                    .label = "Opacity",
                    .range = longs({0, 100, 0}),
                    .value = longs({20}),
                    .endValue = longs({80}),
                    .use = "pcnt"}}});
  effect.add({.kind = "line", .flags = 1});
  // Both ends are orange, which tries the pair with equal ends.
  effect.add({"imag", "Backdrop", "imag"_4cc, longs({0}), orange, orange});
  // The ends differ in length, which two separate "data" atoms allow.
  effect.add({"edit", "Caption", "text"_4cc, longs({12, 0}), counted("Calm"), counted("Storm")});
  effect.add({"popu", "Frame", "text"_4cc, longs({1}), counted("Lines/Bars"), counted("Circles"),
              0x10000});
  // Has no end value, so it is a single number; 22.125 is exact in binary.
  effect.add({.kind = "doub",
              .label = "Phase",
              .dataType = real,
              .range = reals({0, 3600, 0}) + longs({3}),
              .value = reals({22.125}),
              .use = "pixl"});
  DescribedParameter matrix{.kind = "divi", .label = "Kernel", .flags = framed, .use = "3by3"};
  // Labels the cells a to f and gives them the values -2 to 3, so a cell that is mixed up with
  // another shows.
  for (int cell = 0; cell < 6; ++cell)
    matrix.members.push_back(
        {"long", {char('a' + cell)}, 2, longs({-99, 99, 0}), longs({cell - 2})});
  effect.add(matrix);
  effect.add({"radi", "Direction", listed, longs({2}), longs({0}), longs({1})});
  effect.add({"chex", "Mirrored", 2, longs({1}), longs({0}), longs({1})});
}

}  // namespace lumenfold
