/*
 * Lets a person or a script use the player. The constructor decides: without a display it sets up
 * a desktop and a stopped clock, whose presence marks the viewer as a script. watch then either
 * just runs the loop, or measures where the controls are, lines up the script's steps and plays
 * them while the loop runs. Screenshots are taken on the way, and the recorded sound is saved at
 * the end.
 */
#include "support/viewer.h"

#include <lumenfold/movie_controller.h>
#include <lumenfold/movies.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/loudspeaker.h>
#include <lumenfold/platform/scripted_user.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include <cstdio>

#include "support/film.h"
#include "support/showing.h"

namespace examples {
namespace {

using namespace lumenfold;
using namespace lumenfold::platform;

/// What the viewer sees on the screen.
struct Places {
  POINT volume, play, sliderStart, sliderEnd, forward, picture, closeBox;
  bool hasBar;

  // Measured once, before the script runs, in screen coordinates; the points hold as long as the
  // window stays where it is.
  explicit Places(InstanceReference controller) {
    const HWND window = GetNativeWindowHandle(MovieControllerGetPort(controller));
    Rectangle slider;
    MovieControllerPerformAction(controller, controllerAction::getSliderRect, toWord(&slider));
    const auto inBar = [&](int x) {
      POINT point{x, (slider.top + slider.bottom) / 2};
      ClientToScreen(window, &point);
      return point;
    };
    // Without a slider inside the port there is no bar to work, and watch skips workTheBar.
    hasBar = slider.right > slider.left &&
             slider.bottom <= MovieControllerGetPort(controller)->portRect.bottom;
    volume = inBar(8);
    play = inBar(slider.left - 12);
    sliderStart = inBar(slider.left);
    sliderEnd = inBar(slider.right);
    RECT frame;
    GetWindowRect(window, &frame);
    forward = inBar(MovieControllerGetPort(controller)->portRect.right - 23);
    picture = {(frame.left + frame.right) / 2, (frame.top + frame.bottom) / 2};
    closeBox = {frame.right - 12, frame.top + 12};
  }

  POINT inSlider(int percent) const {
    return {sliderStart.x + (sliderEnd.x - sliderStart.x) * percent / 100, sliderStart.y};
  }
};

void workTheBar(ScriptedUser& user, Movie movie, const Places& at) {
  const auto shoot = [](const char* name) { return [name] { savePicture(name); }; };
  // Steps run after workTheBar has returned, so they hold copies. The comparison is for inequality
  // because check takes true as a failure.
  const auto expectRate = [movie](FixedPoint rate, const char* what) {
    return [=] { check(MovieGetRate(movie) != rate, what); };
  };
  // Capped at 20 seconds for long movies; the product is 64 bits wide so that it can't overflow
  // first. A film of ten seconds gives 10000: a screenshot after 4000, then 6000 more to its end.
  const int milliseconds = static_cast<int>(
      std::min<std::int64_t>(1000LL * MovieGetDuration(movie) / MovieGetTimeScale(movie), 20000));

  user.click(at.play).then(expectRate(MovieGetPreferredRate(movie), "Pressing play"));
  user.wait(milliseconds * 4 / 10).then(shoot("player_playing")).wait(milliseconds * 6 / 10);
  // A film that has played out has its thumb at the right end, so the drag starts there.
  user.press(at.inSlider(100)).moveTo(at.inSlider(85)).moveTo(at.inSlider(65));
  user.then(shoot("player_dragging")).release();
  user.click(at.forward).press(at.forward).then(shoot("player_stepping")).release();
  user.then(expectRate(0, "Stepping"));
  user.press(at.volume).moveTo({at.volume.x, at.volume.y + 24});
  user.then(shoot("player_volume")).release();
}

}  // namespace

Viewer::Viewer() {
  if (desktop::hasDisplay()) return;
  desktop::setMode({800, 600});
  stopped_.emplace();
}

void Viewer::watch(InstanceReference controller, const std::function<void()>& loop) const {
  if (isReal()) return loop();
  const SoundListener listener;
  const Places at(controller);
  ScriptedUser user;
  user.moveTo(at.picture).then([] { savePicture("player"); });
  if (at.hasBar) workTheBar(user, MovieControllerGetMovie(controller, 0), at);
  // The click on the close box comes last, so that the loop finds its end.
  user.click(at.closeBox).during(loop);
  // A silent movie leaves no sound file.
  if (listener.sounds().empty()) return;
  check(!listener.save("player.wav"), "Saving player.wav");
  std::puts("Saved player.wav");
}

}  // namespace examples
