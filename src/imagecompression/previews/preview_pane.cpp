/*
 * Drives the preview area of an open dialog, from the selection to the drawn preview, and creates
 * a preview on request. Selecting a file only notes the time; idle items passed to handle() start
 * the search once the selection has rested, and findPreview() then fills the one FilePreview that
 * draw() and offer() work with. Each new selection, and each change of visibility by the check
 * box, goes through schedule(), which drops that preview first. Item numbers are counted from the
 * separator, so findSeparator() has to succeed before a pane can be made.
 */
#include "imagecompression/previews/preview_pane.h"

#include <lumenfold/progress_dialog.h>
#include <lumenfold/shapes.h>

#include "drawing/geometry/rectangles.h"
#include "imagecompression/previews/conversion.h"
#include "storage/preference_loans.h"
#include "storage/resources/library_resources.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/file_dialogs/native_layout.h"
#include "toolbox/windows/native_geometry.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode showPreviewItem = "mean"_4cc;  // a preference of one byte

ErrorCode generatePreview(const FileSpec& file, ToolboxDialog* near) {
  const ResourceSettingsScope resources;
  FileInformation information{};
  GetFileSpecTypeInfo(&file, &information);
  // Its outcome is not looked at; the open that follows decides, and -1 from it ends the attempt.
  CreateResourceFileFromSpec(&file, information.creator, information.type, 0);
  const ResourceFileRef fork = OpenResourceFileFromSpec(&file, FilePermission::readWrite);
  if (fork == -1) return permissionError;

  ProgressProcRecord progress{};
  OpenCreatingPreviewProgress(&progress);
  // Owns the progress dialog that the refcon names, and so closes it on return.
  const OwnedInstance progressDialog(static_cast<InstanceReference>(progress.refcon));
  if (progressDialog) StdProgressPlaceNearWindow(progressDialog, near);
  const ErrorCode error = GenerateFilePreview(fork, progressDialog ? &progress : nullptr);
  CloseResourceFile(fork);
  // The user's own cancel is not reported as a failure, which would bring up the alert in
  // createPreview().
  return error == codecCancelledError ? noError : error;
}

}  // namespace

Rectangle globalBoundsOf(ToolboxDialog* dialog) {
  // GetWindowRect measures the whole window in screen coordinates, title bar and borders included.
  platform::RECT frame{};
  platform::GetWindowRect(GetNativeWindowHandle(dialog), &frame);
  return toRectangle(frame);
}

std::optional<PreviewPane::Separator> PreviewPane::findSeparator(std::int16_t dialogId) {
  constexpr std::size_t earliest = 13;
  const auto window = readDialogTemplate(LoadResourceById("DLOG"_4cc, dialogId));
  if (!window) return {};
  const ItemTemplates items =
      readItemTemplates(LoadResourceById("DITL"_4cc, window->itemsId)).value_or(ItemTemplates());
  // Items are numbered from 1. For number 13 this tests items[12] as a separator one unit wide,
  // items[11] as static text and items[10] as the user item for the preview, which is why areaItem
  // is -2.
  for (std::size_t number = earliest; number <= items.size(); ++number) {
    const ItemTemplate& item = items[number - 1];
    if (item.kind == itemKind::user && widthOf(item.bounds) == 1 &&
        items[number - 2].kind == itemKind::staticText && items[number - 3].kind == itemKind::user)
      return Separator{static_cast<std::int16_t>(number), item.bounds.right};
  }
  return {};
}

PreviewPane::PreviewPane(ToolboxDialog* dialog, Separator separator, UserItemProc draw)
    : dialog_(dialog), separator_(separator.item), width_(separator.right) {
  DialogSetItemInfo(dialog, static_cast<std::int16_t>(separator_ + areaItem), itemKind::user, draw,
                    nullptr);
  // The template is laid out with the pane visible, so only a stored zero calls for a change; with
  // nothing stored the pane stays.
  const std::vector<std::uint8_t> stored = loadPreferenceItem(showPreviewItem);
  ControlSetValue(controlOf(checkBoxItem), shown_);
  if (!stored.empty() && !stored.front()) showOrHide();
  select({});
}

ControlHandle PreviewPane::controlOf(Item item) const {
  return controlOfItem(dialog_, separator_ + item);
}

void PreviewPane::select(const FileSpec& file) {
  file_ = file;
  // A failure counts only for the file it happened to.
  creationFailed_ = false;
  if (file.path().empty()) ControlSetHilite(controlOf(createItem), inactiveHilite);
  schedule();
}

void PreviewPane::handle(std::int16_t item) {
  // Previews wait until the user has stopped going through the list.
  constexpr std::uint32_t ticksToWait = 20;
  if (item == separator_ + createItem) {
    createPreview();
  } else if (item == separator_ + checkBoxItem) {
    // Toggles shown_ first, so the byte saved below is the new state.
    showOrHide();
    const std::uint8_t stored[] = {shown_};
    savePreferenceItem(showPreviewItem, stored);
    // Hiding drops the viewer; showing starts the wait again for the selected file.
    schedule();
  } else if (item == fileDialogItem::idle && shown_ && selectedAt_ &&
             GetTickCount60() - *selectedAt_ > ticksToWait) {
    findPreview();
  }
}

void PreviewPane::showOrHide() {
  // The separator's right edge is the width that comes and goes: with 200, a dialog 700 wide
  // shrinks to 500 and later returns to 700.
  shown_ = !shown_;
  const Rectangle now = dialog_->portRect;
  ShiftNativeChildWindows(dialog_, shown_ ? 0 : width_, 0);
  SizeWindowRecord(dialog_, static_cast<std::int16_t>(widthOf(now) + (shown_ ? width_ : -width_)),
                   static_cast<std::int16_t>(heightOf(now)), true);
  ControlSetValue(controlOf(checkBoxItem), shown_);
}

void PreviewPane::schedule() {
  const Rectangle area = (*controlOf(areaItem))->rectangle;
  // Tested before preview_ is emptied below, as only a preview that was there can have left
  // something to erase.
  if (shown_ && (preview_.viewer || preview_.source)) {
    RGBTriple before;
    SetDialogBackgroundToMenuColor(&before);
    EraseRectangle(&area);
    SetDialogBackgroundColor(before);
  }
  preview_ = {};
  selectedAt_ = file_.path().empty() ? std::nullopt : std::optional(GetTickCount60());
}

void PreviewPane::findPreview() {
  constexpr std::int16_t createText = 1, updateText = 2;
  // Ends the wait, so that each selection is searched for once and not at every idle item.
  selectedAt_.reset();
  preview_.file = file_;
  preview_.area = (*controlOf(areaItem))->rectangle;
  FindFilePreview(preview_);

  const bool mayWrite = !preview_.notWritable && !preview_.fileLocked && !preview_.volumeLocked;
  const bool needsOne = !preview_.type || preview_.outOfDate;
  // A writable file without a preview, or with one out of date, gets an active button if a maker
  // may exist. A current preview leaves it inactive, and so does a failed attempt on this file.
  const bool offered = mayWrite && needsOne && preview_.canBeMade && !creationFailed_;
  const std::string title = LibraryResourcesScope().text(
      previewDialogTextsId, preview_.outOfDate ? updateText : createText);
  ControlSetTitle(controlOf(createItem), CountedString(title));
  ControlSetHilite(controlOf(createItem), offered ? activeHilite : inactiveHilite);
}

void PreviewPane::createPreview() {
  constexpr std::int16_t failureAlertId = -19135;
  ControlSetHilite(controlOf(createItem), inactiveHilite);
  // Lets go of the viewer and the file that preview_ keeps open, before the same file is opened
  // for writing.
  schedule();
  selectedAt_.reset();  // the dialog ticks on under progress and alert
  // A copy is passed, so the file stays the same even if file_ changes while the progress dialog
  // is up.
  creationFailed_ = generatePreview(FileSpec(file_), dialog_) != noError;
  if (creationFailed_) runAlertOver(globalBoundsOf(dialog_), failureAlertId, AlertRunStopIcon);
  // Starts a new wait, after which the new preview is found and shown.
  schedule();
}

void PreviewPane::draw() {
  // A viewer that wants events is not drawn here; it gets them through offer().
  if (shown_ && !PreviewComponentWantsEvents(preview_.viewer)) ShowFilePreview(preview_);
}

void PreviewPane::offer(ToolboxEvent* event) const {
  std::uint8_t handled = 0;
  if (PreviewComponentWantsEvents(preview_.viewer)) PreviewEvent(preview_.viewer, event, &handled);
  if (handled) event->what = nullEvent;
}

}  // namespace lumenfold
