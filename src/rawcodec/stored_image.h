// An uncompressed image is its rows, top to bottom, in the pixel format that its description names.
// Each row is filled up to whole 32-bit words, except at depth 24.
#pragma once

#include <lumenfold/image_types.h>
#include <lumenfold/sample_descriptions.h>

#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"

namespace lumenfold::raw {

/// The formats that a 'raw ' description can name as its depth.
constexpr bool isDepth(FourCharacterCode format) {
  return format <= pixelFormat::grey8 && bitsPerPixel(format) != 0;
}

constexpr std::int64_t storedRowBytes(std::int64_t width, int bits) {
  return bits == 24 ? width * 3 : wordRowBytes(width, bits);
}

/// For an instance that was opened as this subtype.
inline FourCharacterCode storedFormat(FourCharacterCode subtype, const ImageDescription& image) {
  return subtype == rawCodecType ? static_cast<FourCharacterCode>(image.depth) : image.codecType;
}

}  // namespace lumenfold::raw
