/*
 * Works out 64-bit, fixed-point and extended floating-point arithmetic as functions that keep no
 * state, so they need no order of calls. A Wide64 goes through toInteger into a signed 64-bit
 * number, is worked on there and returns through toWide. Division and scaling run on unsigned
 * magnitudes and get their sign back last, which makes truncation go toward 0 and rounding treat
 * both signs alike. The table at the end ties these functions to the library's operations.
 */
#include "frame/math/wide_math.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "frame/math/fixed_math.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

__extension__ using Unsigned128 = unsigned __int128;

// Negates in unsigned arithmetic, so that even the smallest 64-bit value has a magnitude, 2^63,
// where a signed negation would overflow.
constexpr std::uint64_t wideMagnitude(std::int64_t value) {
  const auto bits = static_cast<std::uint64_t>(value);
  return value < 0 ? 0 - bits : bits;
}
// The way back from wideMagnitude: 2^63 with a negative sign gives the smallest 64-bit value
// again.
constexpr std::int64_t withSign(std::uint64_t magnitude, bool negative) {
  return static_cast<std::int64_t>(negative ? 0 - magnitude : magnitude);
}
// Sums and differences are formed on these unsigned bits, because they wrap where signed ones
// would be undefined.
constexpr std::uint64_t bitsOf(const Wide64& wide) {
  return static_cast<std::uint64_t>(toInteger(wide));
}

void add64(const Wide64* source, Wide64* destination) {
  *destination = toWide(static_cast<std::int64_t>(bitsOf(*destination) + bitsOf(*source)));
}
void subtract64(const Wide64* source, Wide64* destination) {
  *destination = toWide(static_cast<std::int64_t>(bitsOf(*destination) - bitsOf(*source)));
}
void negate64(Wide64* value) { *value = toWide(static_cast<std::int64_t>(0 - bitsOf(*value))); }

// Positive counts shift right and round: 5 by 1 gives 3, -5 by 1 gives -2. Negative counts shift
// left.
void shiftWide(Wide64* value, std::int16_t count) {
  *value = toWide(shiftRounded(toInteger(*value), count));
}

void multiplySigned32To64(std::int32_t a, std::int32_t b, Wide64* out) {
  *out = toWide(std::int64_t{a} * b);
}

// Passing a remainder also changes the quotient: 7 / 2 is 3 with remainder 1, but 4 when remainder
// is null.
std::int32_t divideSigned64By32(const Wide64* dividend, std::int32_t divisor,
                                std::int32_t* remainder) {
  return divideWide(toInteger(*dividend), divisor, remainder);
}

/// The low word counts as signed, so that its product fits 64 bits.
void multiplyWideByFixed(const Wide64* source, FixedPoint factor, Wide64* destination) {
  const auto low = static_cast<std::int32_t>(source->low);
  // A low word read as negative is 2^32 too small, so the high word takes 1 more. For 0xFFFFFFFF
  // under a high word of 0, low is -1 and high is 1.
  const std::int64_t high = std::int64_t{source->high} + (low < 0);
  const auto fromLow = static_cast<std::uint64_t>(shiftRounded(std::int64_t{low} * factor, 16));
  // The high part weighs 2^32 and the factor's fraction takes 2^16 away, which leaves a shift by
  // 16. It is done unsigned so that overflow wraps.
  const auto fromHigh = static_cast<std::uint64_t>(high * factor) << 16;
  *destination = toWide(static_cast<std::int64_t>(fromLow + fromHigh));
}

/// |value| × |numerator| / |denominator| with 96 bits in between.
struct Scaled {
  std::uint64_t quotient;
  std::uint32_t remainder;
};
// The denominator must not be 0; both callers answer that case before. Rounding adds half the
// divisor ahead of the division.
Scaled scaleMagnitude(std::int64_t value, std::int32_t numerator, std::int32_t denominator,
                      bool rounds) {
  const Unsigned128 divisor = magnitude(denominator);
  const Unsigned128 product =
      Unsigned128{wideMagnitude(value)} * magnitude(numerator) + (rounds ? divisor / 2 : 0);
  const Unsigned128 quotient = product / divisor;
  // From 2^63 on the quotient no longer fits a signed result, so it stops at the largest one, with
  // a remainder that stands for overflow.
  if (quotient >> 63) return {std::numeric_limits<std::int64_t>::max(), 0x80000000};
  return {static_cast<std::uint64_t>(quotient), static_cast<std::uint32_t>(product % divisor)};
}

void scaleWide(Wide64* wide, std::int32_t numerator, std::int32_t denominator) {
  if (denominator == 0) {
    *wide = {0xFFFFFFFF, 0x7FFFFFFF};
    return;
  }
  if (numerator == denominator) return;
  const std::int64_t value = toInteger(*wide);
  // Small products go through MultiplyDivide's rule, which cuts; the others are rounded. Kept, for
  // clients see the results.
  const bool rounds = wideMagnitude(value) >= 32768 || magnitude(numerator) >= 65536;
  // The exclusive or is negative just when numerator and denominator differ in sign; that flips
  // the sign of the value.
  const bool negative = (value < 0) != ((numerator ^ denominator) < 0);
  *wide =
      toWide(withSign(scaleMagnitude(value, numerator, denominator, rounds).quotient, negative));
}

// Unlike scaleWide it truncates for large values too. The remainder belongs to the magnitudes: -7
// × 1 / 2 gives -3 with remainder 1.
void scaleWideWithRemainder(Wide64* wide, std::int32_t numerator, std::int32_t denominator,
                            std::int32_t* remainder) {
  if (denominator == 0) {
    *wide = {0x7FFFFFFF, 0x7FFFFFFF};
    return;
  }
  const std::int64_t value = toInteger(*wide);
  const bool negative = (value < 0) != ((numerator ^ denominator) < 0);
  const Scaled scaled = scaleMagnitude(value, numerator, denominator, false);
  // With equal magnitudes the caller's remainder is left as it was.
  if (remainder && magnitude(numerator) != magnitude(denominator))
    *remainder = static_cast<std::int32_t>(scaled.remainder);
  *wide = toWide(withSign(scaled.quotient, negative));
}

// Compares instead of subtracting, since a difference of two 64-bit values can overflow. The
// answer is -1, 0 or 1.
std::int32_t compare64(const Wide64* a, const Wide64* b) {
  const std::int64_t left = toInteger(*a), right = toInteger(*b);
  return (left > right) - (left < right);
}

std::uint32_t wideSquareRoot(const Wide64* value) { return roundedSquareRoot(bitsOf(*value)); }

// Base-2 logarithms and powers at sixteenths, with straight lines in between.
constexpr std::int32_t logarithms[17] = {0,     5731,  11136, 16248, 21097, 25710,
                                         30109, 34312, 38336, 42195, 45904, 49472,
                                         52910, 56228, 59433, 62534, 65536};
constexpr std::int32_t powers[17] = {65536,  68437,  71467,  74631,  77935,  81386,
                                     84989,  88752,  92681,  96785,  101070, 105545,
                                     110217, 115097, 120193, 125514, 131072};

// The fraction must lie in 0 to 0xFFFF: its top four bits pick the segment, the other twelve the
// place in it. The 17th entry closes the last segment. In powers, 0x8800 lies halfway between
// 92681 and 96785 and gives 94733.
std::int32_t interpolate(const std::int32_t (&table)[17], std::int32_t fraction) {
  const std::int32_t place = fraction >> 12, rest = fraction & 0xFFF;
  return table[place] + (table[place + 1] - table[place]) * rest / 4096;
}

FixedPoint fixedExp2(FixedPoint x) {
  // The shift rounds down, so the fraction left in the low 16 bits is never negative: -0.5 splits
  // into -1 and 0.5, and the result is half of 2^0.5.
  const int whole = x >> 16;
  // 2^15 is already past what 16.16 can hold; below 2^-16 nothing is left of the result.
  if (whole >= 15) return largestFixed;
  if (whole < -16) return 0;
  const FixedPoint power = whole >= 0 ? fixedOne << whole : fixedOne >> -whole;
  return multiplyFixed(power, interpolate(powers, x & 0xFFFF));
}

FixedPoint fixedLog2(FixedPoint x) {
  if (x <= 0) return smallestFixed;
  // 1.0 has 17 significant bits, so this is the exponent of the leading one. Shifting by it brings
  // the mantissa into 1.0 to 2.0. For 3.0 it is 1, the mantissa is 1.5, and the result is 65536 +
  // 38336.
  const int whole = std::bit_width(static_cast<std::uint32_t>(x)) - 17;
  const std::int32_t mantissa = whole > 0 ? x >> whole : x << -whole;
  return whole * fixedOne + interpolate(logarithms, mantissa & 0xFFFF);
}

// Uses base^exponent = 2^(exponent × log2 base), so it shares the table error of both steps. A
// base of 0 or less enters as the smallest logarithm, which gives 0 for an exponent of 1.
FixedPoint fixedPower(FixedPoint base, FixedPoint exponent) {
  return fixedExp2(multiplyFixed(fixedLog2(base), exponent));
}

void doubleToExtended80Out(Extended80* out, const double* value) { *out = toExtended80(*value); }
void doubleToExtended80(const double* value, Extended80* out) { *out = toExtended80(*value); }
void extended80ToDoubleOut(double* out, const Extended80* value) { *out = fromExtended80(*value); }
void extended80ToDouble(const Extended80* value, double* out) { *out = fromExtended80(*value); }

// The words trade places as well as their bytes: 0x0102030405060708 becomes 0x0807060504030201.
std::uint64_t swapBytes64(std::uint32_t low, std::uint32_t high) {
  return std::uint64_t{__builtin_bswap32(low)} << 32 | __builtin_bswap32(high);
}

}  // namespace

std::int32_t divideWide(std::int64_t dividend, std::int32_t divisor, std::int32_t* remainder) {
  const std::uint64_t by = magnitude(divisor);
  const std::uint64_t from = wideMagnitude(dividend) + (remainder ? 0 : by / 2);
  const bool negative = (dividend < 0) != (divisor < 0);
  // A quotient of 2^31 or more saturates. A divisor of 0 makes the right side 0 and so ends here
  // too, before the divisions below.
  if (from >= by << 31) {
    if (remainder) *remainder = smallestFixed;
    return saturated(negative);
  }
  // The remainder takes the dividend's sign: -7 / 2 gives -3 and -1.
  if (remainder) *remainder = static_cast<std::int32_t>(withSign(from % by, dividend < 0));
  return static_cast<std::int32_t>(withSign(from / by, negative));
}

std::uint32_t multiplyDivide(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
  const std::uint64_t product = std::uint64_t{a} * b;
  // The high word reaches c just when the quotient needs more than 32 bits. This also catches a c
  // of 0.
  return product >> 32 >= c ? 0x7FFFFFFF : static_cast<std::uint32_t>(product / c);
}

std::uint32_t roundedSquareRoot(std::uint64_t value) {
  // The double's root may be off by one in either direction.
  auto root =
      std::min<std::uint64_t>(static_cast<std::uint64_t>(std::sqrt(double(value))), 0xFFFFFFFF);
  while (root * root > value) --root;
  while (root < 0xFFFFFFFF && (root + 1) * (root + 1) <= value) ++root;
  // The root rounds up once value passes root² + root, the last whole number below (root + 0.5)²:
  // 6 gives 2, 7 gives 3.
  if (value - root * root > root && root < 0xFFFFFFFF) ++root;
  return static_cast<std::uint32_t>(root);
}

Fraction sineCosineOfDegrees(FixedPoint degrees, Fraction* cosine) {
  constexpr FixedPoint fullCircle = 360 * fixedOne;
  degrees %= fullCircle;
  // The remainder keeps the sign of the angle, so -90 degrees needs a full circle more to become
  // 270.
  if (degrees < 0) degrees += fullCircle;
  // 45 degrees map to 51472, which is π/4 in 16.16.
  const FixedPoint radians = multiplyDivideWide(degrees, 51472, 45 * fixedOne);
  *cosine = fractionCosine(radians);
  return fractionSine(radians);
}

Extended80 toExtended80(double value) {
  const auto bits = std::bit_cast<std::uint64_t>(value);
  const auto sign = static_cast<std::uint16_t>(bits >> 63 << 15);
  const auto exponent = static_cast<std::uint16_t>(bits >> 52 & 0x7FF);
  std::uint16_t head = sign;
  std::uint64_t mantissa = 0;
  if (std::isnormal(value) || exponent == 0x7FF) {
    // 15360 is the distance between the exponent biases, 16383 and 1023. The mantissa holds its
    // leading one explicitly, so 1.0 becomes 0x3FFF and 0x80 followed by zero bytes. Zeros and
    // subnormals skip this and leave a signed zero.
    head |= exponent == 0x7FF ? 0x7FFF : exponent + 15360;
    mantissa = std::uint64_t{1} << 63 | bits << 11;
  }
  Extended80 out;
  // The bytes go out with the highest first, whatever the order of the machine.
  out.bytes[0] = static_cast<std::uint8_t>(head >> 8);
  out.bytes[1] = static_cast<std::uint8_t>(head);
  for (int i = 0; i < 8; ++i)
    out.bytes[2 + i] = static_cast<std::uint8_t>(mantissa >> (56 - 8 * i));
  return out;
}

double fromExtended80(const Extended80& value) {
  const unsigned head = value.bytes[0] << 8 | value.bytes[1];
  std::uint64_t mantissa = 0;
  for (int i = 2; i < 10; ++i) mantissa = mantissa << 8 | value.bytes[i];
  const int exponent = static_cast<int>(head & 0x7FFF) - 15360;
  const double sign = head & 0x8000 ? -1.0 : 1.0;
  if (exponent >= 2047) return sign * std::numeric_limits<double>::infinity();
  if (exponent <= 0 || mantissa == 0) return sign * 0.0;  // also what is too small for a double
  // Drops the explicit leading one, which a double implies, and cuts the lowest 11 bits without
  // rounding.
  const std::uint64_t fraction = (mantissa & ~(std::uint64_t{1} << 63)) >> 11;
  return std::copysign(std::bit_cast<double>(static_cast<std::uint64_t>(exponent) << 52 | fraction),
                       sign);
}

namespace {

constexpr Implementation operations[] = {
    implements<Add64, add64>(),
    implements<Subtract64, subtract64>(),
    implements<Negate64, negate64>(),
    implements<ShiftWide, shiftWide>(),
    implements<MultiplySigned32To64, multiplySigned32To64>(),
    implements<DivideSigned64By32, divideSigned64By32>(),
    implements<MultiplyWideByFixed, multiplyWideByFixed>(),
    implements<ScaleWide, scaleWide>(),
    implements<ScaleWideWithRemainder, scaleWideWithRemainder>(),
    implements<Compare64, compare64>(),
    implements<MultiplyDivideWide, multiplyDivideWide>(),
    implements<MultiplyDivide, multiplyDivide>(),
    implements<SoundMultiplyDivide, multiplyDivide>(),
    implements<WideSquareRoot, wideSquareRoot>(),
    implements<SineCosineOfDegrees, sineCosineOfDegrees>(),
    implements<FixedExp2, fixedExp2>(),
    implements<FixedLog2, fixedLog2>(),
    implements<FixedPower, fixedPower>(),
    implements<DoubleToExtended80, doubleToExtended80>(),
    implements<DoubleToExtended80Out, doubleToExtended80Out>(),
    implements<Extended80ToDouble, extended80ToDouble>(),
    implements<Extended80ToDoubleOut, extended80ToDoubleOut>(),
    implements<SwapBytes64, swapBytes64>(),
};
const OperationList wideMathOperations{operations};

}  // namespace
}  // namespace lumenfold
