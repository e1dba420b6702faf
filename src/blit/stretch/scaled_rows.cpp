/*
 * Scales source rows to the destination's size, one clipped row at a time. The constructor works
 * out which source pixels fall to each drawn row and column, trims these runs to the image and
 * picks one function for the columns. For a row, the source rows of its run are read, converted
 * and combined first, then the columns are scaled, and the result is converted for the caller. The
 * buffers are reused, so a returned row holds only until a call that needs another run.
 */
#include "blit/stretch/scaled_rows.h"

#include <algorithm>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {
namespace {

/// Each component half-way between two colours, rounded up.
constexpr std::uint32_t average(std::uint32_t a, std::uint32_t b) {
  // Works on all three components at once. The mask drops each lowest bit, which the shift would
  // otherwise push into the component below. For 1 and 4 the or is 5, the masked half of the xor
  // 2, and the result 3, which is 2.5 rounded up.
  return ((a | b) - (((a ^ b) & 0xFEFEFE) >> 1)) & 0xFFFFFF;
}

/// Rounded means of components. The extra half keeps a quotient that is whole from falling below
/// it; numbers of 32 bits are exact enough for a few thousand components.
template <typename Real>
class Mean {
 public:
  // Half the count rounds to the nearest: of 3 components with sum 5, (5 + 1 + 0.5) / 3 is cut to
  // 2; with sum 4 it is 1.
  explicit Mean(int count)
      : count_(count),
        reciprocal_(Real{1} / static_cast<Real>(count)),
        rounding_(static_cast<Real>(count / 2) + Real{0.5}) {}

  int count() const { return count_; }
  std::uint32_t color(std::int32_t red, std::int32_t green, std::int32_t blue) const {
    return static_cast<std::uint32_t>(of(red) << 16 | of(green) << 8 | of(blue));
  }

 private:
  std::int32_t of(std::int32_t sum) const {
    return static_cast<std::int32_t>((static_cast<Real>(sum) + rounding_) * reciprocal_);
  }

  int count_;
  Real reciprocal_, rounding_;
};

/// Takes another row in.
template <auto Combine>
void combineInto(std::uint32_t* row, const std::uint32_t* other, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) row[i] = Combine(row[i], other[i]);
}

constexpr std::uint32_t larger(std::uint32_t a, std::uint32_t b) { return a > b ? a : b; }

/// Sums of 32 bits hold the components of any number of rows.
struct ColorSums {
  std::int32_t *red, *green, *blue;

  void add(const std::uint32_t* colors, std::size_t count) const {
    for (std::size_t i = 0; i < count; ++i) {
      red[i] += colors[i] >> 16 & 0xFF;
      green[i] += colors[i] >> 8 & 0xFF;
      blue[i] += colors[i] & 0xFF;
    }
  }

  template <typename Real>
  void average(const Mean<Real>& mean, std::size_t count, std::uint32_t* colors) const {
    const Mean<Real> local = mean;  // a local copy: the colours can't change it
    for (std::size_t i = 0; i < count; ++i) colors[i] = local.color(red[i], green[i], blue[i]);
  }
};

using Runs = std::span<const SourceRun>;

void shrinkIndices(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  for (const SourceRun& run : runs)
    *to++ = *std::max_element(from + run.first, from + run.first + run.count);
}

void shrinkColors(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  // The reciprocal is worked out again only where a run's length differs from the one before.
  Mean<double> mean(runs.front().count);
  for (const SourceRun& run : runs) {
    if (run.count != mean.count()) mean = Mean<double>(run.count);
    std::int32_t red = 0, green = 0, blue = 0;
    for (const std::uint32_t* color = from + run.first; color != from + run.first + run.count;
         ++color) {
      red += *color >> 16 & 0xFF;
      green += *color >> 8 & 0xFF;
      blue += *color & 0xFF;
    }
    *to++ = mean.color(red, green, blue);
  }
}

/// For runs of one or two; one colour is the average of itself.
void shrinkByPairs(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  for (const SourceRun& run : runs)
    *to++ = average(from[run.first], from[run.first + run.count - 1]);
}

void halveColors(const std::uint32_t* from, Runs runs, std::uint32_t* to) {
  // Takes the runs' places for granted: run i begins at 2 * i, as areAll has made sure.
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

// The order matters, as later choices rely on what earlier tests have ruled out. Indices leave
// before any averaging, since a mean of indices may name an unrelated colour.
ScaleColumns chooseScaling(Runs runs, Combining combining) {
  if (areAll(runs, 1)) return copy;
  const int longest = std::ranges::max(runs, {}, &SourceRun::count).count;
  if (longest == 1) return stretch;
  if (combining == Combining::indices) return shrinkIndices;
  if (areAll(runs, 2)) return halveColors;
  return longest == 2 ? shrinkByPairs : shrinkColors;
}

/// The same runs in the image's own pixels. A selection that begins at `start` may reach beyond
/// them, where there is nothing to combine.
std::vector<SourceRun> withinImage(std::vector<SourceRun> runs, int start, int extent) {
  for (SourceRun& run : runs) {
    // At least one pixel is left to a run, so long as the image isn't empty: with start -2, a run
    // of 4 from 0 becomes 2 pixels from 0, and a run of 1 becomes the edge pixel 0.
    const int end = std::clamp(start + run.first + run.count, 1, extent);
    run.first = std::clamp(start + run.first, 0, end - 1);
    run.count = end - run.first;
  }
  return runs;
}

}  // namespace

ScaledRows::ScaledRows(const EngineContext& c, Combining combining, PixelConversion read,
                       PixelConversion write)
    : source_(c),
      top_(c.clipRect.top),
      combining_(combining),
      read_(std::move(read)),
      write_(std::move(write)),
      rows_(withinImage(sourceRuns(heightOf(c.srcRectGiven), heightOf(c.dstRectGiven),
                                   c.clipRect.top - c.dstRectGiven.top, heightOf(c.clipRect)),
                        c.srcRectGiven.top - c.srcMap.bounds.top, heightOf(c.srcMap.bounds))),
      columns_(withinImage(sourceRuns(widthOf(c.srcRectGiven), widthOf(c.dstRectGiven),
                                      c.clipRect.left - c.dstRectGiven.left, widthOf(c.clipRect)),
                           c.srcRectGiven.left - c.srcMap.bounds.left, widthOf(c.srcMap.bounds))),
      firstColumn_(columns_.front().first) {
  // Runs now count from the first pixel read. This has to precede chooseScaling, since copy and
  // halveColors start at 0.
  for (SourceRun& run : columns_) run.first -= firstColumn_;
  scale_ = chooseScaling(columns_, combining);
  // The runs ascend, so the last one's end is the width to read.
  pixels_.resize(static_cast<std::size_t>(columns_.back().first + columns_.back().count));
  scaled_.resize(columns_.size());
}

const std::uint32_t* ScaledRows::row(int row) {
  const SourceRun& run = rows_[static_cast<std::size_t>(row - top_)];
  // current_ starts with a count of 0, which no trimmed run has, so the first call does work its
  // row.
  if (run == current_) return scaled_.data();
  current_ = run;
  combineRows(run);
  scale_(pixels_.data(), columns_, scaled_.data());
  write_(scaled_.data(), scaled_.size());
  return scaled_.data();
}

void ScaledRows::readRow(int y, std::vector<std::uint32_t>& pixels) {
  source_.read(y, firstColumn_, firstColumn_ + static_cast<int>(pixels.size()), pixels.data());
  read_(pixels.data(), pixels.size());
}

void ScaledRows::combineRows(const SourceRun& run) {
  // Averaging pair by pair would weigh three rows as 1/4, 1/4 and 1/2, so more than two are
  // summed.
  if (run.count > 2 && combining_ == Combining::colors) return averageRows(run);
  readRow(run.first, pixels_);
  // From here on colours have at most two rows, while the larger index can be taken over any
  // number in turn.
  const auto combine = combining_ == Combining::colors ? combineInto<average> : combineInto<larger>;
  const int end = run.first + run.count;
  for (int y = run.first + 1; y < end; ++y) {
    next_.resize(pixels_.size());
    readRow(y, next_);
    combine(pixels_.data(), next_.data(), pixels_.size());
  }
}

void ScaledRows::averageRows(const SourceRun& run) {
  const std::size_t width = pixels_.size();
  // Three planes of sums, one for each component, emptied for each run.
  sums_.assign(3 * width, 0);
  const ColorSums sums{sums_.data(), sums_.data() + width, sums_.data() + 2 * width};
  const int end = run.first + run.count;
  for (int y = run.first; y < end; ++y) {
    readRow(y, pixels_);
    sums.add(pixels_.data(), width);
  }
  // A float holds whole numbers exactly up to 2^24, and 4096 rows of 255 add up to just 1,044,480.
  constexpr int fewRows = 4096;
  if (run.count <= fewRows) {
    sums.average(Mean<float>(run.count), width, pixels_.data());
  } else {
    sums.average(Mean<double>(run.count), width, pixels_.data());
  }
}

}  // namespace lumenfold
