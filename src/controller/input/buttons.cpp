// A click in the bar, and the buttons that act while they are held.

#include "controller/bar/bar.h"
#include "controller/input/input.h"
#include "controller/playback.h"

namespace lumenfold::controller {
namespace {

using namespace eventModifier;
using Repeat = ButtonActions::Repeat;

/// Plays from the press on, or stops what is playing; leaving the button takes that back.
ButtonActions toggling(bool playing, FixedPoint rate) {
  // While the movie plays, entering the button halts it and leaving starts it again at the rate;
  // otherwise the two are exchanged. Releasing inside keeps what entering did.
  const ButtonActions::Deed start{action::prerollAndPlay, rate}, halt{action::play, 0};
  return {playing ? halt : start, playing ? start : halt};
}

void trackPlayButton(Controller& c, const ToolboxEvent& event) {
  const bool playing = isPlaying(c);
  // The direction is held only while the button is tracked. It is cleared before the last
  // drawPart, so that the button is drawn from the real state.
  c.bar.heldDirection = c.playback.direction;
  if (event.modifiers & shift) anchorSelection(c);
  trackButton(c, playButton, event.where, toggling(playing, preferredRate(c)));
  c.bar.heldDirection.reset();
  drawPart(c, playButton);
}

void playFromStepButton(Controller& c, Part part, int direction, const ToolboxEvent& event) {
  const bool everyFrame = event.modifiers & controlWithAlt;
  // Set before tracking, as playing starts inside trackButton. Only a release outside puts the old
  // value back, because playback was then taken back too.
  const bool before = std::exchange(c.playback.everyFrame, everyFrame);
  if (event.modifiers & shift) anchorSelection(c);
  ButtonActions actions = toggling(isPlaying(c), direction * fixedOne);
  if (!everyFrame) actions.repeat = Repeat::steadily;
  if (!trackButton(c, part, event.where, actions)) c.playback.everyFrame = before;
}

void trackStepButton(Controller& c, Part part, const ToolboxEvent& event) {
  const int direction = part == backButton ? -1 : 1;
  // The order of the tests decides between combined keys: alt wins over control, and control over
  // controlWithAlt. The shuttle begins without stopping the movie.
  if (event.modifiers & alt) return trackShuttle(c, event.where);
  stop(c);
  if (event.modifiers & control) return playFromStepButton(c, part, direction, event);
  if (event.modifiers & controlWithAlt && !(event.modifiers & shift)) {
    // The actions carry the addresses of these two times, so both must live until trackButton
    // returns. With the movie at 300 and a landmark at 900, entering goes to 900 and leaving
    // returns to 300.
    const ScaledTime there{nextLandmark(c, direction), c.timeScale, nullptr};
    const ScaledTime here{currentTime(c), c.timeScale, nullptr};
    trackButton(c, part, event.where,
                {{action::goToTime, toWord(&there)}, {{action::goToTime, toWord(&here)}}});
    return;
  }
  // The step action carries only a direction; these flags tell it how to treat the selection. They
  // must be cleared afterwards, or later steps would extend it too.
  c.selecting.stepExtends = event.modifiers & shift;
  c.selecting.stepRestarts = event.modifiers & controlWithAlt;
  trackButton(c, part, event.where, {{action::step, direction}, {}, Repeat::everFaster});
  c.selecting.stepExtends = c.selecting.stepRestarts = false;
}

// The event is a copy because the action gets a pointer it can write through.
void clickCustomButton(Controller& c, ToolboxEvent event) {
  drawPressed(c, customButton, true);
  perform(c, action::customButtonClick, &event);
  drawPressed(c, customButton, false);
}

}  // namespace

// The first turn doesn't ask for the button: a tap is over before its event is handled.
bool trackButton(Controller& c, Part part, PointVH point, const ButtonActions& actions) {
  constexpr int shortestPause = 2, speedUp = 7;
  const Rectangle area = inset(c.part(part), 1, 1);
  // A double-click time of 30 ticks gives pauses of 23, 16, 9 and then 2, since it shrinks before
  // each use. Leaving and coming back acts at once, and the pause stays as short as it had become.
  int pause = actions.repeat == Repeat::everFaster ? GetDoubleClickTime() : shortestPause;
  std::uint32_t nextRepeat = 0;
  bool inside = false;
  for (;; point = mouseIn(c.bar.window)) {
    const bool changed = std::exchange(inside, isInside(point, area)) != isInside(point, area);
    if (changed) drawPressed(c, part, inside);
    // The button is asked again here, so that a repeat that falls due after the release isn't
    // performed.
    const bool repeats =
        actions.repeat != Repeat::never && hasCome(nextRepeat + 1) && PollMouseButton();
    if (inside && (changed || repeats)) {
      perform(c, actions.onEntering.number, actions.onEntering.parameter);
      pause = std::max(pause - speedUp, shortestPause);
      nextRepeat = GetTickCount60() + pause;
    }
    if (!inside && changed && actions.onLeaving)
      perform(c, actions.onLeaving->number, actions.onLeaving->parameter);
    // Gives the movie its idle time, which would otherwise wait until the button is let go.
    onIdle(c);
    if (!isHeld(c)) break;
  }
  if (inside) drawPressed(c, part, false);
  // True when the last point looked at was inside, so that callers can tell a click from one that
  // was given up.
  return inside;
}

bool clickInBar(Controller& c, const ToolboxEvent& event) {
  // From here on the click counts as handled, even on a part that does nothing now, such as the
  // volume button without sound. It then doesn't reach the movie beneath.
  if (!isInBar(c, event.where)) return false;
  const InPort port(c.bar.window);
  if (c.hasHelp) removeHelpTip(c);
  switch (const Part part = partAt(c, event.where)) {
    case volumeButton:
      if (c.hasSound) trackVolume(c, event.where, event.modifiers);
      break;
    case playButton:
      trackPlayButton(c, event);
      break;
    case thumb:
    case slider:
      if (!c.timeless) trackSlider(c, event.where, event.modifiers);
      break;
    case backButton:
    case forwardButton:
      trackStepButton(c, part, event);
      break;
    case sizeBox:
      trackSizeBox(c, event.where, event.modifiers);
      break;
    case chapterList:
      trackChapterMenu(c);
      break;
    case customButton:
      clickCustomButton(c, event);
      break;
    default:
      break;
  }
  return true;
}

}  // namespace lumenfold::controller
