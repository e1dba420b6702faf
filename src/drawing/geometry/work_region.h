// A region that is needed for a moment only.
#pragma once

#include <lumenfold/memory.h>
#include <lumenfold/regions.h>

namespace lumenfold {

/// A region for as long as its scope; null when there is no memory, with the result set.
class WorkRegion {
 public:
  WorkRegion() : region_(NewEmptyRegion()) {}
  ~WorkRegion() {
    if (region_) DestroyHandle(asHandle(region_));
  }
  WorkRegion(const WorkRegion&) = delete;
  operator ScanRegion**() const { return region_; }

 private:
  ScanRegion** region_;
};

}  // namespace lumenfold
