/*
 * Finds for the pixels of a destination rectangle where the inverse of a matrix puts them in the
 * source, and which of them the source covers. The constructor does all the preparation: planes
 * describe the source position as linear functions of column and row, walks say which columns and
 * rows lie in the destination, and axes hold the source's edges. columnsIn only reads these, so
 * rows can be asked for in any order. It estimates the ends of a row and then tests pixels to make
 * them exact.
 */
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

/// For a source that begins at 0, 0.
TransformMatrix fromOrigin(const TransformMatrix& matrix, const Rectangle& source) {
  // The shift comes first and the given matrix after it, so 0, 0 lands where the source's corner
  // did.
  TransformMatrix moved = identityMatrix;
  OffsetMatrix(&moved, toFixed(source.left), toFixed(source.top));
  MultiplyMatrices(&matrix, &moved);
  return moved;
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

SourcePixels::SourcePixels(TransformMatrix matrix, int matrixClass, Rectangle source,
                           const Area& readable, Rectangle destination)
    : readable_(readable & Area{0, 0, heightOf(source), widthOf(source)}) {
  const int slack = edgeSlack(matrix, matrixClass);
  // The bands of an image differ in where it begins. Their inverses would be rounded differently,
  // and leave out pixels between two bands.
  if (readable_.height() < heightOf(source)) {
    matrix = fromOrigin(matrix, source);
    source = movedToOrigin(source);
  }
  FixedRectangle bounds = mappedBounds(matrix, source);
  TransformMatrix inverse = inverseOf(matrix);
  // If the inverse doesn't lead the corner back, the calculation is repeated with the destination
  // moved to 0, 0, where the numbers are smaller. Matrix and destination move together, so the
  // picture stays the same.
  if (!reachesBack(inverse, {bounds.left, bounds.top})) {
    OffsetMatrix(&matrix, wrappingSubtract(0, toFixed(destination.left)),
                 wrappingSubtract(0, toFixed(destination.top)));
    destination = movedToOrigin(destination);
    bounds = mappedBounds(matrix, source);
    inverse = inverseOf(matrix);
  }
  const auto& [across, down, origin] = inverse.m;
  x_ = {across[0], down[0], origin[0], bounds};
  y_ = {across[1], down[1], origin[1], bounds};
  w_ = {FractionToFixed(across[2]), FractionToFixed(down[2]), FractionToFixed(origin[2]), bounds};
  x_.startWithinPixel();
  y_.startWithinPixel();
  columns_ = {bounds.left, beyond(bounds.right, across[0], across[1]), destination.left,
              destination.right};
  rows_ = {bounds.top, beyond(bounds.bottom, down[0], down[1]), destination.top,
           destination.bottom};
  across_ = {source.left, widthOf(source), slack};
  down_ = {source.top, heightOf(source), slack};
}

SourcePixels::Columns SourcePixels::columnsIn(int row) const {
  std::int64_t left = 0, right = row < rows_.count ? columns_.count : 0;
  // Cuts the range to where one source coordinate lies between its edges. A plane that doesn't
  // change along the row can't be solved for a column and is left to the tests below.
  const auto cut = [&](const Plane& plane, const SourceAxis& axis) {  // to a pixel or two
    if (plane.perColumn == 0) return;
    const std::int64_t start = plane.at(columns_.skipped, rows_.skipped + row);
    const auto columnOf = [&](int pixel) {
      return (std::int64_t{pixel} * fixedOne - start) / plane.perColumn;
    };
    // The two ends change places when the coordinate falls from left to right, as in a mirrored
    // image. The margins added next make up for the division, which drops fractions.
    const auto [first, last] = std::minmax(
        {columnOf(axis.edge - axis.slack), columnOf(axis.edge + axis.size + axis.slack)});
    left = std::max(left, first - 1);
    right = std::min(right, last + 2);
  };
  // Only without perspective is the position linear along the row. Otherwise the full range is
  // kept and trimmed pixel by pixel.
  if (w_.perColumn == 0 && w_.perRow == 0 && w_.origin == fixedOne) {
    cut(x_, across_);
    cut(y_, down_);
  }
  while (left < right && !at(static_cast<int>(left), row)) ++left;
  while (left < right && !at(static_cast<int>(right - 1), row)) --right;
  if (left >= right) return {};
  return {static_cast<int>(left), static_cast<int>(right)};
}

SourcePixels::Plane::Plane(FixedPoint across, FixedPoint down, FixedPoint constant,
                           const FixedRectangle& from)
    : origin(std::int64_t{multiplyFixed(across, from.left)} + multiplyFixed(down, from.top) +
             constant),
      perColumn(across),
      perRow(down) {}

void SourcePixels::Plane::startWithinPixel() {
  // Going backwards from an edge at 100 in steps of -1, the first pixel would be 100, just
  // outside; one step ahead it is 99.
  if (const std::int64_t step = std::min(perColumn, perRow); step <= -fixedOne) origin += step;
}

SourcePixels::Walk::Walk(std::int64_t first, std::int64_t last, int edge, int farEdge) {
  // Counts the points one pixel apart from `first` that lie below a limit. From 2.25, three lie
  // below 5 and one below 3, so a destination from 3 to 5 skips one and has two.
  const auto pointsBelow = [&](std::int64_t limit) {
    return std::max<std::int64_t>((limit - first + fixedOne - 1) >> 16, 0);
  };
  skipped = pointsBelow(toFixed(static_cast<std::int16_t>(edge)));
  count = pointsBelow(std::min(std::int64_t{farEdge} * fixedOne, last + 1)) - skipped;
}

}  // namespace lumenfold
