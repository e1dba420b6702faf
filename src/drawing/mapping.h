// Points and rectangles of one rectangle's coordinates in those of another.
#pragma once

#include "drawing/rectangles.h"

namespace lumenfold {

// Compares rectangles by size and extent, and carries points and rectangles from one rectangle's
// coordinates to another's by scaling each axis on its own.
constexpr bool sameSize(const Rectangle& a, const Rectangle& b) {
  return widthOf(a) == widthOf(b) && heightOf(a) == heightOf(b);
}
constexpr bool contains(const Rectangle& outer, const Rectangle& inner) {
  return inner.top >= outer.top && inner.left >= outer.left && inner.bottom <= outer.bottom &&
         inner.right <= outer.right;
}

/// A coordinate of one range as the other's, rounded half away from zero.
constexpr std::int16_t mapCoordinate(int value, int from, int fromSize, int to, int toSize) {
  int distance = value - from;
  // An empty source range would mean dividing by zero, so there the distance is carried over
  // unscaled.
  if (fromSize != toSize && fromSize > 0) {
    const std::int64_t size = std::int64_t{distance < 0 ? -distance : distance} * toSize;
    // Half the divisor is added to the unsigned distance, so both signs round alike: 5 from a
    // range of 32 to one of 16 is (80 + 16) / 32 = 3, and -5 gives -3.
    const auto scaled = static_cast<int>((size + fromSize / 2) / fromSize);
    distance = distance < 0 ? -scaled : scaled;
  }
  const std::int64_t mapped = std::int64_t{distance} + to;
  if (mapped > 32767) return 32767;
  // Results outside 16 bits are pinned to the ends instead of wrapping round.
  return static_cast<std::int16_t>(mapped < -32767 ? -32768 : mapped);
}

constexpr PointVH mapPoint(PointVH p, const Rectangle& from, const Rectangle& to) {
  return {mapCoordinate(p.v, from.top, heightOf(from), to.top, heightOf(to)),
          mapCoordinate(p.h, from.left, widthOf(from), to.left, widthOf(to))};
}

constexpr Rectangle mapRectangle(const Rectangle& r, const Rectangle& from, const Rectangle& to) {
  // The corners are mapped separately, so rectangles that share an edge still share it afterwards.
  const PointVH a = mapPoint({r.top, r.left}, from, to);
  const PointVH b = mapPoint({r.bottom, r.right}, from, to);
  return {a.v, a.h, b.v, b.h};
}

}  // namespace lumenfold
