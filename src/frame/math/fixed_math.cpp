/*
 * Computes products, quotients, roots and angles on 16.16 and 2.30 numbers, mostly in double
 * precision. Products and quotients are split into sign and magnitude, the magnitudes are combined
 * as doubles, and fromMagnitude rounds the result, saturates what doesn't fit and puts the sign
 * back. Sine and cosine first bring the angle into an eighth of the circle and then evaluate
 * polynomials. The rounding reads mantissa bits directly, so it needs the default floating-point
 * mode, to the nearest.
 */
#include "frame/math/fixed_math.h"

#include <bit>
#include <cmath>

#include "frame/math/wide_math.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

constexpr int fixedBits = 16, fractionBits = 30;

/// Adding a power of two moves a small number's bits to a known place of the mantissa, rounded to
/// the nearest, ties to even. These are the lowest 32.
std::uint32_t lowMantissaBits(double sum) {
  // With 2^52 the last mantissa bit counts 1, with 2^36 it counts 2^-16 and with 2^22 it counts
  // 2^-30. The sum must not fall below that power, or the bits move by a place.
  return static_cast<std::uint32_t>(std::bit_cast<std::uint64_t>(sum));
}

/// Brings a magnitude to a format: rounded at half of its last bit, then cut there. So the last bit
/// is rounded up from three quarters on.
template <int fractionalBits>
std::int32_t fromMagnitude(double magnitude, bool negative) {
  constexpr double halfBits = static_cast<double>(std::uint64_t{2} << fractionalBits);
  const double scaled = magnitude * halfBits;
  // From here on the rounding would reach 2^32 and lose its top bit. The largest scaled value
  // left, 4294967295, gives 0x7FFFFFFF.
  if (scaled >= 4294967295.5) return saturated(negative);
  // The sum counts half units: 1.5 units make 3 and are cut to 1, while 1.75 units make 3.5, which
  // rounds to the even 4 and gives 2.
  const auto result = static_cast<std::int32_t>(lowMantissaBits(scaled + 0x1p52) >> 1);
  return negative ? -result : result;
}

template <int fractionalBits>
std::int32_t fromDouble(double value) {
  const bool negative = std::signbit(value);
  // Infinity and NaN become the end that their sign bit points to.
  if (!std::isfinite(value)) return saturated(negative);
  return fromMagnitude<fractionalBits>(std::fabs(value), negative);
}

FixedPoint fixedRatioOfShorts(std::int16_t a, std::int16_t b) {
  // Zero over zero counts as positive and gives the largest number.
  if (b == 0) return saturated(a < 0);
  return fromMagnitude<fixedBits>(double(magnitude(a)) / magnitude(b), (a ^ b) < 0);
}

// Halves go upwards: 2.5 gives 3 and -2.5 gives -2. Adding after the first shift can't overflow.
std::int32_t fixedToLongRounded(FixedPoint x) { return ((x >> 15) + 1) >> 1; }

Fraction fixedToFraction(FixedPoint x) {
  // 0x1FFFF is the last 16.16 number below 2, where the range of 2.30 ends.
  return magnitude(x) > 0x1FFFF ? saturated(x < 0) : x * (1 << 14);
}

Fraction fractionToFixed(Fraction x) { return ((x >> 13) + 1) >> 1; }

FixedPoint longToFixed(std::int32_t n) {
  return magnitude(n) > 32767 ? saturated(n < 0) : n * fixedOne;
}

Fraction fractionSquareRoot(std::uint32_t x) {
  // The shift makes 60 fraction bits, whose root has 30. For x just below 4 the root can round up
  // to 2, which is held at the largest number.
  const std::uint32_t root = roundedSquareRoot(std::uint64_t{x} << 30);
  return root > 0x7FFFFFFFu ? largestFixed : static_cast<Fraction>(root);
}

constexpr std::uint32_t quarterPi = 51472, halfPi = 102944;

/// An angle's eighth of the circle, and sine and cosine of the angle brought into the first eighth.
struct ReducedAngle {
  unsigned octant;
  double half;  // of the reduced angle, in radians

  // Odd octants are mirrored at a quarter turn, so the rest never exceeds an eighth of one turn.
  // The angle 2.0 is 131072: octant 2, rest 28128 or 0.4292, whose cosine is the sine of 2.0.
  explicit ReducedAngle(FixedPoint angle) : octant(magnitude(angle) / quarterPi & 7) {
    std::uint32_t rest = magnitude(angle) % halfPi;
    if (octant & 1) rest = halfPi - rest;
    half = rest * 0x1p-17;
  }
  Fraction sine() const {
    const double s = half * half;
    const double value =
        ((0.2598898155860769 * s - 1.3328129532011865) * s + 1.9999899949540323) * half;
    return static_cast<Fraction>(lowMantissaBits(value + 0x1p22));
  }
  Fraction cosine() const {
    const double s = half * half;
    const double belowOne =
        ((-0.08702605744713808 * s + 0.666500711384623) * s - 1.999995791183554) * s;
    // belowOne is the cosine less 1 and so not above 0. Putting the 1 back together with the power
    // of two keeps the sum from falling below 2^22.
    return static_cast<Fraction>(lowMantissaBits(belowOne + (0x1p22 + 1)));
  }
};

// Takes x before y. The smaller side over the larger stays within 0 to 1, and the mirrorings
// afterwards undo the swap and the signs. For x = -1 and y = 1 the ratio 1 gives 51472, an eighth
// of a turn, which is then taken from fixedPi. Two zeros give 0.
FixedPoint fixedArcTangent2(std::int32_t x, std::int32_t y) {
  std::uint32_t width = magnitude(x), height = magnitude(y);
  const bool steep = height > width;
  if (steep) std::swap(width, height);
  const double r = width == 0 ? 0 : double(height) / width;
  const double s = r * r;
  const double slope =
      ((((-0.011719135406045295 * s + 0.05264735061602174) * s - 0.11642648118471725) * s +
        0.1935403757729599) *
           s -
       0.3326228278407496) *
          s +
      0.9999772190799163;
  auto angle = static_cast<FixedPoint>(lowMantissaBits(slope * r + 0x1p36));
  if (steep) angle = static_cast<FixedPoint>(halfPi) - angle;
  if (x < 0) angle = fixedPi - angle;
  return y < 0 ? -angle : angle;
}

void fractionToDouble(double* out, const Fraction* x) { *out = *x * 0x1p-30; }
void fixedToDouble(double* out, const FixedPoint* x) { *out = *x * 0x1p-16; }
FixedPoint doubleToFixed(FixedPoint* out, const double* value) {
  return *out = fromDouble<fixedBits>(*value);
}
Fraction doubleToFraction(Fraction* out, const double* value) {
  return *out = fromDouble<fractionBits>(*value);
}

}  // namespace

FixedPoint multiplyFixed(FixedPoint a, FixedPoint b) {
  if (a == 0 || b == 0) return 0;
  const FixedPoint product =
      fromMagnitude<fixedBits>(double(magnitude(a)) * magnitude(b) * 0x1p-32, (a ^ b) < 0);
  // Where the product doesn't fit, the smallest number stays what it is, whatever the other's sign.
  const bool staysSmallest = (a == smallestFixed || b == smallestFixed) && product == largestFixed;
  return staysSmallest ? smallestFixed : product;
}

FixedPoint divideFixed(FixedPoint a, FixedPoint b) {
  if (b == 0) return saturated(a < 0);
  // The smallest number is taken for the largest with its sign turned, so smallest over largest is
  // exactly -1.
  const double dividend = a == smallestFixed ? largestFixed : magnitude(a);
  const double divisor = b == smallestFixed ? largestFixed : magnitude(b);
  return fromMagnitude<fixedBits>(dividend / divisor, (a ^ b) < 0);
}

Fraction multiplyFractions(Fraction a, Fraction b) {
  if (a == 0 || b == 0) return 0;
  return fromMagnitude<fractionBits>(double(magnitude(a)) * magnitude(b) * 0x1p-60, (a ^ b) < 0);
}

// Works for any two numbers of one format, since their scale cancels out: two 16.16 numbers give a
// 2.30 quotient.
Fraction divideFractions(std::int32_t a, std::int32_t b) {
  if (b == 0) return saturated(a < 0);
  return fromMagnitude<fractionBits>(double(magnitude(a)) / magnitude(b), (a ^ b) < 0);
}

Fraction fractionSine(FixedPoint angle) {
  const ReducedAngle reduced(angle);
  // Flipping bit 2 moves the octant by half a turn, which turns the sine's sign as a negative
  // angle requires.
  const unsigned octant = angle < 0 ? reduced.octant ^ 4 : reduced.octant;
  const bool usesCosine = ((octant + 1) & 2) != 0;  // octants 1, 2, 5 and 6
  const Fraction value = usesCosine ? reduced.cosine() : reduced.sine();
  return octant < 4 ? value : -value;
}

Fraction fractionCosine(FixedPoint angle) {
  // The cosine is the same for an angle and its negative, so the octant is used as it is; octants
  // 2 to 5 are the negative half.
  const ReducedAngle reduced(angle);
  const bool usesSine = ((reduced.octant + 1) & 2) != 0;
  const Fraction value = usesSine ? reduced.sine() : reduced.cosine();
  return reduced.octant < 2 || reduced.octant > 5 ? value : -value;
}

namespace {

constexpr Implementation operations[] = {
    implements<FixedRatioOfShorts, fixedRatioOfShorts>(),
    implements<MultiplyFixed, multiplyFixed>(),
    implements<FixedToShortRounded, fixedToShortRounded>(),
    implements<FixedToFraction, fixedToFraction>(),
    implements<FixedToLongRounded, fixedToLongRounded>(),
    implements<LongToFixed, longToFixed>(),
    implements<FractionToFixed, fractionToFixed>(),
    implements<MultiplyFractions, multiplyFractions>(),
    implements<DivideFixed, divideFixed>(),
    implements<DivideFractions, divideFractions>(),
    implements<FractionSquareRoot, fractionSquareRoot>(),
    implements<FractionSine, fractionSine>(),
    implements<FractionCosine, fractionCosine>(),
    implements<FixedArcTangent2, fixedArcTangent2>(),
    implements<FractionToDouble, fractionToDouble>(),
    implements<FixedToDouble, fixedToDouble>(),
    implements<DoubleToFixed, doubleToFixed>(),
    implements<DoubleToFraction, doubleToFraction>(),
};
const OperationList fixedMathOperations{operations};

}  // namespace
}  // namespace lumenfold
