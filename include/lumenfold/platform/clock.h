// The clock behind ticks, timers and delays. It runs with the machine's, until a test stops it and
// lets time pass by hand:
//
//   const StoppedClock stopped;
//   letTimePass(500);  // returns at once; timers have fired and sound has played as in real time
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace lumenfold::platform {

std::uint64_t clockMicroseconds();
inline std::uint64_t clockMilliseconds() { return clockMicroseconds() / 1000; }

/// The same clock as 32-bit milliseconds, which wrap after 49 days: compare differences.
inline std::uint32_t timeGetTime() { return static_cast<std::uint32_t>(clockMilliseconds()); }

/// Lets the time pass. On a stopped clock the sleeper itself does that, so nobody waits.
void sleepOnClock(std::uint32_t milliseconds);

/// What one thread waits for and others signal. A signal stays until one wait takes it.
class WakeEvent {
 public:
  static constexpr std::uint32_t untilSignalled = 0xFFFFFFFF;
  static constexpr std::uint64_t never = ~std::uint64_t{0};

  WakeEvent();
  ~WakeEvent();
  WakeEvent(const WakeEvent&) = delete;

  void signal();
  /// For a thread that is to end: it need not wait for its turn any more.
  void signalAtOnce();
  /// False when the time has passed without a signal.
  bool wait(std::uint32_t milliseconds = untilSignalled);
  /// The same, until clockMicroseconds reaches the moment, even if the clock jumps before the wait.
  bool waitUntil(std::uint64_t moment);

 private:
  friend class ClockFollower;
  friend struct WakeEvents;

  bool mayWork() const;

  // One mutex guards all events.
  std::condition_variable changed_;
  bool signalled_ = false;
  bool followed_ = false;
  bool worksLast_ = false, hasTurn_ = false;
  std::uint64_t waitsUntil_ = 0;  // 0 while nobody waits
  WakeEvent* next_;
  WakeEvent* previous_ = nullptr;
};

/// Says for a scope that the calling thread is at work whenever it does not wait for this event.
class ClockFollower {
 public:
  /// When it works, of the threads that are due at one moment of a stopped clock. The last finds
  /// all that the others do then, and the callers of letTimePass too: so every run is the same.
  enum class Turn { any, last };

  explicit ClockFollower(WakeEvent&, Turn = Turn::any);
  ~ClockFollower();
  ClockFollower(const ClockFollower&) = delete;

 private:
  WakeEvent& event_;
};

/// One jump. Wakes those whose time has come and does not wait for them; works on a running clock.
void putClockForward(std::uint32_t milliseconds);

/// Puts a stopped clock forward from one follower's time to the next, and lets each finish its work
/// before the clock moves again: however busy the machine is, nobody is late. The library's own
/// threads are followers, so with 0 it just waits until they all rest. Call it without a lock that
/// they need.
void letTimePass(std::uint32_t milliseconds);

bool clockIsStopped();

/// Stops the clock for a scope.
class StoppedClock {
 public:
  StoppedClock();
  ~StoppedClock();
  StoppedClock(const StoppedClock&) = delete;
};

}  // namespace lumenfold::platform
