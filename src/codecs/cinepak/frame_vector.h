// Vectors that live for one frame. Their memory is kept by the thread for the next one: the system
// takes large blocks back when they are free, and threads that compress would wait for each other
// to get them again.
#pragma once

#include <memory_resource>
#include <vector>

namespace lumenfold::cinepak {

/// The calling thread's.
inline std::pmr::memory_resource& keptMemory() {
  constexpr std::size_t fewBlocks = 4, largestBlock = 1 << 22;
  static thread_local std::pmr::unsynchronized_pool_resource memory({fewBlocks, largestBlock});
  return memory;
}

template <typename T>
struct KeptMemory {
  using value_type = T;

  KeptMemory() = default;
  template <typename U>
  KeptMemory(const KeptMemory<U>&) {}
  friend bool operator==(KeptMemory, KeptMemory) { return true; }

  T* allocate(std::size_t count) {
    return static_cast<T*>(keptMemory().allocate(count * sizeof(T), alignof(T)));
  }
  void deallocate(T* block, std::size_t count) {
    keptMemory().deallocate(block, count * sizeof(T), alignof(T));
  }
};

template <typename T>
using FrameVector = std::vector<T, KeptMemory<T>>;

}  // namespace lumenfold::cinepak
