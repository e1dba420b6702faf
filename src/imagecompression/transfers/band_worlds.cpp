// Worlds for bands of an image, and pixel maps as codecs get them.

#include <lumenfold/shapes.h>

#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "imagecompression/manager.h"
#include "imagecompression/sequences/screen_access.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {
namespace {

PixelMap asCodecsGetIt(PixelMap map) {
  // The address is worked out while `storage` still says how `base` is to be read. Only then is
  // the copy marked reachableStorage; the other way round, a handle would be taken for an address.
  map.base = pixelAddress(map);
  map.rowBytes = map.bytesPerRow();
  map.storage = reachableStorage;
  map.format = formatOf(map);
  return map;
}

// Answers the state from before the lock, so that a caller can put it back, or -1 if the pixels
// are not in a handle and nothing was locked. The lock outlasts the call, since the address in
// `out` holds only as long as the handle stays put.
std::int32_t snapshotPixelMap(PixelMap* out, PixelMap** map) {
  std::int32_t state = -1;
  if ((*map)->storage == handleStorage) {
    state = GetOffscreenPixelsState(map);
    LockOffscreenPixels(map);
  }
  *out = asCodecsGetIt(**map);
  return state;
}

/// How much of the free memory a buffer may take.
std::int32_t bufferBudget(bool generous) {
  // With 1,024 KB free, a generous buffer may take 896 KB and another 512 KB. With 40 KB free they
  // get 20 KB and 5 KB, as the halved 20 KB already counts as scarce.
  constexpr std::int32_t kilobyte = 1024, plenty = 768 * kilobyte, scarce = 32 * kilobyte;
  std::int32_t free = reclaimableBytes();
  if (free >= plenty) return free - (generous ? 128 : 512) * kilobyte;
  if (!generous) free /= 2;
  return free < scarce ? free / 4 : free / 2;
}

// Compares seeds and not entries, so a table that is changed in place must get a new seed to be
// noticed.
bool hasColors(const PixelMap& map, ColorLookupTable** colors) {
  return colorSeedOf(map.colorTable) == colorSeedOf(colors);
}

ErrorCode newBandOffscreen(DrawingPort** inOut, std::int32_t width, std::int32_t maximumHeight,
                           std::int32_t minimumHeight, std::int32_t step, FourCharacterCode format,
                           ColorLookupTable** colors, GraphicsDevice** device, std::uint32_t flags,
                           bool generous) {
  if (!inOut) return parameterError;
  OwnedRecord<ColorLookupTable> greys;
  // A grey depth brings its own table, which replaces the caller's colors, and goes on as the
  // plain depth. `greys` keeps that table until the return.
  if (isGreyDepth(format) && bitsPerPixel(format) != 0) {
    greys.reset(colors = GetColorTableResource(static_cast<std::int16_t>(format)));
    format -= greyDepthOffset;
  }
  // Only a world of the full height is kept. One that an earlier call had to make shorter is
  // disposed of and tried again at full size.
  if (const DrawingPort* old = *inOut) {
    if (formatOf(mapOf(*old)) == format && old->portRect.right == width &&
        old->portRect.bottom == maximumHeight && (!colors || hasColors(mapOf(*old), colors)))
      return noError;
    DisposeOffscreenWorld(std::exchange(*inOut, nullptr));
  }
  if (width <= 0 || bitsPerPixel(format) == 0) return parameterError;
  if (device && !(colors ? hasColors(mapOf(device), colors) : formatOf(mapOf(device)) == format))
    device = nullptr;
  if (!device) flags &= ~worldUsesGivenDevice;
  const std::int64_t rowBytes = wordRowBytes(width, bitsPerPixel(format));
  if (rowBytes >= rowBytesEnd || width > INT16_MAX) return memoryFullError;

  minimumHeight = std::max(minimumHeight, 1);
  std::int64_t height = maximumHeight;
  // Rounds down to whole steps: 100,000 bytes at 640 a row hold 156 rows, which a step of 16 cuts
  // to 144. The minimum height below wins over the budget.
  if (step > 0) height = std::min(height, bufferBudget(generous) / rowBytes / step * step);
  height = std::max<std::int64_t>(height, minimumHeight);
  for (; height >= minimumHeight && height <= INT16_MAX; height -= step) {
    const Rectangle bounds = rectOfSize(width, static_cast<int>(height));
    const ErrorCode error =
        NewOffscreenWithPixelFormat(inOut, format, &bounds, colors, device, flags);
    if (error == noError) eraseWorld(*inOut);
    if (error == noError) return noError;
    // Smaller heights help only against a lack of memory, and without a step there is just one
    // try. Whatever error ends the loop, the caller gets memoryFullError.
    if (error != memoryFullError || step <= 0) break;
  }
  return memoryFullError;
}

constexpr Implementation operations[] = {
    implements<NewBandOffscreen, newBandOffscreen>(),
    implements<SnapshotPixelMap, snapshotPixelMap>(),
};
const OperationList bandWorldOperations{operations};

}  // namespace

PixelMap asPixelMap(const BitmapRecord& any) {
  if (isPixelMap(any)) return static_cast<const PixelMap&>(any);
  PixelMap map{};
  static_cast<BitmapRecord&>(map) = any;
  map.rowBytes |= pixelMapFlag;
  map.horizontalResolution = map.verticalResolution = screenResolution;
  setPixelLayout(map, 1, 1);
  return map;
}

// Works on a copy of the record, so the caller's map keeps its handle. The handle is locked before
// its address is taken, and `lock_` belongs to this object: the address must not be used after it
// is gone.
LockedPixels::LockedPixels(const PixelMap& map) : map_(map) {
  map_.rowBytes |= pixelMapFlag;
  if (map.storage != handleStorage || !map.base) return;
  lock_.emplace(reinterpret_cast<Handle>(map.base));
  map_.base = pixelAddress(map);
  map_.storage = reachableStorage;
}

PixelMap LockedPixels::forCodec() const {
  PixelMap map = asCodecsGetIt(map_);
  widenToScreen(map);
  return map;
}

OwnedWorld newWorld(FourCharacterCode format, const Rectangle& bounds, ColorLookupTable** colors,
                    ErrorCode& error) {
  DrawingPort* world = nullptr;
  error = NewOffscreenWorld(&world, format, &bounds, colors, nullptr, 0);
  if (world) eraseWorld(world);
  return OwnedWorld(world);
}

void eraseWorld(DrawingPort* world) {
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(world, nullptr);
  EraseRectangle(&world->portRect);
}

ErrorCode copyIntoWorld(const BitmapRecord* source, const Rectangle& from, DrawingPort* world,
                        const Rectangle& to, std::int16_t mode) {
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(world, nullptr);
  setDrawingError(noError);
  // The error was cleared first, so what is answered below comes from this transfer and not from
  // an earlier one.
  TransferBits(source, &world->bitmap, &from, &to, mode, nullptr);
  return drawingError();
}

}  // namespace lumenfold
