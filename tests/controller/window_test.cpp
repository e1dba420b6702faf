// What a controller draws into its windows, and what it leaves to the client.

#include "movie/display/regions.h"
#include "player.h"

using namespace lumenfold;

namespace {

// Black has no bit set and white has all 24, so pixels joined with | equal black only if each of
// them is black, and pixels joined with & equal white only if each is white.
constexpr std::uint32_t black = 0, white = 0xFFFFFF;

class InWindow : public Player {
 protected:
  static constexpr Rectangle all{0, 0, 200, 400};
  void blacken() {
    SetCurrentPort(window);
    PaintRectangle(&all);
  }
};

}  // namespace

TEST_F(InWindow, ItStaysWithinItsClips) {
  open();
  const std::uint32_t bar = pixel(100, barRow), frame = frameColor(video, 5);
  // Rectangles run top, left, bottom, right. The first region clips bar and movie together, the
  // second the movie alone: in column 100 the movie is cut off at row 40, while the bar further
  // down stays.
  const Region left = Region::of({0, 0, 200, 200}), upper = Region::of({0, 0, 30, 400});
  MovieControllerSetClip(controller, left, upper);
  goTo(300), blacken();
  MovieControllerDraw(controller, window);
  EXPECT_EQ(pixel(100, 10), frame);
  EXPECT_EQ(pixel(100, barRow), bar);
  EXPECT_EQ(pixel(250, 10) | pixel(100, 40) | pixel(250, barRow), black);
  user.click(at(312)), run();
  EXPECT_EQ(time(), 300) << "the step button lies outside";
  EXPECT_EQ(boxOf(Region(MovieControllerGetWindowRegion(controller, window))),
            (Rectangle{0, 0, height + 16, 200}));

  MovieControllerSetClip(controller, left, nullptr);
  ScanRegion **ofController = nullptr, **ofMovie = nullptr;
  MovieControllerGetClip(controller, &ofController, &ofMovie);
  // The region handed out is a copy, another handle with the same shape. A movie clip given as
  // null reads back as a very wide rectangle, not as null.
  EXPECT_TRUE(ofController != left && RegionsSame(Region(ofController), left));
  EXPECT_EQ(boxOf(Region(ofMovie)), (Rectangle{-32000, -32000, 32000, 32000}));
  MovieControllerSetClip(controller, nullptr, nullptr);
  MovieControllerDraw(controller, window);
  EXPECT_EQ(pixel(250, 40), frame);
}

TEST_F(InWindow, WhatIsInvalidatedReturnsAtTheNextIdle) {
  open();
  const std::uint32_t bar = pixel(100, barRow);
  EXPECT_EQ(MovieControllerInvalidate(controller, nullptr, nullptr), parameterError);
  blacken();
  // A region is enough without a window; the call above fails because it has neither. Rows 0 to 29
  // come back and the bar stays black.
  MovieControllerInvalidate(controller, nullptr, Region::of({0, 0, 30, 400})), idleFor(10);
  EXPECT_EQ(pixel(100, 10), frameColor(video, 0));
  EXPECT_EQ(pixel(100, barRow), black);
  MovieControllerInvalidate(controller, window, Region::of(all)), idleFor(10);
  EXPECT_EQ(pixel(100, barRow), bar);
}

/// A client updates its window, and the region lets the bar through only up to some column.
TEST_F(InWindow, AnUpdateOfAPartLeavesNoOldThumbOrSelection) {
  open();
  MovieControllerEnableEditing(controller, true), run();
  // Draws between the begin and end of an update, so only the invalidated columns left of `right`
  // reach the screen. By default the part starts at the movie's lower edge and holds the bar
  // alone.
  const auto update = [&](std::int16_t right, std::int16_t top = height) {
    const Rectangle part{top, 0, 200, right};
    WindowInvalidateRect(&part);
    WindowBeginUpdate(window);
    MovieControllerDraw(controller, window);
    WindowEndUpdate(window);
  };
  // One idle must have repaired everything: a full drawing after it may not change the screen at
  // all.
  const auto expectWhole = [&](const char* what) {
    MovieControllerIdle(controller);
    const auto shown = platform::desktop::memory();
    MovieControllerDraw(controller, window);
    EXPECT_TRUE(platform::desktop::memory() == shown) << what;
  };
  MovieSetTimeValue(movie, 900), update(20);
  expectWhole("the thumb where it was");
  MovieSetTimeValue(movie, 300), update(98);  // half of its new place
  // The time changes again before any idle, so the half-drawn thumb for 300 has to vanish too, not
  // just the one for 900.
  MovieSetTimeValue(movie, 600), update(20);
  expectWhole("one on the way");
  select(800, 300), update(20);
  expectWhole("the selection");

  SizeWindowRecord(window, 200, 120, false), run();
  MovieSetTimeValue(movie, 300), update(200, 0);
  const auto shown = platform::desktop::memory();
  MovieControllerDraw(controller, window);
  EXPECT_TRUE(platform::desktop::memory() == shown) << "all that a narrow window shows";
}

TEST_F(InWindow, APictureRecordsFrameAndBar) {
  open();
  goTo(300);
  const std::uint32_t bar = pixel(100, barRow);
  SetCurrentPort(window);
  ClipPortToRect(&all);
  RecordedPicture** recorded = BeginPictureRecording(&all);
  MovieControllerDraw(controller, window);
  EndPictureRecording();
  blacken();
  PlayPictureInRect(recorded, &all);
  DisposePicture(recorded);
  EXPECT_EQ(pixel(100, 30), frameColor(video, 5));
  EXPECT_EQ(pixel(100, barRow), bar);
}

TEST_F(InWindow, AMovieThatMovesTakesFrameAndBarAlong) {
  open(newControllerWithFrame);
  const std::uint32_t bar = pixel(100, barRow);
  // The bar takes the lowest 16 of the 76 rows, 160 to 175, and leaves 100 to 159 to the movie.
  // Column 19 and row 99 lie just outside, where the controller's frame runs.
  constexpr Rectangle bounds{100, 20, 176, 220};
  MovieControllerSetBoundsRect(controller, &bounds), run();
  EXPECT_EQ(pixel(100, 30) & pixel(100, barRow), white);
  EXPECT_EQ(pixel(19, 130) | pixel(100, 99), black);
  EXPECT_EQ(pixel(100, 130), frameColor(video, 0));
  EXPECT_EQ(pixel(100, 168), bar);
}

/// Also one that is mirrored or turned.
TEST_F(InWindow, AMovieComesBackFromRoomThatWasTooSmall) {
  open();
  constexpr Rectangle usual{0, 0, height, width}, bounds{0, 0, height + 16, width};
  // No area, fewer rows than the bar's 16, exactly 16, no width, a single pixel, one row and
  // column left for the movie, and edges in reverse order.
  constexpr Rectangle rooms[] = {{0, 0, 0, 0}, {0, 0, 10, width}, {0, 0, 16, width}, {0, 0, 76, 0},
                                 {0, 0, 1, 1}, {0, 0, 17, 1},     {9, 9, 5, 5}};
  TransformMatrix mirrored = identityMatrix, turned = identityMatrix, before, after;
  ScaleMatrixAbout(&mirrored, -fixedOne, fixedOne, 0, 0);
  RotateMatrixAbout(&turned, toFixed(90), 0, 0);
  for (const TransformMatrix& matrix : {identityMatrix, mirrored, turned}) {
    MovieSetMatrix(movie, &matrix);
    MovieSetBox(movie, &usual);
    MovieGetMatrix(movie, &before);
    for (const Rectangle& room : rooms)
      for (const int way : {0, 1, 2, 3, 4, 5}) {
        if (way < 4) MovieControllerPosition(controller, &room, nullptr, way);  // with all flags
        if (way == 4) MovieControllerSetBoundsRect(controller, &room);
        if (way == 5) MovieSetBox(movie, &room);
        run();
        // A matrix scaled to nothing cannot be scaled back, so the usual room has to bring back
        // the very matrix the movie had before it was squeezed.
        MovieControllerSetBoundsRect(controller, &bounds), run();
        MovieGetMatrix(movie, &after);
        EXPECT_TRUE(MatricesEqual(&before, &after)) << "room " << &room - rooms << ", way " << way;
      }
  }
  // Without flags the movie is centred, not scaled. It is 8 by 6 in an area of 320 by 60: (60 - 6)
  // / 2 = 27 and (320 - 8) / 2 = 156.
  for (const Rectangle& room : {rooms[0], bounds})
    MovieControllerPosition(controller, &room, nullptr, 0);
  Rectangle box;
  MovieGetBox(movie, &box);
  EXPECT_EQ(box, (Rectangle{27, 156, 33, 164})) << "in the middle, with its own size";
}

TEST_F(InWindow, ADetachedBarWorksFromAnotherWindow) {
  open();
  const std::uint32_t bar = pixel(100, barRow);
  const PlayerWindow other;  // at the same place, in front
  // Once detached, the bar is placed alone: the bounds below are just its 16 rows. A click there
  // still steps the movie by one frame, from 0 to 60.
  MovieControllerSetAttached(controller, false);
  MovieControllerSetPort(controller, other);
  constexpr Rectangle place{120, 0, 136, 320};
  EXPECT_EQ(MovieControllerSetBoundsRect(controller, &place), noError);
  run();
  EXPECT_EQ(pixel(100, 128), bar);
  user.click(at(312, 128)), run();
  EXPECT_EQ(time(), 60);
  MovieControllerSetAttached(controller, true);
  EXPECT_EQ(MovieControllerGetPort(controller), window);
}

TEST_F(InWindow, TheCustomButtonIsDownWhileTheFilterRuns) {
  open();
  act(action::setFlags, controllerFlag::noMovieFrame | controllerFlag::customButton), run();
  const auto look = [this] { return pixel(308, height + 2); };
  std::optional<std::uint32_t> pressed;
  const std::uint32_t usual = look();
  const std::function<void()> onClick = [&] { pressed = look(); };
  MovieControllerSetActionFilterWithRef(
      controller,
      [](InstanceReference, std::int16_t number, Word, Word call) {
        if (number == action::customButtonClick) (*fromWord<std::function<void()>*>(call))();
        return false;
      },
      toWord(&onClick));
  user.click(at(312)), run();
  // Had the filter never run, value_or would give the usual colour and the check would fail.
  EXPECT_NE(pressed.value_or(usual), usual);
  EXPECT_EQ(look(), usual);
}
