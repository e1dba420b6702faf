// How a time base's time runs. Nothing keeps it going: it is worked out from the clock whenever
// somebody asks.

#include "frame/math/fixed_math.h"
#include "frame/math/rescaling.h"
#include "movie/time/time_base_operations.h"

namespace lumenfold {
namespace {

/// A time base that has passed an end and come round.
struct Wrap {
  SharedTimeBase base;
  bool turned;
};

// Asks the clock at the root of the chain and keeps its answer for takeSource. If the clock fails,
// the last reading and its count stay as they were. The shared pointer keeps the ClockUse alive
// while the lock is given up.
void readClock(TimeLock& lock, TimeBaseRecord& base) {
  const std::shared_ptr<ClockUse> clock = rootOf(base).clock;
  if (!clock) return;
  const std::uint32_t countBefore = clock->readingCount;
  ScaledTime now = {};
  {
    // Must end before the count and the reading are touched: its destructor takes the lock back.
    const Visitors::Visit visit(clock->visitors, lock);
    if (ClockGetTime.callUnlocked(clock->instance, &now) != noError) return;
  }
  // Of two threads that read at once, the slower must not put the time back.
  const bool overtaken = clock->readingCount++ != countBefore && clock->reading.value > now.value;
  if (!overtaken) clock->reading = now;
}

/// Brings the time of a looping time base into its range.
void wrapAround(const SharedTimeBase& shared, std::vector<Wrap>& wraps) {
  TimeBaseRecord& base = *shared;
  const bool palindrome = base.flags & timeBasePalindrome;
  // The default ends are the lowest and highest 64-bit numbers, so their distance needs more than
  // 64 bits.
  const Integer128 length = Integer128{base.stop} - base.start;
  if (length <= 0) {
    base.time = base.start;
    return;
  }
  // A palindrome that has just turned may stand on stop with a rate below 0. Counted as past the
  // end, it would be turned round again.
  const bool leavingStop = palindrome && base.rate <= 0 && base.time == base.stop;
  if ((base.time >= base.start && base.time < base.stop) || leavingStop) return;

  const Integer128 travelled = Integer128{base.time} - base.start;
  // The remainder takes the sign of travelled, so the second step lifts a time before start into
  // the range. With start 0 and stop 100, a palindrome at 130 has into 30 and one length behind
  // it, so it turns and shows 70. At 250 it has two behind it and shows 50. At -30 into is 70, and
  // it turns and shows 30.
  const Integer128 into = (travelled % length + length) % length;
  const bool turned = palindrome && (travelled - into) / length % 2 != 0;
  if (turned) base.rate = wrappingSubtract(0, base.rate);
  anchorAt(base, within64Bits(turned ? base.stop - into : base.start + into));
  wraps.push_back({shared, turned && base.rate != 0});
}

// Changes the time but not the offset, so the next advance finds again how far the clock has gone
// on. A time equal to stop already counts as held.
std::int32_t holdWithinRange(TimeBaseRecord& base) {
  if (base.time < base.start) {
    base.time = base.start;
    return timeHeldAtStart;
  }
  if (base.time < base.stop) return timeWithinRange;
  base.time = base.stop;
  return timeHeldAtStop;
}

std::int32_t advance(const SharedTimeBase& base, std::vector<Wrap>& wraps, std::int64_t* unheld);

/// From the clock's last reading. False for a time base that nothing drives.
bool takeSource(TimeBaseRecord& base, std::vector<Wrap>& wraps) {
  if (base.master) {
    // The master goes first, up to the root, so the whole chain moves on from one reading. Its
    // time is taken as held or wrapped: a slave stands still while its master is held at an end.
    advance(base.master, wraps, nullptr);
    base.source = base.master->time;
    base.scale = base.master->scale;
  } else if (base.clock) {
    base.source = base.clock->reading.value;
    // millisecondsUntil divides by the scale, so a clock's 0 must not replace the one that is
    // there.
    if (base.clock->reading.scale) base.scale = base.clock->reading.scale;
  }
  return base.master || base.clock;
}

std::int32_t advance(const SharedTimeBase& base, std::vector<Wrap>& wraps, std::int64_t* unheld) {
  const bool driven = takeSource(*base, wraps);
  const bool loops = base->flags & (timeBaseLoops | timeBasePalindrome);
  if (driven) {
    base->time = within64Bits(Integer128{timesRate(base->source, base->rate)} + base->offset);
    if (loops) wrapAround(base, wraps);
  }
  if (unheld) *unheld = base->time;
  return driven && !loops ? holdWithinRange(*base) : timeWithinRange;
}

/// Of the clock, the first at which the time base shows `time`, or has passed it.
std::optional<std::int64_t> firstClockTimeOf(const TimeBaseRecord& base, std::int64_t time,
                                             bool forward) {
  if (base.rate == 0 || time < base.start || time > base.stop) return std::nullopt;
  // All products that round to this time show it; the source comes in at one end of them.
  const Integer128 product =
      ((Integer128{time} - base.offset) << 16) + (forward ? -fixedOne / 2 : fixedOne / 2 - 1);
  const bool sourceRises = forward == (base.rate > 0);
  const Integer128 rest = product % base.rate;
  const bool cutDown = (rest > 0) == (base.rate > 0);
  Integer128 source = product / base.rate;
  // The division cuts towards zero, but the source must be the first one inside the span of
  // products. At rate 2.0 and offset 0, time 5 going forward gives 294912 / 131072, cut to 2. That
  // would show 4, so it goes up to 3, which shows 6 and has passed 5.
  if (rest != 0 && sourceRises == cutDown) source += sourceRises ? 1 : -1;
  // The source is the master's time, so the question goes up the chain until it is one about the
  // clock.
  if (base.master) return firstClockTimeOf(*base.master, within64Bits(source), sourceRises);
  return within64Bits(source);
}

/// 1.0 for one that runs at its own pace.
FixedPoint clockRate(TimeLock& lock, ClockUse& clock) {
  FixedPoint rate = fixedOne;
  if (!clock.hasRate) return rate;
  const Visitors::Visit visit(clock.visitors, lock);
  return ClockGetRate.callUnlocked(clock.instance, &rate) == noError ? rate : fixedOne;
}

void announceWraps(TimeLock& lock, const std::vector<Wrap>& wraps) {
  for (const Wrap& wrap : wraps)
    TimeBaseChange(lock, wrap.base).announce({.time = true, .rate = wrap.turned});
}

// ---- Operations --------------------------------------------------------------------------------

TimeValue answerTime(TimeBaseRecord& base, std::int64_t time, TimeScale scale, ScaledTime* out) {
  if (scale == 0) scale = base.scale;
  const std::int64_t value = rescale(time, base.scale, scale);
  if (out) *out = {value, scale, &base};
  return toTimeValue(value);
}

TimeValue getTime(TimeLock& lock, const SharedTimeBase& base, TimeScale scale, ScaledTime* out) {
  return answerTime(*base, readTime(lock, base), scale, out);
}

std::int32_t refreshTime(TimeLock& lock, const SharedTimeBase& base, ScaledTime* out) {
  std::int64_t time = 0;
  const std::int32_t place = refresh(lock, base, &time);
  answerTime(*base, time, 0, out);
  return place;
}

void setScaledTime(TimeLock& lock, const SharedTimeBase& base, const ScaledTime* time) {
  if (time && !(base->flags & timeBaseFixed)) setTime(lock, base, toOwnTime(lock, base, *time));
}

void setTimeValue(TimeLock& lock, const SharedTimeBase& base, TimeValue value, TimeScale scale) {
  if (base->flags & timeBaseFixed) return;
  // The clock may bring a new scale, and toOwnTime converts to the scale of the time base.
  refresh(lock, base);
  setTime(lock, base, toOwnTime(lock, base, {value, scale, base.get()}));
}

FixedPoint getRate(TimeLock&, const SharedTimeBase& base) { return base->rate; }

void setRate(TimeLock& lock, const SharedTimeBase& base, FixedPoint rate) {
  if (rate == base->rate) return;
  // Time up to now is counted at the old rate. At source 1000 and time 1000, going from 1.0 to 2.0
  // then sets the offset to -1000, so source 1100 gives 1200. Without the anchor it would jump to
  // 2200.
  refresh(lock, base);
  TimeBaseChange change(lock, base);
  base->rate = rate;
  anchorAt(*base, base->time);
  change.announce({.rate = true});
}

template <std::int64_t TimeBaseRecord::*end>
TimeValue getEnd(TimeLock&, const SharedTimeBase& base, TimeScale scale, ScaledTime* out) {
  return answerTime(*base, *base.*end, scale, out);
}

/// Before anything lets go of a time that is held at an end, beneath which the clock runs on.
void refreshAndAnchor(TimeLock& lock, const SharedTimeBase& base) {
  // With stop at 100 and the clock gone on to 150, moving stop to 200 would make the time jump to
  // 150. Anchored, it goes on from 100.
  if (refresh(lock, base) != timeWithinRange) anchorAt(*base, base->time);
}

template <std::int64_t TimeBaseRecord::*end>
void setEnd(TimeLock& lock, const SharedTimeBase& base, const ScaledTime* given) {
  constexpr bool isStart = end == &TimeBaseRecord::start;
  if (!given) return;
  const std::int64_t limit = toOwnTime(lock, base, *given);
  refreshAndAnchor(lock, base);
  const std::int64_t now = base->time;
  TimeBaseChange change(lock, base);
  *base.*end = limit;
  if (isStart ? now < limit : now > limit)
    setTime(lock, base, limit);
  else
    refresh(lock, base);
  change.announce({.start = isStart, .stop = !isStart});
}

std::int16_t getFlags(TimeLock&, const SharedTimeBase& base) {
  return static_cast<std::int16_t>(base->flags);
}

void setFlags(TimeLock& lock, const SharedTimeBase& base, std::uint16_t flags) {
  // Otherwise a time held at stop that begins to loop would wrap from where the clock has got to,
  // not from the end.
  refreshAndAnchor(lock, base);
  base->flags = flags;
}

constexpr Implementation operations[] = {
    implements<TimeBaseGetTime, onTimeBase<getTime>>(),
    implements<TimeBaseRefreshTime, onTimeBase<refreshTime>>(),
    implements<TimeBaseSetTime, onTimeBase<setScaledTime>>(),
    implements<TimeBaseSetTimeValue, onTimeBase<setTimeValue>>(),
    implements<TimeBaseGetRate, onTimeBase<getRate>>(),
    implements<TimeBaseSetRate, onTimeBase<setRate>>(),
    implements<TimeBaseGetEffectiveRate, onTimeBase<effectiveRate>>(),
    implements<TimeBaseGetStartTime, onTimeBase<getEnd<&TimeBaseRecord::start>>>(),
    implements<TimeBaseSetStartTime, onTimeBase<setEnd<&TimeBaseRecord::start>>>(),
    implements<TimeBaseGetStopTime, onTimeBase<getEnd<&TimeBaseRecord::stop>>>(),
    implements<TimeBaseSetStopTime, onTimeBase<setEnd<&TimeBaseRecord::stop>>>(),
    implements<TimeBaseGetFlags, onTimeBase<getFlags>>(),
    implements<TimeBaseSetFlags, onTimeBase<setFlags>>(),
};
const OperationList timeFlowOperations{operations};

}  // namespace

// Relies on the source and rate now in the record, so a new rate has to be set before the call.
// The range is not looked at here; that is left to advance.
void anchorAt(TimeBaseRecord& base, std::int64_t time) {
  base.offset = within64Bits(Integer128{time} - timesRate(base.source, base.rate));
  base.time = time;
}

std::int32_t refresh(TimeLock& lock, const SharedTimeBase& base, std::int64_t* unheld) {
  readClock(lock, *base);
  std::vector<Wrap> wraps;
  const std::int32_t place = advance(base, wraps, unheld);
  announceWraps(lock, wraps);
  return place;
}

std::int64_t readTime(TimeLock& lock, const SharedTimeBase& base) {
  if (!base->timeIsKnown) refresh(lock, base);
  // At rate 0 the time is the offset alone, whatever the clock shows, so the next call can do
  // without a reading.
  base->timeIsKnown = base->rate == 0;
  return base->time;
}

void setTime(TimeLock& lock, const SharedTimeBase& base, std::int64_t time) {
  TimeBaseChange change(lock, base);
  readClock(lock, *base);
  std::vector<Wrap> wraps;
  if (!takeSource(*base, wraps)) base->source = time;
  anchorAt(*base, time);
  // Holds or wraps a driven time that was set outside the range. With neither master nor clock,
  // the time stays as given.
  advance(base, wraps, nullptr);
  announceWraps(lock, wraps);
  change.announce({.time = true});
}

// Walks the chain before clockRate can give up the lock, since the plain pointers are good only
// while it is held. A rate of 2.0 under a master at 0.5, with the clock at 1.0, makes 1.0.
FixedPoint effectiveRate(TimeLock& lock, const SharedTimeBase& base) {
  FixedPoint rate = base->rate;
  for (TimeBase each = base->master.get(); each; each = each->master.get())
    rate = multiplyFixed(rate, each->rate);
  const std::shared_ptr<ClockUse> clock = rootOf(*base).clock;
  return clock ? multiplyFixed(rate, clockRate(lock, *clock)) : 0;
}

std::optional<std::int64_t> clockTimeOf(TimeBaseRecord& base, std::int64_t time, bool forward) {
  const std::shared_ptr<ClockUse> clock = rootOf(base).clock;
  if (!clock) return std::nullopt;
  // Already passed as of the last refresh, so it is due at once. No reading is taken here:
  // base.time is only as fresh as that refresh.
  if (forward ? time < base.time : time > base.time) return clock->reading.value;
  return firstClockTimeOf(base, time, forward);
}

std::optional<std::int64_t> clockTimeAfterTurn(TimeBaseRecord& base, std::int64_t time,
                                               bool forward) {
  if (!(base.flags & timeBasePalindrome) || !rootOf(base).clock) return std::nullopt;
  // Not through clockTimeOf, which gives the last reading for a time already passed. If 30 was
  // passed at clock time 1030 and the turn at 100 comes at 1100, the way back reaches 30 at 1170.
  const auto turn = firstClockTimeOf(base, forward ? base.stop : base.start, forward);
  const auto passed = firstClockTimeOf(base, time, forward);
  if (!turn || !passed) return std::nullopt;
  return within64Bits(Integer128{*turn} * 2 - *passed);  // the way back takes as long
}

std::int64_t millisecondsUntil(TimeLock& lock, const SharedTimeBase& base, std::int64_t clockTime) {
  readClock(lock, *base);
  const std::shared_ptr<ClockUse> clock = rootOf(*base).clock;
  const FixedPoint rate = clock ? clockRate(lock, *clock) : 0;
  if (rate == 0) return std::numeric_limits<std::int64_t>::max();
  const Integer128 perMillisecond = Integer128{base->scale} * rate;
  // At scale 600 and rate 1.0, 100 units are 166.7 milliseconds and give 167. Cut down, the wait
  // would end before the clock shows the time.
  const Integer128 toGo = (Integer128{clockTime} - clock->reading.value) * 1000 * fixedOne;
  return within64Bits(std::max<Integer128>((toGo + perMillisecond - 1) / perMillisecond, 0));
}

}  // namespace lumenfold
