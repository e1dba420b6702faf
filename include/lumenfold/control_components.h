// Components of type 'ctrl': each instance shows one control in a native child window.
//
//   CountedString text;
//   kCtrlGetText(ControlGetComponent(field), text);
//
// The base component does what is the same for all windows; a kind opens one as its delegate. All
// requests answer 0, or badSelectorResult when the kind has no such thing.
#pragma once

#include <lumenfold/controls.h>

namespace lumenfold {

struct ToolboxEvent;

inline constexpr FourCharacterCode controlComponentType = "ctrl"_4cc;

namespace controlKind {
inline constexpr FourCharacterCode base = "ctrl"_4cc, pushButton = "butn"_4cc,
                                   checkBox = "chec"_4cc, radioButton = "radi"_4cc,
                                   groupBox = "gbox"_4cc, scrollBar = "scro"_4cc,
                                   littleArrows = "larw"_4cc, staticText = "stx "_4cc,
                                   editText = "edit"_4cc, icon = "icon"_4cc, picture = "pict"_4cc,
                                   userItem = "user"_4cc, popUpMenu = "popu"_4cc,
                                   custom = "cdef"_4cc;
}

/// Sees a click, or a character typed into an edit text, before the control does. The control goes
/// on only when it answers true and leaves the event's kind as it is.
using ControlClickFilter = bool (*)(ControlHandle, ToolboxEvent*);
/// Draws a user item, with its window as the current port: during an update, or behind one
/// that has left the item out. It leaves the port's colours as they were: sliders that are made
/// later stand on the background.
using UserItemProc = void (*)(ToolboxWindow* owner, std::int16_t item);

// ---- The native window

inline constexpr ComponentRequest<1, std::int32_t(platform::HWND* out)> kCtrlGetWindow;
/// From a kind to its delegate, which owns the window from then on.
inline constexpr ComponentRequest<2, std::int32_t(platform::HWND)> kCtrlSetWindow;
/// The window paints itself: all kinds but the user item.
inline constexpr std::uint32_t kCtrlFlagNativeDraw = 1;
inline constexpr ComponentRequest<3, std::int32_t(std::uint32_t* out)> kCtrlGetFlags;
inline constexpr ComponentRequest<4, std::int32_t(ControlHandle)> kCtrlCreateWindow;
inline constexpr ComponentRequest<6, std::int32_t(ControlHandle)> kCtrlDisposeWindow;

// ---- The control's record has changed: sent by the operations of controls.h, which change it

inline constexpr ComponentRequest<5, std::int32_t(ControlHandle)> kCtrlTitleChanged;
inline constexpr ComponentRequest<7, std::int32_t(ControlHandle)> kCtrlHide;
inline constexpr ComponentRequest<8, std::int32_t(ControlHandle)> kCtrlShow;
inline constexpr ComponentRequest<9, std::int32_t(ControlHandle)> kCtrlDraw;
inline constexpr ComponentRequest<10, std::int32_t(ControlHandle)> kCtrlHiliteChanged;
inline constexpr ComponentRequest<11, std::int32_t(ControlHandle)> kCtrlMoved;
inline constexpr ComponentRequest<12, std::int32_t(ControlHandle)> kCtrlResized;
inline constexpr ComponentRequest<13, std::int32_t(ControlHandle)> kCtrlValueChanged;
inline constexpr ComponentRequest<14, std::int32_t(ControlHandle)> kCtrlMinimumChanged;
inline constexpr ComponentRequest<15, std::int32_t(ControlHandle)> kCtrlMaximumChanged;

// ---- Input

/// None is while the window itself has the keys: when it opens and, where it is no dialog, when it
/// is clicked beside its controls, and still behind a click on a check box, button or pop-up then.
/// A form whose tab goes on from here gives them to a field first.
inline constexpr ComponentRequest<16, std::int32_t(std::uint16_t* out)> kCtrlIsFocused;
/// An edit text selects all of its text too.
inline constexpr ComponentRequest<25, std::int32_t()> kCtrlFocus;
/// Texts, pop-up menus, user items and controls with a definition procedure take one.
inline constexpr ComponentRequest<17, std::int32_t(ControlClickFilter)> kCtrlSetClickFilter;
inline constexpr ComponentRequest<18, std::int32_t(ControlClickFilter* out)> kCtrlGetClickFilter;
inline constexpr ComponentRequest<24, std::int32_t(ControlHandle, PointVH, ControlActionProc)>
    kCtrlTrack;
/// Always buttonPart.
inline constexpr ComponentRequest<26, std::int32_t(ControlHandle, PointVH)> kCtrlTest;

// ---- Of single kinds

/// Static and edit texts. What is read is cut to 255 characters.
inline constexpr ComponentRequest<19, std::int32_t(ConstCountedText)> kCtrlSetText;
inline constexpr ComponentRequest<20, std::int32_t(CountedText out)> kCtrlGetText;
/// Edit texts; it takes the focus too.
inline constexpr ComponentRequest<21, std::int32_t(std::int16_t start, std::int16_t end)>
    kCtrlSelectText;
/// Push buttons; it shows when the button is painted next.
inline constexpr ComponentRequest<22, std::int32_t()> kCtrlMakeDefault;
inline constexpr ComponentRequest<23, std::int32_t(std::int16_t item, UserItemProc)>
    kCtrlSetUserProc;

}  // namespace lumenfold
