// One-bit images as regions of their set pixels.

#include <algorithm>
#include <bit>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// The rows of an image; pixels outside it are clear.
struct OneBitRows {
  const std::uint8_t* base;
  std::int32_t rowBytes;
  int width, height;

  /// 64 pixels, the leftmost in the highest bit.
  std::uint64_t pixels(int row, int column) const {
    if (row < 0 || row >= height || column >= width) return 0;
    const std::uint8_t* at = base + std::ptrdiff_t{row} * rowBytes + column / 8;
    if (width - column >= 64) return loadBigEndian<std::uint64_t>(at);
    std::uint64_t bits = 0;
    for (int i = 0; i < width - column; i += 8) bits |= std::uint64_t{at[i / 8]} << (56 - i);
    return bits & ~(~std::uint64_t{0} >> (width - column));
  }
};

/// Where membership changes along the row but not along the one above, or the other way round.
void findChanges(const OneBitRows& image, int row, int left, Columns& out) {
  out.clear();
  std::uint64_t last = 0;
  for (int column = 0; column <= image.width; column += 64) {
    const std::uint64_t changed = image.pixels(row, column) ^ image.pixels(row - 1, column);
    std::uint64_t edges = changed ^ (changed >> 1 | last << 63);
    last = changed & 1;
    for (; edges != 0; edges &= ~std::uint64_t{0} >> std::countl_zero(edges) >> 1)
      out.push_back(static_cast<std::int16_t>(left + column + std::countl_zero(edges)));
  }
}

ErrorCode bitmapToRegion(ScanRegion** region, const BitmapRecord* any) {
  if (isMissing(region)) return nullRegionError;
  const BitmapRecord* bitmap = any ? resolvePortBitmap(any) : nullptr;
  const bool isMap = bitmap && isPixelMap(*bitmap);
  if (!bitmap || (isMap && static_cast<const PixelMap*>(bitmap)->pixelSize != 1)) {
    storeRectangle(region, {});
    setDrawingError(notOneBitError);
    return notOneBitError;
  }
  const Rectangle& bounds = bitmap->bounds;
  const int rowBytes = bitmap->bytesPerRow();
  const OneBitRows image{
      .base = isMap ? pixelAddress(*static_cast<const PixelMap*>(bitmap)) : bitmap->base,
      .rowBytes = rowBytes,
      .width = std::min({widthOf(bounds), 8 * rowBytes, lastLineCoordinate - bounds.left}),
      .height = std::min(heightOf(bounds), lastLineCoordinate - bounds.top)};
  RegionWriter writer;
  Columns changes;
  if (image.base) {
    for (int row = 0; row <= image.height && !writer.isTooLarge(); ++row) {
      findChanges(image, row, bounds.left, changes);
      writer.addLine(bounds.top + row, changes);
    }
  }
  const ErrorCode error = writer.storeIn(region);
  // The box of no points at all, to which callers can join others
  if (error == noError && isEmpty((*region)->box))
    (*region)->box = {INT16_MAX, INT16_MAX, INT16_MIN, INT16_MIN};
  return error;
}

constexpr Implementation operations[] = {
    implements<BitmapToRegion, clearing<bitmapToRegion>>(),
};
const OperationList regionBitmapOperations{operations};

}  // namespace
}  // namespace lumenfold
