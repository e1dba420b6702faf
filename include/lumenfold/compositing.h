// A compositing world moves images over a background, and redraws only the tiles that changed:
//
//   CompositingWorldNew(&world, window, backBuffer, &white, nullptr);
//   CompositingItemNew(&ball, world, description, data, nullptr, true, 0);
//   CompositingItemSetProperty(ball, itemProperty::matrix, toWord(&place));
//   CompositingWorldUpdate(world, 0, nullptr);
//
// Ports, descriptions and image data stay the caller's. Background and result are drawn by a
// decompressor of tileCopierType, which the library doesn't have: without one nothing reaches the
// port.
#pragma once

#include <lumenfold/image_sequences.h>

namespace lumenfold {

struct CompositingWorld;
struct CompositingItem;

// ---- The decompressor

/// Its data is the pixels of a world or, when it has the size of an RGBTriple, a colour to fill
/// with. It draws only the tiles that its tileMaskSource names.
inline constexpr FourCharacterCode tileCopierType = "blit"_4cc;
/// Of its description: the pixel format and the depth, both big-endian and 32 bits wide.
inline constexpr FourCharacterCode pixelFormatExtension = "pxfm"_4cc;
/// This source's data is 32 words, one for each row of tiles, the leftmost tile in the highest bit.
inline constexpr FourCharacterCode tileMaskSource = "mask"_4cc;
struct TileMaskDescription {
  std::int32_t tileSize, rowCount;
};

// ---- Worlds

/// It needs a colour, or a background world of the buffer's size and depth.
inline constexpr Operation<2, 569,
                           ErrorCode(CompositingWorld** out, DrawingPort* destination,
                                     DrawingPort* backBuffer, const RGBTriple* backgroundColor,
                                     DrawingPort* backgroundWorld)>
    CompositingWorldNew;
/// With its items.
inline constexpr Operation<2, 570, void(CompositingWorld*)> CompositingWorldDispose;
inline constexpr Operation<2, 575, void(CompositingWorld*)> CompositingWorldDisposeItems;

namespace compositingFlag {
inline constexpr std::uint32_t highQuality = 4;
/// Items that weren't drawn completely wait until this is cleared, not until the next update.
inline constexpr std::uint32_t accumulatePartial = 8;
inline constexpr std::uint32_t suspended = 16;
}  // namespace compositingFlag
inline constexpr Operation<2, 706,
                           ErrorCode(CompositingWorld*, std::uint32_t values, std::uint32_t mask)>
    CompositingWorldSetFlags;
/// Both count for the way from the buffer to the destination. Null is none; the region is copied.
inline constexpr Operation<2, 571, ErrorCode(CompositingWorld*, ScanRegion**)>
    CompositingWorldSetClip;
inline constexpr Operation<2, 572, ErrorCode(CompositingWorld*, const TransformMatrix*)>
    CompositingWorldSetMatrix;

/// In the buffer's coordinates; null is all of it.
inline constexpr Operation<2, 574, ErrorCode(CompositingWorld*, const Rectangle*)>
    CompositingWorldInvalidate;

/// Flags of an update, and what it stores. When it only asks, it answers the same as it stores.
inline constexpr std::uint32_t composeOnly = 1, askWhetherUpdateIsDue = 2;
inline constexpr std::uint32_t worldWasComposed = 1, worldUpdateIsDue = 2;
inline constexpr Operation<2, 573,
                           ErrorCode(CompositingWorld*, std::uint32_t flags, std::uint32_t* out)>
    CompositingWorldUpdate;

// ---- Items

/// Lower layers lie in front. Items of this one are drawn into the background world, at once.
inline constexpr std::int16_t backgroundLayer = 32767;

/// Description and data may be null together.
inline constexpr Operation<2, 576,
                           ErrorCode(CompositingItem** out, CompositingWorld*, ImageDescription**,
                                     const void* data, const TransformMatrix*, bool visible,
                                     std::int16_t layer)>
    CompositingItemNew;
inline constexpr Operation<2, 577, void(CompositingItem*)> CompositingItemDispose;
inline constexpr Operation<2, 578, void(CompositingItem*)> CompositingItemInvalidate;

struct CompositingMode {
  std::int32_t transferMode;
  RGBTriple color;
  friend bool operator==(const CompositingMode&, const CompositingMode&) = default;
};

/// The two records are set by their address, the others by value.
namespace itemProperty {
inline constexpr std::int32_t matrix = 1;       // TransformMatrix
inline constexpr std::int32_t description = 2;  // ImageDescription**
inline constexpr std::int32_t data = 3;         // const void*; a new one clears the size
inline constexpr std::int32_t visible = 4;      // std::uint8_t
inline constexpr std::int32_t layer = 5;        // std::int16_t
inline constexpr std::int32_t mode = 6;         // CompositingMode
inline constexpr std::int32_t dataSize = 7;     // std::int32_t; 0: unknown
}  // namespace itemProperty
inline constexpr Operation<2, 579, ErrorCode(CompositingItem*, std::int32_t property, Word value)>
    CompositingItemSetProperty;
inline constexpr Operation<2, 580, ErrorCode(CompositingItem*, std::int32_t property, void* out)>
    CompositingItemGetProperty;

// ---- Hit tests: one of the first two flags is needed

namespace hitTestFlag {
inline constexpr std::uint32_t bounds = 1, precise = 2, invisibleToo = 4, inDestination = 16;
}
/// The foremost item at a point of the destination, or null.
inline constexpr Operation<
    2, 582, ErrorCode(CompositingWorld*, std::uint32_t flags, PointVH, CompositingItem** out)>
    CompositingWorldHitTest;
inline constexpr Operation<
    2, 583, ErrorCode(CompositingItem*, std::uint32_t flags, PointVH, std::uint8_t* hit)>
    CompositingItemHitTest;

}  // namespace lumenfold
