/*
 * Checks the drawing helpers that need no picture or screen contents: run-length packing, random
 * numbers, hex text, point mapping and angles. Most expectations are worked values at the edges of
 * rounding, clamping or run length; packing is also checked by a round trip over many sizes and
 * angles around a full turn.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

using namespace lumenfold;

namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes pack(const Bytes& bytes) {
  // The buffer is larger than any packed form needs; the call moves both pointers on, and end then
  // gives the true length.
  Bytes packed(2 * bytes.size() + 2);
  const std::uint8_t* source = bytes.data();
  std::uint8_t* end = packed.data();
  PackRunLengthBytes(&source, &end, static_cast<std::int16_t>(bytes.size()));
  EXPECT_EQ(source, bytes.data() + bytes.size());
  packed.resize(static_cast<std::size_t>(end - packed.data()));
  return packed;
}

Bytes repeat(int count, std::uint8_t byte) { return Bytes(static_cast<std::size_t>(count), byte); }

}  // namespace

TEST(RunLength, StartsRunsWithThreeEqualBytes) {
  EXPECT_EQ(pack(repeat(2, 0x41)), (Bytes{1, 0x41, 0x41}));
  EXPECT_EQ(pack(repeat(3, 0x41)), (Bytes{0xFE, 0x41}));
  // A header n from 0 up precedes n + 1 literal bytes; a negative one repeats the next byte 1 - n
  // times. 0x81 is -127, so it covers 128 bytes and the 129th follows as a literal.
  EXPECT_EQ(pack(repeat(129, 0x41)), (Bytes{0x81, 0x41, 0, 0x41}));
  Bytes two = repeat(130, 0x41);
  two.insert(two.end(), 3, 0x42);
  EXPECT_EQ(pack(two), (Bytes{0x81, 0x41, 1, 0x41, 0x41, 0xFE, 0x42}));
}

TEST(RunLength, GivesBackWhatWasPacked) {
  std::mt19937 random(7);
  for (std::size_t size = 0; size < 700; ++size) {
    Bytes bytes(size);
    for (std::uint8_t& each : bytes) each = random() % 5 ? 9 : static_cast<std::uint8_t>(random());
    const Bytes packed = pack(bytes);
    Bytes unpacked(size);
    const std::uint8_t* source = packed.data();
    std::uint8_t* end = unpacked.data();
    UnpackRunLengthBytes(&source, &end, static_cast<std::int16_t>(size));
    ASSERT_EQ(unpacked, bytes);
    ASSERT_EQ(source, packed.data() + packed.size());
  }
}

TEST(RandomWord, FollowsTheMinimalStandardGenerator) {
  DrawingGlobals mine;
  InitializeDrawingGlobals(&mine.currentPort);
  EXPECT_EQ(RandomWord(), 16807);
  // One draw is already done, so the loop brings the count to 10000, at which the generator's
  // known check value is due.
  for (int i = 1; i < 10000; ++i) ASSERT_NE(RandomWord(), INT16_MIN);
  EXPECT_EQ(mine.randomSeed, 1043618065);
  LibraryTerminate();  // the record goes away: the library binds its own again
  LibraryInitialize(0);
}

TEST(HexText, MakesAByteOfEachPair) {
  std::uint8_t bytes[4] = {7, 7, 7, 7};
  // The fifth digit has no partner and is dropped, leaving bytes[2] untouched.
  EXPECT_EQ(HexTextToBytes(bytes, CountedString("0aFf3")), bytes + 2);
  EXPECT_EQ(bytes[0], 0x0A);
  EXPECT_EQ(bytes[1], 0xFF);
  EXPECT_EQ(bytes[2], 7);
  EXPECT_EQ(HexTextToBytes(bytes, CountedString("5")), bytes);
}

TEST(Points, MapAndScaleBetweenRectangles) {
  const Rectangle hundred{0, 0, 100, 100}, fifty{10, 20, 60, 70}, line{0, 0, 0, 100};
  PointVH point{33, -33};
  MapPoint(&point, &hundred, &fifty);
  // Rounding goes away from zero before the offset is added: 16.5 becomes 17, plus 10 is 27; -16.5
  // becomes -17, plus 20 is 3.
  EXPECT_EQ(point, (PointVH{27, 3}));
  PointVH far{32000, 0};
  MapPoint(&far, &fifty, &hundred);
  EXPECT_EQ(far, (PointVH{32767, -40}));
  Rectangle rect{10, 10, 20, 20};
  MapRectBetweenRects(&rect, &line, &fifty);
  // line has no height to divide by, so rows are only moved by 10, while columns are halved and
  // moved by 20.
  EXPECT_EQ(rect, (Rectangle{20, 25, 30, 30}));
  PointVH size{1, 0};
  ScalePoint(&size, &hundred, &fifty);
  EXPECT_EQ(size, (PointVH{1, 0}));
  size = {0, 200};
  ScalePoint(&size, &fifty, &hundred);
  EXPECT_EQ(size, (PointVH{0, 400}));
}

TEST(Angles, RunClockwiseFromTheTop) {
  EXPECT_EQ(AngleToSlope(45), -fixedOne);
  EXPECT_EQ(AngleToSlope(135), fixedOne);
  EXPECT_EQ(AngleToSlope(-45), fixedOne);
  EXPECT_EQ(AngleToSlope(90), largestFixed);
  for (std::int16_t angle = 1; angle < 180; ++angle)
    EXPECT_EQ(SlopeToAngle(AngleToSlope(angle)), angle);

  const Rectangle circle{-10000, -10000, 10000, 10000}, flat{-1000, -10000, 1000, 10000};
  for (int angle = 0; angle < 360; ++angle) {
    const double radians = angle * std::numbers::pi / 180;
    const double h = 9999 * std::sin(radians), v = -9999 * std::cos(radians);
    // Squeezing the height to a tenth along with the rectangle must leave the angle as it was: at
    // 45 degrees, the point (-7070, 7070) becomes (-707, 7070).
    const auto pointAt = [&](double height) {
      return PointVH{static_cast<std::int16_t>(std::lround(v * height)),
                     static_cast<std::int16_t>(std::lround(h))};
    };
    std::int16_t out;
    EXPECT_NEAR(PointToAngle(&circle, pointAt(1), &out), angle, 1);  // slopes have a tolerance
    EXPECT_NEAR(PointToAngle(&flat, pointAt(0.1), &out), angle, 1);
  }
}
