// 3 × 3 matrices that place, scale, rotate, skew and distort images, movies and tracks.
#pragma once

#include <lumenfold/wide_math.h>

namespace lumenfold {

/// m[row][column]; columns 0 and 1 are 16.16 numbers, column 2 holds 2.30 fractions. A point is a
/// row vector: (x, y) goes to ((m00·x + m10·y + m20) / W, (m01·x + m11·y + m21) / W) with
/// W = m02·x + m12·y + m22.
struct TransformMatrix {
  std::int32_t m[3][3];
  friend bool operator==(const TransformMatrix&, const TransformMatrix&) = default;
};
inline constexpr TransformMatrix identityMatrix{
    {{fixedOne, 0, 0}, {0, fixedOne, 0}, {0, 0, fractionOne}}};

struct FixedPointXY {
  FixedPoint x, y;
  friend bool operator==(const FixedPointXY&, const FixedPointXY&) = default;
};
struct FixedRectangle {
  FixedPoint left, top, right, bottom;
  friend bool operator==(const FixedRectangle&, const FixedRectangle&) = default;
};

/// What ClassifyMatrix answers.
enum MatrixKind : std::int16_t {
  identityKind = 0,
  translateKind = 1,
  scaleKind = 2,
  scaleTranslateKind = 3,
  linearKind = 4,  // rotation or skew
  linearTranslateKind = 5,
  perspectiveKind = 6,
};

/// Wherever a null matrix is taken it stands for the identity and stays as it is.
inline constexpr Operation<0x04, 20, MatrixKind(const TransformMatrix*)> ClassifyMatrix;
inline constexpr Operation<0x04, 21, void(TransformMatrix*)> MakeIdentityMatrix;
inline constexpr Operation<0x04, 32, void(const TransformMatrix* source, TransformMatrix* to)>
    CopyMatrix;
inline constexpr Operation<0x04, 33, bool(const TransformMatrix*, const TransformMatrix*)>
    MatricesEqual;

// The matrix, followed by one more step
inline constexpr Operation<
    0x04, 22, void(TransformMatrix*, FixedPoint degrees, FixedPoint aboutX, FixedPoint aboutY)>
    RotateMatrixAbout;
inline constexpr Operation<0x04, 23,
                           void(TransformMatrix*, FixedPoint scaleX, FixedPoint scaleY,
                                FixedPoint aboutX, FixedPoint aboutY)>
    ScaleMatrixAbout;
inline constexpr Operation<0x04, 24,
                           void(TransformMatrix*, FixedPoint skewX, FixedPoint skewY,
                                FixedPoint aboutX, FixedPoint aboutY)>
    SkewMatrixAbout;
inline constexpr Operation<0x04, 25, void(TransformMatrix*, FixedPoint dx, FixedPoint dy)>
    OffsetMatrix;
/// Maps the origin to the point; with a perspective matrix the point is rewritten.
inline constexpr Operation<0x04, 26, void(TransformMatrix*, FixedPointXY*)> SetMatrixOrigin;
inline constexpr Operation<0x04, 29,
                           void(TransformMatrix*, const Rectangle* source, const Rectangle* to)>
    MatrixRectToRect;
/// Not one more step: the matrix becomes this alone.
inline constexpr Operation<0x04, 30,
                           void(TransformMatrix*, const Rectangle* source, const Rectangle* to)>
    SetMatrixRectToRect;
/// Moves the matrix so that the rectangle's image begins at (x, y).
inline constexpr Operation<0x04, 31,
                           void(TransformMatrix*, const Rectangle*, FixedPoint x, FixedPoint y)>
    MoveMatrixRectTo;

/// b becomes b followed by a.
inline constexpr Operation<0x04, 27, void(const TransformMatrix* a, TransformMatrix* b)>
    MultiplyMatrices;
/// False for a perspective matrix, whose inverse is stored all the same.
inline constexpr Operation<0x04, 28, bool(const TransformMatrix* source, TransformMatrix* inverse)>
    InvertMatrix;

/// -1 when a point lies behind the viewer; the points before it are mapped.
inline constexpr Operation<0x04, 34,
                           ErrorCode(const TransformMatrix*, FixedPointXY*, std::int32_t count)>
    MapFixedPoints;
inline constexpr Operation<0x04, 35,
                           ErrorCode(const TransformMatrix*, PointVH*, std::int32_t count)>
    MapShortPoints;
/// The rectangle becomes the bounds of its image; true when the image is a rectangle itself.
/// corners, when given, gets the four mapped corners, clockwise from the top left.
inline constexpr Operation<0x04, 36,
                           bool(const TransformMatrix*, FixedRectangle*, FixedPointXY* corners)>
    MapFixedRect;
inline constexpr Operation<0x04, 37,
                           bool(const TransformMatrix*, Rectangle*, FixedPointXY* corners)>
    MapShortRect;
inline constexpr Operation<0x04, 38, ErrorCode(const TransformMatrix*, ScanRegion**)>
    MapRegionByMatrix;

}  // namespace lumenfold
