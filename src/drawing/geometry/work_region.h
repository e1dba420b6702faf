// Regions as values.
#pragma once

#include <lumenfold/memory.h>
#include <lumenfold/regions.h>

#include <utility>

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
    if (handle_) DestroyHandle(asHandle(handle_));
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

/// An empty one to work in; null when there is no memory, with the result set.
struct WorkRegion : Region {
  WorkRegion() : Region(NewEmptyRegion()) {}
};

}  // namespace lumenfold
