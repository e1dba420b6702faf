/*
 * Draws rows in three steps: a source fills a buffer, an operator combines it with the
 * destination, and only the columns within the spans are stored. RowPainter works either on whole
 * words or on one value per pixel, and its constructor settles which, along with the buffers and
 * the way back from colours to indices. paint drives the steps and joins close spans into ranges
 * first. Plain fills and inversions need no source and write through splitSpan directly, as store
 * does.
 */
#include "blit/rows/row_pipeline.h"

#include <algorithm>

#include "blit/rows/transfer_colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"

namespace lumenfold {

// The way for sources that only give pixels; WordSource goes the other way and unpacks its words.
// A source must therefore supply at least one of the two itself.
void RowSource::words(int row, ColumnSpan span, std::uint32_t* out) {
  const auto count = static_cast<std::size_t>(span.right - span.left);
  if (grid_.depthShift == 5) return pixels(row, span, out);
  values_.resize(count);
  pixels(row, span, values_.data());
  packPixels(grid_.depthShift, values_.data(), count,
             (grid_.bitOf(span.left) & 31) >> grid_.depthShift, out);
}

WordSource::WordSource(const EngineContext& context, const TransferOperator& chosen)
    : RowSource(context.dstMap.grid()) {
  // Without a table, `pixels` hands out the unpacked values as they are.
  if (chosen.unit != WorkingUnit::colors) return;
  colors_ = packedColorsOfIndices(context.dstMap, chosen.constants.width);
  lookup_.table = colors_.data();
}

void WordSource::pixels(int row, ColumnSpan span, std::uint32_t* out) {
  const auto count = static_cast<std::size_t>(span.right - span.left);
  packed_.resize(static_cast<std::size_t>(grid_.wordsEnd(span.right) - grid_.wordOf(span.left)));
  words(row, span, packed_.data());
  unpackPixels(grid_.depthShift, packed_.data(), (grid_.bitOf(span.left) & 31) >> grid_.depthShift,
               count, out);
  if (lookup_.table) translateIndices(lookup_, out, count);
}

RowPainter::RowPainter(const EngineContext& context, RowSource& source,
                       const TransferOperator& chosen, ConvertPixels toIndex)
    : destination_(context.dstPixels),
      grid_(context.dstMap.grid()),
      top_(context.dstMap.bounds.top),
      source_(source),
      operator_(chosen),
      onWords_(chosen.unit == WorkingUnit::words || chosen.unit == WorkingUnit::indices),
      toIndex_(toIndex) {
  // The buffers are sized once for the clip rectangle, so spans given to paint must lie within its
  // columns.
  const auto words = static_cast<std::size_t>(grid_.wordsEnd(context.clipRect.right) -
                                              grid_.wordOf(context.clipRect.left));
  const auto columns = static_cast<std::size_t>(widthOf(context.clipRect));
  sourceWords_.resize(std::max(words, onWords_ ? 0 : columns) + 1);
  // Only operators on words may lack a `combine`: combinePixels uses it, and both destination
  // rows, without asking.
  if (chosen.combine) destinationWords_.resize(words + 1);
  if (chosen.combine && !onWords_) destinationValues_.resize(columns);
  if (chosen.operandIndex) {
    const ColorLookup inverse = inverseLookup(currentDevice());
    if (!toIndex_) toIndex_ = inverse.greyLevels ? nearestGrey<8> : nearestIndex<8>;
    indexOperator_.emplace(chosen, context.dstMap, toIndex_, inverse);
    // lookup_ stays unset here, as the index operator has its own copy of the inverse table.
    return;
  }
  if (chosen.unit != WorkingUnit::colors) return;
  const int colorBits = chosen.constants.width;
  indexColors_ = packedColorsOfIndices(context.dstMap, colorBits);
  lookup_ = inverseLookup(currentDevice());
  // Set after the inverse table, whose assignment replaces the whole structure.
  lookup_.table = indexColors_.data();
  if (toIndex_) return;
  // A one-bit destination with the black and white table takes direct colours by threshold;
  // indexed sources and other tables take the nearest index.
  const bool blackAndWhite =
      grid_.depthShift == 0 && seedOf(context.dstMap.colorTable) == blackAndWhiteSeed;
  if (blackAndWhite && !context.srcMap.isIndexed()) {
    toIndex_ = colorBits == 5 ? thresholdBit<5> : thresholdBit<8>;
  } else {
    toIndex_ = colorBits == 5 ? nearestIndex<5> : nearestIndex<8>;
  }
}

void RowPainter::combineWords(int row, ColumnSpan span, std::uint32_t* words) {
  // With no operator the source's words are already the result, and the destination needn't be
  // read.
  if (!operator_.combine) return;
  const int first = grid_.wordOf(span.left);
  const auto count = static_cast<std::size_t>(grid_.wordsEnd(span.right) - first);
  destination_.read(row - top_, first, count, destinationWords_.data());
  if (indexOperator_) return indexOperator_->combineIndices(words, destinationWords_.data(), count);
  operator_.combine(operator_.constants, words, destinationWords_.data(), count);
}

/// The values become canonical words of the destination, in destinationWords_.
void RowPainter::combinePixels(int row, ColumnSpan span, std::uint32_t* values) {
  const int first = grid_.wordOf(span.left);
  const auto words = static_cast<std::size_t>(grid_.wordsEnd(span.right) - first);
  const auto count = static_cast<std::size_t>(span.right - span.left);
  const int firstPixel = (grid_.bitOf(span.left) & 31) >> grid_.depthShift;
  destination_.read(row - top_, first, words, destinationWords_.data());
  unpackPixels(grid_.depthShift, destinationWords_.data(), firstPixel, count,
               destinationValues_.data());
  // Three cases: raw pixel values are combined directly; an index operator does its own
  // translation both ways; otherwise the destination's indices become colours, are combined, and
  // the results become indices again.
  if (operator_.unit != WorkingUnit::colors) {
    operator_.combine(operator_.constants, values, destinationValues_.data(), count);
  } else if (indexOperator_) {
    indexOperator_->combineColors(values, destinationValues_.data(), count);
  } else {
    translateIndices(lookup_, destinationValues_.data(), count);
    operator_.combine(operator_.constants, values, destinationValues_.data(), count);
    toIndex_(lookup_, values, count);
  }
  // The destination's words have been unpacked, so their buffer is free for the result. Bits
  // beside the pixels become 0 there, which is harmless because store masks the ends of each span.
  packPixels(grid_.depthShift, values, count, firstPixel, destinationWords_.data());
}

/// Hands on a span's words, counted from its first one: whole ones together, those at its ends with
/// the mask of what they have of it.
template <typename DrawPart, typename DrawWhole>
static void splitSpan(const WordGrid& grid, ColumnSpan span, DrawPart drawPart,
                      DrawWhole drawWhole) {
  // Bits 40 to 100 give first = 1 and last = 2: a part of word 1 without its top 8 bits, word 2
  // whole, and the top 4 bits of word 3. A right edge on a word boundary gives an empty rightMask,
  // and the word after it isn't touched.
  const int left = grid.bitOf(span.left), right = grid.bitOf(span.right);
  const int first = left >> 5, last = (right >> 5) - first;
  const std::uint32_t leftMask = ~0u >> (left & 31), rightMask = ~(~0u >> (right & 31));
  // Both ends are in one word, so it must be written once with what the two masks share.
  if (last == 0) return drawPart(first, 0, leftMask & rightMask);
  const int whole = leftMask == ~0u ? 0 : 1;
  if (whole == 1) drawPart(first, 0, leftMask);
  if (whole < last) drawWhole(first, whole, static_cast<std::size_t>(last - whole));
  if (rightMask != 0) drawPart(first, last, rightMask);
}

// `words` starts with the word that holds the span's first column, which is why it is indexed from
// 0 while the destination counts from `first`.
void RowPainter::store(int row, ColumnSpan span, const std::uint32_t* words) const {
  const int y = row - top_;
  splitSpan(
      grid_, span,
      [&](int first, int i, std::uint32_t mask) {
        destination_.write(y, first + i, words[i], mask);
      },
      [&](int first, int from, std::size_t count) {
        destination_.write(y, first + from, count, words + from);
      });
}

void RowPainter::paint(int row, std::span<const ColumnSpan> spans) {
  // Spans that share a word, or nearly, are worked as one.
  constexpr int smallGap = 8;
  // Joining is also needed for correct results: two ranges in one word would share a place in the
  // buffer, and the second would overwrite the first. If a range ends before word 3, a span
  // starting in word 10 joins it, while one in word 11 starts a new range.
  ranges_.clear();
  for (const ColumnSpan& span : spans) {
    if (!ranges_.empty() &&
        grid_.wordOf(span.left) - grid_.wordsEnd(ranges_.back().right) < smallGap) {
      ranges_.back().right = span.right;
    } else {
      ranges_.push_back(span);
    }
  }
  // Needs at least one span; forEachClippedRow skips rows that have none.
  const int firstWord = grid_.wordOf(spans.front().left), firstColumn = spans.front().left;
  const auto valuesOf = [&](const ColumnSpan& range) {
    // A range's place in the buffer follows from its distance to the first span, in words or in
    // columns, so ranges don't overlap there.
    return sourceWords_.data() +
           (onWords_ ? grid_.wordOf(range.left) - firstWord : range.left - firstColumn);
  };
  for (const ColumnSpan& range : ranges_) {
    if (onWords_) {
      source_.words(row, range, valuesOf(range));
    } else {
      source_.pixels(row, range, valuesOf(range));
    }
  }
  const ColumnSpan* span = spans.data();
  const ColumnSpan* const end = span + spans.size();
  // Each range reads the destination after earlier ones were stored, which does no harm as no two
  // ranges have a word in common.
  for (const ColumnSpan& range : ranges_) {
    const std::uint32_t* words = valuesOf(range);
    if (onWords_) {
      combineWords(row, range, valuesOf(range));
    } else {
      combinePixels(row, range, valuesOf(range));
      words = destinationWords_.data();
    }
    // `span` moves on through all ranges, so each span is stored once, from the range that
    // contains it. Columns in the gaps were combined too but are not written.
    for (; span != end && span->left < range.right; ++span)
      store(row, *span, words + (grid_.wordOf(span->left) - grid_.wordOf(range.left)));
  }
}

// The word is repeated, so the same one serves at any position and only the masks at the ends
// differ.
void fillSpans(const EngineContext& context, int row, std::span<const ColumnSpan> spans,
               std::uint32_t word) {
  const PixelRows& rows = context.dstPixels;
  const int y = row - context.dstMap.bounds.top;
  for (const ColumnSpan& span : spans) {
    splitSpan(
        context.dstMap.grid(), span,
        [&](int first, int i, std::uint32_t mask) { rows.write(y, first + i, word, mask); },
        [&](int first, int from, std::size_t count) { rows.fill(y, first + from, count, word); });
  }
}

// Spans mustn't overlap, since a pixel inverted twice is back where it was. At the ends the mask
// limits `bits` to the span's own columns.
void invertSpans(const EngineContext& context, int row, std::span<const ColumnSpan> spans,
                 std::uint32_t bits) {
  const PixelRows& rows = context.dstPixels;
  const int y = row - context.dstMap.bounds.top;
  for (const ColumnSpan& span : spans) {
    splitSpan(
        context.dstMap.grid(), span,
        [&](int first, int i, std::uint32_t mask) { rows.invert(y, first + i, 1, bits & mask); },
        [&](int first, int from, std::size_t count) { rows.invert(y, first + from, count, bits); });
  }
}

}  // namespace lumenfold
