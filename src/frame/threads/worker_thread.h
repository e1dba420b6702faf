// The library's own threads: timers, service tasks, file requests, sound feeding. Each runs at
// interrupt level, so its library calls don't wait for the library lock.
#pragma once

#include <lumenfold/platform/clock.h>
#include <lumenfold/types.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

namespace lumenfold {

class WorkerThread {
 public:
  /// What the thread's work sees of those who direct it.
  class Direction {
   public:
    /// Until somebody wakes the thread, or the time has passed (then false).
    bool wait(std::uint32_t milliseconds = platform::WakeEvent::untilSignalled) {
      return wake_.wait(milliseconds);
    }
    bool waitUntil(std::uint64_t moment) { return wake_.waitUntil(moment); }
    bool stopping() const { return stopping_; }

   private:
    friend WorkerThread;
    void end();
    bool endsWithin(std::chrono::milliseconds);

    platform::WakeEvent wake_;
    std::atomic<bool> stopping_{false};
    std::mutex mutex_;
    std::condition_variable ended_;
    bool hasEnded_ = false;
    std::uint32_t process_ = 0;  // a forked child has the rest of this, but not the thread
  };
  /// Returns soon after `stopping` holds; whoever stops the thread wakes it.
  using Work = std::function<void(Direction&)>;

  WorkerThread() = default;
  ~WorkerThread() { stop(); }
  WorkerThread(const WorkerThread&) = delete;

  /// -1 when the system gives no thread; nothing for a thread that runs already.
  ErrorCode start(Work work, platform::ClockFollower::Turn = platform::ClockFollower::Turn::any);
  void wake();
  /// Waits until the work has returned. One that hasn't after five seconds is left to itself.
  void stop();

 private:
  static void stopAll();
  void stopWithin(std::chrono::milliseconds patience);

  std::mutex mutex_;
  std::thread thread_;
  std::shared_ptr<Direction> direction_;  // while the thread runs
  WorkerThread* nextRunning_ = nullptr;
};

}  // namespace lumenfold
