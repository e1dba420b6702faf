// Mouse, keys and the mouse cursor.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

using HCURSOR = struct NativeCursor*;

/// One bit a pixel, leftmost pixel in the top bit, rows of a multiple of 2 bytes. A pixel is
/// (screen AND first plane) XOR second plane. The module is not looked at.
HCURSOR CreateCursor(void* module, std::int32_t hotX, std::int32_t hotY, std::int32_t width,
                     std::int32_t height, const void* andPlane, const void* xorPlane);
bool DestroyCursor(HCURSOR cursor);

/// Answers the cursor before; null shows none.
HCURSOR SetCursor(HCURSOR cursor);
HCURSOR GetCursor();

/// Counts up or down, and answers the count: the cursor shows from 0 on.
std::int32_t ShowCursor(bool show);

/// In screen coordinates.
bool GetCursorPos(POINT* position);

inline constexpr std::int32_t VK_LBUTTON = 1;
inline constexpr std::int32_t VK_SHIFT = 16;
inline constexpr std::int32_t VK_CONTROL = 17;
inline constexpr std::int32_t VK_MENU = 18;
inline constexpr std::int32_t VK_CAPITAL = 20;

/// Negative while the key or button is down.
std::int16_t GetAsyncKeyState(std::int32_t key);

inline constexpr std::int32_t SM_CXSCREEN = 0;
inline constexpr std::int32_t SM_CYSCREEN = 1;
inline constexpr std::int32_t SM_CXCURSOR = 13;
inline constexpr std::int32_t SM_CYCURSOR = 14;
std::int32_t GetSystemMetrics(std::int32_t which);

// ---- Named desktops: a screen saver runs in one of its own

using HDESK = struct NativeDesktop*;

/// Only "screen-saver" can be opened, while it runs (desktop.h). Access is never denied: null means
/// that there is none.
HDESK OpenDesktopA(const char* name, std::uint32_t flags, bool inherit, std::uint32_t access);
bool CloseDesktop(HDESK desktop);

}  // namespace lumenfold::platform
