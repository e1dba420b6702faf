// A band is drawn in upright strips no wider than a run, so that what belongs to a column (its
// source position, its dither) is worked out once for all rows and needs no allocation.
#include "rawcodec/loops/walks.h"

namespace lumenfold::raw {
namespace {

using RunWords = std::array<std::uint32_t, longestRun>;

// Strips follow each other without a gap and are at most longestRun wide, so buffers of that many
// entries are enough for one strip.
template <typename Draw>
void forEachStrip(const Area& area, Draw draw) {
  if (area.empty()) return;
  for (int left = area.left; left < area.right; left += longestRun)
    draw(Area{area.top, left, area.bottom, std::min(left + longestRun, area.right)});
}

/// Calls draw(first, count) for each stretch of the places below `end` that are wanted.
template <typename Wanted, typename Draw>
void forEachSpan(int end, Wanted wanted, Draw draw) {
  // When the inner loop stops, `i` stands on an unwanted place or on `end`, so the outer increment
  // skips nothing that is wanted. With places 1, 2 and 4 wanted out of 5, the calls are draw(1, 2)
  // and draw(4, 1).
  for (int i = 0; i < end; ++i) {
    const int first = i;
    while (i < end && wanted(i)) ++i;
    if (i > first) draw(first, i - first);
  }
}

template <int Size>
void pickSized(const std::uint8_t* __restrict base, const std::uint32_t* __restrict offsets,
               std::uint8_t* __restrict to, int count) {
#pragma GCC unroll 4
  // Offsets count bytes, not pixels. Copying with memcpy lets a pixel begin at any address,
  // whatever its size.
  for (int i = 0; i < count; ++i) std::memcpy(to + Size * i, base + offsets[i], Size);
}

/// Gathers pixels into a run.
auto pickerOf(int pixelSize) {
  constexpr std::array pickers{pickSized<1>, pickSized<2>, pickSized<3>, pickSized<4>};
  // Sizes 1 to 4 take entries 0 to 3. The index isn't checked, so the conversion's source size has
  // to lie in that range.
  return pickers[static_cast<std::size_t>(pixelSize - 1)];
}

/// Draws runs of source pixels into the rows of a strip, with the loop's dither and mask.
class StripPainter {
 public:
  /// `phaseOf` gives a column's place in the dither tile.
  template <typename PhaseOf>
  StripPainter(const PixelTransferLoop& loop, const BlitParameterBlock& block, const Area& strip,
               bool byOffsetTable, PhaseOf phaseOf)
      : loop_(loop), block_(block), strip_(strip) {
    // The dither words then stay unset, though paintSpan still passes a pointer to them; a
    // conversion without dither must not read them.
    if (loop.dither == Dither::none) return;
    const DitherTile tile = ditherTile(loop.dither, block.width, block.height, byOffsetTable);
    // Fills three columns more than the strip has. A row that begins at place 3 of the tile and
    // draws 10 pixels reads columns 3 to 12, which is just what a strip of 10 fills.
    for (int i = 0; i < strip.width() + ditherLead; ++i) {
      const auto phase = phaseOf(strip.left + i) & 3;
      for (int row = 0; row < 4; ++row) dither_[row][i] = tile[row][phase];
    }
  }

  // `run` holds the pixels for the whole width of the strip, beginning at its left edge. The mask
  // only chooses which stretches of it are converted, so pixels and dither keep their columns.
  void paintRow(int y, const std::uint8_t* run) const {
    const Area row{y, strip_.left, y + 1, strip_.right};
    forEachShownSpan(loop_, block_, row, [&](int column, int count) {
      const int first = column - strip_.left;
      paintSpan(y, first, count, run + first * loop_.conversion.sourceSize, first);
    });
  }

  /// Columns count from the strip's first.
  void paintSpan(int y, int first, int count, const std::uint8_t* pixels, int ditherColumn) const {
    // The mask isn't looked at here; callers pass only stretches that may be drawn. The tile
    // repeats every four destination rows, hence `y & 3`.
    loop_.conversion(pixels, destinationAt(loop_, block_, strip_.left + first, y), count,
                     block_.colors, &dither_[y & 3][ditherColumn]);
  }

 private:
  static constexpr int ditherLead = 3;  // a row may begin at any place of the tile

  const PixelTransferLoop& loop_;
  const BlitParameterBlock& block_;
  Area strip_;
  std::array<std::uint32_t, longestRun + ditherLead> dither_[4];
};

constexpr auto byColumn = [](int column) { return column; };

// Positions that fall outside the readable pixels repeat the nearest edge pixel. The range must
// hold at least one pixel, since clamp needs its lower bound not to exceed its upper one.
int positionWithin(const Stepping& stepping, int index, int first, int end) {
  return static_cast<int>(std::clamp<std::int64_t>(stepping.at(index), first, end - 1));
}

/// How often the source pixel has changed up to this column.
int movesUpTo(const Stepping& stepping, int column) {
  // When the image grows, the distance counts the changes: with a step of one half, column 5 is 2
  // source pixels on. When it shrinks, pixels are skipped and the source changes once a column:
  // with a step of 2 the distance is 10, but the result is 5.
  const auto distance = std::abs(stepping.at(column) - stepping.at(0));
  return static_cast<int>(std::min<std::int64_t>(distance, column));
}

void drawStripBySteps(const PixelTransferLoop& loop, const BlitParameterBlock& block,
                      const Area& strip) {
  const PixelStepRecord& steps = block.stepRecord;
  const Area& readable = block.readable;
  const StripPainter painter(loop, block, strip, false, [&](int column) {
    // Neighbouring columns that repeat one source pixel thus share a dither column too.
    return loop.dither == Dither::matrixBySourcePixel ? movesUpTo(steps.columns, column) : column;
  });
  RunWords offsets;
  for (int i = 0; i < strip.width(); ++i) {
    const int x = positionWithin(steps.columns, strip.left + i, readable.left, readable.right);
    offsets[i] = static_cast<std::uint32_t>((x - readable.left) * loop.conversion.sourceSize);
  }
  const auto pick = pickerOf(loop.conversion.sourceSize);
  alignas(16) RunBuffer picked;
  // No clamped row can equal this value, so the first row is always gathered.
  int pickedRow = readable.top - 1;
  for (int y = strip.top; y < strip.bottom; ++y) {
    const int row = positionWithin(steps.rows, y, readable.top, readable.bottom);
    // An enlarged image repeats source rows, and the gathered run is used again for them. With a
    // row step of one half from 0, destination rows 0 to 3 need source rows 0, 0, 1, 1 and gather
    // twice.
    if (row != pickedRow)
      pick(sourceAt(loop, block, readable.left, row), offsets.data(), picked.data(), strip.width());
    pickedRow = row;
    painter.paintRow(y, picked.data());
  }
}

void drawStripByTable(const PixelTransferLoop& loop, const BlitParameterBlock& block,
                      const Area& strip) {
  const bool countsDrawn = loop.dither == Dither::matrixBySourcePixel;
  const StripPainter painter(loop, block, strip, true, [&](int column) {
    // When drawn pixels are counted, the columns start at phase 0 in each strip, and the place in
    // the tile is chosen for each row by `drawn` below.
    return countsDrawn ? column - strip.left : column;
  });
  const Area& table = block.offsetArea;
  const std::uint8_t* source = sourceAt(loop, block, block.readable.left, block.readable.top);
  const auto pick = pickerOf(loop.conversion.sourceSize);
  const auto isDrawn = [](std::uint32_t offset) { return offset != noSourcePixel; };
  alignas(16) RunBuffer picked;
  for (int y = strip.top; y < strip.bottom; ++y) {
    const std::uint32_t* row = block.srcOffsetTable + std::ptrdiff_t{y - table.top} * table.width();
    const std::uint32_t* offsets = row + (strip.left - table.left);
    // Counts the drawn pixels of this row to the left of the strip, from the table's edge, so that
    // the pattern runs on across strips and doesn't shift with clipping. The tile repeats after
    // four: 10 drawn pixels make the strip begin at place 2.
    int drawn = countsDrawn ? static_cast<int>(std::count_if(row, offsets, isDrawn) % 4) : 0;
    // paintSpan doesn't test mask bits, so in this walk a pixel is left out only by its
    // noSourcePixel entry.
    forEachSpan(
        strip.width(), [&](int i) { return isDrawn(offsets[i]); },
        [&](int first, int count) {
          pick(source, offsets + first, picked.data(), count);
          painter.paintSpan(y, first, count, picked.data(), countsDrawn ? drawn : first);
          drawn += count;
        });
  }
}

}  // namespace

void walkOneToOne(const PixelTransferLoop& loop, const BlitParameterBlock& block) {
  // Source and destination share their coordinates here, so one intersection bounds both, and rows
  // are converted straight from the image without being gathered.
  forEachStrip(drawnArea(loop, block) & block.readable, [&](const Area& strip) {
    const StripPainter painter(loop, block, strip, false, byColumn);
    for (int y = strip.top; y < strip.bottom; ++y)
      painter.paintRow(y, sourceAt(loop, block, strip.left, y));
  });
}

void walkBySteps(const PixelTransferLoop& loop, const BlitParameterBlock& block) {
  // Clamping a position needs at least one readable pixel.
  if (block.readable.empty()) return;
  forEachStrip(drawnArea(loop, block),
               [&](const Area& strip) { drawStripBySteps(loop, block, strip); });
}

void walkGeneral(const PixelTransferLoop& loop, const BlitParameterBlock& block) {
  if (!block.srcOffsetTable) return walkBySteps(loop, block);
  // Pixels outside the table's area have no entry, so the strips must not leave it.
  forEachStrip(drawnArea(loop, block) & block.offsetArea,
               [&](const Area& strip) { drawStripByTable(loop, block, strip); });
}

}  // namespace lumenfold::raw
