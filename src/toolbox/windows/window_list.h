// The list of window records, and what binds each to its native window. Under the library lock;
// only listedWindow and nativeWindowOf may be asked without it, for drawing at interrupt level.
#pragma once

#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include <string>
#include <vector>

namespace lumenfold {

/// Lies in a locked handle: it stays where it is until its window is detached.
struct WindowInfo {
  platform::HWND native;
  platform::WNDPROC clientProcedure;    // gets what the library passes on
  platform::WNDPROC replacedProcedure;  // the window's own, before it was attached
  std::int32_t useCount;
  bool ownsRecord;
  bool isLibraryWindow;  // made by the library: its messages become events

  // As the visible region last saw them
  Rectangle content, frame;      // global
  platform::HRGN visibleRegion;  // in the client area
  std::uint32_t arrangement;     // of the platform's windows
  platform::HWND drawingChild;   // shows itself through the port just now
};

/// The record must be in the list.
inline WindowInfo& infoOf(const ToolboxWindow* window) {
  return *static_cast<WindowInfo*>(*window->info);
}

/// The port as a window; null when it is none, or none any more.
ToolboxWindow* listedWindow(const DrawingPort* port);

platform::HWND nativeWindowOf(const DrawingPort* port);
ToolboxWindow* windowOf(platform::HWND native);

/// The front one first. Any message that is sent may end some: ask listedWindow before each use.
std::vector<ToolboxWindow*> allWindows();

void moveToFrontOfList(ToolboxWindow* window);
/// Null: to the end.
void moveBehindInList(ToolboxWindow* window, ToolboxWindow* behind);

inline constexpr const char *plainWindowClass = "TesWindow", *dialogWindowClass = "TesDialog";
/// Makes a window of another class count as a dialog.
inline constexpr const char* dialogProperty = "IsDialog";

std::string classNameOf(platform::HWND window);
/// As much as a counted text holds.
std::string textOfWindow(platform::HWND window);
bool isDialogWindow(platform::HWND window);
/// The application frame, or a window that the library has made.
bool isLibraryWindow(platform::HWND window);

/// What a window of this one's class is erased with.
platform::COLORREF classBackground(platform::HWND window);
/// Gives the port the background colour of its window's class.
void takeClassBackground(ToolboxWindow* window);

/// An empty title leaves the window without a handle for it.
void keepTitle(ToolboxWindow* window, std::string_view title);

/// The front window, else the application frame, else null.
platform::HWND dialogOwnerWindow();

std::int32_t windowBorderWidth();

void startWindowManager();
void stopWindowManager();

}  // namespace lumenfold
