// Runs the system's file dialog, follows it through its hook and its window's messages, and tells
// the client's procedures.

#include "platform/user/file_dialogs.h"

#include <lumenfold/display.h>
#include <lumenfold/file_dialogs.h>

#include "drawing/geometry/rectangles.h"
#include "frame/text.h"
#include "storage/files/file_names.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/dialogs/modal_states.h"
#include "toolbox/file_dialogs/custom_items.h"
#include "toolbox/file_dialogs/native_layout.h"
#include "toolbox/file_dialogs/type_filters.h"
#include "toolbox/idle_operations.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_port_scope.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {

using namespace platform;

namespace {

/// The fields that both forms of reply have.
struct Reply {
  Reply(FileDialogReply* reply)
      : good(reply->good),
        type(reply->type),
        volume(reply->file.volume),
        name(reply->file.name),
        full(reply) {}
  Reply(LegacyFileDialogReply* reply)
      : good(reply->good),
        type(reply->type),
        volume(reply->volume),
        name(reply->name),
        legacy(reply) {}

  void clear() const {
    if (full) *full = {};
    if (legacy) *legacy = {};
  }
  void describe(const FileParamBlock& block) const {
    volume = block.volume;
    type = block.catalog.information.type;
    if (!full) return;
    full->file.directory = block.catalog.directory;
    full->isFolder = (block.catalog.attributes & catalogFolder) != 0;
  }
  void choose(std::string_view path) const {
    storeCounted(name, path);
    type = fileTypeOf(path);
    if (full) full->isFolder = 0;
  }

  std::uint8_t& good;
  FourCharacterCode& type;
  std::int16_t& volume;
  const CountedText name;
  FileDialogReply* const full = nullptr;
  LegacyFileDialogReply* const legacy = nullptr;
};

struct Client {
  std::int16_t dialogId = 0;
  FileDialogHook hook = nullptr;
  FileDialogFilter eventFilter = nullptr;
  void* data = nullptr;
  FileFilter fileFilter = nullptr;
};

/// One run of a dialog. The holder, the system's window, has it as a property.
class FileDialogRun {
 public:
  FileDialogRun(Reply reply, const Client& client) : reply_(reply), client_(client) {}

  void open(ConstCountedText prompt, std::int16_t typeCount, const FourCharacterCode* types) {
    constexpr std::int16_t previewDialogId = -19133;
    constexpr int standardItemsOfOpening = 10;
    standardItems_ = standardItemsOfOpening;
    reply_.clear();
    const int count = !types                                ? 0
                      : client_.dialogId == previewDialogId ? 1
                                                            : std::max(0, +typeCount);
    ask(GetOpenFileNameA, {}, prompt, {types, static_cast<std::size_t>(count)});
  }

  void save(ConstCountedText prompt, ConstCountedText name, std::uint32_t flags) {
    constexpr int standardItemsOfSaving = 12;
    standardItems_ = standardItemsOfSaving;
    textOfLiteral(name).copy(path_, sizeof path_ - 1);  // it may be the reply's own
    reply_.clear();
    alignas(FourCharacterCode) char extension[5] = {};
    if (client_.hook) client_.hook(fileDialogItem::defaultExtension, nullptr, extension);
    ask(GetSaveFileNameA, {.Flags = flags, .lpstrDefExt = *extension ? extension : nullptr}, prompt,
        {});
  }

 private:
  static constexpr const char* runProperty = "CustomPutFile";
  static FileDialogRun* runOf(HWND holder) {
    return static_cast<FileDialogRun*>(GetPropA(holder, runProperty));
  }

  void ask(bool (*dialog)(OPENFILENAMEA*), OPENFILENAMEA request, ConstCountedText prompt,
           std::span<const FourCharacterCode> types) {
    const std::string filter = fileTypeFilter(types), title(textOfLiteral(prompt));
    request.hwndOwner = dialogOwnerWindow();
    request.lpstrFilter = filter.c_str();
    request.lpstrFile = path_;
    request.nMaxFile = sizeof path_;
    request.lpstrTitle = title.c_str();
    request.Flags |= OFN_EXPLORER | OFN_HIDEREADONLY | OFN_ENABLEHOOK;
    request.lCustData = toWord(this);
    request.lpfnHook = hookProcedure;
    const WaitScope waits;
    if (!dialog(&request)) return;
    reply_.good = 1;
    reply_.type = fileTypeOf(path_);
  }

  void tell(std::int16_t item) const {
    if (!client_.hook) return;
    const WindowPortScope scope(dialog_);
    if (dialog_) CycleScreenAccess(dialog_);
    callInWaitScope(client_.hook, item, dialog_, client_.data);
  }

  /// Into the reply; false when there is none.
  bool takeCurrentPath() const {
    char path[sizeof path_];
    if (SendMessageA(holder_, CDM_GETFILEPATH, sizeof path, toWord(+path)) <= 0) return false;
    storeCounted(reply_.name, path);
    return true;
  }

  // ---- The system's hook

  static LRESULT hookProcedure(HWND window, std::uint32_t message, WPARAM, LPARAM lParam) {
    const LibraryLockScope lock;
    const HWND holder = GetParent(window);
    if (message == WM_INITDIALOG) {
      fromWord<FileDialogRun*>(fromWord<OPENFILENAMEA*>(lParam)->lCustData)->begin(holder);
      return 1;
    }
    FileDialogRun* const run = runOf(holder);
    if (run && message == WM_NOTIFY) run->notice(fromWord<NMHDR*>(lParam)->code);
    if (run && message == WM_DESTROY) run->end();
    return 0;
  }

  void begin(HWND holder) {
    EventFlush(eventMask::mouseDown | eventMask::mouseUp | eventMask::keyDown, 0);
    holder_ = holder;
    if (client_.dialogId)
      dialog_ = AttachCustomDialogItems(holder, client_.dialogId, standardItems_, filterItemEvent);
    if (dialog_) BeginModalState(dialog_, GetParent(holder));
    SetPropA(holder, runProperty, this);
    replaced_ = fromWord<WNDPROC>(SetWindowLongA(holder, GWL_WNDPROC, toWord(&holderProcedure)));
    tell(fileDialogItem::first);
    SetPropA(holder, laidOutProperty, fromWord<void*>(1));
  }

  void notice(std::int32_t code) {
    if (code == CDN_INITDONE) placeHolder();
    if (code == CDN_SELCHANGE) followSelection();
    if (code != CDN_FILEOK) return;
    reply_.choose(path_);
    tell(fileDialogItem::confirmed);
  }

  void placeHolder() const {
    const auto screen = frameOnScreen(GetDesktopWindow()), frame = frameOnScreen(holder_);
    SetWindowPos(holder_, nullptr, (screen.left + screen.right) / 2 - widthOf(frame) / 2,
                 (screen.top + screen.bottom) / 3 - heightOf(frame) / 3, 0, 0,
                 SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
  }

  void followSelection() const {
    FileParamBlock block;
    block.name = reply_.name;
    if (!takeCurrentPath() || GetCatalogInfoByParamBlock(&block) != noError) return;
    reply_.describe(block);
    const WindowPortScope scope(dialog_);
    tell(fileDialogItem::selectionChanged);
    if (client_.fileFilter) client_.fileFilter(&block, client_.data);
  }

  void end() {
    SetWindowLongA(holder_, GWL_WNDPROC, toWord(replaced_));
    if (dialog_) {
      tell(fileDialogItem::last);
      EndMovableModalState(dialog_, GetParent(holder_));
      DetachCustomDialog(std::exchange(dialog_, nullptr));
    }
    for (const char* name : {runProperty, lastShiftProperty, laidOutProperty})
      RemovePropA(holder_, name);
  }

  // ---- The holder's messages

  static LRESULT holderProcedure(HWND holder, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
    const LibraryLockScope lock;
    const FileDialogRun* const run = runOf(holder);
    if (!run) return 1;
    if (message == tickMessage) {
      run->tick();
      return 1;
    }
    if (message == WM_COMMAND && run->command(fromWord<HWND>(lParam), HIWORD(wParam))) return 0;
    return CallWindowProcA(run->replaced_, holder, message, wParam, lParam);
  }

  /// Whether it came from one of the client's items, whose id could be that of a system's button.
  bool command(HWND sender, std::uint16_t code) const {
    const ControlHandle control = sender ? ControlFindByNativeWindow(sender) : nullptr;
    if (control && (code == BN_CLICKED || code == CBN_SELCHANGE || code == EN_CHANGE))
      tell(DialogItemNumberOfControl(dialog_, control));
    if (!control && code == EN_CHANGE && takeCurrentPath()) tell(fileDialogItem::nameChanged);
    return control;
  }

  void tick() const {
    const WindowPortScope scope(dialog_);
    ToolboxEvent event;
    EventGetNext(eventMask::all, &event);
    filter(&event);
    tell(fileDialogItem::idle);
  }

  bool filter(ToolboxEvent* event) const {
    const WindowPortScope scope(dialog_);
    std::int16_t ignored = 0;
    return client_.eventFilter &&
           callInWaitScope(client_.eventFilter, dialog_, event, &ignored, client_.data);
  }

  static bool filterItemEvent(ControlHandle control, ToolboxEvent* event) {
    const FileDialogRun* const run = runOf(nativeWindowOf((*control)->owner));
    return run && !run->filter(event);
  }

  const Reply reply_;
  const Client client_;
  int standardItems_ = 0;
  char path_[256] = {};
  HWND holder_ = nullptr;
  WNDPROC replaced_ = nullptr;
  ToolboxDialog* dialog_ = nullptr;  // only with a dialog id
};

// ---- Opening

void openCustomFull(FileFilter fileFilter, std::int16_t typeCount, const FourCharacterCode* types,
                    FileDialogReply* reply, std::int16_t dialogId, PointVH, FileDialogHook hook,
                    FileDialogFilter eventFilter, const std::int16_t*, AnyRoutine, void* data) {
  FileDialogRun(reply, {dialogId, hook, eventFilter, data, fileFilter})
      .open(nullptr, typeCount, types);
}

void openPlain(FileFilter fileFilter, std::int16_t typeCount, const FourCharacterCode* types,
               FileDialogReply* reply) {
  FileDialogRun(reply, {.fileFilter = fileFilter}).open(nullptr, typeCount, types);
}

void openCustom(PointVH, ConstCountedText prompt, FileFilter fileFilter, std::int16_t typeCount,
                const FourCharacterCode* types, FileDialogHook hook, LegacyFileDialogReply* reply,
                std::int16_t dialogId, FileDialogFilter eventFilter) {
  FileDialogRun(reply, {dialogId, hook, eventFilter, nullptr, fileFilter})
      .open(prompt, typeCount, types);
}

void openLegacy(PointVH, ConstCountedText prompt, FileFilter fileFilter, std::int16_t typeCount,
                const FourCharacterCode* types, FileDialogHook hook, LegacyFileDialogReply* reply) {
  FileDialogRun(reply, {.hook = hook, .fileFilter = fileFilter}).open(prompt, typeCount, types);
}

// ---- Saving

void saveCustomFull(ConstCountedText prompt, ConstCountedText name, FileDialogReply* reply,
                    std::int16_t dialogId, PointVH, FileDialogHook hook,
                    FileDialogFilter eventFilter, const std::int16_t*, AnyRoutine, void* data) {
  FileDialogRun(reply, {dialogId, hook, eventFilter, data}).save(prompt, name, OFN_OVERWRITEPROMPT);
}

void savePlain(ConstCountedText prompt, ConstCountedText name, FileDialogReply* reply) {
  saveCustomFull(prompt, name, reply, 0, {}, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void saveCustom(PointVH, ConstCountedText prompt, ConstCountedText name, FileDialogHook hook,
                LegacyFileDialogReply* reply, std::int16_t dialogId, FileDialogFilter eventFilter) {
  FileDialogRun(reply, {dialogId, hook, eventFilter}).save(prompt, name, OFN_OVERWRITEPROMPT);
}

void saveLegacy(PointVH, ConstCountedText prompt, ConstCountedText name, FileDialogHook hook,
                LegacyFileDialogReply* reply) {
  FileDialogRun(reply, {.hook = hook}).save(prompt, name, 0);
}

constexpr Implementation operations[] = {
    implements<OpenFileDialog, openPlain>(),
    implements<OpenFileDialogCustomFull, openCustomFull>(),
    implements<OpenFileDialogLegacy, openLegacy>(),
    implements<OpenFileDialogCustom, openCustom>(),
    implements<SaveFileDialog, savePlain>(),
    implements<SaveFileDialogCustomFull, saveCustomFull>(),
    implements<SaveFileDialogLegacy, saveLegacy>(),
    implements<SaveFileDialogCustom, saveCustom>(),
};
const OperationList fileDialogOperations{operations};
const OperationList idleFileDialogOperations{idleOperations<0x26, 9>};

}  // namespace
}  // namespace lumenfold
