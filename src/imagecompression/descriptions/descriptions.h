// Image descriptions and pixel formats, as the manager's own folders read them. A description may
// come from a file: none of its lengths is trusted.
//
//   0    the record, 86 bytes
//   86   when its colour table id is 0: seed (4), flags (2), last index (2), 8 bytes for each entry
//   ...  extensions, big-endian: size (4, with these 8 bytes), type (4), data; then a size of 0
#pragma once

#include <lumenfold/image_descriptions.h>
#include <lumenfold/pixel_maps.h>

#include <optional>

#include "drawing/ports/pixel_formats.h"
#include "imagecompression/owned.h"

namespace lumenfold {

inline constexpr std::int32_t imageDescriptionSize = sizeof(ImageDescription);

/// Whether there is a handle, and a whole record in it.
inline bool isImageDescription(ImageDescription** description) {
  return description && *description &&
         GetHandleLength(asHandle(description)) >= imageDescriptionSize;
}

/// How much of the block belongs to the description.
std::int32_t lengthOf(ImageDescription** description);
/// Where its extensions begin; nothing when the colour table before them doesn't fit.
std::optional<std::int32_t> extensionsStartOf(ImageDescription** description);

inline Rectangle imageRectOf(ImageDescription** description) {
  return {0, 0, (*description)->height, (*description)->width};
}

/// A copy of its colours; null when it has none.
OwnedRecord<ColorLookupTable> colorsOf(ImageDescription** description);

/// Colour tables with a lower seed, and with a lower id, are the standard ones.
inline constexpr std::uint32_t firstOwnColorSeed = 128;

/// The seeds of the empty tables that direct pixels have.
constexpr bool isDirectColorSeed(std::uint32_t seed) {
  return seed == 15 || seed == 24 || seed == 32;
}

constexpr bool isGreyDepth(std::int64_t depth) {
  return depth >= pixelFormat::grey1 && depth <= pixelFormat::grey8;
}
inline constexpr int greyDepthOffset = 32;
constexpr int bitsOfDepth(int depth) {
  return isGreyDepth(depth) ? depth - greyDepthOffset : depth;
}

/// A format that is four characters, and no depth.
constexpr bool isLayoutCode(FourCharacterCode format) { return format >> 24 != 0; }

inline std::uint32_t colorSeedOf(ColorLookupTable** colors) {
  return colors && *colors ? (*colors)->seed : 0;
}

}  // namespace lumenfold
