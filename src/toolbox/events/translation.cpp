// From native messages to events, and the state of mouse and keys.

#include <lumenfold/platform/clock.h>
#include <lumenfold/threads.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "frame/threads/current_port_scope.h"
#include "frame/threads/library_lock.h"
#include "toolbox/events/events.h"
#include "toolbox/menus/native_menus.h"
#include "toolbox/windows/application_frame.h"
#include "toolbox/windows/command_clicks.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

using namespace platform;

// Turns native messages into events, and tells where the mouse is and which keys are down.
// TranslateNativeMessage starts an event with the message's point, has Translation fill in what
// the message says to a library window, and then adds the time and the modifier keys. Menu choices
// and close commands become mouse-downs at a place that addCommandClick returns. For tracking
// loops isMouseStillHeld yields, polls the button and compares the number of the last press.
Word translateVirtualKey(WPARAM key) {
  constexpr std::pair<WPARAM, Word> words[] = {
      {VK_BACK, keyWord::backspace},      {VK_TAB, keyWord::tab}, {VK_LEFT, keyWord::left},
      {VK_RIGHT, keyWord::right},         {VK_UP, keyWord::up},   {VK_DOWN, keyWord::down},
      {VK_DELETE, keyWord::forwardDelete}};
  for (const auto& [native, word] : words)
    if (native == key) return word;
  return static_cast<Word>(key);
}

std::uint16_t currentModifierKeys() {
  std::uint8_t keys[256];
  // This is the state as of the messages this thread has taken, while isDown further below asks
  // for the keys at this very moment.
  GetKeyboardState(keys);
  const auto bit = [&keys](std::int32_t key, std::uint16_t flag) {
    return keys[key] & keyIsDown ? flag : 0;
  };
  const bool both = keys[VK_CONTROL] & keys[VK_MENU] & keyIsDown;
  return static_cast<std::uint16_t>(
      bit(VK_SHIFT, eventModifier::shift) | bit(VK_CAPITAL, eventModifier::capitalsLock) |
      bit(VK_CONTROL, eventModifier::control) | bit(VK_MENU, eventModifier::alt) |
      (both ? eventModifier::controlWithAlt : 0));
}

std::uint16_t messageModifierKeys() {
  const std::uint16_t keys = currentModifierKeys();
  // With shift, control and alt down, currentModifierKeys reports shift, control, alt and
  // controlWithAlt. Here shift and controlWithAlt are left.
  return keys & eventModifier::controlWithAlt
             ? keys & ~(eventModifier::control | eventModifier::alt)
             : keys;
}

static PointVH inPort(PointVH onScreen) {
  GlobalToLocalPoint(&onScreen);
  return onScreen;
}
PointVH followedMouse() {
  const PointVH now = mouseOnScreen();  // first: the button may go up meanwhile
  const std::optional<POINT> release = pointOfWaitingRelease();
  return release ? toPoint(*release) : now;
}
PointVH mouseInPort() { return inPort(followedMouse()); }
PointVH pressInPort() { return inPort(toPoint(unpackPoint(GetMessagePos()))); }

/// Message times wrap sooner than ticks do, so only the message's age counts.
std::uint32_t ticksAt(std::uint32_t messageTime) {
  const std::uint64_t now = clockMilliseconds();
  // With the clock at 10000 and a message of 9500 the age is 500, and 9500 * 6 / 100 gives 570
  // ticks. The 32-bit difference is right across a wrap of the message time. An age greater than
  // the clock itself can't be real, so the message's time is taken as it is.
  const std::uint32_t age = static_cast<std::uint32_t>(now) - messageTime;
  return static_cast<std::uint32_t>((age <= now ? now - age : messageTime) * 6 / 100);
}

namespace {

/// Fills in what a message for one of the library's windows says.
class Translation {
 public:
  Translation(MSG& message, ToolboxWindow* window, ToolboxEvent& event)
      : message_(message), window_(window), event_(event) {}

  /// True when a close command is used up.
  bool run() {
    switch (message_.message) {
      case WM_ACTIVATE:
        changeActivation(LOWORD(message_.wParam));
        break;
      case WM_SETFOCUS:
      case WM_KILLFOCUS:
        changeActivation(message_.message == WM_SETFOCUS ? WA_ACTIVE : WA_INACTIVE);
        break;
      case WM_INITMENU:
        // Only the event says so: unlike changeActivation, this leaves the window's highlighted
        // flag alone.
        say(activateEvent, toWord(window_), eventModifier::activating);
        break;
      case WM_ACTIVATEAPP:
        say(applicationEvent, message_.wParam ? applicationResumed : applicationSuspended);
        break;
      case WM_PAINT:
      case WM_ERASEBKGND:
        say(updateEvent, toWord(window_));
        break;
      case WM_KEYDOWN:
        pressKey();
        break;
      case WM_KEYUP:
        say(keyUpEvent, translateVirtualKey(message_.wParam));
        break;
      case WM_LBUTTONDOWN:
      case WM_LBUTTONDBLCLK:
      case WM_LBUTTONUP:
        click();
        break;
      case WM_COMMAND:
        // A control's notification carries its window in lParam. Zero means a menu or an
        // accelerator.
        if (message_.lParam == 0) chooseFromMenu();
        break;
      case WM_SYSCOMMAND:
        return message_.wParam == SC_CLOSE && clickCloseBox();
      case WM_COPYDATA:
        if (message_.wParam == openDocumentMessage)
          openDocumentFromMessage(reinterpret_cast<const COPYDATASTRUCT*>(message_.lParam));
        break;
      // These leave the event without a kind or message of its own. It still gets its time and
      // modifiers from translateMessage.
      case WM_CREATE:
      case WM_DESTROY:
      case WM_SIZE:
      case WM_SHOWWINDOW:
      case WM_NCCALCSIZE:
      case WM_ENTERMENULOOP:
      case WM_EXITMENULOOP:
        break;
      case WM_DROPFILES:
        acceptDroppedFiles(reinterpret_cast<HDROP>(message_.wParam));
        [[fallthrough]];
      default:
        // A null event still names the window, and takes the mouse's place of now in place of the
        // message's.
        say(nullEvent, toWord(window_));
        event_.where = mouseOnScreen();
    }
    return false;
  }

 private:
  // Replaces the modifiers, so it must come before translateMessage adds the keys. The place and
  // time are left alone.
  void say(EventKind what, Word message, std::uint16_t modifiers = 0) {
    event_.what = what;
    event_.message = message;
    event_.modifiers = modifiers;
  }

  /// Kept: a window is activated and gets the focus, so clients hear of each change twice.
  void changeActivation(std::uint16_t how) {
    const bool active = how == WA_ACTIVE || how == WA_CLICKACTIVE;
    say(activateEvent, toWord(window_), active ? eventModifier::activating : 0);
    // A value beyond the three known ones is reported as a deactivation but doesn't change the
    // flag.
    if (how <= WA_CLICKACTIVE) window_->highlighted = active;
    if (how == WA_CLICKACTIVE) GetMousePosition(&event_.where);
  }

  void pressKey() {
    const WPARAM key = message_.wParam;
    // The low word counts repeats: 1 makes a key-down, 3 an auto-key. With 0, or for a modifier
    // key by itself, no key event is made.
    const std::uint16_t repeats = LOWORD(static_cast<WPARAM>(message_.lParam));
    if (repeats == 0 || key == VK_SHIFT || key == VK_CONTROL || key == VK_MENU || key == VK_CAPITAL)
      return;
    say(repeats == 1 ? keyDownEvent : autoKeyEvent, translateVirtualKey(key));
  }

  void click() {
    const bool up = message_.message == WM_LBUTTONUP;
    say(up ? mouseUpEvent : mouseDownEvent, 0, up ? eventModifier::buttonUp : 0);
    // The message holds the point in the window's own coordinates, and events want it on the
    // screen. The caller's message is changed along with the event.
    message_.pt = unpackPoint(message_.lParam);
    ClientToScreen(message_.hwnd, &message_.pt);
    event_.where = toPoint(message_.pt);
    forgetCommandClickAt(event_.where);
  }

  void chooseFromMenu() {
    const Rectangle frame = frameOnScreen(message_.hwnd);
    // The middle of the menu bar: for a frame at left 100 and top 50, 400 wide, with a caption of
    // 23 and a menu of 20, that is 300 across and 83 down.
    message_.pt = {frame.left + widthOf(frame) / 2,
                   frame.top + GetSystemMetrics(SM_CYCAPTION) + GetSystemMetrics(SM_CYMENU) / 2};
    say(mouseDownEvent, 0);
    // The event takes the place that addCommandClick returns, which needn't be the one computed
    // above.
    event_.where = addCommandClick(
        {window_, inMenuBar, toPoint(message_.pt), choiceOfCommand(LOWORD(message_.wParam))});
  }

  bool clickCloseBox() {
    // Two pixels in from the corner: a frame at top 50 and left 100 gives 52 and 102.
    const Rectangle frame = offset(frameOnScreen(message_.hwnd), 2, 2);
    say(mouseDownEvent, 0);
    event_.where = addCommandClick({window_, inCloseBox, {frame.top, frame.left}});
    // The command is used up for every window but the application frame, and while there is no
    // frame, for that window too.
    return !platformGlue().frameCreated || message_.hwnd != applicationFrame();
  }

  MSG& message_;
  ToolboxWindow* window_;
  ToolboxEvent& event_;
};

std::int32_t translateMessage(MSG* message, ToolboxEvent* event) {
  if (!message || !event) return 0;
  *event = {.where = toPoint(message->pt)};
  // Null for a window that isn't the library's. Such a message gives only its point, time and
  // modifiers.
  ToolboxWindow* const window = windowOf(message->hwnd);
  const bool usedUp = window && Translation(*message, window, *event).run();
  // A message without a time of its own gets that of the last one this thread has retrieved.
  event->when = ticksAt(message->time ? message->time : GetMessageTime());
  // Added and not assigned, to keep the activating or buttonUp flag that Translation may have set.
  event->modifiers |= messageModifierKeys();
  platformGlue().lastEventWindow = message->hwnd;
  if (message->message == WM_PAINT) openDeferredCommandLine();
  return usedUp;
}

// ---- Mouse and keys as they are now

bool isDown(std::int32_t key) { return GetAsyncKeyState(key) < 0; }

void getMousePosition(PointVH* out) {
  POINT mouse = toNative(mouseOnScreen());
  ScreenToClient(nativeWindowOf(currentPort()), &mouse);
  *out = toPoint(mouse);
}

bool pollMouseButton() { return isDown(VK_LBUTTON); }

bool isMouseButtonDown() {
  ToolboxEvent waiting;
  // Looking also pumps a message, so a loop that calls this keeps the windows served. A mouse-down
  // that waits is a new press, so the one being tracked is over.
  if (platformGlue().frameCreated && EventAvailableNative(eventMask::mouseDown, &waiting))
    return false;
  return isDown(VK_LBUTTON);
}

bool isMouseStillDown() { return false; }

ErrorCode getModifierKeyMap(KeyMap* map) {
  *map = {};
  const auto set = [map](int code) {
    // A code of 59 sets bit 3 of byte 7.
    map->bytes[code / 8] |= static_cast<std::uint8_t>(1 << code % 8);
  };
  const bool control = isDown(VK_CONTROL), alt = isDown(VK_MENU);
  // Both together are reported as one key of their own, and neither control nor alt is set beside
  // it.
  if (control || alt)
    set(control && alt ? keyCode::controlWithAlt : control ? keyCode::control : keyCode::alt);
  if (isDown(VK_SHIFT)) set(keyCode::shift);
  if (isDown(VK_CAPITAL)) set(keyCode::capitalsLock);
  return noError;
}

constexpr Implementation operations[] = {
    implements<TranslateNativeMessage, translateMessage>(),
    implements<GetMousePosition, getMousePosition>(),
    implements<PollMouseButton, pollMouseButton>(),
    implements<IsMouseButtonDown, isMouseButtonDown>(),
    implements<IsMouseStillDown, isMouseStillDown>(),
    implements<GetModifierKeyMap, getModifierKeyMap>(),
};
const OperationList translationOperations{operations};

}  // namespace

bool isMouseStillHeld(std::uint64_t press) {
  const CurrentPortScope loopsPort;
  const WaitScope waits;
  YieldTimeSlice();
  // Asked after the yield, during which the button may have gone up and down again. The number
  // tells such a new press from the one the loop began with.
  if (!IsMouseButtonDown() || numberOfLastPress() != press) return false;
  if (platformGlue().frameCreated) return true;  // all messages have come in the call above
  dispatchTimerAndPainting();                    // films play by timers
  // Compared again, as timers and painting have just run. A release that still waits counts as
  // held, which gives the loop its last look.
  return numberOfLastPress() == press && (isDown(VK_LBUTTON) || pointOfWaitingRelease());
}

}  // namespace lumenfold
