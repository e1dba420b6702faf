// Keeps cells, selection and geometry, and tells each list's component of the changes.

#include "toolbox/lists/list_manager.h"

#include <lumenfold/errors.h>

#include <unordered_map>

#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "toolbox/controls/child_windows.h"
#include "toolbox/lists/cells.h"

namespace lumenfold {
namespace {

// An offset shares its 16-bit entry with the selection flag, so the data must stay within 15 bits.
constexpr int mostEntries = INT16_MAX, mostData = INT16_MAX;
constexpr std::int16_t usualCellHeight = 18;

/// What the public record has no place for.
struct ListExtension {
  InstanceReference component = 0;
  ListNotifyProc notify = nullptr;
};
// Keyed by the handle, which stays the same when the record moves. listCreate adds an entry and
// listDispose removes it.
std::unordered_map<ListHandle, ListExtension> extensions;

ListExtension extensionOf(ListHandle list) {
  const auto found = extensions.find(list);
  // An unknown list gets an empty extension, so that tell does nothing and there is no notice
  // procedure.
  return found == extensions.end() ? ListExtension{} : found->second;
}

template <typename Request, typename... Arguments>
void tell(ListHandle list, const Request& request, Arguments... arguments) {
  if (const InstanceReference component = extensionOf(list).component)
    request(component, arguments..., list);
}

bool hasCell(ListHandle list, ListCell cell) { return list && Cells(list).has(cell); }

void setFlag(ListHandle list, std::uint8_t flag, bool on) {
  (*list)->listFlags = on ? (*list)->listFlags | flag : (*list)->listFlags & ~flag;
}

/// In the record, of the entry at the index.
constexpr std::size_t placeOfEntry(int index) {
  // Entry 3 begins 6 bytes after the start of the offsets.
  return offsetof(ToolboxList, cellOffsets) + index * sizeof(std::uint16_t);
}

void setBottom(ListHandle list, int bottom) {
  Rectangle& bounds = (*list)->dataBounds;
  bounds.bottom = static_cast<std::int16_t>(bottom);
  (*list)->offsetsSize = static_cast<std::uint16_t>(2 * widthOf(bounds) * heightOf(bounds));
}

/// Puts bytes in the place of others of the cell data; the offsets from `next` on follow. False,
/// and nothing has changed, when there is no room.
bool spliceData(ListHandle list, int at, int removed, std::span<const std::uint8_t> added,
                int next) {
  // When the cell at index 1 grows from 3 bytes to 5, growth is 2 and the entries from index 2 on
  // rise by 2. The selection flags in them survive, since no offset can pass the limit checked
  // below.
  const int growth = static_cast<int>(added.size()) - removed;
  if (Cells(list).dataSize() + growth > mostData) return false;
  const Handle data = (*list)->cellData;
  const std::uint8_t flags = GetHandleFlags(data);
  // A locked block could not move to grow. The flags come back whether or not the splice succeeds.
  UnlockHandle(data);
  const ErrorCode error = spliceHandle(data, at, removed, added);
  SetHandleFlags(data, flags);
  if (error != noError) return false;
  if (growth != 0)
    for (std::uint16_t& entry : Cells(list).entries().subspan(next)) entry += growth;
  return true;
}

// ---- Making and ending

void setCellSize(ListHandle list, PointVH size) {
  // A size below 1 is ignored and would otherwise divide by zero below.
  if (size.v < 1 || size.h < 1) return;
  ToolboxList& record = **list;
  const int height = heightOf(record.view), width = widthOf(record.view);
  const ListCell first = Cells(list).first();
  record.cellSize = size;
  // Rounded up, so a cut row counts: a view 100 high with rows of 18 gives 117 / 18 = 6 rows, and
  // the remainder of 10 sets lastRowCut.
  record.visibleCells = rectangleOf(first.v, first.h, first.v + (height + size.v - 1) / size.v,
                                    first.h + (width + size.h - 1) / size.h);
  setFlag(list, listFlag::lastRowCut, height % size.v != 0);
  setFlag(list, listFlag::lastColumnCut, width % size.h != 0);
}

ListHandle newListRecord(const Rectangle& bounds) {
  // Negative bounds are refused because entries are numbered from cell 0, 0. The limit is on that
  // number, not on the count of cells within the bounds.
  if (bounds.top < 0 || bounds.left < 0 || widthOf(bounds) < 0 || heightOf(bounds) < 0 ||
      endIndexOf(bounds) >= mostEntries)
    return nullptr;
  // Owned until the record exists, so it is freed if the second allocation fails.
  OwnedHandle data(AllocateHandle(0));
  // One entry more than there are cells, for the end of the last one. The cleared block makes all
  // offsets 0: every cell starts empty and unselected.
  const auto size = std::max(placeOfEntry(endIndexOf(bounds) + 1), sizeof(ToolboxList));
  const ListHandle list = data ? newClearedRecord<ToolboxList>(size) : nullptr;
  if (!list) return nullptr;
  (*list)->cellData = data.release();
  (*list)->dataBounds = bounds;
  setBottom(list, bounds.bottom);
  return list;
}

ListHandle listCreate(const Rectangle* view, const Rectangle* bounds, PointVH cellSize,
                      std::int16_t definitionId, ToolboxWindow* window, bool draws, bool growBox,
                      bool scrollsSideways, bool scrollsDown) {
  if (!view || !bounds) return nullptr;
  // View and bounds are copied before anything is allocated, since the caller's pointers may lead
  // into a block that moves.
  const Rectangle place = *view;
  const ListHandle list = newListRecord(Rectangle(*bounds));
  if (!list) return nullptr;
  ToolboxList& record = **list;
  record.view = place;
  record.window = window;
  record.verticalBar = scrollsDown;
  record.horizontalBar = scrollsSideways;
  record.active = 1;
  record.lastClick = {-1, -1};
  // Any other id falls back to text.
  record.definition = definitionId == pictureCells ? pictureCellDefinition : textCellDefinition;
  record.listFlags = (draws ? 0 : listFlag::drawingOff) | (growBox ? listFlag::growBox : 0) |
                     (scrollsDown ? listFlag::scrollsDown : 0) |
                     (scrollsSideways ? listFlag::scrollsSideways : 0);
  if (cellSize.v == 0) cellSize.v = usualCellHeight;
  // A view 200 wide with 3 columns gives cells of 66. Both limits of 1 guard against bounds
  // without columns and a view narrower than its columns.
  if (cellSize.h == 0)
    cellSize.h = std::max(widthOf(place) / std::max(widthOf(record.dataBounds), 1), 1);
  setCellSize(list, cellSize);

  // Stored before the request, because tell finds the component here. The record is complete by
  // now, and create in the component reads it.
  extensions[list] = {OpenFirstMatchingInstance(listComponentType, listComponentType)};
  tell(list, ListViewCreate);
  return list;
}

void listDispose(ListHandle list) {
  if (!list) return;
  // The component goes while the record can still be read, then the entry, and the record last,
  // because the cell data is reached through it.
  tell(list, ListViewDispose);
  if (const InstanceReference component = extensionOf(list).component)
    CloseComponentInstance(component);
  extensions.erase(list);
  destroyRecord((*list)->cellData);
  destroyRecord(list);
}

void listSetNotifyProc(ListNotifyProc procedure, ListHandle list) {
  // Checked first, since the index operator would make an entry for an unknown list.
  if (extensions.contains(list)) extensions[list].notify = procedure;
}

std::int32_t listSetDefinition(ListDefinitionProc procedure, ListHandle list) {
  if (!list) return 0;
  (*list)->definition = procedure;
  return procedure ? procedure(listMessage::initialize, false, nullptr, {}, 0, 0, list) : 0;
}

// ---- Rows

std::int16_t listAddRows(std::int16_t count, std::int16_t row, ListHandle list) {
  if (!list || count < 1) return 0;
  const Rectangle bounds = (*list)->dataBounds;
  // A row outside the bounds means the end. The answer is the row really used.
  if (!hasCell(list, {row, bounds.left})) row = bounds.bottom;
  const int added = count * widthOf(bounds), at = indexOf({row, bounds.left}, bounds);
  // Checked in int before anything changes; -1 tells of failure, also when the splice finds no
  // memory.
  if (bounds.bottom + count > INT16_MAX || endIndexOf(bounds) + added >= mostEntries) return -1;
  // The new entries repeat the offset at the place of insertion, without its selection flag, so
  // the new cells are empty. In one column, offsets 0, 3, 7 with a row added at 1 become 0, 3, 3,
  // 7.
  const std::vector<std::uint16_t> entries(added, Cells(list).offset(at));
  if (spliceHandle(asHandle(list), placeOfEntry(at), 0,
                   {reinterpret_cast<const std::uint8_t*>(entries.data()),
                    std::span(entries).size_bytes()}) != noError)
    return -1;
  setBottom(list, bounds.bottom + count);
  tell(list, ListViewRowsAdded, count, row);
  return row;
}

void removeRows(ListHandle list, int row, int count) {
  const Rectangle bounds = (*list)->dataBounds;
  const int from = indexOf(cellAt(row, bounds.left), bounds), to = from + count * widthOf(bounds);
  const int dataFrom = Cells(list).offset(from);
  // Data first, while the bounds still match the entries, then the entries, then the bottom. In
  // one column with offsets 0, 3, 7, 9, removing row 1 takes 4 bytes and leaves 0, 3, 3, 5;
  // without entry 1 that is 0, 3, 5.
  spliceData(list, dataFrom, Cells(list).offset(to) - dataFrom, {}, to);
  spliceHandle(asHandle(list), placeOfEntry(from), placeOfEntry(to) - placeOfEntry(from), {});
  setBottom(list, bounds.bottom - count);
}

void listDeleteRows(std::int16_t count, std::int16_t row, ListHandle list) {
  if (!list) return;
  const Rectangle bounds = (*list)->dataBounds;
  if (count == 0 || (row == bounds.top && count >= heightOf(bounds))) {
    removeRows(list, bounds.top, heightOf(bounds));
    // An emptied list shows its beginning again.
    Rectangle& visible = (*list)->visibleCells;
    visible = movedTo(visible, bounds.left, bounds.top);
    return tell(list, ListViewRowsDeleted, 0, row);
  }
  if (count < 0 || row < bounds.top || row >= bounds.bottom) return;
  // Of 10 rows, 5 from row 8 on are cut to 2.
  count = std::min<int>(count, bounds.bottom - row);
  removeRows(list, row, count);
  tell(list, ListViewRowsDeleted, count, row);
}

// ---- Cells

bool changeCell(ListHandle list, ListCell cell, const void* data, int length, bool appends) {
  // No data is allowed with length 0, which is how listClearCell empties a cell.
  if (!hasCell(list, cell) || length < 0 || (length > 0 && !data)) return false;
  const Cells cells(list);
  const int index = cells.index(cell);
  // For appending, the flag adds 1 to the index: the bytes go to the start of the next entry,
  // which is this cell's end, and replace none.
  return spliceData(list, cells.offset(index + appends), appends ? 0 : cells.length(cell),
                    {static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(length)},
                    index + 1);
}

void listSetCellData(const void* data, std::int16_t length, ListCell cell, ListHandle list) {
  if (changeCell(list, cell, data, length, false))
    tell(list, ListViewCellChanged, data, length, cell);
}

void listAddToCell(const void* data, std::int16_t length, ListCell cell, ListHandle list) {
  changeCell(list, cell, data, length, true);
}

void listClearCell(ListCell cell, ListHandle list) { listSetCellData(nullptr, 0, cell, list); }

// A cell outside the bounds gives -1 for both, unlike an empty one, which has a real offset and
// length 0.
void listFindCell(std::int16_t* offset, std::int16_t* length, ListCell cell, ListHandle list) {
  if (!list) return;
  const Cells cells(list);
  *offset = cells.has(cell) ? cells.offset(cells.index(cell)) : -1;
  *length = cells.has(cell) ? cells.length(cell) : -1;
}

void listGetCellData(void* buffer, std::int16_t* length, ListCell cell, ListHandle list) {
  if (!list) return;
  const Cells cells(list);
  *length = std::clamp<int>(*length, 0, cells.length(cell));
  if (*length > 0)
    std::memmove(buffer, &bytesOf((*list)->cellData)[cells.offset(cells.index(cell))], *length);
}

// Goes along the row, down the column or, with both, through the rows: in 3 columns, row 0, column
// 2 leads to row 1, column 0. The cell may be left one step outside the bounds when the answer is
// false.
bool listNextCell(bool across, bool down, ListCell* cell, ListHandle list) {
  if (!hasCell(list, *cell) || (!across && !down)) return false;
  const Rectangle bounds = (*list)->dataBounds;
  if (!across) return ++cell->v < bounds.bottom;
  if (++cell->h < bounds.right) return true;
  if (!down || cell->v + 1 == bounds.bottom) return false;
  *cell = cellAt(cell->v + 1, bounds.left);
  return true;
}

// ---- The selection

void listSelectCell(bool selected, ListCell cell, ListHandle list) {
  if (!hasCell(list, cell)) return;
  // Applies to deselecting as well.
  if (((*list)->selectionFlags & listSelection::noEmptyCells) && Cells(list).length(cell) == 0)
    return;
  Cells(list).select(cell, selected);
  tell(list, ListViewCellSelected, selected, cell);
}

bool listGetSelectedCell(std::uint8_t next, ListCell* cell, ListHandle list) {
  if (!list) return false;
  // A copy, so the caller's cell stays as it was when nothing is found. The search includes the
  // given cell; with next other than 1 it tests that one alone.
  ListCell at = *cell;
  while (!Cells(list).isSelected(at))
    if (next != 1 || !listNextCell(true, true, &at, list)) return false;
  *cell = at;
  return true;
}

ListCell listLastClick(ListHandle list) { return list ? (*list)->lastClick : ListCell{}; }

// ---- Showing

Rectangle visibleCellsOf(ListHandle list) {
  Rectangle visible = (*list)->visibleCells;
  // The component knows where the box really stands, as the user may have scrolled it. The
  // record's field serves when there is none.
  if (const InstanceReference component = extensionOf(list).component)
    ListViewGetVisibleCells(component, list, &visible);
  return visible;
}

void listCellRect(Rectangle* out, ListCell cell, ListHandle list) {
  if (!list) return;
  *out = {};
  if (!hasCell(list, cell)) return;
  const Rectangle visible = visibleCellsOf(list), view = (*list)->view;
  // With cells 18 high, row 2 at the top and the view at 10, row 4 gets 10 + 2 * 18 = 46. A cell
  // scrolled out gets a place outside the view.
  const PointVH size = (*list)->cellSize;
  *out = offset({0, 0, size.v, size.h}, view.left + (cell.h - visible.left) * size.h,
                view.top + (cell.v - visible.top) * size.v);
}

void listScroll(std::int16_t columns, std::int16_t rows, ListHandle list) {
  if (!list || (columns == 0 && rows == 0)) return;
  const Rectangle visible = visibleCellsOf(list), bounds = (*list)->dataBounds;
  const auto cut = [list](std::uint8_t flag) { return ((*list)->listFlags & flag) != 0; };
  // With 10 rows and rows 4 to 8 visible, bottom 9, the last one cut, 10 + 1 - 9 = 2 is the most
  // to go down. Upward, 4 is the most. In a list shorter than its view the upper limit is
  // negative, and the outer max keeps the first row in place.
  const int mostDown = bounds.bottom + cut(listFlag::lastRowCut) - visible.bottom;
  const int mostAcross = bounds.right + cut(listFlag::lastColumnCut) - visible.right;
  (*list)->visibleCells =
      offset(visible, std::max(std::min<int>(columns, mostAcross), bounds.left - visible.left),
             std::max(std::min<int>(rows, mostDown), bounds.top - visible.top));
}

void listScrollToSelection(ListHandle list) {
  if (!list) return;
  ListCell cell = Cells(list).first();
  if (!listGetSelectedCell(1, &cell, list)) return;
  // Counts only cells that fit whole, but at least one: 94 pixels left within the edges hold 5
  // rows of 18.
  const auto showsWhole = [](int at, int first, int room, int size) {
    return at >= first && at < first + std::max((room - listEdges) / std::max(size, 1), 1);
  };
  const Rectangle visible = visibleCellsOf(list), view = (*list)->view;
  const PointVH size = (*list)->cellSize;
  const bool rowShows = showsWhole(cell.v, visible.top, heightOf(view), size.v);
  // Without a horizontal bar the column counts as shown, so only the row can cause scrolling.
  const bool columnShows =
      !(*list)->horizontalBar || showsWhole(cell.h, visible.left, widthOf(view), size.h);
  if (rowShows && columnShows) return;
  (*list)->visibleCells =
      movedTo(visible, columnShows ? visible.left : cell.h, rowShows ? visible.top : cell.v);
  tell(list, ListViewScroll);  // as far as there is something to scroll to
  // Read back from the box, so that the record holds the place reached and not the one wished for.
  const Rectangle reached = visibleCellsOf(list);
  (*list)->visibleCells = reached;
}

void listSetDrawingMode(bool draws, ListHandle list) {
  if (!list) return;
  setFlag(list, listFlag::drawingOff, !draws);
  tell(list, ListViewSetDrawing, draws);
}

void listActivate(std::uint8_t active, ListHandle list) {
  // While drawing is off the state stays as it was.
  if (list && !((*list)->listFlags & listFlag::drawingOff)) (*list)->active = active;
}

// Painting and clicks come to the component through its hooks, so these have nothing left to do,
// and listClick answers false.
void listUpdate(ScanRegion**, ListHandle) {}
bool listClick(PointVH, std::uint16_t, ListHandle) { return false; }
void listDrawCell(ListCell, ListHandle) {}
void listNoOp(Word, Word) {}

constexpr Implementation operations[] = {
    implements<ListCreate, listCreate>(),
    implements<ListDispose, listDispose>(),
    implements<ListSetNotifyProc, listSetNotifyProc>(),
    implements<ListSetDefinition, listSetDefinition>(),
    implements<ListAddRows, listAddRows>(),
    implements<ListDeleteRows, listDeleteRows>(),
    implements<ListSetCellData, listSetCellData>(),
    implements<ListAddToCell, listAddToCell>(),
    implements<ListClearCell, listClearCell>(),
    implements<ListGetCellData, listGetCellData>(),
    implements<ListFindCell, listFindCell>(),
    implements<ListNextCell, listNextCell>(),
    implements<ListSelectCell, listSelectCell>(),
    implements<ListGetSelectedCell, listGetSelectedCell>(),
    implements<ListLastClick, listLastClick>(),
    implements<ListSetDrawingMode, listSetDrawingMode>(),
    implements<ListScroll, listScroll>(),
    implements<ListScrollToSelection, listScrollToSelection>(),
    implements<ListCellRect, listCellRect>(),
    implements<ListActivate, listActivate>(),
    implements<ListUpdate, listUpdate>(),
    implements<ListClick, listClick>(),
    implements<ListDrawCell, listDrawCell>(),
    implements<ListNoOp27, listNoOp>(),
};
const OperationList listOperations{operations};

}  // namespace

// Drops the entries alone: no component is closed and no record freed. Lists that still exist then
// act as if they had neither component nor notice procedure.
void forgetLists() { extensions.clear(); }

ListNotifyProc notifyProcOf(ListHandle list) { return extensionOf(list).notify; }

}  // namespace lumenfold
