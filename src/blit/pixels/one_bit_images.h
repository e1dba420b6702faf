#pragma once

#include <cstdint>

namespace lumenfold {

/// A 16 x 16 cursor image of one bit as pixels of another depth: set bits become black (or white
/// when inverted, which masks want) of direct pixels and all ones of indexed ones. Pixels are
/// native numbers, at most 1024 bytes; other depths than 1, 2, 4, 8, 16, 24 and 32 do nothing.
void expandOneBitImage(const std::uint8_t* image, void* pixels, int depth, bool invert);

}  // namespace lumenfold
