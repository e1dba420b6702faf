/*
 * Works buttons, edit fields, scroll bars, lists and combo boxes with mouse and keys, and checks
 * what they show, hold and tell their parent. The parent's procedure writes notifications and
 * scroll messages into the shared notes. A test queues steps on user; they wait until messages are
 * handled, as a rule in work(), which empties notes first and returns what came in. The effect of
 * queued steps can be checked only after that.
 */
#include <gtest/gtest.h>
#include <lumenfold/platform/controls.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/menus.h>

#include <set>

#include "support/desktop_user.h"

using namespace lumenfold::platform;

namespace {

using Notes = std::vector<int>;
Notes notes;  // notifications, and scroll codes with their position times 100

LRESULT parentProcedure(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  if (message == WM_COMMAND) notes.push_back(HIWORD(wParam));
  // Codes stay below 100, so both parts can be read back: position 3 with SB_THUMBPOSITION, 4,
  // gives 304.
  if (message == WM_HSCROLL || message == WM_VSCROLL)
    notes.push_back(LOWORD(wParam) + 100 * HIWORD(wParam));
  return DefWindowProcA(window, message, wParam, lParam);
}

/// A window whose client area begins at the screen's corner.
class Controls : public testing::Test {
 protected:
  Controls() {
    const WNDCLASSA description{.lpfnWndProc = parentProcedure,
                                .hbrBackground = systemColorBrush(COLOR_BTNFACE),
                                .lpszClassName = "Parent"};
    RegisterClassA(&description);
    parent = CreateWindowExA(0, "Parent", "", WS_POPUP | WS_VISIBLE, 0, 0, 400, 300, nullptr,
                             nullptr, nullptr, nullptr);
  }
  ~Controls() override { DestroyWindow(parent); }

  HWND add(const char* kind, const char* title, std::uint32_t style, RECT place) const {
    // place holds edges, but the call wants a size: {10, 20, 100, 40} makes a window 90 wide and
    // 20 high.
    return CreateWindowExA(0, kind, title, WS_CHILD | WS_VISIBLE | style, place.left, place.top,
                           place.right - place.left, place.bottom - place.top, parent, nullptr,
                           nullptr, nullptr);
  }
  static void fill(HWND control, std::uint32_t message, int rows) {
    for (int row = 0; row < rows; ++row)
      SendMessageA(control, message, 0,
                   reinterpret_cast<LPARAM>(("Row " + std::to_string(row)).c_str()));
  }
  static LRESULT ask(HWND control, std::uint32_t message) {
    return SendMessageA(control, message, 0, 0);
  }
  static std::string textOf(HWND control) {
    char text[200];
    return {text, static_cast<std::size_t>(GetWindowTextA(control, text, sizeof text))};
  }
  Notes work() {
    notes.clear();
    user.finish();
    return notes;
  }

  lumenfold::DesktopUser user;
  HWND parent;
};

TEST_F(Controls, ButtonsAreClickedWhereTheMouseGoesUpOnThem) {
  add("BUTTON", "Group", BS_GROUPBOX, {0, 0, 200, 100});
  const HWND box = add("BUTTON", "Check", BS_CHECKBOX, {10, 20, 100, 40});
  // Four gestures, two notes: the click and Space count, the drag ends off the box, and the last
  // click meets only the group box. The check stays 0 because a BS_CHECKBOX leaves setting it to
  // its owner.
  user.click({20, 30}).key(VK_SPACE).drag({20, 30}, {150, 30}).click({150, 80});
  EXPECT_EQ(work(), (Notes{BN_CLICKED, BN_CLICKED}));
  EXPECT_EQ(ask(box, BM_GETCHECK), 0);
  const auto unchecked = desktop::picture().pixels;
  SendMessageA(box, BM_SETCHECK, 1, 0);
  EXPECT_NE(desktop::picture().pixels, unchecked);
  EnableWindow(box, false);
  user.click({20, 30});
  EXPECT_EQ(work(), Notes{});
}

TEST_F(Controls, TheTextCursorStaysBehindInItsField) {
  add("EDIT", "", 0, {0, 0, 100, 20});
  const HCURSOR arrow = LoadCursorA(nullptr, IDC_ARROW), beam = LoadCursorA(nullptr, IDC_IBEAM);
  const std::pair<POINT, HCURSOR> moves[] = {
      {{50, 10}, beam}, {{50, 200}, arrow}, {{60, 10}, beam}, {{500, 400}, arrow}};
  for (const auto& [point, expected] : moves) {
    user.moveTo(point);
    work();
    EXPECT_EQ(GetCursor(), expected) << point.x << ", " << point.y;
  }

  user.moveTo({50, 200});
  work();
  SetCursor(beam);  // the window's program has set it, and may leave it
  user.moveTo({60, 200});
  work();
  EXPECT_EQ(GetCursor(), beam);
  SetCursor(arrow);
}

TEST_F(Controls, TextIsTypedSelectedAndScrolled) {
  const HWND line = add("EDIT", "two", ES_AUTOHSCROLL, {0, 0, 60, 20});
  // The click past the text puts the caret at its end. After Home and "one ", Shift+Right selects
  // the t of two, which T replaces; Delete then takes the w, leaving To, Backspace takes the last
  // e, and Return adds nothing to a single line.
  user.click({55, 10})
      .type(" three four five")
      .key(VK_HOME)
      .type("one ")
      .key(VK_RIGHT, {VK_SHIFT})
      .type("T");
  user.key(VK_DELETE).key(VK_END).key(VK_BACK).key(VK_RETURN);
  const Notes told = work();
  EXPECT_EQ(textOf(line), "one To three four fiv");
  EXPECT_EQ(told.front(), EN_SETFOCUS);
  EXPECT_EQ(told.back(), EN_CHANGE);
  user.doubleClick({52, 10}).type("5");
  work();
  EXPECT_EQ(textOf(line), "one To three four 5") << "the end had scrolled into view";

  const HWND lines = add("EDIT", "aaaa bbbb cccc", ES_MULTILINE, {0, 30, 45, 100});
  user.drag({1, 36}, {1, 52}).type("x ").key(VK_DOWN).key(VK_END).key(VK_RETURN).type("d");
  work();
  EXPECT_EQ(textOf(lines), "x bbbb cccc\rd");
}

TEST_F(Controls, AClickPutsTheCaretIntoTheLineUnderIt) {
  const HWND field = add("EDIT", "one\rtwo\rthree\rfour\rfive\rsix", ES_MULTILINE, {0, 0, 100, 50});
  constexpr POINT top{2, 0}, shownInPart{2, 47};
  const auto leave = [] { SetFocus(nullptr); };
  // The clicked line shows only in part; scrolling to show it whole must not put the caret into
  // another line. Afterwards the same point lies over a lower line: first over four, at last over
  // six.
  user.click(shownInPart).then(leave).click(shownInPart).type("4");
  user.click(shownInPart).then(leave).then([field] { SetFocus(field); });  // now all of it shows
  user.click(shownInPart).type("6");
  work();
  EXPECT_EQ(textOf(field), "one\rtwo\rthree\r4four\rfive\r6six");
  SendMessageA(field, EM_SETSEL, 0, 0);
  user.drag(top, {2, 100}).click(top).type("-");
  work();
  EXPECT_EQ(textOf(field), "one\rtwo\rthree\r-4four\rfive\r6six") << "dragging scrolled it";
}

TEST_F(Controls, ASecondClickIsAFirstOneWhereTheFocusHasLeftTheField) {
  const HWND field = add("EDIT", "one two", 0, {0, 0, 100, 20});
  // Pressed again at once in the same place, this would be a double-click if the field had kept
  // the focus; it would select one, and the dash would replace it.
  user.click({2, 10}).then([] { SetFocus(nullptr), desktop::pressMouse(); }).release().type("-");
  work();
  EXPECT_EQ(textOf(field), "-one two");
}

TEST_F(Controls, AFieldOfSeveralLinesHidesNoneThatItHasRoomFor) {
  constexpr int width = 60, height = 60, left = 100;
  add("EDIT", "a\rb\rc", ES_MULTILINE, {0, 0, width, height});
  const HWND field = add("EDIT", "a\rb\rc\r\r\r\r", ES_MULTILINE, {left, 0, left + width, height});
  const auto showsAll = [&] {
    SetFocus(nullptr);  // without a caret
    work();
    const desktop::Image screen = desktop::picture();
    for (int at = 0; at < width * height; ++at)
      if (screen.at(at % width, at / width) != screen.at(left + at % width, at / width))
        return false;
    return true;
  };
  const auto resize = [&](int to) {
    SetWindowPos(field, nullptr, 0, 0, width, to, SWP_NOMOVE | SWP_NOZORDER);
  };
  SendMessageA(field, EM_SETSEL, 9, 9);
  EXPECT_FALSE(showsAll());
  SetFocus(field);
  user.key(VK_BACK).key(VK_BACK).key(VK_BACK).key(VK_BACK);
  work();
  EXPECT_TRUE(showsAll()) << "its text got shorter";
  resize(height / 3);
  // Position 5 is the end of a\rb\rc. At a height of 20 the caret's line pushes others out of
  // view, and they must come back as the field grows.
  SendMessageA(field, EM_SETSEL, 5, 5);
  EXPECT_FALSE(showsAll());
  resize(height);
  EXPECT_TRUE(showsAll()) << "it grew";
}

TEST_F(Controls, TextsAreCutAndPastedByKeys) {
  const HWND line = add("EDIT", "one two", ES_AUTOHSCROLL, {0, 0, 100, 20});
  const HWND lines = add("EDIT", "", ES_MULTILINE, {0, 30, 100, 100});
  const auto command = [this](char key) { user.key(key, {VK_CONTROL}); };
  user.doubleClick({5, 10});
  command('X');
  user.key(VK_END);
  command('V');
  work();
  EXPECT_EQ(textOf(line), " twoone");
  EXPECT_EQ(desktop::readClipboard("TEXT"), "one") << "where text edit has it, too";

  command('A');
  command('C');
  user.click({10, 60});
  command('V');
  user.key(VK_RETURN);
  command('V');
  work();
  EXPECT_EQ(textOf(lines), " twoone\r twoone");
  command('A');
  command('C');
  user.click({10, 10});
  command('A');
  command('V');
  work();
  EXPECT_EQ(textOf(line), " twoone") << "one line takes no more";
  desktop::putOnClipboard("TEXT", "name\ttown");
  command('A');
  command('V');
  work();
  EXPECT_EQ(textOf(line), "name town");

  // Nothing is lost when there is nothing to paste, or nobody to take it.
  desktop::putOnClipboard("TEXT", "\r");
  command('A');
  command('V');
  // The clipboard is held from a step, so that the paste before it still finds it free; the cut
  // can't hand its text over and must leave it in place.
  user.then([] { desktop::holdClipboard(true); });
  command('X');
  work();
  desktop::holdClipboard(false);
  EXPECT_EQ(textOf(line), "name town");
}

TEST_F(Controls, TheCaretBlinksOnWhileAMenuIsOpenAndAfterIt) {
  const HWND line = add("EDIT", "", 0, {0, 0, 60, 20});
  const HMENU menu = CreatePopupMenu();
  AppendMenuA(menu, MF_STRING, 1, "Item");
  SetFocus(line);
  std::set<std::vector<std::uint32_t>> looks;
  const auto watch = [&] {
    // Eight looks over 1.6 seconds, kept as a set: two different pictures are the caret on and
    // off. One would mean that it stood still, three that something else changed.
    for (int i = 0; i < 8; ++i)
      user.wait(200).then([&] { looks.insert(desktop::picture().pixels); });
  };
  watch();
  user.key(VK_ESCAPE);
  // This returns only when the menu closes, so the watching and the Escape have to be queued
  // before it.
  TrackPopupMenu(menu, TPM_NONOTIFY | TPM_RETURNCMD, 100, 100, 0, line, nullptr);
  EXPECT_EQ(std::exchange(looks, {}).size(), 2u);
  watch();
  work();
  EXPECT_EQ(looks.size(), 2u);
  DestroyMenu(menu);
}

TEST_F(Controls, ScrollBarsAndArrowsOnlyTell) {
  const HWND bar = add("SCROLLBAR", "", SBS_HORZ | SBS_TOPALIGN, {0, 0, 148, 40});
  SetScrollRange(bar, SB_CTL, 0, 50, false);
  SetScrollPos(bar, SB_CTL, 25, true);
  // On a bar 148 wide, the clicks meet the left arrow, the track on either side of the thumb, and
  // the strip below the bar, which tells nothing. At 25 of 50 the thumb sits in the middle, at 74,
  // and the drag takes it to 50. The bar leaves its stored position alone, so 25 is still there
  // afterwards.
  user.click({5, 8}).click({30, 8}).click({120, 8}).click({120, 30}).drag({74, 8}, {300, 8});
  EXPECT_EQ(work(),
            (Notes{SB_LINEUP, SB_ENDSCROLL, SB_PAGEUP, SB_ENDSCROLL, SB_PAGEDOWN, SB_ENDSCROLL,
                   5000 + SB_THUMBTRACK, 5000 + SB_THUMBPOSITION, SB_ENDSCROLL}));
  EXPECT_EQ(SetScrollPos(bar, SB_CTL, 99, true), 25);
  EXPECT_EQ(GetScrollPos(bar, SB_CTL), 50);
  user.press({140, 8}).wait(1000).release();
  EXPECT_GT(work().size(), 10u) << "a held arrow repeats";

  const HWND arrows = CreateUpDownControl(WS_CHILD | WS_VISIBLE, 0, 50, 16, 24, parent, 1, nullptr,
                                          nullptr, 3, 1, 2);
  // Unlike the scroll bar, this control keeps count itself: the two clicks on the lower arrow
  // bring 2 to 3, where it stops, and the upper one leads back to 2.
  user.click({8, 68}).click({8, 68}).click({8, 54});
  EXPECT_EQ(work(), (Notes{304, 308, 304, 308, 204, 208}));
  EXPECT_EQ(ask(arrows, UDM_GETPOS), 2);
}

TEST_F(Controls, ListsSelectInThreeWaysAndScroll) {
  const auto selected = [](HWND list) {
    Notes rows;
    for (int row = 0; row < ask(list, LB_GETCOUNT); ++row)
      if (SendMessageA(list, LB_GETSEL, row, 0)) rows.push_back(row);
    return rows;
  };
  // The clicks are row 2, row 4 with Shift, row 0 with Ctrl. A plain list keeps the last; an
  // extended one adds 0 to the range 2 to 4; a multiple one toggles the clicked rows and ignores
  // the keys.
  const std::pair<std::uint32_t, Notes> cases[] = {
      {0, {0}}, {LBS_EXTENDEDSEL, {0, 2, 3, 4}}, {LBS_MULTIPLESEL, {0, 2, 4}}};
  for (const auto& [style, wanted] : cases) {
    const HWND list = add("LISTBOX", "", WS_VSCROLL | LBS_NOTIFY | style, {0, 0, 116, 120});
    fill(list, LB_ADDSTRING, 30);
    const auto middleOf = [list](int row) {
      RECT area;
      SendMessageA(list, LB_GETITEMRECT, row, reinterpret_cast<LPARAM>(&area));
      return POINT{20, area.top + 5};
    };
    user.click(middleOf(2)).hold(VK_SHIFT).click(middleOf(4)).letGo(VK_SHIFT);
    user.hold(VK_CONTROL).click(middleOf(0)).letGo(VK_CONTROL);
    EXPECT_EQ(work(), Notes(3, LBN_SELCHANGE));
    EXPECT_EQ(selected(list), wanted);
    // The points are worked out as the steps are queued, before the two clicks on the bar's arrow
    // scroll. So the double-click on the place of row 0 meets row 2.
    user.click({108, 115}).click({108, 115}).doubleClick(middleOf(0));
    EXPECT_EQ(work(), (Notes{LBN_SELCHANGE, LBN_DBLCLK}));
    EXPECT_EQ(ask(list, LB_GETCURSEL), 2);
    user.key(VK_END).key(VK_UP);
    work();
    EXPECT_EQ(ask(list, LB_GETCURSEL), 28);
    EXPECT_GT(ask(list, LB_GETTOPINDEX), 20);

    constexpr POINT lowest{20, 119};
    SendMessageA(list, LB_SETTOPINDEX, 0, 0);
    // Counts the rows that show whole. If a row is 16 high, 120 / 16 is 7, and row 7, which begins
    // at 112, is the one that a click at 119 hits.
    const int rowsInView = 120 / (middleOf(1).y - middleOf(0).y);
    user.doubleClick(lowest);
    work();
    EXPECT_EQ(ask(list, LB_GETCURSEL), rowsInView) << "the row that shows in part";
    EXPECT_EQ(ask(list, LB_GETTOPINDEX), 0);
    user.press(lowest).moveTo({20, 200}).wait(6000).release();
    work();
    // Held below the list, the mouse scrolls it to its end, with row 30 - 7 = 23 on top in that
    // example; a multiple list doesn't follow the drag and stays.
    EXPECT_EQ(ask(list, LB_GETTOPINDEX), style & LBS_MULTIPLESEL ? 0 : 30 - rowsInView);
    DestroyWindow(list);
  }
}

TEST_F(Controls, AListWithColumnsScrollsSideways) {
  const HWND list =
      add("LISTBOX", "", LBS_MULTICOLUMN | LBS_OWNERDRAWFIXED | WS_HSCROLL, {0, 0, 200, 100});
  SendMessageA(list, LB_SETCOLUMNWIDTH, 100, 0);
  fill(list, LB_ADDSTRING, 40);
  RECT first{};
  SendMessageA(list, LB_GETITEMRECT, 0, reinterpret_cast<LPARAM>(&first));
  // Rows in a column once the scroll bar has its share. With 5 of them, the bar's arrow scrolls
  // one column on, the click hits column 2, row 1, which is item 11, and Right goes to 16; to show
  // column 3 the list then begins with column 2, item 10.
  const int inColumn = (100 - GetSystemMetrics(SM_CYHSCROLL)) / first.bottom;
  user.click({195, 92}).click({150, first.bottom + 1}).key(VK_RIGHT);
  work();
  EXPECT_EQ(ask(list, LB_GETCURSEL), 3 * inColumn + 1);
  EXPECT_EQ(ask(list, LB_GETTOPINDEX), 2 * inColumn);
}

TEST_F(Controls, AComboBoxDropsItsListOverOtherWindows) {
  const HWND combo =
      add("COMBOBOX", "", CBS_DROPDOWNLIST | WS_BORDER | WS_VSCROLL, {10, 270, 110, 400});
  fill(combo, CB_ADDSTRING, 20);
  // The second click is in the middle of list row 2: its y is 333, beyond the parent's lower edge
  // at 300.
  user.click({50, 280}).click({50, 293 + 2 * 16 + 8});
  EXPECT_EQ(work(), (Notes{CBN_DROPDOWN, CBN_SELENDOK, CBN_SELCHANGE, CBN_CLOSEUP}));
  EXPECT_EQ(ask(combo, CB_GETCURSEL), 2);
  const auto closed = desktop::picture().pixels;
  user.click({50, 280}).key(VK_DOWN).key(VK_ESCAPE).click({50, 280}).click({300, 20});
  work();
  EXPECT_EQ(desktop::picture().pixels, closed);
  user.key(VK_DOWN).key(VK_SPACE).key(VK_END).key(VK_RETURN);
  work();
  EXPECT_EQ(ask(combo, CB_GETCURSEL), 19);
}

}  // namespace
