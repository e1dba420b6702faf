// Shows a list in an owner-drawn list box, inside a frame that gets the box's messages. An item of
// the box is a row of cells, as wide as the box however many columns there are.

#include <lumenfold/component_tables.h>

#include <vector>

#include "frame/memory.h"
#include "toolbox/controls/child_windows.h"
#include "toolbox/controls/port_scopes.h"
#include "toolbox/events/events.h"
#include "toolbox/lists/cells.h"
#include "toolbox/lists/list_manager.h"

namespace lumenfold {

using namespace platform;

namespace {

// Lives from create to dispose. Two hooks bring in the messages: the frame's for what the box asks
// of its parent, the box's for clicks and text requests. The client's procedure may dispose of the
// list during any notice, so code that goes on after one first checks a window handle kept outside
// this object.
class ListComponent {
 public:
  ~ListComponent() { dispose(nullptr); }

  std::int32_t create(ListHandle list) {
    // A repeated create starts over: the windows and the font of the earlier one go first.
    dispose(list);
    list_ = list;
    // A copy, because the record's block may move while windows are made.
    const ToolboxList given = **list;
    Rectangle place = given.view;
    // The bars lie outside the view: with a bar 17 high, a view of 100 needs a place of 117.
    if (given.horizontalBar) place.bottom += GetSystemMetrics(SM_CYHSCROLL);
    if (given.verticalBar) place.right += GetSystemMetrics(SM_CXVSCROLL);
    const HWND parent = GetNativeWindowHandle(given.window);
    frame_ = createFrame(parent, "ListBoxShadow", WS_VISIBLE, place);
    // Must come before the box is made: an owner-drawn box of fixed row height asks its parent for
    // that height while it is being created.
    frameHook_.attach(frame_, this, &ListComponent::answerForFrame);
    SetWindowPos(frame_, HWND_TOP, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE);

    constexpr std::uint32_t boxId = 2;
    // Must be set before styleFor, which reads it.
    selectsSeveral_ = !(given.selectionFlags & listSelection::onlyOne);
    box_ = createChild(frame_, "LISTBOX", "list", styleFor(given),
                       offset(place, -place.left, -place.top), WS_EX_CLIENTEDGE, boxId);
    boxHook_.attach(box_, this, &ListComponent::answerForBox);
    if (parent) font_ = static_cast<HFONT>(GetPortNativeFont(given.window));
    send(WM_SETFONT, toWord(font_));
    if (given.horizontalBar) {
      // Columns count from 0, so the right bound gives the extent: 3 columns of 50 make 150.
      send(LB_SETCOLUMNWIDTH, given.cellSize.h);
      send(LB_SETHORIZONTALEXTENT, given.cellSize.h * given.dataBounds.right);
    }
    // The bottom bound, not the height, so rows before the first cell get blank items too.
    addRows(given.dataBounds.bottom, 0, list);
    setDrawing(!(given.listFlags & listFlag::drawingOff), list);

    // The definition hears of the list last, when the box is complete, and may set the indent
    // then.
    if (!given.definition) (*list)->definition = textCellDefinition;
    (*list)->definition(listMessage::initialize, false, nullptr, given.cellSize, 0, 0, list);
    return noError;
  }

  std::int32_t dispose(ListHandle) {
    // The hooks go first, so that the messages of the windows' destruction no longer reach this
    // object. The box goes with its frame, and the font only after the window that used it. The
    // fields are emptied, so a second call finds nothing left to destroy.
    boxHook_.detach();
    frameHook_.detach();
    DestroyWindow(std::exchange(frame_, nullptr));
    DeleteObject(std::exchange(font_, nullptr));
    box_ = nullptr;
    return noError;
  }

  std::int32_t addRows(std::int16_t count, std::int16_t row, ListHandle) {
    // A row past the end is appended. LB_INSERTSTRING keeps to the given place even in a box that
    // sorts. The items carry no data; drawing and answerText take it from the cells.
    const int first = std::min<int>(row, rowCount());
    for (int i = 0; i < count; ++i) send(LB_INSERTSTRING, first + i);
    return noError;
  }

  /// Bounds that begin further down keep their blank rows: an item's number is its row's.
  std::int32_t deleteRows(std::int16_t count, std::int16_t row, ListHandle list) {
    // A count of 0 stands for all rows; listDeleteRows also sends it when the given count covers
    // the whole list. The bounds are already the new ones here.
    if (count == 0) {
      send(LB_RESETCONTENT);
      return addRows((*list)->dataBounds.top, 0, list);
    }
    const int first = std::min<int>(row, rowCount() - 1);
    // From the last row up, so that the numbers of those still to go stay right: 3 rows from row 2
    // are deleted as 4, 3, 2.
    for (int i = std::min<int>(count, rowCount() - first); i-- > 0;)
      send(LB_DELETESTRING, first + i);
    return noError;
  }

  std::int32_t setDrawing(bool draws, ListHandle) { return tellBox(WM_SETREDRAW, draws); }
  std::int32_t scroll(ListHandle list) {
    const Rectangle wanted = (*list)->visibleCells;
    send(WM_HSCROLL, MAKELONG(SB_THUMBPOSITION, wanted.left));
    // The box may stop short of the wanted row near its end, which is why listScrollToSelection
    // asks for the visible cells afterwards.
    return tellBox(LB_SETTOPINDEX, wanted.top);
  }
  std::int32_t enable(bool enabled) {
    EnableWindow(box_, enabled);
    return noError;
  }

  std::int32_t redrawRow(std::int16_t row, ListHandle) {
    const RECT area = areaOf(row);
    // A row wholly above or below the visible part needs no drawing.
    if (area.bottom <= 0 || area.top >= clientAreaOf(box_).bottom) return noError;
    InvalidateRect(box_, &area, true);
    // Draws at once instead of waiting for the next paint message.
    UpdateWindow(box_);
    return noError;
  }
  // This request brings no list among its arguments, so the stored one serves.
  std::int32_t redrawRow8(Word, Word, std::int16_t row, Word) { return redrawRow(row, list_); }
  std::int32_t showCell(const void*, std::int16_t, ListCell cell, ListHandle list) {
    return redrawRow(cell.v, list);
  }

  std::int32_t showSelection(bool selected, ListCell cell, ListHandle) {
    if (cell.v >= rowCount()) return noError;
    // A box for one row has no way to deselect a single item: -1 clears its selection, whichever
    // row that was.
    return selectsSeveral_ ? tellBox(LB_SETSEL, selected, cell.v)
                           : tellBox(LB_SETCURSEL, selected ? cell.v : -1);
  }

  std::int32_t getVisibleCells(ListHandle, Rectangle* out) {
    // Rows count as visible from the first pixel: in a height of 50, rows of 18 begin at 0, 18 and
    // 36, so three are reported though the last is cut. A box scrolled sideways by 100 has a row's
    // left at -100, which with cells 50 wide makes column 2. The width reported is one column.
    const int top = send(LB_GETTOPINDEX), count = rowCount(), height = clientAreaOf(box_).bottom;
    int bottom = top;
    while (bottom < count && areaOf(bottom).top < height) ++bottom;
    const int left = -areaOf(top).left / std::max<int>((*list_)->cellSize.h, 1);
    *out = rectangleOf(top, left, bottom, left + 1);
    return noError;
  }

 private:
  std::uint32_t styleFor(const ToolboxList& list) const {
    const std::uint32_t several =
        list.selectionFlags & listSelection::clicksToggle ? LBS_MULTIPLESEL : LBS_EXTENDEDSEL;
    return WS_VISIBLE | WS_BORDER | WS_VSCROLL | LBS_NODATA | LBS_DISABLENOSCROLL |
           LBS_OWNERDRAWFIXED | LBS_SORT | LBS_NOTIFY | (list.horizontalBar ? WS_HSCROLL : 0) |
           (selectsSeveral_ ? several : 0);
  }

  int send(std::uint32_t message, Word first = 0, Word second = 0) const {
    return static_cast<int>(SendMessageA(box_, message, static_cast<WPARAM>(first), second));
  }
  std::int32_t tellBox(std::uint32_t message, Word first, Word second = 0) const {
    send(message, first, second);
    return noError;
  }
  int rowCount() const { return send(LB_GETCOUNT); }
  RECT areaOf(int row) const {
    RECT area{};
    send(LB_GETITEMRECT, row, toWord(&area));
    return area;
  }
  int columnCount() const { return (*list_)->dataBounds.right; }

  /// The client may dispose of the list, and so of this object.
  void notify(FourCharacterCode notice, void* parameter = nullptr) const {
    // Looked up anew at each notice: once listDispose has removed the list's entry there is no
    // procedure, and nothing is called.
    const ListNotifyProc procedure = notifyProcOf(list_);
    if (!procedure) return;
    const WindowPortScope port((*list_)->window);
    procedure(list_, notice, parameter);
  }
  void notifyOfClick(bool isDouble) const {
    callInWaitScope(
        [&] { notify(isDouble ? listNotice::doubleClick : listNotice::selectionChanged); });
  }
  /// Also asked while a row is drawn, and others are to stay out then.
  bool clientWantsOneRow() const {
    // The client answers by setting this to 0. Without a procedure it stays as it is, and several
    // rows remain allowed.
    std::int32_t extending = eventModifier::shift;
    notify(listNotice::beforeClick, &extending);
    return extending == 0;
  }

  // ---- The frame: the box asks for rows, and tells of its selection

  Answer answerForFrame(const ChildMessage& m) {
    const std::uint16_t code = HIWORD(m.wParam);
    if (m.number == WM_MEASUREITEM) {
      // No row is higher than the frame has room for, so that one can be shown whole.
      m.record<MEASUREITEMSTRUCT>().itemHeight =
          std::min<int>((*list_)->cellSize.v, clientAreaOf(frame_).bottom - listEdges);
      return 1;
    }
    if (m.number == WM_DRAWITEM) {
      const auto& row = m.record<DRAWITEMSTRUCT>();
      // Focus changes draw nothing. The question about the extra selection comes last because it
      // may call the client, after which drawRow must not run if the list is gone.
      if (row.itemID >= 0 && row.itemAction != ODA_FOCUS && !dropsExtraSelection(row)) drawRow(row);
      return 1;
    }
    if (m.number == WM_COMMAND && (code == LBN_SELCHANGE || code == LBN_DBLCLK)) {
      // The cells take over the box's selection before the client hears of it, so that it finds
      // the new state in the list.
      readSelection();
      if (columnCount() > 1) redrawChild(box_);  // it has drawn before the cells changed
      if (IsWindow(m.window)) notifyOfClick(code == LBN_DBLCLK);
    }
    passOnChildCreation(m);
    return {};
  }

  void readSelection() const {
    // Without a selection this holds -1, which select ignores as outside the bounds; lastClick
    // then gets row -1.
    std::vector<std::int32_t> rows{send(LB_GETCURSEL)};
    if (selectsSeveral_) {
      rows.resize(send(LB_GETSELCOUNT));
      send(LB_GETSELITEMS, std::ssize(rows), toWord(rows.data()));
    }
    const Cells cells(list_);
    ListCell before = cells.first();  // keys stay in the column
    // Has to be read before selectNone. With the cell in row 2, column 1 selected, an arrow key
    // that takes the box to row 3 selects row 3, column 1. Without a selection the first column is
    // used.
    ListGetSelectedCell(1, &before, list_);
    cells.selectNone();
    for (const int row : rows) cells.select(cellAt(row, before.h), true);
    (*list_)->lastClick = cellAt(rows.empty() ? -1 : rows.back(), before.h);
  }

  Rectangle rectangleOfCell(ListCell cell) const {
    Rectangle area{};
    ListCellRect(&area, cell, list_);
    return area;
  }

  // ---- Drawing

  /// Also true when the client has disposed of the list: then there is nothing to draw, either.
  bool dropsExtraSelection(const DRAWITEMSTRUCT& row) const {
    if (!selectsSeveral_ || !(row.itemState & ODS_SELECTED)) return false;
    // Kept in a local, since the client may end this object in the next call.
    const HWND box = box_;
    const bool wantsOne = clientWantsOneRow();
    if (!IsWindow(box)) return true;
    if (!wantsOne) return false;
    // A row that is the only one selected stays: the count 1 is not above its own 1. If another is
    // selected as well, 2 against 1, this row is deselected and left undrawn for now.
    if (send(LB_GETSELCOUNT) <= send(LB_GETSEL, row.itemID)) return false;
    send(LB_SETSEL, false, row.itemID);
    return true;
  }

  /// A definition may cause another row to be drawn, while the list's field holds its own.
  void drawRow(const DRAWITEMSTRUCT& row) {
    const ListDefinitionProc field = (*list_)->definition, outer = drawing_;
    if (!field) return;
    // Only the outermost call sets this. In a nested one the field holds the address of the outer
    // row's record, not a procedure, so drawCells calls drawing_ instead. Each level puts back
    // what it found, and the outermost ends with the list's own definition in the field and null
    // here.
    if (!outer) drawing_ = field;
    (*list_)->definition = fromWord<ListDefinitionProc>(toWord(&row));
    {
      const ChildDrawingScope port((*list_)->window, frame_);
      drawCells(row);
    }
    (*list_)->definition = field;
    drawing_ = outer;
  }

  void drawCells(const DRAWITEMSTRUCT& row) const {
    // The screen's corner in port coordinates: with the port at 100 on the screen it is -100, so a
    // box at 120 lies at 20 in the port.
    PointVH origin{};
    GlobalToLocalPoint(&origin);
    const Rectangle box = offset(clientOnScreen(box_), origin.h, origin.v);
    bool selectionFound = false;
    for (int column = 0; column < columnCount(); ++column) {
      const ListCell cell = cellAt(row.itemID, column);
      // With one column the box's state decides, because the cells follow only after the box has
      // drawn. With several, the cells decide, and just the first selected one of a row is shown
      // as such.
      const bool selected = columnCount() > 1 ? !selectionFound && Cells(list_).isSelected(cell)
                                              : (row.itemState & ODS_SELECTED) != 0;
      selectionFound |= selected;
      std::int16_t dataOffset = 0, length = 0;
      ListFindCell(&dataOffset, &length, cell, list_);
      // Also skips a cell outside the bounds, for which the length is -1. The definition is not
      // called for either.
      if (length <= 0) continue;
      Rectangle area = offset(rectangleOfCell(cell), (*list_)->window->portRect.left, 0);
      // The height comes from the box's item, which may be lower than the cell size asks for.
      area.top = box.top + row.rcItem.top;
      area.bottom = box.top + row.rcItem.bottom;
      const ClipScope clip;
      // The definition draws through the window's port, so without this clip a cell scrolled
      // partly out would paint beyond the box.
      const Rectangle shown = intersection(area, box);
      ClipPortToRect(&shown);
      drawing_(listMessage::drawCell, selected, &area, cell, dataOffset, length, list_);
    }
  }

  // ---- The box

  Answer answerForBox(const ChildMessage& m) {
    if (m.number == LB_GETTEXT || m.number == LB_GETTEXTLEN) return answerText(m);
    if (m.number != WM_LBUTTONDOWN && m.number != WM_LBUTTONDBLCLK) return {};
    // The client is asked before the box sees the click, as its answer changes what the click
    // does.
    const bool wantsOne = callInWaitScope([this] { return clientWantsOneRow(); });
    if (!IsWindow(m.window)) return 0;
    // Without Shift and Control the box takes this for a plain click, which in an extended
    // selection replaces the rows selected before.
    if (wantsOne && selectsSeveral_) forgetModifierKeys();
    return columnCount() > 1 ? clickCell(m) : Answer();
  }

  /// Kept: unlike the system's boxes, it counts the ending zero, and an empty row is an error.
  LRESULT answerText(const ChildMessage& m) const {
    // The box keeps no text, so the first cell of the row stands for it.
    const ListCell cell = cellAt(static_cast<int>(m.wParam), 0);
    auto length = static_cast<std::int16_t>(Cells(list_).length(cell));
    if (length == 0) return -1;
    if (m.number == LB_GETTEXT) {
      // A cell with "abc" answers 4 and writes 4 bytes, so the caller's buffer needs the room that
      // LB_GETTEXTLEN reports.
      char* const text = &m.record<char>();
      ListGetCellData(text, &length, cell, list_);
      text[length] = 0;
    }
    return length + 1;
  }

  static void forgetModifierKeys() {
    std::uint8_t keys[256];
    GetKeyboardState(keys);
    keys[VK_SHIFT] = keys[VK_CONTROL] = 0;
    SetKeyboardState(keys);
  }

  /// With several columns, the box never sees a click on a row. It is told, for its arrow keys.
  Answer clickCell(const ChildMessage& m) {
    const POINT point = unpackPoint(m.lParam);
    // Goes down from the first visible row to the one that holds the point. A click below the last
    // row is left to the box.
    int row = send(LB_GETTOPINDEX);
    while (row < rowCount() && areaOf(row).bottom <= point.y) ++row;
    if (row == rowCount()) return {};
    // With the row's left at -100 after scrolling and cells 50 wide, a click at 30 falls in (30 +
    // 100) / 50, column 2.
    const ListCell cell =
        cellAt(row, (point.x - areaOf(row).left) / std::max<int>((*list_)->cellSize.h, 1));
    // An empty cell, or a place beyond the last column, swallows the click and leaves the
    // selection alone.
    if (Cells(list_).length(cell) == 0) return 0;

    SetFocus(m.window);
    // The change of focus may run client code that disposes of the list.
    if (!IsWindow(m.window)) return 0;
    Cells(list_).selectNone();
    Cells(list_).select(cell, true);
    (*list_)->lastClick = cell;
    // Row -1 stands for all rows here; the one clicked is then selected by itself.
    if (selectsSeveral_) send(LB_SETSEL, false, -1);
    showSelection(true, cell, list_);
    if (IsWindow(m.window)) notifyOfClick(m.number == WM_LBUTTONDBLCLK);
    return 0;
  }

  ListHandle list_ = nullptr;
  HWND frame_ = nullptr, box_ = nullptr;
  MessageHook frameHook_, boxHook_;
  // Owned: dispose deletes it.
  HFONT font_ = nullptr;
  bool selectsSeveral_ = false;
  ListDefinitionProc drawing_ = nullptr;  // the list's own, while a row is drawn
};

}  // namespace

// Sends each request to the method beside it in the table; both requests for redrawing a row that
// carry the list share one method.
extern "C" [[gnu::visibility("default")]] Word LIST_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using L = ListComponent;
  using Table = ComponentSelectorTable<
      L, 0x10000, Answers<ListViewCreate, &L::create>, Answers<ListViewDispose, &L::dispose>,
      Answers<ListViewRowsAdded, &L::addRows>, Answers<ListViewRowsDeleted, &L::deleteRows>,
      Answers<ListViewSetDrawing, &L::setDrawing>, Answers<ListViewScroll, &L::scroll>,
      Answers<ListViewEnable, &L::enable>, Answers<ListViewRedrawRow8, &L::redrawRow8>,
      Answers<ListViewRedrawRow, &L::redrawRow>, Answers<ListViewCellChanged, &L::showCell>,
      Answers<ListViewCellSelected, &L::showSelection>, Answers<ListViewRedrawRow12, &L::redrawRow>,
      Answers<ListViewGetVisibleCells, &L::getVisibleCells>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
