/*
 * Compares the 32-bit fixed-point routines with independent arithmetic: 128-bit integers for
 * products and quotients, and the floating-point library for roots and angles. A Fixed carries 16
 * fraction bits and a Fraction 30, so the same integer means different numbers to the two
 * families. Random operands come from constant seeds, which makes a failure repeatable. Inputs at
 * the ends of the range, where the routines saturate, have tests with expected values written out.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <cmath>
#include <limits>
#include <random>

using namespace lumenfold;

namespace {

__extension__ using Integer128 = __int128;

/// a / b at a number of fraction bits by whole numbers alone: rounded to the nearest at half of the
/// last bit, ties to even, and cut there.
std::int32_t quotient(Integer128 a, Integer128 b, int fractionalBits) {
  const bool negative = (a < 0) != (b < 0);
  if (a < 0) a = -a;
  if (b < 0) b = -b;
  // The extra bit holds the half on which the rounding is done, and the last shift drops it. For 2
  // / 3 at 16 bits, 262144 / 3 gives 87381 and a doubled rest of 2, which is less than 3, so
  // nothing is added; 87381 >> 1 is 43690, although the nearest value to 43690.67 would be 43691.
  a <<= fractionalBits + 1;
  Integer128 halves = a / b;
  const Integer128 rest = a % b * 2;
  if (rest > b || (rest == b && (halves & 1))) ++halves;
  // From bit 32 on, the magnitude would need more than 31 bits. Below that it is at most 2^31 - 1,
  // so the cast and the negation can't overflow.
  if (halves >> 32) return negative ? smallestFixed : largestFixed;
  const auto magnitude = static_cast<std::int32_t>(halves >> 1);
  return negative ? -magnitude : magnitude;
}

/// Numbers of every length and sign.
std::int32_t anyNumber(std::mt19937& random) {
  // The remainder is taken before the shift, which is thus 0 to 30 bits and keeps the sign; at 30
  // bits only -2 to 1 are left. Small numbers therefore turn up as often as large ones.
  return static_cast<std::int32_t>(random()) >> random() % 31;
}

}  // namespace

TEST(FixedMath, ProductsAndQuotientsAgreeWithWholeNumberArithmetic) {
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    const std::int32_t a = anyNumber(random), b = anyNumber(random);
    // quotient() can't divide by zero, and it disagrees about the smallest number: it takes
    // smallestFixed / fixedOne to smallestFixed, where DivideFixed gives -largestFixed. The next
    // test covers both.
    if (a == 0 || b == 0 || a == smallestFixed || b == smallestFixed) continue;
    SCOPED_TRACE(testing::Message() << a << " and " << b);
    const Integer128 one = 1;
    // A product is put as a quotient: a * b / 2^32 at 16 bits is a * b / 2^16. The dividend
    // reaches almost 2^62 before quotient() shifts it by up to 31 bits more, hence the 128 bits.
    ASSERT_EQ(MultiplyFixed(a, b), quotient(Integer128{a} * b, one << 32, 16));
    ASSERT_EQ(MultiplyFractions(a, b), quotient(Integer128{a} * b, one << 60, 30));
    ASSERT_EQ(DivideFixed(a, b), quotient(a, b, 16));
    ASSERT_EQ(DivideFractions(a, b), quotient(a, b, 30));
    const auto p = static_cast<std::int16_t>(a), q = static_cast<std::int16_t>(b);
    // The casts keep the low 16 bits, so p or q can be zero although a and b are not.
    if (p && q) {
      ASSERT_EQ(FixedRatioOfShorts(p, q), quotient(p, q, 16));
    }
  }
}

TEST(FixedMath, TheEndsOfTheRange) {
  EXPECT_EQ(MultiplyFixed(smallestFixed, fixedOne / 2), -16384 * fixedOne);
  EXPECT_EQ(MultiplyFixed(-fixedOne / 2, smallestFixed), 16384 * fixedOne);
  EXPECT_EQ(MultiplyFixed(smallestFixed, -fixedOne), smallestFixed);
  EXPECT_EQ(MultiplyFixed(smallestFixed, 0), 0);
  EXPECT_EQ(MultiplyFixed(largestFixed, 2 * fixedOne), largestFixed);
  EXPECT_EQ(DivideFixed(smallestFixed, fixedOne), -largestFixed);
  // Division by zero saturates by the sign of the dividend, and zero counts as positive.
  EXPECT_EQ(DivideFixed(0, 0), largestFixed);
  EXPECT_EQ(DivideFractions(-1, 0), smallestFixed);
  EXPECT_EQ(FixedRatioOfShorts(-1, 0), smallestFixed);
  EXPECT_EQ(MultiplyFractions(smallestFixed, smallestFixed), largestFixed);
}

TEST(FixedMath, ConversionsRoundHalvesUpwardsAndSaturate) {
  EXPECT_EQ(FixedToShortRounded(largestFixed), 32767);
  // -0x8000 is -0.5, and a half goes up to 0, not away from zero to -1.
  EXPECT_EQ(FixedToShortRounded(-0x8000), 0);
  EXPECT_EQ(FixedToShortRounded(0x8000), 1);
  EXPECT_EQ(FixedToLongRounded(largestFixed), 32768);
  EXPECT_EQ(LongToFixed(32768), largestFixed);
  EXPECT_EQ(LongToFixed(-32767), -32767 * fixedOne);
  EXPECT_EQ(LongToFixed(-32768), smallestFixed);
  // 14 more fraction bits: 0x1FFFF << 14 is 0x7FFFC000, while 0x20000 is 2.0, just past what a
  // Fraction can hold.
  EXPECT_EQ(FixedToFraction(0x1FFFF), 0x7FFFC000);
  EXPECT_EQ(FixedToFraction(0x20000), largestFixed);
  EXPECT_EQ(FixedToFraction(-0x20001), smallestFixed);
  EXPECT_EQ(FractionToFixed(fractionOne + 8192), fixedOne + 1);
  EXPECT_EQ(FractionToFixed(-8192), 0);
}

TEST(FixedMath, Doubles) {
  const double infinity = std::numeric_limits<double>::infinity();
  const struct {
    double value;
    std::int32_t fixed, fraction;
  } cases[] = {{0, 0, 0},
               {1, fixedOne, fractionOne},
               {-0.5, -0x8000, -0x20000000},
               {32768, largestFixed, largestFixed},
               {-32768, smallestFixed, smallestFixed},
               {1e300, largestFixed, largestFixed},
               {5e-324, 0, 0},
               {-infinity, smallestFixed, smallestFixed},
               {std::nan(""), largestFixed, largestFixed}};
  for (const auto& [value, fixed, fraction] : cases) {
    SCOPED_TRACE(value);
    // A value that no case expects, so a result that is returned but not stored is noticed.
    std::int32_t stored = 7;
    EXPECT_EQ(DoubleToFixed(&stored, &value), fixed);
    EXPECT_EQ(stored, fixed);
    EXPECT_EQ(DoubleToFraction(&stored, &value), fraction);
    EXPECT_EQ(stored, fraction);
  }
  double out;
  const std::int32_t number = -3 << 14;
  FixedToDouble(&out, &number);
  EXPECT_EQ(out, -0.75);
  FractionToDouble(&out, &number);
  EXPECT_EQ(out, -3.0 / 65536);
}

TEST(FixedMath, RootsAndAngles) {
  EXPECT_EQ(FractionSquareRoot(0x40000000), 0x40000000);
  EXPECT_EQ(FractionSquareRoot(0x10000000), 0x20000000);
  EXPECT_EQ(FractionSquareRoot(0xFFFFFFFF), largestFixed);
  EXPECT_EQ(FractionSine(102944), fractionOne);
  EXPECT_EQ(FractionSine(-102944), -fractionOne);
  EXPECT_EQ(FractionCosine(0), fractionOne);
  EXPECT_EQ(FixedArcTangent2(0, 0), 0);
  EXPECT_EQ(FixedArcTangent2(-1, 0), fixedPi);
  EXPECT_EQ(FixedArcTangent2(0, -1), -fixedPi / 2);
  std::mt19937 random(2);
  for (int i = 0; i < 5000; ++i) {
    // The argument is unsigned. 0xFFFFFFFF is left out because its exact root, 2^31 - 0.25, lies
    // 0.75 above the largest answer, outside the tolerance; for 0xFFFFFFFE the distance is 0.5.
    const auto x = std::min(static_cast<std::uint32_t>(anyNumber(random)), 0xFFFFFFFEu);
    ASSERT_NEAR(FractionSquareRoot(x), std::sqrt(x * 0x1p-30) * 0x1p30, 0.51) << x;
    // π/2 has been rounded to 102944 / 65536: the circle is that much shorter.
    const auto angle = static_cast<FixedPoint>(random() % 1000000) - 500000;
    const double radians = angle * M_PI / fixedPi;
    ASSERT_NEAR(FractionSine(angle) * 0x1p-30, std::sin(radians), 1e-5) << angle;
    ASSERT_NEAR(FractionCosine(angle) * 0x1p-30, std::cos(radians), 1e-5) << angle;
    const std::int32_t a = anyNumber(random), b = anyNumber(random);
    if (a || b) {
      // FixedArcTangent2 takes x first, the reverse of std::atan2.
      ASSERT_NEAR(FixedArcTangent2(a, b) * 0x1p-16, std::atan2(b, a), 4e-5) << a << ' ' << b;
    }
  }
}
