// Ordered dithers. All repeat after four rows and four columns, so each is a tile of words:
//
// - into 16 bits, a word is added to the pixel before its components are cut to five bits;
// - into 8 bits, the inverse table holds a cell of four indices for each colour, and a word is the
//   shift that picks one of them.
//
// The families of loops differ in the corner of the band at which they anchor the pattern.
#pragma once

#include <array>
#include <cstdint>

namespace lumenfold::raw {

enum class Dither {
  none,

  // Into 16 bits; the matrix column goes on with:
  matrixByColumn,       // every destination column
  matrixBySourcePixel,  // every new source pixel, or every pixel that an offset table draws

  // Into 8 bits:
  nearestOfCell,  // no dither: the lowest byte, which was chosen before there was an error
  // the cell as two rows of two, anchored at a corner of the band
  cellFromTopLeft,
  cellFromTopRight,
  cellFromBottomRight,
  cellOfDoubling,
  cellOfMask,
  // the cell's four indices in turn
  cycleFromTop,
  cycleFromBottom,
  cycleOfMask,
};

using DitherTile = std::array<std::array<std::uint32_t, 4>, 4>;

inline constexpr int Dither16Matrix[16] = {5, 1, 4, 0, 3, 7, 2, 6, 4, 0, 5, 1, 2, 6, 3, 7};

/// Value number `place` of the matrix, for red, green and blue alike.
constexpr std::uint32_t matrixWord(unsigned place) {
  return static_cast<std::uint32_t>(Dither16Matrix[place % 16]) * 0x010101;
}

/// For a band of this size. With an offset table, left and right of a cell change places.
DitherTile ditherTile(Dither dither, int width, int height, bool byOffsetTable);

}  // namespace lumenfold::raw
