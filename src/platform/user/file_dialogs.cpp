/*
 * Asks somebody for a file to open or to save, in a modal window that works on the caller's
 * OPENFILENAMEA. The constructor builds the controls and reads the filter, ask picks the first
 * folder and name and runs the window, and accept writes the path into the caller's buffer once
 * willDo agrees. In between, obey turns commands of the controls into a new folder, list or name.
 * The name field may show less than the real name, so paths are made from chosenName_ and not from
 * the field's text. A hook of the caller is told through an invisible child window.
 */
#include "platform/user/file_dialogs.h"

#include <filesystem>

#include "platform/system/code_page.h"
#include "platform/system/files.h"
#include "platform/user/controls/list_box.h"
#include "platform/user/modal_window.h"

namespace lumenfold::platform {
namespace {

// ---- Paths. A folder's ends with its backslash.

bool isFolder(const std::string& path) {
  const auto attributes = GetFileAttributesExA(path);
  return attributes && attributes->folder;
}

// Without a backslash rfind gives npos, and npos + 1 is 0: the folder is empty and nameOf returns
// the whole path.
std::string folderOf(const std::string& path) { return path.substr(0, path.rfind('\\') + 1); }
std::string nameOf(const std::string& path) { return path.substr(folderOf(path).size()); }
std::string asFolder(const std::string& path) { return path.ends_with('\\') ? path : path + '\\'; }

/// What somebody means by a name, a whole path or one with dots.
std::string resolved(const std::string& folder, std::string typed) {
  std::replace(typed.begin(), typed.end(), '/', '\\');
  const bool isWhole = typed.starts_with('\\') || typed.find(':') == 1;
  // Dots are taken out on the host's form of the path, by its text alone: "..\B" typed in "C:\A\"
  // leads to "C:\B". Where there is no host path, the typed text comes back with only its slashes
  // turned.
  const std::string host = hostPath(isWhole ? typed : folder + typed);
  return host.empty() ? typed
                      : windowsPath(std::filesystem::path(host).lexically_normal().string());
}

std::string currentFolder() {
  std::error_code error;
  return asFolder(windowsPath(std::filesystem::current_path(error).string()));
}

bool matches(const std::string& name, std::string_view patterns) {
  for (std::size_t at = 0; at < patterns.size();) {
    // In "*.bmp;*.png" the pieces start at 0 and 6, and the last step goes to 12, past the end. A
    // pattern is compared by its ending, so one without a leading star matches nothing, while
    // "*.*" also takes names without a dot.
    const std::string_view pattern = patterns.substr(at, patterns.find(';', at) - at);
    if (pattern == "*.*" ||
        (pattern.starts_with('*') && withoutCase(name).ends_with(withoutCase(pattern.substr(1)))))
      return true;
    at += pattern.size() + 1;
  }
  return false;
}

/// What a name has become when the text that shows it has changed, and the caret is behind that.
/// The text may lack letters of the name: those that were left alone stay.
std::string editedName(const std::string& name, const std::string& text, std::size_t caret) {
  const std::string shown = textOfHostName(name);
  if (text == shown) return name;
  // The tail that both texts share is sought only behind the caret. That tells equal letters
  // apart: "aaa" that became "aa" with the caret at 1 lost its second letter, not its first.
  const auto [end, shownEnd] =
      std::mismatch(text.rbegin(), text.rend() - caret, shown.rbegin(), shown.rend());
  // The shared start is sought only up to that tail, so the two can't overlap.
  const auto [start, shownStart] =
      std::mismatch(text.begin(), end.base(), shown.begin(), shownEnd.base());
  // Positions in the shown text serve as positions in the letters, so textOfHostName must give one
  // char for each letter.
  std::u32string letters = charactersOfHostName(name);
  letters.replace(shownStart - shown.begin(), shownEnd.base() - shownStart,
                  charactersOf(std::to_address(start), end.base() - start));
  return std::filesystem::path(letters).string();
}

/// Where the last file was chosen, as long as the program stays in its current folder.
struct LastFolder {
  std::string chosen, current;
} lastFolder;

// ---- The dialog

LRESULT hookWindowProcedure(HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam) {
  // Nothing is stored here while the window is being created, so its first messages take the
  // default way.
  const auto hook = reinterpret_cast<WNDPROC>(GetWindowLongA(window, GWL_USERDATA));
  if (hook && (number == WM_INITDIALOG || number == WM_NOTIFY || number == WM_DESTROY))
    return hook(window, number, wParam, lParam);
  return DefWindowProcA(window, number, wParam, lParam);
}
const PredefinedClass hookWindows({.lpfnWndProc = hookWindowProcedure,
                                   .lpszClassName = "FileDialogHook"});

void drawSymbol(HDC context, POINT corner, bool isFolder) {
  const auto fill = [&](const RECT& area, COLORREF color) {
    look::fill(context, moved(area, corner.x, corner.y), color);
  };
  if (isFolder) {
    fill({0, 2, 6, 4}, 0x2098D8), fill({0, 4, 14, 13}, 0x2098D8), fill({1, 5, 13, 12}, 0x70D0F8);
    return;
  }
  fill({2, 1, 12, 14}, 0x908880), fill({3, 2, 11, 13}, 0xFFFFFF);
  for (const int y : {4, 7, 10}) fill({4, y, 10, y + 1}, 0xC0B8B0);
}

class FileDialog final : public ModalWindow {
 public:
  FileDialog(OPENFILENAMEA& request, bool saves)
      : ModalWindow(request.hwndOwner, titleOf(request, saves), {420, 272}),
        request_(request),
        saves_(saves) {
    add("Static", saves ? "Save in:" : "Look in:", SS_LEFT, {10, 13, 86, 29});
    // The height of a combo box includes its dropped list, hence a bottom far below the row.
    folders_ = add("ComboBox", "", CBS_DROPDOWNLIST, {90, 10, 322, 240}, fileDialogFolder);
    add("Button", "Up", BS_PUSHBUTTON, {330, 9, 410, 33}, fileDialogUp);
    list_ = add("ListBox", "", WS_VSCROLL | LBS_NOTIFY | LBS_OWNERDRAWFIXED, {10, 40, 410, 197},
                fileDialogList);
    add("Static", "File name:", SS_LEFT, {10, 210, 86, 226});
    name_ = add("Edit", "", ES_AUTOHSCROLL, {90, 207, 322, 229}, fileDialogName);
    add("Static", saves ? "Save as type:" : "Files of type:", SS_LEFT, {10, 241, 88, 257});
    types_ = add("ComboBox", "", CBS_DROPDOWNLIST, {90, 238, 322, 400}, fileDialogTypes);
    add("Button", saves ? "Save" : "Open", BS_DEFPUSHBUTTON, {330, 206, 410, 231}, fileDialogOk);
    add("Button", "Cancel", BS_PUSHBUTTON, {330, 237, 410, 262}, fileDialogCancel);
    readFilter();
  }

  bool ask() {
    const std::string offered = request_.lpstrFile;
    // At first lastFolder is empty and equals no current folder, which ends with a backslash at
    // least; the dialog then starts in the current folder.
    const bool goesOn = lastFolder.current == currentFolder() && isFolder(lastFolder.chosen);
    const std::string usual = goesOn ? lastFolder.chosen : currentFolder();
    std::string path = offered.empty() ? usual : resolved(usual, offered);
    // With its backslash an offered folder is entered itself and leaves the name empty; without
    // it, the last part would be offered as a file name.
    if (isFolder(path)) path = asFolder(path);
    enter(isFolder(folderOf(path)) ? folderOf(path) : usual);
    offerName(nameOf(path));
    if ((request_.Flags & OFN_ENABLEHOOK) && request_.lpfnHook) {
      hookWindow_ = CreateWindowExA(0, "FileDialogHook", "", WS_CHILD, 0, 0, 0, 0, window(),
                                    nullptr, nullptr, nullptr);
      // The procedure must be stored before WM_INITDIALOG, or hookWindowProcedure would not pass
      // that on. CDN_INITDONE follows when folder and name are in place.
      SetWindowLongA(hookWindow_, GWL_USERDATA, reinterpret_cast<std::intptr_t>(request_.lpfnHook));
      SendMessageA(hookWindow_, WM_INITDIALOG, 0, reinterpret_cast<LPARAM>(&request_));
    }
    tellHook(CDN_INITDONE);
    return run(name_) == IDOK;
  }

 private:
  struct Entry {
    std::string name;
    bool isFolder;
  };

  static const char* titleOf(const OPENFILENAMEA& request, bool saves) {
    return request.lpstrTitle && *request.lpstrTitle ? request.lpstrTitle
           : saves                                   ? "Save As"
                                                     : "Open";
  }
  static void addRow(HWND control, std::uint32_t message, const std::string& text) {
    SendMessageA(control, message, 0, reinterpret_cast<LPARAM>(text.c_str()));
  }
  // CB_ERR is -1 and becomes the largest size_t, so a comparison with a size catches it.
  static std::size_t chosenIn(HWND combo) { return SendMessageA(combo, CB_GETCURSEL, 0, 0); }

  void readFilter() {
    // The filter is a row of string pairs, each string ended by a zero, with an empty one behind
    // the last: "Text", "*.txt", "". Row n of the types thus belongs to patterns_[n].
    for (const char* at = request_.lpstrFilter; at && *at;) {
      const std::string name = at;
      at += name.size() + 1;
      addRow(types_, CB_ADDSTRING, name);
      patterns_.emplace_back(at);
      if (*at) at += patterns_.back().size() + 1;
    }
    SendMessageA(types_, CB_SETCURSEL, 0, 0);
  }

  void tellHook(std::int32_t code) {
    OFNOTIFYA notice{{window(), 0, code}, &request_};
    SendMessageA(hookWindow_, WM_NOTIFY, 0, reinterpret_cast<LPARAM>(&notice));
  }

  void offerName(const std::string& name) {
    // Set before the text, so that followTyping, should EN_CHANGE call it, finds the text it
    // expects and keeps the name whole.
    chosenName_ = name;
    SetWindowTextA(name_, textOfHostName(name).c_str());
    SendMessageA(name_, EM_SETSEL, 0, -1);
  }

  void followTyping() {
    std::string text(GetWindowTextLengthA(name_), 0);
    GetWindowTextA(name_, text.data(), static_cast<std::int32_t>(text.size() + 1));
    chosenName_ = editedName(chosenName_, text, LOWORD(SendMessageA(name_, EM_GETSEL, 0, 0)));
  }

  // ---- Folders

  void enter(std::string folder) {
    // The folder comes by value because obey passes an element of wayDown_, which is cleared here.
    folder_ = std::move(folder);
    wayDown_.clear();
    SendMessageA(folders_, CB_RESETCONTENT, 0, 0);
    // "C:\A\" gives the ways "C:\" and "C:\A\" under the rows "C:" and "A". Without its closing
    // backslash the last folder would be missing.
    for (std::size_t at = 0, end; (end = folder_.find('\\', at)) != folder_.npos; at = end + 1) {
      wayDown_.push_back(folder_.substr(0, end + 1));
      addRow(folders_, CB_ADDSTRING, textOfHostName(folder_.substr(at, end - at)));
    }
    SendMessageA(folders_, CB_SETCURSEL, wayDown_.size() - 1, 0);
    listEntries();
  }

  /// Folders first. What begins with a dot can only be typed.
  void listEntries() {
    const std::size_t type = chosenIn(types_);
    entries_.clear();
    for (const std::string& name : FindFiles(folder_, "*")) {
      const Entry entry{name, isFolder(folder_ + name)};
      if (!name.starts_with('.') &&
          (entry.isFolder || type >= patterns_.size() || matches(name, patterns_[type])))
        entries_.push_back(entry);
    }
    // The list box has no LBS_SORT, so its rows keep this order; selectedEntry and drawEntry use a
    // row as an index into entries_.
    std::stable_partition(entries_.begin(), entries_.end(),
                          [](const Entry& each) { return each.isFolder; });
    SendMessageA(list_, LB_RESETCONTENT, 0, 0);
    for (const Entry& entry : entries_) addRow(list_, LB_ADDSTRING, textOfHostName(entry.name));
  }

  const Entry* selectedEntry() const {
    const std::size_t row = SendMessageA(list_, LB_GETCURSEL, 0, 0);
    return row < entries_.size() ? &entries_[row] : nullptr;
  }

  /// A folder that is selected counts while the list has the focus; else the name field.
  std::string chosenPath() const {
    const Entry* const entry = selectedEntry();
    if (entry && entry->isFolder && (GetFocus() == list_ || chosenName_.empty()))
      return folder_ + entry->name;
    return chosenName_.empty() ? "" : resolved(folder_, chosenName_);
  }

  // ---- Answers

  LRESULT answer(const Message& message) override {
    if (message.number == CDM_GETFILEPATH) {
      followTyping();  // who has put a procedure before this one hears of a change first
      const std::string path = chosenPath();
      // The ending zero needs room too: a path of 12 chars takes a wParam of at least 13.
      if (path.empty() || path.size() >= message.wParam) return 0;
      return copyText(path, message.pointer<char>(), message.index()) + 1;
    }
    if (message.number == WM_DRAWITEM && message.pointer<DRAWITEMSTRUCT>()->hwndItem == list_)
      drawEntry(*message.pointer<DRAWITEMSTRUCT>());
    if (message.number == WM_COMMAND) obey(reinterpret_cast<HWND>(message.lParam), message.wParam);
    return ModalWindow::answer(message);
  }

  void drawEntry(DRAWITEMSTRUCT row) const {
    const Entry& entry = entries_[row.itemID];
    drawSymbol(row.hDC, {row.rcItem.left + 3, row.rcItem.top + 1}, entry.isFolder);
    row.rcItem.left += 20;
    drawTextRow(row, textOfHostName(entry.name), look::plainFont());
  }

  void obey(HWND control, WPARAM idAndCode) {
    const std::uint16_t code = HIWORD(idAndCode);
    if (control == list_ && code == LBN_SELCHANGE) {
      if (const Entry* const entry = selectedEntry(); entry && !entry->isFolder)
        offerName(entry->name);
      // Sent after offerName, so that a hook which asks with CDM_GETFILEPATH gets the new name.
      tellHook(CDN_SELCHANGE);
    } else if (control == list_ && code == LBN_DBLCLK) {
      press(IDOK);
    } else if (control == name_ && code == EN_CHANGE) {
      followTyping();
    } else if (control == types_ && code == CBN_SELCHANGE) {
      listEntries();
    } else if (control == folders_ && code == CBN_SELCHANGE) {
      enter(wayDown_[chosenIn(folders_)]);
    } else if (idAndCode == fileDialogUp && wayDown_.size() > 1) {
      // The last way is the folder itself and the one before it its parent; a drive has none and
      // stays.
      enter(wayDown_[wayDown_.size() - 2]);
    }
  }

  void press(int id) override {
    if (id == IDOK && !accept(chosenPath())) return;
    ModalWindow::press(id);
  }

  /// Goes into a folder, or fills the buffer with a file that will do.
  bool accept(std::string path) {
    if (path.empty()) return false;
    if (isFolder(path)) {
      // Saving keeps the name when a folder is opened from the list; a folder typed in the field
      // is cleared from it.
      if (!saves_ || GetFocus() != list_) offerName("");
      enter(asFolder(GetLongPathNameA(path)));
      return false;
    }
    if (request_.lpstrDefExt && nameOf(path).find('.') == path.npos) {
      // At most three letters, up to a space: "jpeg" adds ".jpe". This comes before willDo, which
      // must judge the final path.
      const std::string_view given = std::string_view(request_.lpstrDefExt).substr(0, 3);
      if (const auto extension = given.substr(0, given.find(' ')); !extension.empty())
        (path += '.') += extension;
    }
    if (!willDo(path)) return false;
    copyText(path, request_.lpstrFile, request_.nMaxFile);
    lastFolder = {folderOf(path), currentFolder()};
    // The buffer is filled by now, so the hook can read the path there.
    tellHook(CDN_FILEOK);
    return true;
  }

  bool willDo(const std::string& path) const {
    const auto say = [&](const char* what, bool isQuestion) {
      const std::string text = textOfHostName(nameOf(path)) + what;
      // True only for a question that was agreed to; a plain statement gives false, and the dialog
      // stays open.
      return askUser(window(), titleOf(request_, saves_), text, isQuestion) && isQuestion;
    };
    const bool exists = GetFileAttributesExA(path).has_value();
    if (path.size() >= request_.nMaxFile) return say("\nThis path is too long.", false);
    // Saving needs only the folder to exist, opening the file itself.
    if (saves_ ? !isFolder(folderOf(path)) : !exists) return say(" could not be found.", false);
    if (saves_ && exists && (request_.Flags & OFN_OVERWRITEPROMPT))
      return say(" already exists.\nDo you want to replace it?", true);
    return true;
  }

  OPENFILENAMEA& request_;
  const bool saves_;
  HWND folders_ = nullptr, list_ = nullptr, name_ = nullptr, types_ = nullptr,
       hookWindow_ = nullptr;
  std::vector<std::string> patterns_;  // of each type
  std::string chosenName_;             // what the field means
  std::string folder_;
  std::vector<std::string> wayDown_;  // from the drive to the folder
  std::vector<Entry> entries_;
};

bool askForFile(OPENFILENAMEA* request, bool saves) {
  return request && request->lpstrFile && request->nMaxFile > 0 &&
         FileDialog(*request, saves).ask();
}

}  // namespace

bool GetOpenFileNameA(OPENFILENAMEA* request) { return askForFile(request, false); }
bool GetSaveFileNameA(OPENFILENAMEA* request) { return askForFile(request, true); }

}  // namespace lumenfold::platform
