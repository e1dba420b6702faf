// Closing the desktop's window is meant for the whole program. Its windows get the command one
// after another, so that it can ask about each, and whoever sits in front of it can think again.

#include <lumenfold/platform/desktop.h>

#include <algorithm>

#include "platform/user/input_state.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

constinit struct {
  std::uint32_t time = 0;
  std::uint64_t deedsBefore = 0;  // the user's
  bool goesOn = false;
  bool hasAsked = false;  // about the window that was told last
} request;

bool isOpen(const WindowObject& window) { return window.has(WS_VISIBLE) && !window.ending; }
bool isTold(const WindowObject* window) {
  return window->closing == Closing::told && isOpen(*window);
}

/// A dialog lies over a window that was told.
bool isAsking() {
  return request.goesOn &&
         std::ranges::any_of(desktopWindow().children, [](const WindowObject* each) {
           return each->closing >= Closing::told && isOpen(*each) && !takesInput(*each);
         });
}

/// A frame without a close box can't be closed; a window without a frame can.
bool tell(WindowObject& window, Closing state) {
  if (!isOpen(window) || !takesInput(window) || window.extendedStyle & WS_EX_TOPMOST ||
      (window.style & WS_CAPTION && !window.has(WS_SYSMENU)))
    return false;
  window.closing = state;
  return PostMessageA(window.hwnd(), WM_SYSCOMMAND, SC_CLOSE, 0);
}

}  // namespace

void askNextToClose() {
  const auto lock = lockGdi();
  const auto& all = desktopWindow().children;
  if (!request.goesOn) return;
  request.hasAsked |= isAsking();
  if (std::ranges::any_of(all, isTold)) return;
  const auto isNext = [](WindowObject* each) {
    return each->closing == Closing::waits && tell(*each, Closing::told);
  };
  if (std::ranges::any_of(all, isNext)) request.hasAsked = false;
}

void noteWorkAfterClosing(const UserDeed& press, HWND window) {
  auto* const pressed = find<WindowObject>(window);
  if (press.serial <= request.deedsBefore || !pressed || pressed->stock) return;
  if (!isAsking() || topLevelOf(*pressed).closing != Closing::unknown) request.goesOn = false;
}

namespace desktop {

void requestClose() {
  const auto lock = lockGdi();
  const bool wasAsking = isAsking();
  for (WindowObject* each : desktopWindow().children) {
    const bool isQuestion = wasAsking && each->closing == Closing::unknown;
    const bool hasStayed = each->closing == Closing::stayed ||
                           (isTold(each) && !request.hasAsked && each->queue->time > request.time);
    if (isQuestion)
      tell(*each, Closing::unknown);
    else if (!hasStayed || !tell(*each, Closing::stayed))
      each->closing = isOpen(*each) ? Closing::waits : Closing::unknown;
  }
  request = {timeGetTime(), input().deedCount, true};
  if (const HWND open = std::exchange(attention().grab, nullptr))  // a menu or list, or a drag
    PostMessageA(open, WM_NULL, 0, 0);
  askNextToClose();
}

bool closeRequested() {
  const auto lock = lockGdi();
  return request.goesOn && !isAsking();
}

}  // namespace desktop
}  // namespace lumenfold::platform
