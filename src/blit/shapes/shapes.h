// Shapes, as the standard drawing procedures have them drawn: each into the current port on the
// current device. Keep a DrawingColorsScope around the calls: the device that describes the port's
// pixels becomes the current one.
#pragma once

#include <lumenfold/shapes.h>

#include "blit/transfers/transfer_core.h"

namespace lumenfold {

// Steps of a fill

/// Clips the shape to the port and prepares pattern, mode, colours and rows. Answers whether there
/// is anything to draw.
bool prepareShapeContext(EngineContext& context, ShapeVerb verb, const Rectangle& shape,
                         ScanRegion** mask = nullptr);
/// Turns the pattern into rows of destination pixels; an error draws nothing.
ErrorCode prepareFillPattern(EngineContext& context);
/// With the prepared pattern, within the context's regions.
void fillClipRectangle(EngineContext& context);

// Whole shapes

/// A line of the port's pen. The pen's location stays.
void drawPenLine(PointVH from, PointVH to);
/// What it covers.
Rectangle penStrokeRectangle(PointVH a, PointVH b);

/// Ovals and arcs have the rectangle's own size, rounded rectangles that of their corners. Degrees
/// clockwise from twelve o'clock: the start in 0 to 360, the arc above 0; 360 is all of it.
void drawOvalShapeSpans(ShapeVerb verb, const Rectangle& rect, int ovalWidth, int ovalHeight,
                        int startAngle, int arcAngle);
/// Every verb but frames.
void drawPolygonSpans(ShapeVerb verb, Polygon** polygon);

}  // namespace lumenfold
