// PixelPattern::type
#pragma once

#include <cstdint>

namespace lumenfold::patternType {

/// Made by the library from 8 bytes, drawn in the port's colours. The port that has it owns it.
inline constexpr std::uint16_t bits = 0;
inline constexpr std::uint16_t pixels = 1, oneColor = 2, ditheredPixels = 3;

}  // namespace lumenfold::patternType
