/*
 * Puts a prepared pattern into the destination, over the whole clip rectangle or span by span. For
 * rectangles a chooser picks a shortcut where plain copying allows one, and otherwise a
 * PatternPainter goes through the clipped rows. For spans, SpanFill cuts each one to its visible
 * pieces, leaves each piece in the context's dstRect and runs the loop routine; the built-in one
 * hands the piece back to SpanFill's own painter through the context. The pattern's words must be
 * ready before a painter is made, because its constructor already chooses by their layout.
 */
#include "blit/shapes/pattern_fills.h"

#include <algorithm>

#include "blit/shapes/shapes.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/screen/window_pixels.h"

namespace lumenfold {
namespace {

// The result replaces the source words, and the destination is only read: pattern 1100 over pixels
// 1010 leaves 0110.
void invertWhereSet(const OperatorConstants&, std::uint32_t* source,
                    const std::uint32_t* destination, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) source[i] ^= destination[i];
}

/// A pattern of bits comes as the bits to invert; so do indices.
bool invertsBits(const EngineContext& context) {
  return context.mode == patternXor &&
         (context.dstMap.isIndexed() || context.pattern.type == patternType::bits);
}

TransferOperator chooseFillOperator(const EngineContext& context) {
  const FillPattern& pattern = context.pattern;
  const PixelMapDescriptor& destination = context.dstMap;
  if (invertsBits(context)) return {invertWhereSet};
  const bool oneBit = pattern.type == patternType::bits || destination.depthShift == 0;
  return chooseTransferOperator(context, {destination.depthShift, oneBit, pattern.solid});
}

/// Whether the clip rectangle is all of its rows: one run of words.
bool coversWholeRows(const EngineContext& context) {
  const Rectangle& clip = context.clipRect;
  const WordGrid grid = context.dstMap.grid();
  // The right edge must end a word, too: at 8 bits a pixel, 12 columns make 96 bits and pass, 10
  // make 80 and don't.
  const int bits = grid.bitOf(clip.right);
  return clip.left == grid.left && bits % 32 == 0 && context.dstPixels.isWholeRow(bits);
}

void fillWholeRows(EngineContext& context) {
  const Rectangle& clip = context.clipRect;
  // The word index of the right edge is also the row's length, but only because coversWholeRows
  // has found the clip to start at the grid's left and to end on a word.
  const int wordsPerRow = context.dstMap.grid().wordOf(clip.right);
  context.dstPixels.fill(clip.top - context.dstMap.bounds.top, 0,
                         static_cast<std::size_t>(wordsPerRow) * heightOf(clip),
                         context.pattern.words[0]);
}

void fillThroughWindowSystem(EngineContext& context) {
  fillWindowRectangle(context.dstMap, context.clipRect, context.pattern.words[0]);
}

/// Draws the pattern once and copies its rows on from there.
void repeatPattern(EngineContext& context) {
  const Rectangle whole = context.clipRect;
  const int period = context.pattern.rowCount(), top = context.dstMap.bounds.top;
  // Lowers the bottom for the first period only, then puts it back. With 8 pattern rows and a clip
  // from 10 to 30, rows 10 to 17 are painted, 18 copies 10 and 26 copies 18. A clip no higher than
  // the period is painted whole and nothing is copied.
  context.bottomRow = std::min<int>(whole.top + period, whole.bottom);
  fillWithPattern(context);
  context.bottomRow = whole.bottom;
  const WordGrid grid = context.dstMap.grid();
  const int left = grid.bitOf(whole.left), right = grid.bitOf(whole.right);
  const std::size_t size = context.dstPixels.byteCount(right - left);
  for (int row = whole.top + period; row < whole.bottom; ++row) {
    std::memcpy(context.dstPixels.bytes(row - top, left, right),
                context.dstPixels.bytes(row - period - top, left, right), size);
  }
}

EngineLoop patternLoopFor(const EngineContext& context) {
  constexpr int bytePixels = 3, wordPixels = 5;
  // The shortcuts below overwrite pixels without combining them or looking at a mask, so other
  // modes and masked fills must leave here.
  if (context.mode != patternCopy || context.isMasked()) return fillWithPattern;
  const int depthShift = context.dstMap.depthShift;
  if (context.pattern.words.size() == 1) {
    if (context.dstMap.needsWindowSystem()) return fillThroughWindowSystem;
    if (coversWholeRows(context)) return fillWholeRows;
    if (depthShift == wordPixels) return fillWithPattern;  // faster than copying rows
  }
  // Copying moves whole bytes, which pixels of less than 8 bits need not fill at the ends of a
  // row.
  const bool copiesRows =
      depthShift >= bytePixels && liesInMemory(context.dstPixels, context.dstMap, context.clipRect);
  return copiesRows ? repeatPattern : fillWithPattern;
}

/// Fills the destination rectangle, a piece of one row.
void fillSpan(EngineContext& context) {
  const ColumnSpan span{context.dstRect.left, context.dstRect.right};
  context.spanPainter->paint(context.dstRect.top, {&span, 1});
}

/// Rows repeat above the first one, too.
const std::uint32_t* rowOf(const FillPattern& pattern, int row) {
  const int count = pattern.rowCount();
  // The remainder of a negative number is negative, hence the second step: with 8 rows, -3 gives
  // -3, then 5.
  const int place = ((row + pattern.origin.v) % count + count) % count;
  return &pattern.words[static_cast<std::size_t>(place * pattern.wordsPerRow)];
}

}  // namespace

void PatternRows::words(int row, ColumnSpan span, std::uint32_t* out) {
  const std::uint32_t* const from = rowOf(pattern_, row);
  const int first = grid_.wordOf(span.left), period = pattern_.wordsPerRow;
  const auto count = static_cast<std::size_t>(grid_.wordsEnd(span.right) - first);
  std::size_t done = std::min(count, static_cast<std::size_t>(period));
  // Counts from the grid's word, not from the span's start, so that neighbouring spans join: with
  // a period of 3 and first at 4, the words taken are 1, 2, 0.
  for (std::size_t i = 0; i < done; ++i) out[i] = from[(first + static_cast<int>(i)) % period];
  // Doubles what is there, which keeps the phase because done stays a multiple of the period until
  // the last copy: 3, then 6, then the remaining 4 of 10.
  for (; done < count; done *= 2) std::copy_n(out, std::min(done, count - done), out + done);
}

PatternPainter::PatternPainter(const EngineContext& context) : context_(context) {
  const TransferOperator chosen = chooseFillOperator(context);
  if (context.pattern.wordsPerRow == 1) {
    // Without a combining step the word can be stored as it is. Inversion does have one, but gets
    // its own quick routine; other operators go on to the row painter.
    if (!chosen.combine) drawWord_ = fillSpans;
    if (invertsBits(context)) drawWord_ = invertSpans;
    if (drawWord_) return;
  }
  // The painter is given a reference to the source, so the source has to exist first.
  source_.emplace(context, chosen);
  painter_.emplace(context, *source_, chosen);
}

void PatternPainter::paint(int row, std::span<const ColumnSpan> spans) {
  if (drawWord_) return drawWord_(context_, row, spans, *rowOf(context_.pattern, row));
  painter_->paint(row, spans);
}

SpanFill::SpanFill(EngineContext& context, Loop loop)
    : context_(context), painter_(context), clip_(context) {
  // The context now points into this object, so its span loop must not run once the SpanFill is
  // gone.
  context.spanPainter = &painter_;
  if (loop == Loop::chosen) {
    callEngineFamilyChooser(context, spanFillFamily);
  } else {
    context.loopRoutine = fillSpan;
  }
}

void SpanFill::fill(int row, std::int64_t left, std::int64_t right) {
  const Rectangle& clip = context_.clipRect;
  const auto columnOf = [&clip](std::int64_t place) {
    // Clamped while still 64 bits wide, as ends may lie far outside the range of int. Places round
    // down: 2.75 to 5.5 fills columns 2, 3 and 4.
    return static_cast<int>(std::clamp<std::int64_t>(place >> 16, clip.left, clip.right));
  };
  const int from = columnOf(left), end = columnOf(right);
  if (from >= end || !context_.loopRoutine) return;
  for (const ColumnSpan& visible : clip_.spansOf(row)) {
    const int pieceFrom = std::max(from, visible.left), pieceEnd = std::min(end, visible.right);
    if (pieceFrom >= pieceEnd) continue;
    context_.dstRect = {static_cast<std::int16_t>(row), static_cast<std::int16_t>(pieceFrom),
                        static_cast<std::int16_t>(row + 1), static_cast<std::int16_t>(pieceEnd)};
    context_.loopRoutine(context_);
  }
}

void fillWithPattern(EngineContext& context) {
  PatternPainter painter(context);
  forEachClippedRow(context,
                    [&](int row, std::span<const ColumnSpan> spans) { painter.paint(row, spans); });
}

void fillClipRectangle(EngineContext& context) {
  runEngineFamily(context, context.isMasked() ? maskedPatternFillFamily : patternFillFamily);
}

bool choosePatternLoop(EngineContext& context) {
  context.loopRoutine = patternLoopFor(context);
  return true;
}

bool chooseSpanLoop(EngineContext& context) {
  context.loopRoutine = fillSpan;
  return true;
}

}  // namespace lumenfold
