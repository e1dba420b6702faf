// Patterns on their way to the destination's pixels.
#pragma once

#include <lumenfold/shapes.h>

#include "blit/engine_context.h"

namespace lumenfold {

/// The port's pattern for a verb, and the mode to draw it in.
void chooseShapePattern(EngineContext& context, ShapeVerb verb);
inline constexpr std::int32_t drawNothing = 255;  // such a mode

/// Makes the words of a pixel pattern. The pattern keeps them for the next fill of the same kind.
ErrorCode expandPixelPattern(EngineContext& context);

}  // namespace lumenfold
