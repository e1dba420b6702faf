// The inverse cosine transform, in the factorisation of Arai, Agui and Nakajima. Its arithmetic is
// part of what a client sees: the same for single numbers and for vectors of them.
#pragma once

#include "codecs/jpeg/entropy.h"

namespace lumenfold::jpeg {

/// Row by row: the level less 128, in eighths.
struct SampleBlock {
  alignas(32) std::int32_t values[64];
};

/// Eight numbers side by side.
using Lanes [[gnu::vector_size(32)]] = std::int32_t;
using UnsignedLanes [[gnu::vector_size(32)]] = std::uint32_t;

/// Made-up coefficients overflow; their products wrap.
[[gnu::always_inline]] inline void multiply(std::int32_t& x, int factor) {
  x = static_cast<std::int32_t>(static_cast<std::uint32_t>(x) * static_cast<std::uint32_t>(factor));
}
[[gnu::always_inline]] inline void multiply(Lanes& x, int factor) {
  x = (Lanes)((UnsignedLanes)x * static_cast<std::uint32_t>(factor));
}

using BlockTransform = void (*)(std::span<const CoefficientBlock>, SampleBlock* out);
BlockTransform chooseTransform();

}  // namespace lumenfold::jpeg
