// Messages: what a window's procedure is told, and the queue of each thread that has windows.
//
//   MSG message;
//   while (GetMessageA(&message, nullptr, 0, 0)) {
//     TranslateMessage(&message);
//     DispatchMessageA(&message);
//   }
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

using WPARAM = std::uintptr_t;
using LPARAM = std::intptr_t;
using LRESULT = std::intptr_t;
using WNDPROC = LRESULT (*)(HWND window, std::uint32_t message, WPARAM, LPARAM);
using HINSTANCE = const void*;  // carried along, never looked at: there is one program

constexpr std::uint16_t LOWORD(std::uintptr_t value) { return value & 0xFFFF; }
constexpr std::uint16_t HIWORD(std::uintptr_t value) { return value >> 16 & 0xFFFF; }
constexpr std::uint32_t MAKELONG(std::int32_t low, std::int32_t high) {
  return static_cast<std::uint32_t>(high) << 16 | (static_cast<std::uint32_t>(low) & 0xFFFF);
}
/// The point that MAKELONG(x, y) has packed.
constexpr POINT unpackPoint(LPARAM packed) {
  return {static_cast<std::int16_t>(packed), static_cast<std::int16_t>(packed >> 16)};
}

enum : std::uint32_t {
  WM_NULL = 0,
  WM_CREATE = 1,  // lParam: CREATESTRUCTA; -1 refuses the window
  WM_DESTROY = 2,
  WM_MOVE = 3,
  WM_SIZE = 5,
  WM_ACTIVATE = 6,  // wParam: WA_...
  WM_SETFOCUS = 7,
  WM_KILLFOCUS = 8,
  WM_ENABLE = 0x0A,
  WM_SETREDRAW = 0x0B,
  WM_SETTEXT = 0x0C,
  WM_GETTEXT = 0x0D,
  WM_GETTEXTLENGTH = 0x0E,
  WM_PAINT = 0x0F,
  WM_CLOSE = 0x10,
  WM_QUIT = 0x12,
  WM_ERASEBKGND = 0x14,  // wParam: the context; not 0: erased
  WM_SHOWWINDOW = 0x18,
  WM_ACTIVATEAPP = 0x1C,  // ends with a click on the bare desktop
  WM_SETCURSOR = 0x20,
  WM_MOUSEACTIVATE = 0x21,  // answer: MA_...
  WM_DRAWITEM = 0x2B,
  WM_MEASUREITEM = 0x2C,
  WM_SETFONT = 0x30,
  WM_GETFONT = 0x31,
  WM_WINDOWPOSCHANGING = 0x46,  // lParam: WINDOWPOS, which may be changed
  WM_WINDOWPOSCHANGED = 0x47,
  WM_COPYDATA = 0x4A,
  WM_NOTIFY = 0x4E,
  WM_NCCREATE = 0x81,   // the first message
  WM_NCDESTROY = 0x82,  // the last one
  WM_NCCALCSIZE = 0x83,
  WM_NCHITTEST = 0x84,  // lParam: a point of the screen; answer: HT...
  WM_NCPAINT = 0x85,    // the frame is drawn: time for scroll bars and owner-drawn bar items
  WM_GETDLGCODE = 0x87,
  WM_NCMOUSEMOVE = 0xA0,  // these four: wParam HT..., lParam a point of the screen
  WM_NCLBUTTONDOWN = 0xA1,
  WM_NCLBUTTONUP = 0xA2,
  WM_NCLBUTTONDBLCLK = 0xA3,
  WM_KEYDOWN = 0x100,  // lParam: the repeat count and key... bits
  WM_KEYUP = 0x101,
  WM_CHAR = 0x102,
  WM_SYSKEYDOWN = 0x104,  // with alt
  WM_SYSKEYUP = 0x105,
  WM_SYSCHAR = 0x106,
  WM_KEYFIRST = 0x100,
  WM_KEYLAST = 0x108,
  WM_INITDIALOG = 0x110,
  WM_COMMAND = 0x111,
  WM_SYSCOMMAND = 0x112,  // wParam: SC_...
  WM_TIMER = 0x113,
  WM_HSCROLL = 0x114,
  WM_VSCROLL = 0x115,
  WM_INITMENU = 0x116,
  /// To the parent, with a control's context and window: the brush of what lies behind the control.
  WM_CTLCOLORSTATIC = 0x138,
  WM_MOUSEMOVE = 0x200,  // wParam MK_..., lParam a point of the client area
  WM_LBUTTONDOWN = 0x201,
  WM_LBUTTONUP = 0x202,
  WM_LBUTTONDBLCLK = 0x203,  // for classes with CS_DBLCLKS
  WM_RBUTTONDOWN = 0x204,    // the desktop's mouse has one button: these are only ever posted
  WM_RBUTTONUP = 0x205,
  WM_RBUTTONDBLCLK = 0x206,
  WM_MBUTTONDOWN = 0x207,
  WM_MBUTTONUP = 0x208,
  WM_MBUTTONDBLCLK = 0x209,
  WM_PARENTNOTIFY = 0x210,
  WM_ENTERMENULOOP = 0x211,
  WM_EXITMENULOOP = 0x212,
  WM_CAPTURECHANGED = 0x215,
  WM_DROPFILES = 0x233,  // wParam: HDROP
  WM_CUT = 0x300,        // to an edit text, as the next three
  WM_COPY = 0x301,
  WM_PASTE = 0x302,
  WM_CLEAR = 0x303,
  WM_QUERYNEWPALETTE = 0x30F,
  WM_PALETTECHANGED = 0x311,
  WM_USER = 0x400,
  /// The library's heartbeat to its windows. However often it is posted, one waits for a window.
  tickMessage = 0x7FFF,
};

inline constexpr std::uint16_t WA_INACTIVE = 0, WA_ACTIVE = 1, WA_CLICKACTIVE = 2;
inline constexpr LRESULT MA_ACTIVATE = 1, MA_NOACTIVATE = 3;
inline constexpr WPARAM MK_LBUTTON = 1, MK_SHIFT = 4, MK_CONTROL = 8;
inline constexpr std::uint32_t keyWithAlt = 1u << 29, keyWasDown = 1u << 30, keyGoesUp = 1u << 31;
inline constexpr WPARAM SC_MINIMIZE = 0xF020, SC_MAXIMIZE = 0xF030, SC_CLOSE = 0xF060,
                        SC_KEYMENU = 0xF100, SC_RESTORE = 0xF120;

/// The parts of a window.
enum : std::int32_t {
  HTTRANSPARENT = -1,  // of a child: the mouse goes to what lies beneath
  HTNOWHERE = 0,
  HTCLIENT = 1,
  HTCAPTION = 2,
  HTMENU = 5,
  HTHSCROLL = 6,
  HTVSCROLL = 7,
  HTMINBUTTON = 8,
  HTMAXBUTTON = 9,
  HTLEFT = 10,
  HTRIGHT = 11,
  HTTOP = 12,
  HTTOPLEFT = 13,
  HTTOPRIGHT = 14,
  HTBOTTOM = 15,
  HTBOTTOMLEFT = 16,
  HTBOTTOMRIGHT = 17,
  HTBORDER = 18,
  HTCLOSE = 20,
};

// ---- What messages point to

struct COPYDATASTRUCT {
  std::uintptr_t dwData;
  std::uint32_t cbData;
  const void* lpData;
};

struct NMHDR {
  HWND hwndFrom;
  std::uintptr_t idFrom;
  std::int32_t code;
};

inline constexpr std::uint32_t ODT_MENU = 1, ODT_LISTBOX = 2, ODT_COMBOBOX = 3;
inline constexpr std::uint32_t ODA_DRAWENTIRE = 1, ODA_SELECT = 2, ODA_FOCUS = 4;
inline constexpr std::uint32_t ODS_SELECTED = 1, ODS_DISABLED = 4, ODS_FOCUS = 0x10;

struct MEASUREITEMSTRUCT {
  std::uint32_t CtlType, CtlID;
  std::int32_t itemID, itemWidth, itemHeight;
  std::uintptr_t itemData;
};

struct DRAWITEMSTRUCT {
  std::uint32_t CtlType, CtlID;
  std::int32_t itemID;
  std::uint32_t itemAction, itemState;
  HWND hwndItem;
  HDC hDC;
  RECT rcItem;
  std::uintptr_t itemData;
};

// ---- The queue: posted messages, then input, WM_QUIT, WM_PAINT and WM_TIMER

struct MSG {
  HWND hwnd;
  std::uint32_t message;
  WPARAM wParam;
  LPARAM lParam;
  std::uint32_t time;  // of timeGetTime
  POINT pt;            // where the mouse was on the screen
};

/// Calls the window's procedure on the calling thread. 0 for a window that is gone.
LRESULT SendMessageA(HWND window, std::uint32_t message, WPARAM, LPARAM);
/// Into the queue of the thread that made the window; null: the calling thread's.
bool PostMessageA(HWND window, std::uint32_t message, WPARAM, LPARAM);
void PostQuitMessage(std::int32_t exitCode);

inline constexpr std::uint32_t PM_NOREMOVE = 0, PM_REMOVE = 1;
/// For loops inside other loops: WM_QUIT stays where it is, for the outermost one.
inline constexpr std::uint32_t peekPastQuit = 0x100;

/// For a window and its children, or with null for all; numbers 0 and 0 take every message.
bool PeekMessageA(MSG* out, HWND window, std::uint32_t first, std::uint32_t last,
                  std::uint32_t flags);
/// Waits for a message. False for WM_QUIT.
bool GetMessageA(MSG* out, HWND window, std::uint32_t first, std::uint32_t last);

/// Posts the character of a key that goes down.
bool TranslateMessage(const MSG* message);
LRESULT DispatchMessageA(const MSG* message);

/// Of the message that the thread took last; the point is packed.
std::uint32_t GetMessageTime();
std::uint32_t GetMessagePos();

/// One number from 0xC000 on for each name, whatever its case.
std::uint32_t RegisterWindowMessageA(const char* name);

/// Timers follow clock.h. Setting one again starts it anew; 0 when there is no such window. They
/// run on while a slider, a text selection or a movie's bar is held: one that takes messages
/// itself, or shows an alert, may end the drag where the mouse was before.
using TIMERPROC = void (*)(HWND, std::uint32_t message, std::uintptr_t id, std::uint32_t time);
std::uintptr_t SetTimer(HWND window, std::uintptr_t id, std::uint32_t milliseconds, TIMERPROC);
bool KillTimer(HWND window, std::uintptr_t id);

// ---- Hooks

using HHOOK = struct NativeHook*;
using HOOKPROC = LRESULT (*)(std::int32_t code, WPARAM, LPARAM);

/// Gets code 0 and the parameters of each key message that is taken from a queue, except in menus;
/// an answer other than 0 discards the message. Hooks of the other types, 0 to 12, are never
/// called.
inline constexpr std::int32_t WH_KEYBOARD = 2;

/// The newest hook is called first. Thread 0: all of them.
HHOOK SetWindowsHookExA(std::int32_t type, HOOKPROC procedure, HINSTANCE, std::uint32_t threadId);
bool UnhookWindowsHookEx(HHOOK hook);
/// Calls the hook that was set before this one; 0 when there is none.
LRESULT CallNextHookEx(HHOOK hook, std::int32_t code, WPARAM, LPARAM);

}  // namespace lumenfold::platform
