/*
 * Combines two regions by a set operation, or compares them. Boxes and equality are tried first;
 * when they don't settle the result, both operands are walked together row by row, and a test of
 * membership in each decides what belongs to the result. The rows are gathered in a RegionWriter
 * and stored at the end, so the result may be one of the operands.
 */
#include "drawing/geometry/region_sets.h"

#include <algorithm>

#include "drawing/geometry/mapping.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/ports/drawing_state.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

/// A row of the result: where `inside` changes as the operands' rows do.
template <typename Inside>
void combineRows(const Columns& a, const Columns& b, Inside inside, Columns& out) {
  out.clear();
  bool inA = false, inB = false, was = false;
  // Both lists must ascend. For 2, 8 and 5, 12 an intersection is false at 2, true at 5 and false
  // from 8 on, so out gets 5, 8.
  for (auto i = a.begin(), j = b.begin(); i != a.end() || j != b.end();) {
    const std::int16_t column = i == a.end() ? *j : j == b.end() ? *i : std::min(*i, *j);
    // A column in both lists moves both on, so it gives one change at most.
    if (i != a.end() && *i == column) {
      inA = !inA;
      ++i;
    }
    if (j != b.end() && *j == column) {
      inB = !inB;
      ++j;
    }
    if (inside(inA, inB) != was) {
      was = !was;
      out.push_back(column);
    }
  }
}

constexpr std::size_t usualColumns = 16;  // along a row; more take further memory

/// Only rows where an operand changes are looked at, and only changes of the result are written.
template <typename Inside>
void mergeScanLines(ScanRegion** a, ScanRegion** b, Inside inside, RegionWriter& writer) {
  ScanLines linesA(a), linesB(b);
  Columns rowA, rowB, result, above, changes;
  for (Columns* list : {&rowA, &rowB, &result, &above, &changes}) list->reserve(usualColumns);
  const auto takeIn = [&changes](ScanLines& lines, int row, Columns& columns) {
    // A row may be listed twice, and then both its lines toggle columns.
    for (; lines.row() == row; lines.next()) {
      differenceOf(columns, lines.changes(), changes);
      std::swap(columns, changes);
    }
  };
  // Stops early once the result is too large; storeIn then reports the error.
  while (!writer.isTooLarge()) {
    const int row = std::min(linesA.row(), linesB.row());
    if (row == ScanLines::noRow) break;
    takeIn(linesA, row, rowA);
    takeIn(linesB, row, rowB);
    combineRows(rowA, rowB, inside, result);
    // Take the union of two boxes with columns 0 to 5, one from row 0 to 10 and one from row 5 to
    // 20. Rows 5 and 10 leave the result as it was and add nothing, so only rows 0 and 20 are
    // written, and storeIn makes a rectangle of them.
    differenceOf(above, result, changes);
    writer.addLine(row, changes);
    std::swap(above, result);
  }
}

std::uint8_t regionsEqual(ScanRegion** a, ScanRegion** b) {
  if (isMissing(a) || isMissing(b)) return 0;
  if (a == b) return 1;
  if ((*a)->size != (*b)->size || !((*a)->box == (*b)->box)) return 0;
  // Rows that differ end the loop; reaching noRow together means that nothing differed.
  for (ScanLines x(a), y(b); x.row() == y.row(); x.next(), y.next()) {
    if (x.row() == ScanLines::noRow) return 1;
    if (!std::ranges::equal(x.changes(), y.changes())) break;
  }
  return 0;
}

/// The operand that is the whole result, when boxes or equality show it.
struct Shortcut {
  bool known;
  ScanRegion** result;  // null: nothing
};
Shortcut findShortcut(RegionOperation operation, ScanRegion** a, ScanRegion** b) {
  using enum RegionOperation;
  const Rectangle& boxA = (*a)->box;
  const Rectangle& boxB = (*b)->box;
  const bool joins = operation == unionOf || operation == exclusiveOr;
  // Empty operands come first, so the later tests can count on two boxes that aren't empty.
  if (isEmpty(boxA)) return {true, joins ? b : nullptr};
  if (isEmpty(boxB)) return {true, operation == intersection ? nullptr : a};
  if (regionsEqual(a, b))
    return {true, operation == intersection || operation == unionOf ? a : nullptr};
  // Joining boxes that lie apart still needs a merge. The function's name is qualified because the
  // enumerator intersection hides it here.
  if (!joins && isEmpty(lumenfold::intersection(boxA, boxB)))
    return {true, operation == intersection ? nullptr : a};
  // Containment would still leave exclusive or with a remainder to work out.
  if (operation == exclusiveOr) return {};
  if (isRectangular(b) && contains(boxB, boxA))
    return {true, operation == intersection ? a : operation == unionOf ? b : nullptr};
  // Taking b out of a larger rectangle leaves something that is neither operand, hence no
  // difference here.
  if (operation != difference && isRectangular(a) && contains(boxA, boxB))
    return {true, operation == intersection ? b : a};
  return {};
}

}  // namespace

void regionSetOperation(RegionOperation operation, ScanRegion** a, ScanRegion** b,
                        ScanRegion** result) {
  if (isMissing(a) || isMissing(b) || isMissing(result)) return;
  if (const Shortcut shortcut = findShortcut(operation, a, b); shortcut.known) {
    if (shortcut.result) {
      // When the result is that very operand, the copy leaves it as it is.
      copyRegionContents(shortcut.result, result);
    } else {
      storeRectangle(result, {});
    }
    return;
  }
  // Boxes that don't overlap were dealt with above, so this rectangle is not empty.
  if (operation == RegionOperation::intersection && isRectangular(a) && isRectangular(b)) {
    storeRectangle(result, intersection((*a)->box, (*b)->box));
    return;
  }
  RegionWriter writer;
  switch (operation) {
    case RegionOperation::intersection:
      mergeScanLines(
          a, b, [](bool inA, bool inB) { return inA && inB; }, writer);
      break;
    case RegionOperation::difference:
      mergeScanLines(
          a, b, [](bool inA, bool inB) { return inA && !inB; }, writer);
      break;
    case RegionOperation::unionOf:
      mergeScanLines(
          a, b, [](bool inA, bool inB) { return inA || inB; }, writer);
      break;
    case RegionOperation::exclusiveOr:
      mergeScanLines(
          a, b, [](bool inA, bool inB) { return inA != inB; }, writer);
      break;
  }
  writer.storeIn(result);
}

namespace {

template <RegionOperation Which>
void combineRegions(ScanRegion** a, ScanRegion** b, ScanRegion** result) {
  regionSetOperation(Which, a, b, result);
}

constexpr Implementation operations[] = {
    implements<IntersectRegions, clearing<combineRegions<RegionOperation::intersection>>>(),
    implements<UnionRegions, clearing<combineRegions<RegionOperation::unionOf>>>(),
    implements<SubtractRegions, clearing<combineRegions<RegionOperation::difference>>>(),
    implements<XorRegions, clearing<combineRegions<RegionOperation::exclusiveOr>>>(),
    implements<RegionsEqual, clearing<regionsEqual>>(),
};
const OperationList regionSetOperations{operations};

}  // namespace
}  // namespace lumenfold
