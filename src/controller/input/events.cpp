// Events become actions; keys, and clicks in the movie.

#include "toolbox/events/events.h"

#include <lumenfold/display.h>
#include <lumenfold/movie_display.h>

#include "controller/bar/bar.h"
#include "controller/editing/dragging.h"
#include "controller/input/input.h"
#include "controller/placing.h"
#include "controller/playback.h"
#include "controller/wired/wired.h"
#include "frame/threads/library_lock.h"
#include "toolbox/windows/native_geometry.h"

namespace lumenfold::controller {
namespace {

using namespace eventModifier;

// While the menu names an edit by its modifiers, events must not replace them, or the edit chosen
// would differ from its text.
void noteModifiers(Controller& c, std::uint32_t modifiers) {
  if (!c.editing.namedInMenu) c.editing.modifiers = modifiers;
}

bool routeMouseDown(Controller& c, const ToolboxEvent& event) {
  ToolboxWindow* window = nullptr;
  const std::int16_t part = FindWindowAtPoint(event.where, &window);
  // A press outside the menu bar ends the menu's hold. One inside stores its modifiers, so they
  // are there when the menu is set up.
  if (part != inMenuBar) c.editing.namedInMenu = false;
  noteModifiers(c, part == inMenuBar ? event.modifiers : 0);
  // Only parts strictly between the menu bar and the close box go on as clicks. The point is still
  // in screen coordinates and is turned into the window's for the call.
  if (!window || part <= inMenuBar || part >= inCloseBox) return false;
  const WaitScope waits;
  return MovieControllerClick(c.target, window, localIn(window, event.where), event.when,
                              event.modifiers);
}

// ---- Clicks in the movie -----------------------------------------------------------------------

/// True when the mouse was released on it.
bool trackBadge(Controller& c, PointVH point) {
  const DrawingPort* const window = c.display.window;
  const Region shape = badgeRegion(c, c.part(badge));
  bool inverted = false;
  // Inverting twice restores the pixels, so it draws only when the state changes. Nothing is drawn
  // once the display has another window, though inverted still follows the mouse.
  const auto show = [&](bool inside) {
    if (std::exchange(inverted, inside) == inside || c.display.window != window) return;
    const Painting painting(c.display.window, c.display.controllerClip);
    InvertRegion(shape);
  };
  for (;; point = mouseIn(c.display.window)) {
    show(isInside(point, c.part(badge)));
    onIdle(c);
    if (!isHeld(c)) break;
  }
  // Read before show(false), which clears inverted.
  const bool inside = inverted;
  show(false);
  return inside;
}

bool clickInBadge(Controller& c, PointVH point) {
  if (!isAllowed(c, action::badgeClick)) return false;
  // A release off the badge still counts as handled, so the click doesn't start or stop the movie.
  if (!trackBadge(c, point)) return true;
  c.lastClickTick.reset();
  MovieControllerSetVisible(c.target, true);
  return true;
}

// A first click stops the movie and may become a drag; a second, soon and near enough, plays it.
void startOrStop(Controller& c, const ToolboxEvent& event) {
  constexpr int farthestSecondClick = 5;
  const PointVH last = std::exchange(c.lastClickPoint, event.where);
  const auto doubleClickTicks = static_cast<std::uint32_t>(GetDoubleClickTime());
  if (!c.lastClickTick || event.when - *c.lastClickTick >= doubleClickTicks) {
    // A click that stops a playing movie isn't remembered, so the next one counts as a first click
    // and can't start it again at once.
    c.lastClickTick = isPlaying(c) ? std::nullopt : std::optional(event.when);
    stop(c);
    return dragOut(c, event);
  }
  const std::int64_t dh = event.where.h - last.h, dv = event.where.v - last.v;
  // Squares are compared, so no root is needed: 3 across and 4 down make 25, which is too far,
  // while 3 and 3 make 18 and pass.
  if (dh * dh + dv * dv >= farthestSecondClick * farthestSecondClick) return;
  c.lastClickTick.reset();
  perform(c, action::prerollAndPlay, Word{preferredRate(c)} * (event.modifiers & shift ? -1 : 1));
}

bool clickInMovie(Controller& c, const ToolboxEvent& event) {
  if (!c.movie) return false;
  if (c.display.badgeShown && isInside(event.where, c.part(badge)))
    return clickInBadge(c, event.where);
  if (!MoviePointInMovie(c.movie, event.where)) return false;
  // The filter gets a copy it may change. If it turns the event into another type, the click ends
  // here; otherwise the steps below use the point and modifiers it left.
  ToolboxEvent offered = event;
  if (perform(c, action::movieClick, &offered) || offered.what != mouseDownEvent) return true;
  if (pressWiredObject(c, offered.where)) {
    // A click on a wired object must not pair with a later one as a double click.
    c.lastClickTick.reset();
  } else {
    startOrStop(c, offered);
  }
  return true;
}

// ---- Keys --------------------------------------------------------------------------------------

void togglePlay(Controller& c, std::uint16_t modifiers) {
  // Asked before anything changes; a rate of 0 stops the movie.
  const bool starts = !isPlaying(c);
  if (starts && modifiers & shift) anchorSelection(c);
  perform(c, action::prerollAndPlay, starts ? preferredRate(c) : 0);
}

// With control the arrow plays in its direction, with controlWithAlt alone it goes to the next
// landmark, and otherwise it steps. Shift with controlWithAlt therefore steps, with both flags
// set.
void moveByKey(Controller& c, int direction, std::uint16_t modifiers) {
  if (modifiers & control) {
    if (modifiers & shift) anchorSelection(c);
    perform(c, action::prerollAndPlay, Word{preferredRate(c)} * direction);
  } else if (modifiers & controlWithAlt && !(modifiers & shift)) {
    goTo(c, nextLandmark(c, direction));
  } else {
    c.selecting.stepExtends = modifiers & shift;
    c.selecting.stepRestarts = modifiers & controlWithAlt;
    perform(c, action::step, direction);
    // The idle turn runs while the flags still stand, so what it brings up to date belongs to this
    // step.
    onIdle(c);
    c.selecting.stepExtends = c.selecting.stepRestarts = false;
  }
}

void changeVolume(Controller& c, int direction, std::uint16_t modifiers) {
  constexpr int notch = 64;
  // A press changes the volume by 64, or by 4096 with controlWithAlt. Going down from 40 would
  // give -24, which the clamp turns into 0.
  const int change = direction * notch * (modifiers & controlWithAlt ? notch : 1);
  if (c.movie)
    perform(c, action::setVolume, std::clamp(volumeOf(c) + change, 0, loudestVolume(modifiers)));
}

}  // namespace

// Reads the keys as they are now, where an event tells how they were when it arose.
std::uint16_t currentModifiers() {
  KeyMap keys = {};
  GetModifierKeyMap(&keys);
  return (keys.isDown(keyCode::shift) ? shift : 0) | (keys.isDown(keyCode::control) ? control : 0) |
         (keys.isDown(keyCode::controlWithAlt) ? controlWithAlt : 0) |
         (keys.isDown(keyCode::alt) ? alt : 0);
}

PointVH mouseIn(DrawingPort* window) {
  return window ? localIn(window, followedMouse()) : PointVH{};  // null once the player is closed
}

// Once the button is up, the earlier modifiers stand, so letting go of a key after the mouse
// changes nothing.
std::uint16_t heldModifiers(std::uint16_t before) {
  return PollMouseButton() ? currentModifiers() : before;
}

// Follows the press that handleMouseDown numbered. The closed test ends tracking loops whose
// controller was closed by an action or idle turn inside them.
bool isHeld(const Controller& c) { return isMouseStillHeld(c.bar.followedPress) && !c.closed; }

bool handleEvent(Controller& c, const ToolboxEvent* event) {
  // A new key press ends the menu's hold on the modifiers; a repeated one does not.
  if (event->what == keyDownEvent) c.editing.namedInMenu = false;
  noteModifiers(c, 0);
  switch (event->what) {
    case nullEvent: {
      const bool handled = perform(c, action::idle, event->message);
      // Noted after the idle action, over the 0 stored above. They wait for an edit chosen next:
      // shift held during idling makes a paste replace.
      noteModifiers(c, event->modifiers);
      return handled;
    }
    case mouseDownEvent:
      return routeMouseDown(c, *event);
    case mouseUpEvent:
      releaseWiredObject(c, event->where);
      return false;
    case keyDownEvent:
    case autoKeyEvent:
      // Only the low byte of the message is the character.
      return MovieControllerKey(c.target, static_cast<std::uint8_t>(event->message),
                                event->modifiers);
    case updateEvent:
      return updateWindow(c, event->window());
    case activateEvent:
      MovieControllerActivate(c.target, event->window(), event->modifiers & activating);
      return false;
    case applicationEvent:
      // The top byte tells which application event it is, and the lowest bit tells resuming from
      // suspending.
      if (event->message >> 24 != applicationSuspended >> 24) return false;
      return perform(c, event->message & 1 ? action::resume : action::suspend);
    default:
      return false;
  }
}

std::int32_t onDraw(Controller& c, DrawingPort* window) {
  perform(c, action::draw, window);
  return noError;
}

std::int32_t onActivate(Controller& c, DrawingPort* window, bool activates) {
  // The display's window has no say here unless it also holds the bar.
  if (window == c.bar.window) perform(c, activates ? action::activate : action::deactivate);
  return noError;
}

std::int32_t onIdle(Controller& c) {
  perform(c, action::idle, currentModifiers());
  return noError;
}

bool onKey(Controller& c, std::uint8_t character, std::uint32_t modifiers) {
  // The action takes a whole event, so one is built with no time and no place; handleKey needs
  // only the character and modifiers.
  ToolboxEvent event{keyDownEvent, character, 0, {}, static_cast<std::uint16_t>(modifiers)};
  return perform(c, action::key, &event);
}

bool onClick(Controller& c, DrawingPort* window, PointVH where, std::uint32_t when,
             std::uint32_t modifiers) {
  CycleScreenAccess(window);
  // The window travels in the message field, where handleMouseDown reads it back.
  ToolboxEvent event{mouseDownEvent, toWord(window), when, where,
                     static_cast<std::uint16_t>(modifiers)};
  return perform(c, action::mouseDown, &event);
}

bool handleMouseDown(Controller& c, const ToolboxEvent& event) {
  const auto* window = fromWord<DrawingPort*>(event.message);
  // The press is numbered before any click is handled, because isHeld compares against it in the
  // tracking loops.
  c.bar.followedPress = platform::numberOfLastPress();
  releaseWiredObject(c, mouseOnScreen());
  // One window can hold both bar and movie. The bar is tried first, and the movie gets only what
  // the bar refused.
  return (window == c.bar.window && clickInBar(c, event)) ||
         (window == c.display.window && clickInMovie(c, event));
}

bool handleKey(Controller& c, const ToolboxEvent& event) {
  constexpr std::uint8_t escape = 0x1B;
  constexpr std::uint8_t storedFixedSpace = 0xCA;  // kept, though natively Ê; no key event has it
  // Refused keys give false. A key listed below gives true even when it has no effect, such as
  // escape without shift.
  if (!c.keysEnabled || !c.active || c.keysIgnored) return false;
  switch (static_cast<std::uint8_t>(event.message)) {
    case '\r':
    case ' ':
    case storedFixedSpace:
      togglePlay(c, event.modifiers);
      break;
    case '.':
    case periodKey:
      stop(c);
      break;
    case escape:
      if (c.editing.enabled && event.modifiers & shift) deselect(c);
      break;
    case keyWord::left:
      moveByKey(c, -1, event.modifiers);
      break;
    case keyWord::right:
      moveByKey(c, 1, event.modifiers);
      break;
    case keyWord::up:
      changeVolume(c, 1, event.modifiers);
      break;
    case keyWord::down:
      changeVolume(c, -1, event.modifiers);
      break;
    default:
      return false;
  }
  return true;
}

}  // namespace lumenfold::controller
