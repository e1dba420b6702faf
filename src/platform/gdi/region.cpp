/*
 * Keeps a region as bands of rectangles: those in a band share top and bottom and go from left to
 * right, and the bands go downwards without overlap. Combining two regions cuts the plane at their
 * edges, decides cell by cell what belongs to the result, and joins neighbours again. The band
 * lookup, the box and the kind rely on that form, so a change to the rectangles has to keep it.
 */
#include <algorithm>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {
namespace {

bool belongs(bool inFirst, bool inSecond, std::int32_t how) {
  switch (how) {
    case RGN_AND:
      return inFirst && inSecond;
    case RGN_OR:
      return inFirst || inSecond;
    case RGN_XOR:
      return inFirst != inSecond;
    case RGN_DIFF:
      return inFirst && !inSecond;
    default:
      return inFirst;
  }
}

void sortOut(std::vector<std::int32_t>& edges) {
  std::sort(edges.begin(), edges.end());
  edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
}

/// A region's rectangles between two of its edges, from left to right.
std::span<const RECT> bandAt(std::span<const RECT> rectangles, std::int32_t top) {
  // The first rectangle that ends below `top` is in the only band that can hold it. If that one
  // starts further down, `top` lies in a gap.
  const auto first = std::find_if(rectangles.begin(), rectangles.end(),
                                  [top](const RECT& r) { return r.bottom > top; });
  if (first == rectangles.end() || first->top > top) return {};
  const auto last =
      std::find_if(first, rectangles.end(), [first](const RECT& r) { return r.top != first->top; });
  return {first, last};
}

// Right edges lie outside. It is enough to ask for a column's left edge, as no edge of either band
// lies within a column.
bool covers(std::span<const RECT> band, std::int32_t x) {
  return std::any_of(band.begin(), band.end(),
                     [x](const RECT& r) { return r.left <= x && x < r.right; });
}

}  // namespace

Region Region::combine(const Region& first, const Region& second, std::int32_t how) {
  // With an empty second region, OR, XOR and DIFF leave the first as it is; only AND empties it.
  if (how == RGN_COPY || second.rectangles_.empty()) return how == RGN_AND ? Region() : first;
  if (how == RGN_AND && first.rectangles_.size() == 1 && second.rectangles_.size() == 1)
    return Region(intersect(first.rectangles_[0], second.rectangles_[0]));
  std::vector<std::int32_t> rows, columns;
  for (const Region* region : {&first, &second})
    for (const RECT& r : region->rectangles_) rows.insert(rows.end(), {r.top, r.bottom});
  sortOut(rows);

  Region result;
  std::vector<RECT>& found = result.rectangles_;
  std::size_t above = 0;  // where the band above begins
  // {0,0,10,10} OR {5,5,15,15} has the rows 0, 5, 10 and 15 and yields {0,0,10,5}, {0,5,15,10} and
  // {5,10,15,15}.
  for (std::size_t i = 0; i + 1 < rows.size(); ++i) {
    const auto a = bandAt(first.rectangles_, rows[i]), b = bandAt(second.rectangles_, rows[i]);
    columns.clear();
    for (const auto& band : {a, b})
      for (const RECT& r : band) columns.insert(columns.end(), {r.left, r.right});
    sortOut(columns);
    const std::size_t start = found.size();
    for (std::size_t j = 0; j + 1 < columns.size(); ++j) {
      if (!belongs(covers(a, columns[j]), covers(b, columns[j]), how)) continue;
      if (found.size() > start && found.back().right == columns[j])
        found.back().right = columns[j + 1];
      else
        found.push_back({columns[j], rows[i], columns[j + 1], rows[i + 1]});
    }
    const std::size_t count = found.size() - start;
    // A strip with the same spans as the band it touches only lengthens that band: {0,0,10,10}
    // DIFF {20,5,30,8} is cut into three strips, yet stays one rectangle and so a SIMPLEREGION.
    // The counts are compared first, which keeps found[above] within the vector.
    const bool continues = count > 0 && start - above == count && found[above].bottom == rows[i] &&
                           std::equal(found.begin() + static_cast<std::ptrdiff_t>(above),
                                      found.begin() + static_cast<std::ptrdiff_t>(start),
                                      found.begin() + static_cast<std::ptrdiff_t>(start),
                                      [](const RECT& x, const RECT& y) {
                                        return x.left == y.left && x.right == y.right;
                                      });
    if (!continues) {
      above = start;
      continue;
    }
    for (std::size_t j = above; j < start; ++j) found[j].bottom = rows[i + 1];
    found.resize(start);
  }
  return result;
}

RECT Region::box() const {
  if (rectangles_.empty()) return {};
  RECT box = rectangles_.front();
  for (const RECT& r : rectangles_) {
    box.left = std::min(box.left, r.left);
    box.right = std::max(box.right, r.right);
  }
  // The first band is the highest and the last the lowest, so only left and right need the loop.
  box.bottom = rectangles_.back().bottom;
  return box;
}

std::int32_t Region::kind() const {
  if (rectangles_.empty()) return NULLREGION;
  return rectangles_.size() == 1 ? SIMPLEREGION : COMPLEXREGION;
}

void Region::offset(std::int32_t x, std::int32_t y) {
  for (RECT& r : rectangles_) r = {r.left + x, r.top + y, r.right + x, r.bottom + y};
}

}  // namespace lumenfold::platform
