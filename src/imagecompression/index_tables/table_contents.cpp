// What colour index tables hold: for each colour a word with a whole group of pixels.

#include <lumenfold/image_internals.h>

#include <array>

#include "drawing/colors/colors.h"
#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"

namespace lumenfold {
namespace {

constexpr std::size_t indexCount = 256;

// Components are plain integers because offsets and passed-on errors take them below 0 and above
// 255; nearestIndex clamps them at the end.
struct Color {
  int red, green, blue;

  Color operator+(Color b) const { return {red + b.red, green + b.green, blue + b.blue}; }
  Color operator-(Color b) const { return {red - b.red, green - b.green, blue - b.blue}; }
  // The weights add up to 100 and the 50 rounds: full red gives (7650 + 50) / 100 = 77.
  int brightness() const { return (30 * red + 59 * green + 11 * blue + 50) / 100; }
};

Color bytesOfColor(const RGBTriple& c) { return {c.red >> 8, c.green >> 8, c.blue >> 8}; }

// Needs an inverse table already built for the device, as its resolution determines which cell a
// colour falls into.
std::uint8_t nearestIndex(const InverseColorTable& inverse, Color c) {
  const auto held = [](int component) { return std::clamp(component, 0, 255); };
  const RGBTriple color = colorOfBytes(held(c.red), held(c.green), held(c.blue));
  return inverse.cells[cellOf(color, inverse.resolution)];
}

// ---- Groups of pixels --------------------------------------------------------------------------

/// Four rows of eight pixels; 1 is black.
std::uint32_t oneBitGroup(Color color) {
  // Seventeen steps from all black to all white, each with two black pixels fewer than the one
  // before.
  static constexpr std::uint32_t patterns[] = {
      0xFFFFFFFF, 0x77FFFFFF, 0x77FFDDFF, 0x55FFDDFF, 0x55FF55FF, 0x55BB55FF,
      0x55BB55EE, 0x55AA55EE, 0x55AA55AA, 0x11AA11AA, 0x11AA44AA, 0x00AA44AA,
      0x00AA00AA, 0x004400AA, 0x00440088, 0x00000088, 0x00000000};
  // Raises the contrast around the middle: brightness 128 becomes 176 - 48 = 128 and picks pattern
  // 8, half black. 35 and less become 0, 221 and more become 255, so dark and light areas stay
  // solid.
  const int contrasted = std::clamp((color.brightness() * 11 >> 3) - 48, 0, 255);
  // The range 0 to 255 gives 0 to 16, just the indices the patterns have.
  return patterns[(contrasted + 12) >> 4];
}

using Offsets = std::array<int, 8>;
// One offset for each 4-bit pixel of a word. These eight add up to 0, so a single word keeps the
// average brightness.
constexpr Offsets offsetsOfEight = {-56, 8, -40, 24, 40, -24, 56, -8};
// Two rows for two words. Together they hold each multiple of 4 from -32 to 28 once, which makes
// sixteen thresholds.
constexpr Offsets offsetsOfSixteen[] = {{-32, 0, -24, 8, 16, -16, 24, -8},
                                        {-20, 12, -28, 4, 28, -4, 20, -12}};

// The first offset ends up in the highest four bits.
std::uint32_t fourBitGroup(const InverseColorTable& inverse, Color color, const Offsets& offsets) {
  std::uint32_t group = 0;
  for (const int by : offsets)
    group = group << 4 | (nearestIndex(inverse, color + Color{by, by, by}) & 0xF);
  return group;
}

/// An ordered dither between the two nearest of 16 greys, of which 0 is white.
std::uint32_t greyGroup(int brightness, const Offsets& ofSixteen) {
  // Darkness in sixteenths of a grey step, from 0 for white to 240 for black. Brightness 128 gives
  // 119, which is 7 steps and 7 sixteenths.
  const int sixteenths = (255 - brightness) * 15 * 16 / 255;
  std::uint32_t group = 0;
  for (const int by : ofSixteen) {
    // Maps the offsets -32 to 28 onto 0 to 15. With 119, thresholds from 9 up give grey 8 and the
    // others grey 7. Black reaches at most 255 / 16 = 15, so a pixel never spills into its
    // neighbour.
    const int threshold = (by + 32) / 4;
    group = group << 4 | static_cast<std::uint32_t>(sixteenths + threshold) / 16;
  }
  return group;
}

/// Four pixels that pass their error on, placed so that equal ones aren't neighbours.
std::uint32_t eightBitGroup(const InverseColorTable& inverse, std::span<const ColorEntry> device,
                            Color color) {
  std::uint32_t pixel[4];
  Color error{};
  for (std::uint32_t& index : pixel) {
    index = nearestIndex(inverse, color + error);
    // An index beyond the device's colours has no known error, so the previous one is carried on.
    if (index < device.size()) error = color + error - bytesOfColor(device[index].color);
  }
  // Only the order changes, so the average colour of the four stays the same: A A B C becomes A C
  // B A, and A B A C becomes A B C A.
  if (pixel[1] == pixel[0]) {
    std::swap(pixel[1], pixel[3]);
  } else if (pixel[2] == pixel[0] || pixel[3] == pixel[1]) {
    std::swap(pixel[2], pixel[3]);
  }
  // The first pixel goes into the lowest byte, unlike the 4-bit groups, which begin at the top.
  return pixel[0] | pixel[1] << 8 | pixel[2] << 16 | pixel[3] << 24;
}

// ---- Tables for source colours -----------------------------------------------------------------

/// A table from a file may have more entries than an index can name, or fewer.
std::span<const ColorEntry> indexedEntries(ColorLookupTable** source) {
  // The span points into the source's memory and holds only while that doesn't move.
  const auto entries = entriesOf(source);
  return entries.first(std::min(entries.size(), indexCount));
}

void buildOneBitTable(ColorLookupTable** source, ColorIndexTable** table) {
  std::uint32_t* word = (*table)->words();
  // Indices the source doesn't have keep 0, which is white.
  std::fill_n(word, indexCount, 0);
  for (const ColorEntry& entry : indexedEntries(source))
    *word++ = oneBitGroup(bytesOfColor(entry.color));
}

void buildFourBitTable(InverseColorTable** inverse, ColorLookupTable** source,
                       ColorIndexTable** table) {
  // Each index has two words side by side, at 2 * index and 2 * index + 1, so the table needs room
  // for 512.
  std::uint32_t* word = (*table)->words();
  // Between the two standard grey tables the result follows from the brightness alone, without
  // lookups. Index 0 is white there, hence the count downwards.
  if ((*source)->seed == pixelFormat::grey8 && (*inverse)->seed == pixelFormat::grey4) {
    for (int brightness = 255; brightness >= 0; --brightness)
      for (const Offsets& offsets : offsetsOfSixteen) *word++ = greyGroup(brightness, offsets);
    return;
  }
  std::fill_n(word, 2 * indexCount, 0);
  for (const ColorEntry& entry : indexedEntries(source))
    for (const Offsets& offsets : offsetsOfSixteen)
      *word++ = fourBitGroup(**inverse, bytesOfColor(entry.color), offsets);
}

// Changes the first 256 words only, so it suits tables with one word for each index.
template <std::uint32_t (*Change)(std::uint32_t)>
void changeWords(ColorIndexTable** table) {
  for (std::uint32_t& word : std::span((*table)->words(), indexCount)) word = Change(word);
}
// Repeats the lowest byte: 5 becomes 0x05050505.
std::uint32_t fourTimes(std::uint32_t word) { return (word & 0xFF) * 0x01010101; }
// Repeats the lower half: 0x7C00 becomes 0x7C007C00.
std::uint32_t twice(std::uint32_t word) { return word << 16 | (word & 0xFFFF); }
std::uint32_t reversed(std::uint32_t word) { return __builtin_bswap32(word); }

// ---- The table for direct colours --------------------------------------------------------------

template <typename Group>
void fillReducedColors(ColorIndexTable** table, Group group) {
  // Copies the top bits into the low ones so that the range is filled: 31 becomes 248 + 7 = 255,
  // and 0 stays 0.
  const auto widened = [](int fiveBits) { return fiveBits << 3 | fiveBits >> 2; };
  // The word for a colour is at red * 512 + green * 16 + blue, with five bits of red and green and
  // four of blue. That makes 16384 words, and readers must form the index the same way.
  std::uint32_t* word = (*table)->words();
  for (int red = 0; red < 32; ++red)
    for (int green = 0; green < 32; ++green)
      for (int blue = 0; blue < 16; ++blue)
        *word++ = group(Color{widened(red), widened(green), blue * 17});
}

void buildDitherTable(InverseColorTable** inverse, ColorLookupTable** device,
                      ColorIndexTable** table) {
  const auto entries = entriesOf(device);
  // The number of device colours stands for the depth: 2 for one bit, 16 for four, and any other
  // number is treated as eight.
  if (entries.size() == 2) {
    fillReducedColors(table, oneBitGroup);
  } else if (entries.size() != 16) {
    fillReducedColors(table, [&](Color c) { return eightBitGroup(**inverse, entries, c); });
  } else if (isGreyDepth((*device)->seed)) {
    fillReducedColors(table,
                      [](Color c) { return greyGroup(c.brightness(), offsetsOfSixteen[0]); });
  } else {
    // A colour has just one word here, so the single row of eight offsets is used in place of the
    // two rows.
    fillReducedColors(table, [&](Color c) { return fourBitGroup(**inverse, c, offsetsOfEight); });
  }
}

constexpr Implementation operations[] = {
    implements<BuildOneBitTable, buildOneBitTable>(),
    implements<BuildFourBitTable, buildFourBitTable>(),
    implements<BuildDitherTable, buildDitherTable>(),
    implements<ReplicateEightBitTable, changeWords<fourTimes>>(),
    implements<ReplicateSixteenBitTable, changeWords<twice>>(),
    implements<SwapTableBytes, changeWords<reversed>>(),
};
const OperationList tableContentOperations{operations};

}  // namespace
}  // namespace lumenfold
