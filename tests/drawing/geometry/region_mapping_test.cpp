/*
 * Maps regions through matrices and checks the outcome against arithmetic done another way: by
 * solving for the source of each pixel centre, or by edges worked out by hand. A condition becomes
 * a one-bit bitmap and then a region, which a test maps in place and probes with points or its
 * box. Points and rectangles in braces give the vertical coordinate first, while matrix calls take
 * h before v. A test disposes of the region it has made.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <cmath>
#include <functional>
#include <vector>

using namespace lumenfold;

namespace {

/// The region of the pixels of (0, 0, 40, 60) that a condition chooses.
ScanRegion** regionOf(const std::function<bool(int x, int y)>& chooses) {
  // Sixty pixels need 7.5 bytes, so a row takes 8. The leftmost pixel is the highest bit: x = 13
  // sets 0x80 >> 5, or 0x04, in byte 1.
  std::vector<std::uint8_t> bits(40 * 8);
  for (int y = 0; y < 40; ++y)
    for (int x = 0; x < 60; ++x)
      if (chooses(x, y)) bits[y * 8 + x / 8] |= 0x80 >> x % 8;
  const BitmapRecord bitmap{bits.data(), 8, {0, 0, 40, 60}};
  ScanRegion** region = NewEmptyRegion();
  EXPECT_EQ(BitmapToRegion(region, &bitmap), noError);
  return region;
}

bool isRing(double x, double y) {
  // The outer edge runs from 11.7 to 48.3 across and from 1.7 to 38.3 down, so the bitmap cuts
  // nothing off. The comparison needs that, as it asks about points far outside the bitmap too.
  const double distance = std::hypot(x - 30, y - 20);
  return distance > 8.2 && distance < 18.3;
}

}  // namespace

TEST(RegionMapping, APixelBelongsToTheImageWhenItsCentreComesFromTheRegion) {
  TransformMatrix turned, mirrored = identityMatrix, tilted = identityMatrix;
  RotateMatrixAbout(&tilted, 33 * fixedOne, 30 * fixedOne, 20 * fixedOne);
  MakeIdentityMatrix(&turned);
  RotateMatrixAbout(&turned, 90 * fixedOne, 30 * fixedOne, 20 * fixedOne);
  ScaleMatrixAbout(&turned, 2 * fixedOne, 2 * fixedOne, 0, 0);
  mirrored.m[0][0] = -fixedOne;
  mirrored.m[1][2] = fractionOne / 64;
  for (const TransformMatrix& matrix : {turned, mirrored, tilted}) {
    ScanRegion** const region = regionOf([](int x, int y) { return isRing(x + 0.5, y + 0.5); });
    ASSERT_EQ(MapRegionByMatrix(&matrix, region), noError);
    // By floating-point arithmetic: solve for the point that the matrix takes to the centre.
    const auto& m = matrix.m;
    int wrong = 0, inside = 0;
    for (int y = -20; y < 100; ++y) {
      for (int x = -100; x < 140; ++x) {
        const double h = x + 0.5, v = y + 0.5;
        const auto term = [&](int row, int column, double at) {
          // Asking that the mapped x be h gives a linear equation in the source point, and
          // likewise for v. The third column has 30 bits after the point, the others 16, hence the
          // two powers of two.
          return m[row][column] * 0x1p-16 - at * m[row][2] * 0x1p-30;
        };
        const double a = term(0, 0, h), b = term(1, 0, h), c = -term(2, 0, h);
        const double d = term(0, 1, v), e = term(1, 1, v), f = -term(2, 1, v);
        // Cramer's rule for ax + by = c and dx + ey = f. With the mirrored matrix, the centre
        // (-9.5, 15.5) comes from about (12.54, 20.45), and that pixel is in the ring.
        const double determinant = a * e - b * d;
        const double fromX = (c * e - b * f) / determinant, fromY = (a * f - c * d) / determinant;
        const bool expected = isRing(std::floor(fromX) + 0.5, std::floor(fromY) + 0.5);
        wrong +=
            expected != (PointInRegion({static_cast<std::int16_t>(y), static_cast<std::int16_t>(x)},
                                       region) != 0);
        inside += expected;
      }
    }
    // An image that is nearly empty must not pass, and the integer division below must leave room
    // for a few edge cases.
    EXPECT_GT(inside, 300);
    EXPECT_LT(wrong, inside / 100);  // centres that fall on a pixel's edge may go either way
    DisposeRegionHandle(region);
  }
}

TEST(RegionMapping, TheLargestAreaTakesNoMoreThanItsOutline) {
  ScanRegion** const region = NewEmptyRegion();
  const Rectangle box{-30000, -30000, 30000, 30000};  // pixel by pixel this would take minutes
  SetRegionToRect(region, &box);
  TransformMatrix slanted = identityMatrix;
  // Shifts a row right by y / 1024, so by 10.0005 at the centre of row 10240. The right edge is
  // then at 30010.0005, between the centres 30009.5 and 30010.5; the left one, at -29989.9995,
  // leaves out -29990.5.
  slanted.m[1][0] = fixedOne / 1024;
  ASSERT_EQ(MapRegionByMatrix(&slanted, region), noError);
  EXPECT_TRUE(PointInRegion({10240, 30009}, region));
  EXPECT_FALSE(PointInRegion({10240, 30010}, region));
  EXPECT_FALSE(PointInRegion({10240, -29991}, region));
  DisposeRegionHandle(region);
}

TEST(RegionMapping, AReducedImageMayLieFarAway) {
  for (const int place : {20, 900, -900, 30000}) {
    ScanRegion** const region = NewEmptyRegion();
    const Rectangle large{0, 0, 2160, 3840};
    SetRegionToRect(region, &large);
    TransformMatrix upright = identityMatrix;
    RotateMatrixAbout(&upright, 90 * fixedOne, 0, 0);
    ScaleMatrixAbout(&upright, fixedOne / 40, fixedOne / 40, 0, 0);
    // The quarter turn puts the image left of the origin, 2160 / 40 = 54 wide and 3840 / 40 = 96
    // high, so 54 is added to h to bring its left edge to place.
    OffsetMatrix(&upright, (place + 54) * fixedOne, place * fixedOne);
    ASSERT_EQ(MapRegionByMatrix(&upright, region), noError);
    const auto near = static_cast<std::int16_t>(place),
               right = static_cast<std::int16_t>(place + 54),
               bottom = static_cast<std::int16_t>(place + 96);
    EXPECT_EQ((*region)->box, (Rectangle{near, near, bottom, right}));
    EXPECT_TRUE(PointInRegion({near, near}, region));
    DisposeRegionHandle(region);
  }
}

TEST(RegionMapping, AnImageSeenNearlyEdgeOnIsNoWiderThanItIs) {
  for (const int width : {0, 12}) {
    ScanRegion** const region = NewEmptyRegion();
    const Rectangle film{-540, -960, 540, 960};
    SetRegionToRect(region, &film);
    TransformMatrix slanted = identityMatrix;
    // Squeezes 1920 pixels to about 12, or to none. With width 0 the matrix has no inverse, so no
    // source point can be solved for.
    ScaleMatrixAbout(&slanted, width * fixedOne / 1920, fixedOne, 0, 0);
    RotateMatrixAbout(&slanted, 45 * fixedOne, 0, 0);
    ASSERT_EQ(MapRegionByMatrix(&slanted, region), noError);
    for (const std::int16_t place : {-300, 0, 300}) {  // on its middle line, and 14 pixels beside
      // The turn by 45 degrees lays the middle line on h = -v. Twenty pixels along a row are about
      // 14 across the strip, well beyond its half width of 6.
      const auto h = static_cast<std::int16_t>(-place);
      if (width) {
        EXPECT_TRUE(PointInRegion({place, h}, region)) << place;
      }
      for (const int beside : {-20, 20})
        EXPECT_FALSE(PointInRegion({place, static_cast<std::int16_t>(h + beside)}, region))
            << width << ", " << place;
    }
    DisposeRegionHandle(region);
  }
}

TEST(RegionMapping, RectanglesStayRectanglesAndNothingIsMappedBehindTheViewer) {
  ScanRegion** const region = NewEmptyRegion();
  const Rectangle box{10, 20, 30, 40};
  SetRegionToRect(region, &box);
  TransformMatrix matrix = identityMatrix;
  matrix.m[0][0] = -2 * fixedOne;
  EXPECT_EQ(MapRegionByMatrix(&matrix, region), noError);
  EXPECT_EQ((*region)->size, rectangularRegionSize);
  EXPECT_EQ((*region)->box, (Rectangle{10, -80, 30, -40}));
  // The divisor becomes x + 1, which is negative over the region's present span of -80 to -40. A
  // mapping that fails has to leave the region as it was.
  matrix.m[0][2] = fractionOne;
  EXPECT_EQ(MapRegionByMatrix(&matrix, region), behindViewerError);
  EXPECT_EQ((*region)->box, (Rectangle{10, -80, 30, -40}));
  DisposeRegionHandle(region);
}
