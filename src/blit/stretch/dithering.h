// Error diffusion: what a drawn pixel lacks of its colour goes half to the next pixel and half to
// the one below. Rows are walked to the right and to the left by turns, so that no pattern drifts.
#pragma once

#include <memory>

#include "blit/rows/transfer_operators.h"

namespace lumenfold {

class Ditherer {
 public:
  virtual ~Ditherer() = default;

  /// Makes colours what the operator takes. Both rows begin at the clip rectangle's left edge; only
  /// columns within the spans are drawn, and errors don't pass any others.
  virtual void dither(int row, std::span<const ColumnSpan> spans, const std::uint32_t* colors,
                      std::uint32_t* values) = 0;
};

/// For a destination of at most 16 bits.
std::unique_ptr<Ditherer> newDitherer(const EngineContext& context, const TransferOperator& chosen);

}  // namespace lumenfold
