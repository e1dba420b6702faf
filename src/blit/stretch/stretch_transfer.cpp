// Copies that change the picture's size, and those that dither. Colours are worked with 8 bits a
// component whatever the depths; a picture of indices keeps its indices unless it is dithered.

#include <algorithm>

#include "blit/rows/row_pipeline.h"
#include "blit/rows/transfer_colors.h"
#include "blit/stretch/dithering.h"
#include "blit/stretch/scaled_rows.h"
#include "blit/transfers/copies.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"

namespace lumenfold {
namespace {

class StretchedRows : public RowSource {
 public:
  StretchedRows(const EngineContext& context, ScaledRows& rows)
      : RowSource(context.dstMap.grid()), rows_(rows), left_(context.clipRect.left) {}

  void pixels(int row, ColumnSpan span, std::uint32_t* out) override {
    std::copy_n(rows_.row(row) + (span.left - left_), span.right - span.left, out);
  }

 private:
  ScaledRows& rows_;
  int left_;
};

/// What an error passes on depends on all that is drawn of a row, so a row is dithered as a whole.
class DitheredRows : public RowSource {
 public:
  DitheredRows(const EngineContext& context, ScaledRows& rows, const TransferOperator& chosen)
      : RowSource(context.dstMap.grid()),
        rows_(rows),
        left_(context.clipRect.left),
        ditherer_(newDitherer(context, chosen)),
        dithered_(static_cast<std::size_t>(widthOf(context.clipRect))) {}

  void prepare(int row, std::span<const ColumnSpan> spans) {
    ditherer_->dither(row, spans, rows_.row(row), dithered_.data());
  }

  void pixels(int, ColumnSpan span, std::uint32_t* out) override {
    std::copy_n(dithered_.data() + (span.left - left_), span.right - span.left, out);
  }

 private:
  ScaledRows& rows_;
  int left_;
  std::unique_ptr<Ditherer> ditherer_;
  std::vector<std::uint32_t> dithered_;
};

/// The source's rows as they were, when the destination lies in the same memory: a row may be
/// needed after it has been drawn over.
class KeptSource {
 public:
  explicit KeptSource(EngineContext& c) {
    if (!c.srcPixels.sharesMemoryWith(c.dstPixels)) return;
    Rectangle& bounds = c.srcMap.bounds;
    const std::int16_t top = std::clamp(c.srcRectGiven.top, bounds.top, bounds.bottom);
    const std::int16_t bottom = std::clamp(c.srcRectGiven.bottom, top, bounds.bottom);
    c.srcPixels = c.srcPixels.copyRows(top - bounds.top, bottom - bounds.top, pixels_);
    bounds.top = top;
    bounds.bottom = bottom;
  }

 private:
  std::vector<std::uint8_t> pixels_;
};

/// Colours of a source's indices, with the colours that a copying mode puts in their place.
IndexTable colorsToDither(EngineContext& context) {
  if (context.colorizeOneBit) return {0xFFFFFF, 0};
  IndexTable table = packedColorsOfIndices(context.srcMap, 8);
  const std::int32_t mode = withoutDither(context.mode);
  if (!context.colorize || (mode != sourceCopy && mode != notSourceCopy)) return table;
  if (mode == notSourceCopy) {
    context.mode &= ~notSourceCopy;
    std::swap(context.foreRGB, context.backRGB);
    std::swap(context.forePixels, context.backPixels);
  }
  context.colorize = false;
  const std::uint32_t fore = packColor(context.foreRGB, 32), back = packColor(context.backRGB, 32);
  for (std::uint32_t& color : table) color = (color & back) | (~color & fore);
  return table;
}

/// The tables that conversions of a transfer point into.
struct StretchTables {
  IndexTable source, destinationColors;
};

/// From source pixels to colours of 8 bits a component. Clients that match the device's colours see
/// each pixel of a direct source before it is averaged.
PixelConversion toColors(const EngineContext& context, const StretchTables& tables) {
  PixelConversion convert;
  if (context.srcMap.isIndexed()) {
    convert.steps = {translateIndices};
    convert.lookup.table = tables.source.data();
    return convert;
  }
  if (context.srcMap.depthShift == 4) convert.steps = {expand5To8};
  if (!context.deviceHasSearch) return convert;
  convert.lookup.indexColors = tables.destinationColors.data();
  convert.steps.push_back(context.dstMap.isIndexed() ? matchColorByDevice<8> : matchByDevice<8>);
  if (context.dstMap.depthShift == 4) convert.steps.push_back(expand5To8);
  return convert;
}

PixelConversion toIndices(const ColorLookup& inverse) {
  return {{inverse.greyLevels ? nearestGrey<8> : nearestIndex<8>}, inverse};
}

/// From colours to what the operator takes.
PixelConversion fromColors(const EngineContext& context, const TransferOperator& chosen) {
  if (context.dstMap.depthShift == 4) return {{reduce8To5}, {}};
  if (!context.dstMap.isIndexed() || chosen.unit == WorkingUnit::colors) return {};
  return toIndices(inverseLookup(currentDevice()));
}

/// The same from the source's indices.
PixelConversion fromIndices(const EngineContext& context, const TransferOperator& chosen,
                            StretchTables& tables) {
  const bool onColors = chosen.unit == WorkingUnit::colors;
  if (!context.translateColors && !onColors) return {};
  for (std::uint32_t i = 0; i < tables.source.size(); ++i) {
    if (!context.translateColors) tables.source[i] = i;
    if (onColors) tables.source[i] = tables.destinationColors[tables.source[i] & 0xFF];
  }
  PixelConversion convert{{translateIndices}, {}};
  convert.lookup.table = tables.source.data();
  return convert;
}

/// On deeper pixels a one-bit picture counts as one only in the modes that look where it is set;
/// the copying ones have put two colours in its place.
SourceTraits scaledTraitsOf(const EngineContext& context, Combining combining) {
  SourceTraits traits = sourceTraitsOf(context);
  if (combining == Combining::colors) traits.depthShift = 5;
  if (context.dstMap.depthShift != 0) traits.oneBit = context.colorizeOneBit;
  return traits;
}

/// Kept: a transparent copy dithers the key colour too, and so draws some of it. White that an
/// inverted copy makes in a world of greys comes out a shade darker.
void drawDithered(const EngineContext& context, const StretchTables& tables,
                  const TransferOperator& chosen) {
  ScaledRows rows(context, Combining::colors, toColors(context, tables), {});
  DitheredRows source(context, rows, chosen);
  RowPainter painter(context, source, chosen, nearestIndex<8>);
  forEachClippedRow(context, [&](int row, std::span<const ColumnSpan> spans) {
    source.prepare(row, spans);
    painter.paint(row, spans);
  });
}

void drawScaled(const EngineContext& context, Combining combining, StretchTables& tables,
                TransferOperator chosen) {
  const bool colors = combining == Combining::colors;
  const PixelConversion read = colors ? toColors(context, tables) : PixelConversion{};
  const PixelConversion write =
      colors ? fromColors(context, chosen) : fromIndices(context, chosen, tables);
  convertKeyColor(context, chosen, [&](std::uint32_t* pixel) {
    read(pixel, 1);
    write(pixel, 1);
  });
  ScaledRows rows(context, combining, read, write);
  StretchedRows source(context, rows);
  RowPainter painter(context, source, chosen,
                     toIndices(inverseLookup(currentDevice())).steps.front());
  paintRows(context, painter);
}

}  // namespace

void stretchTransfer(EngineContext& context) {
  setRows(context, context.clipRect);
  const KeptSource kept(context);
  const bool asksForDither = context.mode & ditherCopy;
  const bool dithers = asksForDither && context.dstMap.depthShift != 5;
  const Combining combining =
      asksForDither || !context.srcMap.isIndexed() ? Combining::colors : Combining::indices;

  StretchTables tables{};
  if (dithers) {
    if (context.srcMap.isIndexed()) tables.source = colorsToDither(context);
  } else if (context.translateColors) {
    buildTransferTranslation(context);
    tables.source = context.translationTable;
  }
  tables.destinationColors = packedColorsOfIndices(context.dstMap, 8);

  const TransferOperator chosen =
      chooseTransferOperator(context, scaledTraitsOf(context, combining));
  if (dithers) {
    drawDithered(context, tables, chosen);
  } else {
    drawScaled(context, combining, tables, chosen);
  }
}

}  // namespace lumenfold
