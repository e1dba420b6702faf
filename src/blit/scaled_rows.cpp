/*
 * Delivers the rows of a source stretched or shrunk to the destination's size. The constructor
 * maps the clipped rows and columns of the destination to runs of source pixels and picks a way to
 * scale the columns. row() then reads the rows of a run through read_, combines them in pixels_,
 * scales them into scaled_ and passes the result through write_. Neighbouring rows with the same
 * run share one result, and its buffer is overwritten when another run comes up.
 */
#include "blit/scaled_rows.h"

#include <algorithm>

#include "drawing/rectangles.h"

namespace lumenfold {
namespace {

/// Each component half-way between two colours, rounded up.
constexpr std::uint32_t average(std::uint32_t a, std::uint32_t b) {
  // Works on three components at once without carries: for 3 and 6 it is 7 - (4 >> 1) = 5. The
  // mask drops the lowest bit of each difference, which the shift would push into the component
  // below.
  return ((a | b) - (((a ^ b) & 0xFEFEFE) >> 1)) & 0xFFFFFF;
}

std::uint32_t averageOf(const std::uint32_t* colors, std::uint32_t count) {
  // Starting at half the count rounds to the nearest: 10, 10 and 12 give (1 + 32) / 3 = 11. The
  // count must not be 0.
  std::uint32_t red = count / 2, green = red, blue = red;
  for (std::uint32_t i = 0; i < count; ++i) {
    red += colors[i] >> 16 & 0xFF;
    green += colors[i] >> 8 & 0xFF;
    blue += colors[i] & 0xFF;
  }
  return red / count << 16 | green / count << 8 | blue / count;
}

std::uint32_t largestOf(const std::uint32_t* indices, std::uint32_t count) {
  return *std::max_element(indices, indices + count);
}

/// Takes another row in.
template <auto Combine>
void combineInto(std::uint32_t* row, const std::uint32_t* other, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) row[i] = Combine(row[i], other[i]);
}

constexpr std::uint32_t larger(std::uint32_t a, std::uint32_t b) { return a > b ? a : b; }

/// Sums of 32 bits hold the components of any number of rows.
void addColors(const std::uint32_t* colors, std::size_t count, int weight, std::int32_t* red,
               std::int32_t* green, std::int32_t* blue) {
  for (std::size_t i = 0; i < count; ++i) {
    red[i] += static_cast<int>(colors[i] >> 16 & 0xFF) * weight;
    green[i] += static_cast<int>(colors[i] >> 8 & 0xFF) * weight;
    blue[i] += static_cast<int>(colors[i] & 0xFF) * weight;
  }
}

/// Rounded like averageOf. The extra half keeps a quotient that is whole from falling below it.
void divideSums(const std::int32_t* red, const std::int32_t* green, const std::int32_t* blue,
                std::size_t count, int divisor, std::uint32_t* colors) {
  // For three rows a sum of 29 gives 30.5 / 3 and thus 10. Without the half it would be 30 times
  // an inexact third, which might end just below 10.
  const double reciprocal = 1.0 / divisor, rounding = divisor / 2 + 0.5;
  const auto divide = [=](std::int32_t sum) {
    return static_cast<std::int32_t>((sum + rounding) * reciprocal);
  };
  for (std::size_t i = 0; i < count; ++i) {
    colors[i] =
        static_cast<std::uint32_t>(divide(red[i]) << 16 | divide(green[i]) << 8 | divide(blue[i]));
  }
}

using Runs = std::span<const SourceRun>;

template <auto Combine>
void shrink(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  for (const SourceRun& run : runs)
    *to++ = Combine(from + run.first, static_cast<std::uint32_t>(run.count));
}

/// For runs of one or two; one colour is the average of itself.
void shrinkByPairs(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  for (const SourceRun& run : runs)
    *to++ = average(from[run.first], from[run.first + run.count - 1]);
}

void halveColors(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  // Relies on areAll(runs, 2): the pairs lie side by side from the first pixel on.
  for (std::size_t i = 0; i < runs.size(); ++i) to[i] = average(from[2 * i], from[2 * i + 1]);
}

void stretch(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  for (std::size_t i = 0; i < runs.size(); ++i) to[i] = from[runs[i].first];
}

void copy(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  std::copy_n(from, runs.size(), to);
}

/// Whether every run has so many pixels and begins where the one before ends.
bool areAll(Runs runs, int count) {
  for (std::size_t i = 0; i < runs.size(); ++i)
    if (runs[i] != SourceRun{static_cast<int>(i) * count, count}) return false;
  return true;
}

ScaleColumns chooseScaling(Runs runs, Combining combining) {
  // The order goes from cheap to costly. No runs at all also end here, so the maximum below has
  // something to look at.
  if (areAll(runs, 1)) return copy;
  const int longest = std::ranges::max(runs, {}, &SourceRun::count).count;
  if (longest == 1) return stretch;
  // Indices can't be averaged, so the largest one wins; in one-bit pixels a set one outlives its
  // clear neighbours.
  if (combining == Combining::indices) return shrink<largestOf>;
  if (areAll(runs, 2)) return halveColors;
  return longest == 2 ? shrinkByPairs : shrink<averageOf>;
}

}  // namespace

// The clip must not be empty, as front() and back() of the columns are used. Members are
// initialised in the order of their declaration, so columns_ has to be declared before
// firstColumn_.
ScaledRows::ScaledRows(const EngineContext& c, Combining combining, PixelConversion read,
                       PixelConversion write)
    : source_(c),
      sourceHeight_(heightOf(c.srcMap.bounds)),
      top_(c.clipRect.top),
      combining_(combining),
      read_(std::move(read)),
      write_(std::move(write)),
      rows_(sourceRuns(heightOf(c.srcRectGiven), heightOf(c.dstRectGiven),
                       c.clipRect.top - c.dstRectGiven.top, heightOf(c.clipRect))),
      columns_(sourceRuns(widthOf(c.srcRectGiven), widthOf(c.dstRectGiven),
                          c.clipRect.left - c.dstRectGiven.left, widthOf(c.clipRect))),
      firstColumn_(columns_.front().first),
      firstRow_(c.srcRectGiven.top - c.srcMap.bounds.top) {
  // Runs are made to start at 0, which areAll expects and which keeps clipped columns out of
  // pixels_. From {10, 2} and {12, 2} come {0, 2} and {2, 2}, with 4 pixels to read from column
  // 10.
  for (SourceRun& run : columns_) run.first -= firstColumn_;
  firstColumn_ += c.srcRectGiven.left - c.srcMap.bounds.left;
  scale_ = chooseScaling(columns_, combining);
  pixels_.resize(static_cast<std::size_t>(columns_.back().first + columns_.back().count));
  scaled_.resize(columns_.size());
}

const std::uint32_t* ScaledRows::row(int row) {
  const SourceRun& run = rows_[static_cast<std::size_t>(row - top_)];
  // When stretching, several rows in succession have the same run and cost nothing more.
  if (run == current_) return scaled_.data();
  current_ = run;
  combineRows(run);
  scale_(pixels_.data(), columns_, scaled_.data());
  write_(scaled_.data(), scaled_.size());
  return scaled_.data();
}

void ScaledRows::readRow(int y, std::vector<std::uint32_t>& pixels) {
  source_.read(firstRow_ + y, firstColumn_, firstColumn_ + static_cast<int>(pixels.size()),
               pixels.data());
  read_(pixels.data(), pixels.size());
}

void ScaledRows::combineRows(const SourceRun& run) {
  // Averaging in pairs would give the last row half the weight: 0, 0 and 90 would make 45 and not
  // 30.
  if (run.count > 2 && combining_ == Combining::colors) return averageRows(run);
  readRow(run.first, pixels_);
  const auto combine = combining_ == Combining::colors ? combineInto<average> : combineInto<larger>;
  const int end = run.first + run.count;
  for (int y = run.first + 1; y < end; y += rowsAlike(y, end)) {
    next_.resize(pixels_.size());
    readRow(y, next_);
    combine(pixels_.data(), next_.data(), pixels_.size());
  }
}

void ScaledRows::averageRows(const SourceRun& run) {
  const std::size_t width = pixels_.size();
  // One buffer holds the sums of red, green and blue one after the other, cleared for each run.
  sums_.assign(3 * width, 0);
  std::int32_t* const red = sums_.data();
  std::int32_t* const green = red + width;
  std::int32_t* const blue = green + width;
  const int end = run.first + run.count;
  for (int y = run.first, alike; y < end; y += alike) {
    // Rows that look the same are read once and counted as often as they occur.
    alike = rowsAlike(y, end);
    readRow(y, pixels_);
    addColors(pixels_.data(), width, alike, red, green, blue);
  }
  divideSums(red, green, blue, width, run.count, pixels_.data());
}

/// A wild rectangle may have ten thousands of rows that no pixel memory has: they all look the
/// same.
int ScaledRows::rowsAlike(int y, int end) const {
  const int row = firstRow_ + y;
  // Below the source the rest of the run is alike. Above it the rows up to row 0 are: at row -5
  // with 3 rows left the result is 3. It is at least 1 while y is before end, so the loops move
  // on.
  if (row >= sourceHeight_) return end - y;
  return row < 0 ? std::min(-row, end - y) : 1;
}

}  // namespace lumenfold
