// Making and ending dialogs.

#include "toolbox/dialogs/dialogs.h"

#include <lumenfold/text_drawing.h>

#include <set>

#include "drawing/ports/ports.h"
#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/text.h"
#include "toolbox/dialogs/modal_states.h"
#include "toolbox/idle_operations.h"
#include "toolbox/windows/dialog_windows.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {
namespace {

std::set<const ToolboxWindow*> openDialogs;

ToolboxDialog* createFromItems(void* storage, const Rectangle* bounds, ConstCountedText title,
                               bool visible, std::int16_t frame, Word behind, bool closeBox, Word,
                               Handle items) {
  const DialogTemplate window{*bounds,  frame, visible,
                              closeBox, 0,     std::string(textOfLiteral(title))};
  return createDialog(storage, window, readItemTemplates(items).value_or(ItemTemplates()), behind);
}

ToolboxDialog* createFromResource(std::int16_t id, void* storage, Word behind) {
  const auto window = takeTemplate("DLOG"_4cc, id, readDialogTemplate);
  if (!window) return nullptr;
  const auto items = takeTemplate("DITL"_4cc, window->itemsId, readItemTemplates);
  return items ? createDialog(storage, *window, *items, behind) : nullptr;
}

void closeDialog(ToolboxDialog* dialog) {
  if (!openDialogs.contains(dialog)) return;
  HideWindowRecord(dialog);
  emptyDialog(dialog);
  EndMovableModalState(dialog, listOf(dialog).owner);
  DestroyNativeWindow(dialog);
  if (ToolboxWindow* first = globals().windowList) SetCurrentPort(first);
}

void disposeDialog(ToolboxDialog* dialog) {
  closeDialog(dialog);
  if (!dialog || !dialog->itemList || !listOf(dialog).ownsRecord) return;
  DestroyHandle(dialog->itemList);
  DisposePointerBlock(dialog);
}

void forgetAlerts() {
  globals().lastAlertId = -1;
  globals().alertStage = 0;
}

constexpr Implementation operations[] = {
    implements<DialogCreate, createFromItems>(),
    implements<DialogCreate45, createFromItems>(),
    implements<DialogCreateFromResource, createFromResource>(),
    implements<DialogClose, closeDialog>(),
    implements<DialogDispose, disposeDialog>(),
};
const OperationList dialogOperations{operations};
const OperationList idleDialogOperations{idleOperations<0x0c, 1, 16, 17, 18, 19, 40>};

}  // namespace

bool makeItemList(ToolboxDialog* dialog) {
  dialog->itemList = asHandle(newClearedRecord<DialogItemList>());
  if (dialog->itemList) openDialogs.insert(dialog);
  return dialog->itemList;
}

bool turnIntoDialog(ToolboxDialog* dialog) {
  constexpr std::int16_t dialogFont = 3, dialogTextSize = 9;
  dialog->kind = dialogWindowKind;
  const CurrentPortScope scope;
  SetCurrentPort(dialog);
  SetPortTextFont(dialogFont);
  SetPortTextSize(dialogTextSize);
  return makeItemList(dialog);
}

void emptyDialog(ToolboxDialog* dialog) {
  openDialogs.erase(dialog);
  for (std::size_t index = 0; index < itemsOf(dialog).size(); ++index)
    ControlDispose(std::exchange(itemsOf(dialog)[index].control, nullptr));
}

ToolboxDialog* openDialogOf(const ToolboxWindow* window) {
  ToolboxWindow* const listed = openDialogs.contains(window) ? listedWindow(window) : nullptr;
  return listed && listed->kind == dialogWindowKind ? static_cast<ToolboxDialog*>(listed) : nullptr;
}

ToolboxDialog* createDialog(void* storage, const DialogTemplate& window, const ItemTemplates& items,
                            Word behind) {
  void* const record = storage ? storage : AllocateClearedPointer(sizeof(ToolboxDialog));
  if (!record) return nullptr;
  auto* const dialog = new (record) ToolboxDialog{};
  const platform::HWND owner = dialogOwnerWindow();
  if (!CreateNativeWindow(dialog, &window.bounds, CountedString(window.title), false, window.frame,
                          behind == asOwnerlessDialog ? asOwnerlessDialog : asOwnedDialog,
                          window.closeBox, 0) ||
      !turnIntoDialog(dialog)) {
    DestroyNativeWindow(dialog);
    if (!storage) DisposePointerBlock(record);
    return nullptr;
  }
  listOf(dialog).owner = owner;
  listOf(dialog).ownsRecord = !storage;
  appendItems(dialog, items, appendMethod::overlay + appendMethod::withoutResizing);
  if (window.visible) ShowWindowRecord(dialog);
  return dialog;
}

void startDialogManager() {
  makeParameterTexts();
  forgetAlerts();
  dialogHooks = {noteShowing, reportPainting, reportControlNotice, restoreModalState};
}

void stopDialogManager() {
  dialogHooks = {};
  forgetModalStates();
  openDialogs.clear();
  forgetAlerts();
  freeParameterTexts();
}

}  // namespace lumenfold
