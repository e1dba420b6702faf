// What a run of source pixels becomes: it is read into a working format, 'BGRA' or 'L555',
// and written from there. So every format needs a reader and a few writers, not a loop for every
// other.
#pragma once

#include <lumenfold/types.h>

#include <array>

#include "blit/pixels/pixel_layouts.h"

namespace lumenfold::raw {

/// The most pixels that are converted at a time; the rows in between lie on the stack.
inline constexpr int longestRun = 1024;
using RunBuffer = std::array<std::uint8_t, 4 * longestRun>;

/// The entries of a colour index table that a conversion reads.
enum class Lookup {
  none = 0,
  translation = 256,  // a destination value for each source index
  inverse = 16384,    // four indices for each colour of 5, 5 and 4 bits
};

struct BandColors {
  const std::uint32_t* colorLookup = nullptr;
  const std::uint32_t* palette = nullptr;  // the 256 colours of an indexed destination, for blends
  RGBTriple opColor = {};                  // the weights, or the key colour
};

/// `dither` has a word for each pixel of the run; dithers.h says what it means.
using RunStep = void (*)(const std::uint8_t* from, std::uint8_t* to, int count,
                         const BandColors& colors, const std::uint32_t* dither);

struct Conversion {
  int sourceSize = 0, workingSize = 0, destinationSize = 0;  // bytes of a pixel
  RunStep read = nullptr;                                    // null: there is nothing to change
  RunStep write = nullptr;                                   // the same
  bool copies = false;      // the two steps together would only copy, or lose a bit
  bool addsDither = false;  // between the steps
  Lookup lookup = Lookup::none;

  void operator()(const std::uint8_t* from, std::uint8_t* to, int count, const BandColors& colors,
                  const std::uint32_t* dither) const;

  /// The first step alone. Answers where the working pixels are: in the buffer or in the source.
  const std::uint8_t* toWorking(const std::uint8_t* from, int count, const BandColors& colors,
                                RunBuffer& buffer) const;
  /// The second step alone, without dither.
  void fromWorking(const std::uint8_t* from, std::uint8_t* to, int count,
                   const BandColors& colors) const;
};

/// As an index of the greys: 0 is white.
constexpr std::uint8_t greyOf(std::uint32_t color) {
  const int luma = fixedLumaOf(color >> 16 & 0xFF, color >> 8 & 0xFF, color & 0xFF);
  return static_cast<std::uint8_t>(255 - ((luma + 0x8000) >> 16));
}

/// Adds each pixel's dither word to it, holding the components at 255.
void addDither(const std::uint8_t* from, std::uint8_t* to, int count, const std::uint32_t* dither);

/// From a direct format to its working format.
RunStep readerOf(FourCharacterCode format);

/// For any pair that has a loop.
Conversion conversionBetween(FourCharacterCode source, FourCharacterCode destination,
                             bool translates);

}  // namespace lumenfold::raw
