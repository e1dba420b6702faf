/*
 * Turns the mask's rows into spans of set bits, all kept in one vector, of which row() hands out
 * views; these last no longer than the object.
 */
#include "codecs/run_length/mask_spans.h"

namespace lumenfold::run_length {

MaskSpans::MaskSpans(const BitmapRecord& mask, MaskSpan within) {
  const int width = std::max(mask.bounds.right - mask.bounds.left, 0);
  within = {std::max(within.left, 0), std::min(within.right, width)};
  const std::ptrdiff_t rowBytes = mask.bytesPerRow();
  for (int y = 0; y < mask.bounds.bottom - mask.bounds.top; ++y) {
    const std::uint8_t* bits = mask.base + y * rowBytes;
    if (y > 0 && std::equal(bits, bits + (width + 7) / 8, bits - rowBytes)) {
      rows_.push_back(rows_.back());
    } else {
      addRow(bits, within);
    }
  }
}

void MaskSpans::addRow(const std::uint8_t* bits, MaskSpan within) {
  const std::size_t first = spans_.size();
  for (int x = within.left; x < within.right; ++x) {
    if ((bits[x / 8] & 0x80 >> x % 8) == 0) continue;
    // The size check keeps a row from lengthening the last span of the row before. Bits 01101000
    // give {1, 3} and {4, 5}.
    if (spans_.size() == first || spans_.back().right != x) spans_.push_back({x, x});
    ++spans_.back().right;
  }
  rows_.push_back({first, spans_.size() - first});
}

std::span<const MaskSpan> MaskSpans::row(int y) const {
  if (y < 0 || y >= std::ssize(rows_)) return {};
  return std::span(spans_).subspan(rows_[y].first, rows_[y].count);
}

}  // namespace lumenfold::run_length
