// Pixel maps and pixel patterns as the drawing layer's own folders make and read them.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/pixel_maps.h>

#include <span>

namespace lumenfold {

class BigEndianReader;

inline constexpr FixedPoint screenResolution = 72 * fixedOne;

/// Gives a map the depth, format and components that belong together.
void setPixelLayout(PixelMap& map, FourCharacterCode format, int pixelSize);

/// The seed of the empty colour table that direct pixels have.
constexpr std::uint32_t directColorSeed(int pixelSize) { return pixelSize == 16 ? 15 : 24; }

/// From here on, the bits would mark the row bytes' word as something else.
inline constexpr int rowBytesEnd = 0x4000;

/// Row bytes of whole 32-bit words.
constexpr std::int64_t wordRowBytes(std::int64_t width, int bits) {
  return (width * bits + 31) / 32 * 4;
}

/// A screen as one-bit drawing names it. A device that is yet to get pixels has no depth.
constexpr BitmapRecord oneBitView(const PixelMap& screen) {
  const int depth = screen.pixelSize ? screen.pixelSize : 1;
  return {screen.base, static_cast<std::uint16_t>(screen.bytesPerRow() / depth), screen.bounds};
}

/// A cleared link with its size, or null.
PixelMapLink** newPixelMapLink();

/// Makes a handle's contents those of another; a missing one is made. Null source: nothing.
ErrorCode copyHandleContents(Handle source, Handle* destination);
template <typename Record>
ErrorCode copyHandleContents(Record** source, Record*** destination) {
  return copyHandleContents(asHandle(source), reinterpret_cast<Handle*>(destination));
}

/// The pixels of a map whose base may be a handle.
std::uint8_t* pixelAddress(const PixelMap& map);

/// What a one-colour pattern shows; black when it comes without its colour.
RGBTriple colorOfPattern(PixelPattern** pattern);

/// How a pattern was last expanded to a destination's pixels.
struct PatternExpansion {
  std::int32_t rowBytes;
  std::uint32_t columnMask, rowMask;
  std::uint32_t madeFor;  // a colour table's seed, or a depth
  std::int32_t phase;
};

/// A pixel map as resources hold it. Its pixels and colours are elsewhere.
struct StoredPixelMap {
  PixelMap map;
  std::uint32_t colorTableOffset;
};
StoredPixelMap readPixelMap(BigEndianReader& in);

/// Null for a table that is cut short, or without memory.
ColorLookupTable** readColorTable(BigEndianReader& in);

/// The contents of a 'ppat' or 'crsr' resource. Null, with the result set, when they are damaged.
PixelPattern** readPixelPattern(std::span<const std::uint8_t> resource);
ColorCursor** readColorCursor(std::span<const std::uint8_t> resource);

}  // namespace lumenfold
