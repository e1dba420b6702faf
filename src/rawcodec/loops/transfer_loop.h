// The loops that move a band of uncompressed pixels. They know nothing of ports, handles or locks:
//
//   const PixelTransferLoop loop = SelectPixelTransferLoop({.source = 32, .destination = 16});
//   if (loop) loop(block);
//
// A loop is put together once, from a walk (which source pixel goes where), a conversion (what a
// run of source pixels becomes) and a dither. It keeps no state, so any thread may run it.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/image_types.h>
#include <lumenfold/matrix.h>
#include <lumenfold/transfers.h>

#include "imagecompression/area.h"
#include "rawcodec/loops/conversions.h"
#include "rawcodec/loops/dithers.h"

namespace lumenfold::raw {

/// Source positions along one axis. A negative step begins one pixel before the start.
struct Stepping {
  FixedPoint start = 0, step = fixedOne;

  constexpr std::int64_t at(std::int64_t index) const {
    const std::int64_t distance = step < 0 ? -std::int64_t{step} : step;
    const std::int64_t moved = ((start & 0xFFFF) + index * distance) >> 16;
    return step < 0 ? (start >> 16) - 1 - moved : (start >> 16) + moved;
  }
};

struct PixelStepRecord {
  Stepping columns, rows;
};

/// An entry of an offset table: the destination pixel stays as it is.
inline constexpr std::uint32_t noSourcePixel = 0xFFFFFFFF;

constexpr bool isMaskBitSet(const std::uint8_t* row, int x) {
  return row[x >> 3] & 0x80 >> (x & 7);
}

/// One band. Both sides count their pixels from the base address, which need not exist itself.
struct BlitParameterBlock {
  const std::uint8_t* srcBaseAddr = nullptr;
  std::ptrdiff_t srcRowBytes = 0;
  Area readable;  // no other source pixel is touched

  std::uint8_t* dstBaseAddr = nullptr;
  std::ptrdiff_t dstRowBytes = 0;
  int width = 0, height = 0;  // of the whole band, which places the dither
  Area writable;              // no other destination pixel is touched

  PixelStepRecord stepRecord;

  /// For each destination pixel of the area, the bytes from the first readable pixel to its source.
  const std::uint32_t* srcOffsetTable = nullptr;
  Area offsetArea;

  /// One bit for each destination pixel; those beyond the mask's area are not drawn.
  const std::uint8_t* maskBaseAddr = nullptr;
  std::ptrdiff_t maskRowBytes = 0;
  Area maskArea;

  BandColors colors;
};

enum class Geometry { oneToOne, doubling, scaled, general };

struct PixelTransferLoop {
  void (*walk)(const PixelTransferLoop&, const BlitParameterBlock&) = nullptr;
  Conversion conversion;
  Dither dither = Dither::none;
  Geometry geometry = Geometry::oneToOne;
  bool masked = false;

  explicit operator bool() const { return walk != nullptr; }
  void operator()(const BlitParameterBlock& block) const { walk(*this, block); }
};

constexpr int withoutDither(int mode) { return mode & ~ditherCopy; }
constexpr bool isAlphaBlend(int mode) {
  mode = withoutDither(mode);
  return (mode >= straightAlphaMode && mode <= blackAlphaMode) || mode == weightedAlphaMode;
}

struct TransferWish {
  FourCharacterCode source = 0, destination = 0;
  bool needsWindowSystem = false;  // pixels that only the window system may touch
  std::int16_t mode = sourceCopy;
  Geometry geometry = Geometry::oneToOne;
  bool translates = false;  // indices of one colour table become those of another
  bool masked = false;
};

/// Mirrors count as general. The matrix may be null when it only moves.
Geometry geometryOf(const TransformMatrix* matrix, int matrixClass);

/// No loop is a normal answer: the drawing layer has to do the work then.
PixelTransferLoop SelectPixelTransferLoop(const TransferWish& wish);

}  // namespace lumenfold::raw
