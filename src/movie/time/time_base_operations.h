// Operations on a time base run under the time lock, and do nothing for one that isn't alive:
//
//   void setRate(TimeLock& lock, const SharedTimeBase& base, FixedPoint rate);
//   implements<TimeBaseSetRate, onTimeBase<setRate>>()
#pragma once

#include "frame/operations.h"
#include "movie/time/time_records.h"

namespace lumenfold {

template <auto Routine, typename R, typename... Parameters>
R runOnTimeBase(TimeBase given, Parameters... arguments) {
  TimeLock lock;
  const SharedTimeBase base = findTimeBase(lock, given);
  return base ? Routine(lock, base, arguments...) : R();
}

template <auto Routine, typename R, typename... Parameters>
constexpr auto timeBaseRoutine(R (*)(TimeLock&, const SharedTimeBase&, Parameters...)) {
  return &runOnTimeBase<Routine, R, Parameters...>;
}

template <auto Routine>
inline constexpr auto onTimeBase = timeBaseRoutine<Routine>(Routine);

}  // namespace lumenfold
