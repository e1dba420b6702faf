// Closing the desktop's window is meant for the whole program. Its windows get the command one
// after another, so that it can ask about each, and whoever sits in front of it can think again.

#include <lumenfold/platform/desktop.h>

#include "platform/user/input_state.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {

/// How much the user had done before his last request. None: he has worked on since.
static constinit std::optional<std::uint64_t> deedsBefore;

/// A dialog lies over the window that was told last.
static bool isAsking() {
  return withWindow(attention().closing, [](WindowObject& w) { return w.has(WS_DISABLED); });
}

void askNextToClose() {
  const auto lock = lockGdi();
  const auto isAwaited = [](WindowObject& w) { return w.timesToldToClose < 2; };
  if (!deedsBefore || isAsking() || withWindow(attention().closing, isAwaited)) return;
  for (WindowObject* each : desktopWindow().children) {
    if (!each->isToClose || !each->has(WS_VISIBLE) || each->has(WS_DISABLED)) continue;
    // A busy thread hears of it later, and may have been asked twice by then.
    if (each->queue != ownQueue()) return each->queue->wake.signal();
    each->isToClose = false;
    ++each->timesToldToClose;
    attention().closing = each->hwnd();
    PostMessageA(each->hwnd(), WM_SYSCOMMAND, SC_CLOSE, 0);
    return;
  }
}

void noteWorkAfterClosing(const UserDeed& press, HWND window) {
  auto* const pressed = find<WindowObject>(window);
  if (!deedsBefore || press.serial <= *deedsBefore || !pressed || pressed->stock) return;
  if (!isAsking() || topLevelOf(*pressed).isToClose) return deedsBefore.reset();
  find<WindowObject>(attention().closing)->timesToldToClose = 0;
}

namespace desktop {

void requestClose() {
  const auto lock = lockGdi();
  // A frame without a close box can't be closed; a window without a frame can.
  for (WindowObject* each : desktopWindow().children)
    each->isToClose = each->has(WS_VISIBLE) && !(each->extendedStyle & WS_EX_TOPMOST) &&
                      (each->has(WS_SYSMENU) || !(each->style & WS_CAPTION));
  deedsBefore = input().deedCount;
  attention().closing = nullptr;
  if (const HWND open = std::exchange(attention().grab, nullptr))  // a menu or list, or a drag
    PostMessageA(open, WM_NULL, 0, 0);
  wakeAllQueues();
}

bool closeRequested() {
  const auto lock = lockGdi();
  return deedsBefore && !isAsking();
}

}  // namespace desktop
}  // namespace lumenfold::platform
