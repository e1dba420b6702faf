// The queues of events, and the ways to take from them.

#include <lumenfold/platform/controls.h>
#include <lumenfold/threads.h>

#include <bit>

#include "frame/globals.h"
#include "frame/hooks.h"
#include "frame/system_services.h"
#include "frame/threads/library_lock.h"
#include "toolbox/events/events.h"
#include "toolbox/idle_operations.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

using namespace platform;

namespace {

// Keeps waiting events in two queues of sixteen slots, activations in one and mouse, key and
// application events in the other, and serves the operations that post, take, await and flush
// them. Updates are never queued: findEvent makes one up from the window list when neither queue
// has an answer. Taking an event also lets native messages through, which is how the queues fill
// while a client asks for events. How far typed characters may go then depends on the counts that
// each queued press was stamped with. The queues have to be open before anything is posted.
constexpr bool asksFor(std::uint16_t mask, std::uint16_t kind) {
  return kind < 16 && mask >> kind & 1;
}

/// Its elements stay where they are, for EventPost hands them out. The header's flags say which are
/// in use.
class EventQueue {
 public:
  void open() { InitQueueHeader(&header); }
  void close() { CloseQueueHeader(&header); }

  /// The oldest one makes room.
  QueuedEvent& add(const ToolboxEvent& event, std::uint64_t charactersTyped = 0) {
    if (used() == 0xFFFF) remove(first());
    // The lowest clear bit is the free slot: with slots 0, 1 and 3 in use the flags are 0b1011,
    // which gives 2. A full queue would give 16, past the last slot, so the line above has to make
    // room first.
    const int slot = std::countr_one(used());
    header.flags = static_cast<std::int16_t>(used() | 1 << slot);
    slots_[slot].event = event;
    slots_[slot].charactersTyped = charactersTyped;
    EnqueueElement(&slots_[slot], &header);
    return slots_[slot];
  }

  // Searches from the head of the queue and writes out only when something suits. Without take the
  // queue and charactersDue stay as they were, so the same event is found again.
  bool find(std::uint16_t mask, bool take, ToolboxEvent* out) {
    Slot* each = first();
    while (each && !asksFor(mask, each->event.what)) each = next(each);
    if (!each) return false;
    *out = each->event;
    if (take) charactersDue = each->charactersTyped;
    if (take) remove(each);
    return true;
  }

  /// Whether a key or the button has gone down that the client hasn't heard of.
  bool holdsPress(std::uint16_t mask) const {
    constexpr std::uint16_t presses =
        eventMask::mouseDown | eventMask::keyDown | eventMask::autoKey;
    Slot* each = first();
    // A count of 0 marks an event that a client has posted. It holds nothing back, as no typed
    // characters belong to it.
    while (each && !(each->charactersTyped && asksFor(mask & presses, each->event.what)))
      each = next(each);
    return each;
  }

  template <typename Condition>
  void removeIf(Condition condition) {
    for (Slot* each = first(); each; each = next(each))  // an element keeps its link
      if (condition(each->event)) remove(each);
  }

  QueueHeader header{};
  std::uint64_t charactersDue = 0;  // those of the event that was taken last

 private:
  struct Slot : QueuedEvent {
    std::uint64_t charactersTyped;  // until it came, its own included; 0: a client has posted it
  };

  // The header's flags are signed. Without the cast slot 15 would make them negative, and a full
  // queue would compare as -1 and not as 0xFFFF.
  std::uint16_t used() const { return static_cast<std::uint16_t>(header.flags); }
  Slot* first() const { return static_cast<Slot*>(header.first); }
  static Slot* next(const Slot* each) { return static_cast<Slot*>(each->link); }
  // The distance from the start of the array is the slot's number, so the element must be one of
  // this queue's own. Its contents stay until add uses the slot again, and a pointer handed out by
  // EventPost then shows another event.
  void remove(Slot* element) {
    DequeueElement(element, &header);
    header.flags = static_cast<std::int16_t>(used() & ~(1 << (element - slots_)));
  }

  Slot slots_[16]{};
};

EventQueue mainQueue, activations;

// ---- Posting

/// Null for the kinds that are never queued.
EventQueue* queueFor(std::uint16_t kind) {
  // Activations have a queue of their own so that findEvent can give them out before any input,
  // however late they came.
  if (kind == activateEvent) return &activations;
  const bool isInput = kind >= mouseDownEvent && kind <= autoKeyEvent;
  return isInput || kind == applicationEvent ? &mainQueue : nullptr;
}

// Returns 1 for a kind that is never queued, and leaves element alone then. The pointer it gives
// out leads into the queue itself and is no copy.
std::int16_t post(std::uint16_t what, Word message, QueuedEvent** element) {
  EventQueue* queue = queueFor(what);
  if (!queue) return 1;
  ToolboxEvent event = eventOfNow(what, message);
  // An activation posted for any window but the front one goes without the flag, and so reads as a
  // deactivation.
  if (what == activateEvent && event.window() == GetFrontWindow())
    event.modifiers |= eventModifier::activating;
  QueuedEvent& queued = queue->add(event);
  if (element) *element = &queued;
  return 0;
}

std::int16_t postPlain(std::uint16_t what, Word message) { return post(what, message, nullptr); }

// ---- Taking

ToolboxWindow* firstWindowToUpdate() {
  // Nothing here empties the region, so the same window is found with each call until its update
  // region has been emptied elsewhere.
  ToolboxWindow* each = globals().windowList;
  while (each && RegionIsEmpty(each->updateRegion)) each = each->next;
  return each;
}

bool namesGoneWindow(const ToolboxEvent& event) {
  return (event.what == activateEvent || event.what == updateEvent) &&
         !listedWindow(event.window());
}

bool findEvent(std::uint16_t mask, bool take, ToolboxEvent* out) {
  // Windows may have gone since their activation was queued. This comes before the search, so that
  // the client gets no pointer to one of them.
  activations.removeIf(namesGoneWindow);
  // The order is the priority: activations, then input and application events, then updates, then
  // the null event. Out is filled in even when the result is false.
  if (activations.find(mask & eventMask::activate, take, out) || mainQueue.find(mask, take, out))
    return true;
  const ToolboxWindow* stale = mask & eventMask::update ? firstWindowToUpdate() : nullptr;
  *out = eventOfNow(stale ? updateEvent : nullEvent, toWord(stale));
  return stale;
}

/// A person's deeds have their effects in his order: behind a key or click that the client deals
/// with now or next, only the characters are dispatched that came before it, or with it.
void pumpBehind(const ToolboxEvent& event, std::uint16_t mask) {
  const bool isInput = event.what >= mouseDownEvent && event.what <= autoKeyEvent;
  // With 2 characters dispatched, 5 typed and a key stamped with 4, the third and fourth go out
  // now and the fifth stays behind the key. If any went out, that is all the pumping for this
  // call.
  if (isInput && dispatchCharacters(mainQueue.charactersDue)) return;
  const bool isNext = event.what != nullEvent && event.what != updateEvent;
  // The client gets that press with its next call. A message pumped now could overtake it.
  if (isNext && mainQueue.holdsPress(mask)) return;
  if (isInput && mainQueue.charactersDue && characters.dispatched < characters.typed) return;
  // Behind a press that came from a message, characters and commands to close stay where they are,
  // for they came later. An event that a client has posted, or none, holds nothing back.
  const bool isForPress = isInput && mainQueue.charactersDue;
  pumpMessage(!isForPress, !isForPress);
}

/// A message, and whoever works while the pump sleeps, may end the event's window.
bool stillCounts(bool found, ToolboxEvent* event) {
  if (!found || !namesGoneWindow(*event)) return found;
  *event = eventOfNow(nullEvent, 0);
  return false;
}

/// What the client works on between two calls that take an event.
ToolboxEvent taken;

bool getNext(std::uint16_t mask, ToolboxEvent* out) {
  // Emptied before the pump runs, so that window code called from there asks the keyboard for its
  // modifiers and not the event of the call before.
  taken = {};
  bool found = findEvent(mask, true, out);
  pumpBehind(*out, mask);
  found = stillCounts(found, out);
  taken = *out;
  return found;
}

void yield() {
  const WaitScope waits;
  YieldTimeSlice();
}

// Tries at least once, even with 0 ticks. The unsigned difference survives a wrap of the counter:
// from 0xFFFFFFF0 to 0x10 it is 32.
bool waitNext(std::uint16_t mask, ToolboxEvent* out, std::uint32_t ticks, ScanRegion**) {
  const std::uint32_t start = GetTickCount60();
  do {
    if (getNext(mask, out)) return true;
    yield();
  } while (GetTickCount60() - start < ticks);
  out->what = nullEvent;
  out->when = 0;
  return false;
}

/// Any message of a button counts as a mouse-down, and any of a key but its release as a key-down.
bool peekNativeInput(std::uint16_t mask, ToolboxEvent* out) {
  MSG message;
  const auto waits = [&](std::uint16_t bit, std::uint32_t first, std::uint32_t last) {
    return mask & bit && PeekMessageA(&message, nullptr, first, last, PM_NOREMOVE);
  };
  // The message stays in the queue for whoever pumps it later. The three ranges for keys leave
  // gaps at WM_KEYUP and WM_SYSKEYUP, so a release isn't taken for a press.
  if (waits(eventMask::mouseDown, WM_LBUTTONDOWN, WM_MBUTTONDBLCLK)) {
    *out = {mouseDownEvent, 0, ticksAt(message.time), toPoint(message.pt)};
  } else if (waits(eventMask::keyDown, WM_KEYDOWN, WM_KEYDOWN) ||
             waits(eventMask::keyDown, WM_CHAR, WM_SYSKEYDOWN) ||
             waits(eventMask::keyDown, WM_SYSCHAR, WM_KEYLAST)) {
    *out = {keyDownEvent, translateVirtualKey(message.wParam), ticksAt(message.time),
            toPoint(message.pt)};
  } else {
    *out = eventOfNow(nullEvent, 0);
  }
  out->modifiers = messageModifierKeys();
  return out->what != nullEvent;
}

bool available(std::uint16_t mask, ToolboxEvent* out) {
  return platformGlue().frameCreated ? findEvent(mask, false, out) : peekNativeInput(mask, out);
}

bool availableNative(std::uint16_t mask, ToolboxEvent* out) {
  const bool found = peekNativeInput(mask, out);
  if (!platformGlue().frameCreated) return found;
  // The library's queues are asked only when no native input waits, as findEvent would overwrite
  // what has been found.
  const bool waits = found || findEvent(mask, false, out);
  // Commands to close wait as clicks. A key may wait for ever where nobody takes keys.
  pumpMessage(!mainQueue.holdsPress(eventMask::all), !mainQueue.holdsPress(eventMask::mouseDown));
  return stillCounts(waits, out);
}

// Clears the library's queue first and then the native one, where each message number is peeked
// until none is left. Activations stay queued.
void throwAway(std::uint16_t flushed, std::uint32_t peekFlags) {
  constexpr std::uint16_t keyPresses = eventMask::keyDown | eventMask::autoKey;
  constexpr std::pair<std::uint32_t, std::uint16_t> messages[] = {
      {WM_LBUTTONDOWN, eventMask::mouseDown},
      {WM_RBUTTONDOWN, eventMask::mouseDown},
      {WM_MBUTTONDOWN, eventMask::mouseDown},
      {WM_LBUTTONDBLCLK, eventMask::mouseDown},
      {WM_RBUTTONDBLCLK, eventMask::mouseDown},
      {WM_LBUTTONUP, eventMask::mouseUp},
      {WM_RBUTTONUP, eventMask::mouseUp},
      {WM_MBUTTONUP, eventMask::mouseUp},
      {WM_KEYDOWN, keyPresses},
      {WM_SYSKEYDOWN, keyPresses},
      {WM_KEYUP, eventMask::keyUp},
      {WM_SYSKEYUP, eventMask::keyUp}};
  // Has to be asked before the removal below, which takes away the very presses it looks for. What
  // is thrown away behind them still counts as dispatched, or later events would wait for
  // characters that never come.
  const bool dropsTyping = mainQueue.holdsPress(flushed & keyPresses);
  mainQueue.removeIf([flushed](const ToolboxEvent& each) {
    // Application events go only when the mask is exactly that of all events. A narrower one
    // leaves them, even if it names their kind.
    return flushed == eventMask::all ||
           (each.what != applicationEvent && asksFor(flushed, each.what));
  });
  MSG message;
  for (const auto& [number, kinds] : messages)
    while (flushed & kinds &&
           PeekMessageA(&message, nullptr, number, number, PM_REMOVE | peekFlags))
      continue;
  // What was typed behind such a key was meant for what it would have done.
  while (dropsTyping && PeekMessageA(&message, nullptr, WM_CHAR, lateKeyMessage, PM_REMOVE))
    ++characters.dispatched;
}

// Kinds in stopMask are kept wherever they stand: mask 0x0A with stopMask 0x08 flushes only 0x02.
void flush(std::uint16_t mask, std::uint16_t stopMask) {
  throwAway(static_cast<std::uint16_t>(mask & ~stopMask), 0);
}

// ---- Settings

std::int32_t getCaretBlinkTime() { return globals().caretBlinkTime; }
std::int32_t getDoubleClickTime() { return globals().doubleClickTime; }
QueueHeader* getEventQueue() { return &globals().eventQueue; }
void setEventMask(std::uint16_t mask) { globals().eventMask = static_cast<std::int16_t>(mask); }

constexpr Implementation operations[] = {
    implements<EventPost, post>(),
    implements<EventPostPlain, postPlain>(),
    implements<EventGetNext, getNext>(),
    implements<EventGetNext17, getNext>(),
    implements<EventWaitNext, waitNext>(),
    implements<EventAvailable, available>(),
    implements<EventAvailableNative, availableNative>(),
    implements<EventFlush, flush>(),
    implements<EventYield, yield>(),
    implements<GetCaretBlinkTime, getCaretBlinkTime>(),
    implements<GetDoubleClickTime, getDoubleClickTime>(),
    implements<GetDoubleClickTime23, getDoubleClickTime>(),
    implements<GetEventQueue, getEventQueue>(),
    implements<SetEventMask, setEventMask>(),
};
const OperationList eventOperations{operations};
const OperationList idleEventOperations{idleOperations<0x0e, 6, 19, 21>};

}  // namespace

ToolboxEvent eventOfNow(std::uint16_t what, Word message) {
  return {what, message, GetTickCount60(), mouseOnScreen(), currentModifierKeys()};
}

void throwAwayInput() {
  throwAway(eventMask::mouseDown | eventMask::mouseUp | eventMask::keyDown, peekPastHooks);
}

// Once one is found the condition refuses all others, so exactly one leaves the queue and suits
// isn't asked again. Out is written only then, and charactersDue isn't touched.
bool takeKeyEvent(bool (*suits)(const ToolboxEvent*), ToolboxEvent* out) {
  bool found = false;
  mainQueue.removeIf([&](const ToolboxEvent& each) {
    if (found || !suits(&each)) return false;
    *out = each;
    return found = true;
  });
  return found;
}

std::uint16_t modifiersOfTakenKey() {
  if (taken.what == keyDownEvent || taken.what == autoKeyEvent) return taken.modifiers;
  return (isKeyCodeDown(keyCode::shift) ? eventModifier::shift : 0) |
         (isKeyCodeDown(keyCode::controlWithAlt) ? eventModifier::controlWithAlt : 0);
}

// Stamps the event with the characters typed so far. The count starts at 1, so the stamp is never
// the 0 of a client's own event. Kinds without a queue are dropped.
void postTranslatedEvent(const ToolboxEvent& event) {
  if (EventQueue* queue = queueFor(event.what)) queue->add(event, characters.typed);
}

void startEventManager() {
  constexpr std::int32_t usualInterval = 32;
  mainQueue.open();
  activations.open();
  LibraryGlobalBlock& all = globals();
  all.eventMask = 0;
  all.doubleClickTime = all.caretBlinkTime = usualInterval;
  all.eventQueue = mainQueue.header;
  // Set last, when the queues can take what the pumped messages post.
  hooks::pumpMessages = PumpOneMessage;
}

void stopEventManager() {
  // Goes first, so that the hook pumps no message into a queue that has been closed.
  hooks::pumpMessages = nullptr;
  mainQueue.close();
  activations.close();
}

}  // namespace lumenfold
