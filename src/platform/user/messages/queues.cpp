/*
 * Gives each thread a queue of its own and moves messages through it, from posting to the window
 * procedure. Posted messages wait in a list, whereas quit, paint and timer messages are made only
 * when PeekMessageA finds nothing more urgent. GetMessageA and waitForMessage repeat that search
 * and sleep in between until a timer is due or the queue's wake event is signalled.
 * DispatchMessageA then calls the window or timer procedure, or unpacks a late key, which is a key
 * press posted together with its character and modifiers. The queues are shared between threads
 * and guarded by the GDI lock, so code that adds work for a thread must also wake it.
 */
#include "platform/user/messages/queues.h"

#include <lumenfold/platform/controls.h>

#include <algorithm>

#include "platform/system/sleeping.h"
#include "platform/user/input_state.h"

namespace lumenfold::platform {

const std::shared_ptr<ThreadQueue>& ownQueue() {
  // Made at the thread's first call. Ownership is shared, so a window that holds the queue can
  // outlast the thread.
  static thread_local const auto queue = std::make_shared<ThreadQueue>();
  return queue;
}

// It takes no lock itself, so the caller has to hold the GDI lock.
void ThreadQueue::forget(HWND window) {
  std::erase_if(posted, [window](const MSG& each) { return each.hwnd == window; });
  std::erase_if(timers, [window](const Timer& each) { return each.window == window; });
}

void wakeAllQueues() {
  for (const WindowObject* each : desktopWindow().children) each->queue->wake.signal();
}

// The same name, whatever its case, gives the same number: the first is 0xC000, the next 0xC001,
// up to 0xFFFF. An empty name gives 0, and so does a new one once all 16384 are in use; known
// names are still found then.
std::uint32_t numberOfName(const char* name) {
  constexpr std::uint32_t first = 0xC000, count = 0x4000;
  if (!name || !*name) return 0;
  const auto lock = lockGdi();
  static auto& numbers = *new std::map<std::string, std::uint32_t>;
  const std::string key = withoutCase(name);
  if (numbers.size() == count && !numbers.contains(key)) return 0;
  // For a known name emplace changes nothing and returns the old entry.
  return numbers.emplace(key, first + numbers.size()).first->second;
}

std::uint32_t RegisterWindowMessageA(const char* name) { return numberOfName(name); }

// ---- Sending and posting

LRESULT CallWindowProcA(WNDPROC procedure, HWND window, std::uint32_t message, WPARAM wParam,
                        LPARAM lParam) {
  return procedure ? procedure(window, message, wParam, lParam) : 0;
}

LRESULT SendMessageA(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  // Only the look-up happens inside withWindow. The procedure is called afterwards, in the calling
  // thread, and may itself send messages or destroy the window.
  const WNDPROC procedure = withWindow(window, [](WindowObject& w) { return w.procedure; });
  return CallWindowProcA(procedure, window, message, wParam, lParam);
}

// For callers that hold the GDI lock, as the mouse position is shared.
MSG messageOfNow(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  return {window, message, wParam, lParam, timeGetTime(), input().mouse};
}

bool PostMessageA(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  constexpr std::size_t mostMessages = 10000;
  const auto lock = lockGdi();
  const auto* object = find<WindowObject>(window);
  // A null window means the caller's own queue, but a handle that no longer names a window makes
  // the post fail.
  ThreadQueue* const queue = object ? object->queue.get() : window ? nullptr : ownQueue().get();
  if (!queue || queue->posted.size() >= mostMessages) return false;
  const auto same = [&](const MSG& each) {
    return each.hwnd == window && each.message == message && each.wParam == wParam;
  };
  // These two are not piled up: if the same one is waiting for the window, the post counts as
  // done. lParam is not compared, so the earlier one's stays.
  const bool onlyOnce = message == tickMessage || message == WM_PALETTECHANGED;
  if (onlyOnce && std::ranges::any_of(queue->posted, same)) return true;
  queue->posted.push_back(messageOfNow(window, message, wParam, lParam));
  queue->wake.signal();
  return true;
}

void PostQuitMessage(std::int32_t exitCode) {
  const auto lock = lockGdi();
  // The code is kept apart from the posted messages, so that those already waiting are handled
  // before the quit. A second call replaces the code.
  ownQueue()->exitCode = exitCode;
}

void announcePaletteChange(HWND by) {
  for (const WindowObject* each : desktopWindow().children)
    if (each->hwnd() != by)
      PostMessageA(each->hwnd(), WM_PALETTECHANGED, reinterpret_cast<WPARAM>(by), 0);
}

// ---- Timers

std::uintptr_t SetTimer(HWND window, std::uintptr_t id, std::uint32_t milliseconds,
                        TIMERPROC procedure) {
  return withWindow(window, [&](WindowObject& w) -> std::uintptr_t {
    if (!w.queue) return 0;
    // Setting a timer with the same id again replaces it and starts its period afresh.
    KillTimer(window, id);
    // At least 1, since takeTimer divides by the period.
    const std::uint32_t period = std::max(milliseconds, 1u);
    w.queue->timers.push_back({window, id, period, clockMilliseconds() + period, procedure});
    // The owner may be asleep with a wait worked out before this timer existed.
    w.queue->wake.signal();
    // An id of 0 is reported as 1, as 0 would mean failure.
    return id ? id : 1;
  });
}

bool KillTimer(HWND window, std::uintptr_t id) {
  return withWindow(window, [&](WindowObject& w) {
    const auto meant = [&](const Timer& each) { return each.window == window && each.id == id; };
    return w.queue && std::erase_if(w.queue->timers, meant) > 0;
  });
}

// ---- Taking

namespace {

std::optional<MSG> takePosted(const MessageFilter& filter, std::uint32_t flags) {
  const auto lock = lockGdi();
  auto& posted = ownQueue()->posted;
  // The first match is taken, and messages that are passed over keep their place for a later call.
  const auto place = std::ranges::find_if(posted, [&](const MSG& each) {
    return filter.takes(each.hwnd, each.message) &&
           !(flags & peekPastQuit && each.message == WM_QUIT) &&
           !(flags & peekPastCharacters &&
             (each.message == WM_CHAR || each.message == lateKeyMessage));
  });
  if (place == posted.end()) return std::nullopt;
  const MSG message = *place;
  if (flags & PM_REMOVE) posted.erase(place);
  return message;
}

std::optional<MSG> takeQuit(bool remove) {
  const auto lock = lockGdi();
  auto& code = ownQueue()->exitCode;
  if (!code) return std::nullopt;
  const MSG message = messageOfNow(nullptr, WM_QUIT, static_cast<WPARAM>(*code), 0);
  if (remove) code.reset();
  return message;
}

/// The message comes again until the window is valid.
std::optional<MSG> takePaint(const MessageFilter& filter, bool remove) {
  if (!filter.meets(WM_PAINT, WM_PAINT)) return std::nullopt;
  const auto lock = lockGdi();
  for (WindowObject* each : paintOrder(desktopWindow())) {
    // Taking the message clears paintDue but not the update region, which is why an unpainted
    // window is found again.
    const bool due = each->paintDue || each->update.kind() != NULLREGION;
    if (!due || each->queue != ownQueue() || !filter.takes(each->hwnd(), WM_PAINT)) continue;
    if (remove) each->paintDue = false;
    return messageOfNow(each->hwnd(), WM_PAINT, 0, 0);
  }
  return std::nullopt;
}

/// The one that is longest overdue. Periods that nobody has looked at are not made up for.
std::optional<MSG> takeTimer(const MessageFilter& filter, bool remove) {
  const auto lock = lockGdi();
  const std::uint64_t now = clockMilliseconds();
  Timer* first = nullptr;
  for (Timer& each : ownQueue()->timers)
    if (each.due <= now && filter.takes(each.window, WM_TIMER) && (!first || each.due < first->due))
      first = &each;
  if (!first) return std::nullopt;
  // The next time stays on the timer's own beat: due at 1000 with a period of 100 and taken at
  // 1250, it is next due at 1250 + 100 - 50 = 1300. The beats at 1100 and 1200 are dropped.
  if (remove) first->due = now + first->period - (now - first->due) % first->period;
  return messageOfNow(first->window, WM_TIMER, first->id, 0);
}

std::uint32_t timeToNextTimer(const MessageFilter& filter) {
  const auto lock = lockGdi();
  const std::uint64_t now = clockMilliseconds();
  std::uint64_t time = WakeEvent::untilSignalled;
  // An overdue timer gives 0, as its time is first raised to now; otherwise the subtraction would
  // wrap round. Without a timer that fits the filter, the wait lasts until a signal.
  for (const Timer& each : ownQueue()->timers)
    if (filter.takes(each.window, WM_TIMER)) time = std::min(time, std::max(each.due, now) - now);
  return static_cast<std::uint32_t>(time);
}

/// A script only acts when it is asked, and a stopped clock only moves for those who sleep.
void waitForChange(const MessageFilter& filter) {
  constexpr std::uint32_t scriptPause = 10;
  const std::uint32_t time = timeToNextTimer(filter);
  // With a script the sleep is 10 ms at most, even without a timer, so that PeekMessageA soon runs
  // the script again.
  if (hasInputScript()) return sleepOnClock(std::min(time, scriptPause));
  // Without a timer to sleep towards, a stopped clock makes no difference, and the thread waits
  // for a signal like any other.
  if (clockIsStopped() && time != WakeEvent::untilSignalled) return sleepOnClock(time);
  runSleep([time] { ownQueue()->wake.wait(time); });
}

}  // namespace

bool PeekMessageA(MSG* out, HWND window, std::uint32_t first, std::uint32_t last,
                  std::uint32_t flags) {
  runInputScript();
  settleExposures();
  const MessageFilter filter{window, first, last};
  const bool remove = flags & PM_REMOVE, pastQuit = flags & peekPastQuit;
  // The order is the rule of precedence: posted messages, closing, input, quit, paint, timers.
  // Each step takes the lock for itself, since takeInput calls window procedures on the way.
  std::optional<MSG> found = takePosted(filter, flags);
  if (!found) found = takeClosing(filter, flags);
  if (!found) found = takeInput(filter, flags);
  if (!found && !pastQuit && filter.takes(nullptr, WM_QUIT)) found = takeQuit(remove);
  if (!found) found = takePaint(filter, remove);
  if (!found) found = takeTimer(filter, remove);
  if (!found) return false;
  *out = *found;
  const auto lock = lockGdi();
  // Kept for GetMessageTime and GetMessagePos, even when the message was only looked at.
  ownQueue()->time = found->time;
  ownQueue()->point = found->pt;
  return true;
}

bool GetMessageA(MSG* out, HWND window, std::uint32_t first, std::uint32_t last) {
  while (!PeekMessageA(out, window, first, last, PM_REMOVE)) {
    // A quit ends the wait even if the filter leaves it out; without this, a loop that asks for
    // one window only would sleep on.
    if (const std::optional<MSG> quit = takeQuit(true)) {  // whatever was asked for
      *out = *quit;
      break;
    }
    waitForChange({window, first, last});
  }
  return out->message != WM_QUIT;
}

// A quit is left in the queue for the loop outside, so this waits on until another message comes.
MSG waitForMessage() {
  MSG message;
  while (!PeekMessageA(&message, nullptr, 0, 0, PM_REMOVE | peekPastQuit)) waitForChange({});
  return message;
}

// ---- Late keys. Above a key's own data, lParam has its character, the modifier keys that were
// held with it, and whether it stays with its window.

static constexpr std::int32_t modifierKeys[] = {VK_SHIFT, VK_CONTROL, VK_MENU};
// The low 32 bits are the key's own data and the next 8 the character. A modifier's bit is 40 plus
// its key code: Shift, 16, has bit 56, Ctrl bit 57 and Alt bit 58, all below the mark in bit 62.
static constexpr int characterBit = 32, modifierBits = 40;
static constexpr LPARAM staysWithWindow = LPARAM{1} << 62;

bool postLateKey(const MSG& message) {
  const auto lock = lockGdi();
  // The unsigned byte keeps a character above 127 from spreading over the higher bits.
  const LPARAM character = static_cast<std::uint8_t>(characterOf(message));
  LPARAM data = static_cast<std::uint32_t>(message.lParam) | character << characterBit |
                (ownQueue()->lateKeysStay ? staysWithWindow : 0);
  for (const std::int32_t key : modifierKeys)
    data |= LPARAM{GetKeyState(key) < 0} << (modifierBits + key);
  return PostMessageA(message.hwnd, lateKeyMessage, message.wParam, data);
}

void noteActingAtOnce(std::uint32_t peekFlags) {
  const auto lock = lockGdi();
  // The flags decide about late keys still to come; those already waiting are bound to their
  // window in either case.
  ownQueue()->lateKeysStay = peekFlags & peekPastCharacters;
  for (MSG& each : ownQueue()->posted)
    if (each.message == lateKeyMessage) each.lParam |= staysWithWindow;
}

void letLateKeysFollowFocus() {
  const auto lock = lockGdi();
  // Applies to keys posted from now on; those already marked keep their mark.
  ownQueue()->lateKeysStay = false;
}

/// A command may have given a "Stop" the focus meanwhile, or nobody, as it dimmed the field: then
/// that keeps what is typed.
static HWND receiverOfLateKey(const MSG& message) {
  constexpr LRESULT pushButton = DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON;
  const HWND focus = GetFocus(), top = topLevelWindow(message.hwnd);
  const bool isDimmed = !IsWindowEnabled(message.hwnd) || !IsWindowVisible(message.hwnd);
  // The key follows the focus only within the same top-level window. The question to the focused
  // window comes last, so it is sent only when all else allows the move.
  const bool hasMovedOn = topLevelWindow(focus) == top && !(message.lParam & staysWithWindow) &&
                          !(focus == top && isDimmed) &&
                          !(SendMessageA(focus, WM_GETDLGCODE, 0, 0) & pushButton);
  return hasMovedOn ? focus : message.hwnd;
}

static LRESULT sendLateKey(const MSG& message) {
  // The procedures must see the modifiers as they were when the key was pressed. So the thread's
  // keys are exchanged for the length of the call and then put back.
  std::uint8_t now[256], then[256];
  GetKeyboardState(now);
  std::ranges::copy(now, then);
  for (const std::int32_t key : modifierKeys)
    then[key] = message.lParam >> (modifierBits + key) & 1 ? keyIsDown : 0;
  SetKeyboardState(then);
  const HWND window = receiverOfLateKey(message);
  // Cuts off the character and the modifiers, which are of no concern to the window.
  const auto data = static_cast<std::uint32_t>(message.lParam);
  const LRESULT result = SendMessageA(window, WM_KEYDOWN, message.wParam, data);
  const auto character = static_cast<std::uint8_t>(message.lParam >> characterBit);
  if (character != 0) SendMessageA(window, WM_CHAR, character, data);
  SetKeyboardState(now);
  // Whoever had the focus then has seen it go up.
  if (window != message.hwnd && !now[message.wParam & 0xFF])
    SendMessageA(window, WM_KEYUP, message.wParam, data | keyGoesUp);
  return result;
}

/// A timer's procedure is looked up here, never taken from the message.
LRESULT DispatchMessageA(const MSG* message) {
  if (message->message == lateKeyMessage) return sendLateKey(*message);
  const TIMERPROC procedure = withWindow(message->hwnd, [message](WindowObject& w) -> TIMERPROC {
    if (message->message != WM_TIMER || !w.queue) return nullptr;
    for (const Timer& each : w.queue->timers)
      if (each.window == message->hwnd && each.id == message->wParam) return each.procedure;
    return nullptr;
  });
  // Also the way for a WM_TIMER whose timer has no procedure or has been stopped since: the window
  // gets the message itself.
  if (!procedure)
    return SendMessageA(message->hwnd, message->message, message->wParam, message->lParam);
  procedure(message->hwnd, WM_TIMER, message->wParam, message->time);
  return 0;
}

std::uint32_t GetMessageTime() {
  const auto lock = lockGdi();
  return ownQueue()->time;
}

std::uint32_t GetMessagePos() {
  const auto lock = lockGdi();
  // The low half is x and the high half y, 16 bits each, so a caller must read them as signed to
  // get negative positions right.
  return MAKELONG(ownQueue()->point.x, ownQueue()->point.y);
}

}  // namespace lumenfold::platform
