// Messages on their way to the windows, one at a time. A control that has the focus gets all keys;
// those that it has no use for go on to its window, as if that had the focus: so they become
// events, and what is typed reaches the client.

#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/controls.h>

#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/dialogs/modal_states.h"
#include "toolbox/events/events.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_port_scope.h"

namespace lumenfold {

using namespace platform;

namespace {

constexpr bool isBetween(std::int32_t first, WPARAM key, std::int32_t last) {
  return key >= static_cast<WPARAM>(first) && key <= static_cast<WPARAM>(last);
}

/// Deletes characters, or writes one.
bool changesText(WPARAM key) {
  constexpr std::int32_t firstOnNumberPad = 0x60, lastOnNumberPad = 0x6F, firstSign = 0xBA;
  const bool isCommand = GetKeyState(VK_CONTROL) < 0 && GetKeyState(VK_MENU) >= 0;
  const bool hasCharacter = key == VK_SPACE || isBetween('0', key, 'Z') ||
                            isBetween(firstOnNumberPad, key, lastOnNumberPad) ||
                            isBetween(firstSign, key, 0xFF);
  return key == VK_BACK || key == VK_DELETE || (hasCharacter && !isCommand);
}

/// One that says nothing may want any key.
bool controlWants(const MSG& press) {
  const WPARAM key = press.wParam;
  const LRESULT wants = SendMessageA(press.hwnd, WM_GETDLGCODE, key, toWord(&press));
  const bool isModifier = isBetween(VK_SHIFT, key, VK_MENU) || key == VK_CAPITAL;
  if (wants == 0 || wants & DLGC_WANTMESSAGE || isModifier) return true;
  if (isBetween(VK_PRIOR, key, VK_DOWN)) return wants & DLGC_WANTARROWS;
  return (wants & DLGC_BUTTON && key == VK_SPACE) || (wants & DLGC_WANTCHARS && changesText(key));
}

/// The modal loop has its own ways with keys.
HWND receiverOf(const MSG& message) {
  const HWND top = topLevelOf(message.hwnd);
  const bool isKey = message.message == WM_KEYDOWN || message.message == WM_KEYUP;
  if (!isKey || top == message.hwnd || !isLibraryWindow(top)) return message.hwnd;
  const ToolboxDialog* const dialog = openDialogOf(windowOf(top));
  const bool isModal = dialog && listOf(dialog).isModalRunning;
  return isModal || controlWants(message) ? message.hwnd : top;
}

/// What a field has no use for is a key to its window, and no text.
bool isTextFor(HWND receiver, HWND control) {
  return receiver == control || !(SendMessageA(control, WM_GETDLGCODE, 0, 0) & DLGC_WANTCHARS);
}

/// A field or list, whose text or selection may be meant for a key or click before this one.
bool isForContents(const MSG& message) {
  constexpr LRESULT contents = DLGC_WANTARROWS | DLGC_WANTCHARS;
  return message.message == WM_KEYDOWN && GetWindowLongA(message.hwnd, GWL_STYLE) & WS_CHILD &&
         SendMessageA(message.hwnd, WM_GETDLGCODE, 0, 0) & contents;
}

/// Also characters behind keys that wait as events: for some programs this is the only pump.
std::int32_t pumpOneMessage() { return pumpMessage(true, true); }

constexpr Implementation operations[] = {implements<PumpOneMessage, pumpOneMessage>()};
const OperationList pumpOperations{operations};

}  // namespace

bool pumpMessage(bool withCharacters, bool withClosing) {
  constexpr std::uint32_t idleMilliseconds = 10;
  const std::uint32_t flags = peekPastQuit | (withCharacters ? 0 : peekPastCharacters) |
                              (withClosing ? 0 : peekPastClosing);
  const WaitScope waits;
  const ChildPlaceScope clients(currentPort(), nullptr);  // also while somebody holds a control
  MSG message;
  if (!PeekMessageA(&message, nullptr, 0, 0, PM_REMOVE | flags)) {
    sleepOnClock(idleMilliseconds);
    return false;
  }
  // Keys come after all that is posted: a loop of the client's has dispatched what is missing.
  if (withCharacters && message.message == WM_KEYDOWN) characters.dispatched = characters.typed;
  const HWND control = std::exchange(message.hwnd, receiverOf(message));
  if (message.message == WM_KEYDOWN && isLibraryWindow(message.hwnd)) letLateKeysFollowFocus();
  const bool isLate = !withCharacters && isForContents(message) && postLateKey(message);
  const bool hasCharacter = !isLate && isTextFor(message.hwnd, control) &&
                            TranslateMessage(&message) && message.message == WM_KEYDOWN;
  characters.typed += isLate || hasCharacter;
  characters.dispatched += message.message == WM_CHAR || message.message == lateKeyMessage;
  if (!isLate) DispatchMessageA(&message);
  return true;
}

void dispatchTimerAndPainting() {
  const ChildPlaceScope clients(currentPort(), nullptr);
  for (const std::uint32_t due : {WM_TIMER, WM_PAINT})
    if (MSG message; PeekMessageA(&message, nullptr, due, due, PM_REMOVE))
      DispatchMessageA(&message);
}

bool dispatchCharacters(std::uint64_t upTo) {
  const WaitScope waits;
  const std::uint64_t before = characters.dispatched;
  MSG message;
  while (characters.dispatched < upTo &&
         PeekMessageA(&message, nullptr, WM_CHAR, lateKeyMessage, PM_REMOVE)) {
    ++characters.dispatched;
    DispatchMessageA(&message);
  }
  return characters.dispatched != before;
}

}  // namespace lumenfold
