// What the fuzzers of format decompressors share. Four bytes choose the image and its destination;
// the rest is decoded twice, since frames build on each other.
#pragma once

#include <lumenfold/lumenfold.h>

#include "drawing/ports/pixel_formats.h"
#include "support/direct_bands.h"
#include "worlds.h"

namespace lumenfold {

struct FuzzedFrame {
  static constexpr std::size_t choiceBytes = 4;

  FuzzedFrame(FourCharacterCode type, std::span<const int> depths,
              std::span<const std::uint8_t> input)
      : width(1 + input[0] % 40),
        height(1 + input[1] % 16),
        codec(type, width, height, depths[input[1] / 16 % depths.size()]),
        data(input.subspan(choiceBytes)) {
    constexpr std::uint8_t scaleCodes[] = {scaleCodeSame, scaleCodeDouble, scaleCodeHalf, 0};
    constexpr std::int16_t modes[] = {0, 0x40, 0, 0x40, 0, 0x100, 0x141, 0x102};
    codec.request.scaleCode = scaleCodes[input[3] % 4];
    codec.request.transferMode = modes[input[3] / 4 % 8];

    // No larger than the image, so that the sanitizer sees any pixel beyond it.
    const auto [format, bits] = pixelFormatSizes[input[2] % std::size(pixelFormatSizes)];
    const int scale = codec.request.scaleCode == scaleCodeDouble ? 2 : 1;
    PixelMap map{{nullptr,
                  std::uint16_t((width * scale * bits + 7) / 8),
                  {0, 0, std::int16_t(height * scale), std::int16_t(width * scale)}}};
    pixels.resize(map.rowBytes * map.bounds.bottom);
    map.base = pixels.data();
    map.pixelSize = bits;
    map.format = format;
    static DrawingPort* const worlds[] = {newWorld(8, map.bounds), newWorld(16, map.bounds),
                                          newWorld(32, map.bounds)};
    SetCurrentPortAndDevice(worlds[std::min(bits / 16, 2)], nullptr);
    codec.aimAt(map);
    codec.preflight();
  }

  void decodeTwice() {
    codec.decode(data);
    codec.request.conditionFlags &= ~(codecCondition::firstFrame | codecCondition::allChanged);
    codec.decode(data);
    std::int32_t size;
    CodecGetCompressedImageSize(codec.instance, codec.description, data.data(),
                                std::int32_t(data.size()), nullptr, &size);
  }

  const int width, height;
  DirectBands codec;
  const std::span<const std::uint8_t> data;
  std::vector<std::uint8_t> pixels;
};

}  // namespace lumenfold
