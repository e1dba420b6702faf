// The predefined controls: child windows of the classes "Button", "Static", "Edit", "ScrollBar",
// "ListBox" and "ComboBox", and the up-down control. They tell their parent what the user does with
// WM_COMMAND (id and notification in wParam, the control in lParam), WM_HSCROLL and WM_VSCROLL.
#pragma once

#include <lumenfold/platform/windows.h>

namespace lumenfold::platform {

/// Answers to WM_GETDLGCODE: what a control is, and which keys it wants. DLGC_WANTMESSAGE is about
/// the one in wParam, if it is asked with a key, whose MSG is in lParam.
inline constexpr LRESULT DLGC_WANTARROWS = 1, DLGC_WANTMESSAGE = 4, DLGC_HASSETSEL = 8,
                         DLGC_DEFPUSHBUTTON = 0x10, DLGC_UNDEFPUSHBUTTON = 0x20,
                         DLGC_RADIOBUTTON = 0x40, DLGC_WANTCHARS = 0x80, DLGC_STATIC = 0x100,
                         DLGC_BUTTON = 0x2000;

/// For PeekMessageA: WM_CHAR stays where it is, for what was typed before isn't dealt with yet.
inline constexpr std::uint32_t peekPastCharacters = 0x200;
/// No further window is told to close with the desktop, for the last one may not know of it yet.
inline constexpr std::uint32_t peekPastClosing = 0x400;
/// No keyboard hook hears of the key that is taken.
inline constexpr std::uint32_t peekPastHooks = 0x800;
/// Puts a WM_KEYDOWN among the characters that wait, with its own. DispatchMessageA sends both,
/// with shift and control as they are now, to what has the focus by then in the same top-level
/// window; but to the key's own if the user has clicked since, or a click has overtaken characters
/// before it.
bool postLateKey(const MSG& message);
/// For a key that waits behind such a click.
void letLateKeysFollowFocus();
inline constexpr std::uint32_t lateKeyMessage = WM_CHAR + 1;

// ---- Buttons. A click checks nothing; a group box lets clicks through.

inline constexpr std::uint32_t BS_PUSHBUTTON = 0, BS_DEFPUSHBUTTON = 1, BS_CHECKBOX = 2,
                               BS_RADIOBUTTON = 4, BS_GROUPBOX = 7;
inline constexpr std::uint32_t BM_GETCHECK = 0xF0, BM_SETCHECK = 0xF1;
inline constexpr std::uint16_t BN_CLICKED = 0;

// ---- Static text

inline constexpr std::uint32_t SS_LEFT = 0, SS_RIGHT = 2;
inline constexpr std::uint32_t SS_SIMPLE = 0x0B;  // one line, no background

// ---- Edit text

inline constexpr std::uint32_t ES_MULTILINE = 4, ES_AUTOHSCROLL = 0x80;
inline constexpr std::uint32_t EM_GETSEL = 0xB0;  // answers start and end, packed
inline constexpr std::uint32_t EM_SETSEL = 0xB1;  // start -1: none; end -1: the text's end
inline constexpr std::uint16_t EN_SETFOCUS = 0x100, EN_KILLFOCUS = 0x200, EN_CHANGE = 0x300;

// ---- Scroll bars. The position changes only by SetScrollPos.

inline constexpr std::uint32_t SBS_HORZ = 0, SBS_VERT = 1;
inline constexpr std::uint32_t SBS_TOPALIGN = 2, SBS_LEFTALIGN = 2;  // as thick as the system's

/// The low word of a scroll message's wParam; for the thumb, the high word is its position.
enum : std::uint16_t {
  SB_LINEUP = 0,
  SB_LINEDOWN = 1,
  SB_PAGEUP = 2,
  SB_PAGEDOWN = 3,
  SB_THUMBPOSITION = 4,
  SB_THUMBTRACK = 5,
  SB_TOP = 6,
  SB_BOTTOM = 7,
  SB_ENDSCROLL = 8,
};

inline constexpr std::int32_t SB_CTL = 2;  // the only bar that these know
inline constexpr std::uint32_t ESB_ENABLE_BOTH = 0, ESB_DISABLE_BOTH = 3;
bool SetScrollRange(HWND control, std::int32_t bar, std::int32_t least, std::int32_t most,
                    bool redraw);
bool GetScrollRange(HWND control, std::int32_t bar, std::int32_t* least, std::int32_t* most);
/// Held within the range. Answers the position before.
std::int32_t SetScrollPos(HWND control, std::int32_t bar, std::int32_t position, bool redraw);
std::int32_t GetScrollPos(HWND control, std::int32_t bar);
bool EnableScrollBar(HWND control, std::int32_t bar, std::uint32_t arrows);

// ---- The up-down control

inline constexpr std::uint32_t UDS_ARROWKEYS = 0x20;
inline constexpr std::uint32_t UDM_SETRANGE = 0x465;  // lParam: MAKELONG(upper, lower)
inline constexpr std::uint32_t UDM_SETPOS = 0x467, UDM_GETPOS = 0x468;

/// Comes with WM_NOTIFY before the position changes. The upper arrow proposes -1, the lower 1; the
/// parent may change that, or refuse it by answering other than 0.
inline constexpr std::int32_t UDN_DELTAPOS = -722;
struct NMUPDOWN {
  NMHDR hdr;
  std::int32_t iPos, iDelta;
};

/// The buddy is not looked at.
HWND CreateUpDownControl(std::uint32_t style, std::int32_t x, std::int32_t y, std::int32_t width,
                         std::int32_t height, HWND parent, std::int32_t id, HINSTANCE, HWND buddy,
                         std::int32_t upper, std::int32_t lower, std::int32_t position);

// ---- List boxes. Rows are counted from 0; -1 is none, or an error.

inline constexpr std::uint32_t LBS_NOTIFY = 1, LBS_MULTIPLESEL = 8, LBS_OWNERDRAWFIXED = 0x10,
                               LBS_MULTICOLUMN = 0x200, LBS_EXTENDEDSEL = 0x800,
                               LBS_NODATA = 0x2000;
/// Rows stay in the order in which they were added, and a scroll bar always shows.
inline constexpr std::uint32_t LBS_SORT = 2, LBS_DISABLENOSCROLL = 0x1000;
enum : std::uint32_t {
  LB_ADDSTRING = 0x180,
  LB_INSERTSTRING = 0x181,
  LB_DELETESTRING = 0x182,  // answers how many are left
  LB_RESETCONTENT = 0x184,
  LB_SETSEL = 0x185,  // wParam: whether; lParam: the row, -1 for all
  LB_SETCURSEL = 0x186,
  LB_GETSEL = 0x187,
  LB_GETCURSEL = 0x188,  // with several selected: the row that has the focus
  LB_GETTEXT = 0x189,
  LB_GETTEXTLEN = 0x18A,
  LB_GETCOUNT = 0x18B,
  LB_GETTOPINDEX = 0x18E,
  LB_GETSELCOUNT = 0x190,
  LB_GETSELITEMS = 0x191,          // wParam: room; lParam: 32-bit numbers
  LB_SETHORIZONTALEXTENT = 0x194,  // how wide the rows are: a horizontal bar scrolls by columns
  LB_SETCOLUMNWIDTH = 0x195,
  LB_SETTOPINDEX = 0x197,
  LB_GETITEMRECT = 0x198,
};
inline constexpr std::uint16_t LBN_SELCHANGE = 1, LBN_DBLCLK = 2;

// ---- Combo boxes: drop-down lists. The height that one is given is that with its list.

inline constexpr std::uint32_t CBS_DROPDOWNLIST = 3, CBS_OWNERDRAWFIXED = 0x10,
                               CBS_HASSTRINGS = 0x200;
enum : std::uint32_t {
  CB_ADDSTRING = 0x143,
  CB_DELETESTRING = 0x144,
  CB_GETCOUNT = 0x146,
  CB_GETCURSEL = 0x147,
  CB_GETLBTEXT = 0x148,
  CB_GETLBTEXTLEN = 0x149,
  CB_RESETCONTENT = 0x14B,
  CB_SETCURSEL = 0x14E,
};
/// The current selection is the lit row while the list is down. A pick sends CBN_SELENDOK,
/// CBN_SELCHANGE and CBN_CLOSEUP, in this order.
inline constexpr std::uint16_t CBN_SELCHANGE = 1, CBN_DROPDOWN = 7, CBN_CLOSEUP = 8,
                               CBN_SELENDOK = 9, CBN_SELENDCANCEL = 10;

// ---- The system's icons, 32 × 32

enum SystemIcon : std::int32_t { IDI_HAND = 32513, IDI_EXCLAMATION = 32515, IDI_ASTERISK = 32516 };
HICON LoadIconA(HINSTANCE, SystemIcon which);
bool DrawIcon(HDC context, std::int32_t x, std::int32_t y, HICON icon);

}  // namespace lumenfold::platform
