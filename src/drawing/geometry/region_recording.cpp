/*
 * Collects the outlines of shapes as points where membership changes, and makes a region of them
 * when recording stops. Shapes go to the current port's recording, where addStep notes an edge's
 * move as a pair of points. Points toggle, so areas covered twice drop out again, and lines have
 * to add up to closed outlines. Stopping hands the list to storePoints, which sorts it and cancels
 * equal pairs.
 */
#include "drawing/geometry/region_recording.h"

#include <algorithm>
#include <utility>

#include "drawing/geometry/polygons.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/ports.h"
#include "drawing/shapes/shape_edges.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

constexpr std::size_t mostPoints = 32760 / sizeof(PointVH);

RegionRecording& recordingOf(const DrawingPort* port) {
  return drawingState().recordings[port].region;
}

void add(std::initializer_list<PointVH> points) {
  RegionRecording& recording = recordingOf(currentPort());
  // Checked for all points of a call at once, so a step is never half recorded. The flag stays
  // set, and later points are turned away with the same error.
  if (recording.points.size() + points.size() > mostPoints) recording.overflowed = true;
  if (recording.overflowed) return setDrawingError(regionRecordingError);
  for (const PointVH point : points)
    recording.points.push_back(
        {std::min(point.v, lastLineCoordinate), std::min(point.h, lastLineCoordinate)});
}

/// An edge that was at one column above the row is at another from there on.
void addStep(int row, int from, int to) {
  if (from == to) return;
  const auto v = static_cast<std::int16_t>(row);
  add({{v, static_cast<std::int16_t>(from)}, {v, static_cast<std::int16_t>(to)}});
}

void startRegionRecording(DrawingPort& port) {
  RegionRecording& recording = recordingOf(&port) = {};
  port.regionRecording = reinterpret_cast<Handle>(&recording);  // a mark that is not null
  // Taken back when recording stops, so each start needs its stop.
  --port.penVisibility;
}

void stopRegionRecording(DrawingPort& port, ScanRegion** region) {
  if (isMissing(region) || !port.regionRecording) return;
  port.regionRecording = nullptr;
  ++port.penVisibility;
  const RegionRecording recorded = std::exchange(recordingOf(&port), {});
  // The points that fitted are only part of the outlines, so they are dropped rather than stored.
  if (recorded.overflowed) {
    storeRectangle(region, {});
    return setDrawingError(regionRecordingError);
  }
  storePoints(recorded.points, region);
}

constexpr Implementation operations[] = {
    implements<StartRegionRecording, clearing<onPort<startRegionRecording>>>(),
    implements<StopRegionRecording, clearing<onPort<stopRegionRecording>>>(),
};
const OperationList regionRecordingOperations{operations};

}  // namespace

void recordLineInRegion(PointVH from, PointVH to) {
  if (from.v == to.v) return addStep(from.v, from.h, to.h);
  // An upright edge stays in its column, so there is no step to note.
  if (from.h == to.h) return;
  if (from.v > to.v) std::swap(from, to);
  const std::int64_t slope = edgeSlope(from, to);
  std::int64_t crossing = firstCrossing(from, slope);
  int column = from.h;
  for (int row = from.v; row < to.v; ++row, crossing += slope) {
    const auto next = static_cast<int>(crossing >> 16);
    addStep(row, column, next);
    column = next;
  }
  // Brings the edge to the line's own end, where a following line goes on. If the crossings fall
  // in columns 1 and 3, a line from column 0 to 4 over two rows gives the steps 0 to 1, 1 to 3 and
  // 3 to 4.
  addStep(to.v, column, to.h);
}

void recordRectInRegion(const Rectangle& rect) {
  addStep(rect.top, rect.left, rect.right);
  addStep(rect.bottom, rect.left, rect.right);
}

void recordRegionInRegion(ScanRegion** region) {
  for (const PointVH point : inversionPointsOf(region)) add({point});
}

void recordPolygonInRegion(Polygon** polygon) {
  const std::span<const PointVH> points = pointsOf(polygon);
  for (std::size_t i = 1; i < points.size(); ++i) recordLineInRegion(points[i - 1], points[i]);
}

void recordOvalOutlineInRegion(const Rectangle& rect, int ovalWidth, int ovalHeight) {
  if (isEmpty(rect)) return;
  OvalStepper oval(rect, ovalWidth, ovalHeight);
  const int upperEnd = rect.top + ovalHeight / 2;
  // An odd height gives its extra row to the lower half: of 5 rows, 2 lie above and 3 below.
  const int lowerStart = rect.bottom - ovalHeight + ovalHeight / 2;
  const auto column = [&rect](std::int64_t edge) {
    return static_cast<int>(std::clamp<std::int64_t>(edge >> 16, rect.left, rect.right));
  };
  int left = 0, right = 0;  // of the row above: none
  for (int row = rect.top; row < rect.bottom; ++row) {
    if (row < upperEnd || row >= lowerStart) {
      oval.nextRow();
    } else if (row > rect.top) {  // straight sides go on to the lower corners
      // The loop's own increment then lands on lowerStart.
      row = lowerStart - 1;
      continue;
    }
    const int newLeft = column(oval.left), newRight = column(oval.right);
    if (newLeft == left && newRight == right) continue;
    // Closes the old span and opens the new one in the same row; a side that hasn't moved is noted
    // twice and cancels.
    addStep(row, left, right);
    addStep(row, newLeft, newRight);
    left = newLeft;
    right = newRight;
  }
  addStep(rect.bottom, left, right);
}

}  // namespace lumenfold
