/*
 * Holds the matrix routines to a floating-point model, image(), which maps a point straight from
 * the matrix entries. Classification, products and inverses run over a table with one matrix of
 * each kind, so products are tried in all pairings. Other tests build matrices step by step from
 * the identity, or map whole points and rectangles and compare the integers. The results are
 * compared as mapped points, because a matrix scaled as a whole still maps points alike.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <array>
#include <cmath>

using namespace lumenfold;

namespace {

/// Where a point goes by floating-point arithmetic.
std::array<double, 2> image(const TransformMatrix& matrix, double x, double y) {
  // A point is a row vector multiplied from the left, so the last row holds the translation. The
  // third column has 30 fraction bits and the others 16. With the second matrix of the table, (10,
  // 20) goes to (10 + 5, 20 - 7) = (15, 13).
  const auto& m = matrix.m;
  const double w = (m[0][2] * x + m[1][2] * y + m[2][2]) * 0x1p-30;
  return {(m[0][0] * x + m[1][0] * y + m[2][0]) * 0x1p-16 / w,
          (m[0][1] * x + m[1][1] * y + m[2][1]) * 0x1p-16 / w};
}

/// One matrix of each kind, by its number.
const TransformMatrix ofKind[] = {
    identityMatrix,
    {{{fixedOne, 0, 0}, {0, fixedOne, 0}, {5 * fixedOne, -7 * fixedOne, fractionOne}}},
    {{{2 * fixedOne, 0, 0}, {0, fixedOne / 4, 0}, {0, 0, fractionOne}}},
    {{{3 * fixedOne, 0, 0}, {0, -fixedOne, 0}, {fixedOne, 9 * fixedOne, fractionOne}}},
    {{{fixedOne, fixedOne / 2, 0}, {-fixedOne / 2, fixedOne, 0}, {0, 0, fractionOne}}},
    {{{fixedOne / 4, fixedOne / 8, 0}, {0, fixedOne / 3, 0}, {70 * fixedOne, 3, fractionOne}}},
    {{{fixedOne, 9, fractionOne / 256},
      {-99, 2 * fixedOne, fractionOne / 512},
      {4 * fixedOne, 8 * fixedOne, fractionOne}}},
};

}  // namespace

TEST(Matrix, KindsProductsAndInverses) {
  // A null matrix counts as the identity.
  EXPECT_EQ(ClassifyMatrix(nullptr), identityKind);
  for (int first = 0; first < 7; ++first) {
    const TransformMatrix& b = ofKind[first];
    ASSERT_EQ(ClassifyMatrix(&b), first);
    TransformMatrix inverse;
    // For the perspective matrix the answer is false, yet the inverse is still written, and the
    // checks below demand the same accuracy of it.
    EXPECT_EQ(InvertMatrix(&b, &inverse), first != perspectiveKind);
    const auto [x, y] = image(b, 10, 20);
    const auto [backX, backY] = image(inverse, x, y);
    EXPECT_NEAR(backX, 10, 0.01) << first;
    EXPECT_NEAR(backY, 20, 0.01) << first;
    for (int second = 0; second < 7; ++second) {
      SCOPED_TRACE(testing::Message() << first << " then " << second);
      TransformMatrix both = b;
      // The product replaces the second argument and applies that argument's old mapping first, so
      // it must take (10, 20) where ofKind[second] takes (x, y).
      MultiplyMatrices(&ofKind[second], &both);
      const auto [expectedX, expectedY] = image(ofKind[second], x, y);
      const auto [actualX, actualY] = image(both, 10, 20);
      EXPECT_NEAR(actualX, expectedX, 0.005);
      EXPECT_NEAR(actualY, expectedY, 0.005);
    }
  }
}

TEST(Matrix, InversesOfStrongEnlargementsAndReductions) {
  // At fixedOne / 300 the scale is only 218 units of the last place, and about 189 and 109 after
  // the rotation. Rounding such entries costs up to half a percent, which is why the tolerance is
  // ten times that of the table's inverses.
  for (const FixedPoint scale : {150 * fixedOne, 400 * fixedOne, fixedOne / 80, fixedOne / 300}) {
    TransformMatrix matrix = identityMatrix, inverse;
    ScaleMatrixAbout(&matrix, scale, scale, 0, 0);
    RotateMatrixAbout(&matrix, 30 * fixedOne, 0, 0);
    OffsetMatrix(&matrix, 90 * fixedOne, -70 * fixedOne);
    EXPECT_TRUE(InvertMatrix(&matrix, &inverse));
    const auto [x, y] = image(matrix, 10, 20);
    const auto [backX, backY] = image(inverse, x, y);
    EXPECT_NEAR(backX, 10, 0.1) << scale;
    EXPECT_NEAR(backY, 20, 0.1) << scale;
  }
}

TEST(Matrix, AProductTooLargeFor32BitsIsScaledAsAWhole) {
  const TransformMatrix far{
      {{fixedOne, 0, 0}, {0, fixedOne, 0}, {30000 * fixedOne, 0, fractionOne}}};
  TransformMatrix twice = far;
  MultiplyMatrices(&far, &twice);
  // The translations add up to 60000, beyond the 32767 of a Fixed, so all entries are halved. That
  // leaves 1/2 in the corner, which makes the kind perspective, but the mapping is kept: (0.5 * 1
  // + 30000) / 0.5 = 60001.
  EXPECT_EQ(ClassifyMatrix(&twice), perspectiveKind);
  EXPECT_EQ(twice.m[2][2], fractionOne / 2);
  EXPECT_EQ(image(twice, 1, 2), (std::array<double, 2>{60001, 2}));
}

TEST(Matrix, StepsWorkAboutAPoint) {
  constexpr FixedPoint ten = 10 * fixedOne;
  // The rotation turns the offset (2, 3) from the centre (10, 10) into (-3, 2), giving (7, 12).
  // The rectangles list top, left, bottom and right: a 10 by 10 square onto one 30 wide and 20
  // high at (200, 100) gives 12 * 3 + 200 = 236 and 13 * 2 + 100 = 126.
  const struct {
    void (*step)(TransformMatrix*);
    double x, y;  // of the image of (12, 13)
  } cases[] = {
      {[](TransformMatrix* m) { RotateMatrixAbout(m, 90 * fixedOne, ten, ten); }, 7, 12},
      {[](TransformMatrix* m) { ScaleMatrixAbout(m, 2 * fixedOne, fixedOne / 2, ten, ten); }, 14,
       11.5},
      {[](TransformMatrix* m) { SkewMatrixAbout(m, fixedOne, 0, ten, ten); }, 15, 13},
      {[](TransformMatrix* m) { OffsetMatrix(m, ten, -fixedOne); }, 22, 12},
      {[](TransformMatrix* m) {
         FixedPointXY origin{ten, ten};
         SetMatrixOrigin(m, &origin);
       },
       22, 23},
      {[](TransformMatrix* m) {
         const Rectangle from{0, 0, 10, 10}, to{100, 200, 120, 230};
         SetMatrixRectToRect(m, &from, &to);
       },
       236, 126},
      {[](TransformMatrix* m) {
         const Rectangle moved{5, 5, 10, 10};
         MoveMatrixRectTo(m, &moved, ten, 0);
       },
       17, 8}};
  for (const auto& [step, x, y] : cases) {
    TransformMatrix matrix;
    MakeIdentityMatrix(&matrix);
    step(&matrix);
    const auto [actualX, actualY] = image(matrix, 12, 13);
    EXPECT_NEAR(actualX, x, 0.001) << &step - &cases[0].step;
    EXPECT_NEAR(actualY, y, 0.001);
    step(nullptr);  // changes nothing
  }
}

TEST(Matrix, TheOriginMovesInPerspectiveToo) {
  TransformMatrix matrix = ofKind[perspectiveKind];
  // With 1/2 in the corner the stored translation is divided by 1/2 at (0, 0), so it has to be 5
  // for the origin to land on 10.
  matrix.m[2][2] = fractionOne / 2;
  FixedPointXY origin{10 * fixedOne, 20 * fixedOne};
  SetMatrixOrigin(&matrix, &origin);
  const auto [x, y] = image(matrix, 0, 0);
  EXPECT_NEAR(x, 10, 0.001);
  EXPECT_NEAR(y, 20, 0.001);
}

TEST(Matrix, MapsPointsAndRectangles) {
  for (const TransformMatrix& matrix : ofKind) {
    FixedPointXY point{10 * fixedOne, 20 * fixedOne};
    EXPECT_EQ(MapFixedPoints(&matrix, &point, 1), noError);
    const auto [x, y] = image(matrix, 10, 20);
    EXPECT_NEAR(point.x * 0x1p-16, x, 0.001);
    EXPECT_NEAR(point.y * 0x1p-16, y, 0.001);
  }
  // x + 1 = 0 lies at the eye: the second point can't be mapped, the third is.
  TransformMatrix near = identityMatrix;
  near.m[0][2] = fractionOne;
  // The vertical coordinate comes first. {4, 1} is x = 1, y = 4 with a divisor of 2, and maps to
  // (0.5, 2), where the half rounds up to 1. An error on one point leaves that point as it was and
  // doesn't stop the rest.
  PointVH points[] = {{4, 1}, {4, -1}, {9, 2}};
  EXPECT_EQ(MapShortPoints(&near, points, 3), behindViewerError);
  EXPECT_EQ(points[0], (PointVH{2, 1}));
  EXPECT_EQ(points[1], (PointVH{4, -1}));
  EXPECT_EQ(points[2], (PointVH{3, 1}));

  Rectangle rectangle{0, 0, 10, 20};
  FixedPointXY corners[4];
  EXPECT_TRUE(MapShortRect(&ofKind[scaleTranslateKind], &rectangle, corners));
  // The matrix turns y over: top 0 goes to 9 and bottom 10 to -1. The rectangle is put back in
  // order, while the corners keep their places, so corners[2] is still the image of the old bottom
  // right.
  EXPECT_EQ(rectangle, (Rectangle{-1, 1, 9, 61}));
  EXPECT_EQ(corners[2], (FixedPointXY{61 * fixedOne, -fixedOne}));
  // A slanted image is no upright rectangle, hence false; the corners may be omitted.
  EXPECT_FALSE(MapShortRect(&ofKind[linearKind], &rectangle, nullptr));
}
