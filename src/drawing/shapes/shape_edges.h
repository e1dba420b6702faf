// The edges of slanted lines and ovals, row by row, as 16.16 columns. Filled shapes, pen lines and
// recorded regions take them from here, so that they cover the same pixels.
#pragma once

#include <lumenfold/types.h>

#include "frame/math/wide_math.h"

namespace lumenfold {

/// Columns per row from one point to the other; they lie on different rows.
constexpr std::int64_t edgeSlope(PointVH from, PointVH to) {
  return (std::int64_t{to.h} - from.h) * 0x10000 / (to.v - from.v);
}

/// Where an edge crosses the row of its upper point.
constexpr std::int64_t firstCrossing(PointVH upper, std::int64_t slope) {
  std::int64_t column = std::int64_t{upper.h} * 0x10000 + (slope >> 1) + 0x8000;
  if (slope < -0x10000) column += 0x10000;
  if (slope >= 0 && slope < 0x10000) column += slope;
  return column;
}

/// Walks an ellipse down its rows. It starts above the first one.
class OvalStepper {
 public:
  constexpr OvalStepper(const Rectangle& rect, int width, int height, int insetH = 0,
                        int insetV = 0)
      : top(rect.top + insetV), bottom(rect.bottom - insetV) {
    const std::int64_t w = width > 2 * insetH ? width - 2 * insetH : 0;
    const std::int64_t h = height > 2 * insetV ? height - 2 * insetV : 0;
    left = (std::int64_t{rect.left} + insetH) * 0x10000 + w * 0x8000;
    right = (std::int64_t{rect.right} - insetH) * 0x10000 - w * 0x8000 + 0x8000;
    rowTerm_ = 1 - h;
    target_ = 2 * h - 1;
    const Integer128 ratio = w ? h * 0x10000 / w : 0x7FFFFFFF;
    step_ = ratio * ratio;
    stepStep_ = 2 * step_;
  }

  /// Each half pixel of width on either side adds to the sum; the row's target says how many fit.
  constexpr void nextRow() {
    while (reached() < target_) {
      left -= 0x8000;
      right += 0x8000;
      sum_ += step_;
      step_ += stepStep_;
    }
    while (reached() > target_) {
      left += 0x8000;
      right -= 0x8000;
      step_ -= stepStep_;
      sum_ -= step_;
    }
    target_ -= 4 * (rowTerm_ + 1);
    rowTerm_ += 2;
  }

  int top, bottom;           // the ellipse's rows, when it is as high as the rectangle
  std::int64_t left, right;  // the pixels from left >> 16 to before right >> 16

 private:
  // Squares of coordinates with 32 fractional bits
  constexpr std::int64_t reached() const { return static_cast<std::int64_t>(sum_ >> 32); }

  std::int64_t rowTerm_, target_;
  Integer128 sum_ = 0, step_, stepStep_;
};

}  // namespace lumenfold
