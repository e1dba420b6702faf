// Where the pixels of a scaled, mirrored or turned image come from: the matrix, read backwards.
#pragma once

#include <memory>

#include "rawcodec/loops/transfer_loop.h"

namespace lumenfold::raw {

PixelStepRecord stepRecordOf(TransformMatrix matrix, const Rectangle& source);

/// All that an offset table depends on, beside its matrix and mask.
struct OffsetPlan {
  Rectangle source, destination;
  Area readable;  // from the source rectangle's top left
  Area area;      // that gets entries, from the destination rectangle's top left
  std::int32_t rowBytes, pixelSize;
  friend bool operator==(const OffsetPlan&, const OffsetPlan&) = default;
};

/// The source of each destination pixel, as BlitParameterBlock::srcOffsetTable has it.
struct OffsetTable {
  OffsetPlan plan;
  std::unique_ptr<std::uint32_t[]> entries;
  bool hasMask = false;
};

/// Pixels whose bit in the mask, which may be null, is 0 get no source. Null without memory.
std::shared_ptr<const OffsetTable> makeOffsetTable(const OffsetPlan& plan,
                                                   const TransformMatrix& matrix, int matrixClass,
                                                   const BitmapRecord* mask);

}  // namespace lumenfold::raw
