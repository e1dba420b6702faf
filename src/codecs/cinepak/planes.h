// A strip as the compressor sees it: luminance, and chroma of half the resolution; and all three
// halved again, for blocks that get one vector.
#pragma once

#include <cstddef>

#include "codecs/cinepak/clustering.h"

namespace lumenfold::cinepak {

/// Pixels of alpha, red, green and blue. The last column and row go on for ever.
struct ArgbPixels {
  const std::uint8_t* base = nullptr;
  std::ptrdiff_t rowBytes = 0;
  int width = 0, height = 0;
};

struct Plane {
  int width = 0, height = 0;
  FrameVector<std::uint8_t> values;

  Plane() = default;
  Plane(int columns, int rows)
      : width(columns), height(rows), values(static_cast<std::size_t>(columns) * rows) {}
  std::uint8_t* at(int x, int y) { return values.data() + std::ptrdiff_t{y} * width + x; }
  const std::uint8_t* at(int x, int y) const {
    return values.data() + std::ptrdiff_t{y} * width + x;
  }
};

struct YuvPlanes {
  Plane y, u, v;

  /// The square of 2 x 2 luminances that has its chroma here.
  Vector vectorAt(int column, int row) const;
  YuvPlanes halved() const;
};

/// Rows from `top` on. Width and height are whole blocks.
YuvPlanes planesOf(const ArgbPixels& source, int top, int width, int height);

// Blocks are named by their column and row.

/// How much the block has changed; its edges count most, since they meet the blocks that stay.
int temporalDifference(const YuvPlanes& now, const YuvPlanes& before, int column, int row,
                       bool withChroma);
/// What the worst of the block's quarters loses as a part of one V1 vector.
int v1Error(const YuvPlanes& planes, const YuvPlanes& halved, int column, int row);
/// How far the block's pixels are from that vector, which also has something of those around.
int blurring(const YuvPlanes& planes, const YuvPlanes& halved, int column, int row);
void copyBlock(const YuvPlanes& from, YuvPlanes& to, int column, int row);

}  // namespace lumenfold::cinepak
