// Patterns on their way to the destination's pixels.
#pragma once

#include "blit/engine_context.h"

namespace lumenfold {

/// Makes the words of a pixel pattern. The pattern keeps them for the next fill of the same kind.
ErrorCode expandPixelPattern(EngineContext& context);

}  // namespace lumenfold
