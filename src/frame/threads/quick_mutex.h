// A mutex for the two locks that every call takes: without a contender, one atomic operation to
// lock and one to unlock, both inline. Who has waited for a millisecond gets it handed over,
// however quickly the thread that has it would take it again.
#pragma once

#include <atomic>
#include <mutex>

namespace lumenfold {

class QuickMutex {
 public:
  void lock() {
    if (!try_lock()) lockLater();
  }
  bool try_lock() {
    unsigned expected = free;
    return state_.compare_exchange_strong(expected, taken, std::memory_order_acquire);
  }
  void unlock() {
    unsigned expected = taken;
    if (!state_.compare_exchange_strong(expected, free, std::memory_order_release)) unlockAwaited();
  }

 private:
  enum : unsigned {
    free = 0,
    taken = 1,
    awaited = 2,   // somebody may sleep until it is free
    promised = 4,  // the head of the line gets it next: it isn't free in between
  };

  void lockLater();
  void unlockAwaited();
  bool lockWithinPatience();

  std::atomic<unsigned> state_{free};
  std::mutex line_;  // whoever has it is the line's head
};

}  // namespace lumenfold
