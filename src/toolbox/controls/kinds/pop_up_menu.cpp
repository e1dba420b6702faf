// Pop-up menus: a title and a drop-down list in a frame, or, when narrow, a button with a triangle.
// The list has a blank row for each item; what it shows always comes from the menu.

#include <lumenfold/platform/menus.h>
#include <lumenfold/resources.h>

#include "frame/memory.h"
#include "storage/native_text.h"
#include "toolbox/controls/kinds/kind.h"
#include "toolbox/controls/kinds/pop_up_drawing.h"

namespace lumenfold {

using namespace platform;

namespace {

constexpr int widestButton = 20, buttonSize = 15, frameHeight = 22, rowHeight = 16, gap = 4;
constexpr std::int16_t emptyMenuId = 666;

/// As it was when the control was made.
struct TitleParts {
  // Both come from the control's first values: placement is the low byte of its value, width its
  // maximum. They are kept here because create then overwrites those fields with the range of the
  // items.
  int placement, width;
  SIZE extent;  // of the text; empty without one
};

/// Where the frame lies, and title and list in it.
struct Layout {
  Layout(const Rectangle& control, const TitleParts& given, int listHeight) {
    // Without a text a title above takes no room, and the frame is centered on the control like
    // the other placements. A control from 100 to 120 then has its frame from 99 to 121.
    const bool above = given.extent.cx > 0 && given.placement == popUpTitle::above;
    const int room = above ? roomAboveList(heightOf(control)) : 0;
    const int top = above ? control.top : (control.top + control.bottom) / 2 - frameHeight / 2;
    frame = rectangleOf(top, control.left, top + room + frameHeight, control.right);

    // Title and list are laid out relative to the frame, not to the owner's window. The list's
    // height includes the part that drops down, so it reaches below the frame.
    const int right = widthOf(control), width = std::max(given.extent.cx, given.width);
    const int titleTop = (rowHeight - given.extent.cy) / 2;
    if (given.placement == popUpTitle::above) {
      title = rectangleOf(0, 0, room, width);
      list = rectangleOf(room, 0, room + listHeight, right - gap);
    } else if (given.placement == popUpTitle::right) {
      // With a control 200 wide and a title of 60, the title lies from 140 to 204 and the list
      // from 0 to 132.
      title = rectangleOf(titleTop, right - width, rowHeight, right + gap);
      list = rectangleOf(0, 0, listHeight, right - width - 2 * gap);
    } else {
      title = rectangleOf(titleTop, 0, rowHeight, given.width);
      list = rectangleOf(0, given.width + gap, listHeight, right);
    }
  }

  /// The list takes the lower part of the control, or lies below one that is only a row high.
  static int roomAboveList(int height) {
    // A row and a frame need 16 + 22 = 38. A control 50 high leaves 28 above the list, which then
    // ends with the control; one 20 high gives all its 20 to the title, and the list begins
    // beneath it.
    return height < rowHeight + frameHeight ? height : height - frameHeight;
  }

  Rectangle frame, title, list;
};

// The record's value is what counts, and the selection in the list follows it. Values count from 1
// and rows from 0, hence the steps of one between them. As a list, the control has a frame whose
// children are title and list, with a hook on the frame and one on the list; as a button it has a
// single hooked window, and the three window fields stay null.
class PopUpMenu : public ControlKind {
 public:
  static constexpr bool takesClickFilter = true;

  // Both hooks come off first, so that messages sent while the frame is destroyed no longer reach
  // this object. A menu of its own leaves the menu list before it is disposed of; one that was
  // merely found there is left alone.
  ~PopUpMenu() {
    hook_.detach();
    frameHook_.detach();
    DestroyWindow(frame_);
    if (ownMenu_) {
      removeFromMenuList(ownMenu_);
      MenuDispose(ownMenu_);
    }
    destroyRecord(data_);
  }

  std::int32_t create(ControlHandle control) {
    control_ = control;
    // A copy, because the first minimum, value and maximum mean menu id, title placement and title
    // width, and are overwritten below while createList still needs them.
    const ToolboxControl given = record();
    shownMenu_ = chooseMenu(given.minimum);
    data_ = newClearedRecord<MenuHandle>();
    if (!data_) return memoryFullError;
    **data_ = shownMenu_;
    // The client can reach the menu's handle through the control's data and put another one there.
    // That is why menu() reads it anew at each call.
    record().data = asHandle(data_);
    record().value = record().minimum = 1;
    record().maximum = itemCount();
    if (widthOf(given.rectangle) <= widestButton) return createButton();
    createList(given);
    if (given.visible) show<SW_SHOW>(control);
    return kCtrlSetWindow(delegate, list_);
  }

  std::int32_t showTitle(ControlHandle control) {
    SetWindowTextA(title_, literalLabel(titleOf(control)).c_str());
    return noError;
  }
  template <std::int32_t How>
  std::int32_t show(ControlHandle) {
    // For a button the frame and title are null, and ShowWindow merely fails on them; window() is
    // then the button itself.
    for (const HWND each : {frame_, frame_ ? list_ : window(), title_}) ShowWindow(each, How);
    return noError;
  }
  std::int32_t draw(ControlHandle control) {
    redrawChild(title_);
    return kCtrlDraw(delegate, control);
  }
  std::int32_t showHilite(ControlHandle control) {
    const std::uint8_t hilite = (*control)->hilite;
    // Other values leave the title as it is, but the delegate hears of them all the same.
    if (hilite == activeHilite || hilite == inactiveHilite)
      EnableWindow(title_, hilite == activeHilite);
    return kCtrlHiliteChanged(delegate, control);
  }
  std::int32_t place(ControlHandle) {
    if (frame_)
      placeList();
    else
      placeChild(window(), placeOfButton());
    return noError;
  }
  std::int32_t showValue(ControlHandle control) {
    const int value = (*control)->value;
    // A value outside the menu leaves the selection where it was. Value 3 selects row 2.
    if (list_ && value >= 1 && value <= itemCount()) select(value - 1);
    return noError;
  }
  std::int32_t showMaximum(ControlHandle) {
    if (list_) matchRowCount();
    return noError;
  }

 private:
  // ---- The menu, which the client may change or replace at any time

  MenuHandle chooseMenu(std::int16_t id) {
    // The menu is sought as a resource first, then in the menu list, and at last an empty one is
    // made. ownMenu_ is set in the first and last case, which tells the destructor to dispose of
    // it.
    ownMenu_ = id != 0 ? MenuGetResource(id) : nullptr;
    if (ownMenu_) {
      DetachResourceHandle(asHandle(ownMenu_));
      return ownMenu_;
    }
    if (const MenuHandle listed = MenuFindById(id)) return listed;
    return ownMenu_ = MenuCreate(emptyMenuId, CountedString());
  }

  MenuHandle menu() const { return **data_; }
  std::int16_t itemCount() const { return MenuCountItems(menu()); }

  // The items are read from the menu at each call, so a change by the client shows without any
  // notice. A row outside the menu, negative ones included, gives nullopt.
  std::optional<MenuEntry> itemAt(int row) const {
    const std::vector<MenuEntry> items = itemsOf(menu());
    return row >= 0 && row < std::ssize(items) ? std::optional(items[row]) : std::nullopt;
  }
  // A row that doesn't exist isn't barred, which is what ends the search in passBarredRows at
  // either end of the menu.
  bool isBarred(int row) const {
    const std::optional<MenuEntry> item = itemAt(row);
    return item && !canBePicked(*item);
  }

  // ---- The drop-down list

  void createList(const ToolboxControl& given) {
    const std::string text = titleOf(control_);
    frame_ =
        createFrame(ownerWindow(), "PopUpShadow", WS_TABSTOP, given.rectangle, WS_EX_TRANSPARENT);
    // The hook has to be on before the list is made, because an owner-drawn combo box asks its
    // parent for the row height with WM_MEASUREITEM while it is being created.
    frameHook_.attach(frame_, this, &PopUpMenu::answerForFrame);
    const int placement = given.value & 0xFF;
    title_ = createChild(frame_, "STATIC", literalLabel(text).c_str(),
                         placement == popUpTitle::leftAlignedRight ? SS_RIGHT : SS_LEFT, {});
    titleParts_ = {placement, text.empty() ? 0 : given.maximum,
                   text.empty() ? SIZE{} : ChildContext(title_, fontOf(title_)).extentOf(text)};
    list_ = createChild(
        frame_, "COMBOBOX", text.c_str(),
        WS_BORDER | WS_VSCROLL | CBS_DROPDOWNLIST | CBS_OWNERDRAWFIXED | CBS_HASSTRINGS, {});
    // The rows are counted first, while listWidth_ is still 0; placeList then gives the list its
    // real width. The list's own hook follows last, so this setup doesn't pass through
    // answerForList.
    matchRowCount();
    placeList();
    select(0);
    hook_.attach(list_, this, &PopUpMenu::answerForList);
  }

  void placeList() {
    // A long menu drops down over at most half the height of the desktop.
    const int halfDesktop = heightOf(frameOnScreen(GetDesktopWindow())) / 2;
    const Layout layout(record().rectangle, titleParts_, std::min(droppedHeight(), halfDesktop));
    listWidth_ = widthOf(layout.list);
    placeChild(frame_, layout.frame);
    placeChild(title_, layout.title);
    placeChild(list_, layout.list);
  }

  int droppedHeight() const {
    const TEXTMETRICA font = ChildContext(list_, fontOf(list_)).metrics();
    // Two rows more than there are items, to make room for the field. With 19 for a row, five
    // items give 19 * 7 = 133.
    return (font.tmHeight + font.tmInternalLeading + font.tmExternalLeading) * (itemCount() + 2);
  }

  int selection() const { return static_cast<int>(SendMessageA(list_, CB_GETCURSEL, 0, 0)); }
  void select(int row) const { SendMessageA(list_, CB_SETCURSEL, static_cast<WPARAM>(row), 0); }

  void matchRowCount() const {
    // Only the number of rows matters, since their text isn't shown. With 5 items and 8 rows
    // lacking is -3: the first loop doesn't run, and the second deletes three rows.
    const LRESULT lacking = itemCount() - SendMessageA(list_, CB_GETCOUNT, 0, 0);
    if (lacking == 0) return;
    for (int i = 0; i < lacking; ++i) SendMessageA(list_, CB_ADDSTRING, 0, toWord(" "));
    for (int i = 0; i > lacking; --i) SendMessageA(list_, CB_DELETESTRING, 0, 0);
    if (lacking < 0) select(record().value - 1);  // the rows have moved up under the selection
    sizeChild(list_, listWidth_, droppedHeight());
  }

  Answer answerForFrame(const ChildMessage& m) {
    switch (m.number) {
      case WM_MEASUREITEM:
        m.record<MEASUREITEMSTRUCT>().itemHeight = rowHeight;
        return 1;
      case WM_DRAWITEM:
        // For an empty list Windows sends -1 as the row. That, like a row the menu no longer has,
        // is drawn from a default entry.
        drawPopUpItem(m.record<DRAWITEMSTRUCT>(),
                      itemAt(m.record<DRAWITEMSTRUCT>().itemID).value_or(MenuEntry{}), font_);
        return 1;
      case WM_SETFONT:
        for (const HWND each : {list_, title_}) SendMessageA(each, m.number, m.wParam, m.lParam);
        break;
      case WM_COMMAND:
        noteCommand(m);
        break;
    }
    passOnChildCreation(m);
    return {};
  }

  void noteCommand(const ChildMessage& m) {
    // The menu may have changed since the list was last open, so the rows are counted again before
    // it drops down.
    if (HIWORD(m.wParam) == CBN_DROPDOWN) matchRowCount();
    if (HIWORD(m.wParam) == CBN_SELENDCANCEL) select(record().value - 1);
    if (HIWORD(m.wParam) != CBN_SELCHANGE) return;
    // A choice that can't be picked is undone from the value, which hasn't changed yet. The parent
    // is told in either case, by a posted message that arrives after this one is done.
    if (isBarred(selection()))
      select(record().value - 1);
    else
      record().value = static_cast<std::int16_t>(selection() + 1);
    PostMessageA(GetParent(frame_), m.number, m.wParam, m.lParam);
  }

  Answer answerForList(const ChildMessage& m) {
    // The exchange stores the new menu before the list is touched. The messages sent below come
    // through this hook again, and would otherwise find the same difference each time.
    if (std::exchange(shownMenu_, menu()) != menu()) {
      matchRowCount();
      select(record().value - 1);
    }
    switch (m.number) {
      case WM_SETFONT:
        font_ = fromWord<HFONT>(static_cast<Word>(m.wParam));
        return SendMessageA(title_, m.number, m.wParam, m.lParam);
      case CB_GETLBTEXT:
      case CB_GETLBTEXTLEN: {
        // The rows hold blanks, so a request for their text is answered from the menu; an empty
        // text gives -1, which is CB_ERR.
        const std::string text = itemAt(static_cast<int>(m.wParam)).value_or(MenuEntry{}).text;
        if (text.empty()) return -1;
        if (m.number == CB_GETLBTEXT) std::memcpy(&m.record<char>(), text.c_str(), text.size() + 1);
        return std::ssize(text) + 1;
      }
      case WM_KEYDOWN:
        // The range covers page up and down, end, home and the four arrow keys. The message then
        // goes on, and the list makes the final step itself.
        if (m.wParam >= VK_PRIOR && m.wParam <= VK_DOWN) passBarredRows(static_cast<int>(m.wParam));
        break;
      case WM_LBUTTONDOWN:
        if (!offerClick(m)) return 0;
    }
    return {};
  }

  /// Moves onto the last of the barred rows in a key's way, from where the list goes on.
  void passBarredRows(int key) const {
    const int step = key == VK_PRIOR || key == VK_HOME || key == VK_LEFT || key == VK_UP ? -1 : 1;
    int row = selection();
    while (isBarred(row + step)) row += step;
    // With row 1 selected and rows 2 and 3 barred, the down key selects row 3 here, and the list
    // goes on to 4. If nothing follows the barred rows, the selection stays at 1.
    if (row != selection() && itemAt(row + step)) select(row);
  }

  // ---- The button

  Rectangle placeOfButton() const {
    const Rectangle place = record().rectangle;
    // Centered on the control: one from 0 to 20 has its button from 10 - 7 = 3 to 18.
    return offset({0, 0, buttonSize, buttonSize}, (place.left + place.right) / 2 - buttonSize / 2,
                  (place.top + place.bottom) / 2 - buttonSize / 2);
  }

  std::int32_t createButton() {
    const HWND made =
        createChild(ownerWindow(), blankClass("POPUPTRIANGLE"), "", 0, placeOfButton());
    hook_.attach(made, this, &PopUpMenu::answerForButton);
    return finishWindow(made);
  }

  Answer answerForButton(const ChildMessage& m) {
    if (m.number == WM_PAINT)
      drawTriangleButton(PaintScope(m.window).context(), clientAreaOf(m.window), false);
    if (m.number == WM_LBUTTONDOWN && offerClick(m)) runMenu(m.window);
    if (m.number == WM_COMMAND) {
      // The command number is the item's position from 1, and so the new value. The parent is told
      // afterwards, when the posted message finds the value already set.
      ControlSetValue(control_, static_cast<std::int16_t>(m.wParam));
      PostMessageA(GetParent(m.window), WM_COMMAND, 1, toWord(m.window));
    }
    return {};
  }

  /// The choice comes back as WM_COMMAND.
  void runMenu(HWND button) const {
    const HMENU native = CreatePopupMenu();
    int number = 0;
    for (const MenuEntry& item : itemsOf(menu())) {
      // Separators are counted too, so that the numbers agree with the control's values: the entry
      // after a separator in second place is number 3.
      const std::uint32_t flags = (item.isSeparator() ? MF_SEPARATOR : 0) |
                                  (canBePicked(item) ? 0 : MF_GRAYED) |
                                  (++number == record().value ? MF_CHECKED : 0);
      AppendMenuA(native, flags, number, literalLabel(item.text).c_str());
    }
    const RECT place = toNative(frameOnScreen(button));
    drawTriangleButton(ChildContext(button), clientAreaOf(button), true);
    const WaitScope waits;
    TrackPopupMenu(native, 0, place.right, place.top, 0, button, &place);
    DestroyMenu(native);
    drawTriangleButton(ChildContext(button), clientAreaOf(button), false);
  }

  MenuHandle** data_ = nullptr;
  // ownMenu_ is null while the menu belongs to the menu list. shownMenu_ is the one the rows were
  // last matched to, and is compared but not used for access.
  MenuHandle ownMenu_ = nullptr, shownMenu_ = nullptr;
  HWND frame_ = nullptr, title_ = nullptr, list_ = nullptr;  // null for a button
  MessageHook frameHook_;
  // Caught from WM_SETFONT for drawing the rows; until then it is null, and they are drawn in the
  // system font.
  HFONT font_ = nullptr;
  TitleParts titleParts_{};
  int listWidth_ = 0;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word PopupMenu_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  // Moving and resizing both lead to place, which works out everything from the control's whole
  // rectangle.
  return answerAsKind<
      PopUpMenu, Answers<kCtrlTitleChanged, &PopUpMenu::showTitle>,
      Answers<kCtrlHide, &PopUpMenu::show<SW_HIDE>>, Answers<kCtrlShow, &PopUpMenu::show<SW_SHOW>>,
      Answers<kCtrlDraw, &PopUpMenu::draw>, Answers<kCtrlHiliteChanged, &PopUpMenu::showHilite>,
      Answers<kCtrlMoved, &PopUpMenu::place>, Answers<kCtrlResized, &PopUpMenu::place>,
      Answers<kCtrlValueChanged, &PopUpMenu::showValue>,
      Answers<kCtrlMaximumChanged, &PopUpMenu::showMaximum>>(request, storage);
}

}  // namespace lumenfold
