// Each thread's queue, and the one queue of what the user has done. Under the GDI lock, unless a
// function says otherwise.
#pragma once

#include <lumenfold/platform/clock.h>

#include <bitset>
#include <deque>

#include "platform/user/windows/window_state.h"

namespace lumenfold::platform {

struct UserDeed;

struct Timer {
  HWND window;
  std::uintptr_t id;
  std::uint32_t period;
  std::uint64_t due;  // milliseconds
  TIMERPROC procedure;
};

/// The system's own timers on any window, with ids that clients hardly take.
enum SystemTimer : std::uintptr_t { menuScrollTimer = 0xFFFC, caretTimer, repeatTimer };

struct ThreadQueue {
  std::deque<MSG> posted;
  std::optional<std::int32_t> exitCode;
  std::vector<Timer> timers;
  bool mayHaveExposures = false;
  WakeEvent wake;

  // As of what the thread has taken
  std::uint32_t time = 0;
  POINT point{}, pressPoint{};
  std::bitset<256> keys;
  int lastKey = 0;         // that went down, the button included
  char lastCharacter = 0;  // of that key
  bool altWasAlone = false;
  bool lateKeysStay = false;  // with their windows

  void noteExposure() {
    if (!std::exchange(mayHaveExposures, true)) wake.signal();
  }
  /// Its messages and timers.
  void forget(HWND window);
};

/// The calling thread's; needs no lock.
const std::shared_ptr<ThreadQueue>& ownQueue();

/// Whoever waits for a message looks again.
void wakeAllQueues();

/// Whoever presses a key or the button in a window that was open before works on. Any other window
/// asks about the closing.
void noteWorkAfterClosing(const UserDeed& press, HWND window);

/// One number from 0xC000 on for each name: registered messages and clipboard formats. Takes the
/// lock.
std::uint32_t numberOfName(const char* name);

/// Which messages somebody asks for.
struct MessageFilter {
  HWND window;
  std::uint32_t first, last;

  bool meets(std::uint32_t from, std::uint32_t to) const {
    return (first == 0 && last == 0) || (first <= to && from <= last);
  }
  bool takes(HWND target, std::uint32_t message) const {
    return meets(message, message) && (!window || window == target || IsChild(window, target));
  }
};

MSG messageOfNow(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam);

// ---- Without the lock

/// The command to the window whose turn it is to close with the desktop.
std::optional<MSG> takeClosing(const MessageFilter& filter, std::uint32_t flags);

/// Turns the user's next deed that concerns the calling thread into its message.
std::optional<MSG> takeInput(const MessageFilter& filter, std::uint32_t flags);

/// Whether the thread has taken a press of the button at this point, and no release yet.
bool isButtonHeldAt(POINT onScreen);
/// Whether nothing else went down while alt was.
bool wasAltPressedAlone();

/// For a click, or a key that a hook uses up. Late keys from before don't go where it puts the
/// focus; nor do those behind it go where a key puts that which still waits.
void noteActingAtOnce(std::uint32_t peekFlags);
/// Of the key in a WM_KEYDOWN that the thread has taken; 0 when it has none.
char characterOf(const MSG& keyDown);
/// True when a keyboard hook has used the key up.
bool runKeyboardHooks(WPARAM key, LPARAM keyData);

/// Waits for any message but WM_QUIT: for loops inside the client's own.
MSG waitForMessage();

/// While it lasts, the thread's characters that were typed before wait.
class TypedBefore {
 public:
  TypedBefore();
  ~TypedBefore();
  TypedBefore(const TypedBefore&) = delete;

 private:
  std::vector<MSG> characters_;
};

/// While it lasts, all mouse and key messages go to the window, which may be hidden.
class InputGrab {
 public:
  explicit InputGrab(HWND window);
  ~InputGrab();
  InputGrab(const InputGrab&) = delete;

  /// Waits for the thread's next message. None when the window is gone or asked to close, or when
  /// it has been disabled or another one activated: then a dialog has taken the input over.
  std::optional<MSG> next() const;
  /// The same for drags. None too when the button went up in the hands of somebody in between.
  std::optional<MSG> nextWhilePressed() const;
  /// False for mouse and key messages, which are the caller's business.
  bool dispatchUnlessInput(const MSG& message) const;
  HWND window() const { return window_; }

 private:
  HWND window_, before_;
  TypedBefore typedBefore_;
};

}  // namespace lumenfold::platform
