// The colours of icons: labels tint them, selection darkens and disabling pales them.

#include <lumenfold/capabilities.h>

#include <algorithm>
#include <array>

#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/icons/icons.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Works out the colours icons take on for a look, which joins a label, selection and a state. The
// label tints first, then selection darkens, then disabling pales. For the standard tables,
// iconColors makes each variant on demand and keeps it in madeTables; for an icon's own colours,
// lookOfColors builds a fresh table that the caller has to dispose of. startIcons must run before
// iconColors, as it loads the standard tables from which the variants are copied, and stopIcons
// disposes of all that were kept.
struct Label {
  RGBTriple color;
  std::string_view name;
};
constexpr Label labels[] = {
    {{0x0000, 0x0000, 0x0000}, "None"},   {{0xDDDD, 0x2222, 0x2222}, "Red"},
    {{0xFFFF, 0x8888, 0x1111}, "Orange"}, {{0xEEEE, 0xCCCC, 0x1111}, "Yellow"},
    {{0x3333, 0xAAAA, 0x3333}, "Green"},  {{0x2222, 0x7777, 0xDDDD}, "Blue"},
    {{0x8888, 0x4444, 0xCCCC}, "Purple"}, {{0x8888, 0x8888, 0x8888}, "Grey"},
};
constexpr int labelCount = std::size(labels);

template <typename Combine>
constexpr RGBTriple combined(const RGBTriple& a, const RGBTriple& b, Combine combine) {
  const auto one = [&combine](std::uint32_t x, std::uint32_t y) {
    return static_cast<std::uint16_t>(combine(x, y));
  };
  return {one(a.red, b.red), one(a.green, b.green), one(a.blue, b.blue)};
}
constexpr std::uint32_t mean(std::uint32_t a, std::uint32_t b) { return (a + b) / 2; }
// The shift divides by 0x10000, not 0xFFFF, so white times white is 0xFFFE. The largest product
// still fits into 32 bits.
constexpr std::uint32_t product(std::uint32_t a, std::uint32_t b) { return a * b >> 16; }

/// A label's colour at full strength, then paled the less the brighter it is: there are few colours
/// in which it has to be told from others.
RGBTriple strengthened(const RGBTriple& label) {
  const std::uint32_t largest = std::max({label.red, label.green, label.blue});
  // Scales the largest component to 0xFFFF: 0xDDDD, 0x2222, 0x2222 becomes 0xFFFF, 0x2762, 0x2762.
  // Black has nothing to scale and would divide by zero, so it counts as white.
  const RGBTriple full =
      largest == 0 ? whiteRGB
                   : combined(label, whiteRGB, [largest](std::uint32_t c, std::uint32_t full) {
                       return c * full / largest;
                     });
  const std::uint32_t half = brightness(full) >> 5;
  const std::uint32_t strength = half + half / 4 + 0x6000;
  // A full component stays full, and one of 0 rises to what strength lacks: with a strength of
  // 0x6000 it becomes 0x9FFF.
  return combined(full, whiteRGB, [strength](std::uint32_t c, std::uint32_t full) {
    return c * strength / full + (full - strength);
  });
}

/// Eight bits have room for every colour's tint; with fewer, one entry takes the label's colour.
void tint(std::span<ColorEntry> colors, int depth, std::size_t labelled, int label) {
  const RGBTriple color = iconLabelColor(label);
  if (depth < 8) {
    colors[labelled].color = strengthened(color);
    return;
  }
  // A product would give a white first entry the whole label colour, so it gets the mean instead:
  // 0xFFFF and 0x2222 make 0x9110. In the others the product keeps black black.
  colors[0].color = combined(colors[0].color, color, mean);
  for (ColorEntry& each : colors.subspan(1)) each.color = combined(each.color, color, product);
}

void applyLook(std::span<ColorEntry> colors, int depth, std::size_t labelled,
               const IconLook& look) {
  if (look.label != 0) tint(colors, depth, labelled, look.label);
  for (ColorEntry& each : colors) {
    if (look.selected) each.color = darkenIconColor(each.color);
    if (look.state == IconLook::disabled) each.color = combined(each.color, whiteRGB, mean);
  }
}

/// Tables that were needed. The standard ones are there from the start: later, clients' files may
/// have others with their numbers.
std::array<ColorLookupTable**, 4 * 2 * labelCount> madeTables;

ColorLookupTable**& tableFor(int depth, const IconLook& look) {
  const int kind = 2 * (look.state == IconLook::disabled) + (depth < 8);
  // Disabled, 4 bits deep, label 7 and selected gives kind 3 and (3 * 8 + 7) * 2 + 1 = 63, the
  // last of 64 places. Open and offline looks share the tables of plain ones, and all depths from
  // 8 up share theirs.
  return madeTables[static_cast<std::size_t>((kind * labelCount + look.label) * 2 + look.selected)];
}

// Works on a copy, as the standard table serves the plain look and all further variants. The new
// seed keeps the copy from being taken for the original. After a failure nothing is kept, so the
// next request tries again.
ColorLookupTable** makeIconColors(int depth, const IconLook& look) {
  ColorLookupTable** standard = tableFor(depth, IconLook(0));
  auto** table =
      standard ? reinterpret_cast<ColorLookupTable**>(newHandleCopy(asHandle(standard))) : nullptr;
  if (!table) return nullptr;
  (*table)->seed = newColorSeed();
  const std::span<ColorEntry> colors = entriesOf(table);
  // In the standard tables the last entry takes the label's colour; lookOfColors has to search for
  // the darkest one.
  applyLook(colors, depth, colors.size() - 1, look);
  return table;
}

/// An icon's own colours in the order of their indices; those that it doesn't name get greys, from
/// white to black.
std::vector<ColorEntry> completed(ColorLookupTable** colors, std::size_t count) {
  const std::span<const ColorEntry> all = entriesOf(colors);
  const auto given = all.first(std::min(all.size(), count));
  const bool byPlace = !colors || isOrderedByPlace(**colors, given);
  std::vector<ColorEntry> result(count);
  std::vector<bool> named(count);
  // Goes backwards so that of several entries for one index the first wins, being written last.
  for (std::size_t i = given.size(); i-- > 0;) {
    const std::size_t place = byPlace ? i : given[i].value & 0xFF;
    if (place >= count) continue;
    result[place].color = given[i].color;
    named[place] = true;
  }
  const int greys = static_cast<int>(std::ranges::count(named, false));
  const int step = 0xFFFF / std::max(greys - 1, 1);
  int grey = 0;
  for (std::size_t i = 0; i < count; ++i) {
    if (named[i]) continue;
    // Three greys have a step of 0x7FFF and become 0xFFFF, 0x8000 and 0. The last is set to 0
    // outright, as the rounded step would leave it at 1; a single grey is therefore black.
    const auto level = static_cast<std::uint16_t>(++grey == greys ? 0 : 0xFFFF - (grey - 1) * step);
    result[i].color = {level, level, level};
  }
  return result;
}

ErrorCode getIconLabel(std::int16_t label, RGBTriple* color, CountedText name) {
  if (label < 0 || label >= labelCount) return parameterError;
  const Label& found = labels[label];
  if (color) *color = found.color;
  if (name) {
    // The text starts with its length and has no terminator: the longest names need 7 bytes.
    name[0] = static_cast<std::uint8_t>(found.name.size());
    std::ranges::copy(found.name, name + 1);
  }
  return noError;
}

constexpr Implementation operations[] = {
    implements<GetIconLabel, getIconLabel>(),
};
const OperationList iconLabelOperations{operations};

}  // namespace

IconLook::IconLook(std::int16_t transform)
    : state(static_cast<State>(transform & 3)),
      selected(transform & iconTransform::selected),
      label(transform >> 8 & 15) {
  // Four bits reach up to 15, beyond the list of labels. Such numbers count as no label, so that
  // tableFor and iconLabelColor can use the label as an index.
  if (label >= labelCount) label = 0;
}

RGBTriple iconLabelColor(int label) { return labels[label].color; }

/// Selected icons keep their hue: the weaker components lose more.
RGBTriple darkenIconColor(RGBTriple color) {
  std::uint16_t* parts[] = {&color.red, &color.green, &color.blue};
  for (std::uint16_t* each : parts) *each /= 2;
  // Sorts pointers, not values: the components stay in their places and are halved there.
  std::ranges::stable_sort(parts, {}, [](const std::uint16_t* each) { return *each; });
  const auto alike = [](const std::uint16_t* a, const std::uint16_t* b) { return *b - *a < 512; };
  const auto& [least, middle, most] = parts;
  if (alike(least, most)) return color;
  // Orange, 0xFFFF, 0x8888, 0x1111, is 0x7FFF, 0x4444, 0x0888 after the first halving and ends as
  // 0x7FFF, 0x2222, 0x0444. A middle component within 512 of the strongest is spared, as in yellow
  // hues.
  const bool halveMiddle = !alike(middle, most);
  *least /= 2;
  if (halveMiddle) *middle /= 2;
  return color;
}

// The table stays in madeTables for later calls, so callers must not dispose of it.
ColorLookupTable** iconColors(int depth, const IconLook& look) {
  ColorLookupTable**& table = tableFor(depth, look);
  if (!table) table = makeIconColors(depth, look);
  return table;
}

ColorLookupTable** lookOfColors(ColorLookupTable** colors, int depth, const IconLook& look) {
  const std::size_t count = std::size_t{1} << depth;
  std::vector<ColorEntry> all = completed(colors, count);
  // Dividing by 16 makes nearly equal dark colours count as equal, and the first of them is taken.
  const auto darkest = std::ranges::min_element(
      all, {}, [](const ColorEntry& each) { return brightness(each.color) / 16; });
  applyLook(all, depth, static_cast<std::size_t>(darkest - all.begin()), look);
  ColorLookupTable** table = newColorTable(static_cast<int>(count));
  if (!table) return nullptr;
  (*table)->seed = newColorSeed();
  (*table)->flags = entriesInIndexOrder;
  // The entries' own index values were not filled in by completed; the flag set above makes their
  // order count instead.
  std::ranges::copy(all, entriesOf(table).begin());
  return table;
}

void startIcons() {
  for (const std::int16_t depth : {8, 4})
    tableFor(depth, IconLook(0)) = GetColorTableResource(depth);
  SetCapability("icon"_4cc, 1);
}

void stopIcons() {
  for (ColorLookupTable** table : madeTables) DisposeColorTable(table);
  // Forgets the handles too, so that none is handed out after its disposal.
  madeTables = {};
}

}  // namespace lumenfold
