/*
 * Gives one number per pixel for a stretch of a source row by the shortest way its depth allows:
 * 32-bit pixels are read straight into the output, bytes are widened, and other depths are
 * unpacked from a scratch row.
 */
#include "blit/pixels/source_reader.h"

#include <algorithm>

#include "blit/pixels/pixel_values.h"

namespace lumenfold {

void SourceReader::read(int row, int left, int right, std::uint32_t* pixels) {
  const int first = grid_.wordOf(left);
  const auto words = static_cast<std::size_t>(grid_.wordsEnd(right) - first);
  const auto count = static_cast<std::size_t>(right - left);
  if (grid_.depthShift == 5) return rows_.read(row, first, words, pixels);
  if (const std::uint8_t* const bytes = indices(row, left, right)) {
    std::copy_n(bytes, count, pixels);
    return;
  }
  packed_.resize(words);
  rows_.read(row, first, words, packed_.data());
  // The first pixel may lie inside its word: at depthShift 2, bit 40 is bit 8 of the second word,
  // so unpacking starts at pixel 2.
  unpackPixels(grid_.depthShift, packed_.data(), (grid_.bitOf(left) & 31) >> grid_.depthShift,
               count, pixels);
}

}  // namespace lumenfold
