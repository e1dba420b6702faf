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

/// A 16 x 16 image of one bit as pixels of another depth: set bits become black (or white when
/// inverted, which masks want) of direct pixels and all ones of indexed ones. Pixels are native
/// numbers, at most 1024 bytes; other depths than 1, 2, 4, 8, 16, 24 and 32 do nothing.
void expandOneBitImage(const std::uint8_t* image, void* pixels, int depth, bool invert);

}  // namespace lumenfold
