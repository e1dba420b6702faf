// Conversions that look at the destination too: alpha blends and the transparent colour.
#pragma once

#include <optional>

#include "rawcodec/loops/conversions.h"

namespace lumenfold::raw {

/// For a mode without its dither bit. Nothing when these formats don't blend so.
std::optional<Conversion> blendBetween(FourCharacterCode source, FourCharacterCode destination,
                                       int mode);

}  // namespace lumenfold::raw
