// Controls: buttons, texts, pop-up menus, sliders and the like in a window.
//
//   ControlHandle box = ControlCreate(window, &bounds, CountedString("Loop"), true, 0, 0, 1,
//                                     controlDefinition::checkBox, 0);
//   ControlSetValue(box, 1);
//
// Each has a component (control_components.h) that shows it in a native child window, and that
// window takes the clicks. In a window that is no dialog, buttons report them by WM_COMMAND, with
// that child as lParam (SetClientWindowProcedure, ControlFindByNativeWindow). Check boxes and radio
// buttons stand on white there, unless the window answers WM_CTLCOLORSTATIC with a brush. Scroll
// bars report by WM_HSCROLL and WM_VSCROLL in every window. A click on a check box, button or
// pop-up takes the keys there from another control, but not from the window itself: kCtrlFocus
// does. What is typed while somebody holds a button, scroll bar, little arrows or a field is lost.
// A null control does nothing and reads as 0.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/windows.h>

namespace lumenfold {

struct ToolboxControl;
using ControlHandle = ToolboxControl**;

/// Called while a control is worked; what the part is depends on the kind.
using ControlActionProc = void (*)(ControlHandle, std::int16_t part);
/// Draws and tracks the controls of a family that is not built in.
using ControlDefinitionProc = std::int32_t (*)(std::int16_t variation, ControlHandle,
                                               std::int16_t message, Word parameter);

struct ToolboxControl {
  ControlHandle next;  // of the same window, in the order of their making
  ToolboxWindow* owner;
  /// In the client area, whatever the port's origin. Buttons and edit texts make a low one higher.
  Rectangle rectangle;
  std::uint8_t visible, hilite;
  std::int16_t value, minimum, maximum;
  ControlDefinitionProc definition;  // null for the built-in kinds
  Handle data;                       // the kind's: holds a pop-up's MenuHandle, a slider's state
  ControlActionProc action;
  Word reference;  // the client's
  std::uint8_t title[256];
  std::int16_t definitionId;
  InstanceReference component;
  std::uint32_t kindFlags;  // what kCtrlGetFlags answered
  FourCharacterCode kindSubtype;
};

/// A definition id is 16 times a family, plus a variation.
namespace controlDefinition {
/// A scroll bar that is made higher than wide is upright, and stays so when it is resized.
inline constexpr std::int16_t pushButton = 0, checkBox = 1, radioButton = 2, scrollBar = 16,
                              littleArrows = 96, groupBox = 160, userItem = 304;
/// A key or pasted text that would make it longer than 30,000 characters is left out as a whole.
/// Tab, escape, all letters with control but X, C, V and A, and in a field of one line return come
/// to the program, as key-downs.
inline constexpr std::int16_t editText = 272;
inline constexpr std::int16_t staticText = 256;  // maximum 1: at the right
inline constexpr std::int16_t icon = 288;        // maximum: 0 stop, 1 note, 2 caution
/// The maximum is the id of a 'PICT'. It is drawn at its own size, whatever the rectangle: make the
/// control as large, or parts of it stay behind.
inline constexpr std::int16_t picture = 320;
/// Made with the menu's id as minimum, the title's width as maximum and its place as value. From
/// then on the value is the chosen item. Up to 20 pixels wide, it is a button with a triangle.
inline constexpr std::int16_t popUpMenu = 1008;
inline constexpr std::int16_t slider = 1600, levelSlider = 1632;  // sliders.h
}  // namespace controlDefinition

/// Where a pop-up menu's title stands; any other value is left of it, and aligned to the left.
/// Above, title and list share the rectangle; when it is only a row high, the list lies below it.
/// Beside the list it stands 4 pixels higher than the choice: a static text can be level with that.
namespace popUpTitle {
inline constexpr std::int16_t leftAlignedRight = 0, above = 1, leftAlignedLeft = 2, right = 255;
}

/// Hilites. Most kinds take 254 for inactive too. A static text always looks active.
inline constexpr std::uint8_t activeHilite = 0, inactiveHilite = 255;

inline constexpr std::int16_t buttonPart = 10, littleArrowsPart = 21, thumbPart = 129;

/// What a definition is asked, and the parameter. The library sends all but hitTest, region and
/// dragLimits.
namespace controlMessage {
inline constexpr std::int16_t draw = 0;     // 0: all of it; thumbPart: value or hilite have changed
inline constexpr std::int16_t hitTest = 1;  // a point, v in the high half; answers the part
inline constexpr std::int16_t region = 2;   // one to fill: the body, or with the flag the thumb
inline constexpr std::int16_t initialize = 3, dispose = 4;
inline constexpr std::int16_t dragLimits = 6;  // a ControlDragLimits to fill
inline constexpr std::int16_t drag = 7;        // not 0: follow the mouse until it is released
inline constexpr std::int16_t bodyRegion = 10, thumbRegion = 11;  // one to fill
}  // namespace controlMessage
inline constexpr Word thumbRegionFlag = INTPTR_MIN;

struct ControlDragLimits {
  Rectangle limit, slop;
  std::int16_t axis;  // 1: horizontal
};

// ---- Making and ending

/// Null for a rectangle that is turned over, and for an unknown definition. The title may be null;
/// the value is not held within the range.
inline constexpr Operation<0x0b, 1,
                           ControlHandle(ToolboxWindow*, const Rectangle*, ConstCountedText title,
                                         std::uint8_t visible, std::int16_t value,
                                         std::int16_t minimum, std::int16_t maximum,
                                         std::int16_t definitionId, Word reference)>
    ControlCreate;
/// Before their window goes: it doesn't take its controls along.
inline constexpr Operation<0x0b, 3, void(ControlHandle)> ControlDispose;
inline constexpr Operation<0x0b, 4, void(ToolboxWindow*)> ControlDisposeAll;

/// For the controls made from now on. Null takes the family away. While a drag works,
/// films in the same window wait: keep that short between two looks at the mouse, and call
/// SleepAndPumpMessages there. Without an application frame IsMouseButtonDown pumps nothing: timers
/// would stand still, and what the click has uncovered would stay blank.
inline constexpr Operation<0x0b, 35, void(std::int16_t family, ControlDefinitionProc)>
    ControlRegisterDefinition;

// ---- Showing

inline constexpr Operation<0x0b, 5, void(ControlHandle)> ControlShow;
inline constexpr Operation<0x0b, 6, void(ControlHandle)> ControlHide;
inline constexpr Operation<0x0b, 7, void(ToolboxWindow*)> ControlDrawAll;
inline constexpr Operation<0x0b, 8, void(ControlHandle)> ControlDraw;
/// Draws those that meet the region's box and don't paint themselves: the user items.
inline constexpr Operation<0x0b, 9, void(ToolboxWindow*, ScanRegion**)> ControlUpdateInRegion;
inline constexpr Operation<0x0b, 10, void(ControlHandle, std::uint8_t hilite)> ControlSetHilite;

/// A move to 0, 0 is not made.
inline constexpr Operation<0x0b, 15, void(ControlHandle, std::int16_t h, std::int16_t v)>
    ControlMoveTo;
inline constexpr Operation<0x0b, 16, void(ControlHandle, std::int16_t width, std::int16_t height)>
    ControlResize;

// ---- Finding and tracking

/// The first one whose rectangle holds the local point, hidden or not: buttonPart, or 0 for none.
inline constexpr Operation<0x0b, 14, std::int16_t(PointVH, ToolboxWindow*, ControlHandle* out)>
    ControlFindAtPoint;
inline constexpr Operation<0x0b, 34, ControlHandle(platform::HWND)> ControlFindByNativeWindow;
/// Drags a control that has a definition procedure; the others track by themselves. Answers 0.
inline constexpr Operation<0x0b, 11, std::int16_t(ControlHandle, PointVH, ControlActionProc)>
    ControlTrack;

/// How controls tell their dialog of a hit. The point may be null.
using ClickReporter = void (*)(ToolboxWindow* dialog, ControlHandle, std::int16_t part,
                               const PointVH* where);
/// There is one while the front window is a dialog.
inline constexpr Operation<0x0b, 33, std::int32_t(ClickReporter* out)> DialogGetClickReporter;

// ---- Fields

inline constexpr Operation<0x0b, 17, void(ControlHandle, ConstCountedText)> ControlSetTitle;
/// Not what was typed into an edit text: kCtrlGetText tells that.
inline constexpr Operation<0x0b, 18, void(ControlHandle, CountedText out)> ControlGetTitle;
inline constexpr Operation<0x0b, 19, std::int16_t(ControlHandle)> ControlGetValue;
/// Held within the range. Nothing else checks a check box or a radio button, or moves a scroll bar.
inline constexpr Operation<0x0b, 20, void(ControlHandle, std::int16_t)> ControlSetValue;
/// A new range leaves the value as it is.
inline constexpr Operation<0x0b, 21, std::int16_t(ControlHandle)> ControlGetMinimum;
inline constexpr Operation<0x0b, 22, void(ControlHandle, std::int16_t)> ControlSetMinimum;
inline constexpr Operation<0x0b, 23, std::int16_t(ControlHandle)> ControlGetMaximum;
inline constexpr Operation<0x0b, 24, void(ControlHandle, std::int16_t)> ControlSetMaximum;
/// Answers the one given. Little arrows and the picture slider call it once they have their new
/// value.
inline constexpr Operation<0x0b, 26, ControlActionProc(ControlHandle, ControlActionProc)>
    ControlSetAction;
inline constexpr Operation<0x0b, 27, ControlActionProc(ControlHandle)> ControlGetAction;
inline constexpr Operation<0x0b, 36, void(ControlHandle, Word)> ControlSetReference;
inline constexpr Operation<0x0b, 37, Word(ControlHandle)> ControlGetReference;
/// The instance stays the control's.
inline constexpr Operation<0x0b, 32, InstanceReference(ControlHandle)> ControlGetComponent;

}  // namespace lumenfold
