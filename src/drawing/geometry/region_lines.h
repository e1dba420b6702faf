// Regions as their scan lines: read row by row, worked on as sorted lists, written back.
#pragma once

#include <lumenfold/regions.h>

#include <climits>
#include <span>
#include <vector>

namespace lumenfold {

/// Scan lines can't name the coordinate after this one: it is their end mark.
inline constexpr std::int16_t firstLineCoordinate = -32767, lastLineCoordinate = 32766;

/// Ascending columns where membership changes: along a row, or against the row above.
using Columns = std::vector<std::int16_t>;

/// The columns that are in one of the lists only.
void differenceOf(const Columns& a, std::span<const std::int16_t> b, Columns& out);

/// The words after a region's box that its block holds; none of a rectangle.
std::span<std::int16_t> lineWordsOf(ScanRegion** region);

/// A region's scan lines from the top; a rectangle has two. A damaged list ends where it goes
/// wrong. The region's block must not move meanwhile.
class ScanLines {
 public:
  static constexpr int noRow = INT_MAX;

  explicit ScanLines(ScanRegion** region);
  ScanLines(const ScanLines&) = delete;

  int row() const { return row_; }  // noRow after the last line
  std::span<const std::int16_t> changes() const { return changes_; }
  void next();

 private:
  std::int16_t rectangle_[9];
  std::span<const std::int16_t> words_, changes_;
  int row_ = INT_MIN;
};

/// Puts a region together, row by row from the top.
class RegionWriter {
 public:
  /// Rows without changes add nothing.
  void addLine(int row, std::span<const std::int16_t> changes);
  bool isTooLarge() const { return bytes() > largestRegion; }
  /// The region may be one that the lines were read from. An error leaves it empty.
  ErrorCode storeIn(ScanRegion** region) const;

 private:
  static constexpr std::size_t largestRegion = 65534;
  std::size_t bytes() const { return rectangularRegionSize + 2 * (words_.size() + 1); }

  std::vector<std::int16_t> words_;
  std::int16_t left_ = INT16_MAX, right_ = INT16_MIN;
};

/// Every place where a scan line changes membership.
using InversionPoints = std::vector<PointVH>;

InversionPoints inversionPointsOf(ScanRegion** region);

/// Sorts points by row and column; equal ones cancel in pairs.
void normalize(InversionPoints& points);

/// Hands over each row of sorted points with its columns.
template <typename Function>
void forEachRow(const InversionPoints& points, Function function) {
  Columns columns;
  for (auto at = points.begin(); at != points.end();) {
    const std::int16_t row = at->v;
    columns.clear();
    for (; at != points.end() && at->v == row; ++at) columns.push_back(at->h);
    function(row, columns);
  }
}

/// Makes a region of points in any order. What is still open on the last row ends there.
ErrorCode storePoints(InversionPoints points, ScanRegion** region);

/// Makes the region a rectangle; an empty one has the box 0, 0, 0, 0.
ErrorCode storeRectangle(ScanRegion** region, const Rectangle& box);

/// Answers an error, which is the drawing result too, after emptying the destination.
ErrorCode copyRegionContents(ScanRegion** source, ScanRegion** destination);

/// Sets the drawing result for regions that aren't there.
bool isMissing(ScanRegion** region);

}  // namespace lumenfold
