// Closing the desktop's window is meant for the whole program. Its windows get the command one
// after another, so that it can ask about each, and whoever sits in front of it can think again.

#include <lumenfold/platform/desktop.h>

#include <algorithm>

#include "platform/user/input_state.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

struct Closing {
  bool requested = false;
  HWND asked = nullptr;
  std::vector<HWND> waiting;      // the next one first
  std::uint64_t deedsBefore = 0;  // the user's
};
Closing& closing() {
  static auto& state = *new Closing;
  return state;
}

bool isOpen(HWND window) {
  const auto* object = find<WindowObject>(window);
  return object && object->has(WS_VISIBLE) && !object->ending;
}

bool isBehindDialog(HWND window) {
  return isOpen(window) && !takesInput(*find<WindowObject>(window));
}

/// A frame without a close box can't be closed; a window without a frame can.
std::vector<HWND> windowsToClose() {
  std::vector<HWND> found;
  for (const WindowObject* each : desktopWindow().children)
    if (isOpen(each->hwnd()) && (each->has(WS_SYSMENU) || !(each->style & WS_CAPTION)) &&
        !(each->extendedStyle & WS_EX_TOPMOST))
      found.push_back(each->hwnd());
  return found;
}

}  // namespace

void askNextToClose() {
  const auto lock = lockGdi();
  Closing& now = closing();
  if (now.waiting.empty() || isOpen(now.asked)) return;
  std::erase_if(now.waiting, [](HWND each) { return !isOpen(each); });
  const auto next = std::ranges::find_if_not(now.waiting, isBehindDialog);
  if (next == now.waiting.end()) return;
  now.asked = *next;
  now.waiting.erase(next);
  PostMessageA(now.asked, WM_SYSCOMMAND, SC_CLOSE, 0);
}

void noteWorkAfterClosing(const UserDeed& press) {
  Closing& now = closing();
  if (press.serial <= now.deedsBefore) return;
  now.requested = false;
  const bool isAnswer =
      isBehindDialog(now.asked) || std::ranges::any_of(now.waiting, isBehindDialog);
  if (!isAnswer) now.waiting.clear();
}

namespace desktop {

void requestClose() {
  const auto lock = lockGdi();
  closing() = {true, nullptr, windowsToClose(), input().deedCount};
  if (const HWND open = std::exchange(attention().grab, nullptr))  // a menu or list, or a drag
    PostMessageA(open, WM_NULL, 0, 0);
  askNextToClose();
}

bool closeRequested() {
  const auto lock = lockGdi();
  return closing().requested && !isBehindDialog(closing().asked);
}

}  // namespace desktop
}  // namespace lumenfold::platform
