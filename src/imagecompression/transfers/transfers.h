// Pixels, clips and masks on their way between codecs and the drawing layer.
#pragma once

#include <lumenfold/image_internals.h>
#include <lumenfold/transfers.h>

#include <initializer_list>
#include <optional>
#include <vector>

#include "drawing/geometry/rectangles.h"
#include "frame/memory.h"
#include "imagecompression/area.h"
#include "imagecompression/descriptions/descriptions.h"

namespace lumenfold {

class SourcePixels;
struct DitheredMatte;

// ---- Modes -------------------------------------------------------------------------------------

constexpr bool isCopyMode(int mode) { return mode == sourceCopy || mode == ditherCopy; }
/// These, and the arithmetic modes, need a colour.
constexpr bool isAlphaMode(int mode) { return mode >= straightAlphaMode; }
constexpr bool isTransparentMode(int mode) { return (mode & ~ditherCopy) == transparentMode; }

/// The current port has the colour that the mode needs, if any, while this lives.
class ModeColorScope {
 public:
  ModeColorScope(int mode, const RGBTriple& color);
  ~ModeColorScope();
  ModeColorScope(const ModeColorScope&) = delete;

 private:
  void set(const RGBTriple& color) const;

  DrawingPort* port_ = nullptr;
  bool transparent_;
  RGBTriple before_{};
};

// ---- Pixels ------------------------------------------------------------------------------------

constexpr Rectangle rectOfSize(int width, int height) { return rectangleOf(0, 0, height, width); }

inline bool needsWindowSystem(const PixelMap& map) {
  return map.link && ((*map.link)->flags & linkNeedsWindowSystem);
}

/// Whether an image of this resolution is too fine or too coarse for the current device.
bool differsFromDevice(FixedPoint horizontalResolution, FixedPoint verticalResolution);

/// A bitmap gets the fields of a pixel map of one bit, but no colours.
PixelMap asPixelMap(const BitmapRecord& any);

/// A copy of a pixel map whose base is the pixels' address while this lives.
class LockedPixels {
 public:
  explicit LockedPixels(const PixelMap& map);

  const PixelMap& map() const { return map_; }
  /// Without the flag in its row bytes, and never without a format.
  PixelMap forCodec() const;

 private:
  PixelMap map_;
  std::optional<LockedHandle> lock_;
};

/// Null with the error.
OwnedWorld newWorld(FourCharacterCode format, const Rectangle& bounds, ColorLookupTable** colors,
                    ErrorCode& error);
inline const PixelMap& mapOf(const DrawingPort& port) { return **port.color.map; }
void eraseWorld(DrawingPort* world);
/// With the world current, so that its device matches the colours.
ErrorCode copyIntoWorld(const BitmapRecord* source, const Rectangle& from, DrawingPort* world,
                        const Rectangle& to, std::int16_t mode);

// ---- Clips and masks ---------------------------------------------------------------------------

/// What `within` and the regions, of which any may be null, leave of `whole`: null for all of it,
/// else the work region.
ErrorCode findClip(const Rectangle& whole, Rectangle within,
                   std::initializer_list<ScanRegion**> regions, OwnedRecord<ScanRegion>& work,
                   ScanRegion**& clip);

/// The screens that a global rectangle meets, the deepest first.
std::vector<GraphicsDevice**> screensUnder(const Rectangle& global);

/// The region's pixels within the rectangle, from 0, 0. False without memory.
bool paintMaskBand(MaskBand& band, ScanRegion** region, const Rectangle& rect);
void releaseMaskBand(MaskBand& band);

/// Where a turned image shows in its destination rectangle, from the top: a region can't hold the
/// edges of a large one. Empty without memory.
std::vector<OwnedRecord<ScanRegion>> regionsOfTurnedImage(const SourcePixels& pixels,
                                                          const Rectangle& destination);

/// Where the matte, stretched to that size and dithered, is black; mapped to the destination and
/// within the clip. Null when there is no room for it.
OwnedRecord<ScanRegion> regionOfMatte(const BitmapRecord* matte, const Rectangle& matteRect,
                                      const Rectangle& size, const Rectangle& destination,
                                      ScanRegion** clip);

/// Like TransferThroughMask. The matte is dithered again when it has changed.
void transferThroughMatte(DitheredMatte& dithered, const PixelMap& matte,
                          const Rectangle& matteRect, const PixelMap& source, const Rectangle& from,
                          const PixelMap& destination, const Rectangle& to, std::int16_t mode,
                          ScanRegion** clip);

}  // namespace lumenfold
