// From what the user has done to messages. A deed finds its window only when it is taken, so that a
// key behind a click goes where the click has put the focus.

#include <lumenfold/platform/controls.h>

#include <algorithm>
#include <utility>

#include "platform/user/input_state.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

/// A deed's message; without a window, nobody gets it.
struct Routed {
  MSG message{};
  // Any part but HTCLIENT turns a mouse message into its non-client form; keys keep HTCLIENT.
  std::int32_t part = HTCLIENT;
  // deliver() hands such a message over at once, without hooks, activation or a question about the
  // cursor.
  bool held = false;  // by a capture or grab
};

// Gives a copy, and the serial serves as the place in the queue, so that takeInput can go on after
// other code has run or another thread has removed deeds. It relies on serials that grow along the
// queue and start above 0.
std::optional<UserDeed> deedAfter(std::uint64_t serial) {
  const auto lock = lockGdi();
  for (const UserDeed& each : input().deeds)
    if (each.serial > serial) return each;
  return std::nullopt;
}

Attention attentionNow() {
  const auto lock = lockGdi();
  return attention();
}

bool wantsDoubleClicks(HWND window) {
  return withWindow(window,
                    [](WindowObject& w) { return w.itsClass->description.style & CS_DBLCLKS; });
}

Routed routeMouse(const UserDeed& deed) {
  const Attention now = attentionNow();
  const HWND holder = now.grab ? now.grab : now.capture;
  // A grab goes before a capture. Either receives client messages wherever the mouse is, so the
  // coordinates may be negative or beyond the window.
  const MouseTarget target = holder ? MouseTarget{holder, HTCLIENT} : targetAt(deed.point);
  MSG message{.hwnd = target.window, .time = deed.time, .pt = deed.point};
  // The second press must meet the window that had the first. Outside the client area that is
  // enough; inside, the window's class must also ask for double clicks. Under a grab each press is
  // a single one.
  const bool twice = deed.repeats > 1 && target.window == now.pressed && !now.grab &&
                     (target.part != HTCLIENT || wantsDoubleClicks(target.window));
  message.message = deed.key == 0 ? WM_MOUSEMOVE
                    : !deed.down  ? WM_LBUTTONUP
                    : twice       ? WM_LBUTTONDBLCLK
                                  : WM_LBUTTONDOWN;
  POINT point = deed.point;
  if (target.part == HTCLIENT) {
    ScreenToClient(target.window, &point);
    message.wParam = (deed.keys[VK_LBUTTON] ? MK_LBUTTON : 0) |
                     (deed.keys[VK_SHIFT] ? MK_SHIFT : 0) |
                     (deed.keys[VK_CONTROL] ? MK_CONTROL : 0);
  } else {
    // The non-client messages run parallel to the client ones at a fixed distance: WM_LBUTTONDOWN,
    // 0x201, less 0x160 gives WM_NCLBUTTONDOWN, 0xA1. The point stays in screen coordinates for
    // them.
    message.message -= WM_MOUSEMOVE - WM_NCMOUSEMOVE;
    message.wParam = static_cast<WPARAM>(target.part);
  }
  message.lParam = MAKELONG(point.x, point.y);
  return {message, target.part, holder != nullptr};
}

Routed routeKey(const UserDeed& deed) {
  const Attention now = attentionNow();
  HWND window = now.focus ? now.focus : now.active;
  // A window that takes no input loses the key, which then goes to nobody unless there is a grab.
  if (!withWindow(window, takesInput)) window = nullptr;
  // Alt with F makes a system key, but Ctrl, Alt and F an ordinary one. The key itself is compared
  // as well, because Alt may no longer be among the held keys when it is released.
  const bool system = (deed.keys[VK_MENU] || deed.key == VK_MENU) && !deed.keys[VK_CONTROL];
  const std::uint32_t message =
      deed.down ? (system ? WM_SYSKEYDOWN : WM_KEYDOWN) : (system ? WM_SYSKEYUP : WM_KEYUP);
  const std::uint32_t data = deed.repeats | (deed.keys[VK_MENU] ? keyWithAlt : 0) |
                             (deed.wasDown ? keyWasDown : 0) | (deed.down ? 0 : keyGoesUp);
  return {{now.grab ? now.grab : window, message, static_cast<WPARAM>(deed.key), data, deed.time,
           deed.point},
          HTCLIENT,
          now.grab != nullptr};
}

/// Takes it out of the queue; the thread now knows of it. False when another was quicker.
bool consume(const UserDeed& deed, HWND window) {
  const auto lock = lockGdi();
  // The serial is looked for again, since another thread may have taken the deed after it was
  // copied.
  if (!std::erase_if(input().deeds,
                     [&](const UserDeed& each) { return each.serial == deed.serial; }))
    return false;
  ThreadQueue& queue = *ownQueue();
  // The thread's keys follow the deeds it has taken, not the keyboard of this moment, so
  // GetKeyState fits the message being handled.
  queue.keys = deed.keys;
  // Alt was alone if no other press came after its own: Alt down, Alt up gives true, but Alt down,
  // F down, F up, Alt up finds F as the last key and gives false.
  if (deed.key == VK_MENU && !deed.down)
    queue.altWasAlone = std::exchange(queue.lastKey, 0) == VK_MENU;
  if (!deed.down) return true;
  if (!deed.wasDown) noteWorkAfterClosing(deed, window);
  // Under a grab, Alt is noted as 0, so that its release does not count as Alt alone.
  queue.lastKey = deed.key == VK_MENU && attention().grab ? 0 : deed.key;
  queue.lastCharacter = deed.character;
  if (deed.key == VK_LBUTTON) {
    queue.pressPoint = deed.point;
    attention().pressed = window;
  }
  return true;
}

/// Where a window sets none, another window's cursor makes room for the arrow. One that the program
/// has set by itself stays.
void askForCursor(HWND window, LPARAM partAndMessage) {
  std::atomic<bool>& isSet = input().cursorIsSet;
  // The mark is cleared before the question, so that afterwards it tells whether the window has
  // set a cursor in its answer.
  const bool byProgram = isSet.exchange(false);
  SendMessageA(window, WM_SETCURSOR, reinterpret_cast<WPARAM>(window), partAndMessage);
  const bool byWindow = isSet;
  if (!byWindow && !byProgram) SetCursor(LoadCursorA(nullptr, IDC_ARROW));
  // False is left only if the window has set its own cursor; the next window that sets none then
  // gets the arrow. Otherwise the cursor stays as it is from one silent window to the next.
  isSet = !byWindow;
}

/// What a window hears of the mouse before the message itself.
void announceMouse(const UserDeed& deed, const Routed& routed) {
  const HWND window = routed.message.hwnd;
  const LPARAM partAndMessage =
      MAKELONG(routed.part, static_cast<std::int32_t>(routed.message.message));
  const HWND top = topLevelWindow(window);
  if (deed.down && top != GetActiveWindow() &&
      SendMessageA(window, WM_MOUSEACTIVATE, reinterpret_cast<WPARAM>(top), partAndMessage) !=
          MA_NOACTIVATE) {
    // A field that is clicked takes the focus itself, and tells of it.
    withWindow(top, [window](WindowObject& w) {
      if (w.formerFocus == window) w.formerFocus = nullptr;
    });
    activate(top, WA_CLICKACTIVE);
  }
  askForCursor(window, partAndMessage);
}

/// False when the message is not to be delivered after all.
bool deliver(const UserDeed& deed, const Routed& routed, std::uint32_t flags) {
  const MSG& message = routed.message;
  // This comes first, so that a deed which ends up with nobody still leaves the queue and updates
  // the thread's keys.
  if (!consume(deed, message.hwnd)) return false;
  if (!message.hwnd) {
    if (deed.isMouse() && deed.down) activateFront();  // the dialog that keeps others out
    return false;
  }
  if (message.hwnd == GetDesktopWindow()) {
    askForCursor(message.hwnd, HTNOWHERE);
    if (deed.down) deactivateApplication();
    return false;
  }
  if (routed.held) return true;
  if (!deed.isMouse()) {
    // A hook that returns anything but 0 uses the key up, and takeInput goes on with the next
    // deed.
    const bool isUsedUp =
        !(flags & peekPastHooks) && runKeyboardHooks(message.wParam, message.lParam);
    if (isUsedUp) noteActingAtOnce(flags);
    return !isUsedUp;
  }
  // Late keys that are waiting must be bound to their window before announceMouse can move the
  // focus.
  if (deed.down) noteActingAtOnce(flags);
  announceMouse(deed, routed);
  // The window may have been destroyed while it answered the messages about activation and cursor.
  return IsWindow(message.hwnd);
}

std::optional<bool> takeFocusChange() {
  const auto lock = lockGdi();
  // The exchange lets just one thread act on a change.
  return std::exchange(input().focused, std::nullopt);
}

}  // namespace

std::optional<MSG> takeInput(const MessageFilter& filter, std::uint32_t flags) {
  if (const auto focused = takeFocusChange())
    *focused ? reactivateApplication() : leaveApplication();
  const bool wantsKeys = filter.meets(WM_KEYFIRST, WM_KEYLAST);
  const bool wantsMouse = filter.meets(WM_MOUSEMOVE, WM_LBUTTONDBLCLK) ||
                          filter.meets(WM_NCMOUSEMOVE, WM_NCLBUTTONDBLCLK);
  // Each deed is routed only when its turn comes, as delivering the one before may have moved the
  // focus or the capture.
  for (std::optional<UserDeed> deed = deedAfter(0); deed; deed = deedAfter(deed->serial)) {
    if (!(deed->isMouse() ? wantsMouse : wantsKeys)) continue;
    const Routed routed = deed->isMouse() ? routeMouse(*deed) : routeKey(*deed);
    const MSG& message = routed.message;
    const auto queue = withWindow(message.hwnd, [](WindowObject& w) { return w.queue; });
    // A deed for another thread's window stays in the queue for that thread. One whose window has
    // no queue passes this test in any thread, so that it can be cleared away.
    if ((queue && queue != ownQueue()) || !filter.takes(message.hwnd, message.message)) continue;
    // A mere look has no effects: no hook runs and nothing is activated. It passes over deeds
    // whose window has no queue.
    if (flags & PM_REMOVE ? deliver(*deed, routed, flags) : queue != nullptr) return message;
  }
  return std::nullopt;
}

bool isButtonHeldAt(POINT onScreen) {
  const auto lock = lockGdi();
  return ownQueue()->keys[VK_LBUTTON] && ownQueue()->pressPoint == onScreen;
}

std::uint64_t numberOfLastPress() {
  const auto lock = lockGdi();
  return input().lastPress.serial;
}

std::optional<POINT> pointOfWaitingRelease() {
  const auto lock = lockGdi();
  // A deed of the left button that is newer than the last press can only be a release. It is
  // looked at, not taken.
  for (const UserDeed& each : input().deeds)
    if (each.key == VK_LBUTTON && each.serial > input().lastPress.serial) return each.point;
  return std::nullopt;
}

bool wasAltPressedAlone() {
  const auto lock = lockGdi();
  // Reading clears the mark, so one press of Alt is answered once.
  return std::exchange(ownQueue()->altWasAlone, false);
}

// ---- Keys as the thread knows them

std::int16_t GetKeyState(std::int32_t key) {
  const auto lock = lockGdi();
  // The high bit makes the result negative for a key that is down. Numbers outside 0 to 255 count
  // as up.
  return key >= 0 && key < 256 && ownQueue()->keys[static_cast<std::size_t>(key)] ? -0x8000 : 0;
}

bool GetKeyboardState(std::uint8_t* keys) {
  const auto lock = lockGdi();
  const std::bitset<256>& known = ownQueue()->keys;
  for (std::size_t i = 0; i < known.size(); ++i) keys[i] = known[i] ? keyIsDown : 0;
  return true;
}

static std::bitset<256> keysDown(const std::uint8_t* state) {
  std::bitset<256> down;
  for (std::size_t i = 0; i < down.size(); ++i) down[i] = state[i] & keyIsDown;
  return down;
}

bool SetKeyboardState(const std::uint8_t* keys) {
  const auto lock = lockGdi();
  ownQueue()->keys = keysDown(keys);
  return true;
}

// Returns 1 with a character and 0 without. The cast to an unsigned byte keeps characters above
// 127 from filling the high byte: 0xE4 is written as 0x00E4.
std::int32_t ToAscii(std::uint32_t key, std::uint32_t, const std::uint8_t* keys, std::uint16_t* out,
                     std::uint32_t) {
  *out = static_cast<std::uint8_t>(characterOfKey(static_cast<int>(key), keysDown(keys)));
  return *out != 0;
}

char characterOf(const MSG& keyDown) {
  const auto lock = lockGdi();
  const ThreadQueue& queue = *ownQueue();
  const int key = static_cast<int>(keyDown.wParam & 0xFF);
  // The character noted when the key was taken is preferred. If another key has been pressed
  // since, it is worked out from the keys held now.
  return key == queue.lastKey ? queue.lastCharacter : characterOfKey(key, queue.keys);
}

bool TranslateMessage(const MSG* message) {
  if (message->message != WM_KEYDOWN && message->message != WM_SYSKEYDOWN) return false;
  // The character is posted, and PeekMessageA looks at posted messages before input, so it arrives
  // ahead of the next key.
  const char character = characterOf(*message);
  return character != 0 &&
         PostMessageA(message->hwnd, message->message == WM_KEYDOWN ? WM_CHAR : WM_SYSCHAR,
                      static_cast<std::uint8_t>(character), message->lParam);
}

// ---- Grabs

TypedBefore::TypedBefore() {
  // Typed characters and late keys are set aside in their order, and the destructor puts them back
  // in front of whatever was posted meanwhile. Both must run in the same thread, as each uses the
  // caller's queue.
  const auto lock = lockGdi();
  std::erase_if(ownQueue()->posted, [this](const MSG& each) {
    const bool isTyped = each.message == WM_CHAR || each.message == lateKeyMessage;
    if (isTyped) characters_.push_back(each);
    return isTyped;
  });
}

TypedBefore::~TypedBefore() {
  const auto lock = lockGdi();
  auto& posted = ownQueue()->posted;
  posted.insert(posted.begin(), characters_.begin(), characters_.end());
}

InputGrab::InputGrab(HWND window) : window_(window) {
  const auto lock = lockGdi();
  // Grabs nest: each remembers the one before it and brings it back, so they must end in the
  // reverse order.
  before_ = std::exchange(attention().grab, window);
}

InputGrab::~InputGrab() {
  const auto lock = lockGdi();
  attention().grab = before_;
}

std::optional<MSG> InputGrab::next() const {
  // The loop ends when the window is gone or belongs to another thread, or when the grab has
  // passed to another window.
  if (withWindow(window_, [](WindowObject& w) { return w.queue; }) != ownQueue() ||
      attentionNow().grab != window_)
    return std::nullopt;
  const MSG message = waitForMessage();
  if (message.message != WM_SYSCOMMAND || message.wParam != SC_CLOSE) return message;
  // The request to close is posted again and the grab ends, so that the loop outside gets to
  // handle it.
  PostMessageA(message.hwnd, message.message, message.wParam, message.lParam);
  return std::nullopt;
}

std::optional<MSG> InputGrab::nextWhilePressed() const {
  // The release itself is still handed out, because the thread's keys change only as next() takes
  // it. The call after that returns nothing.
  return GetKeyState(VK_LBUTTON) < 0 ? next() : std::nullopt;
}

// True means that the message was dispatched; keys and client mouse messages are left to the
// caller.
bool InputGrab::dispatchUnlessInput(const MSG& message) const {
  const std::uint32_t what = message.message;
  const bool isInput = (what >= WM_KEYFIRST && what <= WM_KEYLAST) ||
                       (what >= WM_MOUSEMOVE && what <= WM_LBUTTONDBLCLK);
  if (!isInput) DispatchMessageA(&message);
  return !isInput;
}

}  // namespace lumenfold::platform
