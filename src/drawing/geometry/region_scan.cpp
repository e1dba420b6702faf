/*
 * Keeps the edges of one row of a region and brings them to another row, downwards or upwards; the
 * clip test uses this to tell whether a clip is a plain rectangle. Each scan line toggles edges,
 * so applying it once takes it in and applying it again takes it out. The lines taken in form a
 * stack of offsets, which stay right when the block moves. Spans are worked out again only after
 * edges change.
 */
#include "drawing/geometry/region_scan.h"

#include <lumenfold/memory.h>

#include <algorithm>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

RegionScan::RegionScan(ScanRegion** region, int left, int right)
    : region_(region), left_(left), right_(right) {
  const std::int32_t held =
      std::min<std::int32_t>(GetHandleLength(asHandle(region)), (*region)->size);
  // No words at all stand for a rectangle, which stepTo answers from the box.
  wordCount_ = held > rectangularRegionSize ? (held - rectangularRegionSize) / 2 : 0;
}

const std::int16_t* RegionScan::lines() const { return (*region_)->lines; }

bool RegionScan::hasNextLine() const { return next_ < wordCount_ && nextRow() != endOfScanLine; }

/// Takes a scan line in, or out again. Answers where the next one begins.
std::size_t RegionScan::toggleLine(std::size_t line) {
  const std::int16_t* const words = lines();
  newEdges_.clear();
  // A point that is there twice changes nothing; points outside the columns count at their ends.
  const auto add = [this](std::int16_t h) {
    if (!newEdges_.empty() && newEdges_.back() == h) {
      newEdges_.pop_back();
    } else {
      newEdges_.push_back(h);
    }
  };
  std::size_t at = line + 1, old = 0;
  for (; at < wordCount_ && words[at] != endOfScanLine; ++at) {
    // With columns 0 to 100, a span from -20 to 40 becomes 0 to 40, and one from -20 to -5 becomes
    // two points at 0, which cancel.
    const auto h = static_cast<std::int16_t>(std::clamp<int>(words[at], left_, right_));
    while (old < edges_.size() && edges_[old] <= h) add(edges_[old++]);
    add(h);
  }
  while (old < edges_.size()) add(edges_[old++]);
  std::swap(edges_, newEdges_);
  return at + 1;
}

void RegionScan::findSpans() {
  spans_.clear();
  int end = left_;  // a damaged region may list its points in any order
  for (std::size_t i = 0; i + 1 < edges_.size(); i += 2) {
    const int left = std::max<int>(edges_[i], end);
    if (left >= edges_[i + 1]) continue;
    end = edges_[i + 1];
    spans_.push_back({left, end});
  }
}

int RegionScan::stepTo(int row, bool upward) {
  if (wordCount_ == 0) {  // a rectangle
    const Rectangle box = (*region_)->box;
    spans_.clear();
    const int left = std::max<int>(left_, box.left), right = std::min<int>(right_, box.right);
    if (row >= box.top && row < box.bottom && left < right) spans_.push_back({left, right});
    if (upward) {
      // In a box with top 10 and bottom 20, row 25 is as empty as rows 20 to 24, which makes 6
      // rows.
      return row >= box.bottom ? row - box.bottom + 1
             : row >= box.top  ? row - box.top + 1
                               : endlessRows;
    }
    return row < box.top ? box.top - row : row < box.bottom ? box.bottom - row : endlessRows;
  }
  bool changed = false;
  // At most one of the two loops has work: a line just taken in is not below the row.
  while (hasNextLine() && nextRow() <= row) {
    taken_.push_back(next_);
    next_ = toggleLine(next_);
    changed = true;
  }
  while (!taken_.empty() && lines()[taken_.back()] > row) {
    next_ = taken_.back();
    toggleLine(next_);
    taken_.pop_back();
    changed = true;
  }
  if (changed) findSpans();
  // The last line taken in is at or above the row and the next one is below it, so the answer is
  // at least 1 and callers' loops move on.
  if (upward) return taken_.empty() ? endlessRows : row - lines()[taken_.back()] + 1;
  return hasNextLine() ? nextRow() - row : endlessRows;
}

static ClipKind classifyRegion(ScanRegion** region, Rectangle& rectangle) {
  RegionScan scan(region, rectangle.left, rectangle.right);
  int row = rectangle.top + scan.stepTo(rectangle.top);
  // A copy, because the next stepTo rewrites the spans.
  const std::vector<ColumnSpan> first(scan.spans().begin(), scan.spans().end());
  if (first.size() > 1) return ClipKind::complex;
  while (row < rectangle.bottom) {
    const int rows = scan.stepTo(row);
    if (!std::ranges::equal(scan.spans(), first)) return ClipKind::complex;
    row += rows;
  }
  if (first.empty()) return ClipKind::nothing;
  rectangle.left = static_cast<std::int16_t>(first[0].left);
  rectangle.right = static_cast<std::int16_t>(first[0].right);
  return ClipKind::rectangular;
}

ClipKind classifyClip(std::span<ScanRegion** const> regions, Rectangle& rectangle) {
  if (isEmpty(rectangle)) return ClipKind::nothing;
  ScanRegion** complex = nullptr;
  for (ScanRegion** region : regions) {
    // The rectangle lies within their boxes already, so rectangular regions take nothing off it.
    if (isRectangular(region)) continue;
    // Two irregular regions count as complex without a look at what they share.
    if (complex) return ClipKind::complex;
    complex = region;
  }
  return complex ? classifyRegion(complex, rectangle) : ClipKind::rectangular;
}

}  // namespace lumenfold
