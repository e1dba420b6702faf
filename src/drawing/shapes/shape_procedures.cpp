// The standard drawing procedures. Each tells open recordings and pictures of the shape, then draws
// it, on the screen once for every device that it touches.

#include <lumenfold/shapes.h>

#include <algorithm>
#include <utility>

#include "blit/family_table.h"
#include "blit/rows/transfer_colors.h"
#include "blit/shapes/shapes.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/geometry/polygons.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/geometry/region_recording.h"
#include "drawing/geometry/region_sets.h"
#include "drawing/geometry/work_region.h"
#include "drawing/pictures/picture_recorder.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// ---- Devices -----------------------------------------------------------------------------------

/// Every device finds pen and highlight mode as the first one did.
template <typename Draw>
void drawOnScreens(DrawingPort& port, const Rectangle& shape, Draw draw) {
  // Drawing may change these values, so they are kept here and put back before each further
  // device. After the last one they stay as drawing left them.
  const std::uint8_t highlightFlags = globals().highlightModeFlags;
  const PointVH pen = port.penLocation;
  const std::uint16_t fraction = port.isColor() ? port.color.penFraction : 0;
  const Rectangle& bounds = pixelsOf(port)->bounds;
  // The port's colours are taken to fit the main device at first; they are refreshed only when a
  // device's table has another seed.
  std::uint32_t seed = seedOf(mapOf(globals().mainDevice).colorTable);
  bool isFirst = true;
  for (GraphicsDevice** device = globals().deviceList; device; device = (*device)->next) {
    // The device's rectangle is brought into the port's coordinates: with bounds.left = -100, a
    // screen from 0 to 640 covers -100 to 540.
    if (!hasFlag(**device, deviceFlag::screen) ||
        isEmpty(intersection(offset((*device)->rect, bounds.left, bounds.top), shape)))
      continue;
    setThreadCurrentDevice(device);
    // Screens that were skipped don't count as the first one.
    if (!std::exchange(isFirst, false)) {
      globals().highlightModeFlags = highlightFlags;
      port.penLocation = pen;
      if (port.isColor()) port.color.penFraction = fraction;
    }
    if (const std::uint32_t own = seedOf(mapOf(device).colorTable); own != seed) {
      refreshPortColors(port);
      seed = own;
    }
    draw();
  }
}

/// The shape rectangle tells which screens are touched.
template <typename Draw>
void drawOnDevices(DrawingPort& port, const Rectangle& shape, Draw draw) {
  const ScreenAccessScope access;
  const DrawingColorsScope colors(port);
  GraphicsDevice** const first = globals().deviceList;
  const bool onScreen = isOnScreen(&port.bitmap);
  // With a single device, or away from the screen, one call of draw is enough.
  if (onScreen && first && (*first)->next) {
    drawOnScreens(port, shape, draw);
  } else {
    if (onScreen && first && first != currentDevice()) {
      // After a world of another depth, the port's pixel values are that one's.
      setThreadCurrentDevice(first);
      refreshPortColors(port);
    }
    draw();
  }
  // Set once after all devices, even if the shape touched none of them.
  globals().highlightModeFlags |= highlightUsedUp;
}

// ---- On one device -----------------------------------------------------------------------------

void fill(ShapeVerb verb, const Rectangle& rect, ScanRegion** mask = nullptr) {
  EngineContext context;
  if (!prepareShapeContext(context, verb, rect, mask)) return;
  // Only the part that is left after clipping is filled.
  context.dstRect = context.clipRect;
  if (prepareFillPattern(context) != noError) return;
  fillClipRectangle(context);
  runEngineFinish(context.finishArgument);
}

/// The pen has another size meanwhile.
class PenSizeScope {
 public:
  PenSizeScope(DrawingPort& port, PointVH size)
      : port_(port), before_(std::exchange(port.penSize, size)) {}
  ~PenSizeScope() { port_.penSize = before_; }
  PenSizeScope(const PenSizeScope&) = delete;

 private:
  DrawingPort& port_;
  PointVH before_;
};

/// A side of a frame. Where the pen is one pixel wide, clients that choose the loops see a line.
void drawSide(DrawingPort& port, const Rectangle& side, int penWidth) {
  // Wider sides are filled as rectangles, still with the frame's verb.
  if (penWidth != 1) return fill(frameShape, side);
  // The pen may be one pixel in this direction only. With a pen 5 wide and 1 high, the line for
  // the top side would otherwise run past the right corner.
  const PenSizeScope scope(port, {1, 1});
  // The line includes its end point, so the end is one less than the side's edges: a side from 0
  // to 50 runs to column 49.
  drawPenLine({side.top, side.left}, {static_cast<std::int16_t>(side.bottom - 1),
                                      static_cast<std::int16_t>(side.right - 1)});
}

/// Four sides as wide as the pen; a rectangle that they would cover is painted whole.
void drawRectangle(DrawingPort& port, ShapeVerb verb, const Rectangle& r) {
  const PointVH pen = port.penSize;
  if (verb != frameShape) return fill(verb, r);
  // At height 10 with a pen 5 high, the top and bottom sides already meet.
  if (heightOf(r) <= 2 * pen.v || widthOf(r) <= 2 * pen.h) return fill(paintShape, r);
  const auto top = static_cast<std::int16_t>(r.top + pen.v);
  const auto bottom = static_cast<std::int16_t>(r.bottom - pen.v);
  const auto left = static_cast<std::int16_t>(r.left + pen.h);
  const auto right = static_cast<std::int16_t>(r.right - pen.h);
  // The upper and lower sides take the corners and the other two fit between them. No pixel is
  // drawn twice, which would show in modes that invert.
  drawSide(port, {r.top, r.left, top, r.right}, pen.v);
  drawSide(port, {bottom, r.left, r.bottom, r.right}, pen.v);
  drawSide(port, {top, r.left, bottom, left}, pen.h);
  drawSide(port, {top, right, bottom, r.right}, pen.h);
}

// Draws one pen line for each pair of neighbouring points; fewer than two points draw nothing. It
// doesn't close the outline itself. Each line starts with the highlight flags that the first one
// found, and the pen follows from point to point.
void framePolygon(DrawingPort& port, Polygon** polygon) {
  const std::uint8_t highlightFlags = globals().highlightModeFlags;
  const std::size_t count = pointsOf(polygon).size();
  for (std::size_t i = 1; i < count; ++i) {
    // Both points are copied out of the polygon anew each time, so nothing points into it while a
    // line is drawn.
    const PointVH from = pointsOf(polygon)[i - 1], to = pointsOf(polygon)[i];
    drawPenLine(from, to);
    globals().highlightModeFlags = highlightFlags;
    port.penLocation = to;
  }
}

// ---- The procedures ----------------------------------------------------------------------------

ShapeVerb verbOf(std::uint8_t verb) { return static_cast<ShapeVerb>(verb); }

/// A frame becomes part of the region that the port records.
bool recordsRegion(const DrawingPort& port, std::uint8_t verb) {
  return verb == frameShape && port.regionRecording;
}

// The two numbers are what the shape needs beyond its rectangle: the corner size of a round
// rectangle or the angles of an arc.
void recordInPicture(RectangularShape shape, std::uint8_t verb, const Rectangle& rect,
                     std::int16_t first = 0, std::int16_t second = 0) {
  recordRectangularShape(shape, verbOf(verb), rect, first, second);
}

// The recordings come before the test of the pen's visibility, so a shape drawn with a hidden pen
// is still recorded. The other procedures keep the same order.
void defaultRectProc(DrawingPort& port, std::uint8_t verb, const Rectangle* given) {
  const Rectangle rect = *given;
  if (recordsRegion(port, verb)) recordRectInRegion(rect);
  recordInPicture(RectangularShape::rectangle, verb, rect);
  if (port.penVisibility < 0) return;
  drawOnDevices(port, rect, [&] { drawRectangle(port, verbOf(verb), rect); });
}

void defaultRoundRectProc(DrawingPort& port, std::uint8_t verb, const Rectangle* given,
                          std::int16_t givenWidth, std::int16_t givenHeight) {
  const Rectangle rect = *given;
  // Corners are never larger than the rectangle nor below 0: a corner width of 60 in a rectangle
  // 40 wide becomes 40.
  const int width = std::max(0, std::min<int>(givenWidth, widthOf(rect)));
  const int height = std::max(0, std::min<int>(givenHeight, heightOf(rect)));
  const bool isSquare = width == 0 || height == 0;
  // If either corner size is 0, the region gets width 0, so that it records square corners just as
  // they are drawn.
  if (recordsRegion(port, verb)) recordOvalOutlineInRegion(rect, isSquare ? 0 : width, height);
  recordInPicture(RectangularShape::roundRectangle, verb, rect, static_cast<std::int16_t>(width),
                  static_cast<std::int16_t>(height));
  if (port.penVisibility < 0) return;
  drawOnDevices(port, rect, [&] {
    if (isSquare) return drawRectangle(port, verbOf(verb), rect);
    drawOvalShapeSpans(verbOf(verb), rect, width, height, 0, 360);
  });
}

// An oval is a round rectangle whose corners are as large as the rectangle itself, so it shares
// the outline and span routines.
void defaultOvalProc(DrawingPort& port, std::uint8_t verb, const Rectangle* given) {
  const Rectangle rect = *given;
  if (recordsRegion(port, verb)) recordOvalOutlineInRegion(rect, widthOf(rect), heightOf(rect));
  recordInPicture(RectangularShape::oval, verb, rect);
  if (port.penVisibility < 0) return;
  drawOnDevices(port, rect, [&] {
    drawOvalShapeSpans(verbOf(verb), rect, widthOf(rect), heightOf(rect), 0, 360);
  });
}

// Arcs go into pictures but not into region recordings. An arc of 0 degrees is still recorded,
// though not drawn.
void defaultArcProc(DrawingPort& port, std::uint8_t verb, const Rectangle* given,
                    std::int16_t startAngle, std::int16_t arcAngle) {
  const Rectangle rect = *given;
  recordInPicture(RectangularShape::arc, verb, rect, startAngle, arcAngle);
  if (port.penVisibility < 0 || arcAngle == 0) return;
  // A negative arc is turned into a positive one from its other end: start 30 and arc -90 give
  // first = -60, then start = 300 with 90 degrees to cover. The start lies in 0 to 360, where
  // negative multiples of 360 give 360.
  const int first = arcAngle < 0 ? startAngle + arcAngle : startAngle;
  const int start = first < 0 ? 360 - -first % 360 : first % 360;
  drawOnDevices(port, rect, [&] {
    // Widened to int first, since the size of -32768 doesn't fit in 16 bits.
    drawOvalShapeSpans(verbOf(verb), rect, widthOf(rect), heightOf(rect), start,
                       std::abs(int{arcAngle}));
  });
}

/// Four points, or five with the last at the first one's place, round a rectangle.
bool isRectangle(std::span<const PointVH> p) {
  if (p.size() != 4 && !(p.size() == 5 && p[4] == p[0])) return false;
  // Neighbouring points must share one coordinate, and which one alternates from side to side. The
  // two calls below allow for a first side that is vertical or horizontal.
  const auto goesRound = [p](auto first, auto second) {
    return p[0].*first == p[1].*first && p[1].*second == p[2].*second &&
           p[2].*first == p[3].*first && p[3].*second == p[0].*second;
  };
  return goesRound(&PointVH::h, &PointVH::v) || goesRound(&PointVH::v, &PointVH::h);
}

// The first point is only moved to; the others are recorded as the ends of lines.
void addToOpenPolygon(Polygon** polygon) {
  const std::size_t count = pointsOf(polygon).size();
  if (count == 0) return;
  const PointVH first = pointsOf(polygon)[0];
  MovePenTo(first.h, first.v);
  for (std::size_t i = 1; i < count; ++i) recordPolygonPoint(pointsOf(polygon)[i]);
}

void defaultPolygonProc(DrawingPort& port, std::uint8_t verb, Polygon** polygon) {
  if (!polygon || !*polygon) return setDrawingError(nullPolygonError);
  // Copied now, because the recordings and the drawing run before it is last used.
  const Rectangle box = (*polygon)->box;
  if (verb == frameShape && port.polygonRecording) addToOpenPolygon(polygon);
  if (recordsRegion(port, verb)) recordPolygonInRegion(polygon);
  recordPolygon(verbOf(verb), polygon);
  if (port.penVisibility < 0) return;
  if (verb == frameShape) {
    // The pen reaches beyond the polygon's box, so the stroke's rectangle has to decide which
    // screens are touched.
    const Rectangle covered = penStrokeRectangle({box.top, box.left}, {box.bottom, box.right});
    drawOnDevices(port, covered, [&] { framePolygon(port, polygon); });
  } else {
    drawOnDevices(port, box, [&] {
      // Such a polygon equals its box, so the simpler rectangle fill covers it.
      if (isRectangle(pointsOf(polygon))) return fill(verbOf(verb), box);
      drawPolygonSpans(verbOf(verb), polygon);
    });
  }
}

// Fills the region's box with the region as its mask.
void drawRegion(DrawingPort& port, ShapeVerb verb, ScanRegion** region) {
  const Rectangle box = (*region)->box;
  drawOnDevices(port, box, [&] { fill(verb, box, region); });
}

/// What lies within a pen's size of the region's edge.
bool makeFrame(ScanRegion** region, PointVH pen, ScanRegion** frame) {
  // The inset is made on a copy, as the caller's region must not change. If the inset leaves
  // nothing, the frame is the whole region.
  if (copyRegionContents(region, frame) != noError) return false;
  InsetRegion(frame, pen.h, pen.v);
  if (drawingError() != noError) return false;
  regionSetOperation(RegionOperation::difference, region, frame, frame);
  return drawingError() == noError;
}

void defaultRegionProc(DrawingPort& port, std::uint8_t verb, ScanRegion** region) {
  if (isMissing(region)) return;
  if (recordsRegion(port, verb)) recordRegionInRegion(region);
  recordRegion(verbOf(verb), region);
  if (port.penVisibility < 0) return;
  // A frame is recorded as a frame of the region, but drawn by painting a second region made from
  // its edge. If that can't be made, nothing is drawn, though the recordings are already done.
  if (verb != frameShape) return drawRegion(port, verbOf(verb), region);
  const WorkRegion frame;
  if (frame && makeFrame(region, port.penSize, frame)) drawRegion(port, paintShape, frame);
}

void defaultLineProc(DrawingPort& port, PointVH end) {
  const PointVH start = port.penLocation;
  // While a polygon is recorded, lines go only there and not into an open region as well.
  if (port.polygonRecording) {
    recordPolygonPoint(end);
  } else if (port.regionRecording) {
    recordLineInRegion(start, end);
  }
  // Gets only the end, so it has to run before the pen location changes below.
  recordLine(end);
  if (port.penVisibility >= 0)
    drawOnDevices(port, penStrokeRectangle(start, end), [&] { drawPenLine(start, end); });
  // The pen moves even when it is hidden. It is also set again here because drawing on several
  // devices puts the old location back between them.
  port.penLocation = end;
  if (port.isColor()) port.color.penFraction = penInPixelCentre;
}

// The wrappers pass the current port as the first argument, so the public procedures don't take
// one.
constexpr Implementation operations[] = {
    implements<DefaultLineProc, clearing<onPort<defaultLineProc>>>(),
    implements<DefaultRectProc, clearing<onPort<defaultRectProc>>>(),
    implements<DefaultRoundRectProc, clearing<onPort<defaultRoundRectProc>>>(),
    implements<DefaultOvalProc, clearing<onPort<defaultOvalProc>>>(),
    implements<DefaultArcProc, clearing<onPort<defaultArcProc>>>(),
    implements<DefaultPolygonProc, clearing<onPort<defaultPolygonProc>>>(),
    implements<DefaultRegionProc, clearing<onPort<defaultRegionProc>>>(),
};
const OperationList shapeProcedureOperations{operations};

}  // namespace
}  // namespace lumenfold
