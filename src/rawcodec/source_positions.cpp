#include "rawcodec/source_positions.h"

#include <limits>

#include "drawing/geometry/rectangles.h"
#include "frame/math/fixed_math.h"
#include "frame/math/matrix.h"

namespace lumenfold::raw {
namespace {

FixedRectangle mappedBounds(const TransformMatrix& matrix, const Rectangle& source) {
  FixedRectangle bounds = toFixedRectangle(source);
  MapFixedRect(&matrix, &bounds, nullptr);
  return bounds;
}

/// Saturated when the matrix is singular, which the answer of InvertMatrix doesn't tell.
TransformMatrix inverseOf(const TransformMatrix& matrix) {
  TransformMatrix inverse = identityMatrix;
  InvertMatrix(&matrix, &inverse);
  return inverse;
}

constexpr FixedPoint within32Bits(std::int64_t value) {
  using Limits = std::numeric_limits<FixedPoint>;
  return static_cast<FixedPoint>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

/// One coordinate of the source point, which changes evenly over the destination.
struct Plane {
  std::int64_t origin, perColumn, perRow;

  Plane(FixedPoint across, FixedPoint down, FixedPoint constant, const FixedRectangle& from)
      : origin(std::int64_t{multiplyFixed(across, from.left)} + multiplyFixed(down, from.top) +
               constant),
        perColumn(across),
        perRow(down) {}

  /// A coordinate that runs backwards starts at the far edge of its pixel, not at the near one.
  void startWithinPixel() {
    if (const std::int64_t step = std::min(perColumn, perRow); step <= -fixedOne) origin += step;
  }

  std::int64_t at(std::int64_t column, std::int64_t row) const {
    return origin + column * perColumn + row * perRow;
  }
};

/// Of the points `first`, `first` + 1.0 ... up to `last`, those between two edges.
struct Walk {
  std::int64_t skipped, count;

  Walk(std::int64_t first, std::int64_t last, int edge, int farEdge) {
    const auto pointsBelow = [&](std::int64_t limit) {
      return std::max<std::int64_t>((limit - first + fixedOne - 1) >> 16, 0);
    };
    skipped = pointsBelow(toFixed(static_cast<std::int16_t>(edge)));
    count = pointsBelow(std::min(std::int64_t{farEdge} * fixedOne, last + 1)) - skipped;
  }
};

/// Finds the source pixel along one axis, from the rectangle's edge.
struct SourceAxis {
  static constexpr int outside = -1;
  int edge, size;
  int slack;  // pixels beyond either edge that still count as the outermost one

  int pixelAt(std::int64_t position) const {
    position -= std::int64_t{edge} * fixedOne;
    if (position < -slack * fixedOne || position > std::int64_t{size + slack} * fixedOne)
      return outside;
    return std::clamp(static_cast<int>(position >> 16), 0, size - 1);
  }
};

/// Mirrors and quarter turns fill their rectangle, whatever the rounding at its edges.
int edgeSlack(const TransformMatrix& matrix, int matrixClass) {
  const bool turnsByQuarter =
      matrixClass < perspectiveKind && matrix.m[0][0] == 0 && matrix.m[1][1] == 0;
  return matrixClass < linearKind || turnsByQuarter ? 2 : 0;
}

class OffsetFinder {
 public:
  OffsetFinder(const OffsetPlan& plan, const TransformMatrix& matrix, int matrixClass)
      : plan_(plan),
        inverse_(inverseOf(matrix)),
        bounds_(mappedBounds(matrix, plan.source)),
        slack_(edgeSlack(matrix, matrixClass)) {
    x_.startWithinPixel();
    y_.startWithinPixel();
  }

  void fill(std::uint32_t* entries) const {
    const auto& m = inverse_.m;
    const auto beyond = [](FixedPoint edge, FixedPoint a, FixedPoint b) {
      return std::int64_t{edge} + magnitude(a) + magnitude(b) + fixedOne;
    };
    const Rectangle& to = plan_.destination;
    const Walk columns(bounds_.left, beyond(bounds_.right, m[0][0], m[0][1]), to.left, to.right);
    const Walk rows(bounds_.top, beyond(bounds_.bottom, m[1][0], m[1][1]), to.top, to.bottom);
    for (int row = plan_.area.top; row < plan_.area.bottom; ++row) {
      for (int column = plan_.area.left; column < plan_.area.right; ++column) {
        const bool walked = row < rows.count && column < columns.count;
        *entries++ =
            walked ? offsetAt(columns.skipped + column, rows.skipped + row) : noSourcePixel;
      }
    }
  }

 private:
  static constexpr FixedPoint asFixed(Fraction value) {
    return static_cast<FixedPoint>((std::int64_t{value} + 0x2000) >> 14);
  }

  std::uint32_t offsetAt(std::int64_t column, std::int64_t row) const {
    std::int64_t x = x_.at(column, row), y = y_.at(column, row);
    if (const FixedPoint w = within32Bits(w_.at(column, row)); w != fixedOne) {
      if (w == 0) return noSourcePixel;
      x = divideFixed(within32Bits(x), w);
      y = divideFixed(within32Bits(y), w);
    }
    const int across = columns_.pixelAt(x), down = rows_.pixelAt(y);
    const Area& readable = plan_.readable;  // which never begins before 0
    if (across < readable.left || across >= readable.right || down < readable.top ||
        down >= readable.bottom)
      return noSourcePixel;
    return static_cast<std::uint32_t>(std::int64_t{down - readable.top} * plan_.rowBytes +
                                      (across - readable.left) * plan_.pixelSize);
  }

  const OffsetPlan& plan_;
  const TransformMatrix inverse_;
  const FixedRectangle bounds_;
  const int slack_;
  Plane x_{inverse_.m[0][0], inverse_.m[1][0], inverse_.m[2][0], bounds_};
  Plane y_{inverse_.m[0][1], inverse_.m[1][1], inverse_.m[2][1], bounds_};
  const Plane w_{asFixed(inverse_.m[0][2]), asFixed(inverse_.m[1][2]), asFixed(inverse_.m[2][2]),
                 bounds_};
  const SourceAxis columns_{plan_.source.left, widthOf(plan_.source), slack_};
  const SourceAxis rows_{plan_.source.top, heightOf(plan_.source), slack_};
};

void mergeMask(const BitmapRecord& mask, const Area& area, std::uint32_t* entries) {
  const Area masked = area & seenFrom(mask.bounds, mask.bounds);
  for (int y = masked.top; y < masked.bottom; ++y) {
    const std::uint8_t* bits = mask.base + std::ptrdiff_t{y} * mask.bytesPerRow();
    std::uint32_t* row = entries + std::ptrdiff_t{y - area.top} * area.width();
    for (int x = masked.left; x < masked.right; ++x)
      if (!isMaskBitSet(bits, x)) row[x - area.left] = noSourcePixel;
  }
}

}  // namespace

PixelStepRecord stepRecordOf(const TransformMatrix& matrix, const Rectangle& source) {
  const FixedRectangle to = mappedBounds(matrix, source);
  FixedPointXY points[] = {{to.left, to.top},
                           {wrappingAdd(to.left, fixedOne), to.top},
                           {to.left, wrappingAdd(to.top, fixedOne)}};
  const TransformMatrix inverse = inverseOf(matrix);
  mapFixedPoints(&inverse, points, 3);
  const auto& [corner, beside, below] = points;
  return {{std::max(wrappingSubtract(corner.x, toFixed(source.left)), 0),
           wrappingSubtract(beside.x, corner.x)},
          {std::max(wrappingSubtract(corner.y, toFixed(source.top)), 0),
           wrappingSubtract(below.y, corner.y)}};
}

std::shared_ptr<const OffsetTable> makeOffsetTable(const OffsetPlan& plan,
                                                   const TransformMatrix& matrix, int matrixClass,
                                                   const BitmapRecord* mask) {
  const auto table = std::make_shared<OffsetTable>();
  const std::size_t count =
      plan.area.empty() ? 0 : static_cast<std::size_t>(plan.area.width()) * plan.area.height();
  table->plan = plan;
  table->entries.reset(new (std::nothrow) std::uint32_t[count]);
  if (!table->entries) return nullptr;
  OffsetFinder(plan, matrix, matrixClass).fill(table->entries.get());
  if (mask) mergeMask(*mask, plan.area, table->entries.get());
  table->hasMask = mask != nullptr;
  return table;
}

}  // namespace lumenfold::raw
