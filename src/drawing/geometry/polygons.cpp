/*
 * Records the lines drawn in a port as a polygon, and moves, maps and frees finished ones. Opening
 * allocates a block and notes it in the port's recording; each recorded point extends that block,
 * and closing detaches it, works out its box and trims it. The size field in the block tells how
 * much is in use, while the handle may be longer during recording. An error while adding a point
 * is kept in the recording and reported again at closing.
 */
#include "drawing/geometry/polygons.h"

#include <lumenfold/memory.h>

#include <algorithm>

#include "drawing/geometry/mapping.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// In bytes. The upper limit is what the 16-bit size field can hold.
constexpr int headerSize = 10, growth = 128, largestPolygon = UINT16_MAX;

PolygonRecording& recordingOf(const DrawingPort* port) {
  return drawingState().recordings[port].polygon;
}

bool isMissing(Polygon** polygon) {
  if (polygon && *polygon) return false;
  setDrawingError(nullPolygonError);
  return true;
}

Polygon** openPolygon(DrawingPort& port) {
  const Handle polygon = AllocateClearedHandle(headerSize + growth);
  if (!polygon) {
    setDrawingError(GetMemoryErrorWord());
    return nullptr;
  }
  Polygon** const open = reinterpret_cast<Polygon**>(polygon);
  (*open)->size = headerSize;
  recordingOf(&port) = {open, noError};
  port.polygonRecording = 1;
  // Hides the pen while recording; closePolygon undoes this, so the two must stay paired.
  --port.penVisibility;
  return open;
}

Rectangle boxOf(std::span<const PointVH> points) {
  // Starts inside out, so the first point sets all four sides. No points would leave it that way,
  // which is why closePolygon skips empty polygons.
  Rectangle box{INT16_MAX, INT16_MAX, INT16_MIN, INT16_MIN};
  for (const PointVH p : points)
    box = {std::min(box.top, p.v), std::min(box.left, p.h), std::max(box.bottom, p.v),
           std::max(box.right, p.h)};
  return box;
}

void closePolygon(DrawingPort& port) {
  // Without an open polygon, raising the visibility below would have no matching decrease.
  if (!port.polygonRecording) return;
  port.polygonRecording = 0;
  ++port.penVisibility;
  const auto [polygon, lostPoint] = std::exchange(recordingOf(&port), {});
  if (!polygon || !*polygon) return;
  if (const auto points = pointsOf(polygon); !points.empty()) (*polygon)->box = boxOf(points);
  // Gives back the unused part of the last growth step.
  ResizeHandle(asHandle(polygon), (*polygon)->size);
  // A point lost earlier outranks the outcome of the resize.
  setDrawingError(lostPoint != noError ? lostPoint : GetMemoryErrorWord());
}

void disposePolygon(Polygon** polygon) {
  if (!isMissing(polygon)) DestroyHandle(asHandle(polygon));
}

void offsetPolygon(Polygon** polygon, std::int16_t dh, std::int16_t dv) {
  if (isMissing(polygon)) return;
  (*polygon)->box = offset((*polygon)->box, dh, dv);
  for (PointVH& point : pointsOf(polygon)) {
    point.v = static_cast<std::int16_t>(point.v + dv);
    point.h = static_cast<std::int16_t>(point.h + dh);
  }
}

void mapPolygonBetweenRects(Polygon** polygon, const Rectangle* from, const Rectangle* to) {
  // The box and the points go through the same mapping, so the box's sides land where the points
  // on them do.
  if (isMissing(polygon) || *from == *to) return;
  (*polygon)->box = mapRectangle((*polygon)->box, *from, *to);
  for (PointVH& point : pointsOf(polygon)) point = mapPoint(point, *from, *to);
}

constexpr Implementation operations[] = {
    implements<OpenPolygon, clearing<onPort<openPolygon>>>(),
    implements<ClosePolygon, clearing<onPort<closePolygon>>>(),
    implements<DisposePolygon, clearing<disposePolygon>>(),
    implements<OffsetPolygon, clearing<offsetPolygon>>(),
    implements<MapPolygonBetweenRects, clearing<mapPolygonBetweenRects>>(),
};
const OperationList polygonOperations{operations};

}  // namespace

std::span<PointVH> pointsOf(Polygon** polygon) {
  if (!polygon || !*polygon) return {};
  // The smaller of the stated size and the real block, so a wrong size field can't lead past the
  // end. A trailing part of a point is dropped by the division.
  const int size = std::min<int>((*polygon)->size, GetHandleLength(asHandle(polygon)));
  const int count = std::max(0, size - headerSize) / static_cast<int>(sizeof(PointVH));
  return {(*polygon)->points, static_cast<std::size_t>(count)};
}

void recordPolygonPoint(PointVH point) {
  auto& [open, lostPoint] = recordingOf(currentPort());
  if (!open || !*open) return;
  // The first line adds two points, its start at the pen and its end; later ones add only their
  // end.
  const bool isFirst = (*open)->size == headerSize;
  const int size = (*open)->size + static_cast<int>((isFirst ? 2 : 1) * sizeof(PointVH));
  // The point is dropped and the polygon stays as it was, still usable.
  if (size > largestPolygon) return setDrawingError(lostPoint = memoryFullError);
  if (const int held = GetHandleLength(asHandle(open)); size > held) {
    ResizeHandle(asHandle(open), held + growth);
    if (const ErrorCode error = GetMemoryErrorWord()) return setDrawingError(lostPoint = error);
  }
  // Taken only after the resize, which may move the block.
  Polygon& polygon = **open;
  polygon.size = static_cast<std::uint16_t>(size);
  // One past the new last point. With 4-byte points, the first line makes the size 18, so end is
  // points + 2 and the two points go to indexes 0 and 1.
  PointVH* const end = polygon.points + (size - headerSize) / sizeof(PointVH);
  if (isFirst) end[-2] = currentPort()->penLocation;
  end[-1] = point;
}

}  // namespace lumenfold
