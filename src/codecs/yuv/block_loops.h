// Draws a whole frame: scaled, mirrored, with gamma and an ordered dither. Every pixel is the sum
// of two samples, the second half a step further on.
#pragma once

#include <lumenfold/types.h>

#include "codecs/yuv/format.h"

namespace lumenfold::yuv {

/// Source positions along one axis, 16.16.
struct SampleAxis {
  std::int64_t start = 0;
  FixedPoint step = fixedOne;

  std::int64_t at(int index) const { return start + std::int64_t{index} * step; }
  FixedPoint halfStep() const {
    if (step < -fixedOne || step > fixedOne) return step / 2;
    return step > 0 ? fixedOne / 2 : -fixedOne / 2;
  }
};

/// Places from `first` up to `end`.
struct Span {
  int first = 0, end = 0;

  friend Span operator&(Span a, Span b) {
    return {std::max(a.first, b.first), std::min(a.end, b.end)};
  }
};

struct YuvBlitRecord {
  StoredImage source;
  SampleAxis columns, rows;

  FourCharacterCode format = 0;
  std::uint8_t* destination = nullptr;  // of the first output pixel, whether it is drawn or not
  std::ptrdiff_t rowBytes = 0;
  int width = 0;
  Span drawnColumns, drawnRows;

  /// The gamma table; for greys the inverted one, for format 8 the dither table.
  const std::uint8_t* table = nullptr;
  const std::int8_t* offsetMatrix = nullptr;  // 64 by 64, for format 8
};

/// Into 8, 40 and the formats of 16 and 32 bits.
void YuvConvertFrame(const YuvBlitRecord& blit);

}  // namespace lumenfold::yuv
