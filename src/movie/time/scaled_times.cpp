// Moments and spans between scales and between time bases.

#include "frame/math/fixed_math.h"
#include "frame/math/rescaling.h"
#include "movie/time/time_base_operations.h"

namespace lumenfold {
namespace {

/// time = source × rate + offset.
struct TimeLine {
  FixedPoint rate = fixedOne;
  std::int64_t offset = 0;
};

bool isAtOrBelow(TimeBase base, TimeBase above) {
  return base && (base == above || isAtOrBelow(base->master.get(), above));
}

/// How a time base follows the nearest master that it shares with another, or else its clock.
TimeLine lineFromCommonSource(TimeBase base, TimeBase other) {
  TimeLine line;
  for (; base && !isAtOrBelow(other, base); base = base->master.get()) {
    line.offset = within64Bits(Integer128{line.offset} + timesRate(base->offset, line.rate));
    line.rate = multiplyFixed(line.rate, base->rate);
  }
  return line;
}

bool shareClock(TimeBaseRecord& a, TimeBaseRecord& b) {
  const TimeBaseRecord &rootA = rootOf(a), &rootB = rootOf(b);
  return &rootA == &rootB ||
         (rootA.clock && rootB.clock && rootA.clock->component == rootB.clock->component);
}

std::int64_t alongLines(std::int64_t value, TimeLine from, TimeLine to) {
  return within64Bits((Integer128{value} - from.offset) * to.rate / from.rate + to.offset);
}

/// The value is in the scale of `to` already.
std::int64_t convertMoment(TimeLock& lock, std::int64_t value, const SharedTimeBase& from,
                           const SharedTimeBase& to) {
  if (shareClock(*from, *to)) {
    const TimeLine line = lineFromCommonSource(from.get(), to.get());
    if (line.rate != 0) return alongLines(value, line, lineFromCommonSource(to.get(), from.get()));
  }
  // All that the two have in common is the present moment. A time base that stands reaches no other
  // one: the distance from the present is kept then.
  TimeLine a{effectiveRate(lock, from), rescale(readTime(lock, from), from->scale, to->scale)};
  TimeLine b{effectiveRate(lock, to), readTime(lock, to)};
  if (a.rate == 0) a.rate = b.rate = fixedOne;
  return alongLines(value, a, b);
}

TimeScale scaleOfBase(TimeLock& lock, const ScaledTime& time) {
  const SharedTimeBase base = findTimeBase(lock, time.base);
  return base ? base->scale : 1;
}

void toScale(TimeLock& lock, ScaledTime& time, TimeScale scale) {
  if (scale == 0) scale = scaleOfBase(lock, time);
  time.value = rescale(time.value, time.scale ? time.scale : scaleOfBase(lock, time), scale);
  time.scale = scale;
}

void toBase(TimeLock& lock, ScaledTime& time, TimeBase wanted) {
  if (!time.base) time.base = wanted;
  const SharedTimeBase from = findTimeBase(lock, time.base), to = findTimeBase(lock, wanted);
  if (time.scale == 0 && from) time.scale = from->scale;
  if (!to || from == to) return;
  toScale(lock, time, to->scale);
  if (from) time.value = convertMoment(lock, time.value, from, to);
  time.base = wanted;
}

void subtract(TimeLock& lock, ScaledTime& from, ScaledTime other) {
  const bool bothMoments = from.base && other.base;
  if (other.base) toBase(lock, other, from.base);
  toScale(lock, from, from.scale);
  toScale(lock, other, from.scale);
  from.value = within64Bits(Integer128{from.value} - other.value);
  if (bothMoments) from.base = nullptr;
}

// ---- Operations --------------------------------------------------------------------------------

void convertToBase(ScaledTime* time, TimeBase base) {
  TimeLock lock;
  if (time) toBase(lock, *time, base);
}

void convertScale(ScaledTime* time, TimeScale scale) {
  TimeLock lock;
  if (time) toScale(lock, *time, scale);
}

void addTimes(ScaledTime* to, const ScaledTime* added) {
  if (!to || !added) return;
  TimeLock lock;
  ScaledTime span = *added;
  toScale(lock, span, to->scale ? to->scale : scaleOfBase(lock, *to));
  to->value = within64Bits(Integer128{to->value} + span.value);
}

void subtractTimes(ScaledTime* from, const ScaledTime* other) {
  TimeLock lock;
  if (from && other) subtract(lock, *from, *other);
}

void detachFromBase(ScaledTime* time) {
  TimeLock lock;
  const SharedTimeBase base = time ? findTimeBase(lock, time->base) : nullptr;
  if (!base) return;
  toScale(lock, *time, base->scale);
  *time = {within64Bits(Integer128{time->value} - base->offset), base->scale, nullptr};
}

void setZero(TimeLock& lock, const SharedTimeBase& base, const ScaledTime* wanted) {
  if (!wanted || (base->flags & timeBaseFixed)) return;
  ScaledTime shift = *wanted;
  // A coarser scale would cut the present off. The moment is cut down, as `toOwnTime` never cuts:
  // whoever adds a time to it, and sets the master to the sum, brings this one to that time.
  const auto from =
      static_cast<std::uint32_t>(shift.scale ? shift.scale : scaleOfBase(lock, shift));
  if (from < static_cast<std::uint32_t>(base->scale)) {
    const Integer128 product = Integer128{shift.value} * base->scale;
    shift.value = within64Bits(product / from - (product % from < 0));
    shift.scale = base->scale;
  }
  subtract(lock, shift, {0, 0, base.get()});
  if (shift.value == 0) return;
  toScale(lock, shift, base->scale);
  setTime(lock, base, within64Bits(Integer128{readTime(lock, base)} - shift.value));
}

constexpr Implementation operations[] = {
    implements<ScaledTimeConvertToBase, convertToBase>(),
    implements<ScaledTimeConvertScale, convertScale>(),
    implements<ScaledTimeAdd, addTimes>(),
    implements<ScaledTimeSubtract, subtractTimes>(),
    implements<ScaledTimeDetachFromBase, detachFromBase>(),
    implements<TimeBaseSetZero, onTimeBase<setZero>>(),
};
const OperationList scaledTimeOperations{operations};

}  // namespace

std::int64_t timesRate(std::int64_t value, FixedPoint rate) {
  return within64Bits((Integer128{value} * rate + fixedOne / 2) >> 16);
}

std::int64_t toOwnTime(TimeLock& lock, const SharedTimeBase& base, ScaledTime time) {
  if (!time.base) time.base = base.get();
  const auto from = static_cast<std::uint32_t>(time.scale ? time.scale : scaleOfBase(lock, time));
  const auto to = static_cast<std::uint32_t>(base->scale);
  // The way back cuts towards 0, so any remainder leads away from it. Not before the 0 of another
  // time base: all that runs there already would show the picture before.
  if (from < to && (time.value > 0 || time.base == base.get())) {
    const Integer128 product = Integer128{time.value} * to, rest = product % from;
    time.value = within64Bits(product / from + (rest > 0) - (rest < 0));
    time.scale = base->scale;
  }
  toBase(lock, time, base.get());
  return rescale(time.value, time.scale, base->scale);
}

}  // namespace lumenfold
