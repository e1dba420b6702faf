/*
 * Turns the bitmaps, pixel maps and ports that callers pass into one form of description, and
 * works out from it which bytes of pixels can be reached. describePixels comes first: it settles
 * depth, row length, bounds and colour table. pixelRowsOf then takes that description and undoes
 * the doubled row length of packed pixels, and liesInMemory tests a rectangle against both.
 * Nothing is kept here between calls.
 */
#include "blit/engine_context.h"

#include <lumenfold/memory.h>

#include <algorithm>
#include <bit>

#include "drawing/geometry/mapping.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"

namespace lumenfold {

static void takePixelMap(PixelMapDescriptor& to, const PixelMap& map) {
  to.base = map.base;
  to.rowBytes = map.bytesPerRow();
  to.pixelType = map.pixelType;
  to.pixelSize = map.pixelSize;
  to.componentCount = map.componentCount;
  to.componentSize = map.componentSize;
  to.colorTable = map.colorTable;
  to.pixelFormat = map.format;
  to.deviceLink = map.link;
  const bool managed = map.storage != unmanagedStorage;
  // Here the map's base is itself a handle, so one more dereference gives the pixels. The handle
  // is kept because pixelRowsOf limits the rows by its length.
  if (managed && map.storage & handleStorage) {
    to.storage = reinterpret_cast<Handle>(map.base);
    to.base = static_cast<std::uint8_t*>(*to.storage);
  } else if (managed && map.storage == lockedStorage) {
    to.storage = HandleFromBlockPointer(map.base);
  }
  // Rows too long for their field have their length in the format's.
  if (managed && map.storage & 0x4000) to.rowBytes = static_cast<std::int32_t>(map.format & 0x7FFF);
}

PixelMapDescriptor describePixels(const BitmapRecord* any, GraphicsDevice** device) {
  const BitmapRecord& given = *resolvePortBitmap(any);
  PixelMapDescriptor to{};
  to.isPixelMap = isPixelMap(given);
  to.bounds = given.bounds;
  to.isScreen = given.base == globals().screenBase;
  if (to.isScreen) {
    const PixelMap& screen = **(*(device ? device : currentDevice()))->map;
    takePixelMap(to, screen);
    if (!isEmpty(given.bounds)) {
      const auto moved = [](int edge, int by) { return static_cast<std::int16_t>(edge + by); };
      // The size stays the screen's; only the origin shifts by the given top left corner. A screen
      // of 600 rows from 0 and a given top of -40 make rows -40 to 560.
      to.bounds = {moved(screen.bounds.top, given.bounds.top),
                   moved(screen.bounds.left, given.bounds.left),
                   moved(screen.bounds.bottom, given.bounds.top),
                   moved(screen.bounds.right, given.bounds.left)};
    }
  } else if (to.isPixelMap) {
    takePixelMap(to, static_cast<const PixelMap&>(given));
  } else {
    to.base = given.base;
    to.rowBytes = given.rowBytes;
    to.pixelSize = to.componentCount = to.componentSize = 1;
  }
  if (to.needsWindowSystem()) to.base = nullptr;
  if (to.pixelFormat == 24 || to.pixelFormat == pixelFormat::bgr24) {
    to.pixelSize = 32;
    to.rowBytes *= 2;
  }
  const auto size = static_cast<std::uint32_t>(to.pixelSize);
  // A size of 8 gives 3 and 16 gives 4. Zero, or a size that is no power of two, gives 0, so that
  // the next line makes it one bit.
  to.depthShift = std::has_single_bit(size) && size <= 32 ? std::countr_zero(size) : 0;
  to.pixelSize = 1 << to.depthShift;  // a stored one may be anything
  // This needs the final depthShift, which decides isIndexed and picks the greys.
  if (to.isIndexed() && !to.colorTable) to.colorTable = drawingState().greys[to.depthShift];
  return to;
}

void setPixelLayout(PixelMap& map, const PixelMapDescriptor& example) {
  map.pixelType = static_cast<std::uint16_t>(example.pixelType);
  map.pixelSize = static_cast<std::uint16_t>(example.pixelSize);
  map.componentCount = static_cast<std::uint16_t>(example.componentCount);
  map.componentSize = static_cast<std::uint16_t>(example.componentSize);
  map.format = example.pixelFormat;
}

PixelRows pixelRowsOf(const PixelMapDescriptor& map) {
  if (map.needsWindowSystem()) return PixelRows(map);
  const bool packed = map.pixelFormat == 24 || map.pixelFormat == pixelFormat::bgr24;
  const std::ptrdiff_t rowBytes = packed ? map.rowBytes / 2 : map.rowBytes;
  std::ptrdiff_t byteCount = rowBytes * heightOf(map.bounds);
  if (map.isScreen && map.deviceLink && !isReachable((*map.deviceLink)->device)) byteCount = 0;
  // The bounds may promise more than the block holds: 100 rows of 64 bytes in a handle of 5000
  // bytes count as 5000, not 6400.
  if (map.storage) byteCount = std::min<std::ptrdiff_t>(byteCount, GetHandleLength(map.storage));
  return {map.base, rowBytes, byteCount, map.pixelFormat, 1 << map.depthShift};
}

bool liesInMemory(const PixelRows& rows, const PixelMapDescriptor& map, const Rectangle& r) {
  const WordGrid grid = map.grid();
  const int left = grid.bitOf(r.left), right = grid.bitOf(r.right);
  // The first and last row are enough, as those between lie at equal steps. The bounds are tested
  // first, which keeps the row numbers within the map.
  return contains(map.bounds, r) && rows.bytes(r.top - map.bounds.top, left, right) &&
         rows.bytes(r.bottom - 1 - map.bounds.top, left, right);
}

void setRows(EngineContext& context, const Rectangle& covered) {
  context.topRow = covered.top;
  // The stop row is exclusive: a rectangle from 10 to 14 draws rows 10 to 13.
  context.bottomRow = covered.bottom;
  context.rowDirection = 1;
}

}  // namespace lumenfold
