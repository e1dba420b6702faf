// Points and rectangles of one rectangle's coordinates in those of another.
#pragma once

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

constexpr bool sameSize(const Rectangle& a, const Rectangle& b) {
  return widthOf(a) == widthOf(b) && heightOf(a) == heightOf(b);
}
// Shared edges count as contained. An empty inner rectangle still has to lie within the edges.
constexpr bool contains(const Rectangle& outer, const Rectangle& inner) {
  return inner.top >= outer.top && inner.left >= outer.left && inner.bottom <= outer.bottom &&
         inner.right <= outer.right;
}

/// A distance in a range of another size; halves round away from zero.
constexpr std::int64_t scaleDistance(int distance, int fromSize, int toSize) {
  // A source range without extent can't be scaled, so the distance passes unchanged and there is
  // no division by zero.
  if (fromSize <= 0 || fromSize == toSize) return distance;
  const std::int64_t length = distance < 0 ? -distance : distance;
  // Half the divisor is added to the bare length, so both signs round alike: -5 from size 10 to
  // size 5 gives (25 + 5) / 10 = 3, then -3.
  const std::int64_t scaled = (length * toSize + fromSize / 2) / fromSize;
  return distance < 0 ? -scaled : scaled;
}

constexpr std::int16_t mapCoordinate(int value, int from, int fromSize, int to, int toSize) {
  const std::int64_t mapped = scaleDistance(value - from, fromSize, toSize) + to;
  // Together with the next line this limits the result to 16 bits instead of letting it wrap.
  if (mapped < -INT16_MAX) return INT16_MIN;
  return static_cast<std::int16_t>(std::min<std::int64_t>(mapped, INT16_MAX));
}

constexpr PointVH mapPoint(PointVH p, const Rectangle& from, const Rectangle& to) {
  return {mapCoordinate(p.v, from.top, heightOf(from), to.top, heightOf(to)),
          mapCoordinate(p.h, from.left, widthOf(from), to.left, widthOf(to))};
}

// Edges are mapped one by one, not as origin and size, so rectangles that share an edge still
// share it afterwards.
constexpr Rectangle mapRectangle(const Rectangle& r, const Rectangle& from, const Rectangle& to) {
  const PointVH a = mapPoint({r.top, r.left}, from, to);
  const PointVH b = mapPoint({r.bottom, r.right}, from, to);
  return {a.v, a.h, b.v, b.h};
}

}  // namespace lumenfold
