/*
 * Works out which source pixel makes a destination pixel by mapping back through the inverse
 * matrix. An upright or mirrored image needs only a start and a step for each axis; otherwise a
 * table holds a byte offset for each destination pixel. The table is filled in a fixed order:
 * first no source anywhere, then the offsets, then the mask, which takes entries away again.
 */
#include "rawcodec/source_positions.h"

#include "frame/math/matrix.h"
#include "imagecompression/transfers/source_pixels.h"

namespace lumenfold::raw {
namespace {

// Writes only the pixels that have a source, so the entries must hold noSourcePixel beforehand.
void fillEntries(const OffsetPlan& plan, const SourcePixels& pixels, std::uint32_t* entries) {
  const auto offsetOf = [&](const SourcePixels::Place& pixel) {
    // With rows of 100 bytes, 4-byte pixels and a readable area from row 2, column 3, the pixel at
    // row 5, column 7 gets 3 * 100 + 4 * 4 = 316.
    return static_cast<std::uint32_t>(std::int64_t{pixel.row - plan.readable.top} * plan.rowBytes +
                                      (pixel.column - plan.readable.left) * plan.pixelSize);
  };
  const Area& area = plan.area;
  for (int row = area.top; row < area.bottom; ++row, entries += area.width()) {
    const auto [left, right] = pixels.columnsIn(row);
    for (int column = std::max(left, area.left); column < std::min(right, area.right); ++column)
      if (const auto pixel = pixels.at(column, row)) entries[column - area.left] = offsetOf(*pixel);
  }
}

void mergeMask(const BitmapRecord& mask, const Area& area, std::uint32_t* entries) {
  // The mask's area counted from its own top left. Pixels beyond it keep their entries.
  const Area masked = area & seenFrom(mask.bounds, mask.bounds);
  for (int y = masked.top; y < masked.bottom; ++y) {
    const std::uint8_t* bits = mask.base + std::ptrdiff_t{y} * mask.bytesPerRow();
    std::uint32_t* row = entries + std::ptrdiff_t{y - area.top} * area.width();
    for (int x = masked.left; x < masked.right; ++x)
      if (!isMaskBitSet(bits, x)) row[x - area.left] = noSourcePixel;
  }
}

}  // namespace

PixelStepRecord stepRecordOf(TransformMatrix matrix, const Rectangle& source) {
  FixedRectangle to = mappedBounds(matrix, source);
  TransformMatrix inverse = inverseOf(matrix);
  if (!reachesBack(inverse, {to.left, to.top}) ||
      !reachesBack(inverse, {wrappingAdd(to.left, fixedOne), wrappingAdd(to.top, fixedOne)})) {
    // The same image at 0, 0 has the same steps.
    offsetMatrix(&matrix, wrappingSubtract(0, to.left), wrappingSubtract(0, to.top));
    // Both depend on the matrix, which has just been moved.
    to = mappedBounds(matrix, source);
    inverse = inverseOf(matrix);
  }
  // The corner and its neighbours one pixel to the right and one below, mapped back, differ by the
  // steps.
  FixedPointXY points[] = {{to.left, to.top},
                           {wrappingAdd(to.left, fixedOne), to.top},
                           {to.left, wrappingAdd(to.top, fixedOne)}};
  mapFixedPoints(&inverse, points, 3);
  const auto& [corner, beside, below] = points;
  // Rounding may put the start just before the source, hence the 0. An image 10 wide and mirrored
  // starts at 10 with step -1, and Stepping::at(0) then gives 9, the last column.
  return {{std::max(wrappingSubtract(corner.x, toFixed(source.left)), 0),
           wrappingSubtract(beside.x, corner.x)},
          {std::max(wrappingSubtract(corner.y, toFixed(source.top)), 0),
           wrappingSubtract(below.y, corner.y)}};
}

std::shared_ptr<const OffsetTable> makeOffsetTable(const OffsetPlan& plan,
                                                   const TransformMatrix& matrix, int matrixClass,
                                                   const BitmapRecord* mask) {
  const auto table = std::make_shared<OffsetTable>();
  // An empty area could have negative sides, whose product would be wrong. A count of 0 still
  // allocates, so an empty table isn't taken for a lack of memory.
  const std::size_t count =
      plan.area.empty() ? 0 : static_cast<std::size_t>(plan.area.width()) * plan.area.height();
  table->plan = plan;
  table->entries.reset(new (std::nothrow) std::uint32_t[count]);
  if (!table->entries) return nullptr;
  std::fill_n(table->entries.get(), count, noSourcePixel);
  fillEntries(plan, {matrix, matrixClass, plan.source, plan.readable, plan.destination},
              table->entries.get());
  if (mask) mergeMask(*mask, plan.area, table->entries.get());
  table->hasMask = mask != nullptr;
  return table;
}

}  // namespace lumenfold::raw
