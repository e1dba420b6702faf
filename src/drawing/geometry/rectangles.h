// Arithmetic on rectangles, half-open as everywhere.
#pragma once

#include <lumenfold/types.h>

#include <algorithm>

namespace lumenfold {

/// What 16 bits can't hold stops at their ends.
constexpr std::int16_t coordinateOf(std::int64_t value) {
  // 40000 becomes 32767, where a plain cast would give -25536.
  return static_cast<std::int16_t>(std::clamp<std::int64_t>(value, INT16_MIN, INT16_MAX));
}
constexpr Rectangle rectangleOf(int top, int left, int bottom, int right) {
  return {coordinateOf(top), coordinateOf(left), coordinateOf(bottom), coordinateOf(right)};
}

// An int, because the distance between two 16-bit edges can reach 65535.
constexpr int widthOf(const Rectangle& r) { return r.right - r.left; }
constexpr int heightOf(const Rectangle& r) { return r.bottom - r.top; }
// Inverted rectangles count as empty too.
constexpr bool isEmpty(const Rectangle& r) { return r.bottom <= r.top || r.right <= r.left; }

constexpr bool isInside(PointVH p, const Rectangle& r) {
  return p.v >= r.top && p.v < r.bottom && p.h >= r.left && p.h < r.right;
}

/// The common part; all zeros when there is none.
constexpr Rectangle intersection(const Rectangle& a, const Rectangle& b) {
  // Apart from each other, {0, 0, 5, 5} and {8, 8, 9, 9} give the inverted {8, 8, 5, 5}, which the
  // next line turns into zeros.
  const Rectangle common{std::max(a.top, b.top), std::max(a.left, b.left),
                         std::min(a.bottom, b.bottom), std::min(a.right, b.right)};
  return isEmpty(a) || isEmpty(b) || isEmpty(common) ? Rectangle{} : common;
}

// Rectangles that only touch at an edge don't meet.
constexpr bool meet(const Rectangle& a, const Rectangle& b) { return !isEmpty(intersection(a, b)); }

/// Empty ones count too.
constexpr Rectangle enclosing(const Rectangle& a, const Rectangle& b) {
  // An all-zero rectangle therefore pulls the result to the origin: with {100, 100, 200, 200} it
  // gives {0, 0, 200, 200}.
  return {std::min(a.top, b.top), std::min(a.left, b.left), std::max(a.bottom, b.bottom),
          std::max(a.right, b.right)};
}

// Stops at the 16-bit ends. Too large a distance inverts the result, which isEmpty then reports.
constexpr Rectangle inset(const Rectangle& r, int dh, int dv) {
  return rectangleOf(r.top + dv, r.left + dh, r.bottom - dv, r.right - dh);
}

// Keeps the size as long as the far edges fit in 16 bits; beyond that they wrap.
constexpr Rectangle movedTo(const Rectangle& r, int left, int top) {
  return {static_cast<std::int16_t>(top), static_cast<std::int16_t>(left),
          static_cast<std::int16_t>(top + heightOf(r)),
          static_cast<std::int16_t>(left + widthOf(r))};
}

// An odd rest goes to the right or bottom: 3 wide in 10 leaves 7, so 3 before and 4 after.
// Something larger than the area sticks out on both sides once the excess is at least 2.
constexpr Rectangle centredIn(const Rectangle& r, const Rectangle& area) {
  return movedTo(r, area.left + (widthOf(area) - widthOf(r)) / 2,
                 area.top + (heightOf(area) - heightOf(r)) / 2);
}

// Wraps where inset() stops, so moving there and back restores the rectangle even after an
// overflow.
constexpr Rectangle offset(const Rectangle& r, int dh, int dv) {
  return {static_cast<std::int16_t>(r.top + dv), static_cast<std::int16_t>(r.left + dh),
          static_cast<std::int16_t>(r.bottom + dv), static_cast<std::int16_t>(r.right + dh)};
}

constexpr Rectangle movedToOrigin(const Rectangle& r) { return offset(r, -r.left, -r.top); }

}  // namespace lumenfold
