// The one routine through which everything that a controller does passes.

#include <lumenfold/media_handlers.h>

#include "controller/bar/bar.h"
#include "controller/editing/dragging.h"
#include "controller/input/input.h"
#include "controller/placing.h"
#include "controller/playback.h"
#include "controller/tracks/palettes.h"
#include "controller/wired/wired.h"

namespace lumenfold::controller {
namespace {

/// An action's parameter, as each action reads it.
struct Parameter {
  // Nothing records what the word holds. The action's number alone decides, so each case must read
  // it as its callers wrote it.
  Word word;

  // Only the low byte counts: 1 is true, but 0x100 is false.
  bool flag() const { return static_cast<std::uint8_t>(word) != 0; }
  template <typename T>
  T as() const {
    return fromWord<T>(word);
  }
  template <typename T>
  const T& record() const {
    // Here the word is the address of a caller's record. It is followed unchecked, as in store, so
    // it must not be null.
    return *as<const T*>();
  }
  template <typename T>
  void store(const T& value) const {
    *as<T*>() = value;
  }
};

/// A switch with an action that reads it.
const bool* switchReadBy(const Controller& c, std::int16_t number) {
  // Answers a pointer so that null can mean "not such an action", which a plain false could not be
  // told from.
  switch (number) {
    case action::getLooping:
      return &c.playback.looping;
    case action::getPalindrome:
      return &c.playback.palindrome;
    case action::getKeysEnabled:
      return &c.keysEnabled;
    case action::getPlaySelection:
      return &c.playback.selectionOnly;
    case action::getUseBadge:
      return &c.display.usesBadge;
    case action::getPlayEveryFrame:
      return &c.playback.everyFrame;
    case action::getDragEnabled:
      return &c.dragging.enabled;
    default:
      return nullptr;
  }
}

void idle(Controller& c) {
  // The depth is 1 only for the outermost action. An idle performed from within another action, or
  // from a filter, leaves the window's update alone.
  if (c.actionDepth == 1 && needsUpdate(c.display.window)) updateWindow(c, c.display.window);
  followWiredObjects(c);
  serviceMovie(c);
  if (c.hasHelp) showHelpTip(c);
  playIfReady(c);
}

void performTimeAction(Controller& c, std::int16_t number, Parameter given) {
  Playback& playback = c.playback;
  switch (number) {
    case action::play:
      return play(c, given.as<FixedPoint>());
    case action::prerollAndPlay:
      // The flag is up only while the nested play runs. That play is performed as an action of its
      // own and not called directly.
      playback.prerolls = true;
      perform(c, action::play, given.word);
      playback.prerolls = false;
      return;
    case action::getPlayRate:
      return given.store(playback.rate);
    case action::goToTime:
      return goToTime(c, given.record<ScaledTime>());
    case action::step:
      return step(c, given.as<std::int16_t>());
    case action::setLooping:
    case action::setPalindrome:
      (number == action::setLooping ? playback.looping : playback.palindrome) = given.flag();
      return setUpLooping(c);
    // The exchange stores the new setting and yields the old one, so playing starts afresh only
    // when the setting changes, and by then the new one is in force.
    case action::setPlayEveryFrame:
      if (std::exchange(playback.everyFrame, given.flag()) != given.flag())
        perform(c, action::prerollAndPlay, playback.rate);
      return;
    case action::setPlaySelection:
      playback.selectionOnly = given.flag();
      return updateSegment(c);
    case action::setSelectionStart:
      return setSelectionStart(c, given.record<ScaledTime>());
    case action::setSelectionDuration:
      return setSelectionDuration(c, given.record<ScaledTime>());
    case action::getSelectionStart:
      return given.store(ScaledTime{selectionOf(c).start, c.timeScale, nullptr});
    case action::getSelectionDuration:
      return given.store(ScaledTime{selectionOf(c).duration, c.timeScale, nullptr});
    case action::checkLoadedTime:
      return checkLoadedTime(c);
    case action::loadedTimeChanged:
      return noteLoadedTime(c, given.record<LoadedTimeNotice>().loadedTime);
  }
}

void performOwnPart(Controller& c, std::int16_t number, Parameter given) {
  // Settings are written as a single byte, so the caller's variable must be one byte wide and its
  // other bytes are not cleared.
  if (const bool* value = switchReadBy(c, number)) return given.store<std::uint8_t>(*value);
  switch (number) {
    case action::idle:
      return idle(c);
    case action::draw:
      return drawWindow(c, given.as<DrawingPort*>());
    case action::activate:
    case action::deactivate:
      c.activated = number == action::activate;
      return;
    case action::suspend:
    case action::resume:
      c.suspended = number == action::suspend;
      return;
    case action::setKeysEnabled:
      c.keysEnabled = given.flag();
      return;
    case action::setKeyHandling:
      // The field has the opposite sense: a parameter of 1 makes keysIgnored false.
      c.keysIgnored = !given.flag();
      return;
    case action::setVolume:
      if (c.movie) MovieSetVolume(c.movie, given.as<std::int16_t>());
      return drawPart(c, volumeButton);
    case action::getVolume:
      return given.store(volumeOf(c));
    case action::setSizeBoxBounds:
      c.bar.sizeLimits = given.record<Rectangle>();
      return renewBar(c);
    case action::getSliderRect:
      return given.store(inset(c.part(slider), thumbWidth / 2, 0));
    case action::setUseBadge:
      c.display.usesBadge = given.flag();
      return updateBadge(c);
    case action::setDragEnabled:
      return enableDragging(c, given.flag());
    case action::setColorTable:
      return setColorTable(c, given.as<ColorLookupTable**>());
    case action::openWebAddress:
      return openWebAddressIn(given.as<Handle>());
    case action::runEventActions:
      return runEventActions(c, given.record<WiredActionRequest>());
    case action::runOneAction:
      runWiredAction(c, given.record<WiredActionRequest>());
      return;
    default:
      // Numbers that neither switch knows fall through without effect. Those of setFlags and
      // getFlags do so, as finish deals with them.
      return performTimeAction(c, number, given);
  }
}

// The mouse and the keys give their own answers. Any other action is performed first, and its
// number alone then decides whether it counts as handled.
bool handle(Controller& c, std::int16_t number, Parameter given) {
  if (number == action::mouseDown) return handleMouseDown(c, given.record<ToolboxEvent>());
  if (number == action::key) return handleKey(c, given.record<ToolboxEvent>());
  performOwnPart(c, number, given);
  // The range relies on the numeric order of the action constants. A new action numbered between
  // these two would be reported as handled.
  return number == action::getSliderRect || number == action::loadedTimeChanged ||
         (number >= action::getDragEnabled && number <= action::getSelectionDuration);
}

// ---- What follows an action, whoever has performed it ------------------------------------------

void noteActivity(Controller& c) {
  constexpr std::uint32_t hintInactive = 0x800;
  const bool active = c.activated && !c.suspended;
  // The exchange comes first, so the new state is kept even without a movie. The movie hears only
  // of real changes: activating a controller that is still suspended changes nothing.
  if (std::exchange(c.active, active) == active || !c.movie) return;
  MovieSetMediaFlags(c.movie, active ? 0 : hintInactive, hintInactive);
  followWiredObjects(c);
}

void noteRate(Controller& c, FixedPoint asked) {
  // The marker for the preferred rate is not a speed, so it is replaced before it can be stored as
  // one.
  if (asked == atPreferredRate) asked = preferredRate(c);
  // When every frame is played the rate asked for is noted; otherwise it is what the movie reports
  // after the action. Without a movie it is 0.
  c.playback.rate = !c.movie ? 0 : c.playback.everyFrame ? asked : MovieGetRate(c.movie);
  updateBadge(c);
}

void setFlags(Controller& c, std::uint32_t flags) {
  using namespace controllerFlag;
  // Has a bit for each flag that differs: 0101 and 0110 give 0011.
  const std::uint32_t changed = c.flags ^ flags;
  // The old palette is removed while the old flags still stand, and the search for a palette track
  // runs under the new ones.
  if (changed & useWindowPalette) removePalette(c);
  c.flags = flags;
  if (changed & useWindowPalette) findPaletteTrack(c);
  if (changed & noMovieFrame) {
    c.display.lastBox.reset();
    MovieControllerMovieChanged(c.target, c.movie);
  }
  if (changed & (noStepButtons | noVolumeButton | controllerFlag::customButton)) renewBar(c);
}

// Runs after a filter has taken the action too. A filter therefore can't keep setFlags or getFlags
// from working, and the active state and the rate follow in any case.
void finish(Controller& c, std::int16_t number, Parameter given) {
  switch (number) {
    case action::idle:
    case action::step:
      isPlaying(c);
      return refreshBar(c);
    case action::activate:
    case action::deactivate:
    case action::suspend:
    case action::resume:
      return noteActivity(c);
    case action::play:
      return noteRate(c, given.as<FixedPoint>());
    case action::setFlags:
      return setFlags(c, given.as<std::uint32_t>());
    case action::getFlags:
      return given.store(c.flags);
  }
}

}  // namespace

bool MovieControllerDoAction(Controller& c, std::int16_t number, Word parameter) {
  ++c.actionDepth;
  // An old filter takes precedence over the newer kind. It gets the number's address and can
  // replace the action, in which case both handle and finish work with the new number.
  const bool taken = c.oldFilter
                         ? c.oldFilter(c.target, &number, parameter)
                         : c.filter && c.filter(c.target, number, parameter, c.filterReference);
  // An action that the filter takes is not performed, but counts as handled.
  const bool handled = taken || handle(c, number, {parameter});
  finish(c, number, {parameter});
  --c.actionDepth;
  return handled;
}

}  // namespace lumenfold::controller
