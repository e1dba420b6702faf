// The transfer device: stands in as the current device for pixels that no device describes.

#include <lumenfold/memory.h>

#include <algorithm>

#include "blit/rows/transfer_colors.h"
#include "blit/transfers/transfer_core.h"
#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/globals.h"

namespace lumenfold {
namespace {

// Indexed pixels are compared by the seeds of their colour tables, direct ones by format. Depth
// isn't compared among indexed ones, so 4 and 8 bits with one seed suit each other.
bool suits(const PixelMapDescriptor& pixels, const PixelMap& map) {
  if (pixels.isIndexed() != (map.pixelSize <= 8)) return false;
  if (!pixels.isIndexed()) return pixels.pixelFormat == map.format;
  return seedOf(pixels.colorTable) == seedOf(map.colorTable);
}

void takeColorTable(const PixelMapDescriptor& pixels, PixelMap& map) {
  if (!pixels.colorTable || !map.colorTable ||
      (*pixels.colorTable)->seed == (*map.colorTable)->seed)
    return;
  const std::int32_t size = GetHandleLength(asHandle(pixels.colorTable));
  if (GetHandleLength(asHandle(map.colorTable)) < size)
    ResizeHandle(asHandle(map.colorTable), size);
  // Asked again because the block may not have grown; the copy then stops at its end. The seed
  // travels with the table, so the next call for the same pixels returns early.
  const std::int32_t room = GetHandleLength(asHandle(map.colorTable));
  std::memcpy(static_cast<void*>(*map.colorTable), *pixels.colorTable,
              static_cast<std::size_t>(std::min(size, room)));
}

void describe(const PixelMapDescriptor& pixels, GraphicsDevice** device) {
  (*device)->type = pixels.isIndexed() ? indexedDevice : directDevice;
  (*device)->rect = pixels.bounds;
  PixelMap& map = *(*(*device)->map);
  map.base = pixels.base;
  map.rowBytes = static_cast<std::uint16_t>(pixels.rowBytes | pixelMapFlag);
  map.bounds = pixels.bounds;
  map.storage = plainStorage;
  map.packType = 0;
  map.packSize = 0;
  map.horizontalResolution = map.verticalResolution = screenResolution;
  setPixelLayout(map, pixels);
  if (map.link) {
    if (pixels.deviceLink) {
      **map.link = **pixels.deviceLink;
    } else {
      **map.link = {.size = sizeof(PixelMapLink)};
    }
  }
  takeColorTable(pixels, map);
}

}  // namespace

GraphicsDevice** deviceForPixels(const PixelMapDescriptor& pixels, GraphicsDevice** device) {
  GraphicsDevice** const standIn = globals().transferDevice;
  if (!standIn || hasColorSearch(device) || suits(pixels, **(*device)->map)) return device;
  // Pixel values that aren't those of the port's colours were put there on purpose and stay.
  DrawingPort& port = *currentPort();
  const std::uint32_t fore = port.foregroundValue, back = port.backgroundValue;
  refreshPortColors(port);
  const bool chosen = port.foregroundValue != fore || port.backgroundValue != back;
  port.foregroundValue = fore;
  port.backgroundValue = back;
  describe(pixels, standIn);
  setThreadCurrentDevice(standIn);
  if (!chosen) refreshPortColors(port);
  return standIn;
}

// Compares the base and the top left corner; a bitmap that differs in its bottom, right or row
// bytes still counts as the port's.
bool isPortBitmap(const BitmapRecord& resolved, const DrawingPort& port) {
  const BitmapRecord& own = *pixelsOf(port);
  return resolved.base == own.base && resolved.bounds.top == own.bounds.top &&
         resolved.bounds.left == own.bounds.left;
}

}  // namespace lumenfold
