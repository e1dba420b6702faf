// Texts can be dropped on fields, pictures and image files on wells, where there is a drag service.

#include <lumenfold/image_files.h>
#include <lumenfold/platform/controls.h>
#include <lumenfold/platform/messages.h>

#include "controller/atom_dialogs/items.h"
#include "controller/editing/dragging.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

using namespace controller;

constexpr FourCharacterCode textFlavor = "TEXT"_4cc, pictureFlavor = "PICT"_4cc;

std::optional<FileSpec> draggedFile(const DragItem& item) {
  const auto flavor = recordIn<FileFlavor>(item, fileFlavor);
  return flavor ? std::optional(flavor->file) : std::nullopt;
}

// The test is whether an importer opens for the file, and that importer is closed again at once.
// This costs too much to repeat for each move of the pointer, so it runs when a drag enters.
bool isImageFile(const std::optional<FileSpec>& file) {
  InstanceReference importer = 0;
  if (!file || OpenImporterForFile(&*file, &importer) != noError) return false;
  CloseComponentInstance(importer);
  return true;
}

// Sums up the whole drag, which may offer both kinds at once. The tracker calls this on entering
// the window; later moves and the drop itself rely on the two flags.
void noteOffers(AtomDialogState::Drops& drops, const IncomingDrag& drag) {
  drops.offerText = drops.offerPicture = false;
  for (const DragItem& item : drag.items) {
    if (flavorOf(item, textFlavor)) drops.offerText = true;
    if (flavorOf(item, pictureFlavor) || isImageFile(draggedFile(item))) drops.offerPicture = true;
  }
}

/// The item under the pointer when it takes what is offered, or 0.
int targetOf(AtomDialogState& state, PointVH pointer) {
  // The pointer arrives in global coordinates and the conversion uses the current port, so callers
  // must have made the dialog current.
  GlobalToLocalPoint(&pointer);
  // The search ends at the count that layOut() took before it added the pop-up of pages, which
  // therefore can't be a target. Hidden items, such as those put away, are skipped, and the first
  // match wins.
  for (int number = state.dropBaseItem + 1; number <= state.builtItemCount; ++number) {
    const DialogItemRef item(state.dialog, number);
    if (!isInside(pointer, item.bounds()) || !item.isActive() || !(*item.control())->visible)
      continue;
    if (state.drops.offerText && item.kind() == itemKind::editText) return number;
    const auto control = controlAtItem(state, number);
    if (state.drops.offerPicture && control && control->parameter.kind == parameterKind::imageWell)
      return number;
  }
  return 0;
}

void highlight(AtomDialogState& state, int item) {
  // Storing first and comparing afterwards leaves the highlight alone while the pointer stays
  // within one item. Otherwise the old highlight goes before the new one appears; 0 stands for no
  // item.
  const int before = std::exchange(state.drops.highlightedItem, item);
  if (before == item) return;
  if (before != 0) dragService->hideHighlight();
  if (item != 0)
    dragService->showHighlight(DialogItemRef(state.dialog, item).bounds(),
                               !state.drops.offerPicture);
}

ErrorCode AtomDialogDragTracker(AtomDialogState& state, DragMessage message,
                                const IncomingDrag& drag) {
  const CurrentPortScope scope;
  SetCurrentPort(state.dialog);
  if (message == DragMessage::enterWindow) noteOffers(state.drops, drag);
  // Nothing lights up until the drag has left its sender, and the receiver refuses a drop while
  // nothing is lit.
  if (message == DragMessage::inWindow && drag.hasLeftSender)
    highlight(state, targetOf(state, drag.pointer));
  if (message == DragMessage::leaveWindow) highlight(state, 0);
  return noError;
}

/// In the place of the selection, which is all of a field that didn't have the focus.
void dropText(ToolboxDialog* dialog, int number, const IncomingDrag& drag) {
  const DialogItemRef field(dialog, number);
  const InstanceReference component = ControlGetComponent(field.control());
  std::uint16_t focused = 0;
  kCtrlIsFocused(component, &focused);
  if (!focused) field.selectText();
  platform::HWND window = nullptr;
  kCtrlGetWindow(component, &window);
  // The message returns the start of the selection in the low word and its end in the high word:
  // characters 2 to 5 come as 0x00050002, so three characters are replaced from index 2.
  const auto selection =
      static_cast<std::uint32_t>(platform::SendMessageA(window, platform::EM_GETSEL, 0, 0));
  std::string text = field.text(), dropped;
  for (const DragItem& item : drag.items)
    if (const Flavor* flavor = flavorOf(item, textFlavor)) dropped += charactersOf(flavor->data);
  // A start beyond the text would make replace() throw, so it is held to the text's size.
  const std::size_t start = std::min<std::size_t>(selection & 0xFFFF, text.size());
  field.setText(text.replace(start, (selection >> 16) - start, dropped));
  BringWindowToFront(dialog);
}

// A recorded picture is preferred to a file when an item has both. The new handle belongs to
// AtomDialogSetImage from the call on, so it isn't disposed of here. An item with neither changes
// nothing and is no error.
ErrorCode dropImage(AtomDialogState& state, int well, const DragItem& item) {
  if (const Flavor* flavor = flavorOf(item, pictureFlavor)) {
    Handle picture = nullptr;
    if (const ErrorCode error = newHandleWith(flavor->data, &picture)) return error;
    return AtomDialogSetImage(nullptr, reinterpret_cast<RecordedPicture**>(picture), state, well);
  }
  const auto file = draggedFile(item);
  return file ? AtomDialogSetImage(&*file, nullptr, state, well) : noError;
}

ErrorCode AtomDialogDropReceiver(AtomDialogState& state, const IncomingDrag& drag) {
  const CurrentPortScope scope;
  SetCurrentPort(state.dialog);
  // The target is looked up again from the drop's own pointer, which needn't be over the item that
  // was lit last.
  const int target = state.drops.highlightedItem != 0 ? targetOf(state, drag.pointer) : 0;
  if (target == 0) return dragRefusedError;
  if (DialogItemRef(state.dialog, target).kind() == itemKind::editText) {
    dropText(state.dialog, target, drag);
  } else {
    // Each image replaces the one before, so the last one stays in the well.
    for (const DragItem& item : drag.items)
      if (const ErrorCode error = dropImage(state, target, item)) return error;
  }
  AtomDialogSetPreviewItem(state.dialog, state, 0);
  return noError;
}

}  // namespace

void startTakingDrops(AtomDialogState& state) {
  state.drops = {};
  if (!dragService || !hasCapabilityBits("drag"_4cc, 1)) return;
  // Both callbacks hold the state by reference, so it must stay at its address until
  // stopTakingDrops(). Its address is also the key by which the target is removed.
  const DropTarget target{
      [&state](DragMessage message, const IncomingDrag& drag) {
        return AtomDialogDragTracker(state, message, drag);
      },
      [&state](const IncomingDrag& drag) { return AtomDialogDropReceiver(state, drag); }};
  state.drops.areAvailable = dragService->addTarget(state.dialog, &state, target) == noError;
}

void stopTakingDrops(AtomDialogState& state) {
  // Clearing the flag in the same step makes a second call do nothing, as does a call after a
  // start that failed.
  if (std::exchange(state.drops.areAvailable, false) && dragService)
    dragService->removeTarget(state.dialog, &state);
}

}  // namespace lumenfold
