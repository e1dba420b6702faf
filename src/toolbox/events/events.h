// What the toolbox's other folders need of events beyond the public operations.
#pragma once

#include <lumenfold/events.h>
#include <lumenfold/platform/messages.h>

namespace lumenfold {

void startEventManager();
void stopEventManager();

// ---- Messages on their way to the windows (pump.cpp)

/// What PumpOneMessage does, or the same past characters or further commands to close with the
/// desktop, which stay where they are.
bool pumpMessage(bool withCharacters, bool withClosing);
/// One timer that is due, and one window, so that what timers change shows.
void dispatchTimerAndPainting();
/// Characters come as messages, while their keys may still wait as events.
struct CharacterCount {
  std::uint64_t typed = 1, dispatched = 1;
};
inline CharacterCount characters;
/// Those that haven't been yet, up to that number. False when there are none.
bool dispatchCharacters(std::uint64_t upTo);

// ---- What they say

/// The message word of a key event.
Word translateVirtualKey(platform::WPARAM key);
/// The full stop's, which is a character only in an event that a client has made.
inline constexpr std::uint8_t periodKey = 0xBE;

/// For events that no message has made. Control with alt sets all three of their bits.
std::uint16_t currentModifierKeys();
/// For events of messages. Control with alt sets only its own bit.
std::uint16_t messageModifierKeys();
/// Shift, and control with alt, for the key that the client works on: those of the event that it
/// has taken last, as they may be up by now, or else as they are.
std::uint16_t modifiersOfTakenKey();

/// The mouse on the screen, for tracking loops: it has stopped for them where the button went up,
/// even if it goes on.
PointVH followedMouse();
/// The same in the current port's own coordinates: GetMousePosition knows nothing of an origin that
/// has moved.
PointVH mouseInPort();
/// Where it was at the press that is being handled. It may have gone on since, and the button be up
/// again.
PointVH pressInPort();

/// For tracking loops, with numberOfLastPress as it was when they began: whether to look at the
/// mouse again. The button is still down, or was let go while timers had their turn: a last look
/// then, which follows the mouse and does nothing else. Meanwhile others may dispose of what the
/// loop works on. Its port stays the current one, unless that is closed.
bool isMouseStillHeld(std::uint64_t press);

/// With the time, the mouse and the modifier keys as they are now.
ToolboxEvent eventOfNow(std::uint16_t what, Word message);

/// The tick count at a message's time.
std::uint32_t ticksAt(std::uint32_t messageTime);

/// The first that suits, of the events that wait.
bool takeKeyEvent(bool (*suits)(const ToolboxEvent*), ToolboxEvent* out);
/// Clicks and keys until now. No keyboard hook hears of them, as it does of what EventFlush takes.
void throwAwayInput();
/// Queues the event with its own time, point and modifiers.
void postTranslatedEvent(const ToolboxEvent& event);

}  // namespace lumenfold
