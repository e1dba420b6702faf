// The matrix, read backwards: which pixel of a mirrored, turned or skewed image shows where.
//
//   const SourcePixels pixels(matrix, matrixClass, source, readable, destination);
//   if (const auto from = pixels.at(column, row)) ...
#pragma once

#include <lumenfold/matrix.h>

#include <algorithm>
#include <optional>

#include "drawing/geometry/rectangles.h"
#include "frame/math/fixed_math.h"
#include "imagecompression/area.h"

namespace lumenfold {

/// The bounds of the source's image, with their fractions.
FixedRectangle mappedBounds(const TransformMatrix& matrix, const Rectangle& source);
/// Saturated when the matrix is singular, which the answer of InvertMatrix doesn't tell.
TransformMatrix inverseOf(const TransformMatrix& matrix);

class SourcePixels {
 public:
  struct Place {
    int column, row;
  };

  /// `readable` are the pixels that there are, from the source's top left.
  SourcePixels(TransformMatrix matrix, int matrixClass, Rectangle source, const Area& readable,
               Rectangle destination);

  /// Both places count from the top left of their rectangle. Nothing where no readable pixel shows.
  std::optional<Place> at(int column, int row) const {
    if (column >= columns_.count || row >= rows_.count) return std::nullopt;
    const std::int64_t h = columns_.skipped + column, v = rows_.skipped + row;
    std::int64_t x = x_.at(h, v), y = y_.at(h, v);
    if (const FixedPoint w = within32Bits(w_.at(h, v)); w != fixedOne) {
      if (w == 0) return std::nullopt;
      x = divideFixed(within32Bits(x), w);
      y = divideFixed(within32Bits(y), w);
    }
    const Place place{across_.pixelAt(x), down_.pixelAt(y)};
    if (!readable_.has(place.column, place.row)) return std::nullopt;
    return place;
  }

  /// The columns in which a row shows a readable pixel. There are no gaps between them.
  struct Columns {
    int left = 0, right = 0;
  };
  Columns columnsIn(int row) const;

 private:
  static constexpr FixedPoint within32Bits(std::int64_t value) {
    return static_cast<FixedPoint>(std::clamp<std::int64_t>(value, smallestFixed, largestFixed));
  }

  /// One coordinate of the source point, which changes evenly over the destination.
  struct Plane {
    std::int64_t origin = 0, perColumn = 0, perRow = 0;

    Plane() = default;
    Plane(FixedPoint across, FixedPoint down, FixedPoint constant, const FixedRectangle& from);
    /// A coordinate that runs backwards starts at the far edge of its pixel, not at the near one.
    void startWithinPixel();
    std::int64_t at(std::int64_t column, std::int64_t row) const {
      return origin + column * perColumn + row * perRow;
    }
  };

  /// Of the points `first`, `first` + 1.0 ... up to `last`, those between two edges.
  struct Walk {
    std::int64_t skipped = 0, count = 0;

    Walk() = default;
    Walk(std::int64_t first, std::int64_t last, int edge, int farEdge);
  };

  /// Finds the source pixel along one axis, from the rectangle's edge.
  struct SourceAxis {
    static constexpr int outside = -1;  // which is never readable
    int edge, size;
    int slack;  // pixels beyond either edge that still count as the outermost one

    int pixelAt(std::int64_t position) const {
      position -= std::int64_t{edge} * fixedOne;
      if (position < -slack * fixedOne || position > std::int64_t{size + slack} * fixedOne)
        return outside;
      return std::clamp(static_cast<int>(position >> 16), 0, size - 1);
    }
  };

  Plane x_, y_, w_;
  Walk columns_, rows_;
  SourceAxis across_, down_;
  Area readable_;  // within the source
};

}  // namespace lumenfold
