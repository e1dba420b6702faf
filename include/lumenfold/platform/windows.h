// Windows: their classes, places and frames, activation and painting. The desktop is the root of
// the tree; each window lists its children from the top one down. A handle of a window that is gone
// is refused everywhere.
#pragma once

#include <lumenfold/platform/input.h>
#include <lumenfold/platform/messages.h>

namespace lumenfold::platform {

using HMENU = struct NativeMenu*;
using HICON = struct NativeIcon*;

// ---- Classes: one list for the process, whose names are compared without regard to case

/// The first two: a change of height or width leaves all of the window to be painted.
inline constexpr std::uint32_t CS_VREDRAW = 1, CS_HREDRAW = 2, CS_DBLCLKS = 8, CS_OWNDC = 0x20;
inline constexpr std::uint32_t CS_SAVEBITS = 0x800;  // what the window covers comes back at once

struct WNDCLASSA {
  std::uint32_t style = 0;
  WNDPROC lpfnWndProc = nullptr;
  std::int32_t cbClsExtra = 0, cbWndExtra = 0;
  HINSTANCE hInstance = nullptr;
  HICON hIcon = nullptr;
  HCURSOR hCursor = nullptr;
  HBRUSH hbrBackground = nullptr;
  const char* lpszMenuName = nullptr;
  const char* lpszClassName = nullptr;
};

/// A system colour as the background of a class.
inline HBRUSH systemColorBrush(std::int32_t color) {
  return reinterpret_cast<HBRUSH>(std::intptr_t{color} + 1);
}

/// Null names the application; there is no other answer.
HINSTANCE GetModuleHandleA(const char* name);

/// False when the name is taken.
bool RegisterClassA(const WNDCLASSA* windowClass);
/// False while the class has a window.
bool UnregisterClassA(const char* name, HINSTANCE);
bool GetClassInfoA(HINSTANCE, const char* name, WNDCLASSA* out);

/// As it was registered, cut to the buffer; answers the length.
std::int32_t GetClassNameA(HWND window, char* out, std::int32_t size);
inline constexpr std::int32_t GCL_HBRBACKGROUND = -10;
std::intptr_t GetClassLongA(HWND window, std::int32_t index);

// ---- Making and ending

inline constexpr std::uint32_t WS_OVERLAPPED = 0;  // neither popup nor child: always has a caption
inline constexpr std::uint32_t WS_POPUP = 0x80000000;
inline constexpr std::uint32_t WS_CHILD = 0x40000000;
inline constexpr std::uint32_t WS_MINIMIZE = 0x20000000;  // rolled up to its caption
inline constexpr std::uint32_t WS_VISIBLE = 0x10000000;
inline constexpr std::uint32_t WS_DISABLED = 0x08000000;
inline constexpr std::uint32_t WS_CLIPSIBLINGS = 0x04000000;  // top-level windows always do
inline constexpr std::uint32_t WS_CLIPCHILDREN = 0x02000000;
inline constexpr std::uint32_t WS_MAXIMIZE = 0x01000000;
inline constexpr std::uint32_t WS_BORDER = 0x00800000;
inline constexpr std::uint32_t WS_DLGFRAME = 0x00400000;
inline constexpr std::uint32_t WS_CAPTION = WS_BORDER | WS_DLGFRAME;
inline constexpr std::uint32_t WS_VSCROLL = 0x00200000;  // room for a bar that the window draws
inline constexpr std::uint32_t WS_HSCROLL = 0x00100000;
inline constexpr std::uint32_t WS_SYSMENU = 0x00080000;  // the close box, and the two below
inline constexpr std::uint32_t WS_THICKFRAME = 0x00040000;
inline constexpr std::uint32_t WS_MINIMIZEBOX = 0x00020000;
inline constexpr std::uint32_t WS_MAXIMIZEBOX = 0x00010000;
inline constexpr std::uint32_t WS_TABSTOP = 0x00010000;  // of children
inline constexpr std::uint32_t WS_OVERLAPPEDWINDOW =
    WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX;

inline constexpr std::uint32_t WS_EX_NOPARENTNOTIFY = 4;
inline constexpr std::uint32_t WS_EX_TOPMOST = 8;
inline constexpr std::uint32_t WS_EX_ACCEPTFILES = 0x10;
inline constexpr std::uint32_t WS_EX_TRANSPARENT = 0x20;  // painted after its siblings
inline constexpr std::uint32_t WS_EX_TOOLWINDOW = 0x80;   // a plainer title; the same measures
inline constexpr std::uint32_t WS_EX_WINDOWEDGE = 0x100;
inline constexpr std::uint32_t WS_EX_CLIENTEDGE = 0x200;

/// As x: the system places the window; as the width: it chooses the size.
inline constexpr std::int32_t CW_USEDEFAULT = INT32_MIN;

struct CREATESTRUCTA {
  void* lpCreateParams;
  HINSTANCE hInstance;
  HMENU hMenu;
  HWND hwndParent;
  std::int32_t cy, cx, y, x;
  std::uint32_t style;
  const char* lpszName;
  const char* lpszClass;
  std::uint32_t dwExStyle;
};

HWND GetDesktopWindow();

/// Place and size are the frame's, in the parent's client area or on the screen. A top-level window
/// goes on top; `parent` owns it, and it stays above its owner. A child goes beneath its siblings,
/// and `menu` is its id. Null for an unknown class, or when the procedure refuses.
HWND CreateWindowExA(std::uint32_t extendedStyle, const char* className, const char* title,
                     std::uint32_t style, std::int32_t x, std::int32_t y, std::int32_t width,
                     std::int32_t height, HWND parent, HMENU menu, HINSTANCE, void* parameter);

/// Its children, the windows that it owns, its menu, timers and waiting messages go with it.
bool DestroyWindow(HWND window);
bool IsWindow(HWND window);

/// What a window does with the messages that its procedure has no use for.
LRESULT DefWindowProcA(HWND window, std::uint32_t message, WPARAM, LPARAM);
LRESULT CallWindowProcA(WNDPROC procedure, HWND window, std::uint32_t message, WPARAM, LPARAM);

// ---- What a window holds

/// Indices from 0 on are the window's own words. All are pointer-wide.
inline constexpr std::int32_t GWL_WNDPROC = -4, GWL_ID = -12, GWL_STYLE = -16, GWL_EXSTYLE = -20,
                              GWL_USERDATA = -21, DWL_USER = 8;
std::intptr_t GetWindowLongA(HWND window, std::int32_t index);
/// Answers the value before.
std::intptr_t SetWindowLongA(HWND window, std::int32_t index, std::intptr_t value);

bool SetPropA(HWND window, const char* name, void* value);
void* GetPropA(HWND window, const char* name);
void* RemovePropA(HWND window, const char* name);

/// Through WM_SETTEXT, WM_GETTEXT and WM_GETTEXTLENGTH.
bool SetWindowTextA(HWND window, const char* text);
std::int32_t GetWindowTextA(HWND window, char* out, std::int32_t size);
std::int32_t GetWindowTextLengthA(HWND window);

// ---- The tree

/// The parent of a child, the owner of a popup, else null.
HWND GetParent(HWND window);
bool IsChild(HWND parent, HWND window);

inline constexpr std::uint32_t GW_HWNDFIRST = 0, GW_HWNDNEXT = 2, GW_OWNER = 4, GW_CHILD = 5;
HWND GetWindow(HWND window, std::uint32_t relation);

/// From the top down, until the procedure answers false; children's children too.
using WNDENUMPROC = bool (*)(HWND window, LPARAM parameter);
bool EnumWindows(WNDENUMPROC procedure, LPARAM parameter);
bool EnumChildWindows(HWND parent, WNDENUMPROC procedure, LPARAM parameter);

/// The window that a click at a point of the screen would go to, or the desktop.
HWND WindowFromPoint(POINT point);

// ---- Place, order and visibility

inline constexpr std::int32_t SW_HIDE = 0, SW_SHOWNORMAL = 1, SW_SHOWMINIMIZED = 2,
                              SW_SHOWMAXIMIZED = 3, SW_SHOWNOACTIVATE = 4, SW_SHOW = 5,
                              SW_MINIMIZE = 6, SW_SHOWNA = 8, SW_RESTORE = 9;
/// Answers whether it was visible before.
bool ShowWindow(HWND window, std::int32_t how);

/// Visible itself, and all its parents.
bool IsWindowVisible(HWND window);

inline constexpr std::uint32_t SWP_NOSIZE = 1;
inline constexpr std::uint32_t SWP_NOMOVE = 2;
inline constexpr std::uint32_t SWP_NOZORDER = 4;
inline constexpr std::uint32_t SWP_NOACTIVATE = 0x10;
inline constexpr std::uint32_t SWP_FRAMECHANGED = 0x20;
inline constexpr std::uint32_t SWP_SHOWWINDOW = 0x40;
inline constexpr std::uint32_t SWP_HIDEWINDOW = 0x80;
inline constexpr HWND HWND_TOP = nullptr;
inline const HWND HWND_BOTTOM = reinterpret_cast<HWND>(std::uintptr_t{1});

struct WINDOWPOS {
  HWND hwnd, hwndInsertAfter;
  std::int32_t x, y, cx, cy;
  std::uint32_t flags;
};
bool SetWindowPos(HWND window, HWND after, std::int32_t x, std::int32_t y, std::int32_t width,
                  std::int32_t height, std::uint32_t flags);

struct WINDOWPLACEMENT {
  std::int32_t showCmd;
  RECT rcNormalPosition;  // neither minimised nor maximised
};
bool GetWindowPlacement(HWND window, WINDOWPLACEMENT* out);

bool GetWindowRect(HWND window, RECT* rectangle);
bool GetClientRect(HWND window, RECT* rectangle);
bool ClientToScreen(HWND window, POINT* point);
bool ScreenToClient(HWND window, POINT* point);

/// Widens a client area by the frame of these styles: with one row of menus, without scroll bars.
bool AdjustWindowRectEx(RECT* rectangle, std::uint32_t style, bool menu,
                        std::uint32_t extendedStyle);

/// False, and all zeros, when they have nothing in common.
bool IntersectRect(RECT* out, const RECT* one, const RECT* other);
bool PtInRect(const RECT* rectangle, POINT point);

// ---- Who gets the input; the setting ones answer the window before

HWND GetActiveWindow();
/// Brings a top-level window to the top; the focus follows.
HWND SetActiveWindow(HWND window);
bool SetForegroundWindow(HWND window);

HWND GetFocus();
HWND SetFocus(HWND window);

/// All mouse messages go to this window, wherever the mouse is.
HWND GetCapture();
HWND SetCapture(HWND window);
bool ReleaseCapture();

/// A disabled window and its children get no input. Answers whether it was disabled before.
bool EnableWindow(HWND window, bool enable);
bool IsWindowEnabled(HWND window);

// ---- Painting

/// The context's origin is the client area's top left; it draws only where the window shows, also
/// after windows have moved. Null: the desktop, and all that is on it.
HDC GetDC(HWND window);
/// The same for the window with its frame.
HDC GetWindowDC(HWND window);
bool ReleaseDC(HWND window, HDC context);

/// Of a visible window, and of the children in that area. Null: all of the client area. BeginPaint
/// erases, also the one in DefWindowProcA: who paints on WM_PAINT and then passes that on gives
/// false here, and erases the ground with the painting.
bool InvalidateRect(HWND window, const RECT* area, bool erase);
bool ValidateRect(HWND window, const RECT* area);

/// What is still to be painted. The rectangle may be null.
bool GetUpdateRect(HWND window, RECT* out, bool erase);
std::int32_t GetUpdateRgn(HWND window, HRGN out, bool erase);

/// Sends the window and its children the WM_PAINT that they wait for.
bool UpdateWindow(HWND window);

struct PAINTSTRUCT {
  HDC hdc;
  bool fErase;  // the background is still to be erased
  RECT rcPaint;
};
/// The context draws only what was to be painted, which is valid from now on.
HDC BeginPaint(HWND window, PAINTSTRUCT* out);
bool EndPaint(HWND window, const PAINTSTRUCT* paint);

inline constexpr std::uint32_t MB_ICONHAND = 0x10;
inline constexpr std::int32_t IDOK = 1;
/// Noted by the desktop (desktop.h), which also holds the answer.
std::int32_t MessageBoxA(HWND owner, const char* text, const char* caption, std::uint32_t type);

}  // namespace lumenfold::platform
