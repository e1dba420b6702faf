// Which parts of a buffer have changed: at most 32 × 32 square tiles, a bit for each.
#pragma once

#include <lumenfold/compositing.h>

#include <array>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

// Changes are rounded outwards to whole tiles. A set bit says that something in the tile changed,
// not what, so isMarkedIn can also answer true for an untouched area that shares a tile with a
// marked one.
class TileGrid {
 public:
  static constexpr int mostTiles = 32;
  /// The leftmost tile of a row is its highest bit.
  using Rows = std::array<std::uint32_t, mostTiles>;

  // Doubles the tile size until 32 tiles span the longer side: 640 × 480 needs tiles of 32, and
  // description() then counts 15 rows.
  explicit TileGrid(const Rectangle& bounds) : bounds_(bounds) {
    while (tileSize_ * mostTiles < std::max(widthOf(bounds), heightOf(bounds))) tileSize_ *= 2;
  }

  const Rectangle& bounds() const { return bounds_; }
  const Rows& rows() const { return rows_; }
  TileMaskDescription description() const {
    return {tileSize_, (heightOf(bounds_) + tileSize_ - 1) / tileSize_};
  }

  void clear() { rows_ = {}; }
  void mark(const Rectangle& area) {
    const Block block = blockOf(area);
    for (int row = block.firstRow; row < block.endRow; ++row) rows_[row] |= block.columns;
  }
  bool isMarkedIn(const Rectangle& area) const {
    const Block block = blockOf(area);
    for (int row = block.firstRow; row < block.endRow; ++row)
      if (rows_[row] & block.columns) return true;
    return false;
  }

 private:
  struct Block {
    int firstRow, endRow;
    std::uint32_t columns;
  };

  Block blockOf(const Rectangle& area) const {
    const Rectangle inside = intersection(area, bounds_);
    // A block without rows makes the loops of mark and isMarkedIn do nothing.
    if (isEmpty(inside)) return {};
    const int first = (inside.left - bounds_.left) / tileSize_;
    // The right edge is exclusive: with tiles of 16, an area from 0 to 32 ends in column 1, not 2.
    const int last = (inside.right - 1 - bounds_.left) / tileSize_;
    // Columns 2 to 4 give 0x3FFFFFFF & 0xF8000000, which is 0x38000000.
    return {(inside.top - bounds_.top) / tileSize_,
            (inside.bottom - 1 - bounds_.top) / tileSize_ + 1,
            ~0u >> first & ~0u << (mostTiles - 1 - last)};
  }

  Rectangle bounds_;
  int tileSize_ = 16;
  Rows rows_{};
};

}  // namespace lumenfold
