// The window system by itself: messages, input, children and frames.

#include <gtest/gtest.h>
#include <lumenfold/platform/menus.h>

#include "support/desktop_user.h"
#include "support/native_windows.h"

using namespace lumenfold::platform;
using lumenfold::DesktopUser;
using lumenfold::dispatchMessages;

namespace {

// Shared by all windows that use listen, in the order of arrival. The fixture clears it, since it
// outlives a test.
std::vector<MSG> heard;

/// A window's user data, unless 0, is its answer to WM_NCHITTEST.
LRESULT listen(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  // Noted before the default procedure runs, so messages which that one sends in turn come later
  // in the list.
  heard.push_back({window, message, wParam, lParam});
  const LRESULT part = GetWindowLongA(window, GWL_USERDATA);
  if (message == WM_MEASUREITEM) reinterpret_cast<MEASUREITEMSTRUCT*>(lParam)->itemWidth = 30;
  return message == WM_NCHITTEST && part ? part : DefWindowProcA(window, message, wParam, lParam);
}

// A keyboard hook that swallows one key by returning 1 and hands others to the next hook. Key is
// compared with a virtual key code, so 'X' stops a small x as well.
template <char Key>
LRESULT takeKey(std::int32_t code, WPARAM wParam, LPARAM lParam) {
  return wParam == Key ? 1 : CallNextHookEx(nullptr, code, wParam, lParam);
}

// Picks one field from the messages of the given kinds. The whole list is emptied, including kinds
// that weren't asked for, so a second call sees only what came in between.
template <typename Field>
std::vector<Field> takeHeard(Field MSG::*field, std::initializer_list<std::uint32_t> messages) {
  std::vector<Field> found;
  for (const MSG& each : std::exchange(heard, {}))
    if (std::ranges::count(messages, each.message)) found.push_back(each.*field);
  return found;
}

class NativeWindows : public testing::Test {
 protected:
  NativeWindows() {
    // The window top is already open here, as members are made before this body runs. What its
    // opening left waiting is handled and forgotten, so a test starts with an empty list.
    dispatchMessages();
    heard.clear();
  }
  ~NativeWindows() override { DestroyWindow(top); }

  static HWND open(std::uint32_t style, const RECT& place, HWND parent = nullptr,
                   std::uint32_t extended = 0) {
    // The place is in the parent's client area for a child and on the screen for others. Its right
    // and bottom edges are turned into a width and a height.
    const HWND window = CreateWindowExA(
        extended, paperClass(), "Test", style | WS_VISIBLE, place.left, place.top,
        place.right - place.left, place.bottom - place.top, parent, nullptr, nullptr, nullptr);
    // Put in only after the window exists, so messages sent while it is being created are not
    // heard.
    SetWindowLongA(window, GWL_WNDPROC, reinterpret_cast<std::intptr_t>(listen));
    return window;
  }

  DesktopUser user;
  const HWND top = open(WS_OVERLAPPEDWINDOW, {96, 77, 396, 277});  // its client area: from 100, 100
};

using Windows = std::vector<HWND>;
using Numbers = std::vector<std::uint32_t>;

}  // namespace

TEST_F(NativeWindows, GetPostedMessagesThenInputThenPaintThenTimers) {
  // The work is set up in nearly the opposite order to the one in which it must arrive, so plain
  // first come, first served would fail.
  SetTimer(top, 5, 20, nullptr);
  putClockForward(1000);
  InvalidateRect(top, nullptr, false);
  desktop::typeText("?");
  // A thousand ticks are posted, yet a single one is expected: they merge while one is waiting.
  // WM_USER must follow it all the same.
  for (int i = 0; i < 1000; ++i) PostMessageA(top, tickMessage, 0, 0);
  PostMessageA(top, WM_USER, 0, 0);
  MSG message;
  EXPECT_FALSE(PeekMessageA(&message, top, WM_LBUTTONDOWN, WM_LBUTTONUP, PM_REMOVE));
  // Looking for a later message must not take it or those before it. The list below still has both
  // key presses of "?", which are Shift and the key itself, before its one character.
  ASSERT_TRUE(PeekMessageA(&message, top, WM_KEYUP, WM_KEYUP, PM_NOREMOVE));
  dispatchMessages();
  EXPECT_EQ(
      takeHeard(&MSG::message, {tickMessage, WM_USER, WM_KEYDOWN, WM_CHAR, WM_PAINT, WM_TIMER}),
      (Numbers{tickMessage, WM_USER, WM_KEYDOWN, WM_KEYDOWN, WM_CHAR, WM_PAINT, WM_TIMER}));

  // What is posted to a window goes away with it.
  PostMessageA(top, WM_USER, 0, 0);
  DestroyWindow(top);
  EXPECT_FALSE(PeekMessageA(&message, nullptr, WM_USER, WM_USER, PM_REMOVE));
}

TEST_F(NativeWindows, GetTheCharactersTypedUnlessAHookTakesThem) {
  const HHOOK first = SetWindowsHookExA(WH_KEYBOARD, takeKey<'X'>, nullptr, 0);
  // Neither hook may keep the other from its key: whichever runs first passes on what it doesn't
  // take. So x and y are both missing below, until the hooks are gone and the last x gets through.
  const HHOOK second = SetWindowsHookExA(WH_KEYBOARD, takeKey<'Y'>, nullptr, 0);
  desktop::typeText("xAy, \xE9!");
  dispatchMessages();
  EXPECT_TRUE(UnhookWindowsHookEx(first) && UnhookWindowsHookEx(second));
  desktop::typeText("x");
  dispatchMessages();
  EXPECT_EQ(takeHeard(&MSG::wParam, {WM_CHAR}),
            (std::vector<WPARAM>{'A', ',', ' ', 0xE9, '!', 'x'}));
}

TEST_F(NativeWindows, HoldTheDesktopsClosingUpOnceWhenTheyStay) {
  // Answers WM_CLOSE without closing, so that the windows are still there for the next request.
  const auto stay = [](HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
    return message == WM_CLOSE ? 0 : listen(window, message, wParam, lParam);
  };
  const HWND palette = open(WS_OVERLAPPEDWINDOW, {500, 77, 600, 277});
  // The plus turns the lambda into a plain function pointer, which the cast needs.
  for (const HWND each : {palette, top})
    SetWindowLongA(each, GWL_WNDPROC, reinterpret_cast<std::intptr_t>(+stay));
  dispatchMessages();  // or more would follow the command
  // The first request stops at the palette, which stays open. The next round tries the palette
  // again and then goes on to top.
  for (const Windows& expected : {Windows{palette}, {palette, top}}) {
    for (int i = 0; i < 2; ++i) {  // a busy program only looks whether something waits
      desktop::requestClose();
      MSG message;
      // The command is left in the queue, so the second request of a round finds it waiting and
      // must not add another.
      EXPECT_TRUE(PeekMessageA(&message, nullptr, WM_SYSCOMMAND, WM_SYSCOMMAND, PM_NOREMOVE));
    }
    dispatchMessages();
    EXPECT_EQ(takeHeard(&MSG::hwnd, {WM_SYSCOMMAND}), expected);
  }
  DestroyWindow(palette);
}

TEST_F(NativeWindows, GetTheClicksThatAreTheirs) {
  const HWND group = open(WS_CHILD, {0, 0, 200, 100}, top),
             inner = open(WS_CHILD, {20, 20, 60, 60}, top);
  // The client area starts at 100, 100. The group therefore covers 100 to 300 across and 100 to
  // 200 down, and lets clicks through to whatever is beneath it.
  SetWindowLongA(group, GWL_USERDATA, HTTRANSPARENT);
  const auto clicked = [&](POINT point) {
    user.click(point);
    user.finish();
    return takeHeard(&MSG::hwnd, {WM_LBUTTONDOWN});
  };
  // This point lies in both children and belongs to inner. The next one lies only in the group, so
  // its parent gets the click.
  EXPECT_EQ(clicked({130, 130}), Windows{inner});
  EXPECT_EQ(clicked({110, 110}), Windows{top});
  SetCapture(inner);
  // Far outside of every window here, but the capture still brings it to inner.
  EXPECT_EQ(clicked({700, 500}), Windows{inner});
  SetFocus(inner);
  // A disabled window can keep neither focus nor capture. The focus goes to its parent, as do
  // clicks on its place.
  EnableWindow(inner, false);
  EXPECT_EQ(std::pair(GetFocus(), GetCapture()), std::pair(top, HWND{}));
  EXPECT_EQ(clicked({130, 130}), Windows{top});

  EnableWindow(top, false);
  user.key('A').click({130, 130});
  user.finish();
  EXPECT_EQ(takeHeard(&MSG::hwnd, {WM_LBUTTONDOWN, WM_KEYDOWN}), Windows{});
  EnableWindow(top, true);
  // The third press comes soon after the second, but a double click is used up by its two presses,
  // so this one counts as a new single press.
  user.doubleClick({110, 110}).click({110, 110});
  user.finish();
  EXPECT_EQ(takeHeard(&MSG::message, {WM_LBUTTONDOWN, WM_LBUTTONDBLCLK}),
            (Numbers{WM_LBUTTONDOWN, WM_LBUTTONDBLCLK, WM_LBUTTONDOWN}));
}

TEST_F(NativeWindows, ChildrenArePaintedAfterTheirParentsWithTheirFrames) {
  // Made first and yet expected to paint last, because it is transparent and needs its siblings'
  // pixels beneath it.
  const HWND glass = open(WS_CHILD, {0, 0, 200, 100}, top, WS_EX_TRANSPARENT);
  const HWND field = open(WS_CHILD | WS_VSCROLL, {210, 20, 280, 60}, top, WS_EX_CLIENTEDGE);
  const HWND plain = open(WS_CHILD, {20, 20, 60, 60}, top);
  RECT client{};
  GetClientRect(field, &client);
  // The sunken edge takes 2 pixels on each side and the scroll bar 16 on the right, so 70 by 40
  // leaves 50 by 36.
  EXPECT_EQ(client, (RECT{0, 0, 70 - 4 - 16, 40 - 4}));
  dispatchMessages();
  // The field begins at 310, 120 on the screen, so this pixel is the corner of its frame. It must
  // not be white, or the check after the white fill below would prove nothing.
  const std::uint32_t edge = desktop::picture().at(310, 120);
  EXPECT_NE(edge, 0xFFFFFFu);
  constexpr RECT elsewhere{0, 0, 10, 10};
  // Opens over the corner and goes away again, which leaves the frame to be restored. The small
  // rectangle invalidated next lies elsewhere and must not replace that pending work.
  DestroyWindow(open(WS_POPUP, {300, 110, 320, 130}));
  InvalidateRect(top, &elsewhere, true);
  dispatchMessages();
  EXPECT_EQ(desktop::picture().at(310, 120), edge) << "it was uncovered just before";
  heard.clear();
  InvalidateRect(top, nullptr, true);
  dispatchMessages();
  EXPECT_EQ(takeHeard(&MSG::hwnd, {WM_PAINT}), (Windows{top, field, plain, glass}));
  EXPECT_EQ(desktop::picture().at(310, 120), edge);

  DestroyWindow(plain);
  RECT stale{};
  GetUpdateRect(top, &stale, false);
  // The place that the child leaves becomes stale in its parent, in the parent's own coordinates.
  EXPECT_EQ(stale, (RECT{20, 20, 60, 60}));
  EXPECT_EQ(takeHeard(&MSG::hwnd, {WM_PARENTNOTIFY, WM_DESTROY}), (Windows{top, plain}));

  // Fills all that is stale with white, without regard to the children. The field's frame survives
  // only if it is drawn after this.
  const WNDPROC fillGround = [](HWND window, std::uint32_t message, WPARAM wParam,
                                LPARAM lParam) -> LRESULT {
    if (message != WM_PAINT) return DefWindowProcA(window, message, wParam, lParam);
    PAINTSTRUCT paint;
    const HDC context = BeginPaint(window, &paint);
    FillRect(context, &paint.rcPaint, static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
    return EndPaint(window, &paint);
  };
  SetWindowLongA(top, GWL_WNDPROC, reinterpret_cast<std::intptr_t>(fillGround));
  DestroyWindow(open(WS_POPUP, {300, 110, 320, 130}));
  dispatchMessages();
  EXPECT_EQ(desktop::picture().at(310, 120), edge) << "its parent has drawn over it";
}

TEST_F(NativeWindows, OwnedWindowsStayAboveAndHandActivationBack) {
  const HWND other = open(WS_POPUP, {0, 0, 50, 50}),
             owned = open(WS_POPUP, {150, 150, 200, 200}, top);
  SetActiveWindow(other);
  dispatchMessages();
  SetActiveWindow(top);
  // Activating the owner brings it to the front, but what it owns stays in front of it. As owned
  // was never covered meanwhile, it has nothing to repaint.
  EXPECT_EQ(GetWindow(top, GW_HWNDFIRST), owned);
  EXPECT_FALSE(GetUpdateRect(owned, nullptr, false));
  SetActiveWindow(other);
  SetActiveWindow(owned);
  // Hiding the active window hands activation to its owner, although other was active just before.
  ShowWindow(owned, SW_HIDE);
  EXPECT_EQ(std::pair(GetActiveWindow(), GetFocus()), std::pair(top, top));
  EXPECT_FALSE(UnregisterClassA("PAPER", nullptr));
  // Takes the owned window along, and activation goes to the one top-level window left. The class
  // can be unregistered only when that one is gone too.
  DestroyWindow(top);
  EXPECT_FALSE(IsWindow(owned));
  EXPECT_EQ(GetActiveWindow(), other);
  DestroyWindow(other);
  EXPECT_TRUE(UnregisterClassA("PAPER", nullptr));
}

TEST_F(NativeWindows, AreDraggedByAnOutlineThatLeavesTheScreensMemoryAlone) {
  const auto memory = desktop::memory();
  const std::uint32_t ground = desktop::picture().at(420, 200);
  // Pressed on the caption and moved by 30 and 20. The outline's right edge goes from 396 to 426,
  // so its last column, 425, shows the ground inverted while the memory stays as it was.
  user.press({150, 85}).moveTo({180, 105}).then([&] {
    EXPECT_EQ(desktop::memory(), memory);
    EXPECT_EQ(desktop::picture().at(425, 200), ground ^ 0xFFFFFF);
  });
  user.release().runUntilDone(dispatchMessages);
  RECT frame;
  GetWindowRect(top, &frame);
  EXPECT_EQ(frame, (RECT{126, 97, 426, 297}));
  EXPECT_EQ(desktop::picture().at(435, 200), ground);
}

TEST_F(NativeWindows, ObeyTheBoxesOfTheirCaptions) {
  // Reads the frame before each click, as the boxes move with its right edge. An empty rectangle
  // means that the window no longer exists.
  const auto frameAfterClick = [&](int fromRight) {
    RECT frame{};
    GetWindowRect(top, &frame);
    user.click({frame.right - fromRight, frame.top + 12});
    user.finish();
    return GetWindowRect(top, &frame) ? frame : RECT{};
  };
  const RECT normal{96, 77, 396, 277};
  // At 32 from the right is the box that fills the screen and restores, at 51 the one that leaves
  // just a caption 27 pixels high, and at 12 the one that closes.
  EXPECT_EQ(frameAfterClick(32), (RECT{0, 0, 1024, 768}));
  EXPECT_EQ(frameAfterClick(32), normal);
  EXPECT_EQ(frameAfterClick(51), (RECT{96, 77, 396, 104}));
  EXPECT_EQ(frameAfterClick(51), normal);
  EXPECT_EQ(frameAfterClick(12), RECT{});
}

TEST_F(NativeWindows, FollowMenusWithinMenusAndLetTheOwnerDraw) {
  const HMENU bar = CreateMenu(), outer = CreatePopupMenu(), inner = CreatePopupMenu();
  // Enough items to make the menu nearly as tall as the screen, which the check of innermost
  // relies on.
  for (std::uintptr_t id = 1; id <= 60; ++id) AppendMenuA(inner, MF_STRING, id, "Item");
  AppendMenuA(outer, MF_POPUP, reinterpret_cast<std::uintptr_t>(inner), "&More");
  AppendMenuA(outer, MF_STRING, 98, "&\xC4ther");
  AppendMenuA(bar, MF_OWNERDRAW, 99, nullptr);
  AppendMenuA(bar, MF_POPUP, reinterpret_cast<std::uintptr_t>(outer), "&View");
  SetMenu(top, bar);
  EXPECT_EQ(takeHeard(&MSG::message, {WM_MEASUREITEM, WM_DRAWITEM}),
            (Numbers{WM_MEASUREITEM, WM_DRAWITEM}));
  RECT innermost{};
  // The click chooses the owner-drawn item, 99. Then Alt and V open the outer menu, Right enters
  // the inner one at its first item, and Up wraps round to the last, 60.
  user.click({140, 110}).key('V', {VK_MENU}).key(VK_RIGHT).key(VK_UP);
  // The menu opened last is the frontmost window, so its frame can be read before Return closes
  // it.
  user.then([&] { GetWindowRect(GetWindow(top, GW_HWNDFIRST), &innermost); }).key(VK_RETURN);
  // A small \xE4 has to find the mnemonic written as a capital \xC4.
  user.key('V', {VK_MENU}).type("\xE4");
  user.finish();
  EXPECT_EQ(takeHeard(&MSG::wParam, {WM_COMMAND}), (std::vector<WPARAM>{99, 60, 98}));
  EXPECT_TRUE(innermost.top >= 0 && innermost.bottom <= 768 && innermost.bottom > 700);
  // Destroying the window destroys its bar and, through it, the menus nested inside.
  DestroyWindow(top);
  EXPECT_FALSE(IsMenu(inner));
}

namespace {

// Global, because a window procedure can't capture the test's variables.
HMENU contextMenu = nullptr;
std::vector<std::int32_t> contextChoices;

LRESULT openContextMenu(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  POINT press = unpackPoint(lParam);
  ClientToScreen(window, &press);
  // Opens the menu 5 pixels up and left of the press, so that the pointer is already over it when
  // the button is released.
  if (message == WM_LBUTTONDOWN)
    contextChoices.push_back(TrackPopupMenu(contextMenu, TPM_NONOTIFY | TPM_RETURNCMD, press.x - 5,
                                            press.y - 5, 0, window, nullptr));
  return DefWindowProcA(window, message, wParam, lParam);
}

}  // namespace

TEST_F(NativeWindows, ChooseNothingByTheClickThatOpensAMenu) {
  contextMenu = CreatePopupMenu();
  const HMENU bar = CreateMenu();
  for (std::uintptr_t id = 1; id <= 11; ++id) AppendMenuA(contextMenu, MF_STRING, id, "Item");
  AppendMenuA(bar, MF_POPUP, reinterpret_cast<std::uintptr_t>(contextMenu), "&File");
  SetMenu(top, bar);
  // Only the place changes. The client area now starts at 600, close to the lower end of the
  // screen.
  SetWindowPos(top, nullptr, 96, 577, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
  const POINT title{110, 610}, near{112, 613};  // the menu has room only over its title
  // Moving by 2 and 3 pixels still counts as the opening click, so its release chooses nothing.
  // Only the later click at 120, 700 may add a command.
  user.press(title).moveTo(near).release().key(VK_ESCAPE);
  user.click(title).click({120, 700});
  user.finish();
  EXPECT_EQ(takeHeard(&MSG::wParam, {WM_COMMAND}).size(), 1u);

  SetWindowLongA(top, GWL_WNDPROC, reinterpret_cast<std::intptr_t>(openContextMenu));
  const POINT press{300, 640};
  // Again a tiny move, after which Escape makes the call return 0. The next press moves 40 pixels
  // down before the release, which is a choice.
  user.press(press).moveTo({302, 641}).release().key(VK_ESCAPE);
  user.press(press).moveTo({302, 680}).release();
  user.finish();
  ASSERT_EQ(contextChoices.size(), 2u);
  EXPECT_EQ(contextChoices[0], 0);
  EXPECT_GT(contextChoices[1], 0);
}

TEST_F(NativeWindows, ReachAllOfAMenuThatTheScreenHasNoRoomFor) {
  const HMENU bar = CreateMenu(), countries = CreatePopupMenu();
  for (std::uintptr_t id = 1; id <= 249; ++id)
    AppendMenuA(countries, MF_STRING, id, ("The Republic of Number " + std::to_string(id)).c_str());
  AppendMenuA(bar, MF_POPUP, reinterpret_cast<std::uintptr_t>(countries), "&Country");
  SetMenu(top, bar);
  // With nothing selected yet, Up goes to the last item, 249. In the next line Down then wraps
  // round to the first.
  user.click({110, 110}).key(VK_UP).key(VK_RETURN);
  user.click({110, 110}).key(VK_UP).key(VK_DOWN).key(VK_RETURN);
  user.finish();
  EXPECT_EQ(takeHeard(&MSG::wParam, {WM_COMMAND}), (std::vector<WPARAM>{249, 1}));

  // Resting the pointer at the right edge for three seconds scrolls the columns to their end. The
  // second round scrolls back by resting at the left edge, so the head of the first column can be
  // clicked.
  user.click({110, 110}).moveTo({1020, 400}).wait(3000).click({1000, 13});
  user.click({110, 110}).moveTo({1020, 400}).wait(3000).moveTo({3, 400}).wait(3000).click({40, 13});
  user.finish();
  const auto chosen = takeHeard(&MSG::wParam, {WM_COMMAND});
  ASSERT_EQ(chosen.size(), 2u);
  EXPECT_GT(chosen[0], 200u) << "at the head of the last column";
  EXPECT_EQ(chosen[1], 1u);
}
