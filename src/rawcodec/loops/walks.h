// The ways through a band: which source pixel makes which destination pixel.
#pragma once

#include <cstring>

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

/// Where the bits that are like the one at x end, or `end`.
inline int endOfEqualBits(const std::uint8_t* mask, int x, int end) {
  const bool isSet = isMaskBitSet(mask, x);
  const std::uint64_t equalBits = isSet ? ~std::uint64_t{0} : 0;
  const auto areEqual = [&](int count) {
    return x % 8 == 0 && end - x >= count && !std::memcmp(mask + x / 8, &equalBits, count / 8);
  };
  while (x < end && isMaskBitSet(mask, x) == isSet) x += areEqual(64) ? 64 : areEqual(8) ? 8 : 1;
  return x;
}

/// Calls draw(first, count) for each stretch of columns in a part of one row that the mask, if
/// there is one, lets through.
template <typename Draw>
void forEachShownSpan(const PixelTransferLoop& loop, const BlitParameterBlock& block,
                      const Area& part, Draw draw) {
  if (part.empty()) return;
  if (!loop.masked) return draw(part.left, part.width());
  const std::uint8_t* mask = block.maskBaseAddr + part.top * block.maskRowBytes;
  for (int x = part.left, end; x < part.right; x = end) {
    end = endOfEqualBits(mask, x, part.right);
    if (isMaskBitSet(mask, x)) draw(x, end - x);
  }
}

}  // namespace lumenfold::raw
