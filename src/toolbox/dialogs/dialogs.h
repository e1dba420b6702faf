// The dialog manager inside: item lists, and which windows are dialogs. All under the library lock.
#pragma once

#include <lumenfold/dialogs.h>

#include <span>
#include <vector>

#include "toolbox/dialogs/templates.h"

namespace lumenfold {

void startDialogManager();
void stopDialogManager();

// ---- Records

struct DialogItem {
  ControlHandle control;  // null once the dialog is closed
  std::int16_t kind;
  bool enabled;
};

/// The head of a dialog's item list; the items follow.
struct DialogItemList {
  platform::HWND owner;
  ModalFilter modalFilter;
  ModelessFilter modelessFilter;
  std::int16_t count;
  std::int16_t pendingItem;  // hit, and not yet taken by the modal loop
  bool ownsRecord;
  bool isModalRunning;
  bool hasRun;  // a modal loop, since it was shown
};

/// Both lie in a handle that moves: don't keep them over a call. The first wants a list.
inline DialogItemList& listOf(const ToolboxDialog* dialog) {
  return *static_cast<DialogItemList*>(*dialog->itemList);
}
std::span<DialogItem> itemsOf(const ToolboxDialog* dialog);

/// Gives a window with room for a dialog's fields its item list: from then on it is an open dialog.
bool makeItemList(ToolboxDialog* dialog);
/// The same with the dialog's kind and font, for a record that has just been attached.
bool turnIntoDialog(ToolboxDialog* dialog);
/// Disposes of its items' controls; it is no open dialog any more.
void emptyDialog(ToolboxDialog* dialog);

/// Null unless the window is an open dialog. Its kind alone doesn't say that it has the fields.
ToolboxDialog* openDialogOf(const ToolboxWindow* window);

ToolboxDialog* createDialog(void* storage, const DialogTemplate& window, const ItemTemplates& items,
                            Word behind);

// ---- Items

void appendItems(ToolboxDialog* dialog, const ItemTemplates& items, std::int16_t method);

/// Null for a number that is none; the second is 0 for a control that is no item.
ControlHandle controlOfItem(const ToolboxDialog* dialog, int item);
std::int16_t DialogItemNumberOfControl(const ToolboxDialog* dialog, ControlHandle control);

/// Null too while the control is not active.
ControlHandle activeControlOfItem(const ToolboxDialog* dialog, int item);

bool controlHasFocus(ControlHandle control);
/// Counted from 0; -1 for none.
std::int16_t focusedEditItem(const ToolboxDialog* dialog);
void setItemClickFilters(const ToolboxDialog* dialog, ControlClickFilter filter);

/// With the texts of DialogSetParamTexts in it.
std::string withParameterTexts(std::string text);
void makeParameterTexts();
void freeParameterTexts();

// ---- Events

/// Enter or return.
constexpr bool isConfirmingKey(Word key) { return key == 3 || key == '\r'; }

/// Runs until an item is hit; 0 when a filter closes the dialog.
std::int16_t runClientDialog(ToolboxDialog* dialog, ModalFilter filter);
/// The same for the library's own dialogs: 0 too, and at once, where nobody can answer.
std::int16_t DialogModalLoop(ToolboxDialog* dialog, ModalFilter filter);

void DialogReportControlHit(ToolboxWindow* window, ControlHandle control, std::int16_t part,
                            const PointVH* where);
/// For dialogHooks.
void noteShowing(ToolboxWindow* dialog);
void reportPainting(ToolboxWindow* dialog);
void reportControlNotice(platform::HWND control, std::uint16_t code);

/// Draws what the window's update region wants.
void updateDialog(ToolboxWindow* dialog);

}  // namespace lumenfold
