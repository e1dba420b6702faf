// What a decoder knows of its destination: where the pixels lie, and which index shows a colour.
#pragma once

#include <cstddef>
#include <span>

#include "blit/pixels/pixel_layouts.h"

namespace lumenfold {

/// Pixels that a decoder may write; it touches nothing outside them.
struct PixelArea {
  std::uint8_t* base = nullptr;
  std::ptrdiff_t rowBytes = 0;
  int width = 0, height = 0;

  std::uint8_t* row(int y) const { return base + y * rowBytes; }
};

/// Pairs of pixels that share their chroma, which is unsigned in the first format.
constexpr bool isYuv(FourCharacterCode format) {
  return format == "yuvs"_4cc || format == "yuvu"_4cc;
}

/// The data of a colour index table: four bytes for each index of an image's colours, or, in an
/// inverse table, four destination indices to dither with for each colour of 5, 5 and 4 bits.
struct ColorTranslation {
  std::span<const std::uint8_t> bytes;

  bool translatesIndices() const { return bytes.size() >= 4 << 8; }
  bool translatesColors() const { return bytes.size() >= 4 << 14; }

  std::uint32_t valueOf(unsigned index) const {
    return loadPixel<std::uint32_t>(bytes.data() + 4 * index);
  }
  std::uint8_t indexOf(unsigned index) const { return bytes.data()[4 * index]; }
  const std::uint8_t* candidatesOf(unsigned color555) const {
    return bytes.data() + 4 * ((color555 & rgbBits555) >> 1);
  }
};

}  // namespace lumenfold
