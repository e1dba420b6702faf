// Source rows at the destination's size. Colours that fall together are averaged, of indices the
// highest stays: it is the darkest in tables that run from white to black.
#pragma once

#include "blit/pixels/pixel_values.h"
#include "blit/pixels/source_reader.h"
#include "blit/stretch/source_runs.h"

namespace lumenfold {

/// Conversions that follow each other; none leaves the pixels as they are.
struct PixelConversion {
  std::vector<ConvertPixels> steps;
  ColorLookup lookup;

  void operator()(std::uint32_t* pixels, std::size_t count) const {
    for (const ConvertPixels step : steps) step(lookup, pixels, count);
  }
};

enum class Combining { colors, indices };

using ScaleColumns = void (*)(const std::uint32_t* from, std::span<const SourceRun> runs,
                              std::uint32_t* to);

class ScaledRows {
 public:
  /// `read` makes source pixels what is combined, `write` makes that what is asked for.
  ScaledRows(const EngineContext& context, Combining combining, PixelConversion read,
             PixelConversion write);

  /// A value for each column of the clip rectangle. Rows that repeat are worked once.
  const std::uint32_t* row(int row);

 private:
  void readRow(int y, std::vector<std::uint32_t>& pixels);
  void combineRows(const SourceRun& run);
  void averageRows(const SourceRun& run);

  SourceReader source_;
  int top_;
  Combining combining_;
  PixelConversion read_, write_;

  std::vector<SourceRun> rows_, columns_;  // of the clip rectangle
  int firstColumn_;                        // where the columns' runs begin in the source's pixels
  ScaleColumns scale_;
  SourceRun current_{0, 0};

  std::vector<std::uint32_t> pixels_, next_, scaled_;
  std::vector<std::int32_t> sums_;
};

}  // namespace lumenfold
