// The arithmetic on 16.16 and 2.30 numbers as plain functions, for loops inside the library.
#pragma once

#include <lumenfold/fixed_math.h>

namespace lumenfold {

FixedPoint multiplyFixed(FixedPoint a, FixedPoint b);
FixedPoint divideFixed(FixedPoint a, FixedPoint b);
Fraction multiplyFractions(Fraction a, Fraction b);
Fraction divideFractions(std::int32_t a, std::int32_t b);
Fraction fractionSine(FixedPoint angle);
Fraction fractionCosine(FixedPoint angle);

/// Rounded, halves upwards; one half below 32768 stays 32767.
constexpr std::int16_t fixedToShortRounded(FixedPoint x) {
  const std::int32_t rounded = ((x >> 15) + 1) >> 1;
  return static_cast<std::int16_t>(rounded > 32767 ? 32767 : rounded);
}

/// What a number beyond the ends becomes.
constexpr std::int32_t saturated(bool negative) { return negative ? smallestFixed : largestFixed; }

constexpr std::uint32_t magnitude(std::int32_t x) {
  return x < 0 ? 0u - static_cast<std::uint32_t>(x) : static_cast<std::uint32_t>(x);
}

/// Sums that come round at the ends, as their callers expect.
constexpr std::int32_t wrappingAdd(std::int32_t a, std::int32_t b) {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
}
constexpr std::int32_t wrappingSubtract(std::int32_t a, std::int32_t b) {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) - static_cast<std::uint32_t>(b));
}

}  // namespace lumenfold
