/*
 * Takes a movie controller through playing, stepping, selecting, sound and resizing, and compares
 * the movie's time and rate and the screen's pixels with values worked out beforehand. Input comes
 * as actions through act() or as user steps that run() carries out, and the functions given to
 * then() look at the state in the middle of a press. Time passes through idleFor() or
 * letTimePass(). At 600 units a second, 100 ms at normal speed are 60 units, or one frame. The
 * later tests also bring in another controller component, recorded sound and data that arrives bit
 * by bit.
 */
#include "drawing/screen/screen_access.h"
#include "player.h"
#include "support/arriving_data.h"
#include "support/stand_ins.h"
#include "support/test_sounds.h"

using namespace lumenfold;
using namespace lumenfold::platform;

// Horizontal places in a bar 320 wide. With a sound track, the place at 8 belongs to the volume
// instead.
constexpr int playButton = 8, backButton = 297, forwardButton = 312;  // of a silent movie

TEST_F(Player, TimeAndFrameFollowTheClock) {
  open();
  for (const FixedPoint speed : {fixedOne, 2 * fixedOne, fixedOne / 2}) {
    goTo(0);
    act(action::prerollAndPlay, speed);
    const std::uint64_t start = clockMicroseconds();
    for (int turn = 0; turn < 4; ++turn) {
      idleFor(170);
      // Microseconds times 600e-6 are time units, and working from left to right in floating point
      // keeps half speed from being cut to 0. After 170 ms at half speed, 51 is expected. Four
      // turns at double speed come to 816, short of the end at 1200.
      EXPECT_NEAR(time(), (clockMicroseconds() - start) * 600e-6 * speed / fixedOne, 1);
      EXPECT_EQ(frameShown(), time() / 60);
    }
    act(action::play, 0);
  }
}

TEST_F(Player, MouseAndKeysStartAndStopIt) {
  open();
  user.key(' '), run();
  EXPECT_EQ(rate(), 0) << "keys are off at first";
  act(action::setKeysEnabled, true);
  // Four ways to start, each tried from time 0 and ended by a click in the movie. The index in the
  // message tells which one failed.
  const std::function<void()> starts[] = {[&] { user.key(' '); }, [&] { user.key(VK_RETURN); },
                                          [&] { user.click(at(playButton)); },
                                          [&] { user.doubleClick(at(100, 30)); }};
  for (const auto& start : starts) {
    goTo(0);
    start(), run();
    EXPECT_EQ(rate(), fixedOne) << &start - starts;
    user.click(at(200, 30)), run();
    EXPECT_EQ(rate(), 0);
  }
  // The space starts it and the full stop halts it.
  user.key(' ').type("."), run();
  EXPECT_EQ(rate(), 0);
  goTo(0);
  // 2500 ms are more than the two seconds that the movie lasts, so it stops at its end by itself.
  user.click(at(playButton)).wait(2500), run();
  EXPECT_EQ(time(), 1200);
  user.click(at(playButton)), run();
  EXPECT_TRUE(rate() == fixedOne && time() < 600) << "one press at the end plays again";
  // The press pauses at once, and the rate is looked at while the button is still down.
  user.press(at(playButton)).then([&] { EXPECT_EQ(rate(), 0); }).moveTo(at(100)).release(), run();
  EXPECT_EQ(rate(), fixedOne) << "leaving the button takes the pause back";
}

TEST_F(Player, ATapDoesWhatALongerClickDoes) {
  open();
  user.tap(at(playButton)), run();
  EXPECT_EQ(rate(), fixedOne);
  user.tap(at(200, 30)), run();
  EXPECT_EQ(rate(), 0);
  user.tap(at(150)), run();
  // 150 is about the middle of the slider, so about half of 1200 is expected, give or take a
  // frame.
  EXPECT_NEAR(time(), 600, 60);
  const TimeValue before = time();
  user.tap(at(forwardButton)), run();
  EXPECT_GT(time(), before);
}

TEST_F(Player, AClickLeavesTheScreenToOtherThreads) {
  open();
  user.click(at(100, 30)), run();
  // The click was handled on this thread. If drawing still belonged to it here, other threads
  // would be kept from the screen.
  EXPECT_FALSE((*(*GetMainScreenDevice())->access)->drawing.isMine());
}

TEST_F(Player, ArrowsVisitEveryFrameOnceBothWays) {
  open();
  act(action::setKeysEnabled, true);
  for (int frame = 1; frame < video.frames; ++frame) {
    user.key(VK_RIGHT), run();
    // Ends the test at the first wrong frame, since those after it would be wrong too.
    ASSERT_EQ(frameShown(), frame);
  }
  for (int frame = video.frames - 2; frame >= 0; --frame) {
    user.key(VK_LEFT), run();
    ASSERT_EQ(frameShown(), frame);
  }
  act(action::setLooping, true);
  // From 0 a step back goes to 1200, the end, which is a stop of its own after frame 19. From
  // there two steps lead to 0 and then to 60.
  act(action::step, -1);
  EXPECT_EQ(time(), 1200);
  act(action::step, 2);
  EXPECT_EQ(time(), 60);
  goTo(1140), act(action::step, 1);
  EXPECT_EQ(time(), 1200) << "the end comes before the start";
  // Given as start and duration, so the segment ends at 420.
  MovieSetPlaySegment(movie, 120, 300);
  MovieControllerMovieChanged(controller, movie);
  goTo(420), act(action::step, 1);
  EXPECT_EQ(time(), 120) << "it wraps at the end of a play segment too";
}

TEST_F(Player, LoopsBothWaysAndTurnsRound) {
  open();
  act(action::setLooping, true);
  // 2500 ms are 1500 units: once through the 1200 and 300 more.
  act(action::play, fixedOne), idleFor(2500);
  EXPECT_NEAR(time(), 300, 12);
  // 600 units back from 300 pass the start and come in from the end, at 900.
  act(action::play, -fixedOne), idleFor(1000);
  EXPECT_NEAR(time(), 900, 24);
  // Of the 1200 units, 900 lead back to 0, where it turns round, and 300 lead forward again. The
  // leeway grows because each leg starts from where the last one really ended.
  act(action::setPalindrome, true), idleFor(2000);
  EXPECT_EQ(rate(), fixedOne);
  EXPECT_NEAR(time(), 300, 36);
}

TEST_F(Player, PlaysOnlyTheSelection) {
  open();
  select(600, -300);
  EXPECT_EQ(selection(), Selection(300, 300));
  const ScaledTime length{300, 600, nullptr};
  act(action::setSelectionDuration, &length);
  EXPECT_EQ(selection(), Selection(300, 300)) << "the negative duration has moved the start";
  goTo(900);
  act(action::setPlaySelection, true);
  // 900 lies outside the selection, so playing begins at 300. A second would give 600 units, but
  // only 300 are selected, so it stops at 600.
  act(action::play, atPreferredRate);
  EXPECT_EQ(time(), 300);
  MovieControllerMovieChanged(controller, movie);
  idleFor(1000);
  EXPECT_EQ(time(), 600);
  act(action::play, 0);
  // Once stopped, the movie can be taken to a time outside the selection again.
  goTo(1000);
  EXPECT_EQ(time(), 1000);

  act(action::play, atPreferredRate), idleFor(200);
  // Playing on from 0 would give 120. 420 shows that it went to 300 first.
  goTo(0), idleFor(200);
  EXPECT_NEAR(time(), 420, 12) << "a jump to before the selection plays it from its beginning";
  act(action::setPlaySelection, false);
  goTo(0), idleFor(200);
  EXPECT_NEAR(time(), 120, 12);
  act(action::play, 0);
  act(action::setPlaySelection, true);
  goTo(1000);

  act(action::play, atPreferredRate);
  // The units of time change while the selection is being played as a segment. Stopping must still
  // take that segment away, and a start of -1 means that none is set.
  MovieSetTimeScale(movie, 1200);
  MovieControllerMovieChanged(controller, movie);
  act(action::play, 0);
  act(action::setPlaySelection, false);
  TimeValue start = 0, duration = 0;
  MovieGetPlaySegment(movie, &start, &duration);
  EXPECT_EQ(start, -1) << "the movie plays whole again";
}

TEST_F(Player, PlaysWhatIsLeftWhenTheSelectionIsDeleted) {
  open();
  act(action::setPlaySelection, true);
  select(840, 360);
  for (const TimeValue end : {900, 840}) {
    // Cuts the movie off at 900 and then at 840, so the selection shrinks to 60 units and then to
    // nothing.
    MovieDeleteSegment(movie, end, MovieGetDuration(movie) - end);
    MovieControllerMovieChanged(controller, movie);
    EXPECT_EQ(selection(), Selection(840, end - 840));
  }
  // An empty selection doesn't confine playing, so 500 ms take it from 0 to 300.
  act(action::play, fixedOne), idleFor(500);
  EXPECT_NEAR(time(), 300, 12);
}

TEST_F(Player, PlayingEveryFrameSkipsNoneWhenTheClockJumps) {
  open();
  act(action::setPlayEveryFrame, true);
  act(action::setLooping, true);
  act(action::prerollAndPlay, fixedOne);
  std::vector<int> frames = {0};
  for (int turn = 0; turn < 24; ++turn) {
    // By the clock 700 ms are seven frames, yet one idle may go on by no more than one.
    letTimePass(700);
    MovieControllerIdle(controller);
    if (frameShown() != frames.back()) frames.push_back(frameShown());
  }
  // Ensures that the list is long enough to include the wrap: entry 20 must be frame 0 again.
  ASSERT_GT(frames.size(), 22u);
  for (std::size_t i = 0; i < frames.size(); ++i) ASSERT_EQ(frames[i], i % video.frames);
}

TEST_F(Player, FiltersSeeTakeOverAndChangeActions) {
  open();
  // Drops what open() has caused, so the list below is the click's alone. It holds play as well,
  // because the filter also sees the action that prerollAndPlay leads to.
  seen.clear();
  user.click(at(playButton)), run();
  EXPECT_EQ(seen, (std::vector<int>{action::mouseDown, action::prerollAndPlay, action::play}));
  act(action::play, 0), goTo(0);
  // Returning true takes the action over: play has no effect on the movie, and act() passes the
  // true on.
  MovieControllerSetActionFilterWithRef(
      controller,
      [](InstanceReference, std::int16_t number, Word, Word) { return number == action::play; }, 0);
  EXPECT_TRUE(act(action::play, fixedOne));
  EXPECT_EQ(rate(), 0);
  MovieControllerSetActionFilter(controller,
                                 [](InstanceReference, std::int16_t* number, Word parameter) {
                                   // This kind of filter gets the number by pointer and can put
                                   // another action in its place. The parameter stays, so play
                                   // with 3 becomes three steps, or 180 units. A parameter of 0
                                   // stops the movie and is let through.
                                   if (*number == action::play && parameter != 0)
                                     *number = action::step;
                                   return false;
                                 });
  act(action::play, 3);
  EXPECT_EQ(time(), 180);
}

TEST_F(Player, TheNoneControllerHasNeitherBarNorKeys) {
  // The colour before there is a controller. Finding it again later proves that no bar was drawn.
  const std::uint32_t ground = pixel(playButton, barRow);
  // The controller is chosen from the movie's user data when it is made, so this must come before
  // open().
  UserDataSetItem(MovieGetUserData(movie), "none", 4, controllerChoiceType, 1);
  open(newControllerWithBadge);
  act(action::setKeysEnabled, true);
  user.key(' '), run();
  EXPECT_EQ(rate(), 0);
  EXPECT_EQ(pixel(playButton, barRow), ground);
  EXPECT_TRUE(MovieControllerIsVisible(controller));
  Rectangle bounds;
  MovieControllerGetBoundsRect(controller, &bounds);
  EXPECT_EQ(bounds, (Rectangle{0, 0, height, width}));
  user.doubleClick(at(100, 30)), run();
  EXPECT_EQ(rate(), fixedOne);
  CloseComponentInstance(std::exchange(controller, 0));  // with its movie

  UserDataSetItem(MovieGetUserData(movie), "what", 4, controllerChoiceType, 1);
  EXPECT_EQ(MovieControllerNew(movie, &bounds, 0), 0);
  EXPECT_EQ(MovieControllerNew(nullptr, &bounds, 0), 0);
  EXPECT_EQ(TakeMovieError(), invalidMovieError);
}

// The answer is static because the instance is made inside MovieControllerNew, where a test has no
// hold of it.
struct UnwillingController {
  static inline std::int32_t answer;
  std::int32_t attach(bool) { return answer; }
};

TEST_F(Player, TheStandardControllerStepsInForOneThatFailsUnlessMemoryIsShort) {
  const StandIn<UnwillingController,
                Answers<MovieControllerSetAttached, &UnwillingController::attach>>
      unwilling(movieControllerType, "odd "_4cc);
  UserDataSetItem(MovieGetUserData(movie), "odd ", 4, controllerChoiceType, 1);
  // With this answer no other controller is tried: the result is 0 and memoryFullError. With
  // parameterError, further down, the standard controller takes over, and the open count of 0
  // shows that the failed one was closed.
  UnwillingController::answer = -30552;
  const Rectangle room{0, 0, height, width};
  EXPECT_EQ(MovieControllerNew(movie, &room, 0), 0);
  EXPECT_EQ(TakeMovieError(), memoryFullError);
  UnwillingController::answer = parameterError;
  open();
  EXPECT_EQ(MovieControllerCountMovies(controller), 1);
  EXPECT_EQ(GetComponentOpenCount(unwilling), 0);
}

// ---- Trackers

TEST_F(Player, TheMovieFollowsTheThumbAndSnapsBack) {
  open();
  MovieControllerEnableEditing(controller, true);
  user.press(at(20)).moveTo(at(150)).then([&] {
    EXPECT_NEAR(time(), 600, 20);
    EXPECT_EQ(frameShown(), time() / 60);
  });
  // The bar ends at row 76. Row 99 still follows the mouse, while row 100, 24 below the bar,
  // brings back the time that the press found.
  user.moveTo(at(150, barRow + 31)).then([&] { EXPECT_GT(time(), 0); });
  user.moveTo(at(150, barRow + 32)).then([&] { EXPECT_EQ(time(), 0); });
  user.moveTo(at(90)).release(), run();
  // Shift extends from here, where the release at 90 left the movie, and not from the new press at
  // 150.
  const TimeValue anchor = time();
  user.hold(VK_SHIFT).drag(at(150), at(220)).letGo(VK_SHIFT), run();
  EXPECT_GT(time(), 850);
  EXPECT_EQ(selection(), Selection(anchor, time() - anchor));
  // 150 lies between the anchor at 90 and the new end at 220, so it shows the colour of the
  // selection.
  EXPECT_EQ(pixel(150, barRow), 0x111111u);
}

TEST_F(Player, ObeysTheMouseInAWindowWhoseOriginHasMoved) {
  constexpr int right = 20, down = 10;
  SetCurrentPort(window);
  // The port's zero point now lies 20 to the right of the window's corner and 10 below it. at()
  // counts from the corner, so bar adds both.
  SetPortOrigin(-right, -down);
  open();
  const auto bar = [&](int h) { return at(h + right, barRow + down); };
  for (const FixedPoint expected : {fixedOne, 0}) {
    user.click(bar(playButton)), run();
    EXPECT_EQ(rate(), expected);
  }
  user.drag(bar(20), bar(150)), run();
  EXPECT_NEAR(time(), 600, 20);
}

TEST_F(Player, AHeldStepButtonRepeatsEverFaster) {
  open();
  user.click(at(forwardButton)), run();
  EXPECT_EQ(time(), 60);
  // The press makes one step at once, and 100 ms are too short for a repeat. Within the next two
  // seconds the repeats cover the other 18 frames, and they end at 1200.
  user.press(at(forwardButton)).wait(100).then([&] { EXPECT_EQ(time(), 120); });
  user.wait(2000).release().then([&] { EXPECT_EQ(time(), 1200); }).click(at(backButton)), run();
  EXPECT_EQ(time(), 1140);
}

TEST_F(Player, StepButtonsPlayWithControlAndJumpWithControlAndAlt) {
  open();
  MovieControllerEnableEditing(controller, true);
  goTo(600);
  // Control stays down for the rest of the test, and Alt joins it further on.
  user.hold(VK_CONTROL).click(at(backButton)), run();
  EXPECT_EQ(rate(), -fixedOne);
  user.press(at(forwardButton)).then([&] { EXPECT_EQ(rate(), fixedOne); });
  user.moveTo(at(200)).release(), run();
  EXPECT_EQ(rate(), 0) << "leaving the button stops it";

  select(300, 240), goTo(100);
  user.hold(VK_MENU);
  // The jumps go to the start of the selection, to its end at 300 + 240 and to the end of the
  // movie.
  for (const TimeValue mark : {300, 540, 1200}) {
    user.click(at(forwardButton)), run();
    EXPECT_EQ(time(), mark);
  }
  // While the button is held the movie stands at the mark before, 540. Leaving the button takes
  // the jump back.
  user.press(at(backButton)).then([&] { EXPECT_EQ(time(), 540); }).moveTo(at(200)).release(), run();
  EXPECT_EQ(time(), 1200);
}

TEST_F(Player, ShiftSelectsWhatIsPlayedOrSteppedOver) {
  open();
  MovieControllerEnableEditing(controller, true);
  act(action::setKeysEnabled, true);
  goTo(120);
  // Playing goes on after the button is released, as long as Shift is down, and letting go of
  // Shift ends it.
  user.hold(VK_SHIFT).click(at(playButton)).wait(500).then([&] { EXPECT_EQ(rate(), fixedOne); });
  user.letGo(VK_SHIFT), run();
  EXPECT_EQ(rate(), 0);
  EXPECT_GT(time(), 420);
  EXPECT_EQ(selection().first, 120);
  EXPECT_NEAR(selection().second, time() - 120, 12);  // looking at the keys takes time

  user.key(VK_ESCAPE, {VK_SHIFT}), run();
  EXPECT_EQ(selection().second, 0);
  goTo(600);
  // Each step adds the frame it crosses, so two back from 600 select 480 to 600.
  user.key(VK_LEFT, {VK_SHIFT}).key(VK_LEFT, {VK_SHIFT}), run();
  EXPECT_EQ(selection(), Selection(480, 120));
}

TEST_F(Player, TheShuttleGoesToTwoAndAHalfTimesTheRate) {
  open();
  goTo(600);
  // 307 still belongs to the middle, where nothing moves, and 308 is the first place with a rate.
  // 322, beyond the end of the bar, gives the full rate forward and 286 the full rate back.
  user.hold(VK_MENU).press(at(307)).then([&] { EXPECT_EQ(rate(), 0); });
  user.moveTo(at(308)).then([&] { EXPECT_TRUE(rate() > 0 && rate() < fixedOne / 2); });
  user.moveTo(at(322)).then([&] { EXPECT_EQ(rate(), fixedOne * 5 / 2); });
  user.moveTo(at(286)).then([&] { EXPECT_EQ(rate(), -fixedOne * 5 / 2); });
  user.moveTo(at(200)).release(), run();
  EXPECT_EQ(rate(), 0);
  // With a preferred rate of 0 there is nothing to multiply, so the shuttle can't move the movie.
  MovieSetPreferredRate(movie, 0);
  user.click(at(316)), run();
  EXPECT_EQ(rate(), 0);
}

TEST_F(Player, TheVolumeFollowsPopUpAndKeys) {
  addSoundTrack(movie);
  MovieSetVolume(movie, 128);
  open();
  user.click(at(8)), run();
  EXPECT_EQ(MovieGetVolume(movie), 128);
  user.drag(at(8), at(8, barRow - 45)), run();
  EXPECT_EQ(MovieGetVolume(movie), 256);
  // Without Shift the pop-up ends at 256. With Shift it goes up to 768, three times as much.
  user.hold(VK_SHIFT).drag(at(8), at(8, barRow - 55)).letGo(VK_SHIFT), run();
  EXPECT_EQ(MovieGetVolume(movie), 768);
  act(action::setKeysEnabled, true);
  act(action::setVolume, 250);
  // The key with Shift adds 64, so 250 becomes 314. Without Shift the limit is 256 again, so the
  // next key up brings the volume down.
  user.key(VK_UP, {VK_SHIFT}).then([&] { EXPECT_EQ(MovieGetVolume(movie), 314); }).key(VK_UP),
      run();
  EXPECT_EQ(MovieGetVolume(movie), 256);
  user.hold(VK_CONTROL).hold(VK_MENU).click(at(8)), run();
  // Muting turns the sign and keeps the amount, so the earlier volume isn't lost.
  EXPECT_EQ(MovieGetVolume(movie), -256) << "muted";
}

TEST_F(Player, TheSizeBoxHasLimitsAndSteps) {
  // This is the picture's own size, though open() shows it at 320 by 60. With Control and Alt
  // held, the drags below settle on 160 by 120 and on half of that.
  TrackSetDimensions(picture, 160 * fixedOne, 120 * fixedOne);
  open();
  // Top and left are the smallest height and width, bottom and right the largest, so a drag to 390
  // ends at 350.
  constexpr Rectangle limits{20, 40, 150, 350};
  act(action::setSizeBoxBounds, &limits);
  // Takes hold 8 to the left of and 8 below the picture's corner, which is in the bar, and reads
  // the box anew because the last drag has moved it.
  const auto dragTo = [&](int h, int v) {
    Rectangle box;
    MovieGetBox(movie, &box);
    user.drag(at(box.right - 8, box.bottom + 8), at(h, v)), run();
    MovieGetBox(movie, &box);
    return std::pair<int, int>(box.right, box.bottom);
  };
  seen.clear();
  EXPECT_EQ(dragTo(390, 50), std::pair(350, 50));
  EXPECT_TRUE(std::ranges::count(seen, action::sizeChanged));
  user.hold(VK_CONTROL).hold(VK_MENU);
  EXPECT_EQ(dragTo(250, 70), std::pair(160, 120));
  EXPECT_EQ(dragTo(100, 30), std::pair(80, 60));
}

TEST_F(Player, ASoundHasOnlyABarWhichCanBeMadeWider) {
  TrackDispose(picture);
  addSoundTrack(movie);
  Rectangle bounds = {};
  controller = MovieControllerNew(movie, &bounds, placeAtTopLeft);
  MovieControllerGetBoundsRect(controller, &bounds);
  EXPECT_EQ(bounds, (Rectangle{0, 0, 16, 320}));
  constexpr Rectangle limits{20, 40, 150, 350};
  act(action::setSizeBoxBounds, &limits);
  // The mouse also goes down by 32, but without a picture the bar stays 16 high and just the width
  // follows.
  user.hold(VK_SHIFT).drag(at(312, 8), at(200, 40)).letGo(VK_SHIFT), run();
  MovieControllerGetBoundsRect(controller, &bounds);
  EXPECT_EQ(bounds, (Rectangle{0, 0, 16, 200}));
  // There are no frames to go by, so a step is 150 units, a quarter of a second. A copy with
  // nothing selected is as long.
  act(action::step, 1);
  EXPECT_EQ(time(), 150);
  MovieControllerEnableEditing(controller, true);
  EXPECT_EQ(MovieGetDuration(OwnedMovie(MovieControllerCopy(controller))), 150);
  constexpr Rectangle room{20, 30, 60, 230};
  MovieControllerPosition(controller, &room, nullptr, 0);
  MovieControllerGetBoundsRect(controller, &bounds);
  EXPECT_EQ(bounds, (Rectangle{24, 30, 40, 230}));
}

TEST_F(Player, TheBadgeStandsForAHiddenBar) {
  open(newControllerWithBadge | newControllerHidden);
  const std::uint32_t frame = frameColor(video, 0);
  // The badge covers this place while the movie is stopped and the bar is hidden.
  EXPECT_NE(pixel(22, 38), frame);
  // At a 64th of the speed a frame lasts 6.4 seconds, so frame 0 still shows, and the change of
  // colour comes from the badge alone.
  act(action::play, fixedOne / 64), run();
  EXPECT_EQ(pixel(22, 38), frame);
  act(action::play, 0);
  user.click(at(22, 38)), run();
  EXPECT_TRUE(MovieControllerIsVisible(controller));
  EXPECT_EQ(pixel(22, 38), frame);
}

TEST_F(Player, AMovieIsActivatedToPlayAndGivenBackWhole) {
  open();
  ScanRegion** const corner = NewEmptyRegion();
  SetRegionToRectCoordinates(corner, 0, 0, 10, 10);
  MovieControllerSetClip(controller, nullptr, corner);
  // The region goes at once, so the controller may not depend on the caller's handle.
  DisposeRegionHandle(corner);
  MovieSetActive(movie, false);
  act(action::play, fixedOne), idleFor(500);
  EXPECT_TRUE(MovieIsActive(movie));
  EXPECT_NEAR(time(), 300, 1);
  MovieControllerDispose(std::exchange(controller, 0));
  // The movie had no clip before, so the controller's may not stay behind on it.
  EXPECT_EQ(MovieGetDisplayClipRegion(movie), nullptr);
}

TEST_F(Player, PlayedAgainAtAnotherSpeedItIsHeardInStep) {
  constexpr int rate = 22050;
  std::string levels;  // each tells its time in the movie
  // Multiplying before dividing keeps the precision: sample 22050 gets 600 + 1. The 1 keeps the
  // first samples from being 0, which couldn't be told from silence.
  for (int frame = 0; frame < 2 * rate; ++frame) levels += bigEndian(frame * 600 / rate + 1, 2);
  addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
    addSamples(media, describeSound({.rate = rate}), levels, 1, 2 * rate);
  });
  open();
  // Each drawing takes 20 ms, so a sound that isn't lined up with the movie's clock would show.
  const auto drawSlowly = [](Movie, Word) -> ErrorCode { return letTimePass(20), noError; };
  MovieSetDrawCompleteProc(movie, drawSlowly, 0);
  // At double speed the movie is over after 1000 ms, so the second play starts it afresh.
  act(action::prerollAndPlay, 2 * fixedOne), idleFor(1100);
  act(action::prerollAndPlay, fixedOne), idleFor(500);
  const SoundListener listener;
  MovieControllerIdle(controller);
  letTimePass(10);
  const auto heard = audible(listener.heard());
  ASSERT_FALSE(heard.empty());
  // The last sample heard carries its own movie time, which has to match the clock to within 5
  // units.
  EXPECT_NEAR(heard.back().left, time(), 5);
}

class ArrivingMovie : public Player {
 protected:
  ArrivingMovie() { data.addTrack(movie); }
  ~ArrivingMovie() override {  // both go before the data's handler
    MovieControllerDispose(std::exchange(controller, 0));
    movie.dispose();
  }
  // Three seconds of data. A derived class's members are destroyed before those of its base, so
  // without the destructor above this would go while movie still needed it.
  const ArrivingData data{3};
};

TEST_F(ArrivingMovie, EndsAtWhatIsLoaded) {
  // 100 is one of the three seconds, so the time can't go beyond 600.
  data.arrived = 100;
  open();
  goTo(900);
  EXPECT_EQ(time(), 600);
  EXPECT_EQ(pixel(250, barRow), 0xF0F0F0u) << "the rest of the slider is pale";
  // The controller goes by the notice: the amount arrived is still 100, yet 900 can be reached
  // afterwards.
  const LoadedTimeNotice notice{0, 1800};
  EXPECT_TRUE(act(action::loadedTimeChanged, &notice));
  goTo(900);
  EXPECT_EQ(time(), 900);
}

TEST_F(ArrivingMovie, PlayingGoesOnAsTheDataArrives) {
  open();
  act(action::prerollAndPlay, fixedOne), idleFor(600);
  // Nothing has arrived yet, so it waits at the start.
  EXPECT_EQ(time(), 0);
  data.arrived = 100, idleFor(600);
  act(action::prerollAndPlay, fixedOne);
  for (const int seconds : {1, 2, 3}) {
    data.arrived = 100 * seconds;
    // 800 ms are 480 units, less than the 600 that each round adds. If the wait at the last edge
    // counted as playing time, the movie would be at the new edge by now. The next 1500 ms are
    // more than enough to reach it, and there it has to stay.
    idleFor(800);
    EXPECT_LT(time(), 600 * seconds) << "it has leapt";
    idleFor(1500);
    EXPECT_EQ(time(), 600 * seconds);
  }
}
