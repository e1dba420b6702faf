/*
 * Exercises the 64-bit routines, whose operands are pairs of 32-bit words with the low word first,
 * together with logarithms, powers and 80-bit floats. Helpers carry plain integers into a pair,
 * run a routine in place and bring the result back, so that expectations can be written as
 * ordinary numbers. Rounding differs from routine to routine, and much of what is checked here is
 * which of them round, which cut, and what they return when the result doesn't fit.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <cmath>
#include <limits>

using namespace lumenfold;

namespace {

// A positive count shifts right with rounding, a negative one shifts left.
std::int64_t shifted(std::int64_t value, std::int16_t count) {
  Wide64 wide = toWide(value);
  ShiftWide(&wide, count);
  return toInteger(wide);
}

std::int64_t scaled(std::int64_t value, std::int32_t numerator, std::int32_t denominator) {
  Wide64 wide = toWide(value);
  ScaleWide(&wide, numerator, denominator);
  return toInteger(wide);
}

constexpr std::int64_t largestWide = std::numeric_limits<std::int64_t>::max();

}  // namespace

TEST(WideMath, SumsCarryAndShiftsRound) {
  Wide64 a{0xFFFFFFFF, 1};
  const Wide64 b{1, 0};
  // The second operand also receives the result. The carry out of the low word goes into the high
  // one, and the subtraction borrows it back.
  Add64(&b, &a);
  EXPECT_EQ(a, (Wide64{0, 2}));
  Subtract64(&b, &a);
  EXPECT_EQ(a, (Wide64{0xFFFFFFFF, 1}));
  Negate64(&a);
  EXPECT_EQ(toInteger(a), -0x1FFFFFFFF);
  EXPECT_EQ(Compare64(&a, &b), -1);
  EXPECT_EQ(Compare64(&b, &b), 0);

  EXPECT_EQ(shifted(3, 1), 2);
  // -1.5 goes to -1: halves are rounded upwards here, not away from zero.
  EXPECT_EQ(shifted(-3, 1), -1);
  EXPECT_EQ(shifted(0x180000000, 32), 2);
  EXPECT_EQ(shifted(std::int64_t{5} << 40, 41), 3);
  EXPECT_EQ(shifted(5, -40), std::int64_t{5} << 40);
}

TEST(WideMath, DivisionRoundsUnlessItGivesARemainder) {
  // 7 / 2 is 3.5: without a remainder pointer it rounds away from zero to 4, with one it is cut to
  // 3, and the rest takes the sign of the dividend. A remainder of smallestFixed marks overflow.
  // The last row counts as overflow too, although -2^31 would fit in 32 bits.
  const struct {
    std::int64_t dividend;
    std::int32_t divisor, rounded, truncated, remainder;
  } cases[] = {{7, 2, 4, 3, 1},
               {-7, 2, -4, -3, -1},
               {7, -2, -4, -3, 1},
               {std::int64_t{1} << 40, 4, largestFixed, largestFixed, smallestFixed},
               {-1, 0, smallestFixed, smallestFixed, smallestFixed},
               {std::int64_t{1} << 62, smallestFixed, smallestFixed, smallestFixed, smallestFixed}};
  for (const auto& [dividend, divisor, rounded, truncated, expected] : cases) {
    SCOPED_TRACE(dividend);
    const Wide64 wide = toWide(dividend);
    std::int32_t remainder;
    EXPECT_EQ(DivideSigned64By32(&wide, divisor, nullptr), rounded);
    EXPECT_EQ(DivideSigned64By32(&wide, divisor, &remainder), truncated);
    EXPECT_EQ(remainder, expected);
  }
  EXPECT_EQ(MultiplyDivideWide(-5, 3, 2), -8);
  EXPECT_EQ(MultiplyDivide(3, 5, 2), 7u);
  // The answer is unsigned: 2^32 doesn't fit and gives 0x7FFFFFFF, whereas 0xFFFFFFFF fits and
  // comes back whole.
  EXPECT_EQ(MultiplyDivide(0x10000, 0x10000, 1), 0x7FFFFFFFu);
  EXPECT_EQ(MultiplyDivide(0xFFFFFFFF, 1, 1), 0xFFFFFFFFu);
  EXPECT_EQ(SoundMultiplyDivide(1, 2, 0), 0x7FFFFFFFu);
}

TEST(WideMath, ScalingKeeps96Bits) {
  EXPECT_EQ(scaled(std::int64_t{1} << 60, 3, -6), -(std::int64_t{1} << 59));
  EXPECT_EQ(scaled(100000, 1, 3), 33333);
  EXPECT_EQ(scaled(200000, 1, 3), 66667);
  EXPECT_EQ(scaled(5, 1, 2), 2);  // small ones are cut
  // 0xFFFFFFFF.8 rounds into the high word.
  EXPECT_EQ(scaled(0x1FFFFFFFF, 1, 2), 0x100000000);
  // The product needs more than 64 bits, and half of it is still too large, so the result stops at
  // the largest value. Division by zero ends there as well.
  EXPECT_EQ(scaled(largestWide, 3, 2), largestWide);
  EXPECT_EQ(scaled(1, 1, 0), largestWide);

  Wide64 wide = toWide(-200000);
  std::int32_t remainder = 0;
  ScaleWideWithRemainder(&wide, 1, 3, &remainder);
  // Asking for the remainder cuts the quotient, -66666.67 to -66666, and the remainder is that of
  // the magnitudes: 200000 - 3 * 66666 = 2, positive although the dividend is negative.
  EXPECT_EQ(toInteger(wide), -66666);
  EXPECT_EQ(remainder, 2);
  ScaleWideWithRemainder(&wide, 1, 0, &remainder);
  // Division by zero fills both words with 0x7FFFFFFF here, which is not largestWide.
  EXPECT_EQ(wide, (Wide64{0x7FFFFFFF, 0x7FFFFFFF}));

  for (const std::int64_t value : {std::int64_t{0x12345678ABCD}, std::int64_t{-0x7FFF80008001}}) {
    for (const FixedPoint factor : {fixedOne, 0, 0x18000, -0x2345}) {
      const Wide64 source = toWide(value);
      Wide64 product;
      MultiplyWideByFixed(&source, factor, &product);
      // Lets a result be rounded either way at a half, but not be off by a whole unit.
      EXPECT_NEAR(double(toInteger(product)), double(value) * factor / 65536, 0.6);
    }
  }
}

TEST(WideMath, RootsLogarithmsAndPowers) {
  for (const std::uint64_t root : {0ull, 1ull, 3ull, 65536ull, 0xFFFFFFFFull}) {
    // (root + 1/2)^2 is square + root + 1/4, so square + root is the last number that rounds down
    // to root and the next one rounds up. For the largest root the squares pass 2^63, which shows
    // that the operand is read as unsigned, and the answer can't go higher.
    const std::uint64_t square = root * root;
    const Wide64 exact = toWide(static_cast<std::int64_t>(square));
    const Wide64 below = toWide(static_cast<std::int64_t>(square + root));
    const Wide64 above = toWide(static_cast<std::int64_t>(square + root + 1));
    EXPECT_EQ(WideSquareRoot(&exact), root);
    EXPECT_EQ(WideSquareRoot(&below), root);
    EXPECT_EQ(WideSquareRoot(&above), std::min<std::uint64_t>(root + 1, 0xFFFFFFFF));
  }
  EXPECT_EQ(FixedLog2(fixedOne), 0);
  EXPECT_EQ(FixedLog2(4 * fixedOne), 2 * fixedOne);
  EXPECT_EQ(FixedLog2(0), smallestFixed);
  EXPECT_EQ(FixedExp2(fixedOne), 2 * fixedOne);
  // 2^15.5 is above 32768 and saturates; 2^-17 is half of the last bit and is cut to 0.
  EXPECT_EQ(FixedExp2(15 * fixedOne + 0x8000), largestFixed);
  EXPECT_EQ(FixedExp2(-17 * fixedOne), 0);
  // Sixteenths are exact, but for the last bit.
  for (int i = 0; i < 16; ++i) {
    const double x = 1 + i / 16.0;
    EXPECT_EQ(FixedLog2(static_cast<FixedPoint>(x * fixedOne)), std::floor(std::log2(x) * 65536));
    EXPECT_EQ(FixedExp2(i * fixedOne / 16), std::floor(std::exp2(i / 16.0) * 65536));
  }
  EXPECT_NEAR(FixedPower(3 * fixedOne, 2 * fixedOne), 9 * fixedOne, 400);
  Fraction cosine;
  EXPECT_EQ(SineCosineOfDegrees(-90 * fixedOne, &cosine), -fractionOne);
  EXPECT_EQ(cosine, 0);
}

TEST(WideMath, ExtendedFloatsAreBigEndian) {
  // 44100 is 0xAC44, 16 bits long, so its exponent is 15 and is stored as 16383 + 15 = 0x400E. The
  // leading 1 of the mantissa is stored too, unlike in a double.
  const Extended80 rate{{0x40, 0x0E, 0xAC, 0x44}};
  const double infinity = std::numeric_limits<double>::infinity();
  double value = 44100;
  Extended80 stored;
  DoubleToExtended80(&value, &stored);
  EXPECT_EQ(stored, rate);
  for (double each : {44100.0, -0.0, 1.0 / 3, -1e300, -infinity}) {
    DoubleToExtended80Out(&stored, &each);
    Extended80ToDoubleOut(&value, &stored);
    EXPECT_EQ(value, each);
    // -0.0 == 0.0 holds, so only the sign bit shows that a negative zero survived.
    EXPECT_EQ(std::signbit(value), std::signbit(each));
  }
  // The sign with the largest finite exponent, far outside the range of a double.
  const Extended80 huge{{0xFF, 0xFE, 0x80}};
  Extended80ToDouble(&huge, &value);
  EXPECT_EQ(value, -infinity);
  EXPECT_EQ(SwapBytes64(0x01020304, 0x05060708), 0x0403020108070605u);
}
