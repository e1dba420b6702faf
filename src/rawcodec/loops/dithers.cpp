/*
 * Computes the four by four tile of words for a kind of dither. ditherTile gives ditherWord each
 * cell's distance from all four edges of the band, and the kind decides which of them count. The
 * word is then a matrix value to add or a shift that picks one of four indices.
 */
#include "rawcodec/loops/dithers.h"

namespace lumenfold::raw {
namespace {

// A cell's bytes, highest first: upper left, upper right, lower left, lower right.
constexpr std::uint32_t cellShift(bool upper, bool right) {
  return (upper ? 16 : 0) + (right ? 0 : 8);
}

constexpr std::uint32_t cycleShift(int rowPhase, int columnsAfter) {
  constexpr int lastOfRow[4] = {0, 3, 1, 2};
  // The last column takes the row's own byte and each step to the left adds one, modulo four. In
  // row phase 1, the shifts towards the right end are 16, 8, 0, 24. Masking with 3 also holds for
  // the negative distances of bands narrower than the tile.
  return 8 * static_cast<std::uint32_t>((columnsAfter + lastOfRow[rowPhase & 3]) & 3);
}

constexpr bool isOdd(int n) { return n & 1; }

std::uint32_t ditherWord(Dither dither, int column, int row, int columnsAfter, int rowsAfter,
                         bool byOffsetTable) {
  // Without an offset table the last column, with 0 columns after it, counts as right; with one it
  // counts as left.
  const bool rightFromEnd = isOdd(columnsAfter) == byOffsetTable;
  switch (dither) {
    case Dither::none:
    case Dither::nearestOfCell:
      break;
    case Dither::matrixByColumn:
    case Dither::matrixBySourcePixel:
      return matrixWord(static_cast<unsigned>(4 * row + column));
    case Dither::cellFromTopLeft:
      return cellShift(isOdd(row), isOdd(column));
    case Dither::cellFromTopRight:
      return cellShift(isOdd(row), rightFromEnd);
    case Dither::cellFromBottomRight:
      return cellShift(isOdd(rowsAfter), rightFromEnd);
    case Dither::cellOfDoubling:
      return cellShift(!isOdd(row), isOdd(column));
    case Dither::cellOfMask:
      return cellShift(isOdd(row), isOdd(columnsAfter));
    case Dither::cycleFromTop:
      return cycleShift(row + 1, columnsAfter);
    case Dither::cycleFromBottom:
      return cycleShift(rowsAfter, columnsAfter);
    case Dither::cycleOfMask:
      return cycleShift(row, columnsAfter);
  }
  return 0;
}

}  // namespace

DitherTile ditherTile(Dither dither, int width, int height, bool byOffsetTable) {
  DitherTile tile;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      tile[row][column] =
          ditherWord(dither, column, row, width - 1 - column, height - 1 - row, byOffsetTable);
    }
  }
  return tile;
}

}  // namespace lumenfold::raw
