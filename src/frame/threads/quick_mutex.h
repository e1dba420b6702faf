// A mutex for the two locks that every call takes: without a contender, one atomic operation to
// lock and one to unlock, both inline.
#pragma once

#include <atomic>

namespace lumenfold {

class QuickMutex {
 public:
  void lock() {
    int expected = free;
    if (!state_.compare_exchange_strong(expected, taken, std::memory_order_acquire)) lockLater();
  }
  bool try_lock() {
    int expected = free;
    return state_.compare_exchange_strong(expected, taken, std::memory_order_acquire);
  }
  void unlock() {
    if (state_.exchange(free, std::memory_order_release) == awaited) state_.notify_one();
  }

 private:
  enum : int { free, taken, awaited };

  [[gnu::noinline, gnu::cold]] void lockLater() {
    while (state_.exchange(awaited, std::memory_order_acquire) != free) state_.wait(awaited);
  }

  std::atomic<int> state_{free};
};

}  // namespace lumenfold
