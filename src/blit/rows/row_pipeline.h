// How every transfer and fill draws a row: a source gives the pixels, an operator combines them
// with those of the destination, and what lies in the row's spans is stored.
//
//   RowPainter painter(context, source, chooseTransferOperator(context, traits));
//   paintRows(context, painter);                                    // the clip rectangle, clipped
//   painter.paint(row, spans);                                      // or spans of one's own
//
// All columns and rows are the destination's coordinates.
#pragma once

#include <optional>
#include <vector>

#include "blit/rows/index_operator.h"
#include "blit/rows/row_clip.h"
#include "blit/rows/transfer_operators.h"

namespace lumenfold {

/// Gives the pixels that a row is to be combined with. The span asked for is never empty.
class RowSource {
 public:
  explicit RowSource(const WordGrid& destination) : grid_(destination) {}
  virtual ~RowSource() = default;

  /// A value for each column: a pixel value of the destination's depth, or a colour when the
  /// operator works on colours.
  virtual void pixels(int row, ColumnSpan span, std::uint32_t* out) = 0;

  /// Canonical words of the destination, from the one that holds the first column to the one that
  /// holds the last. Their bits outside the span may be anything.
  virtual void words(int row, ColumnSpan span, std::uint32_t* out);

 protected:
  WordGrid grid_;
  std::vector<std::uint32_t> values_;
};

/// A source that has its rows as words. Operators on colours are given what the indices show.
class WordSource : public RowSource {
 public:
  WordSource(const EngineContext& context, const TransferOperator& chosen);
  void pixels(int row, ColumnSpan span, std::uint32_t* out) override;
  void words(int row, ColumnSpan span, std::uint32_t* out) override = 0;

 private:
  std::vector<std::uint32_t> packed_;
  IndexTable colors_;
  ColorLookup lookup_;
};

class RowPainter {
 public:
  /// `toIndex` says how colours that an operator has made become indices; null is the usual way.
  RowPainter(const EngineContext& context, RowSource& source, const TransferOperator& chosen,
             ConvertPixels toIndex = nullptr);

  /// Reads the source for all spans before it writes any, so that they may overlap it.
  void paint(int row, std::span<const ColumnSpan> spans);

 private:
  void combineWords(int row, ColumnSpan span, std::uint32_t* words);
  void combinePixels(int row, ColumnSpan span, std::uint32_t* values);
  void store(int row, ColumnSpan span, const std::uint32_t* words) const;

  PixelRows destination_;
  WordGrid grid_;
  int top_;
  RowSource& source_;
  TransferOperator operator_;
  bool onWords_;

  // For operators on colours
  IndexTable indexColors_;
  ColorLookup lookup_;
  ConvertPixels toIndex_;
  std::optional<IndexOperator> indexOperator_;

  std::vector<ColumnSpan> ranges_;  // spans with small gaps between them, taken together
  std::vector<std::uint32_t> sourceWords_, destinationWords_, destinationValues_;
};

/// Rows of the context's clip rectangle, from topRow to bottomRow in rowDirection.
template <typename PaintRow>
void forEachClippedRow(const EngineContext& context, PaintRow paintRow) {
  RowClip clip(context);
  for (int row = context.topRow; row != context.bottomRow; row += context.rowDirection)
    if (const auto spans = clip.spansOf(row); !spans.empty()) paintRow(row, spans);
}

inline void paintRows(const EngineContext& context, RowPainter& painter) {
  forEachClippedRow(context,
                    [&](int row, std::span<const ColumnSpan> spans) { painter.paint(row, spans); });
}

/// Fills spans with a pixel value that is repeated over 32 bits.
void fillSpans(const EngineContext& context, int row, std::span<const ColumnSpan> spans,
               std::uint32_t word);
/// Inverts the bits of spans that are set in the word, which is repeated.
void invertSpans(const EngineContext& context, int row, std::span<const ColumnSpan> spans,
                 std::uint32_t bits);

}  // namespace lumenfold
