// Times from one scale into another, as plain functions.
#pragma once

#include <lumenfold/movie_types.h>

#include <limits>

#include "frame/math/wide_math.h"

namespace lumenfold {

/// Cuts what doesn't fit 64 bits.
constexpr std::int64_t within64Bits(Integer128 value) {
  using Limits = std::numeric_limits<std::int64_t>;
  return static_cast<std::int64_t>(std::clamp<Integer128>(value, Limits::min(), Limits::max()));
}

/// ScaledTimeConvertScale: truncates, and adds 1 on the way to a finer scale when the remainder is
/// small. A scale of 0 counts as 1. The odd rule is kept: clients see its results.
constexpr std::int64_t rescale(std::int64_t value, TimeScale from, TimeScale to) {
  if (from == to) return value;
  const std::uint32_t a = from ? static_cast<std::uint32_t>(from) : 1;
  const std::uint32_t b = to ? static_cast<std::uint32_t>(to) : 1;
  const Integer128 product = Integer128{value} * b;
  const Integer128 quotient = product / a;
  const Integer128 rest = product - quotient * a;
  const auto remainder = static_cast<std::uint32_t>(rest < 0 ? -rest : rest);
  return within64Bits(quotient + (b > a && remainder != 0 && b / remainder > 100));
}

/// A time as operations answer it: its low word while the high one is 0 or all ones.
constexpr TimeValue toTimeValue(std::int64_t value) {
  using Limits = std::numeric_limits<TimeValue>;
  const std::int64_t high = value >> 32;
  if (high == 0 || high == -1) return static_cast<TimeValue>(value);
  return value < 0 ? Limits::min() : Limits::max();
}

/// time + duration, no further than a time can go.
constexpr TimeValue endOfSpan(TimeValue time, TimeValue duration) {
  using Limits = std::numeric_limits<TimeValue>;
  return static_cast<TimeValue>(
      std::clamp<std::int64_t>(std::int64_t{time} + duration, Limits::min(), Limits::max()));
}

}  // namespace lumenfold
