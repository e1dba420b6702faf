// What the window procedure and the translation of messages need of the application frame.
#pragma once

#include <lumenfold/application_frame.h>
#include <lumenfold/platform/clipboard.h>

#include <string>

namespace lumenfold {

/// Null when there is none.
platform::HWND applicationFrame();
/// The class of the frame and of the windows with its menu bar: the program's path.
const std::string& frameClassName();

// ---- While there is a frame, windows that are no dialogs are counted

void countNewWindow(platform::HWND window);
/// True when it was the last one.
bool uncountWindow();
/// Whether it is the frame, and no other window exists.
bool isLoneFrame(platform::HWND window);
/// The first window that is shown takes the frame's place.
void replaceFrameBy(platform::HWND window);

/// Posts the command of the client's quit item, if it has named one, to the frame.
void chooseQuitItem();

// ---- Documents

void setOpenDocumentCallback(OpenDocumentCallback callback);

/// The command line's documents are opened once, when a window is first painted.
void deferCommandLine();
void openDeferredCommandLine();

/// Those that were dropped above the client area, and ends the drop. One in that area is left to
/// the window's own procedure.
void acceptDroppedFiles(platform::HDROP drop);

/// The wParam of a WM_COPYDATA that carries a path.
inline constexpr platform::WPARAM openDocumentMessage = 666;
void openDocumentFromMessage(const platform::COPYDATASTRUCT* data);

}  // namespace lumenfold
