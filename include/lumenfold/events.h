// Events: what the user does, as the library's windows make it of their messages.
//
//   ToolboxEvent event;
//   if (EventWaitNext(eventMask::all, &event, 6, nullptr) && event.what == mouseDownEvent) ...
#pragma once

#include <lumenfold/os_utilities.h>

namespace lumenfold {

struct ToolboxWindow;
namespace platform {
struct MSG;
}

enum EventKind : std::uint16_t {
  nullEvent = 0,
  mouseDownEvent = 1,  // also a menu's command and the close box: FindWindowAtPoint tells
  mouseUpEvent = 2,
  keyDownEvent = 3,  // these three: the message is a key word
  keyUpEvent = 4,
  autoKeyEvent = 5,
  updateEvent = 6,  // these two: the message is the window
  activateEvent = 8,
  applicationEvent = 15,  // the message is one of the two below
};
inline constexpr Word applicationSuspended = 0x01000000, applicationResumed = 0x01000001;

/// Bit 1 << kind asks for a kind.
namespace eventMask {
inline constexpr std::uint16_t mouseDown = 2, mouseUp = 4, keyDown = 8, keyUp = 0x10,
                               autoKey = 0x20, update = 0x40, activate = 0x100,
                               application = 0x8000, all = 0xFFFF;
}

/// Control makes characters of letters, too: control-M is a return, control-H a backspace,
/// control-I a tab.
namespace eventModifier {
inline constexpr std::uint16_t activating = 1, buttonUp = 0x80, control = 0x100, shift = 0x200,
                               capitalsLock = 0x400, controlWithAlt = 0x800, alt = 0x1000;
}

/// The message of a key event is the system's key code (letters are capitals), except for these.
namespace keyWord {
inline constexpr Word backspace = 0x3308, tab = 0x3009, left = 28, right = 29, up = 30, down = 31,
                      forwardDelete = 127;
}

struct ToolboxEvent {
  std::uint16_t what;  // EventKind
  Word message;
  std::uint32_t when;  // ticks
  PointVH where;       // global
  std::uint16_t modifiers;

  ToolboxWindow* window() const { return reinterpret_cast<ToolboxWindow*>(message); }
};

// ---- Taking events. Activations come first, then the others as they came, then an update for the
// front window that needs one, again and again until it is drawn. False leaves a null event.

/// Pumps one message too, or sleeps 10 ms when none waits; but none that would overtake a key or
/// click. What a person does arrives in his order, also characters, which come as WM_CHAR. A key
/// that a field leaves to its window, such as return, tab or a letter with control, comes without.
inline constexpr Operation<0x0e, 12, bool(std::uint16_t mask, ToolboxEvent* out)> EventGetNext;
inline constexpr Operation<0x0e, 17, bool(std::uint16_t mask, ToolboxEvent* out)> EventGetNext17;
/// The same until there is one or the ticks have passed. The region is not looked at.
inline constexpr Operation<
    0x0e, 13, bool(std::uint16_t mask, ToolboxEvent* out, std::uint32_t ticks, ScanRegion** mouse)>
    EventWaitNext;
/// Leaves the event where it is. Without an application frame it only sees mouse and key messages
/// that are not pumped yet: a main loop that looks here before it takes an event wants a frame.
inline constexpr Operation<0x0e, 14, bool(std::uint16_t mask, ToolboxEvent* out)> EventAvailable;
/// Looks at those messages first; with an application frame at the events too, and pumps once. No
/// WM_CHAR then, as long as a key or click waits as an event: what is typed into a field meanwhile
/// goes to the one that has the focus by then, but a window keeps its own. A click on a control
/// acts at once, also before keys that wait.
inline constexpr Operation<0x0e, 16, bool(std::uint16_t mask, ToolboxEvent* out)>
    EventAvailableNative;
/// Throws away the events and messages of the first mask's kinds that are not in the second.
inline constexpr Operation<0x0e, 18, void(std::uint16_t mask, std::uint16_t stopMask)> EventFlush;
inline constexpr Operation<0x0e, 20, void()> EventYield;

// ---- Posting. A queue holds 16 events and then loses its oldest.

struct QueuedEvent : QueueElement {
  ToolboxEvent event;
};

/// 0, or 1 for a kind that is never queued: null and update events. The element may be null.
inline constexpr Operation<0x0e, 11,
                           std::int16_t(std::uint16_t what, Word message, QueuedEvent** element)>
    EventPost;
inline constexpr Operation<0x0e, 15, std::int16_t(std::uint16_t what, Word message)> EventPostPlain;
/// The header as it was at start-up: always empty.
inline constexpr Operation<0x0e, 8, QueueHeader*()> GetEventQueue;
/// Kept, without effect.
inline constexpr Operation<0x0e, 10, void(std::uint16_t mask)> SetEventMask;

// ---- Mouse and keys as they are now

/// In the client area of the current port's window; on the screen for any other port.
inline constexpr Operation<0x0e, 1, void(PointVH* out)> GetMousePosition;
inline constexpr Operation<0x0e, 2, bool()> PollMouseButton;
/// For tracking loops. With an application frame it pumps once, and is false when another button
/// message waits.
inline constexpr Operation<0x0e, 3, bool()> IsMouseButtonDown;
/// Always false.
inline constexpr Operation<0x0e, 4, bool()> IsMouseStillDown;

/// Bit n % 8 of byte n / 8 is set while the key of code n is down.
struct KeyMap {
  std::uint8_t bytes[16];
  bool isDown(int keyCode) const { return bytes[keyCode / 8 & 15] >> keyCode % 8 & 1; }
};
namespace keyCode {
inline constexpr int control = 55, shift = 56, capitalsLock = 57, controlWithAlt = 58, alt = 59;
}
/// Only the keys of keyCode are ever reported.
inline constexpr Operation<0x0e, 22, ErrorCode(KeyMap* out)> GetModifierKeyMap;

/// In ticks.
inline constexpr Operation<0x0e, 7, std::int32_t()> GetCaretBlinkTime;
inline constexpr Operation<0x0e, 9, std::int32_t()> GetDoubleClickTime;
inline constexpr Operation<0x0e, 23, std::int32_t()> GetDoubleClickTime23;

// ---- For clients with a message loop of their own

/// Makes the event of a message; the point of a click is written back into the message. 1 when it
/// was a close command that the message's window should not act on, else 0. While somebody holds a
/// control or a title bar, windows are painted by their procedures alone: draw on WM_PAINT there,
/// or what was uncovered stays blank.
inline constexpr Operation<0x1d, 10, std::int32_t(platform::MSG*, ToolboxEvent* out)>
    TranslateNativeMessage;
/// Dispatches one waiting message, or sleeps 10 ms and answers 0. WM_QUIT stays for the client.
inline constexpr Operation<0x1d, 11, std::int32_t()> PumpOneMessage;

}  // namespace lumenfold
