// Arithmetic on 16.16 and 2.30 numbers. What doesn't fit saturates; dividing by 0 saturates by the
// sign of the dividend. Angles are radians in 16.16.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

inline constexpr std::int32_t largestFixed = 0x7FFFFFFF;
inline constexpr std::int32_t smallestFixed = -0x7FFFFFFF - 1;
inline constexpr FixedPoint fixedPi = 205888;

constexpr FixedPoint toFixed(std::int16_t value) { return value * fixedOne; }

inline constexpr Operation<0x10, 1, FixedPoint(std::int16_t a, std::int16_t b)> FixedRatioOfShorts;
inline constexpr Operation<0x10, 2, FixedPoint(FixedPoint a, FixedPoint b)> MultiplyFixed;
inline constexpr Operation<0x10, 9, FixedPoint(FixedPoint a, FixedPoint b)> DivideFixed;
inline constexpr Operation<0x10, 8, Fraction(Fraction a, Fraction b)> MultiplyFractions;
/// Both operands have the same format, whichever it is; the quotient is a fraction.
inline constexpr Operation<0x10, 10, Fraction(std::int32_t a, std::int32_t b)> DivideFractions;

// Conversions; halves round upwards
inline constexpr Operation<0x10, 3, std::int16_t(FixedPoint)> FixedToShortRounded;
inline constexpr Operation<0x10, 5, std::int32_t(FixedPoint)> FixedToLongRounded;
inline constexpr Operation<0x10, 6, FixedPoint(std::int32_t)> LongToFixed;
inline constexpr Operation<0x10, 4, Fraction(FixedPoint)> FixedToFraction;
inline constexpr Operation<0x10, 7, FixedPoint(Fraction)> FractionToFixed;
inline constexpr Operation<0x10, 15, void(double* out, const Fraction*)> FractionToDouble;
inline constexpr Operation<0x10, 16, void(double* out, const FixedPoint*)> FixedToDouble;
inline constexpr Operation<0x10, 17, FixedPoint(FixedPoint* out, const double*)> DoubleToFixed;
inline constexpr Operation<0x10, 18, Fraction(Fraction* out, const double*)> DoubleToFraction;

/// The root of a number read as unsigned 2.30: 0 to 4.
inline constexpr Operation<0x10, 11, Fraction(std::uint32_t)> FractionSquareRoot;
inline constexpr Operation<0x10, 12, Fraction(FixedPoint angle)> FractionSine;
inline constexpr Operation<0x10, 13, Fraction(FixedPoint angle)> FractionCosine;
/// The angle of the vector (x, y), from -π to π. x and y have any one format.
inline constexpr Operation<0x10, 14, FixedPoint(std::int32_t x, std::int32_t y)> FixedArcTangent2;

}  // namespace lumenfold
