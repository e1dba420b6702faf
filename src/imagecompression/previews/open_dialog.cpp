// The toolbox's open dialog, with a hook that follows the selection for the preview pane and for
// conversions. The system shows every file, whatever a filter answers, and places the dialog
// itself.
#include <lumenfold/preview_dialogs.h>

#include "frame/operations.h"
#include "frame/text.h"
#include "frame/threads/library_lock.h"
#include "imagecompression/previews/conversion.h"
#include "imagecompression/previews/preview_pane.h"
#include "storage/native_text.h"
#include "storage/resources/library_resources.h"
#include "toolbox/file_dialogs/system_items.h"

namespace lumenfold {
namespace {

// These stand in when the caller passes 0 as dialog id.
constexpr std::int16_t standardDialogId = -19133, classicDialogId = -19134;
constexpr PointVH centred{-1, -1};

// The two overloads of fileOf() and setFile() let the template below treat both replies alike: the
// classic reply carries the path as counted text in its name, the standard one a FileSpec.
FileSpec fileOf(const FileDialogReply& reply) { return reply.file; }
FileSpec fileOf(const LegacyFileDialogReply& reply) { return FileSpec(textOf(reply.name)); }
void setFile(FileDialogReply* reply, const FileSpec& file) { reply->file = file; }
void setFile(LegacyFileDialogReply* reply, const FileSpec& file) {
  storeCounted(reply->name, file.path());
}

// Runs one dialog from its first appearance to the finished reply. The toolbox calls hook() and
// filterEvent(), which reach the object through `running`; handle() compares the reply with the
// last selection at each call and lets the pane and the conversion follow. After the dialog has
// closed, run() converts the chosen file if it needs that.
template <typename Reply>
class PreviewDialog {
 public:
  PreviewDialog(const WantedFiles& wanted, FileDialogHook hook, FileDialogFilter filter,
                Reply* reply)
      : wanted_(wanted), clientsHook_(hook), clientsFilter_(filter), reply_(reply) {
    *reply = {};
  }
  // Gives `running` back to a dialog that was open around this one, so nested dialogs have to end
  // in reverse order.
  ~PreviewDialog() { running = outer_; }

  /// `show` runs the toolbox's dialog with the two procedures below.
  ErrorCode run(std::int16_t dialogId, const auto& show) {
    if (resources_.error()) return resources_.error();
    separator_ = PreviewPane::findSeparator(dialogId);
    // Another round comes only when the user accepted a file that needs a conversion and then
    // cancelled that conversion. A failed conversion ends the loop with `good` false.
    do {
      // Emptied for each round, so that a file still standing in the reply counts as newly
      // selected and the new dialog gets its preview and button title.
      selection_ = {};
      conversion_ = {};
      // Ends with the loop body, so it covers show() but not convert(), which runs in the loop's
      // condition.
      const WaitScope waits;
      show();
    } while (reply_->good && conversion_ && !convert());
    // Cancelling is no error; the caller learns of it from `good` in the reply.
    return noError;
  }

  static std::int16_t hook(std::int16_t item, ToolboxDialog* dialog, void*) {
    return running->handle(item, dialog);
  }

  static bool filterEvent(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t* item, void*) {
    PreviewDialog& self = *running;
    // The client comes first, and an event that it claims never reaches the pane.
    if (self.clientsFilter_ && self.clientsFilter_(dialog, event, item, self.wanted_.data))
      return true;
    if (self.pane_) self.pane_->offer(event);
    // False even if the viewer took the event: offer() has then turned it into a null event.
    return false;
  }

 private:
  /// The classic dialog passes no data to its procedures.
  static inline thread_local PreviewDialog* running = nullptr;

  static void drawPreview(ToolboxWindow*, std::int16_t) {
    if (running->pane_) running->pane_->draw();
  }

  std::int16_t handle(std::int16_t item, ToolboxDialog* dialog) {
    // The button's title is read before anything changes it, because followSelection() puts it
    // back for files without a conversion. The pane is set up before the client's hook sees the
    // first item.
    if (item == fileDialogItem::first && dialog) {
      openTitle_ = systemItemText(dialog, platform::fileDialogOk);
      if (separator_ && DialogCountItems(dialog) > 0)
        pane_.emplace(dialog, *separator_, drawPreview);
    }
    // The client may answer with another item, and everything below acts on that answer.
    if (clientsHook_) item = clientsHook_(item, dialog, wanted_.data);
    // The last call while the dialog still exists: its bounds are kept for convert(), and the pane
    // must go before the dialog it points to.
    if (item == fileDialogItem::last) {
      bounds_ = globalBoundsOf(dialog);
      pane_.reset();
      return item;
    }
    // The hook is called for all kinds of items, so comparing paths is what tells a new selection
    // from the rest.
    if (fileOf(*reply_).path() != selection_.path()) followSelection(dialog);
    if (pane_) pane_->handle(item);
    return item;
  }

  void followSelection(ToolboxDialog* dialog) {
    constexpr std::int16_t convertToFileText = 3, convertText = 7;
    selection_ = fileOf(*reply_);
    conversion_ = findConversion(selection_, wanted_);
    if (pane_) pane_->select(selection_);
    // For example, a selection that can be used only through a new file gets text 3 on the button,
    // one that converts in place text 7, and one without a conversion the title saved at the
    // start.
    const std::int16_t text = conversion_.needsNewFile ? convertToFileText : convertText;
    setSystemItemText(
        dialog, platform::fileDialogOk,
        conversion_ ? literalLabel(resources_.text(previewDialogTextsId, text)) : openTitle_);
  }

  /// False when the user wants to choose again.
  bool convert() {
    // A copy, which convertChosenFile() can change to name the new file. Without a new file there
    // is nothing to run: the outcome is `converted` at once and only the type in the reply
    // changes.
    FileSpec file = fileOf(*reply_);
    const ConversionOutcome outcome = conversion_.needsNewFile
                                          ? convertChosenFile(conversion_, &file, bounds_)
                                          : ConversionOutcome::converted;
    reply_->good = outcome == ConversionOutcome::converted;
    if (reply_->good) reply_->type = conversion_.result;
    setFile(reply_, file);
    return outcome != ConversionOutcome::cancelled;
  }

  // Initialised first, this makes the object the running one before the other members are built.
  PreviewDialog* const outer_ = std::exchange(running, this);
  // Held as long as the object, since followSelection() looks up texts while the dialog is open.
  const LibraryResourcesScope resources_;
  const WantedFiles wanted_;
  const FileDialogHook clientsHook_;
  const FileDialogFilter clientsFilter_;
  Reply* const reply_;

  // Empty when the dialog's template has no pane; conversions are followed all the same.
  std::optional<PreviewPane::Separator> separator_;
  std::optional<PreviewPane> pane_;
  std::string openTitle_;
  Rectangle bounds_{};  // where the dialog was when it closed
  FileSpec selection_;
  FileConversion conversion_;
};

// Null types or a count of zero or less give an empty list: a count of -1 does, and so does a
// count of 3 with null types.
std::span<const FourCharacterCode> listOf(std::int16_t count, const FourCharacterCode* types) {
  return {types, types && count > 0 ? static_cast<std::size_t>(count) : 0};
}

// ---- The classic form

ErrorCode chooseClassicEx(PointVH where, ConstCountedText prompt, FileFilter filter,
                          std::int16_t typeCount, const FourCharacterCode* types,
                          FileDialogHook hook, LegacyFileDialogReply* reply, std::int16_t dialogId,
                          FileDialogFilter eventFilter) {
  if (!reply) return parameterError;
  // This form takes no data from its caller, so the client's hook and event filter get null for
  // it.
  PreviewDialog dialog({listOf(typeCount, types), filter, false, nullptr}, hook, eventFilter,
                       reply);
  if (!dialogId) dialogId = classicDialogId;
  return dialog.run(dialogId, [&] {
    OpenFileDialogCustom(where, prompt, nullptr, allFileTypes, nullptr, dialog.hook, reply,
                         dialogId, dialog.filterEvent);
  });
}

ErrorCode chooseClassic(PointVH where, ConstCountedText prompt, FileFilter filter,
                        std::int16_t typeCount, const FourCharacterCode* types, FileDialogHook hook,
                        LegacyFileDialogReply* reply) {
  return chooseClassicEx(where, prompt, filter, typeCount, types, hook, reply, 0, nullptr);
}

// ---- The standard form

ErrorCode runStandard(const WantedFiles& wanted, FileDialogReply* reply, std::int16_t dialogId,
                      FileDialogHook hook, FileDialogFilter eventFilter) {
  PreviewDialog dialog(wanted, hook, eventFilter, reply);
  if (!dialogId) dialogId = standardDialogId;
  return dialog.run(dialogId, [&] {
    OpenFileDialogCustomFull(nullptr, allFileTypes,
                             wanted.types.empty() ? nullptr : wanted.types.data(), reply, dialogId,
                             centred, dialog.hook, dialog.filterEvent, nullptr, nullptr, nullptr);
  });
}

ErrorCode chooseStandardEx(FileFilter filter, std::int16_t typeCount,
                           const FourCharacterCode* types, FileDialogReply* reply,
                           std::int16_t dialogId, PointVH, FileDialogHook hook,
                           FileDialogFilter eventFilter, const std::int16_t*, AnyRoutine,
                           void* data) {
  if (!reply) return parameterError;
  // Cleared before the test below, so that a caller without standard dialogs finds that no file
  // was chosen. There is no fallback to the classic dialog here, unlike in chooseStandard().
  reply->good = 0;
  if (!hasStandardFileDialogs()) return noError;
  return runStandard({listOf(typeCount, types), filter, true, data}, reply, dialogId, hook,
                     eventFilter);
}

ErrorCode chooseStandard(FileFilter filter, std::int16_t typeCount, const FourCharacterCode* types,
                         FileDialogReply* reply) {
  constexpr std::uint8_t systemScript = 0xFF;
  if (!reply) return parameterError;
  if (hasStandardFileDialogs())
    return runStandard({listOf(typeCount, types), filter, false, nullptr}, reply, 0, nullptr,
                       nullptr);
  // Needs no initial value: the constructor of PreviewDialog clears it, so the fields copied below
  // are defined even when the dialog could not run.
  LegacyFileDialogReply classic;
  const ErrorCode error =
      chooseClassic(centred, CountedString(), filter, typeCount, types, nullptr, &classic);
  *reply = {
      .good = classic.good, .type = classic.type, .file = fileOf(classic), .script = systemScript};
  return error;
}

constexpr Implementation operations[] = {
    implements<ChooseFileWithPreview, chooseClassic>(),
    implements<ChooseFileWithPreviewEx, chooseClassicEx>(),
    implements<ChooseFileWithPreviewStandard, chooseStandard>(),
    implements<ChooseFileWithPreviewStandardEx, chooseStandardEx>(),
};
const OperationList previewDialogOperations{operations};

}  // namespace
}  // namespace lumenfold
