// What the mouse does with a frame. An outline follows it, and the window only at the end: its
// owner can't paint meanwhile.

#include <algorithm>

#include "platform/user/messages/queues.h"
#include "platform/user/screen_copy.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {
namespace {

// x and y count from where the button went down. The opposite edge stays and sets the limit: a
// frame from 100 to 300, at least 120 wide, whose left edge is pulled by 150 gets min(250, 180) =
// 180. A corner passes one horizontal and one vertical test.
RECT dragged(RECT frame, std::int32_t part, int x, int y, SIZE smallest) {
  if (part == HTCAPTION) return moved(frame, x, y);
  if (part == HTLEFT || part == HTTOPLEFT || part == HTBOTTOMLEFT)
    frame.left = std::min(frame.left + x, frame.right - smallest.cx);
  if (part == HTRIGHT || part == HTTOPRIGHT || part == HTBOTTOMRIGHT)
    frame.right = std::max(frame.right + x, frame.left + smallest.cx);
  if (part == HTTOP || part == HTTOPLEFT || part == HTTOPRIGHT)
    frame.top = std::min(frame.top + y, frame.bottom - smallest.cy);
  if (part == HTBOTTOM || part == HTBOTTOMLEFT || part == HTBOTTOMRIGHT)
    frame.bottom = std::max(frame.bottom + y, frame.top + smallest.cy);
  return frame;
}

/// Where the frame is to be on the screen; as before when the user gives up.
RECT followMouse(HWND window, const RECT& before, std::int32_t part, POINT start) {
  const SIZE smallest = withWindow(window, smallestFrame);
  const InputGrab grab(window);
  RECT now = before;
  for (;;) {
    // The outline stands only while the loop waits. It is gone before any message is dispatched,
    // so what windows draw meanwhile doesn't mix with it.
    showOutline(now != before ? now : RECT{});
    const std::optional<MSG> message = grab.nextWhilePressed();
    showOutline({});
    // Without a message the press has ended in some other way than by letting go, which counts as
    // giving up.
    if (!message || (message->message == WM_KEYDOWN && message->wParam == VK_ESCAPE)) return before;
    if (grab.dispatchUnlessInput(*message)) continue;
    // Reckoned from the first frame each time, so an edge held at its limit follows again as soon
    // as the mouse comes back. A press without movement skips this: a frame already below the
    // smallest size would otherwise grow at a mere click.
    if (message->pt != start || now != before)
      now = dragged(before, part, message->pt.x - start.x, message->pt.y - start.y, smallest);
    if (message->message == WM_LBUTTONUP) return now;
  }
}

void dragOrSize(HWND window, std::int32_t part, POINT start) {
  RECT before{};
  GetWindowRect(window, &before);
  const RECT after = followMouse(window, before, part, start);
  // Covers Escape and the plain click too; SetWindowPos isn't called at all.
  if (after == before) return;
  POINT place{after.left, after.top};
  // The frame was followed in screen coordinates, but a child is placed from its parent's client
  // area.
  if (GetWindowLongA(window, GWL_STYLE) & WS_CHILD) ScreenToClient(GetParent(window), &place);
  std::uint32_t flags = SWP_NOZORDER | SWP_NOACTIVATE;
  if (part == HTCAPTION) flags |= SWP_NOSIZE;
  // Pulling the right or bottom edge leaves the corner in place, and this flag keeps WM_MOVE from
  // being announced.
  if (after.left == before.left && after.top == before.top) flags |= SWP_NOMOVE;
  SetWindowPos(window, nullptr, place.x, place.y, widthOf(after), heightOf(after), flags);
}

/// Whether the button went up inside the box.
bool trackBox(HWND window, std::int32_t box) {
  const auto show = [&](bool pressed) {
    withWindow(window, [&](WindowObject& w) {
      const std::int32_t wanted = pressed ? box : HTNOWHERE;
      // Draws only when the look changes, not with each movement inside the box.
      if (std::exchange(w.pressedBox, wanted) != wanted) refreshFrame(w);
    });
  };
  const InputGrab grab(window);
  show(true);
  bool inside = false;
  while (const std::optional<MSG> message = grab.nextWhilePressed()) {
    if (grab.dispatchUnlessInput(*message)) continue;
    inside =
        withWindow(window, [&](WindowObject& w) { return hitTestFrame(w, message->pt); }) == box;
    // Leaves before the next line resets the answer, so what was found at the release is what gets
    // returned.
    if (message->message == WM_LBUTTONUP) break;
    // Shows where the mouse is and sets the answer back to false. If the messages then end without
    // a release, the box doesn't count as pressed.
    show(std::exchange(inside, false));
  }
  show(false);
  return inside;
}

// A box whose state is already reached leads back: the minimize box of a minimized window restores
// it.
WPARAM commandOfBox(std::int32_t box, std::intptr_t style) {
  if (box == HTMINBUTTON) return style & WS_MINIMIZE ? SC_RESTORE : SC_MINIMIZE;
  if (box == HTMAXBUTTON) return style & WS_MAXIMIZE ? SC_RESTORE : SC_MAXIMIZE;
  return SC_CLOSE;
}

}  // namespace

// The boxes only send a system command, which the window's procedure may refuse or handle itself.
// A maximized window can't be dragged by its caption. The sizing parts are tested as one range,
// for their codes follow each other from HTLEFT to HTBOTTOMRIGHT.
void trackFrame(HWND window, std::int32_t part, POINT start) {
  const std::intptr_t style = GetWindowLongA(window, GWL_STYLE);
  if (part == HTCLOSE || part == HTMINBUTTON || part == HTMAXBUTTON) {
    if (trackBox(window, part))
      SendMessageA(window, WM_SYSCOMMAND, commandOfBox(part, style), MAKELONG(start.x, start.y));
  } else if ((part == HTCAPTION && !(style & WS_MAXIMIZE)) ||
             (part >= HTLEFT && part <= HTBOTTOMRIGHT)) {
    dragOrSize(window, part, start);
  }
}

}  // namespace lumenfold::platform
