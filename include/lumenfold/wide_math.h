// 64-bit integers, multiply-divide, 80-bit floats, and a few functions of 16.16 numbers.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

/// A 64-bit integer as two words.
struct Wide64 {
  std::uint32_t low;
  std::int32_t high;
  friend bool operator==(const Wide64&, const Wide64&) = default;
};

constexpr std::int64_t toInteger(Wide64 wide) {
  return static_cast<std::int64_t>(static_cast<std::uint64_t>(wide.high) << 32 | wide.low);
}
constexpr Wide64 toWide(std::int64_t value) {
  return {static_cast<std::uint32_t>(value), static_cast<std::int32_t>(value >> 32)};
}

/// A float as sound files store it, big-endian: sign and 15 bits of exponent, 64 bits of mantissa.
struct Extended80 {
  std::uint8_t bytes[10];
  friend bool operator==(const Extended80&, const Extended80&) = default;
};

inline constexpr Operation<0x04, 1, void(const Wide64* source, Wide64* destination)> Add64;
inline constexpr Operation<0x04, 2, void(const Wide64* source, Wide64* destination)> Subtract64;
inline constexpr Operation<0x04, 3, void(Wide64*)> Negate64;
/// Right for positive counts, rounded; left for negative ones.
inline constexpr Operation<0x04, 4, void(Wide64*, std::int16_t count)> ShiftWide;
inline constexpr Operation<0x04, 5, void(std::int32_t a, std::int32_t b, Wide64* out)>
    MultiplySigned32To64;
/// Truncates when the remainder is asked for, else rounds. What doesn't fit saturates.
inline constexpr Operation<
    0x04, 6, std::int32_t(const Wide64* dividend, std::int32_t divisor, std::int32_t* remainder)>
    DivideSigned64By32;
inline constexpr Operation<0x04, 7, void(const Wide64* source, FixedPoint, Wide64* destination)>
    MultiplyWideByFixed;
inline constexpr Operation<0x04, 8, void(Wide64*, std::int32_t numerator, std::int32_t denominator)>
    ScaleWide;
/// Truncates; the remainder is that of the magnitudes.
inline constexpr Operation<0x04, 12,
                           void(Wide64*, std::int32_t numerator, std::int32_t denominator,
                                std::int32_t* remainder)>
    ScaleWideWithRemainder;
/// -1, 0 or 1.
inline constexpr Operation<0x04, 9, std::int32_t(const Wide64* a, const Wide64* b)> Compare64;
/// The rounded root of an unsigned number.
inline constexpr Operation<0x04, 17, std::uint32_t(const Wide64*)> WideSquareRoot;

/// a × b / c, signed and rounded.
inline constexpr Operation<0x04, 10, std::int32_t(std::int32_t a, std::int32_t b, std::int32_t c)>
    MultiplyDivideWide;
/// a × b / c, unsigned and truncated; 0x7FFFFFFF when it doesn't fit 32 bits.
inline constexpr Operation<0x04, 13,
                           std::uint32_t(std::uint32_t a, std::uint32_t b, std::uint32_t c)>
    MultiplyDivide;
inline constexpr Operation<0x25, 30,
                           std::uint32_t(std::uint32_t a, std::uint32_t b, std::uint32_t c)>
    SoundMultiplyDivide;

/// Answers the sine and stores the cosine.
inline constexpr Operation<0x04, 11, Fraction(FixedPoint degrees, Fraction* cosine)>
    SineCosineOfDegrees;
inline constexpr Operation<0x04, 14, FixedPoint(FixedPoint)> FixedExp2;
inline constexpr Operation<0x04, 15, FixedPoint(FixedPoint)> FixedLog2;
inline constexpr Operation<0x04, 16, FixedPoint(FixedPoint base, FixedPoint exponent)> FixedPower;

inline constexpr Operation<0x1d, 29, void(const double*, Extended80* out)> DoubleToExtended80;
inline constexpr Operation<0x1d, 30, void(const Extended80*, double* out)> Extended80ToDouble;
inline constexpr Operation<0x1d, 27, void(Extended80* out, const double*)> DoubleToExtended80Out;
inline constexpr Operation<0x1d, 28, void(double* out, const Extended80*)> Extended80ToDoubleOut;

/// The 64-bit number in reversed byte order.
inline constexpr Operation<0x1d, 23, std::uint64_t(std::uint32_t low, std::uint32_t high)>
    SwapBytes64;

}  // namespace lumenfold
