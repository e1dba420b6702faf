// Making, moving and asking regions.

#include <lumenfold/memory.h>
#include <lumenfold/regions.h>

#include <algorithm>

#include "drawing/geometry/mapping.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/ports/drawing_state.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Creates, disposes of, moves and queries regions held in handles, and registers these functions
// in the list at the end. A missing region is left alone, or answers as an empty one would.
// Rectangular regions take a short path that works on the box only. Others are shifted in place in
// their scan lines when that is exact; otherwise they are taken apart into inversion points,
// changed and stored again. Moved coordinates are clamped to the plane, and the wide-open region
// never moves or scales.
ScanRegion** newEmptyRegion() {
  const Handle region = AllocateClearedHandle(rectangularRegionSize);
  if (!region) {
    setDrawingError(GetMemoryErrorWord());
    return nullptr;
  }
  static_cast<ScanRegion*>(*region)->size = rectangularRegionSize;
  return reinterpret_cast<ScanRegion**>(region);
}

void disposeRegionHandle(ScanRegion** region) {
  if (!isMissing(region)) DestroyHandle(asHandle(region));
}

void copyRegion(ScanRegion** source, ScanRegion** destination) {
  if (!isMissing(source) && !isMissing(destination)) copyRegionContents(source, destination);
}

void setRegionEmpty(ScanRegion** region) {
  if (!isMissing(region)) storeRectangle(region, {});
}

void setRegionToRect(ScanRegion** region, const Rectangle* rect) {
  const Rectangle box = *rect;  // it may be the region's own
  if (!isMissing(region)) storeRectangle(region, box);
}

void setRegionToRectCoordinates(ScanRegion** region, std::int16_t left, std::int16_t top,
                                std::int16_t right, std::int16_t bottom) {
  if (!isMissing(region)) storeRectangle(region, {top, left, bottom, right});
}

// ---- Moving ------------------------------------------------------------------------------------

/// The wide-open region stands for no limit at all: it has no place to move from.
bool isWideOpen(ScanRegion** region) {
  // The box alone doesn't tell: a region with scan lines can fill the same box, and that one does
  // move.
  return isRectangular(region) && (*region)->box == wideOpenRectangle;
}

// Takes an int so that the sum of two 16-bit values arrives whole: 32000 + 1000 is clamped to the
// last coordinate, where a 16-bit sum would have wrapped to a negative one.
std::int16_t within(int coordinate, int last) {
  return static_cast<std::int16_t>(std::clamp<int>(coordinate, firstLineCoordinate, last));
}

/// Coordinates stop at the edge of the plane.
Rectangle limited(int top, int left, int bottom, int right) {
  constexpr int last = wideOpenRectangle.right;
  return {within(top, last), within(left, last), within(bottom, last), within(right, last)};
}

// For moves that can't be done by shifting words, such as scaling and clamping: each inversion
// point moves by itself, and the region is built anew from the list.
template <typename Move>
void movePoints(ScanRegion** region, Move move) {
  InversionPoints points = inversionPointsOf(region);
  for (PointVH& point : points) point = move(point);
  storePoints(std::move(points), region);
}

/// While all coordinates stay on the plane
void shiftLines(ScanRegion** region, int dh, int dv) {
  bool isRow = true;
  for (std::int16_t& word : lineWordsOf(region)) {
    const bool isEnd = word == endOfScanLine;
    if (!isEnd) word = static_cast<std::int16_t>(word + (isRow ? dv : dh));
    isRow = isEnd;
  }
}

void offsetRegion(ScanRegion** region, std::int16_t dh, std::int16_t dv) {
  if (isMissing(region) || isWideOpen(region)) return;
  const Rectangle& box = (*region)->box;
  const Rectangle target = limited(box.top + dv, box.left + dh, box.bottom + dv, box.right + dh);
  if (isRectangular(region)) {
    storeRectangle(region, target);
    return;
  }
  constexpr Rectangle plane{firstLineCoordinate, firstLineCoordinate, lastLineCoordinate,
                            lastLineCoordinate};
  // Shifting is exact only when no edge was clamped and every coordinate fits into a scan line.
  // The box encloses all the lines, so testing it is enough. Otherwise the points are clamped one
  // by one below.
  if (target == offset(box, dh, dv) && contains(plane, target)) {
    (*region)->box = target;
    return shiftLines(region, dh, dv);
  }
  movePoints(region, [dh, dv](PointVH point) -> PointVH {
    return {within(point.v + dv, lastLineCoordinate), within(point.h + dh, lastLineCoordinate)};
  });
}

/// Moves the ends of a row's spans inwards. Spans that come to touch become one.
void insetSpans(const Columns& row, int distance, Columns& out) {
  out.clear();
  for (std::size_t i = 0; i + 1 < row.size(); i += 2) {
    const std::int16_t left = within(row[i] + distance, lastLineCoordinate);
    const std::int16_t right = within(row[i + 1] - distance, lastLineCoordinate);
    // A span no wider than twice the distance vanishes: 10 to 14, inset by 2, would be 12 to 12.
    if (left >= right) continue;
    // Only a negative distance, which widens spans, lets neighbours meet: 0 to 4 and 6 to 10 with
    // -1 become -1 to 5 and 5 to 11, kept as -1 to 11.
    if (!out.empty() && left <= out.back()) {
      out.back() = std::max(out.back(), right);
    } else {
      out.insert(out.end(), {left, right});
    }
  }
}

/// Insets every row, and exchanges rows and columns: twice, and all sides have moved.
InversionPoints insetAndTranspose(const InversionPoints& points, int distance) {
  InversionPoints transposed;
  Columns row, inset, above, changes;
  forEachRow(points, [&](std::int16_t v, const Columns& toggled) {
    // The points of a row tell only where it differs from the row above, so they are combined with
    // that row's edges to get all of its own.
    differenceOf(row, toggled, changes);
    std::swap(row, changes);
    insetSpans(row, distance, inset);
    // The same step backwards: only edges that differ from the previous inset row become points
    // again.
    differenceOf(above, inset, changes);
    for (const std::int16_t h : changes) transposed.push_back({h, v});
    std::swap(above, inset);
  });
  // The points were gathered by their old rows, but the old columns are the rows now, so they need
  // sorting before the next pass.
  normalize(transposed);
  return transposed;
}

void insetRegion(ScanRegion** region, std::int16_t dh, std::int16_t dv) {
  if (isMissing(region) || isWideOpen(region) || (dh == 0 && dv == 0)) return;
  if (isRectangular(region)) {
    const Rectangle& box = (*region)->box;
    storeRectangle(region, limited(box.top + dv, box.left + dh, box.bottom - dv, box.right - dh));
    return;
  }
  const InversionPoints transposed = insetAndTranspose(inversionPointsOf(region), dh);
  // The first pass moved left and right edges by dh and left the shape transposed. This one moves
  // the former top and bottom by dv and turns it upright again.
  storePoints(insetAndTranspose(transposed, dv), region);
}

void mapRegionBetweenRects(ScanRegion** region, const Rectangle* from, const Rectangle* to) {
  if (isMissing(region) || *from == *to || isWideOpen(region)) return;
  if (isRectangular(region)) {
    storeRectangle(region, mapRectangle((*region)->box, *from, *to));
    return;
  }
  movePoints(region, [from, to](PointVH point) -> PointVH {
    const PointVH target = mapPoint(point, *from, *to);
    return {within(target.v, lastLineCoordinate), within(target.h, lastLineCoordinate)};
  });
}

// ---- Asking ------------------------------------------------------------------------------------

std::uint8_t regionIsEmpty(ScanRegion** region) {
  return isMissing(region) || isEmpty((*region)->box);
}

/// Whether the region has a pixel in the rectangle.
bool reaches(ScanRegion** region, const Rectangle& rect) {
  const Rectangle common = intersection(rect, (*region)->box);
  // The overlap of the boxes settles it for a rectangle. Other shapes may have a hole or a notch
  // just there, so their rows are searched.
  if (isEmpty(common) || isRectangular(region)) return !isEmpty(common);
  RegionScan scan(region, common.left, common.right);
  for (int row = common.top; row < common.bottom;) {
    // The scan tells how far to go on, so rows that are alike are looked at once.
    row += scan.stepTo(row);
    if (!scan.spans().empty()) return true;
  }
  return false;
}

std::uint8_t rectIntersectsRegion(const Rectangle* rect, ScanRegion** region) {
  return !isMissing(region) && reaches(region, *rect);
}

std::uint8_t pointInRegion(PointVH point, ScanRegion** region) {
  if (isMissing(region) || !isInside(point, (*region)->box)) return 0;
  bool inside = false;
  // Every change at or above the point's row and at or left of its column flips the answer. With
  // changes at 5 and 15, column 8 is flipped once and lies inside; column 20 is flipped twice and
  // lies outside.
  for (ScanLines lines(region); lines.row() <= point.v; lines.next())
    for (const std::int16_t column : lines.changes()) inside ^= column <= point.h;
  return inside;
}

constexpr Implementation operations[] = {
    implements<NewEmptyRegion, clearing<newEmptyRegion>>(),
    implements<DisposeRegionHandle, clearing<disposeRegionHandle>>(),
    implements<CopyRegion, clearing<copyRegion>>(),
    implements<SetRegionEmpty, clearing<setRegionEmpty>>(),
    implements<SetRegionToRect, clearing<setRegionToRect>>(),
    implements<SetRegionToRectCoordinates, clearing<setRegionToRectCoordinates>>(),
    implements<OffsetRegion, clearing<offsetRegion>>(),
    implements<InsetRegion, clearing<insetRegion>>(),
    implements<MapRegionBetweenRects, clearing<mapRegionBetweenRects>>(),
    implements<RegionIsEmpty, clearing<regionIsEmpty>>(),
    implements<RectIntersectsRegion, clearing<rectIntersectsRegion>>(),
    implements<PointInRegion, clearing<pointInRegion>>(),
};
const OperationList regionOperations{operations};

}  // namespace
}  // namespace lumenfold
