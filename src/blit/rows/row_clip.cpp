/*
 * Works out which columns of a row may be drawn. spansOf starts with the clip rectangle's columns,
 * narrows them by each region that isn't a rectangle and then by the mask's set pixels, with
 * intersectSpans doing each step. It remembers for which rows the result holds, so neighbouring
 * rows can be answered without new work. The returned view is of a member that the next computed
 * row overwrites.
 */
#include "blit/rows/row_clip.h"

#include <algorithm>
#include <bit>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

void intersectSpans(std::vector<ColumnSpan>& spans, std::span<const ColumnSpan> others) {
  if (others.size() == 1) {  // the commonest case needs no second list
    const ColumnSpan only = others[0];
    std::size_t kept = 0;
    for (const ColumnSpan& span : spans) {
      const int left = std::max(span.left, only.left), right = std::min(span.right, only.right);
      // Writing in place is possible because `kept` never passes the span being read.
      if (left < right) spans[kept++] = {left, right};
    }
    spans.resize(kept);
    return;
  }
  std::vector<ColumnSpan> result;
  for (std::size_t a = 0, b = 0; a < spans.size() && b < others.size();) {
    const int left = std::max(spans[a].left, others[b].left);
    const int right = std::min(spans[a].right, others[b].right);
    if (left < right) result.push_back({left, right});
    // The span that ends first can meet nothing further, so it is the one to leave. {0,10},{20,30}
    // with {5,22},{28,40} gives {5,10},{20,22},{28,30}.
    if (spans[a].right < others[b].right) {
      ++a;
    } else {
      ++b;
    }
  }
  spans = std::move(result);
}

RowClip::RowClip(const EngineContext& context)
    : clip_(context.clipRect), lastRow_(context.clipRect.top), hasMask_(context.hasMask) {
  if (context.regionKind != 0) {
    // Rectangular regions get no scan, so the clip rectangle must already account for them.
    for (ScanRegion** region : context.regions)
      if (!isRectangular(region)) regions_.emplace_back(region, clip_.left, clip_.right);
  }
  if (!hasMask_) return;
  maskRows_ = pixelRowsOf(context.maskMap);
  maskBounds_ = context.maskMap.bounds;
  maskDown_ = context.maskRect.top - context.dstRect.top;
  maskRight_ = context.maskRect.left - context.dstRect.left;
}

std::span<const ColumnSpan> RowClip::spansOf(int row) {
  if (row >= firstValid_ && row < endValid_) return spans_;
  spans_.clear();
  // Valid for this row alone until more is known; rows outside the clip rectangle and masked rows
  // stay that way.
  firstValid_ = row;
  endValid_ = row + 1;
  if (row < clip_.top || row >= clip_.bottom) return spans_;
  const bool upward = row < lastRow_;
  lastRow_ = row;
  int rows = endlessRows;
  spans_.push_back({clip_.left, clip_.right});
  for (RegionScan& region : regions_) {
    // The spans hold only as long as those of each region do, hence the minimum.
    rows = std::min(rows, region.stepTo(row, upward));
    intersectSpans(spans_, region.spans());
  }
  if (hasMask_) {
    clipByMask(row);
  } else if (upward) {
    // The rows counted include this one and lie in the direction of travel: with row 50 and 4
    // rows, going up covers 47 to 50, going down 50 to 53.
    firstValid_ = std::max<int>(row - rows + 1, clip_.top);
  } else {
    endValid_ = std::min<int>(row + rows, clip_.bottom);
  }
  return spans_;
}

void RowClip::clipByMask(int row) {
  // If the mask has no such row, the list stays empty and the intersection at the end clears the
  // spans.
  maskSpans_.clear();
  const int maskRow = row + maskDown_;
  if (maskRow >= maskBounds_.top && maskRow < maskBounds_.bottom && !spans_.empty()) {
    // Only the stretch from the first span to the last is read, in the mask's own columns.
    const int left = std::max<int>(spans_.front().left + maskRight_, maskBounds_.left);
    const int right = std::min<int>(spans_.back().right + maskRight_, maskBounds_.right);
    const WordGrid grid{maskBounds_.left, 0};
    const int firstWord = grid.wordOf(left), words = grid.wordsEnd(right) - firstWord;
    if (left < right) {
      maskWords_.resize(static_cast<std::size_t>(words));
      maskRows_.read(maskRow - maskBounds_.top, firstWord, maskWords_.size(), maskWords_.data());
    }
    const auto wordStart = [&](int word) { return maskBounds_.left + (firstWord + word) * 32; };
    // Looks for the next set pixel, then for the next clear one.
    const auto findNext = [&](int column, std::uint32_t invert) {
      // The shift drops the pixels left of `column`, and later words are taken whole. The leftmost
      // pixel is the top bit, so the count of leading zeros is its distance from the word's start.
      // The minimum guards against bits found past `right`.
      for (int word = (column - wordStart(0)) / 32; column < right; column = wordStart(++word)) {
        const std::uint32_t rest = (maskWords_[static_cast<std::size_t>(word)] ^ invert) &
                                   ~0u >> (column - wordStart(word));
        if (rest != 0) return std::min(wordStart(word) + std::countl_zero(rest), right);
      }
      return right;
    };
    for (int column = left; column < right;) {
      const int from = findNext(column, 0);
      column = findNext(from, ~0u);
      // Both searches give `right` when nothing is left, and then no span is added. Subtracting
      // maskRight_ leads back to destination columns.
      if (from < column) maskSpans_.push_back({from - maskRight_, column - maskRight_});
    }
  }
  intersectSpans(spans_, maskSpans_);
}

}  // namespace lumenfold
