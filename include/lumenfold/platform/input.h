// Mouse, keys and the mouse cursor.
#pragma once

#include <lumenfold/platform/gdi_types.h>

#include <optional>

namespace lumenfold::platform {

using HCURSOR = struct NativeCursor*;

/// The planes are one-bit images whose rows fill whole 16-bit words, from the highest bit on. What
/// shows is (screen AND first plane) XOR second plane. The module is not looked at.
HCURSOR CreateCursor(void* module, std::int32_t hotX, std::int32_t hotY, std::int32_t width,
                     std::int32_t height, const void* andPlane, const void* xorPlane);
bool DestroyCursor(HCURSOR cursor);

/// The system's own cursors, which are never destroyed.
enum SystemCursor : std::int32_t { IDC_ARROW = 32512, IDC_IBEAM = 32513 };
HCURSOR LoadCursorA(const void* module, SystemCursor which);

/// Answers the cursor before; null shows none.
HCURSOR SetCursor(HCURSOR cursor);
HCURSOR GetCursor();

/// Counts up or down, and answers the count: the cursor shows from 0 on.
std::int32_t ShowCursor(bool show);

/// In screen coordinates.
bool GetCursorPos(POINT* position);

/// Another one each time that the button goes down.
std::uint64_t numberOfLastPress();
/// Where the button was let go, while no thread has taken that message: the mouse may have gone on.
std::optional<POINT> pointOfWaitingRelease();

/// Letters and digits are their own capitals.
inline constexpr std::int32_t VK_LBUTTON = 1, VK_BACK = 8, VK_TAB = 9, VK_RETURN = 13,
                              VK_SHIFT = 16, VK_CONTROL = 17, VK_MENU = 18, VK_CAPITAL = 20,
                              VK_ESCAPE = 27, VK_SPACE = 32, VK_PRIOR = 33, VK_NEXT = 34,
                              VK_END = 35, VK_HOME = 36, VK_LEFT = 37, VK_UP = 38, VK_RIGHT = 39,
                              VK_DOWN = 40, VK_DELETE = 46;

/// Negative while the key or button is down.
std::int16_t GetAsyncKeyState(std::int32_t key);

/// The same as of the input that the thread took from its queue last.
std::int16_t GetKeyState(std::int32_t key);
/// 256 bytes; keyIsDown is set in those of the keys that are down.
bool GetKeyboardState(std::uint8_t* keys);
bool SetKeyboardState(const std::uint8_t* keys);
inline constexpr std::uint8_t keyIsDown = 0x80;

/// Stores the character that a key makes while the keys of the 256 bytes are down. Answers how many
/// there are, 0 or 1. Scan code and flags don't matter.
std::int32_t ToAscii(std::uint32_t key, std::uint32_t scanCode, const std::uint8_t* keys,
                     std::uint16_t* out, std::uint32_t flags);

/// Apart from the screen's, the measures are fixed, and equal on both axes.
enum SystemMetric : std::int32_t {
  SM_CXSCREEN = 0,
  SM_CYSCREEN = 1,
  SM_CXVSCROLL = 2,  // scroll bars: 16
  SM_CYHSCROLL = 3,
  SM_CYCAPTION = 4,  // 19
  SM_CXBORDER = 5,   // 1
  SM_CYBORDER = 6,
  SM_CXDLGFRAME = 7,  // 3, also around a caption
  SM_CYDLGFRAME = 8,
  SM_CXCURSOR = 13,  // 32
  SM_CYCURSOR = 14,
  SM_CYMENU = 15,  // 19 for each row of the bar
  SM_CYVSCROLL = 20,
  SM_CXHSCROLL = 21,
  SM_CXFRAME = 32,  // the sizing frame: 4
  SM_CYFRAME = 33,
  SM_CXEDGE = 45,  // 2
  SM_CYEDGE = 46,
};
std::int32_t GetSystemMetrics(std::int32_t which);

// ---- Named desktops: a screen saver runs in one of its own

using HDESK = struct NativeDesktop*;

/// Only "screen-saver" can be opened, while it runs (desktop.h). Access is never denied: null means
/// that there is none.
HDESK OpenDesktopA(const char* name, std::uint32_t flags, bool inherit, std::uint32_t access);
bool CloseDesktop(HDESK desktop);

}  // namespace lumenfold::platform
