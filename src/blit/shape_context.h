// Where shapes, lines and fills begin: a context for drawing into the current port.
#pragma once

#include <lumenfold/shapes.h>

#include "blit/transfer_core.h"

namespace lumenfold {

/// Chooses the verb's pattern and mode; mode 255 draws nothing.
using ChooseShapePattern = void (*)(EngineContext&, ShapeVerb);
inline constexpr std::int32_t drawNothing = 255;

/// Clips the shape to the port and prepares mode, colours, rows and pixel access. Answers whether
/// there is anything to draw. Keep a DrawingColorsScope around it and the drawing: the device that
/// describes the port's pixels becomes the current one.
bool prepareShapeContext(EngineContext& context, ShapeVerb verb, const Rectangle& shape,
                         ScanRegion** mask, ChooseShapePattern choosePattern);

/// What a pen stroke covers with the current port's pen.
Rectangle penStrokeRectangle(PointVH a, PointVH b);

}  // namespace lumenfold
