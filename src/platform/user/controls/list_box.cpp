#include "platform/user/controls/list_box.h"

#include "platform/user/windows/frames.h"

namespace lumenfold::platform {

std::optional<int> rowAfterKey(int key, int row, int count, int page, int sideways) {
  const std::pair<int, int> steps[] = {
      {VK_UP, -1},       {VK_DOWN, 1},    {VK_LEFT, -sideways}, {VK_RIGHT, sideways},
      {VK_PRIOR, -page}, {VK_NEXT, page}, {VK_HOME, -count},    {VK_END, count}};
  for (const auto& [known, step] : steps)
    if (known == key && count > 0) return std::clamp(row + step, 0, count - 1);
  return {};
}

int askRowHeight(HWND control, std::uint32_t type, int usual) {
  const auto id = static_cast<std::uint32_t>(GetWindowLongA(control, GWL_ID));
  MEASUREITEMSTRUCT measure{type, id, 0, 0, usual, 0};
  SendMessageA(GetParent(control), WM_MEASUREITEM, id, reinterpret_cast<LPARAM>(&measure));
  return std::max(measure.itemHeight, 1);
}

void drawTextRow(const DRAWITEMSTRUCT& row, std::string_view text, HFONT font) {
  constexpr int indent = 4;
  const bool selected = row.itemState & ODS_SELECTED;
  look::fill(row.hDC, row.rcItem, selected ? COLOR_HIGHLIGHT : COLOR_WINDOW);
  RECT label = row.rcItem;
  label.left += indent;
  const SystemColor usual = row.itemState & ODS_DISABLED ? COLOR_GRAYTEXT : COLOR_WINDOWTEXT;
  look::drawLabel(row.hDC, label, text, selected ? COLOR_HIGHLIGHTTEXT : usual, DT_NOPREFIX, font);
}

LRESULT ListBox::answer(const Message& message) {
  if (const auto result = answerAboutRows(message)) return *result;
  if (const auto result = answerAboutSelection(message)) return *result;
  const LRESULT usual = Control::answer(message);
  switch (message.number) {
    case WM_CREATE:
      measureRows();
      break;
    case WM_GETDLGCODE:
      return DLGC_WANTARROWS | (togglesRow(message.index()) ? DLGC_WANTMESSAGE : 0);
    case WM_SETREDRAW:
      if (std::exchange(draws_, message.wParam != 0) != draws_) rowsChanged();
      break;
    case WM_SIZE:
      rowsChanged();
      break;
    case WM_HSCROLL:
      if (LOWORD(message.wParam) == SB_THUMBPOSITION) scrollToColumn(HIWORD(message.wParam));
      break;
    case WM_NCPAINT:
    case WM_ENABLE:
      drawBars();
      break;
    case WM_NCLBUTTONDOWN:
    case WM_NCLBUTTONDBLCLK:
      trackBarAt(unpackPoint(message.lParam));
      break;
    case WM_LBUTTONDOWN:
      click(unpackPoint(message.lParam));
      break;
    case WM_LBUTTONDBLCLK:
      if (rowAt(unpackPoint(message.lParam)) >= 0) tell(LBN_DBLCLK);
      break;
    case WM_KEYDOWN:
      pressKey(message.index());
      break;
  }
  return usual;
}

// ---- Rows

std::optional<LRESULT> ListBox::answerAboutRows(const Message& message) {
  const int row = message.index();
  switch (message.number) {
    case LB_ADDSTRING:
      return insert(-1, message.pointer<const char>());
    case LB_INSERTSTRING:
      return insert(row, message.pointer<const char>());
    case LB_DELETESTRING:
      return remove(row);
    case LB_RESETCONTENT:
      rows_.clear();
      focusRow_ = anchor_ = -1;
      rowsChanged();
      return 0;
    case LB_GETCOUNT:
      return count();
    case LB_GETTEXT:
      return has(row) ? copyText(rows_[row].text, message.pointer<char>(), INT32_MAX) : -1;
    case LB_GETTEXTLEN:
      return has(row) ? std::ssize(rows_[row].text) : -1;
    case LB_GETITEMRECT:
      *message.pointer<RECT>() = has(row) ? areaOf(row) : RECT{};
      return has(row) ? 1 : -1;
    case LB_GETTOPINDEX:
      return topLine_ * rowsInLine();
    case LB_SETTOPINDEX:
      if (has(row)) scrollToLine(row / rowsInLine());
      return has(row) ? 0 : -1;
    case LB_SETCOLUMNWIDTH:
    case LB_SETHORIZONTALEXTENT:
      (message.number == LB_SETCOLUMNWIDTH ? columnWidth_ : rowsWidth_) = std::max(row, 1);
      rowsChanged();
      return 0;
  }
  return {};
}

int ListBox::insert(int at, const char* text) {
  if (at == -1) at = count();
  if (at < 0 || at > count()) return -1;
  rows_.insert(rows_.begin() + at, {text && !(style() & LBS_NODATA) ? text : ""});
  for (int* mark : {&focusRow_, &anchor_}) *mark += *mark >= at;
  rowsChanged();
  return at;
}

int ListBox::remove(int row) {
  if (!has(row)) return -1;
  rows_.erase(rows_.begin() + row);
  for (int* mark : {&focusRow_, &anchor_}) *mark -= *mark > row || *mark == count();
  rowsChanged();
  return count();
}

/// Many rows may come or go in one go: they are painted later.
void ListBox::rowsChanged() {
  topLine_ = std::min(topLine_, lastTopLine());
  leftColumn_ = std::min(leftColumn_, lastLeftColumn());
  if (draws_) InvalidateRect(window(), nullptr, false);
}

// ---- Places and scrolling

int ListBox::linesInView() const {
  return hasColumns() ? std::max(client().right / columnWidth_, 1) : rowsInView();
}

int ListBox::lastTopLine() const {
  return std::max((count() + rowsInLine() - 1) / rowsInLine() - linesInView(), 0);
}

RECT ListBox::areaOf(int row) const {
  const int line = row / rowsInLine() - topLine_;
  if (!hasColumns())
    return moved({0, 0, std::max(client().right, rowsWidth_), rowHeight_},
                 -leftColumn_ * columnWidth_, line * rowHeight_);
  return moved({0, 0, columnWidth_, rowHeight_}, line * columnWidth_,
               row % rowsInLine() * rowHeight_);
}

int ListBox::rowAt(POINT point) const {
  if (!contains(client(), point)) return -1;
  const int down = point.y / rowHeight_;
  if (hasColumns() && down >= rowsInLine()) return -1;
  const int row = (topLine_ + (hasColumns() ? point.x / columnWidth_ : 0)) * rowsInLine() + down;
  return has(row) ? row : -1;
}

void ListBox::scrollToLine(int line) {
  line = std::clamp(line, 0, lastTopLine());
  if (std::exchange(topLine_, line) != line) show();
}

int ListBox::lastLeftColumn() const {
  const int hidden = hasColumns() ? 0 : std::max(rowsWidth_ - client().right, 0);
  return (hidden + columnWidth_ - 1) / columnWidth_;
}

void ListBox::scrollToColumn(int column) {
  column = std::clamp(column, 0, lastLeftColumn());
  if (std::exchange(leftColumn_, column) != column) show();
}

void ListBox::reveal(int row) {
  const int line = row / rowsInLine();
  topLine_ = std::clamp(topLine_, line - linesInView() + 1, line);
}

Bar ListBox::barOf(bool vertical) const {
  const FrameParts parts = withWindow(window(), partsOf);
  const RECT& area = vertical ? parts.verticalBar : parts.horizontalBar;
  if (vertical != hasColumns())
    return {area, vertical, 0, lastTopLine(), topLine_, linesInView(), isEnabled()};
  const int columns = std::max(client().right / columnWidth_, 1);
  return {area, vertical, 0, lastLeftColumn(), leftColumn_, columns, isEnabled()};
}

void ListBox::drawBars() const {
  for (const bool vertical : {true, false}) drawBar(window(), barOf(vertical));
}

bool ListBox::trackBarAt(POINT point) {
  const LRESULT part =
      withWindow(window(), [point](WindowObject& w) { return hitTestFrame(w, point); });
  if (part != HTVSCROLL && part != HTHSCROLL) return false;
  const bool vertical = part == HTVSCROLL;
  const auto shown = [&] { return barOf(vertical); };
  const auto scroll = [&](std::uint16_t code, int position) {
    if (code == SB_ENDSCROLL) return;
    const Bar bar = shown();
    const int page = std::max(bar.page - 1, 1), steps[] = {-1, 1, -page, page};
    const int wanted = code <= SB_PAGEDOWN ? bar.position + steps[code] : position;
    vertical != hasColumns() ? scrollToLine(wanted) : scrollToColumn(wanted);
  };
  trackBar(window(), point, shown, scroll);
  return true;
}

// ---- Painting

void ListBox::drawRowsWith(std::function<void(DRAWITEMSTRUCT&)> draw, int height) {
  drawRow_ = std::move(draw);
  rowHeight_ = height;
}

void ListBox::measureRows() {
  const int usual = lineHeight() + 2;
  if (!(style() & LBS_OWNERDRAWFIXED))
    return drawRowsWith(
        [this](DRAWITEMSTRUCT& row) { drawTextRow(row, rows_[row.itemID].text, font()); }, usual);
  const auto askParent = [this](DRAWITEMSTRUCT& row) {
    SendMessageA(GetParent(window()), WM_DRAWITEM, id(), reinterpret_cast<LPARAM>(&row));
  };
  drawRowsWith(askParent, askRowHeight(window(), ODT_LISTBOX, usual));
}

void ListBox::paint(HDC context) {
  drawBars();
  if (!draws_) return;
  const RECT all = client();
  look::fill(context, all, COLOR_WINDOW);
  SelectObject(context, font());
  for (int row = topLine_ * rowsInLine(); has(row); ++row) {
    const RECT area = areaOf(row);
    if (area.top >= all.bottom || area.left >= all.right) break;
    if (!isDue(area)) continue;
    const std::uint32_t state = (rows_[row].selected ? ODS_SELECTED : 0) |
                                (isEnabled() ? 0 : ODS_DISABLED) |
                                (row == focusRow_ && hasFocus() ? ODS_FOCUS : 0);
    DRAWITEMSTRUCT item{ODT_LISTBOX, id(), row, ODA_DRAWENTIRE, state, window(), context, area, 0};
    drawRow_(item);
  }
}

void ListBox::show() const {
  if (draws_) repaint();
}

void ListBox::showRow(int row) const {
  if (!draws_ || !has(row)) return;
  const RECT area = areaOf(row), shown = intersect(area, client());
  if (!isEmpty(shown)) repaint(&shown);
}

// ---- The selection

std::optional<LRESULT> ListBox::answerAboutSelection(const Message& message) {
  const int row = message.index();
  switch (message.number) {
    case LB_GETSEL:
      return has(row) ? rows_[row].selected : -1;
    case LB_GETCURSEL:
      return has(focusRow_) && (selectsSeveral() || rows_[focusRow_].selected) ? focusRow_ : -1;
    case LB_SETCURSEL:
      if (selectsSeveral() || (row != -1 && !has(row))) return -1;
      if (has(row)) reveal(row);
      moveTo(row, false);
      return row;
    case LB_SETSEL: {
      const auto which = static_cast<std::int32_t>(message.lParam);
      if (!selectsSeveral() || (which != -1 && !has(which))) return -1;
      for (Row& each : which == -1 ? std::span(rows_) : std::span(&rows_[which], 1))
        each.selected = message.wParam != 0;
      if (which == -1) {
        show();
        return 0;
      }
      const int focusBefore = focusRow_;
      if (message.wParam != 0) focusRow_ = anchor_ = which;
      if (hasFocus() && focusBefore != focusRow_) showRow(focusBefore);
      showRow(which);
      return 0;
    }
    case LB_GETSELCOUNT:
    case LB_GETSELITEMS: {
      const bool lists = message.number == LB_GETSELITEMS;
      int found = 0;
      for (int i = 0; i < count() && (!lists || found < message.index()); ++i) {
        if (rows_[i].selected && lists) message.pointer<std::int32_t>()[found] = i;
        found += rows_[i].selected;
      }
      return selectsSeveral() ? found : -1;
    }
  }
  return {};
}

void ListBox::selectOnly(int from, int to) {
  for (int row = 0; row < count(); ++row)
    rows_[row].selected = row >= std::min(from, to) && row <= std::max(from, to);
}

/// Where each row toggles by itself, only the focus moves. Nothing scrolls: what the mouse is on
/// stays there, also when it shows only in part.
void ListBox::moveTo(int row, bool extends) {
  if (!extends || !(style() & LBS_EXTENDEDSEL) || !has(anchor_)) anchor_ = row;
  if (!(style() & LBS_MULTIPLESEL)) selectOnly(anchor_, row);
  focusRow_ = row;
  show();
}

void ListBox::click(POINT point) {
  SetFocus(window());
  const int row = rowAt(point);
  if (row < 0) return;
  if ((style() & LBS_MULTIPLESEL) || (selectsSeveral() && isHeld(VK_CONTROL))) {
    rows_[row].selected ^= true;
    focusRow_ = anchor_ = row;
    show();
    return tell(LBN_SELCHANGE);
  }
  moveTo(row, isHeld(VK_SHIFT));
  // Whoever has cleared the shift key for this click wants one row: dragging only moves it then.
  const bool extends = isHeld(VK_SHIFT) || GetAsyncKeyState(VK_SHIFT) >= 0;
  followMouse(window(), onScreen(window(), point), [&](POINT mouse, bool repeat) {
    const POINT at = inClient(window(), mouse);
    int reached = rowAt(at);
    if (repeat && (at.y < 0 || at.y >= client().bottom)) {
      reached = focusRow_ + (at.y < 0 ? -1 : 1);
      has(reached) ? reveal(reached) : scrollToLine(reached / rowsInLine());
    }
    if (has(reached) && reached != focusRow_) moveTo(reached, extends);
  });
  tell(LBN_SELCHANGE);
}

void ListBox::pressKey(int key) {
  if (togglesRow(key) && has(focusRow_)) {
    rows_[focusRow_].selected ^= true;
    show();
    return tell(LBN_SELCHANGE);
  }
  const int page = std::max(linesInView() * rowsInLine() - 1, 1);
  const std::optional<int> row = rowAfterKey(key, focusRow_, count(), page, rowsInLine());
  if (!row) return;
  reveal(*row);
  moveTo(*row, isHeld(VK_SHIFT));
  tell(LBN_SELCHANGE);
}

void ListBox::tell(std::uint16_t code) const {
  if (style() & LBS_NOTIFY) notify(code);
}

static const PredefinedClass listBoxes(describeControl<ListBox>("ListBox", CS_DBLCLKS));

}  // namespace lumenfold::platform
