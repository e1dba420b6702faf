#include "blit/transfers/transfer_core.h"

#include <lumenfold/memory.h>

#include <algorithm>
#include <optional>

#include "blit/rows/transfer_colors.h"
#include "blit/transfers/copies.h"
#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"

namespace lumenfold {
namespace {

/// Keeps a block where it is; null is nothing to keep.
class OptionalLock {
 public:
  explicit OptionalLock(Handle handle) {
    if (handle) lock_.emplace(handle);
  }

 private:
  std::optional<LockedHandle> lock_;
};

/// A rectangle of one space in another, at least a pixel wide and high where the other has room.
Rectangle mapClipped(const Rectangle& r, const Rectangle& from, const Rectangle& to) {
  Rectangle mapped = mapRectangle(r, from, to);
  if (mapped.left == mapped.right) {
    if (mapped.right == to.right) {
      --mapped.left;
    } else {
      ++mapped.right;
    }
  }
  if (mapped.top == mapped.bottom) {
    if (mapped.bottom == to.bottom) {
      --mapped.top;
    } else {
      ++mapped.bottom;
    }
  }
  return mapped;
}

/// What two rectangles share, or else the edge of the outer one that is next to the other.
Rectangle movedWithin(const Rectangle& outer, const Rectangle& r) {
  const auto cut = [](std::int16_t first, std::int16_t end, int& from, int& to) {
    from = std::clamp<int>(from, first, end - 1);
    to = std::clamp<int>(to, from + 1, end);
  };
  int top = r.top, left = r.left, bottom = r.bottom, right = r.right;
  cut(outer.top, outer.bottom, top, bottom);
  cut(outer.left, outer.right, left, right);
  return {static_cast<std::int16_t>(top), static_cast<std::int16_t>(left),
          static_cast<std::int16_t>(bottom), static_cast<std::int16_t>(right)};
}

/// Cuts the rectangles by the pixels that there are. Answers whether anything is left.
bool clipToPixels(EngineContext& c) {
  // The source's edges come first: what lies under the destination's is rounded.
  const Rectangle there = intersection(c.srcRectGiven, c.srcMap.bounds);
  if (isEmpty(there)) return false;
  c.dstRect = intersection(c.dstMap.bounds, mapRectangle(there, c.srcRectGiven, c.dstRectGiven));
  if (isEmpty(c.dstRect)) return false;
  c.srcRect = c.srcRectGiven;
  if (c.dstRect != c.dstRectGiven)
    c.srcRect = movedWithin(there, mapClipped(c.dstRect, c.dstRectGiven, c.srcRectGiven));
  if (!c.hasMask) return true;
  // The mask's rectangle keeps its place even where it leaves the mask: nothing is drawn there.
  c.maskRect = c.dstRect == c.dstRectGiven ? c.maskRectGiven
                                           : mapClipped(c.dstRect, c.dstRectGiven, c.maskRectGiven);
  return !isEmpty(intersection(c.maskRect, c.maskMap.bounds));
}

/// Whether source indices have to pass a translation table.
bool needsTranslation(EngineContext& c) {
  if (!c.srcMap.isIndexed()) return false;
  if (c.srcMap.depthShift != c.dstMap.depthShift) return true;
  const bool oneBit = c.srcMap.depthShift == 0;
  if (c.deviceHasSearch) {
    if (oneBit) c.colorize = true;
    return !oneBit;
  }
  const bool sameTable = seedOf(c.srcMap.colorTable) == seedOf(c.dstMap.colorTable);
  if (oneBit) return !sameTable || (seedOf(c.srcMap.colorTable) != blackAndWhiteSeed && c.colorize);
  const std::int32_t mode = withoutDither(c.mode);
  return mode == notSourceCopy || (mode == sourceCopy && c.colorize) ||
         !(sameTable || haveSameColors(c.srcMap, c.dstMap));
}

/// Dithering is dropped where it would change nothing. Answers whether the bit is still set.
bool ditherRemains(EngineContext& c) {
  if (!(c.mode & ditherCopy)) return false;
  const bool shrinks =
      widthOf(c.dstRect) < widthOf(c.srcRect) || heightOf(c.dstRect) < heightOf(c.srcRect);
  const bool useless =
      (c.srcMap.depthShift == 0 && seedOf(c.dstMap.colorTable) == blackAndWhiteSeed) ||
      c.dstMap.depthShift == 5 ||
      (!c.translateColors && c.srcMap.depthShift == c.dstMap.depthShift);
  if (!shrinks && useless) c.mode &= ~ditherCopy;
  return c.mode & ditherCopy;
}

void prepareColors(EngineContext& c, const TransferRequest& request) {
  prepareTransferModeAndColors(c);
  if (request.plainColors) {
    c.foreRGB = blackRGB;
    c.backRGB = whiteRGB;
    c.colorize = false;
  }
  c.translateColors = needsTranslation(c);
  // The copying modes put their colours into the translation table; in the others a one-bit source
  // comes as black and white, which the operator colours.
  c.colorizeOneBit = c.srcMap.depthShift == 0 && c.dstMap.depthShift != 0 &&
                     (c.mode & ~(notSourceCopy | ditherCopy)) != 0 && !(c.mode & blendMode);
  if (c.colorizeOneBit) c.translateColors = c.colorize = true;
}

bool clipToRegions(EngineContext& c, const TransferRequest& request) {
  if (isPortBitmap(*resolvePortBitmap(request.destination), *c.port)) {
    c.regions[0] = c.port->visibleRegion;
    c.regions[1] = c.port->clipRegion;
  }
  for (std::size_t i = 0; i < std::size(request.regions); ++i)
    if (std::ranges::find(c.regions, request.regions[i]) == std::end(c.regions))
      c.regions[2 + i] = request.regions[i];
  c.clipRect = c.dstRect;
  for (ScanRegion** region : c.regions)
    if (region) c.clipRect = intersection(c.clipRect, (*region)->box);
  const ClipKind kind = classifyClip(c.regions, c.clipRect);
  c.regionKind = kind == ClipKind::complex;
  return kind != ClipKind::nothing;
}

void runFamily(EngineContext& c, bool stretches) {
  bool converts =
      c.srcMap.depthShift != c.dstMap.depthShift || (!c.srcMap.isIndexed() && c.deviceHasSearch);
  if (c.translateColors && !stretches) {
    buildTransferTranslation(c);
    converts |= c.translateColors;
  }
  if (stretches) {
    stretchTransfer(c);
  } else if (converts) {
    copyRows(c, depthConvertFamily);
  } else {
    copyRows(c, c.isMasked() ? directionalCopyFamily : sameDepthCopyFamily);
  }
  runEngineFinish(c.finishArgument);
}

void transfer(const TransferRequest& request, GraphicsDevice** sourceDevice) {
  EngineContext c{};
  c.port = currentPort();
  c.isColorPort = c.port->isColor();
  const DrawingColorsScope scope(*c.port);
  c.mode = request.mode & ~privateModeBits;
  c.srcRectGiven = request.sourceRect;
  c.dstRectGiven = request.destinationRect;
  c.maskRectGiven = request.maskRect;
  if (isEmpty(c.srcRectGiven) || isEmpty(c.dstRectGiven)) return;
  c.srcMap = describePixels(request.source, sourceDevice);
  c.dstMap = describePixels(request.destination);
  c.hasMask = request.mask != nullptr;
  if (c.hasMask) c.maskMap = describePixels(request.mask);
  // Preparing colours moves memory, and so may clients that match them.
  const OptionalLock source(c.srcMap.storage), destination(c.dstMap.storage),
      mask(c.maskMap.storage);
  if (!clipToPixels(c) || !isValidTransferMode(c.mode)) return;
  if (!c.dstMap.isScreen) setThreadCurrentDevice(deviceForPixels(c.dstMap, currentDevice()));
  c.deviceHasSearch = hasColorSearch(currentDevice());
  prepareColors(c, request);
  if (!clipToRegions(c, request)) return;
  // Of what lies on both sides. A scaled copy of which so little is left that both are alike is
  // copied, and may show the pixel beside the right one: kept.
  bool stretches = !sameSize(c.srcRect, c.dstRect);
  if (!stretches && c.clipRect != c.dstRect) {
    c.dstRect = c.clipRect;
    c.srcRect = mapRectangle(c.clipRect, c.dstRectGiven, c.srcRectGiven);
    if (c.hasMask) c.maskRect = mapRectangle(c.clipRect, c.dstRectGiven, c.maskRectGiven);
  }
  stretches |= ditherRemains(c);
  const OptionalLock inverse(asHandle((*currentDevice())->inverseTable));
  c.srcPixels = pixelRowsOf(c.srcMap);
  c.dstPixels = pixelRowsOf(c.dstMap);
  runFamily(c, stretches);
}

/// A mask as a bitmap in the destination's coordinates. It covers only what the mask has pixels
/// for; nothing is drawn outside a mask.
struct FlatMask {
  std::vector<std::uint32_t> pixels;
  BitmapRecord bitmap;
};

FlatMask flattenMask(const TransferRequest& request, const Rectangle& destinationBounds) {
  FlatMask flat{};
  const Rectangle covered =
      mapRectangle(describePixels(request.mask).bounds, request.maskRect, request.destinationRect);
  flat.bitmap.bounds =
      intersection(intersection(request.destinationRect, destinationBounds), covered);
  if (isEmpty(flat.bitmap.bounds)) return flat;
  const int words = (widthOf(flat.bitmap.bounds) + 31) / 32;
  flat.pixels.resize(static_cast<std::size_t>(words * heightOf(flat.bitmap.bounds)));
  flat.bitmap.rowBytes = static_cast<std::uint16_t>(words * 4);
  flat.bitmap.base = reinterpret_cast<std::uint8_t*>(flat.pixels.data());
  TransferRequest copy{.source = request.mask, .destination = &flat.bitmap};
  copy.sourceRect = request.maskRect;
  copy.destinationRect = request.destinationRect;
  copy.plainColors = true;
  // Clients that match the current device's colours have no say in what is black.
  GraphicsDevice** const device = currentDevice();
  const CurrentDeviceScope scope(globals().transferDevice);
  transfer(copy, device);
  return flat;
}

}  // namespace

void transferOnDevice(const TransferRequest& request, GraphicsDevice** sourceDevice) {
  const ScreenAccessScope access(isOnScreen(request.source) || isOnScreen(request.destination));
  if (!request.mask) return transfer(request, sourceDevice);
  const bool scaled = !sameSize(request.sourceRect, request.destinationRect) ||
                      !sameSize(request.maskRect, request.destinationRect);
  if (describePixels(request.mask).depthShift == 0 && !scaled)
    return transfer(request, sourceDevice);
  const FlatMask flat = flattenMask(request, describePixels(request.destination).bounds);
  if (flat.pixels.empty()) return;
  TransferRequest masked = request;
  masked.mask = &flat.bitmap;
  masked.maskRect = request.destinationRect;
  transfer(masked, sourceDevice);
}

}  // namespace lumenfold
