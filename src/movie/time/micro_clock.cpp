// The default clock: the platform's milliseconds, counted as microseconds. A callback that waits
// for a time has a timer, which is set anew whenever its time base changes. When the timer has run
// out, the time base's clock is looked at: it may be another one than the timer's, or the time so
// far off that the timer has to run several times.

#include <lumenfold/component_tables.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/time_bases.h>

#include <optional>

#include "frame/threads/timers.h"
#include "movie/time/time_records.h"

namespace lumenfold {
namespace {

constexpr TimeScale microsecondsPerSecond = 1'000'000;
constexpr std::int32_t microsecondsPerMillisecond = 1000;

// For a rate condition, `value` holds the rate and `scale` isn't looked at.
struct Schedule {
  std::uint16_t flags = 0;
  std::int32_t value = 0, scale = 0;  // a time and its scale, or a rate
};

// One object is both the record that callers hold and the task that the timer holds, so each side
// gets back to it with a `static_cast`. `base`, `kind` and `forServiceThread` are set in
// `newCallback` and stay as they are, which is why they are read without the mutex.
struct Alarm : TimeCallbackHeader, TimerTask, std::enable_shared_from_this<Alarm> {
  TimeBase base = nullptr;
  std::uint16_t kind = 0;
  bool forServiceThread = false;
  ServiceTask serviceTask = {};
  /// Until it is disposed of. A request holds it too: reading the time may run any callback.
  std::shared_ptr<Alarm> self;

  std::mutex mutex;  // for the rest; no time base is asked under it
  std::optional<Schedule> schedule;
  std::int64_t due = 0;     // by the time base's clock, while the timer is set
  std::uint32_t round = 0;  // counts how often what was under way was called off
  bool timerSet = false, serviceQueued = false;

  Alarm() : TimerTask{} {}
};

Alarm& alarmOf(TimeCallback record) { return *static_cast<Alarm*>(record); }

/// Under the alarm's mutex.
void callOff(Alarm& alarm) {
  // The flags make a second call harmless. The round advances even when nothing is pending, so
  // that `setTimer` or `timerHasRunOut`, working out a delay without the mutex, finds its result
  // outdated.
  if (std::exchange(alarm.timerSet, false)) RemoveTimerTask(&alarm);
  if (std::exchange(alarm.serviceQueued, false)) dequeueServiceThreadTask(&alarm.serviceTask);
  ++alarm.round;
}

/// As far as a timer goes.
std::int32_t timerDelay(TimeBase given, std::int64_t due) {
  // A longer wait is done in pieces. With 3,000,000,000 ms to go, the timer is first set to
  // 2,147,483,647 ms; when that has run out, `timerHasRunOut` finds about 852,516,353 ms left and
  // primes it again.
  constexpr std::int64_t longest = std::numeric_limits<std::int32_t>::max();
  TimeLock lock;
  const SharedTimeBase base = findTimeBase(lock, given);
  return base ? static_cast<std::int32_t>(std::min(millisecondsUntil(lock, base, due), longest))
              : 0;
}

void timerHasRunOut(TimerTask* task) {
  Alarm& alarm = *static_cast<Alarm*>(task);
  std::unique_lock lock(alarm.mutex);
  const std::uint32_t round = alarm.round;
  const std::int64_t due = alarm.due;
  if (isTimerTaskArmed(task) || !alarm.timerSet) return;  // set anew, or called off
  // Asking the time base may run callbacks that come back to this alarm, and the mutex can't be
  // locked twice by one thread.
  lock.unlock();
  const std::int32_t delay = timerDelay(alarm.base, due);
  lock.lock();
  if (round != alarm.round) return;
  // Too early by the time base's clock. `timerSet` stays true, so that the timer can still be
  // called off.
  if (delay > 0) return PrimeTimerTask(task, delay);
  alarm.timerSet = false;
  if (alarm.forServiceThread) {
    // Set under the mutex before the task can run, since `serviceThreadHasCome` takes a cleared
    // flag to mean that it was called off.
    alarm.serviceQueued = true;
    QueueServiceThreadTask(&alarm.serviceTask);
    return;
  }
  // The procedure may schedule or cancel this very callback, and both lock the mutex.
  lock.unlock();
  TimeCallbackExecute(&alarm);
}

void serviceThreadHasCome(Word argument) {
  Alarm& alarm = *fromWord<Alarm*>(argument);
  {
    const std::lock_guard lock(alarm.mutex);
    if (!std::exchange(alarm.serviceQueued, false)) return;
  }
  TimeCallbackExecute(&alarm);
}

/// None when the time base doesn't get there the way it runs now.
std::optional<std::int64_t> dueTime(const Alarm& alarm, const Schedule& schedule) {
  TimeLock lock;
  const SharedTimeBase base = findTimeBase(lock, alarm.base);
  if (!base) return std::nullopt;
  readTime(lock, base);  // first: it may turn the time base round
  const FixedPoint rate = effectiveRate(lock, base);
  const bool forward = rate > 0;
  if (rate == 0) return std::nullopt;
  // Takes the flag that fits the present direction. For a callback asked only with
  // `whenGoingBackward` while the time base runs forward, the first question below is answered no
  // and the second yes, so the time after the turn is used. With both flags set, the first
  // question wins and the coming pass counts.
  const auto isAsked = [&](std::uint16_t ifForward, std::uint16_t ifBackward) {
    return (schedule.flags & (forward ? ifForward : ifBackward)) != 0;
  };
  if (alarm.kind == callbackAtTime) {
    const std::int64_t time = toOwnTime(lock, base, {schedule.value, schedule.scale, nullptr});
    if (isAsked(whenGoingForward, whenGoingBackward)) return clockTimeOf(*base, time, forward);
    return isAsked(whenGoingBackward, whenGoingForward) ? clockTimeAfterTurn(*base, time, forward)
                                                        : std::nullopt;
  }
  // The end that lies ahead comes first: `stop` when running forward, `start` when running
  // backward. The other end is reached only after a turn.
  if (isAsked(whenStopIsReached, whenStartIsReached))
    return clockTimeOf(*base, forward ? base->stop : base->start, forward);
  return isAsked(whenStartIsReached, whenStopIsReached)
             ? clockTimeAfterTurn(*base, forward ? base->start : base->stop, forward)
             : std::nullopt;
}

void setTimer(Alarm& alarm) {
  // Reading the time may run a callback that disposes of this alarm; this reference keeps it alive
  // until the return.
  const std::shared_ptr<Alarm> kept = alarm.shared_from_this();
  std::unique_lock lock(alarm.mutex);
  callOff(alarm);
  if (!alarm.schedule) return;
  const Schedule schedule = *alarm.schedule;
  // Copied after `callOff` has advanced it, so a difference later on means that someone else has
  // set or cancelled the alarm.
  const std::uint32_t round = alarm.round;
  lock.unlock();
  const std::optional<std::int64_t> due = dueTime(alarm, schedule);
  // No timer is set then. The schedule stays, and the next notice of a change tries again.
  if (!due) return;
  const std::int32_t delay = timerDelay(alarm.base, *due);
  lock.lock();
  if (round != alarm.round) return;  // whoever came in between knows better
  // Written before the timer is primed and under the same hold of the mutex, as `timerHasRunOut`
  // reads both `due` and `timerSet`.
  alarm.due = *due;
  alarm.timerSet = true;
  PrimeTimerTask(&alarm, delay);
}

// The flags can be combined: less together with equal means at most the given rate. With no
// condition at all, every rate fits, and a mix that no case names fits none.
bool rateIsAsAsked(FixedPoint rate, const Schedule& schedule) {
  const FixedPoint other = schedule.value;
  switch (schedule.flags & whenRateDiffers) {
    case 0:
      return true;
    case whenRateIsLess:
      return rate < other;
    case whenRateIsGreater:
      return rate > other;
    case whenRateIsEqual:
      return rate == other;
    case whenRateIsLess | whenRateIsEqual:
      return rate <= other;
    case whenRateIsGreater | whenRateIsEqual:
      return rate >= other;
    case whenRateDiffers:
      return rate != other;
    default:
      return false;
  }
}

// The other two kinds wait for notices alone, and setting a timer for them would have no due time
// to go by.
bool hasTimer(const Alarm& alarm) {
  return alarm.kind == callbackAtTime || alarm.kind == callbackAtStartOrStop;
}

std::uint32_t noticesFor(std::uint16_t kind) {
  if (kind == callbackOnRateChange) return noticeRateChanges;
  if (kind == callbackOnTimeJump) return noticeTimeChanges;
  // With a timer, a change of rate, time, start or stop can each move the moment at which it is
  // due.
  return noticeRateChanges | noticeTimeChanges | noticeStartStopChanges;
}

struct MicroClock {
  TimeBase base = nullptr;

  ~MicroClock() {
    // The next callback is looked up before the present one is cancelled, because the argument is
    // evaluated before the call.
    for (TimeCallback next = TimeBaseGetFirstCallback(base); next;)
      TimeCallbackCancel(std::exchange(next, TimeBaseGetNextCallback(next)));
  }

  std::int32_t setTimeBase(TimeBase given) {
    base = given;
    return noError;
  }

  std::int32_t getTime(ScaledTime* out) {
    if (!out) return parameterError;
    // Widened before the multiplication, which would overflow a signed 32-bit number after some
    // 2,147 seconds. A reading of 1,500 ms becomes 1,500,000 at a scale of 1,000,000.
    const auto milliseconds = static_cast<std::int64_t>(platform::clockMilliseconds());
    *out = {milliseconds * microsecondsPerMillisecond, microsecondsPerSecond, nullptr};
    return noError;
  }

  TimeCallback newCallback(TimeBase on, std::uint16_t type) {
    const std::uint16_t kind = type & callbackKindMask;
    // Relies on the kinds being numbered without a gap from `callbackAtTime` to
    // `callbackAtStartOrStop`.
    if (kind < callbackAtTime || kind > callbackAtStartOrStop) return nullptr;
    const auto alarm = std::make_shared<Alarm>();
    // The alarm owns itself, since the caller gets only a plain pointer. `disposeCallback` has to
    // break this circle, or the alarm is never freed.
    alarm->self = alarm;
    alarm->base = on;
    alarm->kind = kind;
    alarm->forServiceThread = (type & callbackOnServiceThread) == callbackOnServiceThread;
    alarm->procedure = timerHasRunOut;
    alarm->serviceTask = {nullptr, 0, serviceThreadHasCome, toWord(alarm.get())};
    InstallTimerTask(alarm.get());
    return alarm.get();
  }

  std::int32_t disposeCallback(TimeCallback record) {
    // Moved into a local, so the alarm lives until both tasks are finished. They know it by plain
    // address only. `cancel` comes before them, so that a timer procedure still working out its
    // delay finds the round changed and gives up.
    const std::shared_ptr<Alarm> alarm = std::move(alarmOf(record).self);
    cancel(record);
    finishTimerTask(alarm.get());
    finishServiceTask(&alarm->serviceTask);
    return noError;
  }

  std::int32_t schedule(TimeCallback record, std::uint16_t flags, std::int32_t value,
                        std::int32_t scale) {
    Alarm& alarm = alarmOf(record);
    {
      const std::lock_guard lock(alarm.mutex);
      alarm.schedule = Schedule{flags, value, scale};
    }
    // The notices are chosen before the callback is marked active, and the schedule is stored
    // before `setTimer` reads it.
    alarm.notices = noticesFor(alarm.kind);
    TimeCallbackMarkActive(record);
    if (hasTimer(alarm)) setTimer(alarm);
    return noError;
  }

  std::int32_t cancel(TimeCallback record) {
    Alarm& alarm = alarmOf(record);
    {
      const std::lock_guard lock(alarm.mutex);
      callOff(alarm);
      // Without a schedule, a notice that still arrives makes `setTimer` return before it sets
      // anything.
      alarm.schedule.reset();
    }
    return TimeCallbackClearActive(record);
  }

  std::int32_t rateChanged(TimeCallback record) {
    Alarm& alarm = alarmOf(record);
    if (alarm.kind != callbackOnRateChange) return startStopChanged(record, false, false);
    // Only the copy is made under the mutex, because both asking for the rate and executing can
    // lead back to this alarm.
    std::unique_lock lock(alarm.mutex);
    const std::optional<Schedule> asked = alarm.schedule;
    lock.unlock();
    if (asked && rateIsAsAsked(TimeBaseGetRate(alarm.base), *asked)) TimeCallbackExecute(record);
    return noError;
  }

  std::int32_t timeChanged(TimeCallback record) {
    if (alarmOf(record).kind != callbackOnTimeJump) return startStopChanged(record, false, false);
    TimeCallbackExecute(record);
    return noError;
  }

  std::int32_t startStopChanged(TimeCallback record, bool, bool) {
    // What exactly has changed doesn't matter: the due time is worked out anew from the time base
    // as it stands.
    if (hasTimer(alarmOf(record))) setTimer(alarmOf(record));
    return noError;
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word MicroClockComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Table =
      ComponentSelectorTable<MicroClock, 0x10008, Answers<ClockGetTime, &MicroClock::getTime>,
                             Answers<ClockNewCallback, &MicroClock::newCallback>,
                             Answers<ClockDisposeCallback, &MicroClock::disposeCallback>,
                             Answers<ClockSchedule, &MicroClock::schedule>,
                             Answers<ClockCancel, &MicroClock::cancel>,
                             Answers<ClockRateChanged, &MicroClock::rateChanged>,
                             Answers<ClockTimeChanged, &MicroClock::timeChanged>,
                             Answers<ClockSetTimeBase, &MicroClock::setTimeBase>,
                             Answers<ClockStartStopChanged, &MicroClock::startStopChanged>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
