// Pen and shape operations: each draws through the current port's procedures.

#include <lumenfold/shapes.h>

#include "drawing/ports.h"
#include "drawing/screen_access.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

/// Calls the port's procedure; an empty place in a client's record stands for the standard one.
template <auto Slot, typename... Arguments>
void drawThrough(const DrawingPort& port, Arguments... arguments) {
  // Lives until the function returns, so direct access begins before the procedure runs and ends
  // after it.
  const ScreenAccessScope access;
  const auto own = proceduresOf(port).*Slot;
  const auto procedure = own ? own : drawingState().procedures.*Slot;
  procedure(arguments...);
}

/// The operations of one shape; what describes it follows the verb in the procedure's arguments.
template <auto Slot>
struct Shape;
// Takes the operations' parameters from the procedure's type: a slot of type void
// (*)(std::uint8_t, A, B) gives draw(A, B) and fill(A, B, pattern). A slot whose first argument
// isn't the verb's byte matches only the undefined template above and doesn't compile.
template <typename... Description, void (*DrawingProcRecord::*Slot)(std::uint8_t, Description...)>
struct Shape<Slot> {
  // The verb is a template argument, not a parameter, so that each verb gives a function of its
  // own with just the shape's parameters, as the table below needs. Without a current port nothing
  // is drawn.
  template <ShapeVerb Verb>
  static void draw(Description... shape) {
    if (const DrawingPort* port = currentPort()) drawThrough<Slot>(*port, Verb, shape...);
  }
  static void fill(Description... shape, const BitPattern8* pattern) {
    DrawingPort* const port = currentPort();
    if (!port) return;
    // The procedure gets the verb and the shape but no pattern, so the pattern has to be in the
    // port's fill field before the call. Nothing here puts the earlier one back.
    setPatternField(*port, PatternField::fill, *pattern);
    drawThrough<Slot>(*port, fillShape, shape...);
  }
  // Differs from fill only in the pattern's type, a handle to a pixel pattern, which picks another
  // setPatternField.
  static void fillWithPixels(Description... shape, PixelPattern** pattern) {
    DrawingPort* const port = currentPort();
    if (!port) return;
    setPatternField(*port, PatternField::fill, pattern);
    drawThrough<Slot>(*port, fillShape, shape...);
  }
};
using RectangleShape = Shape<&DrawingProcRecord::rectangle>;
using OvalShape = Shape<&DrawingProcRecord::oval>;
using RoundRectangleShape = Shape<&DrawingProcRecord::roundRectangle>;
using ArcShape = Shape<&DrawingProcRecord::arc>;
using RegionShape = Shape<&DrawingProcRecord::region>;
using PolygonShape = Shape<&DrawingProcRecord::polygon>;

// ---- Pen ---------------------------------------------------------------------------------------

constexpr std::uint16_t penInPixelCentre = 0x8000;

// The addition is done in int and cut back to 16 bits, so a pen pushed past the edge of the
// coordinates wraps round: 32767 + 1 gives -32768.
std::int16_t sum(std::int16_t a, std::int16_t b) { return static_cast<std::int16_t>(a + b); }

// Draws nothing and calls no procedure of the port. Callers pass h before v, while the point
// stores v first.
void movePenTo(std::int16_t h, std::int16_t v) {
  DrawingPort* const port = currentPort();
  if (!port) return;
  port->penLocation = {v, h};
  // Half of 0x10000, so the pen stands in the middle of its pixel, whatever fraction earlier
  // drawing left.
  drawingState().penFraction = penInPixelCentre;
  // Colour ports have a fraction of their own, which must agree with the shared one.
  if (port->isColor()) port->color.penFraction = penInPixelCentre;
}

// From h 10 and v 20, a move by 5 and -3 ends at h 15 and v 17.
void movePenBy(std::int16_t dh, std::int16_t dv) {
  if (const DrawingPort* port = currentPort())
    movePenTo(sum(port->penLocation.h, dh), sum(port->penLocation.v, dv));
}

// Only the end point is handed on. The pen's location isn't changed here; that is left to the line
// procedure.
void drawLineTo(std::int16_t h, std::int16_t v) {
  drawingState().penFraction = penInPixelCentre;
  // A line has no verb, so it goes to drawThrough directly and not through Shape.
  if (const DrawingPort* port = currentPort())
    drawThrough<&DrawingProcRecord::line>(*port, PointVH{v, h});
}

// Starts from the location the port holds now, so successive calls join up only if the line
// procedure has moved the pen.
void drawLineBy(std::int16_t dh, std::int16_t dv) {
  if (const DrawingPort* port = currentPort())
    drawLineTo(sum(port->penLocation.h, dh), sum(port->penLocation.v, dv));
}

// Pairs each public operation with the function that does its work. A shape takes six entries:
// four verbs, then fill with a plain pattern and fill with a pixel pattern. The verb in draw has
// to fit the operation named beside it, since verbs share one signature and a mix-up would still
// compile.
constexpr Implementation operations[] = {
    implements<MovePenTo, clearing<movePenTo>>(),
    implements<MovePenBy, clearing<movePenBy>>(),
    implements<DrawLineTo, clearing<drawLineTo>>(),
    implements<DrawLineBy, clearing<drawLineBy>>(),

    implements<FrameRectangle, clearing<RectangleShape::draw<frameShape>>>(),
    implements<PaintRectangle, clearing<RectangleShape::draw<paintShape>>>(),
    implements<EraseRectangle, clearing<RectangleShape::draw<eraseShape>>>(),
    implements<InvertRectangle, clearing<RectangleShape::draw<invertShape>>>(),
    implements<FillRectangle, clearing<RectangleShape::fill>>(),
    implements<FillRectangleColorPattern, clearing<RectangleShape::fillWithPixels>>(),

    implements<FrameOvalShape, clearing<OvalShape::draw<frameShape>>>(),
    implements<PaintOvalShape, clearing<OvalShape::draw<paintShape>>>(),
    implements<EraseOvalShape, clearing<OvalShape::draw<eraseShape>>>(),
    implements<InvertOvalShape, clearing<OvalShape::draw<invertShape>>>(),
    implements<FillOvalShape, clearing<OvalShape::fill>>(),
    implements<FillOvalShapeColorPattern, clearing<OvalShape::fillWithPixels>>(),

    implements<FrameRoundRectangle, clearing<RoundRectangleShape::draw<frameShape>>>(),
    implements<PaintRoundRectangle, clearing<RoundRectangleShape::draw<paintShape>>>(),
    implements<EraseRoundRectangle, clearing<RoundRectangleShape::draw<eraseShape>>>(),
    implements<InvertRoundRectangle, clearing<RoundRectangleShape::draw<invertShape>>>(),
    implements<FillRoundRectangle, clearing<RoundRectangleShape::fill>>(),
    implements<FillRoundRectangleColorPattern, clearing<RoundRectangleShape::fillWithPixels>>(),

    implements<FrameArcShape, clearing<ArcShape::draw<frameShape>>>(),
    implements<PaintArcShape, clearing<ArcShape::draw<paintShape>>>(),
    implements<EraseArcShape, clearing<ArcShape::draw<eraseShape>>>(),
    implements<InvertArcShape, clearing<ArcShape::draw<invertShape>>>(),
    implements<FillArcShape, clearing<ArcShape::fill>>(),
    implements<FillArcShapeColorPattern, clearing<ArcShape::fillWithPixels>>(),

    implements<FrameRegion, clearing<RegionShape::draw<frameShape>>>(),
    implements<PaintRegion, clearing<RegionShape::draw<paintShape>>>(),
    implements<EraseRegion, clearing<RegionShape::draw<eraseShape>>>(),
    implements<InvertRegion, clearing<RegionShape::draw<invertShape>>>(),
    implements<FillRegion, clearing<RegionShape::fill>>(),
    implements<FillRegionColorPattern, clearing<RegionShape::fillWithPixels>>(),

    implements<FramePolygon, clearing<PolygonShape::draw<frameShape>>>(),
    implements<PaintPolygon, clearing<PolygonShape::draw<paintShape>>>(),
    implements<ErasePolygon, clearing<PolygonShape::draw<eraseShape>>>(),
    implements<InvertPolygon, clearing<PolygonShape::draw<invertShape>>>(),
    implements<FillPolygon, clearing<PolygonShape::fill>>(),
    implements<FillPolygonColorPattern, clearing<PolygonShape::fillWithPixels>>(),
};
// Gets the whole array, so an operation added above needs no second entry here.
const OperationList shapeOperations{operations};

}  // namespace
}  // namespace lumenfold
