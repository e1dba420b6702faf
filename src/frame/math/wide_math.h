// 64-bit arithmetic as plain functions, for the library itself.
#pragma once

#include <lumenfold/wide_math.h>

namespace lumenfold {

__extension__ using Integer128 = __int128;

/// Arithmetic shift to the right, rounded by the last bit that falls out; left for negative counts.
constexpr std::int64_t shiftRounded(std::int64_t value, int count) {
  if (count == 0) return value;
  if (count <= -64 || count >= 64) return 0;
  if (count < 0) return static_cast<std::int64_t>(static_cast<std::uint64_t>(value) << -count);
  return (value >> count) + (value >> (count - 1) & 1);
}

/// Truncates when a remainder is asked for, else rounds halves away from 0; saturates.
std::int32_t divideWide(std::int64_t dividend, std::int32_t divisor, std::int32_t* remainder);

/// a × b / c, rounded.
inline std::int32_t multiplyDivideWide(std::int32_t a, std::int32_t b, std::int32_t c) {
  return divideWide(std::int64_t{a} * b, c, nullptr);
}

std::uint32_t multiplyDivide(std::uint32_t a, std::uint32_t b, std::uint32_t c);
std::uint32_t roundedSquareRoot(std::uint64_t value);
Fraction sineCosineOfDegrees(FixedPoint degrees, Fraction* cosine);

double fromExtended80(const Extended80& value);
Extended80 toExtended80(double value);

}  // namespace lumenfold
