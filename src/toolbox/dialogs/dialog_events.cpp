// The hits that controls report, and dialogs in a client's own event loop.

#include <lumenfold/errors.h>
#include <lumenfold/platform/controls.h>
#include <lumenfold/regions.h>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "toolbox/controls/control_manager.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/dialogs/modal_states.h"
#include "toolbox/events/events.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {
namespace {

bool isDialogInFront() { return GetWindowKind(GetFrontWindow()) == dialogWindowKind; }

// ---- Hits

std::int32_t getClickReporter(ClickReporter* out) {
  if (out) *out = isDialogInFront() ? DialogReportControlHit : nullptr;
  return noError;
}

void setEventFilter(ToolboxDialog* dialog, ModelessFilter filter) {
  if (openDialogOf(dialog)) listOf(dialog).modelessFilter = filter;
}

ToolboxEvent eventOfHit(const ToolboxDialog* dialog, std::int16_t item, std::int16_t part) {
  if (part == hitPart::click) return eventOfNow(mouseDownEvent, item);
  if (part == hitPart::painting) return eventOfNow(updateEvent, toWord(dialog));
  return eventOfNow(part == hitPart::editing ? keyDownEvent : nullEvent, 0);
}

// ---- Drawing

void drawItems(ToolboxDialog* dialog) { ControlDrawAll(dialog); }

void updateItems(ToolboxDialog* dialog, ScanRegion** region) {
  ControlUpdateInRegion(dialog, region);
}

// ---- Events

bool wantsEvent(const ToolboxEvent* event) {
  if (!isDialogInFront()) return false;
  if (event->what == updateEvent || event->what == activateEvent)
    return event->window() == GetFrontWindow();
  return event->what != mouseDownEvent || FindWindowAtPoint(event->where, nullptr) == inContent;
}

/// The window that an event is for, and the item if it has hit one.
struct Addressee {
  ToolboxWindow* window;
  std::optional<std::int16_t> item{};
};

Addressee handle(const ToolboxEvent& event) {
  if (ToolboxDialog* stale = event.what == updateEvent ? openDialogOf(event.window()) : nullptr) {
    updateDialog(stale);
    return {stale};
  }
  ToolboxWindow* clicked = nullptr;
  if (event.what == mouseDownEvent) FindWindowAtPoint(event.where, &clicked);
  if (clicked) return {clicked, static_cast<std::int16_t>(event.message)};
  ToolboxDialog* const front = openDialogOf(GetFrontWindow());
  const int edited = event.what == keyDownEvent ? focusedEditItem(front) : -1;
  return edited < 0 ? Addressee{front} : Addressee{front, static_cast<std::int16_t>(edited + 1)};
}

bool handleEvent(const ToolboxEvent* event, ToolboxDialog** out, std::int16_t* item) {
  const Addressee found = handle(*event);
  if (out) *out = reinterpret_cast<ToolboxDialog*>(found.window);
  if (item && found.item) *item = *found.item;
  return found.item.has_value();
}

bool standardFilter(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t*) {
  if (event->what == updateEvent && event->window() == dialog) updateDialog(dialog);
  return false;
}

ErrorCode getStandardFilter(ModalFilter* out) {
  if (out) *out = DialogStandardFilter;
  return noError;
}

constexpr Implementation operations[] = {
    implements<DialogGetClickReporter, getClickReporter>(),
    implements<DialogSetEventFilter, setEventFilter>(),
    implements<DialogDrawItems, drawItems>(),
    implements<DialogUpdateItems, updateItems>(),
    implements<DialogWantsEvent, wantsEvent>(),
    implements<DialogHandleEvent, handleEvent>(),
    implements<DialogStandardFilter, standardFilter>(),
    implements<DialogGetStandardFilter, getStandardFilter>(),
};
const OperationList dialogEventOperations{operations};

}  // namespace

void updateDialog(ToolboxWindow* dialog) {
  if (!listedWindow(dialog)) return;
  WindowBeginUpdate(dialog);
  ControlUpdateInRegion(dialog, dialog->visibleRegion);
  WindowEndUpdate(dialog);
}

void DialogReportControlHit(ToolboxWindow* window, ControlHandle control, std::int16_t part,
                            const PointVH* where) {
  ToolboxDialog* const dialog = openDialogOf(window);
  if (!dialog) return;
  const std::int16_t item = DialogItemNumberOfControl(dialog, control);
  if (control && listOf(dialog).isModalRunning) {
    if (item && part && itemsOf(dialog)[static_cast<std::size_t>(item - 1)].enabled)
      listOf(dialog).pendingItem = item;
    return;
  }
  const ModelessFilter filter = listOf(dialog).modelessFilter;
  if (!filter) return;
  ToolboxEvent event = eventOfHit(dialog, item, part);
  if (where) event.where = *where;
  if (part == hitPart::editing) dialog->currentEditItem = static_cast<std::int16_t>(item - 1);
  callInWaitScope(filter, &event, dialog, item);
}

void reportPainting(ToolboxWindow* dialog) {
  if (isDialogInFront()) DialogReportControlHit(dialog, nullptr, hitPart::painting, nullptr);
}

void reportControlNotice(platform::HWND window, std::uint16_t code) {
  using namespace platform;
  const bool isClick = code == BN_CLICKED || code == CBN_SELCHANGE;
  const bool counts =
      code == EN_SETFOCUS || (!isMovingDialogFocus() && (isClick || code == EN_CHANGE));
  const ControlHandle control = counts && window ? ControlFindByNativeWindow(window) : nullptr;
  if (!control || !isDialogInFront()) return;
  // Once something is picked from a list, the mouse is no longer over the control.
  const Rectangle inside = offset(clientOnScreen(window), 2, 2);
  const PointVH corner{inside.top, inside.left};
  DialogReportControlHit((*control)->owner, control, isClick ? hitPart::click : hitPart::editing,
                         code == CBN_SELCHANGE ? &corner : nullptr);
}

}  // namespace lumenfold
