// Colour tables: their seeds, 'clut' resources, and the tables that exist without one.

#include <lumenfold/resources.h>

#include <algorithm>
#include <array>
#include <vector>

#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/ports/drawing_state.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {

// A seed stands for the contents of a table: matchIndexed rebuilds its inverse table when the two
// seeds differ. Whoever changes the colours of a table therefore needs a new one.
std::uint32_t newColorSeed() {
  constexpr std::uint32_t firstFree = 1023;  // lower ones name standard tables
  // Counted unsigned, so passing the top is defined: after 0xFFFFFFFF comes 0, which is lifted to
  // 1023 like the very first seed.
  auto seed = static_cast<std::uint32_t>(globals().lastColorSeed) + 1;
  if (seed < firstFree) seed = firstFree;
  globals().lastColorSeed = static_cast<std::int32_t>(seed);
  return seed;
}

// The record starts cleared, so seed, flags and entries are all 0 and the caller fills them in.
// Without entries lastIndex is -1. On failure the drawing error is set as well.
ColorLookupTable** newColorTable(int entries) {
  ColorLookupTable** table = newClearedRecord<ColorLookupTable>(colorTableSize(entries));
  if (!table) {
    setDrawingError(memoryFullError);
    return nullptr;
  }
  (*table)->lastIndex = static_cast<std::int16_t>(entries - 1);
  return table;
}

// Limits lastIndex to what the handle has room for: a table that claims 256 entries in space for
// 16 gives 16. Null, a handle shorter than the header and a lastIndex of -1 all give an empty
// span. The span points into the handle's memory, so it holds only until that moves.
std::span<ColorEntry> entriesOf(ColorLookupTable** table) {
  const std::int32_t length = table ? GetHandleLength(asHandle(table)) : 0;
  if (length < colorTableSize(0)) return {};
  const int room = (length - colorTableSize(0)) / static_cast<int>(sizeof(ColorEntry));
  return {(*table)->entries,
          static_cast<std::size_t>(std::clamp((*table)->lastIndex + 1, 0, room))};
}

// Besides the flags, values that are all 0 count as order by place, as they tell no entry from
// another. An empty table passes too.
bool isOrderedByPlace(const ColorLookupTable& table, std::span<const ColorEntry> entries) {
  return table.flags & (entriesInIndexOrder | entriesNamePaletteEntries) ||
         std::ranges::all_of(entries, [](const ColorEntry& entry) { return entry.value == 0; });
}

namespace {

using Colors = std::vector<RGBTriple>;

constexpr RGBTriple grey(int level) {
  const auto c = static_cast<std::uint16_t>(level);
  return {c, c, c};
}

// The order is that of the pixel values, and sixteenDarkened replaces colours by their place here.
constexpr RGBTriple sixteen[] = {whiteRGB,
                                 {0xFC00, 0xF37D, 0x052F},
                                 {0xFFFF, 0x648A, 0x028C},
                                 {0xDD6B, 0x08C2, 0x06A2},
                                 {0xF2D7, 0x0856, 0x84EC},
                                 {0x46E3, 0x0000, 0xA53E},
                                 {0x0000, 0x0000, 0xD400},
                                 {0x0241, 0xAB54, 0xEAFF},
                                 {0x1F21, 0xB793, 0x1431},
                                 {0x0000, 0x64AF, 0x11B0},
                                 {0x5600, 0x2C9D, 0x0524},
                                 {0x90D7, 0x7160, 0x3A34},
                                 grey(0xC000),
                                 grey(0x8000),
                                 grey(0x4000),
                                 blackRGB};

// Runs from black to white, while tables 1, 2, 4 and 8 begin with white.
constexpr RGBTriple eightOfPorts[] = {blackRGB,
                                      {0xFC00, 0xF37D, 0x052F},
                                      {0xF2D7, 0x0856, 0x84EC},
                                      {0xDD6B, 0x08C2, 0x06A2},
                                      {0x0241, 0xAB54, 0xEAFF},
                                      {0x0000, 0x8000, 0x11B0},
                                      {0x0000, 0x0000, 0xD400},
                                      whiteRGB};

// Only places 0, 1, 2, 12 and 13 differ from the ordinary sixteen.
Colors sixteenDarkened() {
  Colors colors(std::begin(sixteen), std::end(sixteen));
  colors[0] = {0x7FFF, 0x8000, 0x7FFF};
  colors[1] = {0x7C00, 0x737E, 0x0000};
  colors[2] = {0x7FFE, 0x0000, 0x0000};
  colors[12] = {0x3FFD, 0x4004, 0x3FFD};
  colors[13] = {0x0000, 0x0003, 0x0000};
  return colors;
}

/// A cube of six levels without its black, ramps of red, green, blue and grey, black.
Colors twoHundredFiftySix() {
  Colors colors;
  const auto cubeLevel = [](int i) { return static_cast<std::uint16_t>(0xFFFF - i * 0x3333); };
  // The index is a number of three digits in base 6, for red, green and blue, with 0 the
  // brightest. 50 is 1, 2, 2 and gives 0xCCCC, 0x9999, 0x9999. Stopping at 215 leaves out 5, 5, 5,
  // the black, which goes last: 215 + 4 * 10 + 1 = 256.
  for (int i = 0; i < 215; ++i)
    colors.push_back({cubeLevel(i / 36), cubeLevel(i / 6 % 6), cubeLevel(i % 6)});
  for (int ramp = 0; ramp < 4; ++ramp) {
    // The digits that are multiples of 3 are left out, because the cube already has those levels.
    for (const int digit : {0xE, 0xD, 0xB, 0xA, 8, 7, 5, 4, 2, 1}) {
      const auto c = static_cast<std::uint16_t>(digit * 0x1111);
      const bool all = ramp == 3;
      colors.push_back({all || ramp == 0 ? c : std::uint16_t{0},
                        all || ramp == 1 ? c : std::uint16_t{0},
                        all || ramp == 2 ? c : std::uint16_t{0}});
    }
  }
  colors.push_back(blackRGB);
  return colors;
}

Colors twoHundredFiftySixDarkened() {
  Colors colors = twoHundredFiftySix();
  // First and last index, both included. 225 and 226 are the two brightest greens of the ramps,
  // 245 to 249 the five brightest greys.
  constexpr std::size_t ranges[][2] = {{0, 25},    {36, 57},   {72, 91},   {108, 123},
                                       {144, 157}, {180, 189}, {225, 226}, {245, 249}};
  // Takes off half the scale and stops at 0: 0xFFFF becomes 0x7FFF, 0x6666 becomes 0.
  const auto darken = [](std::uint16_t& c) { c = c > 0x8000 ? c - 0x8000 : 0; };
  for (const auto& [first, last] : ranges) {
    for (std::size_t i = first; i <= last; ++i) {
      darken(colors[i].red);
      darken(colors[i].green);
      darken(colors[i].blue);
    }
  }
  return colors;
}

Colors greyRamp(int bits) {
  const int count = 1 << bits;
  Colors colors;
  // For the depths 1, 2, 4 and 8 the division leaves no remainder, so the ramp ends in exact
  // black. Two bits give steps of 21845: 65535, 43690, 21845, 0.
  for (int i = 0; i < count; ++i) colors.push_back(grey(65535 - i * (65535 / (count - 1))));
  return colors;
}

// Added to a depth: 36 is the grey ramp of four bits, 68 is table 4 suited to the highlight
// colour.
constexpr std::int16_t greyIds = 32, highlightIds = 64;  // beyond the depth

Colors standardColors(std::int16_t id) {
  switch (id) {
    case 1:
      return {whiteRGB, blackRGB};
    case 2:
      return {whiteRGB, grey(0xACAC), grey(0x5555), blackRGB};
    case 4:
      return {std::begin(sixteen), std::end(sixteen)};
    case 5:
      return sixteenDarkened();
    case 8:
      return twoHundredFiftySix();
    case 9:
      return twoHundredFiftySixDarkened();
    case greyIds + 1:
    case greyIds + 2:
    case greyIds + 4:
    case greyIds + 8:
      return greyRamp(id - greyIds);
    case 127:
      return {std::begin(eightOfPorts), std::end(eightOfPorts)};
    default:
      return {};
  }
}

/// The highlight colour finds itself or a colour near it in four- and sixteen-colour tables.
void suitHighlightColor(std::span<ColorEntry> entries) {
  const RGBTriple highlight = globals().highlightColor;
  const bool isGrey = highlight.red == highlight.green && highlight.red == highlight.blue;
  // A grey highlight leaves the four-colour table as it is. Otherwise the two middle entries make
  // room for one medium grey and the highlight itself.
  if (entries.size() == 4 && !isGrey) {
    entries[1].color = grey(0x7FFF);
    entries[2].color = highlight;
  }
  if (entries.size() != 16) return;
  // The largest difference of any one component, not their sum.
  const auto distance = [&highlight](const RGBTriple& c) {
    return std::max({std::abs(c.red - highlight.red), std::abs(c.green - highlight.green),
                     std::abs(c.blue - highlight.blue)});
  };
  std::size_t nearest = 15;
  // Runs down from the last entry and replaces only on a smaller distance, so a tie goes to the
  // higher index.
  for (std::size_t i = 15; i-- > 0;)
    if (distance(entries[i].color) < distance(entries[nearest].color)) nearest = i;
  RGBTriple& color = entries[nearest].color;
  const auto mean = [](int a, int b) { return static_cast<std::uint16_t>((a + b) >> 1); };
  // Each round halves the distance, so the loop ends after three at most, even from 0xFFFF. A
  // distance of 0x5000 needs one and ends at 0x2800.
  while (distance(color) > 0x3000)
    color = {mean(color.red, highlight.red), mean(color.green, highlight.green),
             mean(color.blue, highlight.blue)};
}

/// Null, with the result set, when there is no such table.
ColorLookupTable** makeStandardTable(std::int16_t id) {
  // Just these four ids have a highlighted form; 69, for example, stays 69 and finds no table.
  // Their colours depend on the highlight of the moment, so they get a fresh seed, while a plain
  // table has a fixed one that its copies share.
  const bool highlighted = id == 65 || id == 66 || id == 68 || id == 72;
  const auto base = static_cast<std::int16_t>(highlighted ? id - highlightIds : id);
  const Colors colors = standardColors(base);
  if (colors.empty()) {
    setDrawingError(noColorTableError);
    return nullptr;
  }
  ColorLookupTable** table = newColorTable(static_cast<int>(colors.size()));
  if (!table) return nullptr;
  const bool small = base == greyIds + 1 || base == greyIds + 2;  // the same as tables 1 and 2
  (*table)->seed =
      highlighted ? newColorSeed() : static_cast<std::uint32_t>(small ? base - greyIds : base);
  (*table)->flags = entriesInIndexOrder;
  // Only the grey ramps carry their index as value. The others keep 0 and rely on the flag for
  // their order.
  const bool numbered = base > greyIds && base <= greyIds + 8;
  for (std::size_t i = 0; i < colors.size(); ++i)
    (*table)->entries[i] = {static_cast<std::uint16_t>(numbered ? i : 0), colors[i]};
  // Comes after the filling, as it searches and changes the finished entries. Tables of 2 and 256
  // colours pass through unchanged.
  if (highlighted) suitHighlightColor(entriesOf(table));
  return table;
}

/// The caller's own table out of a resource; null with the error.
ColorLookupTable** takeResource(Handle resource, std::int16_t id) {
  const std::uint8_t attributes = GetResourceFileAttributes(ResourceHomeFileRef(resource));
  if (const ErrorCode error = LastResourceError()) {
    setDrawingError(error);
    return nullptr;
  }
  Handle table = resource;
  const bool readOnly = attributes & resourceFileReadOnly;
  // Detaching makes the resource's own handle the caller's. For a read-only file, or when
  // detaching fails, the caller gets a copy, made before the resource is freed.
  if (!readOnly) DetachResourceHandle(resource);
  if (readOnly || LastResourceError() != noError) {  // its file keeps one with unsaved changes
    table = newHandleCopy(resource);
    FreeResourceHandle(resource);
  }
  if (!table) {
    setDrawingError(memoryFullError);
    return nullptr;
  }
  // A resource handle may be purgeable, but a table on its own could not be read in again.
  MarkHandleUnpurgeable(table);
  // Tested before the cast, since seed and lastIndex would lie outside a shorter handle.
  if (GetHandleLength(table) < colorTableSize(0)) {
    DestroyHandle(table);
    setDrawingError(noColorTableError);
    return nullptr;
  }
  // Writes the count that really fits back into lastIndex, for code that reads the field directly,
  // as matchIndexed does.
  auto** colors = reinterpret_cast<ColorLookupTable**>(table);
  (*colors)->lastIndex = static_cast<std::int16_t>(std::ssize(entriesOf(colors)) - 1);
  // Only a table from a read-only file with an id below newColorSeed's first keeps its stored
  // seed. Others might share a seed with a table of different colours.
  const bool namedById = readOnly && id >= 0 && id < 1023;
  if (!namedById) (*colors)->seed = newColorSeed();
  return colors;
}

ColorLookupTable** getColorTableResource(std::int16_t id) {
  const Handle resource = LoadResourceById("clut"_4cc, id);
  // A 'clut' resource goes before the standard table of the same id. An empty handle counts as no
  // resource.
  return resource && *resource ? takeResource(resource, id) : makeStandardTable(id);
}

void disposeColorTable(ColorLookupTable** table) { destroyRecord(table); }

constexpr Implementation operations[] = {
    implements<GetColorTableResource, clearing<getColorTableResource>>(),
    implements<DisposeColorTable, clearing<disposeColorTable>>(),
    implements<NewColorSeed, clearing<newColorSeed>>(),
};
const OperationList colorTableOperations{operations};

}  // namespace
}  // namespace lumenfold
