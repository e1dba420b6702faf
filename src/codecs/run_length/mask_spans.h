// A mask of one bit as the stretches of each row that it lets through.
#pragma once

#include <lumenfold/pixel_maps.h>

#include <span>
#include <vector>

namespace lumenfold::run_length {

struct MaskSpan {
  int left, right;
};

class MaskSpans {
 public:
  /// Columns and rows count from the bitmap's top left. Only columns of `within` are taken.
  MaskSpans(const BitmapRecord& mask, MaskSpan within);

  /// Nothing for a row that the mask doesn't have.
  std::span<const MaskSpan> row(int y) const;

 private:
  void addRow(const std::uint8_t* bits, MaskSpan within);

  struct Row {
    std::size_t first, count;
  };
  std::vector<MaskSpan> spans_;
  std::vector<Row> rows_;  // equal rows in succession share their spans
};

}  // namespace lumenfold::run_length
