#include "frame/threads/quick_mutex.h"

#include <chrono>

namespace lumenfold {

/// In competition with all others: the cheapest way while calls are short and threads few.
bool QuickMutex::lockWithinPatience() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds patience{1};
  const Clock::time_point begin = Clock::now();
  do {
    unsigned state = state_.load(std::memory_order_relaxed);
    while (!(state & taken))
      if (state_.compare_exchange_weak(state, taken | awaited, std::memory_order_acquire))
        return true;
    if (state & awaited ||
        state_.compare_exchange_strong(state, state | awaited, std::memory_order_relaxed))
      state_.wait(state | awaited);
  } while (Clock::now() - begin < patience);
  return false;
}

void QuickMutex::lockLater() {
  if (lockWithinPatience()) return;
  const std::lock_guard headOfLine(line_);
  unsigned state = state_.fetch_or(taken | awaited | promised, std::memory_order_acquire);
  if (!(state & taken)) {  // it was free after all
    state_.fetch_and(~promised, std::memory_order_relaxed);
    return;
  }
  while ((state = state_.load(std::memory_order_acquire)) & promised) state_.wait(state);
}

void QuickMutex::unlockAwaited() {
  unsigned state = state_.load(std::memory_order_relaxed);
  while (!(state & promised)) {
    if (!state_.compare_exchange_weak(state, free, std::memory_order_release)) continue;
    return state_.notify_one();
  }
  state_.fetch_and(~promised, std::memory_order_release);
  state_.notify_all();  // the head of the line sleeps among the others
}

}  // namespace lumenfold
