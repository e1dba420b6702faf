// The loop of a modal dialog. Controls report their hits while it pumps messages; it only waits for
// one, and keeps the client's filter informed.

#include <lumenfold/threads.h>

#include <utility>

#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "platform/host/window.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/dialogs/modal_states.h"
#include "toolbox/events/events.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_port_scope.h"

namespace lumenfold {
namespace {

/// A filter may close its dialog, and open another one in the same storage.
bool isOpen(platform::HWND dialog) { return openDialogOf(windowOf(dialog)); }

bool callFilter(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t* item) {
  dialog->currentEditItem = focusedEditItem(dialog);
  return callInWaitScope(listOf(dialog).modalFilter, dialog, event, item);
}

// ---- Clicks and characters in the items

/// The default or cancel item that a key stands for. Where there is a default item, only that one.
std::int16_t itemOfKey(const ToolboxDialog* dialog, const ToolboxEvent* event) {
  const std::int16_t item = dialog->defaultItem ? dialog->defaultItem : dialog->cancelItem;
  const bool isItsKey =
      dialog->defaultItem ? isConfirmingKey(event->message) : EventIsCancel(event);
  return isItsKey && activeControlOfItem(dialog, item) ? item : 0;
}

/// False when there is no other one.
bool selectNextEditText(ToolboxDialog* dialog, bool backwards) {
  const std::span<DialogItem> items = itemsOf(dialog);
  const auto current = static_cast<std::size_t>(dialog->currentEditItem);
  for (std::size_t step = 1; current < items.size() && step < items.size(); ++step) {
    const std::size_t index = (current + (backwards ? items.size() - step : step)) % items.size();
    if (items[index].kind != itemKind::editText) continue;
    DialogSelectEditText(dialog, static_cast<std::int16_t>(index + 1), 0, INT16_MAX);
    return true;
  }
  return false;
}

/// True lets the control go on.
bool filterItemEvent(ControlHandle control, ToolboxEvent* event) {
  ToolboxDialog* const dialog = openDialogOf((*control)->owner);
  if (!dialog) return true;
  const platform::HWND native = nativeWindowOf(dialog);
  std::int16_t item = itemOfKey(dialog, event);
  const bool handled = item || (listOf(dialog).modalFilter && callFilter(dialog, event, &item));
  if (!isOpen(native)) return false;
  if (handled) listOf(dialog).pendingItem = item;
  const bool isTab = event->what == keyDownEvent && event->message == '\t';
  return !handled &&
         !(isTab && selectNextEditText(dialog, event->modifiers & eventModifier::shift));
}

// ---- The loop

/// A filter may run the same dialog again.
class ModalRun {
 public:
  ModalRun(ToolboxDialog* dialog, ModalFilter filter)
      : dialog_(dialog), native_(nativeWindowOf(dialog)), before_(listOf(dialog)) {
    set(filter, true);
    BeginModalState(dialog, before_.owner);
  }
  ~ModalRun() {
    if (!isOpen(native_)) return;
    set(before_.modalFilter, before_.isModalRunning);
    EndModalState(dialog_);
  }
  ModalRun(const ModalRun&) = delete;

  /// Its window ends with the one that owns it, and the record stays.
  bool goesOn() const { return isOpen(native_) && platform::IsWindow(native_); }

 private:
  void set(ModalFilter filter, bool running) const {
    DialogItemList& list = listOf(dialog_);
    list.isModalRunning = running;
    list.pendingItem = 0;
    if (std::exchange(list.modalFilter, filter) != filter)
      setItemClickFilters(dialog_, filter ? filterItemEvent : nullptr);
  }

  ToolboxDialog* const dialog_;
  const platform::HWND native_;
  const DialogItemList before_;
};

/// Only here does the item count that the filter leaves.
std::int16_t filterIdleTime(ToolboxDialog* dialog) {
  constexpr std::int16_t untouched = -1;
  const WindowPortScope scope(dialog);
  ToolboxEvent event = eventOfNow(nullEvent, 0);
  std::int16_t item = untouched;
  callFilter(dialog, &event, &item);
  return item == untouched ? 0 : item;
}

void filterEvent(ToolboxDialog* dialog, ToolboxEvent event) {
  const platform::HWND native = nativeWindowOf(dialog);
  std::int16_t ignored = 0;
  callFilter(dialog, &event, &ignored);
  if (event.what == updateEvent && isOpen(native) && !RegionIsEmpty(dialog->updateRegion))
    updateDialog(dialog);
}

/// Pumps messages until there is an event, but none behind an item's hit: they may hit another.
bool waitForEvent(ToolboxDialog* dialog, ToolboxEvent* event) {
  constexpr std::uint32_t ticksToWait = 5;
  const platform::HWND native = nativeWindowOf(dialog);
  const WaitScope waits;
  const std::uint32_t start = GetTickCount60();
  do {
    if (EventGetNext(eventMask::all, event)) return true;
    YieldTimeSlice();
  } while (isOpen(native) && !listOf(dialog).pendingItem && GetTickCount60() - start < ticksToWait);
  return false;
}

/// Answers the item that ends the loop, or 0.
std::int16_t takeTurn(ToolboxDialog* dialog) {
  if (listOf(dialog).pendingItem) return listOf(dialog).pendingItem;
  const platform::HWND native = nativeWindowOf(dialog);
  ToolboxEvent event;
  const bool found = waitForEvent(dialog, &event);
  if (!isOpen(native) || !listOf(dialog).modalFilter) return 0;
  const bool isForOther = event.what == updateEvent && event.window() != dialog;
  if (!found || isForOther) return filterIdleTime(dialog);
  filterEvent(dialog, event);
  return 0;
}

void runModal(ModalFilter filter, std::int16_t* item) {
  ToolboxDialog* const dialog = openDialogOf(GetFrontWindow());
  if (!dialog) return;
  const std::int16_t hit = runClientDialog(dialog, filter);
  if (item) *item = hit;
}

void beginMovableModal(ToolboxDialog* dialog) {
  if (!openDialogOf(dialog)) return;
  if (GetFrontWindow() != dialog) listOf(dialog).owner = dialogOwnerWindow();
  BeginMovableModalState(dialog, listOf(dialog).owner);
}

constexpr Implementation operations[] = {
    implements<DialogRunModal, runModal>(),
    implements<DialogBeginMovableModal, beginMovableModal>(),
};
const OperationList modalOperations{operations};

}  // namespace

void noteShowing(ToolboxWindow* dialog) {
  if (const ToolboxDialog* shown = openDialogOf(dialog)) listOf(shown).hasRun = false;
}

std::int16_t DialogModalLoop(ToolboxDialog* dialog, ModalFilter filter) {
  return platform::host::somebodyCanAnswer() ? runClientDialog(dialog, filter) : 0;
}

std::int16_t runClientDialog(ToolboxDialog* dialog, ModalFilter filter) {
  if (!openDialogOf(dialog)) return 0;
  const CurrentPortScope scope;
  const ModalRun run(dialog, filter);
  // What the user did before the dialog showed. Clients run it again for each hit: that is kept.
  if (!std::exchange(listOf(dialog).hasRun, true)) {
    throwAwayInput();
    listOf(dialog).pendingItem = 0;  // which becoming active may have hit
  }
  while (run.goesOn()) {
    if (const std::int16_t item = takeTurn(dialog)) return item;
    const WaitScope waits;
    YieldTimeSlice();
  }
  return 0;
}

}  // namespace lumenfold
