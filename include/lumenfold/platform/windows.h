// Windows: places on the desktop that cover each other, and their device contexts. The desktop is
// the root of the tree; each window lists its children from the top one down.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

inline constexpr std::uint32_t WS_POPUP = 0x80000000;
inline constexpr std::uint32_t WS_CHILD = 0x40000000;
inline constexpr std::uint32_t WS_VISIBLE = 0x10000000;
inline constexpr std::uint32_t WS_CLIPCHILDREN = 0x02000000;

HWND GetDesktopWindow();

/// Place and size count from the parent's client area, or from the screen. The client area is the
/// whole window.
HWND CreateWindowExA(std::uint32_t extendedStyle, const char* className, const char* title,
                     std::uint32_t style, std::int32_t x, std::int32_t y, std::int32_t width,
                     std::int32_t height, HWND parent, void* menu, void* module, void* parameter);

/// Its children go with it. False for a window that is gone.
bool DestroyWindow(HWND window);
bool IsWindow(HWND window);

inline constexpr std::int32_t SW_HIDE = 0;
inline constexpr std::int32_t SW_SHOWNOACTIVATE = 4;
inline constexpr std::int32_t SW_SHOW = 5;
/// Answers whether it was visible before.
bool ShowWindow(HWND window, std::int32_t how);

/// Visible itself, and all its parents.
bool IsWindowVisible(HWND window);

inline constexpr std::uint32_t SWP_NOSIZE = 1;
inline constexpr std::uint32_t SWP_NOMOVE = 2;
inline constexpr std::uint32_t SWP_NOZORDER = 4;
inline constexpr std::uint32_t SWP_NOACTIVATE = 0x10;
inline constexpr std::uint32_t SWP_SHOWWINDOW = 0x40;
inline constexpr std::uint32_t SWP_HIDEWINDOW = 0x80;
inline constexpr HWND HWND_TOP = nullptr;
inline const HWND HWND_BOTTOM = reinterpret_cast<HWND>(std::uintptr_t{1});
bool SetWindowPos(HWND window, HWND after, std::int32_t x, std::int32_t y, std::int32_t width,
                  std::int32_t height, std::uint32_t flags);

bool GetWindowRect(HWND window, RECT* rectangle);
bool GetClientRect(HWND window, RECT* rectangle);
bool ClientToScreen(HWND window, POINT* point);
bool ScreenToClient(HWND window, POINT* point);
HWND GetParent(HWND window);

/// The context's origin is the client area's top left; it draws only where the window shows, also
/// after windows have moved. Null: the desktop.
HDC GetDC(HWND window);
bool ReleaseDC(HWND window, HDC context);

inline constexpr std::uint32_t MB_ICONHAND = 0x10;
inline constexpr std::int32_t IDOK = 1;
/// Noted by the desktop (desktop.h), which also holds the answer.
std::int32_t MessageBoxA(HWND owner, const char* text, const char* caption, std::uint32_t type);

}  // namespace lumenfold::platform
