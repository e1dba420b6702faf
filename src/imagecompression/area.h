// The rectangles that decoders calculate with.
#pragma once

#include <lumenfold/types.h>

#include <algorithm>

namespace lumenfold {

/// Half-open, and wide enough for the difference of any two rectangles.
struct Area {
  int top = 0, left = 0, bottom = 0, right = 0;

  constexpr int width() const { return right - left; }
  constexpr int height() const { return bottom - top; }
  constexpr bool empty() const { return right <= left || bottom <= top; }
  constexpr bool has(int column, int row) const {
    return column >= left && column < right && row >= top && row < bottom;
  }
  friend constexpr Area operator&(const Area& a, const Area& b) {
    return {std::max(a.top, b.top), std::max(a.left, b.left), std::min(a.bottom, b.bottom),
            std::min(a.right, b.right)};
  }
  friend bool operator==(const Area&, const Area&) = default;
};

/// A rectangle as seen from another one's top left.
constexpr Area seenFrom(const Rectangle& origin, const Rectangle& r) {
  return {r.top - origin.top, r.left - origin.left, r.bottom - origin.top, r.right - origin.left};
}

}  // namespace lumenfold
