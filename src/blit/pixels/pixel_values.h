// Rows of pixels with a number each: out of canonical words, back into them, and from one kind of
// pixel to another.
#pragma once

#include <lumenfold/colors.h>

#include <cstddef>
#include <cstdint>

namespace lumenfold {

/// Pixels of 2^depthShift bits; `first` counts from the word's top.
void unpackPixels(int depthShift, const std::uint32_t* words, int first, std::size_t count,
                  std::uint32_t* pixels);
/// The bits of the words beside the pixels become 0.
void packPixels(int depthShift, const std::uint32_t* pixels, std::size_t count, int first,
                std::uint32_t* words);

/// A pixel value repeated over 32 bits.
constexpr std::uint32_t repeatPixel(std::uint32_t value, int depthShift) {
  if (depthShift >= 5) return value;
  value &= (1u << (1 << depthShift)) - 1;
  for (int bits = 1 << depthShift; bits < 32; bits *= 2) value |= value << bits;
  return value;
}

/// What conversions look up.
struct ColorLookup {
  const std::uint32_t* table = nullptr;        // values of indices
  const std::uint32_t* indexColors = nullptr;  // colours of the destination's indices
  const std::uint8_t* cells = nullptr;         // inverse table: index nearest to a colour
  int resolution = 0;                          // its bits of a component
  std::uint32_t seed = 0;                      // of the colours that it was made for
  const std::uint8_t* greyLevels = nullptr;    // grey inverse table: index by luminance
};

/// The table's values of indices; the two rows may be one. Four at a time, so that no look-up has
/// to wait for the one before to be stored.
template <typename Index>
void lookUpIndices(const std::uint32_t* table, const Index* indices, std::size_t count,
                   std::uint32_t* out) {
  const std::size_t inFours = count & ~std::size_t{3};
  std::size_t i = 0;
  for (; i < inFours; i += 4) {
    const std::uint32_t a = table[indices[i] & 0xFF], b = table[indices[i + 1] & 0xFF],
                        c = table[indices[i + 2] & 0xFF], d = table[indices[i + 3] & 0xFF];
    out[i] = a;
    out[i + 1] = b;
    out[i + 2] = c;
    out[i + 3] = d;
  }
  for (; i < count; ++i) out[i] = table[indices[i] & 0xFF];
}

/// Converts a row in place. Colours are x-5-5-5 or x-8-8-8, as the number in the name says.
using ConvertPixels = void (*)(const ColorLookup&, std::uint32_t* pixels, std::size_t count);

void translateIndices(const ColorLookup&, std::uint32_t*, std::size_t);
void reduce8To5(const ColorLookup&, std::uint32_t*, std::size_t);
void expand5To8(const ColorLookup&, std::uint32_t*, std::size_t);
template <int Bits>
void nearestIndex(const ColorLookup&, std::uint32_t*, std::size_t);
template <int Bits>
void nearestGrey(const ColorLookup&, std::uint32_t*, std::size_t);
/// 1 (black) for dark colours, 0 for light ones.
template <int Bits>
void thresholdBit(const ColorLookup&, std::uint32_t*, std::size_t);
/// Black or white, whichever the threshold says.
template <int Bits>
void thresholdColor(const ColorLookup&, std::uint32_t*, std::size_t);
/// Asks the current device, whose clients may answer.
template <int Bits>
void matchByDevice(const ColorLookup&, std::uint32_t*, std::size_t);
/// The colours that the device's answers show.
template <int Bits>
void matchColorByDevice(const ColorLookup&, std::uint32_t*, std::size_t);

}  // namespace lumenfold
