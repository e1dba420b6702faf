// Fills with a prepared pattern: the families for rectangles, and spans for everything else.
#pragma once

#include <optional>

#include "blit/family_table.h"
#include "blit/rows/row_pipeline.h"

namespace lumenfold {

/// A prepared pattern as the source of an operator.
class PatternRows : public WordSource {
 public:
  PatternRows(const EngineContext& context, const TransferOperator& chosen)
      : WordSource(context, chosen), pattern_(context.pattern) {}
  void words(int row, ColumnSpan span, std::uint32_t* out) override;

 private:
  const FillPattern& pattern_;
};

/// Draws spans in the context's mode, which it looks at once.
class PatternPainter {
 public:
  explicit PatternPainter(const EngineContext& context);
  PatternPainter(const PatternPainter&) = delete;
  void paint(int row, std::span<const ColumnSpan> spans);

 private:
  const EngineContext& context_;
  decltype(&fillSpans) drawWord_ = nullptr;  // for rows of one word that need no more than that
  std::optional<PatternRows> source_;        // otherwise
  std::optional<RowPainter> painter_;
};

/// Fills one shape span by span, clipped. Each visible piece is the context's destination rectangle
/// when the loop runs.
class SpanFill {
 public:
  /// Whose loop draws: what the span family chooses, or the library's in any case.
  enum class Loop { chosen, builtIn };
  explicit SpanFill(EngineContext& context, Loop loop = Loop::chosen);
  SpanFill(const SpanFill&) = delete;

  /// The ends are 16.16 columns: from the pixel of one to before that of the other.
  void fill(int row, std::int64_t left, std::int64_t right);

 private:
  EngineContext& context_;
  PatternPainter painter_;
  RowClip clip_;
};

/// Fills the clip rectangle without asking anybody.
void fillWithPattern(EngineContext& context);

// The built-in choosers
bool choosePatternLoop(EngineContext& context);
bool chooseLineLoop(EngineContext& context);
bool chooseSpanLoop(EngineContext& context);

}  // namespace lumenfold
