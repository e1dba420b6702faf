// A control that has the focus gets all keys. Those that it has no use for go on to its window, as
// if that had the focus: so they become events, and what is typed reaches the client.

#include <lumenfold/platform/controls.h>

#include <utility>

#include "toolbox/dialogs/dialogs.h"
#include "toolbox/events/events.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {

using namespace platform;

namespace {

HHOOK keyboardHook = nullptr;

constexpr bool isBetween(std::int32_t first, WPARAM key, std::int32_t last) {
  return key >= static_cast<WPARAM>(first) && key <= static_cast<WPARAM>(last);
}

constexpr bool isModifier(WPARAM key) {
  return isBetween(VK_SHIFT, key, VK_MENU) || key == VK_CAPITAL;
}

bool editTextUses(HWND field, WPARAM key) {
  constexpr std::int32_t firstOnNumberPad = 0x60, lastOnNumberPad = 0x6F, firstSign = 0xBA;
  const bool isEditingKey = key == VK_BACK || key == VK_DELETE || isBetween(VK_END, key, VK_DOWN) ||
                            (key == VK_RETURN && GetWindowLongA(field, GWL_STYLE) & ES_MULTILINE);
  const bool writes = key == VK_SPACE || isBetween('0', key, 'Z') ||
                      isBetween(firstOnNumberPad, key, lastOnNumberPad) ||
                      isBetween(firstSign, key, 0xFF);
  const bool isCommand = GetKeyState(VK_CONTROL) < 0 && GetKeyState(VK_MENU) >= 0;
  const bool isClipboards = key == 'X' || key == 'C' || key == 'V' || key == 'A';
  return isEditingKey || (isCommand ? isClipboards : writes);
}

/// By what kind it says that it is. One that says nothing may want any key.
bool controlUses(HWND control, WPARAM key) {
  const LRESULT kind = SendMessageA(control, WM_GETDLGCODE, 0, 0);
  if (kind & DLGC_HASSETSEL) return editTextUses(control, key);
  if (kind & DLGC_BUTTON) return key == VK_SPACE;
  if (kind & DLGC_WANTARROWS) return key == VK_SPACE || isBetween(VK_PRIOR, key, VK_DOWN);
  return !(kind & DLGC_STATIC);
}

/// Null unless it is the library's, and in no modal loop.
HWND windowAround(HWND control) {
  HWND around = control;
  while (around && !windowOf(around)) around = GetParent(around);
  if (around == control || !isLibraryWindow(around)) return nullptr;
  const ToolboxDialog* const dialog = openDialogOf(windowOf(around));
  return dialog && listOf(dialog).isModalRunning ? nullptr : around;
}

LRESULT passOnUnusedKey(std::int32_t code, WPARAM key, LPARAM keyData) {
  const LibraryLockScope lock;
  const HWND focus = GetFocus(), window = windowAround(focus);
  const bool opensMenus = keyData & keyWithAlt && GetKeyState(VK_CONTROL) >= 0;
  if (code < 0 || !window || opensMenus || isModifier(key) || controlUses(focus, key))
    return CallNextHookEx(keyboardHook, code, key, keyData);
  const WaitScope waits;  // as for any message that is dispatched
  const MSG message{window, keyData & keyGoesUp ? WM_KEYUP : WM_KEYDOWN, key, keyData};
  TranslateMessage(&message);
  DispatchMessageA(&message);
  return 1;
}

}  // namespace

void startPassingKeys() {
  keyboardHook = SetWindowsHookExA(WH_KEYBOARD, passOnUnusedKey, GetModuleHandleA(nullptr), 0);
}

void stopPassingKeys() { UnhookWindowsHookEx(std::exchange(keyboardHook, nullptr)); }

}  // namespace lumenfold
