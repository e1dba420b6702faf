// The dialogs that ask for a file. Each runs a loop of its own, which dispatches all of the
// thread's messages, and begins in the buffer's folder, else where the last one ended, else in the
// current one.
#pragma once

#include <lumenfold/platform/controls.h>

namespace lumenfold::platform {

inline constexpr std::uint32_t OFN_OVERWRITEPROMPT = 2, OFN_HIDEREADONLY = 4, OFN_ENABLEHOOK = 0x20,
                               OFN_EXPLORER = 0x80000;

struct OPENFILENAMEA {
  HWND hwndOwner = nullptr;  // disabled meanwhile
  /// Pairs of texts, a name and patterns such as "*.a;*.b", and an empty one behind them.
  const char* lpstrFilter = nullptr;
  char* lpstrFile = nullptr;  // the name that is offered, then the whole path
  std::uint32_t nMaxFile = 0;
  const char* lpstrTitle = nullptr;
  std::uint32_t Flags = 0;
  const char* lpstrDefExt = nullptr;  // up to three characters, for a name that has no extension
  LPARAM lCustData = 0;
  /// Gets the messages of a hidden child of the dialog: WM_INITDIALOG with this record, WM_NOTIFY
  /// with an OFNOTIFYA, WM_DESTROY.
  WNDPROC lpfnHook = nullptr;
};

inline constexpr std::int32_t CDN_INITDONE = -601, CDN_SELCHANGE = -602, CDN_FILEOK = -606;
struct OFNOTIFYA {
  NMHDR hdr;
  OPENFILENAMEA* lpOFN;
};

/// To the dialog's window, with a size and a buffer: the path that is selected or typed. Answers
/// its length with the zero, or 0 when there is none or it doesn't fit.
inline constexpr std::uint32_t CDM_GETFILEPATH = 1125;

/// The ids of the dialog's children.
enum FileDialogControl : std::int32_t {
  fileDialogOk = 1,
  fileDialogCancel = 2,
  fileDialogList = 0x460,
  fileDialogTypes = 0x470,
  fileDialogFolder = 0x471,
  fileDialogName = 0x480,
  fileDialogUp = 0x481,
};

/// False when the user cancels.
bool GetOpenFileNameA(OPENFILENAMEA* request);
bool GetSaveFileNameA(OPENFILENAMEA* request);

}  // namespace lumenfold::platform
