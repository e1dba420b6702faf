// Arithmetic on rectangles, half-open as everywhere.
#pragma once

#include <lumenfold/types.h>

#include <algorithm>

namespace lumenfold {

constexpr int widthOf(const Rectangle& r) { return r.right - r.left; }
constexpr int heightOf(const Rectangle& r) { return r.bottom - r.top; }
constexpr bool isEmpty(const Rectangle& r) { return r.bottom <= r.top || r.right <= r.left; }

constexpr bool isInside(PointVH p, const Rectangle& r) {
  return p.v >= r.top && p.v < r.bottom && p.h >= r.left && p.h < r.right;
}

/// The common part; all zeros when there is none.
constexpr Rectangle intersection(const Rectangle& a, const Rectangle& b) {
  const Rectangle common{std::max(a.top, b.top), std::max(a.left, b.left),
                         std::min(a.bottom, b.bottom), std::min(a.right, b.right)};
  return isEmpty(a) || isEmpty(b) || isEmpty(common) ? Rectangle{} : common;
}

constexpr Rectangle offset(const Rectangle& r, int dh, int dv) {
  return {static_cast<std::int16_t>(r.top + dv), static_cast<std::int16_t>(r.left + dh),
          static_cast<std::int16_t>(r.bottom + dv), static_cast<std::int16_t>(r.right + dh)};
}

}  // namespace lumenfold
