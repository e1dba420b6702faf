// What a transfer may change of each row: columns within the clip rectangle, every region and the
// mask bitmap.
#pragma once

#include "blit/engine_context.h"

namespace lumenfold {

/// Replaces `spans` by their parts within `others`; both ascend.
void intersectSpans(std::vector<ColumnSpan>& spans, std::span<const ColumnSpan> others);

class RowClip {
 public:
  explicit RowClip(const EngineContext& context);

  /// The row's spans, left to right. Rows may be asked for in any order; going steadily up or down
  /// is cheap, as unchanged rows keep their spans.
  std::span<const ColumnSpan> spansOf(int row);

 private:
  void clipByMask(int row);

  Rectangle clip_;
  std::vector<RegionScan> regions_;
  std::vector<ColumnSpan> spans_;
  int firstValid_ = 0, endValid_ = 0;  // rows that have these spans
  int lastRow_;

  bool hasMask_;
  PixelRows maskRows_;
  Rectangle maskBounds_;
  int maskDown_ = 0, maskRight_ = 0;  // from a destination pixel to its mask pixel
  std::vector<std::uint32_t> maskWords_;
  std::vector<ColumnSpan> maskSpans_;
};

}  // namespace lumenfold
