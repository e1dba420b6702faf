// Pen and shape operations: each draws through the current port's procedures.

#include <lumenfold/shapes.h>

#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Turns the public pen and shape calls into calls of the current port's drawing procedures, so a
// port with its own procedures sees every shape. A shape call passes its verb and description to
// the procedure in its slot; fills first store their pattern in the port, where the procedure
// finds it. Moving the pen changes only the stored position. Drawing a line leaves that to the
// line procedure, which gets just the end point. Screen access is held for as long as the
// procedure runs.
template <auto Slot, typename... Arguments>
void drawThrough(const DrawingPort& port, Arguments... arguments) {
  const ScreenAccessScope access;
  procedureOf<Slot>(port)(arguments...);
}

/// The operations of one shape; what describes it follows the verb in the procedure's arguments.
template <auto Slot>
struct Shape;
// The argument types after the verb are deduced from the slot itself, so each shape's functions
// take exactly what its procedure takes: a round rectangle gets two corner sizes, an arc two
// angles. A slot without a verb, such as the one for lines, doesn't match and won't compile here.
template <typename... Description, void (*DrawingProcRecord::*Slot)(std::uint8_t, Description...)>
struct Shape<Slot> {
  // The verb is a template argument, so each table entry below is a plain function with the
  // signature of its operation.
  template <ShapeVerb Verb>
  static void draw(DrawingPort& port, Description... shape) {
    drawThrough<Slot>(port, Verb, shape...);
  }
  static void fill(DrawingPort& port, Description... shape, const BitPattern8* pattern) {
    // Must come before the call: the procedure is told only to fill, not with what. The pattern
    // stays in the port afterwards.
    setPatternField(port, PatternField::fill, *pattern);
    drawThrough<Slot>(port, fillShape, shape...);
  }
  static void fillWithPixels(DrawingPort& port, Description... shape, PixelPattern** pattern) {
    // Here the handle itself is passed on, where the version above passes the pattern's eight
    // bytes.
    setPatternField(port, PatternField::fill, pattern);
    drawThrough<Slot>(port, fillShape, shape...);
  }
};
using RectangleShape = Shape<&DrawingProcRecord::rectangle>;
using OvalShape = Shape<&DrawingProcRecord::oval>;
using RoundRectangleShape = Shape<&DrawingProcRecord::roundRectangle>;
using ArcShape = Shape<&DrawingProcRecord::arc>;
using RegionShape = Shape<&DrawingProcRecord::region>;
using PolygonShape = Shape<&DrawingProcRecord::polygon>;

// ---- Pen ---------------------------------------------------------------------------------------

std::int16_t sum(std::int16_t a, std::int16_t b) { return static_cast<std::int16_t>(a + b); }

// Arguments come with h first, but PointVH holds v first.
void movePenTo(DrawingPort& port, std::int16_t h, std::int16_t v) {
  port.penLocation = {v, h};
  // The fraction is kept both in the drawing state and in colour ports. Both go back to the
  // centre, so that no part of a pixel from earlier drawing carries over.
  drawingState().penFraction = penInPixelCentre;
  if (port.isColor()) port.color.penFraction = penInPixelCentre;
}

// Sums are cut to 16 bits, so moving on by 1 from 32767 wraps round to -32768.
void movePenBy(DrawingPort& port, std::int16_t dh, std::int16_t dv) {
  movePenTo(port, sum(port.penLocation.h, dh), sum(port.penLocation.v, dv));
}

// Doesn't set the pen location, since the procedure still needs the old one as the line's start.
// The standard line procedure moves the pen to the end when it has finished, and a client's own
// procedure has to do so too if later relative moves are to start there.
void drawLineTo(DrawingPort& port, std::int16_t h, std::int16_t v) {
  drawingState().penFraction = penInPixelCentre;
  drawThrough<&DrawingProcRecord::line>(port, PointVH{v, h});
}

// The end is worked out from the pen location before the line is drawn.
void drawLineBy(DrawingPort& port, std::int16_t dh, std::int16_t dv) {
  drawLineTo(port, sum(port.penLocation.h, dh), sum(port.penLocation.v, dv));
}

/// Starts with a clear result; does nothing while there is no port.
template <auto Routine>
constexpr auto inPort = clearing<onPort<Routine>>;

// Every shape has six entries: four verbs and two kinds of fill. A new shape needs a Shape alias
// for its slot and the same six lines.
constexpr Implementation operations[] = {
    implements<MovePenTo, inPort<movePenTo>>(),
    implements<MovePenBy, inPort<movePenBy>>(),
    implements<DrawLineTo, inPort<drawLineTo>>(),
    implements<DrawLineBy, inPort<drawLineBy>>(),

    implements<FrameRectangle, inPort<RectangleShape::draw<frameShape>>>(),
    implements<PaintRectangle, inPort<RectangleShape::draw<paintShape>>>(),
    implements<EraseRectangle, inPort<RectangleShape::draw<eraseShape>>>(),
    implements<InvertRectangle, inPort<RectangleShape::draw<invertShape>>>(),
    implements<FillRectangle, inPort<RectangleShape::fill>>(),
    implements<FillRectangleColorPattern, inPort<RectangleShape::fillWithPixels>>(),

    implements<FrameOvalShape, inPort<OvalShape::draw<frameShape>>>(),
    implements<PaintOvalShape, inPort<OvalShape::draw<paintShape>>>(),
    implements<EraseOvalShape, inPort<OvalShape::draw<eraseShape>>>(),
    implements<InvertOvalShape, inPort<OvalShape::draw<invertShape>>>(),
    implements<FillOvalShape, inPort<OvalShape::fill>>(),
    implements<FillOvalShapeColorPattern, inPort<OvalShape::fillWithPixels>>(),

    implements<FrameRoundRectangle, inPort<RoundRectangleShape::draw<frameShape>>>(),
    implements<PaintRoundRectangle, inPort<RoundRectangleShape::draw<paintShape>>>(),
    implements<EraseRoundRectangle, inPort<RoundRectangleShape::draw<eraseShape>>>(),
    implements<InvertRoundRectangle, inPort<RoundRectangleShape::draw<invertShape>>>(),
    implements<FillRoundRectangle, inPort<RoundRectangleShape::fill>>(),
    implements<FillRoundRectangleColorPattern, inPort<RoundRectangleShape::fillWithPixels>>(),

    implements<FrameArcShape, inPort<ArcShape::draw<frameShape>>>(),
    implements<PaintArcShape, inPort<ArcShape::draw<paintShape>>>(),
    implements<EraseArcShape, inPort<ArcShape::draw<eraseShape>>>(),
    implements<InvertArcShape, inPort<ArcShape::draw<invertShape>>>(),
    implements<FillArcShape, inPort<ArcShape::fill>>(),
    implements<FillArcShapeColorPattern, inPort<ArcShape::fillWithPixels>>(),

    implements<FrameRegion, inPort<RegionShape::draw<frameShape>>>(),
    implements<PaintRegion, inPort<RegionShape::draw<paintShape>>>(),
    implements<EraseRegion, inPort<RegionShape::draw<eraseShape>>>(),
    implements<InvertRegion, inPort<RegionShape::draw<invertShape>>>(),
    implements<FillRegion, inPort<RegionShape::fill>>(),
    implements<FillRegionColorPattern, inPort<RegionShape::fillWithPixels>>(),

    implements<FramePolygon, inPort<PolygonShape::draw<frameShape>>>(),
    implements<PaintPolygon, inPort<PolygonShape::draw<paintShape>>>(),
    implements<ErasePolygon, inPort<PolygonShape::draw<eraseShape>>>(),
    implements<InvertPolygon, inPort<PolygonShape::draw<invertShape>>>(),
    implements<FillPolygon, inPort<PolygonShape::fill>>(),
    implements<FillPolygonColorPattern, inPort<PolygonShape::fillWithPixels>>(),
};
const OperationList shapeOperations{operations};

}  // namespace
}  // namespace lumenfold
