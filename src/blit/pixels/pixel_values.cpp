/*
 * Takes packed canonical words apart into an array with one pixel per element, converts such
 * arrays in place between colours, indices and black and white, and packs them again. The
 * converters share one signature; those that need no tables ignore the lookup. Their parameter
 * `Bits` tells whether a direct colour has 5 or 8 bits per component. Packing masks nothing, so
 * the pixels handed to it must already fit the target depth.
 */
#include "blit/pixels/pixel_values.h"

#include <algorithm>
#include <cstring>

#include "blit/pixels/pixel_layouts.h"
#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"

namespace lumenfold {
namespace {

template <int DepthShift>
constexpr int pixelsPerWord = 32 >> DepthShift;

// Place 0 is the leftmost pixel, in the top bits: at 4 bits per pixel, place 1 of 0x12345678 is 2.
template <int DepthShift>
constexpr std::uint32_t pixelOfWord(std::uint32_t word, int place) {
  constexpr int bits = 1 << DepthShift;
  return word >> (32 - bits - place * bits) & ((1u << bits) - 1);
}

// Works in three stages: the rest of a word begun in the middle, whole words, and a tail. At 8
// bits, 7 pixels from number 6 on are two from word 1, four from word 2 and one from word 3.
template <int DepthShift>
void unpack(const std::uint32_t* words, int first, std::size_t count, std::uint32_t* pixels) {
  constexpr int perWord = pixelsPerWord<DepthShift>;
  words += first / perWord;
  first %= perWord;
  std::size_t done = 0;
  if (first != 0) {
    for (; first < perWord && done < count; ++first)
      pixels[done++] = pixelOfWord<DepthShift>(*words, first);
    ++words;
  }
  const std::size_t whole = (count - done) / perWord;
  std::uint32_t* to = pixels + done;
  for (std::size_t i = 0; i < whole; ++i)
    for (int place = 0; place < perWord; ++place)
      to[i * perWord + place] = pixelOfWord<DepthShift>(words[i], place);
  done += whole * perWord;
  // `words[whole]` is read only while pixels are still wanted, so no word behind the run is
  // touched.
  for (int place = 0; done < count; ++place)
    pixels[done++] = pixelOfWord<DepthShift>(words[whole], place);
}

template <int DepthShift>
void pack(const std::uint32_t* pixels, std::size_t count, int first, std::uint32_t* words) {
  constexpr int perWord = pixelsPerWord<DepthShift>, bits = 1 << DepthShift;
  // Starts from 0, so places of an edge word outside the run are cleared; a caller that wants to
  // keep them must merge that word itself. At 8 bits, a pixel of 0x1FF in place 1 would also set a
  // bit of place 0.
  const auto packSome = [](const std::uint32_t* from, int place, int end) {
    std::uint32_t word = 0;
    for (; place < end; ++place) word |= *from++ << (32 - bits - place * bits);
    return word;
  };
  words += first / perWord;
  first %= perWord;
  if (first != 0) {
    // A short run may end within this first word; then nothing is left for the stages below.
    const int end = static_cast<int>(std::min<std::size_t>(perWord, first + count));
    *words++ = packSome(pixels, first, end);
    pixels += end - first;
    count -= static_cast<std::size_t>(end - first);
  }
  const std::size_t whole = count / perWord;
  for (std::size_t i = 0; i < whole; ++i) {
    std::uint32_t word = 0;
    for (int place = 0; place < perWord; ++place)
      word |= pixels[i * perWord + place] << (32 - bits - place * bits);
    words[i] = word;
  }
  if (count % perWord != 0)
    words[whole] = packSome(pixels + whole * perWord, 0, static_cast<int>(count % perWord));
}

struct Components {
  std::uint32_t red, green, blue;
};

template <int Bits>
constexpr Components componentsOf(std::uint32_t color) {
  constexpr std::uint32_t mask = (1 << Bits) - 1;
  return {color >> 2 * Bits & mask, color >> Bits & mask, color & mask};
}

constexpr std::uint32_t weigh(const Components& c) { return brightness(c.red, c.green, c.blue); }

// Gives 1 while the weight is below 1 << (Bits + 3), which is 2048 for 8 bits and 256 for 5. The
// weight must stay below twice that for the answer to be 0 or 1.
template <int Bits>
constexpr std::uint32_t isDark(std::uint32_t color) {
  return 1 - (weigh(componentsOf<Bits>(color)) >> (Bits + 3));
}

}  // namespace

void unpackPixels(int depthShift, const std::uint32_t* words, int first, std::size_t count,
                  std::uint32_t* pixels) {
  switch (depthShift) {
    case 0:
      return unpack<0>(words, first, count, pixels);
    case 1:
      return unpack<1>(words, first, count, pixels);
    case 2:
      return unpack<2>(words, first, count, pixels);
    case 3:
      return unpack<3>(words, first, count, pixels);
    case 4:
      return unpack<4>(words, first, count, pixels);
    default:
      std::memcpy(pixels, words + first, count * 4);
  }
}

void packPixels(int depthShift, const std::uint32_t* pixels, std::size_t count, int first,
                std::uint32_t* words) {
  switch (depthShift) {
    case 0:
      return pack<0>(pixels, count, first, words);
    case 1:
      return pack<1>(pixels, count, first, words);
    case 2:
      return pack<2>(pixels, count, first, words);
    case 3:
      return pack<3>(pixels, count, first, words);
    case 4:
      return pack<4>(pixels, count, first, words);
    default:
      std::memcpy(words + first, pixels, count * 4);
  }
}

void translateIndices(const ColorLookup& lookup, std::uint32_t* pixels, std::size_t count) {
  lookUpIndices(lookup.table, pixels, count, pixels);
}

void reduce8To5(const ColorLookup&, std::uint32_t* pixels, std::size_t count) {
  // Cut, not rounded: 0xFF8040 becomes 0x7E08.
  for (std::size_t i = 0; i < count; ++i) pixels[i] = cutTo555(pixels[i]);
}

void expand5To8(const ColorLookup&, std::uint32_t* pixels, std::size_t count) {
  // A component of 16 becomes 0x84, and 31 becomes 0xFF.
  for (std::size_t i = 0; i < count; ++i) pixels[i] = widenedFrom555(pixels[i]);
}

template <int Bits>
void nearestIndex(const ColorLookup& lookup, std::uint32_t* pixels, std::size_t count) {
  const int resolution = lookup.resolution, cut = Bits - resolution;
  const std::uint8_t* const cells = lookup.cells;
  for (std::size_t i = 0; i < count; ++i) {
    // The top `resolution` bits of each component, red highest, number the cell: with 8 bits and
    // resolution 4, 0xFF8040 looks in cell 0xF84. The resolution must not exceed `Bits`, or the
    // shift would be negative.
    const Components c = componentsOf<Bits>(pixels[i]);
    pixels[i] =
        cells[c.red >> cut << 2 * resolution | c.green >> cut << resolution | c.blue >> cut];
  }
}

template <int Bits>
void nearestGrey(const ColorLookup& lookup, std::uint32_t* pixels, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    // 5-bit components are looked at through 8 bits: the lower ones are those of the next one.
    const std::uint32_t c = pixels[i];
    const Components seen =
        Bits == 8 ? componentsOf<8>(c) : Components{c >> 7 & 0xFF, c >> 2 & 0xFF, c << 3 & 0xFF};
    // White 0x7FFF is seen as 0xFF, 0xFF, 0xF8. Sixteen neighbouring weights share one grey level.
    pixels[i] = lookup.greyLevels[weigh(seen) >> 4];
  }
}

template <int Bits>
void thresholdBit(const ColorLookup&, std::uint32_t* pixels, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) pixels[i] = isDark<Bits>(pixels[i]);
}

template <int Bits>
void thresholdColor(const ColorLookup&, std::uint32_t* pixels, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) pixels[i] = isDark<Bits>(pixels[i]) ? 0 : 0xFFFFFF;
}

template <int Bits>
void matchByDevice(const ColorLookup&, std::uint32_t* pixels, std::size_t count) {
  constexpr std::uint32_t colorBits = Bits == 8 ? rgbBits : rgbBits555;
  // No masked colour can equal ~0u, so the first pixel asks as well.
  std::uint32_t last = ~0u, answer = 0;  // runs of one colour ask once
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t color = pixels[i] & colorBits;
    if (color != last) answer = colorToPixelValue(unpackColor(color, Bits == 8 ? 32 : 16));
    last = color;
    pixels[i] = answer;
  }
}

template <int Bits>
void matchColorByDevice(const ColorLookup& lookup, std::uint32_t* pixels, std::size_t count) {
  matchByDevice<Bits>(lookup, pixels, count);
  // The device's answer serves as an index into `indexColors`; the mask keeps it below 256.
  for (std::size_t i = 0; i < count; ++i) pixels[i] = lookup.indexColors[pixels[i] & 0xFF];
}

// The template bodies are in this file, so other files can link only to the instances listed here;
// another width needs its own lines.
template void nearestIndex<5>(const ColorLookup&, std::uint32_t*, std::size_t);
template void nearestIndex<8>(const ColorLookup&, std::uint32_t*, std::size_t);
template void nearestGrey<5>(const ColorLookup&, std::uint32_t*, std::size_t);
template void nearestGrey<8>(const ColorLookup&, std::uint32_t*, std::size_t);
template void thresholdBit<5>(const ColorLookup&, std::uint32_t*, std::size_t);
template void thresholdBit<8>(const ColorLookup&, std::uint32_t*, std::size_t);
template void thresholdColor<5>(const ColorLookup&, std::uint32_t*, std::size_t);
template void thresholdColor<8>(const ColorLookup&, std::uint32_t*, std::size_t);
template void matchByDevice<5>(const ColorLookup&, std::uint32_t*, std::size_t);
template void matchByDevice<8>(const ColorLookup&, std::uint32_t*, std::size_t);
template void matchColorByDevice<5>(const ColorLookup&, std::uint32_t*, std::size_t);
template void matchColorByDevice<8>(const ColorLookup&, std::uint32_t*, std::size_t);

}  // namespace lumenfold
