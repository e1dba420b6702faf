// Return, escape and tab in the front dialog, before any control sees them.

#include <lumenfold/platform/controls.h>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "toolbox/controls/control_manager.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/dialogs/modal_states.h"
#include "toolbox/events/events.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

using namespace platform;

namespace {

bool movingFocus = false;

bool takesFocus(ControlHandle control, HWND dialog) {
  const HWND window = windowOfControl(control);
  if (!IsWindowVisible(window) || !IsWindowEnabled(window)) return false;
  return !meet(frameOnScreen(window), frameOnScreen(dialog)) ||
         SendMessageA(window, WM_GETDLGCODE, 0, 0) != DLGC_STATIC;
}

void moveFocus(ToolboxDialog* dialog, bool backwards) {
  std::vector<ControlHandle> controls = controlsOf(dialog);
  if (controls.empty()) return;
  const auto withFocus = std::ranges::find_if(controls, controlHasFocus);
  const ControlHandle focused = withFocus == controls.end() ? controls.front() : *withFocus;
  controls.resize(std::min(controls.size(), itemsOf(dialog).size()));
  if (backwards) std::ranges::reverse(controls);
  const auto at = std::ranges::find(controls, focused);
  const auto start = static_cast<std::size_t>(at == controls.end() ? 0 : at - controls.begin());
  for (std::size_t step = 1; step <= controls.size(); ++step) {
    const ControlHandle candidate = controls[(start + step) % controls.size()];
    if (candidate == focused) return;
    if (!takesFocus(candidate, nativeWindowOf(dialog))) continue;
    movingFocus = true;
    kCtrlFocus((*candidate)->component);
    movingFocus = false;
    return;
  }
}

bool isCancel(const ToolboxEvent* event) {
  if (!event || event->what != keyDownEvent) return false;
  const auto key = static_cast<std::uint8_t>(event->message);
  return key == VK_ESCAPE ||
         ((key == '.' || key == periodKey) && event->modifiers & eventModifier::control);
}

/// The key may still be a message, with repetitions, or an event by now.
bool checkUserCancel(ToolboxEvent* out) {
  ToolboxEvent key;
  bool found = false;
  for (MSG press; PeekMessageA(&press, nullptr, WM_KEYDOWN, WM_KEYDOWN, PM_NOREMOVE);) {
    const ToolboxEvent next{keyDownEvent, translateVirtualKey(press.wParam), ticksAt(press.time),
                            toPoint(press.pt), messageModifierKeys()};
    if (!isCancel(&next)) break;
    PeekMessageA(&press, nullptr, WM_KEYDOWN, WM_KEYDOWN, PM_REMOVE);
    key = next;
    found = true;
  }
  if (!found) {
    EventAvailableNative(eventMask::keyDown, &key);  // pumps
    found = takeKeyEvent(isCancel, &key);
  }
  if (found && out) *out = key;
  return found;
}

constexpr Implementation operations[] = {
    implements<EventIsCancel, isCancel>(),
    implements<EventCheckUserCancel, checkUserCancel>(),
};
const OperationList keyOperations{operations};

}  // namespace

bool isMovingDialogFocus() { return movingFocus; }

bool handleDialogKey(WPARAM key, LPARAM keyData) {
  ToolboxDialog* const dialog = openDialogOf(GetFrontWindow());
  const HWND native = nativeWindowOf(dialog);
  if (!IsWindowEnabled(native)) return false;  // one of the system's dialogs lies over it
  if (key == VK_TAB && !GetPropA(native, dialogProperty)) {
    moveFocus(dialog, GetKeyState(VK_SHIFT) < 0);
    return true;
  }
  const ToolboxEvent event{keyDownEvent, translateVirtualKey(key), 0, {}, currentModifierKeys()};
  const int item = isCancel(&event)                 ? dialog->cancelItem
                   : isConfirmingKey(event.message) ? dialog->defaultItem
                                                    : 0;
  if (item == 0) return false;
  if (keyData & keyWasDown) return true;  // held down, it answers one dialog and not the next
  if (const ControlHandle control = activeControlOfItem(dialog, item))
    DialogReportControlHit(dialog, control, hitPart::click, nullptr);
  return true;
}

}  // namespace lumenfold
