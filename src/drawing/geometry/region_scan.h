// A region row by row: where its spans lie within some columns, and for how many rows they stay.
// Only the scan lines between the region's top and the row in question are read.
#pragma once

#include <lumenfold/regions.h>

#include <span>
#include <vector>

namespace lumenfold {

/// Columns [left, right) of a row.
struct ColumnSpan {
  int left, right;
  friend bool operator==(const ColumnSpan&, const ColumnSpan&) = default;
};

inline constexpr int endlessRows = 0x10000;

class RegionScan {
 public:
  /// The region must not change meanwhile; its block may move.
  RegionScan(ScanRegion** region, int left, int right);

  /// Brings the spans to a row, which may lie above or below the last one. Answers how many rows,
  /// this one included, have the same spans when going on down, or up.
  int stepTo(int row, bool upward = false);

  std::span<const ColumnSpan> spans() const { return spans_; }

 private:
  const std::int16_t* lines() const;
  bool hasNextLine() const;
  int nextRow() const { return lines()[next_]; }
  std::size_t toggleLine(std::size_t line);
  void findSpans();

  ScanRegion** region_;
  int left_, right_;
  std::size_t wordCount_;               // of scan lines, limited to what the handle holds
  std::size_t next_ = 0;                // the first scan line that isn't taken in
  std::vector<std::size_t> taken_;      // scan lines that are, top down
  std::vector<std::int16_t> edges_;     // where membership changes along the row, ascending
  std::vector<std::int16_t> newEdges_;  // kept for its memory
  std::vector<ColumnSpan> spans_;
};

inline bool isRectangular(ScanRegion** region) {
  return !region || (*region)->size <= rectangularRegionSize;
}

/// What the regions leave of a rectangle that lies within their boxes; null regions are wide open.
enum class ClipKind { nothing = -1, rectangular = 0, complex = 1 };

/// Narrows the rectangle when what is left of it is one.
ClipKind classifyClip(std::span<ScanRegion** const> regions, Rectangle& rectangle);

}  // namespace lumenfold
