// The application frame: a small window with the menu bar, which stands for a client without a
// native main window until its first window shows. Documents to open come through it.
#pragma once

#include <lumenfold/files.h>
#include <lumenfold/platform/windows.h>

namespace lumenfold {

/// Gets each document of the command line, of a drop on a caption or menu bar, and of
/// SendDocumentsToWindow. What is dropped on a window's contents comes to its procedure, as
/// WM_DROPFILES (`platform/clipboard.h`).
using OpenDocumentCallback = void (*)(const FileSpec*);

struct ApplicationFrameRecord {
  std::uint32_t size =
      sizeof(ApplicationFrameRecord);  // one that ends before the callback has none
  platform::HINSTANCE module = nullptr;
  Word unused[2] = {};
  std::int32_t showCommand = platform::SW_SHOW;
  /// When it is not empty, the process's command line is opened as soon as a window is painted.
  const char* commandLine = nullptr;
  OpenDocumentCallback openDocument = nullptr;
};

/// Opens the program's own file as a resource file too. 1, or 0 when there is no frame: a process
/// makes only one, also when the library is started anew.
inline constexpr Operation<0x1d, 12, std::int32_t(const ApplicationFrameRecord*)>
    CreateApplicationFrame;
/// Gives back its resource file, record and menu; the native window is left to the client. 1.
inline constexpr Operation<0x1d, 13, std::int32_t()> DestroyApplicationFrame;

/// The item that is chosen when the last window closes. parameterError when either is 0.
inline constexpr Operation<0x1d, 24, ErrorCode(std::uint16_t menuId, std::uint16_t item)>
    SetQuitMenuItem;

/// Hands each path behind the program's name to a window of the library. Null: the process's
/// command line.
inline constexpr Operation<0x1d, 37, void(platform::HWND, const char* commandLine)>
    SendDocumentsToWindow;

}  // namespace lumenfold
