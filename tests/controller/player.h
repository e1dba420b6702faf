// A client with one movie in a window, whose frames tell their number by their colour.
#pragma once

#include <gtest/gtest.h>
#include <lumenfold/platform/gdi.h>

#include "support/controlled_movies.h"
#include "support/desktop_user.h"

namespace lumenfold {

namespace action = controllerAction;

// Tests steer the controller with user steps followed by run(), or with act(), and then read the
// movie or the screen. open() makes the controller rather than the constructor, so a test can
// change the movie first.
class Player : public testing::Test {
 protected:
  static constexpr TestVideo video{.frames = 20};  // two seconds
  // The bar is 16 high and lies below the movie, so row 68 is its middle.
  static constexpr int width = 320, height = 60, barRow = height + 8;

  Player() { picture = addVideoTrack(movie, video); }
  // This body runs before the members are destroyed, so the movie and window still exist here.
  ~Player() override { MovieControllerDispose(controller); }

  void open(std::uint32_t flags = 0) {
    constexpr Rectangle box{0, 0, height, width};
    controller = MovieControllerNew(movie, &box, placeAtTopLeft | placeFilling | flags);
    // A failure leaves open() but not the test that called it.
    ASSERT_NE(controller, 0);
    MovieControllerSetActionFilterWithRef(controller, note, toWord(&seen));
    run();
  }

  /// The user's steps, and a little more.
  void run() {
    user.wait(1).runUntilDone([this] {
      ToolboxEvent event;
      EventGetNext(eventMask::all, &event);
      // An update that the controller leaves alone must still be answered, or the window would
      // keep asking for it.
      if (MovieControllerHandleEvent(controller, &event) || event.what != updateEvent) return;
      WindowBeginUpdate(event.window());
      SetCurrentPort(event.window());
      EraseRectangle(&event.window()->portRect);
      WindowEndUpdate(event.window());
    });
  }
  // Goes in steps of 10 ms, rounded up, and handles no user events.
  void idleFor(int milliseconds) {
    for (; milliseconds > 0; milliseconds -= 10) {
      platform::letTimePass(10);
      MovieControllerIdle(controller);
    }
  }

  template <typename Parameter = Word>
  bool act(std::int16_t number, Parameter parameter = {}) {
    return MovieControllerPerformAction(controller, number, toWord(parameter));
  }
  // The idle lets the new time be drawn, so frameShown() can be read at once.
  void goTo(TimeValue time) {
    const ScaledTime record{time, 600, nullptr};
    act(action::goToTime, &record);
    MovieControllerIdle(controller);
  }
  void select(TimeValue start, TimeValue duration) {
    const ScaledTime from{start, 600, nullptr}, length{duration, 600, nullptr};
    act(action::setSelectionStart, &from);
    act(action::setSelectionDuration, &length);
  }
  using Selection = std::pair<TimeValue, TimeValue>;
  Selection selection() const {
    Selection found;
    MovieGetSelection(movie, &found.first, &found.second);
    return found;
  }
  TimeValue time() const { return MovieGetTime(movie, nullptr); }
  FixedPoint rate() const { return MovieGetRate(movie); }

  platform::POINT at(int h, int v = barRow) const {
    return pointIn(window, {static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)});
  }
  static std::uint32_t pixelIn(const DrawingPort* port, PointVH point) {
    const platform::HDC screen = platform::GetDC(nullptr);
    const platform::POINT place = pointIn(port, point);
    const std::uint32_t color = platform::GetPixel(screen, place.x, place.y);
    platform::ReleaseDC(nullptr, screen);
    // GetPixel gives 0x00BBGGRR. Swapping and shifting make it 0xRRGGBB, so red, 0x0000FF, becomes
    // 0xFF0000.
    return __builtin_bswap32(color) >> 8;
  }
  std::uint32_t pixel(int h, int v) const {
    return pixelIn(window, {static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)});
  }
  // The green byte holds the frame number.
  int frameShown() const { return pixel(width / 2, height / 2) >> 8 & 0xFF; }

  static bool note(InstanceReference, std::int16_t number, Word, Word list) {
    if (number != action::idle) fromWord<std::vector<int>*>(list)->push_back(number);
    // False lets the action go on.
    return false;
  }

  DesktopUser user;
  // Declared before the window and movie, so it ends after them.
  MovieClientScope client;
  PlayerWindow window;
  MemoryMovie movie{newMovieActive};
  Track picture;
  InstanceReference controller = 0;
  std::vector<int> seen;  // actions but idle
};

}  // namespace lumenfold
