// What a pixel format code says about its pixels.
#pragma once

#include <lumenfold/pixel_maps.h>

namespace lumenfold {

struct PixelFormatSize {
  FourCharacterCode format;
  std::uint16_t bits;
};

inline constexpr PixelFormatSize pixelFormatSizes[] = {
    {1, 1},
    {2, 2},
    {4, 4},
    {8, 8},
    {pixelFormat::grey1, 1},
    {pixelFormat::grey2, 2},
    {pixelFormat::grey4, 4},
    {pixelFormat::grey8, 8},
    {16, 16},
    {24, 24},
    {32, 32},
    {"yuvs"_4cc, 16},
    {"yuvu"_4cc, 16},
    {"cmyk"_4cc, 32},
    {pixelFormat::little555, 16},
    {pixelFormat::big565, 16},
    {pixelFormat::little565, 16},
    {pixelFormat::bgr24, 24},
    {pixelFormat::bgra, 32},
    {pixelFormat::abgr, 32},
    {pixelFormat::rgba, 32},
};

/// 0 for an unknown format.
constexpr int bitsPerPixel(FourCharacterCode format) {
  for (const PixelFormatSize& each : pixelFormatSizes)
    if (each.format == format) return each.bits;
  return 0;
}

/// The pixel size stands in for a format of 0.
inline FourCharacterCode formatOf(const PixelMap& map) {
  return map.format != 0 ? map.format : map.pixelSize;
}

}  // namespace lumenfold
