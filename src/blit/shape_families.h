// The families that draw shapes, as the standard drawing procedures call them.
#pragma once

#include "blit/shape_context.h"

namespace lumenfold {

// Steps of a fill within a context that prepareShapeContext has made

/// The verb's pattern and mode from the port; given to prepareShapeContext.
void chooseShapePattern(EngineContext& context, ShapeVerb verb);
/// Turns the pattern into rows of destination pixels; an error draws nothing.
ErrorCode prepareFillPattern(EngineContext& context);
/// With the prepared pattern, within the context's regions.
void fillClipRectangle(EngineContext& context);

// Whole shapes: each draws into the current port on the current device, with a context of its own.
// Keep a DrawingColorsScope around them.

/// A line of the port's pen. The pen's location stays.
void drawPenLine(PointVH from, PointVH to);
/// Ovals and arcs have the rectangle's own size, rounded rectangles that of their corners. Degrees
/// clockwise from twelve o'clock: the start in 0 to 360, the arc above 0; 360 is all of it.
void drawOvalShapeSpans(ShapeVerb verb, const Rectangle& rect, int ovalWidth, int ovalHeight,
                        int startAngle, int arcAngle);
/// Every verb but frames.
void drawPolygonSpans(ShapeVerb verb, Polygon** polygon);

}  // namespace lumenfold
