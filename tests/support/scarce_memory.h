// A memory budget that is nearly used up.
#pragma once

#include <lumenfold/memory.h>

#include <algorithm>
#include <vector>

namespace lumenfold {

/// Leaves about so much of the memory budget. The blocks are never touched.
class ScarceMemory {
 public:
  explicit ScarceMemory(std::int32_t left) {
    constexpr std::int32_t piece = 256 << 20;
    PurgeHandles(purgeEverything);
    while (GetFreeMemoryBytes() > left + 64)
      blocks_.push_back(AllocatePointer(std::min(GetFreeMemoryBytes() - left, piece)));
  }
  ~ScarceMemory() { std::ranges::for_each(blocks_, DisposePointerBlock); }
  ScarceMemory(const ScarceMemory&) = delete;

 private:
  std::vector<void*> blocks_;
};

}  // namespace lumenfold
