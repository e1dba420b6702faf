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

}  // namespace lumenfold::raw
