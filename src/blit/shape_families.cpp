// What stands in for a family that the library is built without: it draws nothing.

#include "blit/shape_families.h"

#include <lumenfold/errors.h>

namespace lumenfold {

[[gnu::weak]] void chooseShapePattern(EngineContext& context, ShapeVerb) {
  context.mode = drawNothing;
}
[[gnu::weak]] ErrorCode prepareFillPattern(EngineContext&) { return parameterError; }
[[gnu::weak]] void setupPatternFill(EngineContext&) {}
[[gnu::weak]] void setupMaskedPatternFill(EngineContext&) {}
[[gnu::weak]] void setupLineDraw(PointVH, PointVH) {}
[[gnu::weak]] void drawOvalShapeSpans(ShapeVerb, const Rectangle&, int, int, int, int) {}
[[gnu::weak]] void drawPolygonSpans(ShapeVerb, Polygon**) {}

}  // namespace lumenfold
