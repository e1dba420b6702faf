// Closing the desktop's window is meant for the whole program. Its windows get the command one
// after another, so that it can ask about each, and whoever sits in front of it can think again.

#include <lumenfold/platform/controls.h>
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

std::optional<MSG> takeClosing(const MessageFilter& filter, std::uint32_t flags) {
  const auto lock = lockGdi();
  const auto isAwaited = [flags](WindowObject& w) {
    return flags & peekPastClosing ||
           (!w.isToClose && (w.has(WS_DISABLED) || w.timesToldToClose < 2));
  };
  if (!deedsBefore || withWindow(attention().closing, isAwaited)) return std::nullopt;
  for (WindowObject* each : desktopWindow().children) {
    if (!each->isToClose || !each->has(WS_VISIBLE) || each->has(WS_DISABLED)) continue;
    if (each->queue != ownQueue()) each->queue->wake.signal();
    if (each->queue != ownQueue() || !filter.takes(each->hwnd(), WM_SYSCOMMAND)) break;
    if (flags & PM_REMOVE) {
      each->isToClose = false;
      ++each->timesToldToClose;
      attention().closing = each->hwnd();
    }
    return messageOfNow(each->hwnd(), WM_SYSCOMMAND, SC_CLOSE, 0);
  }
  return std::nullopt;
}

void noteWorkAfterClosing(const UserDeed& press, HWND window) {
  auto* const pressed = find<WindowObject>(window);
  if (!deedsBefore || press.serial <= *deedsBefore || !pressed || pressed->stock) return;
  if (!isAsking() || topLevelOf(*pressed).isToClose) return deedsBefore.reset();
  auto& asked = *find<WindowObject>(attention().closing);
  asked.isToClose = false;  // a request from before the question is answered, too
  asked.timesToldToClose = 0;
}

namespace desktop {

void requestClose() {
  const auto lock = lockGdi();
  // A frame without a close box can't be closed; a window without a frame can.
  for (WindowObject* each : desktopWindow().children)
    each->isToClose = each->has(WS_VISIBLE) && !(each->extendedStyle & WS_EX_TOPMOST) &&
                      (each->has(WS_SYSMENU) || !(each->style & WS_CAPTION));
  deedsBefore = input().deedCount;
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
