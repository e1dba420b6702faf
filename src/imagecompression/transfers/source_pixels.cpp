#include "imagecompression/transfers/source_pixels.h"

#include "frame/math/matrix.h"

namespace lumenfold {
namespace {

/// Mirrors and quarter turns fill their rectangle, whatever the rounding at its edges.
int edgeSlack(const TransformMatrix& matrix, int matrixClass) {
  const bool turnsByQuarter =
      matrixClass < perspectiveKind && matrix.m[0][0] == 0 && matrix.m[1][1] == 0;
  return matrixClass < linearKind || turnsByQuarter ? 2 : 0;
}

constexpr std::int64_t beyond(FixedPoint edge, FixedPoint a, FixedPoint b) {
  return std::int64_t{edge} + magnitude(a) + magnitude(b) + fixedOne;
}

}  // namespace

FixedRectangle mappedBounds(const TransformMatrix& matrix, const Rectangle& source) {
  FixedRectangle bounds = toFixedRectangle(source);
  MapFixedRect(&matrix, &bounds, nullptr);
  return bounds;
}

TransformMatrix inverseOf(const TransformMatrix& matrix) {
  TransformMatrix inverse = identityMatrix;
  InvertMatrix(&matrix, &inverse);
  return inverse;
}

SourcePixels::SourcePixels(const TransformMatrix& matrix, int matrixClass, const Rectangle& source,
                           const Rectangle& destination)
    : SourcePixels(inverseOf(matrix), mappedBounds(matrix, source), edgeSlack(matrix, matrixClass),
                   source, destination) {}

SourcePixels::SourcePixels(const TransformMatrix& inverse, const FixedRectangle& bounds, int slack,
                           const Rectangle& source, const Rectangle& destination)
    : x_(inverse.m[0][0], inverse.m[1][0], inverse.m[2][0], bounds),
      y_(inverse.m[0][1], inverse.m[1][1], inverse.m[2][1], bounds),
      w_(FractionToFixed(inverse.m[0][2]), FractionToFixed(inverse.m[1][2]),
         FractionToFixed(inverse.m[2][2]), bounds),
      columns_(bounds.left, beyond(bounds.right, inverse.m[0][0], inverse.m[0][1]),
               destination.left, destination.right),
      rows_(bounds.top, beyond(bounds.bottom, inverse.m[1][0], inverse.m[1][1]), destination.top,
            destination.bottom),
      across_{source.left, widthOf(source), slack},
      down_{source.top, heightOf(source), slack} {
  x_.startWithinPixel();
  y_.startWithinPixel();
}

SourcePixels::Plane::Plane(FixedPoint across, FixedPoint down, FixedPoint constant,
                           const FixedRectangle& from)
    : origin(std::int64_t{multiplyFixed(across, from.left)} + multiplyFixed(down, from.top) +
             constant),
      perColumn(across),
      perRow(down) {}

void SourcePixels::Plane::startWithinPixel() {
  if (const std::int64_t step = std::min(perColumn, perRow); step <= -fixedOne) origin += step;
}

SourcePixels::Walk::Walk(std::int64_t first, std::int64_t last, int edge, int farEdge) {
  const auto pointsBelow = [&](std::int64_t limit) {
    return std::max<std::int64_t>((limit - first + fixedOne - 1) >> 16, 0);
  };
  skipped = pointsBelow(toFixed(static_cast<std::int16_t>(edge)));
  count = pointsBelow(std::min(std::int64_t{farEdge} * fixedOne, last + 1)) - skipped;
}

}  // namespace lumenfold
