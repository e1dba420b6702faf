/*
 * Turns region records into ascending lists of changing columns, and such lists back into records.
 * ScanLines walks a record's words row by row, RegionWriter gathers rows and stores them, and the
 * point functions go through both. A line lists the columns that differ from the row above, so
 * applying differenceOf line after line gives the full row. Rows go to the writer from the top
 * down, and storeIn comes last.
 */
#include "drawing/geometry/region_lines.h"

#include <lumenfold/memory.h>

#include <algorithm>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/drawing_state.h"

namespace lumenfold {

void differenceOf(const Columns& a, std::span<const std::int16_t> b, Columns& out) {
  // Both lists must ascend, and out must be neither of them, as it is resized while they are still
  // to be read. {10, 20} against {20, 30} leaves {10, 30}.
  out.resize(a.size() + b.size());
  const auto end =
      std::set_symmetric_difference(a.begin(), a.end(), b.begin(), b.end(), out.begin());
  out.erase(end, out.end());
}

// ---- Reading -----------------------------------------------------------------------------------

/// What a region's record holds: its size, unless its block is smaller.
static std::size_t sizeOf(ScanRegion** region) {
  const std::size_t size = (*region)->size;
  if (size <= rectangularRegionSize) return rectangularRegionSize;
  const auto held = static_cast<std::size_t>(GetHandleLength(asHandle(region)));
  return std::clamp<std::size_t>(held, rectangularRegionSize, size);
}

std::span<std::int16_t> lineWordsOf(ScanRegion** region) {
  return {(*region)->lines, (sizeOf(region) - rectangularRegionSize) / 2};
}

ScanLines::ScanLines(ScanRegion** region) {
  if ((*region)->size > rectangularRegionSize) {
    words_ = lineWordsOf(region);
  } else if (const Rectangle& box = (*region)->box; !isEmpty(box)) {
    // 32767 is the end mark, so an edge there is pulled in to 32766; otherwise the line would seem
    // to end early.
    const std::int16_t right = std::min(box.right, lastLineCoordinate);
    const std::int16_t bottom = std::min(box.bottom, lastLineCoordinate);
    const std::int16_t lines[] = {box.top,  box.left, right,         endOfScanLine, bottom,
                                  box.left, right,    endOfScanLine, endOfScanLine};
    std::ranges::copy(lines, rectangle_);
    words_ = rectangle_;
  }
  next();
}

void ScanLines::next() {
  changes_ = {};
  // An equal row passes, but a smaller one ends the list. Every word is below noRow, so further
  // calls stay at the end.
  if (words_.empty() || words_[0] == endOfScanLine || words_[0] < row_) {
    row_ = noRow;
    return;
  }
  row_ = words_[0];
  words_ = words_.subspan(1);
  const auto end = std::ranges::find(words_, endOfScanLine);
  changes_ = {words_.begin(), end};
  words_ = {end == words_.end() ? end : end + 1, words_.end()};
}

// ---- Writing -----------------------------------------------------------------------------------

/// Makes room for a record. Whatever its size field says, only the block's own length counts; an
/// error empties the region.
static ErrorCode resizeRegion(ScanRegion** region, std::size_t size) {
  if (size <= rectangularRegionSize && (*region)->size <= rectangularRegionSize) return noError;
  ResizeHandle(asHandle(region), static_cast<std::int32_t>(size));
  const ErrorCode error = GetMemoryErrorWord();
  if (error == noError) return noError;
  (*region)->size = rectangularRegionSize;
  (*region)->box = {};
  setDrawingError(error);
  return error;
}

void RegionWriter::addLine(int row, std::span<const std::int16_t> changes) {
  if (changes.empty() || isTooLarge()) return;
  words_.push_back(static_cast<std::int16_t>(row));
  words_.insert(words_.end(), changes.begin(), changes.end());
  words_.push_back(endOfScanLine);
  // Changes must ascend, as the first and last columns stand for the whole line's extent.
  left_ = std::min(left_, changes.front());
  right_ = std::max(right_, changes.back());
}

ErrorCode RegionWriter::storeIn(ScanRegion** region) const {
  constexpr std::size_t rectangleWords = 8;
  if (isTooLarge()) {
    storeRectangle(region, {});
    setDrawingError(regionTooComplexError);
    return regionTooComplexError;
  }
  if (words_.size() < rectangleWords) return storeRectangle(region, {});
  // The search skips the final end mark and stops at the one before; the last line starts after
  // it. For 2, 3, 9, end, 5, 3, 9, end the mark at index 3 gives lastLine 4, so the bottom is 5.
  const std::size_t lastLine =
      words_.rend() - std::find(words_.rbegin() + 1, words_.rend(), endOfScanLine);
  const Rectangle box{words_[0], left_, words_[lastLine], right_};
  if (words_.size() == rectangleWords) return storeRectangle(region, box);

  if (const ErrorCode error = resizeRegion(region, bytes())) return error;
  ScanRegion& record = **region;
  record.size = static_cast<std::uint16_t>(bytes());
  record.box = box;
  std::ranges::copy(words_, record.lines);
  // The list closes with a second mark, the extra word that bytes() counts.
  record.lines[words_.size()] = endOfScanLine;
  return noError;
}

ErrorCode storeRectangle(ScanRegion** region, const Rectangle& given) {
  const Rectangle box = isEmpty(given) ? Rectangle{} : given;
  if (const ErrorCode error = resizeRegion(region, rectangularRegionSize)) return error;
  (*region)->size = rectangularRegionSize;
  (*region)->box = box;
  return noError;
}

ErrorCode copyRegionContents(ScanRegion** source, ScanRegion** destination) {
  if (source == destination) return noError;
  const std::size_t size = sizeOf(source);
  if (const ErrorCode error = resizeRegion(destination, size)) return error;
  // Both handles are looked up after the resize, which may move blocks. The size field is then
  // corrected, since the source's may claim more than was copied.
  std::memcpy(static_cast<void*>(*destination), *source, size);
  (*destination)->size = static_cast<std::uint16_t>(size);
  return noError;
}

bool isMissing(ScanRegion** region) {
  if (region && *region) return false;
  setDrawingError(nullRegionError);
  return true;
}

// ---- Points ------------------------------------------------------------------------------------

InversionPoints inversionPointsOf(ScanRegion** region) {
  InversionPoints points;
  for (ScanLines lines(region); lines.row() != ScanLines::noRow; lines.next())
    for (const std::int16_t column : lines.changes())
      points.push_back({static_cast<std::int16_t>(lines.row()), column});
  return points;
}

void normalize(InversionPoints& points) {
  // Adding 0x8000 moves columns to 0 to 65535, so negative ones sort first within their row: in
  // row 1, column -1 gives 98303 and column 0 gives 98304. The highest key just fits an int.
  std::ranges::sort(points, {}, [](PointVH p) { return p.v * 0x10000 + (p.h + 0x8000); });
  auto end = points.begin();
  for (const PointVH point : points) {
    // Three equal points leave one: kept, dropped, kept.
    if (end != points.begin() && end[-1] == point) {
      --end;
    } else {
      *end++ = point;
    }
  }
  points.erase(end, points.end());
}

ErrorCode storePoints(InversionPoints points, ScanRegion** region) {
  normalize(points);
  RegionWriter writer;
  Columns open, next;
  forEachRow(points, [&](int row, const Columns& changes) {
    const bool isLast = row == points.back().v;
    // Here open still holds the columns of the row above, so writing all of them closes every
    // span. With 2 and 8 opened in row 0 and only 2 given in row 5, row 5 still gets 2 and 8.
    writer.addLine(row, isLast ? open : changes);
    differenceOf(open, changes, next);
    std::swap(open, next);
  });
  return writer.storeIn(region);
}

}  // namespace lumenfold
