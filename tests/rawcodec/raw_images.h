// Uncompressed test images, and what worlds show.
#pragma once

#include "support/band_requests.h"
#include "support/plain_pixels.h"
#include "support/test_images.h"

namespace lumenfold {

/// 'raw ' data of depth 32.
inline DescribedImage rawImage(const TestImage& image, std::uint8_t alpha = 0) {
  std::vector<std::uint8_t> bytes;
  // Rows follow each other without padding, so each takes 4 * width bytes.
  for (const std::uint32_t rgb : image.pixels)
    bytes.insert(bytes.end(),
                 {alpha, std::uint8_t(rgb >> 16), std::uint8_t(rgb >> 8), std::uint8_t(rgb)});
  return {rawCodecType, 32, image.width, image.height, bytes};
}

// A reference into the map of the world and not a copy: changes reach the world.
inline PixelMap& mapOf(const plain::World& world) { return **GetOffscreenPixelMap(world.port()); }
inline TestImage shownIn(const plain::World& world) { return imageOf(mapOf(world)); }

// Sets whole rows, with the padding after the last pixel.
inline void fillBytes(const plain::World& world, std::uint8_t byte) {
  const plain::Pixels& pixels = world.pixels();
  std::fill_n(pixels.base, pixels.rowBytes * (pixels.bounds.bottom - pixels.bounds.top), byte);
}

// Rectangles list top, left, bottom, right, so the height comes before the width.
constexpr Rectangle sized(int width, int height) {
  return {0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)};
}

}  // namespace lumenfold
