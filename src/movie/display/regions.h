// Regions that may be null, and rectangles that grow.
#pragma once

#include <lumenfold/regions.h>

#include <utility>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/work_region.h"

namespace lumenfold {

/// Disposes of what a record's field holds, and gives it another region or none.
inline void replaceRegion(ScanRegion**& field, Region region = {}) {
  const Region old(std::exchange(field, region.release()));
}

inline Rectangle boxOf(ScanRegion** region) { return region ? (*region)->box : Rectangle{}; }
inline bool hasArea(ScanRegion** region) { return !isEmpty(boxOf(region)); }
inline bool meet(ScanRegion** a, ScanRegion** b) {
  return meet(boxOf(a), boxOf(b)) && hasArea(Region::clipped(a, b));
}

/// An empty box is replaced.
inline void enlarge(Rectangle& box, const Rectangle& by) {
  box = isEmpty(box) ? by : enclosing(box, by);
}

}  // namespace lumenfold
