// The layouts of pixels that screens and native bitmaps may have, told by their colour masks.
#pragma once

#include <lumenfold/pixel_maps.h>

namespace lumenfold {

struct ScreenPixelLayout {
  int depth;
  FourCharacterCode format;
  std::uint32_t bits, redMask, greenMask, blueMask;
};

/// For a format, the first row with it has the masks.
inline constexpr ScreenPixelLayout screenPixelLayouts[] = {
    {8, 8, 8, 0, 0, 0},
    {8, 8, 8, 0xFF, 0xFF, 0xFF},
    {16, pixelFormat::little555, 15, 0x7C00, 0x03E0, 0x001F},
    {16, pixelFormat::little555, 16, 0x7C00, 0x03E0, 0x001F},
    {16, 16, 16, 0x007C, 0xE003, 0x1F00},
    {16, pixelFormat::little565, 16, 0xF800, 0x07E0, 0x001F},
    {24, pixelFormat::bgr24, 24, 0xFF0000, 0xFF00, 0xFF},
    {24, 24, 24, 0xFF, 0xFF00, 0xFF0000},
    {32, pixelFormat::bgra, 32, 0xFF0000, 0xFF00, 0xFF},
    {32, pixelFormat::abgr, 32, 0xFF000000, 0xFF0000, 0xFF00},
    {32, pixelFormat::rgba, 32, 0xFF, 0xFF00, 0xFF0000},
    {32, 32, 32, 0xFF00, 0xFF0000, 0xFF000000},
};

/// Pixels of the window system's own bitmaps and screens, of which only the depth is known; 0 for
/// depths that they don't have.
constexpr FourCharacterCode usualFormat(int bits) {
  switch (bits) {
    case 1:
    case 4:
    case 8:
      return static_cast<FourCharacterCode>(bits);
    case 15:
      return pixelFormat::little555;
    case 16:
      return pixelFormat::little565;
    case 24:
      return pixelFormat::bgr24;
    case 32:
      return pixelFormat::bgra;
    default:
      return 0;
  }
}

/// Null when drawing doesn't know the layout.
constexpr const ScreenPixelLayout* findScreenLayout(std::uint32_t bits, std::uint32_t redMask,
                                                    std::uint32_t greenMask,
                                                    std::uint32_t blueMask) {
  for (const ScreenPixelLayout& each : screenPixelLayouts)
    if (each.bits == bits && each.redMask == redMask && each.greenMask == greenMask &&
        each.blueMask == blueMask)
      return &each;
  return nullptr;
}

}  // namespace lumenfold
