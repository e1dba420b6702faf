// Draws the blocks of one strip by copying tiles.
#pragma once

#include "codecs/cinepak/codebooks.h"

namespace lumenfold::cinepak {

struct StripBlocks {
  int left, top;      // in the destination's pixels; may lie outside it
  int columns, rows;  // blocks
  std::uint8_t vectorsId;
  std::span<const std::uint8_t> vectors;
};

/// Blocks that don't lie wholly in the area are read and not drawn. Drawing ends where the vectors
/// do. The codebooks have the style.
void drawStrip(const StripBlocks& strip, const StripCodebooks& books, const PixelStyle& style,
               const PixelArea& area);

}  // namespace lumenfold::cinepak
