#include "blit/stretch/source_runs.h"

#include <cstdint>

namespace lumenfold {
namespace {

/// The balance between both axes: a source pixel adds twice the destination's extent, a drawn pixel
/// takes away twice the source's. What is above zero can be drawn.
struct Balance {
  std::int64_t value;
  int sourcePixel;
};

/// As it stands behind the clipped pixels, without walking over them.
Balance startBehind(int skipped, std::int64_t source, std::int64_t destination) {
  const std::int64_t start = destination < source ? destination - 2 * source : -source;
  if (skipped == 0) return {start, 0};
  const std::int64_t owed = start + (1 - skipped) * 2 * source;
  std::int64_t pixels = (2 * destination - owed - 1) / (2 * destination);
  std::int64_t value = owed - 2 * source + 2 * destination * pixels;
  if (value > 0) {
    --pixels;
    value -= 2 * destination;
  }
  return {value, static_cast<int>(pixels)};
}

}  // namespace

std::vector<SourceRun> sourceRuns(int sourceExtent, int destinationExtent, int skipped, int count) {
  std::vector<SourceRun> runs;
  runs.reserve(static_cast<std::size_t>(count));
  auto [balance, next] = startBehind(skipped, sourceExtent, destinationExtent);
  while (std::ssize(runs) < count) {
    SourceRun run{next, 0};
    do {
      ++run.count;
      balance += 2 * std::int64_t{destinationExtent};
    } while (balance <= 0);
    next += run.count;
    do {
      runs.push_back(run);
      balance -= 2 * std::int64_t{sourceExtent};
    } while (balance >= 0 && std::ssize(runs) < count);
  }
  return runs;
}

}  // namespace lumenfold
