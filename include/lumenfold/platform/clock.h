// The clock behind ticks, timers and delays. It runs with the machine's, until a test stops it and
// puts it forward by hand.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace lumenfold::platform {

std::uint64_t clockMicroseconds();
inline std::uint64_t clockMilliseconds() { return clockMicroseconds() / 1000; }

/// The same clock as 32-bit milliseconds, which wrap after 49 days: compare differences.
inline std::uint32_t timeGetTime() { return static_cast<std::uint32_t>(clockMilliseconds()); }

/// Lets the time pass. On a stopped clock the sleeper itself puts it forward, so nobody waits.
void sleepOnClock(std::uint32_t milliseconds);

/// What one thread waits for and others signal. A signal stays until one wait takes it.
class WakeEvent {
 public:
  static constexpr std::uint32_t forever = 0xFFFFFFFF;

  WakeEvent();
  ~WakeEvent();
  WakeEvent(const WakeEvent&) = delete;

  void signal();
  /// False when the time has passed without a signal.
  bool wait(std::uint32_t milliseconds = forever);

 private:
  friend void putClockForward(std::uint32_t);

  std::mutex mutex_;
  std::condition_variable changed_;
  bool signalled_ = false;
  WakeEvent* next_;
  WakeEvent* previous_ = nullptr;
};

/// Wakes those whose time has come; works on a running clock too.
void putClockForward(std::uint32_t milliseconds);

/// Stops the clock for a scope.
class StoppedClock {
 public:
  StoppedClock();
  ~StoppedClock();
  StoppedClock(const StoppedClock&) = delete;
};

}  // namespace lumenfold::platform
