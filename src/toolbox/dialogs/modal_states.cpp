#include "toolbox/dialogs/modal_states.h"

#include <algorithm>
#include <set>
#include <utility>

#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {

using namespace platform;

namespace {

constexpr const char* movableModalProperty = "IsMovableModal";

struct ModalState {
  ToolboxWindow* dialog;
  std::set<HWND> keptOut;
};
std::vector<ModalState> states;  // the innermost one last
HHOOK keyboardHook = nullptr;    // while there is one

LRESULT dialogKeyboardHook(std::int32_t code, WPARAM key, LPARAM keyData) {
  const LibraryLockScope lock;
  if (code >= 0 && !(keyData & keyGoesUp) && handleDialogKey(key, keyData)) return 1;
  return CallNextHookEx(keyboardHook, code, key, keyData);
}

/// The windows of all records, and the owner; never the desktop.
std::set<HWND> windowsAnd(HWND owner) {
  std::set<HWND> all{owner};
  for (const ToolboxWindow* each : allWindows()) all.insert(topLevelOf(infoOf(each).native));
  all.erase(nullptr);
  all.erase(GetDesktopWindow());
  return all;
}

/// Answers all that are disabled then.
std::set<HWND> disableAllBut(HWND dialog, HWND owner) {
  std::set<HWND> disabled;
  for (const HWND each : windowsAnd(owner)) {
    if (each == dialog || each == owner || IsWindowVisible(each))
      EnableWindow(each, each == dialog);
    if (!IsWindowEnabled(each)) disabled.insert(each);
  }
  return disabled;
}

bool isKeptOut(HWND window) {
  return std::ranges::any_of(
      states, [window](const ModalState& state) { return state.keptOut.contains(window); });
}

}  // namespace

HWND topLevelOf(HWND window) {
  while (GetWindowLongA(window, GWL_STYLE) & WS_CHILD) window = GetParent(window);
  return window;
}

void BeginModalState(ToolboxWindow* dialog, HWND owner) {
  std::set<HWND> keptOut = disableAllBut(nativeWindowOf(dialog), topLevelOf(owner));
  states.push_back({dialog, std::move(keptOut)});
  if (!keyboardHook)
    keyboardHook = SetWindowsHookExA(WH_KEYBOARD, dialogKeyboardHook, GetModuleHandleA(nullptr), 0);
}

void EndModalState(const ToolboxWindow* dialog) {
  const auto found =
      std::find_if(states.rbegin(), states.rend(),
                   [dialog](const ModalState& state) { return state.dialog == dialog; });
  if (found != states.rend()) states.erase(std::next(found).base());
  if (states.empty()) forgetModalStates();
}

void BeginMovableModalState(ToolboxWindow* dialog, HWND owner) {
  const HWND native = nativeWindowOf(dialog);
  if (GetPropA(native, movableModalProperty)) return;
  BeginModalState(dialog, owner);
  SetPropA(native, movableModalProperty, fromWord<void*>(1));
}

void EndMovableModalState(ToolboxWindow* dialog, HWND owner) {
  RemovePropA(nativeWindowOf(dialog), movableModalProperty);
  // The loop's state too, when it is a filter that closes the dialog.
  std::erase_if(states, [dialog](const ModalState& state) { return state.dialog == dialog; });
  if (states.empty()) forgetModalStates();

  HWND next = owner;
  if (!IsWindowVisible(owner)) next = GetActiveWindow() ? nullptr : dialogOwnerWindow();
  const HWND window = topLevelOf(next);
  bool isBack = false;
  for (const HWND each : windowsAnd(topLevelOf(owner)))
    if (!isKeptOut(each) && EnableWindow(each, true) && each == window) isBack = true;
  if (!isBack) return;
  SetActiveWindow(window);
  if (ToolboxWindow* record = windowOf(next)) moveToFrontOfList(record);
}

void restoreModalState() {
  ToolboxWindow* const dialog = states.empty() ? nullptr : listedWindow(states.back().dialog);
  if (!dialog) return;
  std::set<HWND> keptOut = disableAllBut(infoOf(dialog).native, nullptr);
  if (!states.empty()) states.back().keptOut.merge(keptOut);
  BringWindowToFront(dialog);
  if (listedWindow(dialog)) moveToFrontOfList(dialog);
}

void forgetModalStates() {
  states.clear();
  if (keyboardHook) UnhookWindowsHookEx(std::exchange(keyboardHook, nullptr));
}

}  // namespace lumenfold
