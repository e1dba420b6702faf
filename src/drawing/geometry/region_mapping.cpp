// Regions seen through a matrix.

#include <lumenfold/memory.h>
#include <lumenfold/regions.h>

#include <algorithm>
#include <vector>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_scan.h"
#include "frame/matrix.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

/// Which pixels a region has, ready for being asked in any order.
class RegionPixels {
 public:
  explicit RegionPixels(ScanRegion** region) : box_((*region)->box) {
    RegionScan scan(region, box_.left, box_.right);
    for (int row = box_.top; row < box_.bottom;) {
      const int rows = std::min(scan.stepTo(row), box_.bottom - row);
      bands_.push_back({row + rows, {scan.spans().begin(), scan.spans().end()}});
      row += rows;
    }
  }

  bool has(int x, int y) const {
    if (y < box_.top || y >= box_.bottom) return false;
    const auto band = std::upper_bound(bands_.begin(), bands_.end(), y,
                                       [](int row, const Band& each) { return row < each.end; });
    const auto span =
        std::upper_bound(band->spans.begin(), band->spans.end(), x,
                         [](int column, const ColumnSpan& each) { return column < each.right; });
    return span != band->spans.end() && x >= span->left;
  }

 private:
  /// Rows of the same spans, down to the row before `end`.
  struct Band {
    int end;
    std::vector<ColumnSpan> spans;
  };
  Rectangle box_;
  std::vector<Band> bands_;
};

/// The way back from a matrix's image. Its sign is free; this one has the points of the image in
/// front of the viewer.
TransformMatrix wayBack(const TransformMatrix* matrix, const FixedPointXY& imagePoint) {
  TransformMatrix inverse;
  InvertMatrix(matrix, &inverse);
  FixedPointXY point = imagePoint;
  if (mapFixedPoints(&inverse, &point, 1) != noError)
    for (auto& row : inverse.m)
      for (std::int32_t& entry : row) entry = -entry;
  return inverse;
}

/// Sets the pixels whose centres come from the region.
void paintImage(const RegionPixels& pixels, const TransformMatrix& back,
                const BitmapRecord& image) {
  const Rectangle& bounds = image.bounds;
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    std::uint8_t* const row = image.base + std::ptrdiff_t{y - bounds.top} * image.rowBytes;
    for (int x = bounds.left; x < bounds.right; ++x) {
      FixedPointXY centre{x * fixedOne + fixedOne / 2, y * fixedOne + fixedOne / 2};
      if (mapFixedPoints(&back, &centre, 1) != noError) continue;
      const int column = x - bounds.left;
      if (pixels.has(centre.x >> 16, centre.y >> 16)) row[column / 8] |= 0x80 >> column % 8;
    }
  }
}

ErrorCode mapRegionByMatrix(const TransformMatrix* matrix, ScanRegion** region) {
  if (!region || !*region) return nullRegionError;
  const MatrixKind kind = classifyMatrix(matrix);
  if (kind == identityKind || RegionIsEmpty(region)) return noError;

  Rectangle box = (*region)->box;
  const FixedRectangle edges = toFixedRectangle(box);
  FixedPointXY corners[] = {{edges.left, edges.top},
                            {edges.right, edges.top},
                            {edges.right, edges.bottom},
                            {edges.left, edges.bottom}};
  if (const ErrorCode error = mapFixedPoints(matrix, corners, 4)) return error;
  MapShortRect(matrix, &box, nullptr);
  if (isEmpty(box) || (isRectangular(region) && kind < linearKind)) {
    SetRegionToRect(region, &box);
    return noError;
  }

  const auto rowBytes = static_cast<std::uint16_t>((widthOf(box) + 15) / 16 * 2);
  const Handle memory = AllocateClearedHandle(heightOf(box) * rowBytes);
  if (!memory) return GetMemoryErrorWord();
  ErrorCode error;
  {
    const LockedHandle locked(memory);
    const BitmapRecord image{static_cast<std::uint8_t*>(*memory), rowBytes, box};
    paintImage(RegionPixels(region), wayBack(matrix, corners[0]), image);
    error = BitmapToRegion(region, &image);
  }
  DestroyHandle(memory);
  return error;
}

constexpr Implementation operations[] = {
    implements<MapRegionByMatrix, mapRegionByMatrix>(),
};
const OperationList regionMappingOperations{operations};

}  // namespace
}  // namespace lumenfold
