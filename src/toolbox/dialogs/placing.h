// Arithmetic for laying out items.
#pragma once

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

constexpr Rectangle movedTo(const Rectangle& r, int left, int top) {
  return offset(r, left - r.left, top - r.top);
}

constexpr Rectangle centredIn(const Rectangle& r, const Rectangle& area) {
  return movedTo(r, area.left + (widthOf(area) - widthOf(r)) / 2,
                 area.top + (heightOf(area) - heightOf(r)) / 2);
}

/// Empty ones count too.
constexpr Rectangle enclosing(const Rectangle& a, const Rectangle& b) {
  return {std::min(a.top, b.top), std::min(a.left, b.left), std::max(a.bottom, b.bottom),
          std::max(a.right, b.right)};
}

}  // namespace lumenfold
