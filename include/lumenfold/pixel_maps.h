// Pixel memory and its description: bitmaps, pixel maps, pixel patterns and colour cursors.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

struct PixelMapLink;

inline constexpr std::uint16_t pixelMapFlag = 0x8000;
inline constexpr std::uint16_t colorPortVersion = 0xC000;
inline constexpr std::uint16_t offscreenWorldVersion = 0xC001;

/// Pixels of one bit, or the beginning of a PixelMap. Operations that take a `const BitmapRecord*`
/// accept a bitmap, a pixel map or a port's bitmap field: the two high bits of the row bytes tell
/// them apart (none: bitmap; bit 15: pixel map; both: port field with a pixel-map handle).
struct BitmapRecord {
  std::uint8_t* base;
  std::uint16_t rowBytes;  // with the flags above
  Rectangle bounds;        // the first pixel lies at its top left

  /// Of a bitmap or pixel map, without the flag.
  constexpr std::uint16_t bytesPerRow() const { return rowBytes & (pixelMapFlag - 1); }
};

/// What a pixel map's base holds.
enum StorageState : std::uint16_t {
  plainStorage = 0,      // an address
  lockedStorage = 1,     // the address of a locked handle's block
  handleStorage = 2,     // the handle itself
  reachableStorage = 4,  // an address that is always reachable
  unmanagedStorage = 0xFFFF,
};

/// Depths up to 40 name the big-endian layouts. In memory, 32 has a byte each of alpha, red, green
/// and blue, and 24 the last three; 16 has a spare bit and five of each colour, high byte first.
/// grey8 has 0 for white. The others are four-character codes. A world can have big565 only over
/// pixels that it is given.
namespace pixelFormat {
inline constexpr FourCharacterCode grey1 = 33, grey2 = 34, grey4 = 36, grey8 = 40;
inline constexpr FourCharacterCode bgr24 = "24BG"_4cc, bgra = "BGRA"_4cc, abgr = "ABGR"_4cc,
                                   rgba = "RGBA"_4cc, little555 = "L555"_4cc,
                                   little565 = "L565"_4cc, big565 = "B565"_4cc;
}  // namespace pixelFormat

struct PixelMap : BitmapRecord {
  std::uint16_t storage;  // StorageState; the place of a port field's version word stays rowBytes
  std::uint16_t packType;
  std::int32_t packSize;
  FixedPoint horizontalResolution, verticalResolution;
  std::uint16_t pixelType;  // 0 indexed, 16 direct
  std::uint16_t pixelSize;  // bits
  std::uint16_t componentCount, componentSize;
  FourCharacterCode format;
  ColorLookupTable** colorTable;
  PixelMapLink** link;
};

/// Ties a pixel map to the device that owns its memory.
struct PixelMapLink {
  std::uint32_t size;
  std::uint32_t flags;  // bit 0: the pixels are reached through the window system only
  GraphicsDevice** device;
  std::uint32_t reserved[4];
};
inline constexpr std::uint32_t linkNeedsWindowSystem = 1;

struct BitPattern8 {
  std::uint8_t rows[8];
  friend bool operator==(const BitPattern8&, const BitPattern8&) = default;
};

struct PixelPattern {
  std::uint16_t type;  // 0 made by the library from 8 bytes, 1 pixels, 2 one RGB colour
  PixelMap** map;
  Handle data;
  Handle expandedData;
  std::int16_t expandedDepth;  // -1: not yet expanded
  Handle expansionInfo;
  BitPattern8 oneBitPattern;
};

/// A 16 x 16 cursor of one bit; rows are stored leftmost pixels first.
struct CursorImage {
  std::uint8_t image[32], mask[32];
  PointVH hotSpot;
};

/// A loaded colour cursor: its own fields follow those it shares with patterns.
struct ColorCursor {
  std::uint16_t type;
  PixelMap** map;
  Handle data;
  Handle expandedData;
  std::int16_t expandedDepth;
  Handle expansionInfo;
  CursorImage oneBitCursor;
  std::uint32_t reserved;
  std::uint32_t colorSeed;
};

/// Describes the current device's pixels, and has no colours yet.
inline constexpr Operation<0x1e, 139, PixelMap**()> NewPixelMap;
/// With its colour table, but not the pixels.
inline constexpr Operation<0x1e, 140, void(PixelMap**)> DisposePixelMap;
/// Both maps have the same pixels then, and each a colour table of its own.
inline constexpr Operation<0x1e, 141, void(PixelMap** source, PixelMap** destination)> CopyPixelMap;
inline constexpr Operation<0x1e, 223, void(const PixelMap* source, PixelMap* destination)>
    CopyPixelMapRecord;

inline constexpr Operation<0x1e, 142, PixelPattern**()> NewPixelPattern;
/// A port whose pen has it draws nothing from then on, until it gets another.
inline constexpr Operation<0x1e, 143, void(PixelPattern**)> DisposePixelPattern;
inline constexpr Operation<0x1e, 144, void(PixelPattern** source, PixelPattern** destination)>
    CopyPixelPattern;
/// A copy for the caller, who disposes of it; null when there is no sound resource.
inline constexpr Operation<0x1e, 147, PixelPattern**(std::int16_t id)> GetPixelPatternResource;
/// Turns a pattern that exists into one colour.
inline constexpr Operation<0x1e, 148, void(PixelPattern**, const RGBTriple*)> MakeRGBPattern;
/// As GetPixelPatternResource.
inline constexpr Operation<0x1e, 169, ColorCursor**(std::int16_t id)> GetColorCursorResource;
inline constexpr Operation<0x1e, 172, void(ColorCursor**)> DisposeColorCursor;

}  // namespace lumenfold
