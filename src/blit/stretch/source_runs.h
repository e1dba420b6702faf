// Which source pixels make a destination pixel when a picture changes its size. Rows and columns
// are alike: each axis has its own ratio.
#pragma once

#include <vector>

namespace lumenfold {

/// Neighbouring source pixels that are drawn as one.
struct SourceRun {
  int first, count;
  bool operator==(const SourceRun&) const = default;
};

/// The runs of `count` destination pixels behind the first `skipped` ones, which are clipped. Both
/// extents are those of the whole picture. Pixels that are drawn more than once repeat their run.
std::vector<SourceRun> sourceRuns(int sourceExtent, int destinationExtent, int skipped, int count);

}  // namespace lumenfold
