// Which window is active, has the focus, holds the mouse, or takes no input at all.

#include <utility>

#include "platform/user/messages/queues.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {

// Constant-initialised, so it needs no guard at first use. Its fields are shared by all threads
// and belong under the GDI lock.
Attention& attention() {
  static constinit Attention only;
  return only;
}

namespace {

// The answer may be out of date once the lock is gone, which is why callers read again after
// sending a message.
HWND read(HWND Attention::*role) {
  const auto lock = lockGdi();
  return attention().*role;
}

HWND exchange(HWND Attention::*role, HWND window) {
  const auto lock = lockGdi();
  return std::exchange(attention().*role, window);
}

// Also true where both are null.
bool isOrHolds(HWND window, HWND other) { return other == window || IsChild(window, other); }

// The new focus is in place before anyone is told. If the loser's procedure moves it on, that
// inner call has sent its own messages, and WM_SETFOCUS is left out here.
void moveFocus(HWND window) {
  const HWND before = exchange(&Attention::focus, window);
  if (before == window) return;
  SendMessageA(before, WM_KILLFOCUS, reinterpret_cast<WPARAM>(window), 0);
  if (GetFocus() == window) SendMessageA(window, WM_SETFOCUS, reinterpret_cast<WPARAM>(before), 0);
}

/// Nobody comes back by a window that opens while he works in another program.
void tellWhetherActive(HWND window, bool active) {
  {
    const auto lock = lockGdi();
    if (!window || (active && attention().away)) return;
    // Only a change gets past this, so the same state isn't told twice in a row. The lock ends
    // with the block, before the message goes out.
    if (std::exchange(attention().applicationActive, active) == active) return;
  }
  SendMessageA(window, WM_ACTIVATEAPP, active, 0);
}

bool setAway(bool away) {
  const auto lock = lockGdi();
  return std::exchange(attention().away, away);
}

/// Its owner, or else the topmost window that a user could choose.
HWND successorOf(WindowObject& window) {
  const auto suits = [&window](const WindowObject* other) {
    return other && other != &window && other->has(WS_VISIBLE) && !other->ending &&
           !(other->style & (WS_DISABLED | WS_CHILD)) && !(other->extendedStyle & WS_EX_TOPMOST);
  };
  if (suits(find<WindowObject>(window.owner))) return window.owner;
  // The list runs from the topmost down, so the first that suits is the highest.
  for (const WindowObject* other : desktopWindow().children)
    if (suits(other)) return other->hwnd();
  return nullptr;
}

/// For when it is active again.
void noteFocus(WindowObject& window) {
  const HWND focus = attention().focus;
  // A focus elsewhere leaves the earlier note alone.
  if (isWithin(find<WindowObject>(focus), window)) window.formerFocus = focus;
}

/// The window itself where nothing in it had the focus, or that can't have it now.
HWND formerFocusOf(WindowObject& window) {
  const auto* former = find<WindowObject>(window.formerFocus);
  return isWithin(former, window) && former->has(WS_VISIBLE) && takesInput(*former) ? former->hwnd()
                                                                                    : window.hwnd();
}

}  // namespace

// ---- Activation

void activate(HWND window, std::uint16_t how) {
  if (window) SetWindowPos(window, HWND_TOP, 0, 0, 0, 0, keepsItsPlace & ~SWP_NOZORDER);
  // Raising the window sends messages, and its procedure may have destroyed it meanwhile.
  if (window && !IsWindow(window)) return;
  if (how == WA_CLICKACTIVE) setAway(false);
  const HWND before = exchange(&Attention::active, window);
  if (before == window) return;
  // Noted before the messages below, which may move the focus out of the old window.
  withWindow(before, noteFocus);
  for (const HWND each : {before, window}) withWindow(each, refreshFrame);
  // A menu or drag elsewhere is over, or this window would get no input.
  if (!isOrHolds(window, read(&Attention::grab))) exchange(&Attention::grab, nullptr);
  SendMessageA(before, WM_ACTIVATE, WA_INACTIVE, reinterpret_cast<LPARAM>(window));
  // A procedure may have activated another window. That inner call has then done the rest, so this
  // one must not go on with its own; the tests further down are there for the same reason.
  if (GetActiveWindow() != window) return;
  tellWhetherActive(window, true);
  if (desktop::mode().bitsPerPixel == 8) SendMessageA(window, WM_QUERYNEWPALETTE, 0, 0);
  SendMessageA(window, WM_ACTIVATE, how, reinterpret_cast<LPARAM>(before));
  // While handling WM_ACTIVATE the window may have put the focus on one of its children, and there
  // it stays.
  if (GetActiveWindow() == window && !isOrHolds(window, GetFocus())) moveFocus(window);
  // The window itself has had it now, and its procedure has seen that.
  if (GetActiveWindow() == window && GetFocus() == window)
    moveFocus(withWindow(window, formerFocusOf));
  // Cleared only after the focus has moved, since `regainsFocus` compares with it while the
  // messages are being handled.
  if (GetActiveWindow() == window)
    withWindow(window, [](WindowObject& w) { w.formerFocus = nullptr; });
  settleExposures();
}

void deactivateApplication() {
  // Read first, because activating null wipes it out and WM_ACTIVATEAPP still has to reach this
  // window.
  const HWND before = GetActiveWindow();
  activate(nullptr, WA_ACTIVE);
  tellWhetherActive(before, false);
}

void activateFront() {
  if (const HWND front = withWindow(GetDesktopWindow(), successorOf)) activate(front, WA_ACTIVE);
}

void leaveApplication() {
  // Without an active window the earlier note is kept, so leaving twice doesn't lose the way back.
  if (const HWND active = GetActiveWindow()) exchange(&Attention::left, active);
  deactivateApplication();
  setAway(true);
}

void reactivateApplication() {
  const HWND window = exchange(&Attention::left, nullptr);
  const bool suits = withWindow(
      window, [](WindowObject& w) { return w.has(WS_VISIBLE) && takesInput(w) && !w.ending; });
  // Must come before the next line: while away, nobody is told of becoming active.
  setAway(false);
  tellWhetherActive(GetActiveWindow(), true);
  // Without a window noted on leaving, nothing is activated. One that has since been hidden,
  // disabled or is ending gives way to the front one.
  if (window && !GetActiveWindow()) suits ? activate(window, WA_ACTIVE) : activateFront();
}

void handInputOn(HWND window) {
  if (isOrHolds(window, GetCapture())) ReleaseCapture();
  if (read(&Attention::closing) == window) {
    const auto lock = lockGdi();
    attention().closing = nullptr;
    wakeAllQueues();  // the next one may be another thread's
  }
  // Activation may already have taken the focus elsewhere, so the focus is looked at afterwards: a
  // child passes it to its parent, a top-level window drops it.
  if (GetActiveWindow() == window) activate(withWindow(window, successorOf), WA_ACTIVE);
  if (isOrHolds(window, GetFocus()))
    moveFocus(GetWindowLongA(window, GWL_STYLE) & WS_CHILD ? GetParent(window) : nullptr);
}

HWND GetActiveWindow() { return read(&Attention::active); }

HWND SetActiveWindow(HWND window) {
  const HWND before = GetActiveWindow();
  // Children and windows that are ending are refused; null is let through and leaves no window
  // active.
  if (window && !withWindow(window, [](WindowObject& w) { return w.isTopLevel() && !w.ending; }))
    return nullptr;
  activate(window, WA_ACTIVE);
  return before;
}

bool SetForegroundWindow(HWND window) {
  if (window) SetActiveWindow(window);
  return window && GetActiveWindow() == window;
}

// ---- Focus and capture

HWND GetFocus() { return read(&Attention::focus); }

bool regainsFocus(HWND window) {
  return withWindow(window, [](WindowObject& w) { return topLevelOf(w).formerFocus == w.hwnd(); });
}

HWND SetFocus(HWND window) {
  const HWND before = GetFocus();
  if (window) {
    const HWND top = withWindow(window, [](WindowObject& w) {
      // The desktop has no parent and so can't get the focus.
      return w.parent && takesInput(w) && !w.ending ? topLevelOf(w).hwnd() : nullptr;
    });
    if (!top) return nullptr;
    // Comes before the focus is moved, as activation gives it to a window of its own choice. Its
    // messages may also destroy the target, hence the next test.
    if (top != GetActiveWindow()) activate(top, WA_ACTIVE);
  }
  if (!window || IsWindow(window)) moveFocus(window);
  return before;
}

HWND GetCapture() { return read(&Attention::capture); }

HWND SetCapture(HWND window) {
  if (window && !IsWindow(window)) return nullptr;
  // Exchanged before the message, so the loser already sees the new holder when it asks.
  const HWND before = exchange(&Attention::capture, window);
  if (before != window)
    SendMessageA(before, WM_CAPTURECHANGED, 0, reinterpret_cast<LPARAM>(window));
  return before;
}

bool ReleaseCapture() { return SetCapture(nullptr) != nullptr; }

// ---- Enabling

bool IsWindowEnabled(HWND window) {
  return withWindow(window, [](WindowObject& w) { return !w.has(WS_DISABLED); });
}

bool EnableWindow(HWND window, bool enable) {
  if (!IsWindow(window)) return false;
  const bool wasEnabled = IsWindowEnabled(window);
  // The answer is whether the window was disabled before: false on disabling an enabled one, true
  // on enabling it again.
  if (wasEnabled == enable) return !wasEnabled;
  withWindow(window, [](WindowObject& w) { w.style ^= WS_DISABLED; });
  if (!enable && isOrHolds(window, GetCapture())) ReleaseCapture();
  if (!enable && isOrHolds(window, read(&Attention::grab))) exchange(&Attention::grab, nullptr);
  // Only a child passes activation and focus on; a disabled top-level window stays active.
  if (!enable && GetWindowLongA(window, GWL_STYLE) & WS_CHILD) handInputOn(window);
  SendMessageA(window, WM_ENABLE, enable, 0);
  return !wasEnabled;
}

}  // namespace lumenfold::platform
