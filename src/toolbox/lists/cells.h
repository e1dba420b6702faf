// The cells of a list's record. They are numbered from cell 0, 0 wherever the bounds begin, so the
// record has an entry, an empty one, for the numbers before the first cell too.
#pragma once

#include <lumenfold/lists.h>

#include <span>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

constexpr int indexOf(ListCell cell, const Rectangle& bounds) {
  return widthOf(bounds) * cell.v + cell.h;
}

/// Of the entry behind the last cell.
constexpr int endIndexOf(const Rectangle& bounds) {
  return indexOf({bounds.bottom, bounds.left}, bounds);
}

constexpr ListCell cellAt(int row, int column) {
  return {static_cast<std::int16_t>(row), static_cast<std::int16_t>(column)};
}

/// Lasts until memory moves.
class Cells {
 public:
  explicit Cells(ListHandle list) : list_(**list) {}

  std::span<std::uint16_t> entries() const {
    return {list_.cellOffsets, static_cast<std::size_t>(endIndexOf(list_.dataBounds) + 1)};
  }
  bool has(ListCell cell) const { return isInside(cell, list_.dataBounds); }
  int index(ListCell cell) const { return indexOf(cell, list_.dataBounds); }
  int offset(int index) const { return list_.cellOffsets[index] & ~cellIsSelected; }
  int dataSize() const { return offset(endIndexOf(list_.dataBounds)); }

  /// These three take any cell.
  int length(ListCell cell) const {
    return has(cell) ? offset(index(cell) + 1) - offset(index(cell)) : 0;
  }
  bool isSelected(ListCell cell) const {
    return has(cell) && (list_.cellOffsets[index(cell)] & cellIsSelected);
  }
  void select(ListCell cell, bool selected) const {
    if (isSelected(cell) != selected && has(cell)) list_.cellOffsets[index(cell)] ^= cellIsSelected;
  }
  void selectNone() const {
    for (std::uint16_t& entry : entries()) entry &= ~cellIsSelected;
  }

  ListCell first() const { return {list_.dataBounds.top, list_.dataBounds.left}; }

 private:
  ToolboxList& list_;
};

}  // namespace lumenfold
