// Regions seen through a matrix.

#include <lumenfold/regions.h>

#include <algorithm>
#include <vector>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/geometry/region_scan.h"
#include "frame/math/matrix.h"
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

  /// Pixels that are all inside or all outside: a span or a gap of a band, or what surrounds them.
  struct Cell {
    int band = 0, gap = 0;
    bool inside = false;
    unsigned beyond = 0;  // a bit for each side of the box that it lies beyond

    /// Then the straight way from one to the other meets no edge.
    bool isOneWith(const Cell& other) const {
      if (beyond || other.beyond) return beyond & other.beyond;
      return band == other.band && gap == other.gap && inside == other.inside;
    }
  };
  static constexpr Cell unseen = {0, 0, false, 16};  // behind the viewer

  Cell cellOf(int x, int y) const {
    const unsigned beyond =
        (x < box_.left) | (x >= box_.right) << 1 | (y < box_.top) << 2 | (y >= box_.bottom) << 3;
    if (beyond) return {.beyond = beyond};
    const auto band = std::ranges::upper_bound(bands_, y, {}, &Band::end);
    const auto span = std::ranges::upper_bound(band->spans, x, {}, &ColumnSpan::right);
    return {static_cast<int>(band - bands_.begin()), static_cast<int>(span - band->spans.begin()),
            span != band->spans.end() && x >= span->left};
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

/// The pixels whose centres come from the region. A row of them comes from a straight line, so its
/// edges are found by halving: the work grows with the image's outline, not with its area.
class RegionImage {
 public:
  RegionImage(ScanRegion** region, const TransformMatrix& back) : pixels_(region), back_(back) {}

  /// Where membership changes along the columns [left, right), of which there must be some.
  void findEdges(int row, int left, int right, Columns& out) const {
    out.clear();
    const Probe first = probe(left, row), last = probe(right - 1, row);
    if (first.cell.inside) out.push_back(static_cast<std::int16_t>(left));
    findEdgesBetween(first, last, row, out);
    if (last.cell.inside) out.push_back(static_cast<std::int16_t>(right));
  }

 private:
  struct Probe {
    int column;
    RegionPixels::Cell cell;
  };

  Probe probe(int column, int row) const {
    FixedPointXY centre{column * fixedOne + fixedOne / 2, row * fixedOne + fixedOne / 2};
    if (classifyMatrix(&back_) != perspectiveKind)
      centre = {comesFrom(centre, 0), comesFrom(centre, 1)};
    else if (mapFixedPoints(&back_, &centre, 1) != noError)
      return {column, RegionPixels::unseen};
    return {column, pixels_.cellOf(centre.x >> 16, centre.y >> 16)};
  }

  /// Beside an image that is seen nearly edge-on, the way back is longer than 32 bits hold.
  FixedPoint comesFrom(const FixedPointXY& point, int axis) const {
    const auto product = [](std::int64_t a, FixedPoint b) {  // rounded as multiplyFixed does
      return (a * b + (a * b < 0 ? -fixedOne : fixedOne) / 4) / fixedOne;
    };
    const auto& [across, down, origin] = back_.m;
    const std::int64_t sum =
        product(across[axis], point.x) + product(down[axis], point.y) + origin[axis];
    return static_cast<FixedPoint>(std::clamp<std::int64_t>(sum, smallestFixed, largestFixed));
  }

  void findEdgesBetween(const Probe& first, const Probe& last, int row, Columns& out) const {
    if (first.cell.isOneWith(last.cell)) return;
    if (last.column - first.column > 1) {
      const Probe middle = probe(first.column + (last.column - first.column) / 2, row);
      findEdgesBetween(first, middle, row, out);
      findEdgesBetween(middle, last, row, out);
    } else if (first.cell.inside != last.cell.inside) {
      out.push_back(static_cast<std::int16_t>(last.column));
    }
  }

  const RegionPixels pixels_;
  const TransformMatrix back_;
};

ErrorCode storeImage(const RegionImage& image, const Rectangle& box, ScanRegion** region) {
  const int right = std::min(box.right, lastLineCoordinate);
  const int bottom = std::min(box.bottom, lastLineCoordinate);
  RegionWriter writer;
  Columns above, edges, changes;
  for (int row = box.top; row < bottom && box.left < right && !writer.isTooLarge(); ++row) {
    image.findEdges(row, box.left, right, edges);
    differenceOf(above, edges, changes);
    writer.addLine(row, changes);
    above.swap(edges);
  }
  writer.addLine(bottom, above);
  return writer.storeIn(region);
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
  const TransformMatrix back = wayBack(matrix, corners[0]);
  const FixedRectangle image = toFixedRectangle(box);
  if (kind == perspectiveKind || (reachesBack(back, {image.left, image.top}) &&
                                  reachesBack(back, {image.right, image.bottom})))
    return storeImage({region, back}, box, region);
  const auto h = static_cast<std::int16_t>((box.left + box.right) / 2);
  const auto v = static_cast<std::int16_t>((box.top + box.bottom) / 2);
  TransformMatrix near = *matrix;  // the same image round the origin
  offsetMatrix(&near, -toFixed(h), -toFixed(v));
  const ErrorCode error =
      storeImage({region, wayBack(&near, corners[0])}, offset(box, -h, -v), region);
  if (error == noError) OffsetRegion(region, h, v);
  return error;
}

constexpr Implementation operations[] = {
    implements<MapRegionByMatrix, mapRegionByMatrix>(),
};
const OperationList regionMappingOperations{operations};

}  // namespace
}  // namespace lumenfold
