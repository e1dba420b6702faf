// How icons are put together: what a one-bit member shows and covers, which colours it gets, and
// how it is drawn. The operations are in color_icons.cpp, icon_families.cpp and icon_plotting.cpp.
#pragma once

#include <lumenfold/icons.h>
#include <lumenfold/ports.h>

#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace lumenfold {

void startIcons();
void stopIcons();

/// The contents of a 'cicn' resource, as stored. Null, with the result set, when they are damaged.
ColorIconRecord** readColorIcon(std::span<const std::uint8_t> resource);

// ---- Colours -----------------------------------------------------------------------------------

/// A transform, taken apart.
struct IconLook {
  enum State { plain, disabled, offline, open };
  State state;
  bool selected;
  int label;  // 0: none

  explicit IconLook(std::int16_t transform);
  /// Besides what the label does.
  bool changesColors() const { return state == disabled || selected; }
};

RGBTriple iconLabelColor(int label);
RGBTriple darkenIconColor(RGBTriple color);

/// The standard colours of 4 or 8 bits as an icon that looks like this has them. Null: no memory.
ColorLookupTable** iconColors(int depth, const IconLook& look);
/// The same of an icon's own colours; the caller's.
ColorLookupTable** lookOfColors(ColorLookupTable** colors, int depth, const IconLook& look);

// ---- Shapes ------------------------------------------------------------------------------------

/// One bit for each pixel, up to 32 x 32.
struct IconBits {
  std::uint8_t rows[32][4];

  std::uint32_t row(int v) const;  // the leftmost pixel in the highest bit
  void setRow(int v, std::uint32_t pixels);
  BitmapRecord bitmap(const Rectangle& bounds) { return {rows[0], sizeof rows[0], bounds}; }
};

/// Finds a member by its place in iconFamilyTypes; null when there is none.
using MemberFinder = std::function<Handle(std::size_t place)>;

/// A member's bytes, loaded again when they were purged. They move when anything allocates.
std::span<const std::uint8_t> bytesOfMember(Handle member);

/// A one-bit member: the one whose size suits the destination, or the next one that there is.
struct IconShape {
  int size;          // 0 large, 1 small, 2 mini
  Rectangle bounds;  // of its pixels, from 0, 0
  IconBits image, mask;
};
ErrorCode findIconShape(const MemberFinder& find, Rectangle& destination, IconShape& out);

/// Icons of up to 32 x 32 are scaled pixel by pixel, so that thin lines stay; larger ones as
/// regions.
constexpr bool scalesPixels(const Rectangle& place) {
  return place.right - place.left <= 32 && place.bottom - place.top <= 32;
}
/// What a bitmap becomes in such a place.
IconBits scaledBits(const BitmapRecord& bitmap, const Rectangle& place);

/// Moves the destination as the alignment wants it, and makes the region that the icon covers
/// there: its mask's, mapped, or exactly the pixels that are drawn. False when its mask is empty.
enum class Coverage { mapped, drawn };
bool placeIcon(const BitmapRecord& mask, std::int16_t alignment, Coverage coverage,
               Rectangle& destination, ScanRegion** covered);

// ---- Drawing -----------------------------------------------------------------------------------

struct ColorImage {
  PixelMap map;
  std::vector<std::uint8_t> pixels;  // unless they are elsewhere
};

/// An icon in its place.
struct PlacedIcon {
  BitmapRecord image, mask;  // the image's address is null when there is none of one bit
  Rectangle destination;
  ScanRegion** covered;
  /// Whether its changes are worked out pixel by pixel, not drawn over it as patterns.
  bool changesPixels;
  /// The image for a device with that many bits; nothing when it can't show one.
  std::function<std::optional<ColorImage>(int depth, GraphicsDevice** device)> colorImage;
  bool loadOnly = false;  // find the images, draw none
};
void drawIcon(const PlacedIcon& icon, const IconLook& look);

}  // namespace lumenfold
