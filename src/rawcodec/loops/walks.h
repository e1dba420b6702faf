// The ways through a band: which source pixel makes which destination pixel.
#pragma once

#include "rawcodec/loops/transfer_loop.h"

namespace lumenfold::raw {

void walkOneToOne(const PixelTransferLoop& loop, const BlitParameterBlock& block);

/// The nearest pixel, by the step record.
void walkBySteps(const PixelTransferLoop& loop, const BlitParameterBlock& block);

/// By the offset table; by steps where there is none, which is enough for mirrors.
void walkGeneral(const PixelTransferLoop& loop, const BlitParameterBlock& block);

/// Every source pixel makes two by two: itself and its averages with the pixels to the right,
/// below and diagonally below. Indices can't be averaged and are repeated.
void walkDoubling(const PixelTransferLoop& loop, const BlitParameterBlock& block);

/// The destination pixels that a walk may draw.
constexpr Area drawnArea(const PixelTransferLoop& loop, const BlitParameterBlock& block) {
  const Area area = block.writable & Area{0, 0, block.height, block.width};
  return loop.masked ? area & block.maskArea : area;
}

inline const std::uint8_t* sourceAt(const PixelTransferLoop& loop, const BlitParameterBlock& block,
                                    int x, int y) {
  return block.srcBaseAddr + (y * block.srcRowBytes + x * loop.conversion.sourceSize);
}

inline std::uint8_t* destinationAt(const PixelTransferLoop& loop, const BlitParameterBlock& block,
                                   int x, int y) {
  return block.dstBaseAddr + (y * block.dstRowBytes + x * loop.conversion.destinationSize);
}

/// Calls draw(first, count) for each stretch of the places from `start` to `end` that are wanted.
template <typename Wanted, typename Draw>
void forEachSpan(int start, int end, Wanted wanted, Draw draw) {
  for (int i = start; i < end; ++i) {
    const int first = i;
    while (i < end && wanted(i)) ++i;
    if (i > first) draw(first, i - first);
  }
}

/// The same for the columns of a part of one row that the mask, if there is one, lets through.
template <typename Draw>
void forEachShownSpan(const PixelTransferLoop& loop, const BlitParameterBlock& block,
                      const Area& part, Draw draw) {
  if (part.empty()) return;
  if (!loop.masked) return draw(part.left, part.width());
  const std::uint8_t* mask = block.maskBaseAddr + part.top * block.maskRowBytes;
  forEachSpan(
      part.left, part.right, [mask](int x) { return isMaskBitSet(mask, x); }, draw);
}

}  // namespace lumenfold::raw
