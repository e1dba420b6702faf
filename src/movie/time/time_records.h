// Time bases and callbacks from inside. The client's thread, the timer and service threads and the
// clocks' own threads all come here.
//
// One lock guards all these records. It is never held while a clock or a procedure runs, so every
// routine that takes a TimeLock may give it up for a while. What it works on stays alive by a
// shared pointer, but may have been disposed of by then.
#pragma once

#include <lumenfold/os_utilities.h>
#include <lumenfold/time_bases.h>

#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

namespace lumenfold {

class TimeLock : public std::unique_lock<std::mutex> {
 public:
  TimeLock();
};

/// Gives the lock up for a scope.
class TimeUnlocked {
 public:
  explicit TimeUnlocked(TimeLock& lock) : lock_(lock) { lock.unlock(); }
  ~TimeUnlocked() { lock_.lock(); }
  TimeUnlocked(const TimeUnlocked&) = delete;

 private:
  TimeLock& lock_;
};

/// The threads that use something while they have given up the lock. Whoever is about to free it
/// waits for all but itself.
class Visitors {
 public:
  class Visit {
   public:
    Visit(Visitors& visitors, TimeLock& lock);
    ~Visit();
    Visit(const Visit&) = delete;

   private:
    Visitors& visitors_;
    TimeLock& lock_;
  };
  void waitForOthers(TimeLock& lock) const;

 private:
  std::vector<std::thread::id> threads_;
};

/// A clock as one time base uses it.
struct ClockUse {
  InstanceReference instance = 0;
  ComponentReference component = 0;
  bool shared = false;  // the instance is somebody else's
  bool hasRate = false;
  ScaledTime reading = {};  // the last one
  std::uint32_t readingCount = 0;
  Visitors visitors;
};

struct CallbackRecord;
using SharedCallback = std::shared_ptr<CallbackRecord>;
using SharedTimeBase = std::shared_ptr<TimeBaseRecord>;

/// What waits for one client.
struct DeferredWork : std::enable_shared_from_this<DeferredWork> {
  std::vector<SharedCallback> callbacks;
  std::vector<DeferredTask*> tasks;
  ServiceTask serviceTask = {};  // runs the callbacks that belong on the service thread
  bool closed = false;
};

/// time = source × rate + offset. All count in units of the clock that drives the whole chain.
struct TimeBaseRecord {
  FixedPoint rate = 0;
  std::int64_t source = 0, offset = 0, time = 0;  // as of the last refresh
  std::int64_t start = std::numeric_limits<std::int64_t>::min();
  std::int64_t stop = std::numeric_limits<std::int64_t>::max();
  TimeScale scale = 1'000'000;
  std::uint16_t flags = 0;
  bool timeIsKnown = false;  // it is stopped, and nothing has changed since it was read
  int busy = 0;              // notices are under way: callbacks wait until they are through

  std::shared_ptr<ClockUse> clock;  // or a master, or neither
  SharedTimeBase master;
  std::vector<SharedTimeBase> slaves;
  std::vector<SharedCallback> callbacks;
  std::shared_ptr<DeferredWork> owner;
};

struct CallbackRecord : TimeCallbackHeader {
  SharedTimeBase base;
  InstanceReference clock = 0;  // that made clockRecord
  std::uint16_t type = 0;
  bool armed = false;
  bool deferred = false;  // it is due, and waits in its owner's queue
  bool selected = false;  // by the present run of that queue
  bool active = false;    // the clock says that it watches over it
  bool disposed = false;
  std::uint32_t changeCount = 0;  // of what the clock should be doing for it
  TimeCallbackProc procedure = nullptr;
  Word reference = 0;
  std::int32_t flags = 0, value = 0, scale = 0;
  Visitors visitors;
};

// ---- time_bases.cpp ----------------------------------------------------------------------------

/// Null for anything but a live time base.
SharedTimeBase findTimeBase(TimeLock&, TimeBase base);
void disposeTimeBasesOf(const DeferredWork& owner);
/// The time base and all below it, masters before their slaves.
std::vector<SharedTimeBase> withSlaves(const SharedTimeBase& base);
TimeBaseRecord& rootOf(TimeBaseRecord& base);

// ---- time_flow.cpp -----------------------------------------------------------------------------

/// Sets the offset so that the source, as it was read last, gives this time.
void anchorAt(TimeBaseRecord& base, std::int64_t time);
/// Brings source and time up to date and answers whether the time is held at an end.
std::int32_t refresh(TimeLock&, const SharedTimeBase& base, std::int64_t* unheld = nullptr);
std::int64_t readTime(TimeLock&, const SharedTimeBase& base);
void setTime(TimeLock&, const SharedTimeBase& base, std::int64_t time);
FixedPoint effectiveRate(TimeLock&, const SharedTimeBase& base);
/// What the clock of a time base shows when that gets to a time, or had passed it already when it
/// was read last. None when it never gets there as it runs now.
std::optional<std::int64_t> clockTimeOf(TimeBaseRecord& base, std::int64_t time, bool forward);
/// The same for the way back of a palindrome, while it still runs `forward` or not.
std::optional<std::int64_t> clockTimeAfterTurn(TimeBaseRecord& base, std::int64_t time,
                                               bool forward);
/// Until the clock shows a time, rounded up; 0 from then on.
std::int64_t millisecondsUntil(TimeLock&, const SharedTimeBase& base, std::int64_t clockTime);

// ---- scaled_times.cpp --------------------------------------------------------------------------

/// value × rate, rounded.
std::int64_t timesRate(std::int64_t value, FixedPoint rate);
/// In the time base's scale, so that it reads back as it was given.
std::int64_t toOwnTime(TimeLock&, const SharedTimeBase& base, ScaledTime time);

// ---- callbacks.cpp -----------------------------------------------------------------------------

struct TimeChanges {
  bool start = false, stop = false, time = false, rate = false;
};

/// A change of a time base, which concerns its slaves too. Callbacks that fall due meanwhile wait
/// until `announce` has told the clocks.
class TimeBaseChange {
 public:
  TimeBaseChange(TimeLock& lock, const SharedTimeBase& base);
  ~TimeBaseChange() { end(); }
  TimeBaseChange(const TimeBaseChange&) = delete;
  void announce(TimeChanges changes);

 private:
  void end();

  TimeLock& lock_;
  std::vector<SharedTimeBase> concerned_;
};

/// Callbacks stay armed while they have no clock.
void takeClockFromCallbacks(TimeLock&, const SharedTimeBase& base);
void giveClockToCallbacks(TimeLock&, const SharedTimeBase& base);
void disposeCallback(TimeLock&, SharedCallback callback);
/// Calls the procedure of one that waits for its client's thread, which is the caller.
void runIfDue(TimeCallback callback);

// ---- deferred_work.cpp -------------------------------------------------------------------------

/// Disarms a callback that is due and calls its procedure.
void runCallback(TimeLock&, const SharedCallback& callback);
void runDeferredWork(TimeLock&, DeferredWork& work, std::uint8_t mode);
/// The client goes: so do its time bases, and nothing runs for it any more.
void closeDeferredWork(const std::shared_ptr<DeferredWork>& work);

}  // namespace lumenfold
