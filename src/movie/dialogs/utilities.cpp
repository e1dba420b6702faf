/*
 * Builds dialogs from their templates, takes them down together with their items, and draws grey
 * frames in windows. A dialog is created hidden, then placed, given its default and cancel items,
 * and shown last. A grey frame is drawn once for each device that it touches, because the colour
 * between foreground and background depends on the device; where there is none, a dotted frame
 * takes its place. Callers reach these functions through the operation list at the end.
 */
#include <lumenfold/devices.h>
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/palettes.h>
#include <lumenfold/shapes.h>

#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/system_services.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

/// Any code asks for a place, not only the few that the dialog manager knows.
void position(ToolboxDialog* dialog, std::uint16_t code) {
  // These two codes leave the dialog where its template put it; any other code centres it on the
  // main screen.
  if (code == 0 || code == dialogPosition::atFrontWindow) return;
  const PointVH corner = centredPlace(mapOf(GetMainScreenDevice()).bounds, dialog->portRect);
  MoveWindowTo(dialog, corner.h, corner.v, false);
}

ToolboxDialog* loadDialog(std::int16_t id, void* storage, Word, std::uint32_t flags) {
  auto window = takeTemplate("DLOG"_4cc, id, readDialogTemplate);
  // The window template names its item list, so it must be read first. If either is missing, no
  // dialog is made.
  const auto items =
      window ? takeTemplate("DITL"_4cc, window->itemsId, readItemTemplates) : std::nullopt;
  if (!items) return nullptr;
  if (flags & loadDialogFlag::movable) window->frame = windowFrame::movableDialog;
  // The template's wish is kept aside and the dialog made hidden, or it would show at its old
  // place and then jump to the centre.
  const bool visible = std::exchange(window->visible, false);
  ToolboxDialog* const dialog = createDialog(storage, *window, *items, inFront);
  if (!dialog) return nullptr;
  position(dialog, window->positionCode);
  if (flags & loadDialogFlag::firstItemIsDefault) DialogSetDefaultItem(dialog, 1);
  if (flags & loadDialogFlag::secondItemCancels) DialogSetCancelItem(dialog, 2);
  if (visible) ShowWindowRecord(dialog);
  return dialog;
}

void disposeWithItems(ToolboxDialog* dialog) {
  if (!dialog || !dialog->itemList) return;
  // Read before the disposal, while the list is certain to be there.
  const bool recordStays = !listOf(dialog).ownsRecord;
  DialogDispose(dialog);
  if (recordStays) destroyRecord(std::exchange(dialog->itemList, nullptr));
}

bool filterWithDrag(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t* item) {
  return DialogStandardFilter(dialog, event, item);
}

// ---- Grey frames

void frameDotted(const Rectangle* bounds) {
  static constexpr BitPattern8 dots{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}};
  SetPenPattern(&dots);
  FrameRectangle(bounds);
  ResetPen();
}

void frameOnDevice(std::int16_t, std::int16_t, GraphicsDevice** device, Word data) {
  const auto* const bounds = fromWord<const Rectangle*>(data);
  RGBTriple color, background;
  GetForegroundRGB(&color);
  GetBackgroundRGB(&background);
  // The call replaces the foreground in `color` with the midpoint. If the device has no colour in
  // between, the frame is dotted.
  if (!FindMidpointColor(device, &background, &color)) return frameDotted(bounds);
  SetForegroundRGB(&color);
  FrameRectangle(bounds);
  SetForeColorConstant(blackColor);
}

void frameGray(const Rectangle* bounds) {
  const DrawingPort* const port = currentPort();
  if (!port || !bounds) return;
  if (!port->isColor()) return frameDotted(bounds);
  // In a window across two screens each part of the frame gets the grey of its own screen. The
  // rectangle travels as a word, and is used only during this call.
  ForEachDeviceInRegion(port->visibleRegion, frameOnDevice, toWord(bounds), 0);
}

void frameItemGray(ToolboxWindow* dialog, std::int16_t item) {
  // Starts empty, so that there is nothing to frame if the lookup leaves it alone.
  Rectangle bounds{};
  DialogGetItemInfo(static_cast<ToolboxDialog*>(dialog), item, nullptr, nullptr, &bounds);
  frameGray(&bounds);
}

constexpr Implementation operations[] = {
    implements<LoadDialogById, loadDialog>(),
    implements<DialogDisposeWithItems, disposeWithItems>(),
    implements<DialogFilterWithDrag, filterWithDrag>(),
    implements<FrameRectGray, frameGray>(),
    implements<DialogItemFrameGray, frameItemGray>(),
};
const OperationList dialogUtilityOperations{operations};

}  // namespace
}  // namespace lumenfold
