// A clock that stands still until it is set. A chained sequence schedules its frames on it by their
// numbers, and it is set to a frame's number when that frame lies in the buffer.

#include <lumenfold/component_tables.h>
#include <lumenfold/image_internals.h>
#include <lumenfold/time_bases.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace lumenfold {
namespace {

// Frame numbers arrive at scale 1 and are kept in this one: frame 3 is stored as 45 and reads back
// as 45/15.
constexpr TimeScale clockScale = 15;

struct Schedule {
  std::uint16_t flags;
  std::int32_t value, scale;  // a time and its scale, or a rate
  std::uint32_t round;        // tells it from the ones before
};

struct Watch : TimeCallbackHeader, std::enable_shared_from_this<Watch> {
  TimeBase base = nullptr;
  std::uint16_t kind = 0;

  std::mutex mutex;  // for the rest; no time base is asked under it
  std::optional<Schedule> schedule;
  // The first arming makes `rounds` 1, so a `firedRound` of 0 means that nothing has fired yet.
  std::uint32_t rounds = 0, firedRound = 0;
};

Watch& watchOf(TimeCallback record) { return *static_cast<Watch*>(record); }

// Due means equal, not passed: a clock set from 2 straight to 4 doesn't fire a schedule for 3. A
// schedule of the start-or-stop kind is measured against the stop time of the base, and only if
// its flags ask for the stop.
bool isExactlyNow(const Watch& watch, const Schedule& schedule) {
  ScaledTime target{schedule.value, schedule.scale, watch.base}, now{};
  if (watch.kind == callbackAtTime) {
    if (!(schedule.flags & (whenGoingForward | whenGoingBackward))) return false;
    ScaledTimeConvertScale(&target, 0);
  } else {
    if (!(schedule.flags & whenStopIsReached)) return false;
    TimeBaseGetStopTime(watch.base, 0, &target);
  }
  // The time is asked in the target's scale, so that the two values can be compared as they are.
  TimeBaseGetTime(watch.base, target.scale, &now);
  return now.value == target.value;
}

// With no rate flag any change will do. Otherwise the present rate yields one flag, which must be
// among those asked for: with `whenRateIsLess` and a value of 1.0, a rate of 0.5 is due and a rate
// of 1.0 isn't.
bool rateIsAsAsked(const Watch& watch, const Schedule& schedule) {
  const int asked = schedule.flags & whenRateDiffers;
  if (asked == 0) return true;
  if (asked == (whenRateIsLess | whenRateIsGreater)) return false;
  const FixedPoint rate = TimeBaseGetRate(watch.base);
  if (asked == whenRateDiffers) return rate != schedule.value;
  return asked & (rate < schedule.value   ? whenRateIsLess
                  : rate > schedule.value ? whenRateIsGreater
                                          : whenRateIsEqual);
}

/// Two threads may find a schedule due at once; the slower one must not fire the next.
void fireIf(Watch& watch, bool (*isDue)(const Watch&, const Schedule&)) {
  // The client may dispose of the record from its own callback or from another thread. This
  // reference keeps the watch and its mutex alive until the function returns.
  const std::shared_ptr<Watch> kept = watch.shared_from_this();
  std::unique_lock lock(watch.mutex);
  if (!watch.schedule) return;
  // The test below asks the time base and so runs without the mutex, on a copy.
  const Schedule schedule = *watch.schedule;
  lock.unlock();
  if (!isDue(watch, schedule)) return;
  lock.lock();
  // Say two threads copy round 4. The first sets `firedRound` to 4 and the second stops here. If
  // the callback has armed the record again by then, `rounds` is 5 and the old copy no longer
  // matches.
  if (schedule.round != watch.rounds || schedule.round == watch.firedRound) return;
  watch.firedRound = schedule.round;
  // The callback may arm or cancel its own record, which takes this mutex again, so it must be
  // free by then.
  lock.unlock();
  TimeCallbackExecute(&watch);
}

// Keeps rate and time-jump callbacks away from `isExactlyNow`, which would treat them as waiting
// for the stop.
bool waitsForTime(const Watch& watch) {
  return watch.kind == callbackAtTime || watch.kind == callbackAtStartOrStop;
}

class CodecClock {
 public:
  std::int32_t open(InstanceReference self) {
    self_ = self;
    return noError;
  }

  // Cancelling can take a record off the active list, so the next one is fetched before the
  // current one is cancelled.
  ~CodecClock() {
    for (TimeCallback next = firstActive(); next;)
      TimeCallbackCancel(std::exchange(next, TimeBaseGetNextCallback(next)));
  }

  std::int32_t attachTimeBase(TimeBase base) {
    base_ = base;
    return noError;
  }

  std::int32_t readTime(ScaledTime* out) {
    if (!out) return parameterError;
    out->value = time_;
    out->scale = clockScale;
    return noError;
  }

  std::int32_t setTime(const ScaledTime* given) {
    if (!given) return parameterError;
    ScaledTime time = *given;
    ScaledTimeConvertScale(&time, clockScale);
    // The new time must be in place before anyone is told, because the callbacks check themselves
    // against the present time.
    time_ = static_cast<std::uint32_t>(time.value);
    for (TimeCallback next = firstActive(); next;) {
      // `find` yields a shared reference, so the watch outlives a disposal during the call, and a
      // record that this clock didn't make is passed over. The next record is fetched first
      // because a callback may disarm its own.
      const auto watch = find(std::exchange(next, TimeBaseGetNextCallback(next)));
      if (watch && (watch->notices & noticeTimeChanges))
        ClockTimeChanged.callUnlocked(self_, watch.get());
    }
    return noError;
  }

  // The list owns the watch, and the caller gets a bare pointer that is good until
  // `disposeCallback`. Bits outside the kind mask are ignored, and an unknown kind gives null.
  TimeCallback newCallback(TimeBase base, std::uint16_t type) {
    const std::uint16_t kind = type & callbackKindMask;
    if (kind < callbackAtTime || kind > callbackAtStartOrStop) return nullptr;
    const auto watch = std::make_shared<Watch>();
    watch->base = base;
    watch->kind = kind;
    const std::lock_guard lock(mutex_);
    return watches_.emplace_back(watch).get();
  }

  std::int32_t disposeCallback(TimeCallback record) {
    const std::lock_guard lock(mutex_);
    // Only the list's reference goes. A `fireIf` that is under way holds its own and ends
    // normally.
    std::erase_if(watches_, [record](const auto& each) { return each.get() == record; });
    return noError;
  }

  std::int32_t arm(TimeCallback record, std::uint16_t flags, std::int32_t value,
                   std::int32_t scale) {
    constexpr std::uint32_t rateAndTime = noticeRateChanges | noticeTimeChanges;
    // Indexed by the callback's kind, so the order must follow the values of the kinds. The range
    // check in `newCallback` keeps the index valid.
    constexpr std::uint32_t noticesByKind[] = {0, rateAndTime, noticeRateChanges, noticeTimeChanges,
                                               rateAndTime | noticeStartStopChanges};
    Watch& watch = watchOf(record);
    {
      const std::lock_guard lock(watch.mutex);
      // Arming again replaces the old schedule, and the new round lets it fire even if the old one
      // already has.
      watch.schedule = Schedule{flags, value, scale, ++watch.rounds};
    }
    watch.notices = noticesByKind[watch.kind];
    TimeCallbackMarkActive(record);
    // The clock may already stand at the wanted time, and then no later change would announce it.
    // So a schedule that is due fires from within this call.
    return startStopChanged(record, false, false);
  }

  std::int32_t disarm(TimeCallback record) {
    Watch& watch = watchOf(record);
    {
      const std::lock_guard lock(watch.mutex);
      watch.schedule.reset();
      // A thread that copied the schedule before the reset finds another round in `fireIf` and
      // doesn't fire.
      ++watch.rounds;
    }
    TimeCallbackClearActive(record);
    return noError;
  }

  std::int32_t rateChanged(TimeCallback record) {
    if (watchOf(record).kind != callbackOnRateChange) return startStopChanged(record, false, false);
    fireIf(watchOf(record), rateIsAsAsked);
    return noError;
  }

  std::int32_t timeChanged(TimeCallback record) {
    if (watchOf(record).kind != callbackOnTimeJump) return startStopChanged(record, false, false);
    // No round is checked here, so an armed time-jump callback fires at every such notice, while
    // the other kinds fire once for each arming.
    TimeCallbackExecute(record);
    return noError;
  }

  // The common check for the time kinds, also reached from arming and from rate and time changes.
  // It looks at the present time itself and needs neither bool.
  std::int32_t startStopChanged(TimeCallback record, bool, bool) {
    if (waitsForTime(watchOf(record))) fireIf(watchOf(record), isExactlyNow);
    return noError;
  }

 private:
  TimeCallback firstActive() const {
    // Read once, so that the test and the call see the same base even if another thread attaches a
    // new one.
    const TimeBase base = base_;
    return base ? TimeBaseGetFirstCallback(base) : nullptr;
  }

  std::shared_ptr<Watch> find(TimeCallback record) {
    const std::lock_guard lock(mutex_);
    for (const std::shared_ptr<Watch>& each : watches_)
      if (each.get() == record) return each;
    return nullptr;
  }

  InstanceReference self_ = 0;
  std::atomic<TimeBase> base_ = nullptr;
  std::atomic<std::uint32_t> time_ = 0;
  std::mutex mutex_;  // for the list
  std::vector<std::shared_ptr<Watch>> watches_;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word CodecClockComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Table =
      ComponentSelectorTable<CodecClock, 0x10001, Answers<ClockGetTime, &CodecClock::readTime>,
                             Answers<ClockNewCallback, &CodecClock::newCallback>,
                             Answers<ClockDisposeCallback, &CodecClock::disposeCallback>,
                             Answers<ClockSchedule, &CodecClock::arm>,
                             Answers<ClockCancel, &CodecClock::disarm>,
                             Answers<ClockRateChanged, &CodecClock::rateChanged>,
                             Answers<ClockTimeChanged, &CodecClock::timeChanged>,
                             Answers<ClockSetTimeBase, &CodecClock::attachTimeBase>,
                             Answers<ClockStartStopChanged, &CodecClock::startStopChanged>,
                             Answers<CodecClockSetTime, &CodecClock::setTime>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
