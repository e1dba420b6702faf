// Regions as values, and rectangles that grow.
#pragma once

#include <lumenfold/regions.h>

#include <utility>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

/// A region that goes with its owner. It is null when memory was short, or it copies a null one.
class Region {
 public:
  Region() = default;
  explicit Region(ScanRegion** owned) : handle_(owned) {}
  Region(Region&& other) noexcept : handle_(other.release()) {}
  Region& operator=(Region&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Region() {
    if (handle_) DisposeRegionHandle(handle_);
  }

  static Region empty() { return Region(NewEmptyRegion()); }
  static Region of(const Rectangle& box) {
    Region region = empty();
    if (region) SetRegionToRect(region, &box);
    return region;
  }
  static Region copyOf(ScanRegion** source) {
    Region region = source ? empty() : Region();
    if (region) CopyRegion(source, region);
    return region;
  }
  /// Without a clip, all of the source.
  static Region clipped(ScanRegion** source, ScanRegion** clip) {
    Region region = copyOf(source);
    if (region && clip) IntersectRegions(region, clip, region);
    return region;
  }

  operator ScanRegion**() const { return handle_; }
  ScanRegion** release() { return std::exchange(handle_, nullptr); }

 private:
  ScanRegion** handle_ = nullptr;
};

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
