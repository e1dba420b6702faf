/*
 * Draws copies that keep the picture's size, from the destination's side: for a span of a
 * destination row, the matching source pixels are fetched and handed on. copyRows fixes the order
 * of the rows first and then runs an engine family, whose chooser here leaves a loop in the
 * context. Two of the loops pair a row source with a painter, which applies the transfer operator;
 * the third moves bytes without either. SourcePlace gives them all the same shift from destination
 * to source, and the row direction protects copies within one memory.
 */
#include "blit/transfers/copies.h"

#include <algorithm>

#include "blit/pixels/source_reader.h"
#include "blit/rows/row_pipeline.h"
#include "blit/rows/transfer_colors.h"
#include "drawing/ports/devices.h"

namespace lumenfold {
namespace {

/// Where a destination row and column lie in the source's memory.
struct SourcePlace {
  // Added to a destination coordinate, these give a row or column counted from the start of the
  // source's memory. With a source rectangle at 30, source bounds at 10 and a destination
  // rectangle at 5, down is 15, and destination row 5 reads row 20.
  explicit SourcePlace(const EngineContext& c)
      : down(c.srcRect.top - c.srcMap.bounds.top - c.dstRect.top),
        right(c.srcRect.left - c.srcMap.bounds.left - c.dstRect.left) {}
  int down, right;
};

/// Source rows of the destination's depth, shifted so that they line up with its words.
class CopiedRows : public WordSource {
 public:
  CopiedRows(const EngineContext& context, const TransferOperator& chosen)
      : WordSource(context, chosen), rows_(context.srcPixels), place_(context) {
    // The sum can be negative when the source starts further left than the destination does, hence
    // a product and a signed offset.
    firstBit_ = (place_.right + grid_.left) * (1 << grid_.depthShift);
  }

  void words(int row, ColumnSpan span, std::uint32_t* out) override {
    const int first = grid_.wordOf(span.left);
    const auto count = static_cast<std::size_t>(grid_.wordsEnd(span.right) - first);
    // The low five bits are the shift and the rest is the word, rounded downward for negative
    // offsets too. With first 2 and firstBit_ -8, bit is 56: reading starts at word 1 and shifts
    // by 24.
    const int bit = first * 32 + firstBit_, shift = bit & 31;
    // Aligned rows are read straight into the output. They must leave here, because the loop below
    // would shift a 32-bit value by 32, which is undefined.
    if (shift == 0) return rows_.read(row + place_.down, bit >> 5, count, out);
    // One word more than is put out, since the last output word takes its low bits from the word
    // after it.
    values_.resize(count + 1);
    rows_.read(row + place_.down, bit >> 5, count + 1, values_.data());
    const std::uint32_t* const from = values_.data();
    for (std::size_t i = 0; i < count; ++i) out[i] = from[i] << shift | from[i + 1] >> (32 - shift);
  }

 private:
  PixelRows rows_;
  SourcePlace place_;
  int firstBit_;  // of the source, under the first bit of a destination row
};

void copyWithOperator(EngineContext& context) {
  const TransferOperator chosen = chooseTransferOperator(context, sourceTraitsOf(context));
  CopiedRows source(context, chosen);
  RowPainter painter(context, source, chosen);
  paintRows(context, painter);
}

/// Whole pixels as they lie in memory, for equal formats of whole bytes.
void copyBytes(EngineContext& context) {
  const SourcePlace place(context);
  const WordGrid grid = context.dstMap.grid();
  // The distance in bits between a column's place in a destination row and in its source row. At 8
  // bits a pixel, four columns make 32.
  const int sourceBits = (place.right + grid.left) << grid.depthShift;
  const auto copySpan = [&](int row, const ColumnSpan& span) {
    const int left = grid.bitOf(span.left), right = grid.bitOf(span.right);
    std::uint8_t* const to = context.dstPixels.bytes(row - context.dstMap.bounds.top, left, right);
    const std::uint8_t* const from =
        context.srcPixels.bytes(row + place.down, left + sourceBits, right + sourceBits);
    // Both ranges may overlap within a row, which memmove allows and memcpy doesn't. The order of
    // spans and rows has to take care of the rest.
    std::memmove(to, from, context.dstPixels.byteCount(right - left));
  };
  forEachClippedRow(context, [&](int row, std::span<const ColumnSpan> spans) {
    // Upward means behind the source: the last span is then the one that others don't need.
    if (context.rowDirection > 0) {
      for (const ColumnSpan& span : spans) copySpan(row, span);
    } else {
      // The index is unsigned, so it is tested before it is lowered; a row without spans runs no
      // step.
      for (std::size_t i = spans.size(); i-- > 0;) copySpan(row, spans[i]);
    }
  });
}

// Bytes can be moved untouched just when no operator and no colouring would change them.
bool isPlainCopy(const EngineContext& context) {
  return context.mode == sourceCopy && !context.colorize;
}

// ---- With a change of depth or colours ---------------------------------------------------------

/// Source rows of any depth, converted pixel by pixel.
class ConvertedRows : public RowSource {
 public:
  ConvertedRows(const EngineContext& context, ConvertPixels convert, const ColorLookup& lookup)
      : RowSource(context.dstMap.grid()),
        source_(context),
        place_(context),
        convert_(convert),
        lookup_(lookup) {}

  void pixels(int row, ColumnSpan span, std::uint32_t* out) override {
    const int left = span.left + place_.right, right = span.right + place_.right;
    const auto count = static_cast<std::size_t>(right - left);
    // Table lookups can work from the stored indices directly, which saves unpacking them first.
    // When the reader gives no such pointer, the general way below does the same in two steps.
    const std::uint8_t* const indices =
        convert_ == translateIndices ? source_.indices(row + place_.down, left, right) : nullptr;
    if (indices) return lookUpIndices(lookup_.table, indices, count, out);
    source_.read(row + place_.down, left, right, out);
    // Without a conversion the pixels stay as they were read.
    if (convert_) convert_(lookup_, out, count);
  }

 private:
  SourceReader source_;
  SourcePlace place_;
  ConvertPixels convert_;
  ColorLookup lookup_;
};

/// How the pixels of a direct source become what the operator takes.
ConvertPixels directConversion(const EngineContext& context, const TransferOperator& chosen,
                               const ColorLookup& lookup) {
  const bool narrow = context.srcMap.depthShift == 4;
  const auto either = [narrow](ConvertPixels five, ConvertPixels eight) {
    return narrow ? five : eight;
  };
  const bool onColors = chosen.unit == WorkingUnit::colors;
  // A client's search procedure is asked before the built-in conversions, whatever the
  // destination's depth.
  if (context.deviceHasSearch) {
    return onColors ? either(matchColorByDevice<5>, matchColorByDevice<8>)
                    : either(matchByDevice<5>, matchByDevice<8>);
  }
  // These two don't look at the source's depth: the first counts on 8 bits a component, the second
  // on 5. Equal depths mustn't come this far.
  if (context.dstMap.depthShift == 4) return reduce8To5;
  if (context.dstMap.depthShift == 5) return expand5To8;
  if (context.dstMap.depthShift == 0 && seedOf(context.dstMap.colorTable) == blackAndWhiteSeed) {
    return onColors ? either(thresholdColor<5>, thresholdColor<8>)
                    : either(thresholdBit<5>, thresholdBit<8>);
  }
  if (onColors) return narrow && chosen.constants.width == 8 ? expand5To8 : nullptr;
  if (lookup.greyLevels && !chosen.combine) return either(nearestGrey<5>, nearestGrey<8>);
  return either(nearestIndex<5>, nearestIndex<8>);
}

void convertRows(EngineContext& context) {
  TransferOperator chosen = chooseTransferOperator(context, sourceTraitsOf(context));
  ColorLookup lookup = inverseLookup(currentDevice());
  // This table and the translation below are pointed to by the lookup, so they must live until
  // paintRows is done.
  IndexTable colors;
  if (chosen.unit == WorkingUnit::colors) {
    colors = packedColorsOfIndices(context.dstMap, chosen.constants.width);
    lookup.indexColors = colors.data();
  }
  ConvertPixels convert = translateIndices;
  IndexTable translation;
  if (context.srcMap.isIndexed()) {
    translation = context.translationTable;
    // Joins two lookups in one: if source index 3 translates to 200, entry 3 becomes the colour of
    // destination index 200.
    if (chosen.unit == WorkingUnit::colors)
      for (std::uint32_t& value : translation) value = colors[value & 0xFF];
    lookup.table = translation.data();
  } else {
    convert = directConversion(context, chosen, lookup);
    convertKeyColor(context, chosen, [&](std::uint32_t* pixel) { convert(lookup, pixel, 1); });
  }
  ConvertedRows source(context, convert, lookup);
  RowPainter painter(context, source, chosen);
  paintRows(context, painter);
}

/// Whether the destination lies behind its source in the same memory.
bool mustGoUpwards(const EngineContext& context) {
  if (!context.srcPixels.sharesMemoryWith(context.dstPixels) ||
      context.srcMap.depthShift != context.dstMap.depthShift)
    return false;
  const auto place = [](const PixelRows& rows, const PixelMapDescriptor& map, const Rectangle& r) {
    return rows.placeOf(r.top - map.bounds.top, map.grid().bitOf(r.left));
  };
  // Compares the places of the two top left corners. Scrolling down from row 10 to row 11 gives
  // true: going downward, row 11 would be overwritten before it was copied. A shift to the right
  // within the same rows counts too, which is why copyBytes also reverses its spans.
  return place(context.dstPixels, context.dstMap, context.dstRect) >
         place(context.srcPixels, context.srcMap, context.srcRect);
}

}  // namespace

bool chooseCopyLoop(EngineContext& context) {
  constexpr int bytePixels = 3;
  // Below 8 bits, pixels share bytes and the edges of a span would need masks. Both rectangles
  // must lie in memory because copyBytes addresses them directly.
  const bool asBytes = isPlainCopy(context) && context.dstMap.depthShift >= bytePixels &&
                       context.srcPixels.sameFormat(context.dstPixels) &&
                       liesInMemory(context.srcPixels, context.srcMap, context.srcRect) &&
                       liesInMemory(context.dstPixels, context.dstMap, context.dstRect);
  context.loopRoutine = asBytes ? copyBytes : copyWithOperator;
  return true;
}

bool chooseConvertLoop(EngineContext& context) {
  context.loopRoutine = convertRows;
  return true;
}

void copyRows(EngineContext& context, EngineFamily family) {
  setRows(context, context.dstRect);
  if (mustGoUpwards(context)) {
    // Overrides what setRows has just set, so it must come after it. The end is exclusive: a
    // rectangle from 10 to 20 starts at row 19 and stops before row 9.
    context.topRow = context.dstRect.bottom - 1;
    context.bottomRow = context.dstRect.top - 1;
    context.rowDirection = -1;
  }
  runEngineFamily(context, family);
}

}  // namespace lumenfold
