/*
 * Drives the standard progress window through its component calls, its plain procedure and a
 * movie's progress reports, and checks it by the pixels on the screen. A window is opened, updated
 * and closed in that order, and it appears only at an update. The `Progress` fixture holds one
 * instance for its tests, while tests that depend on the lifetime of a window or on the screen's
 * depth open their own. `filled` turns the bar into a width, so fractions can be compared with
 * pixels out of 188.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "support/dialog_user.h"
#include "support/screenshots.h"

namespace lumenfold {
namespace {

constexpr int stopButton = 1, titleText = 2, barWidth = 188;

class Progress : public testing::Test {
 protected:
  bool update(FixedPoint fraction) {
    // Starts as neither 0 nor 1, so an update that leaves it unwritten reads as cancelled and
    // fails the caller's check.
    std::uint8_t cancelled = 7;
    EXPECT_EQ(StdProgressUpdate(progress, fraction, &cancelled), noError);
    return cancelled;
  }

  /// How many pixels of the bar's middle row are dark; the others within its frame must be light.
  static int filled() {
    const platform::desktop::Image screen = platform::desktop::picture();
    // The point is given as vertical, then horizontal: 41 down and 10 across.
    const platform::POINT left = pointIn(frontDialog(), {41, 10});
    int width = 0;
    while (screen.at(left.x + width, left.y) == 0x404040) ++width;
    // Columns 0 and 187 are left out of the check for light pixels, as the frame lies there.
    for (int x = std::max(width, 1); x < barWidth - 1; ++x)
      EXPECT_EQ(screen.at(left.x + x, left.y), 0xCCCCFFu) << x;
    return width;
  }

  DesktopUser user;
  const OwnedInstance progress{OpenFirstMatchingInstance(progressComponentType, 0)};
};

TEST_F(Progress, ShowsAtTheFirstUpdateAndFillsItsBar) {
  // An update without an open dialog is accepted and does not cancel.
  EXPECT_FALSE(update(fixedOne));
  DrawingPort* const port = GetCurrentPort(nullptr);
  const ResourceFileRef file = CurrentResourceFileRef();
  StdProgressSetTitle(progress, CountedString("Counting Sheep"));
  ASSERT_EQ(StdProgressOpenDialog(progress), noError);
  EXPECT_EQ(GetFrontWindow(), nullptr);
  // Fractions are 16.16 fixed point: 0x4000 is a quarter, 188 / 4 = 47 pixels, and a negative one
  // counts as 0.
  for (const auto& [fraction, width] : {std::pair{-5, 0}, {0x4000, 47}, {0x8000, 94}}) {
    EXPECT_FALSE(update(fraction));
    EXPECT_EQ(filled(), width);
  }
  saveScreenshot("progress", frontDialog());
  EXPECT_EQ(itemText(frontDialog(), titleText), "Counting Sheep");
  // One and a half is held to the full width.
  update(0x18000);
  EXPECT_EQ(filled(), barWidth);
  StdProgressCloseDialog(progress);
  EXPECT_EQ(GetFrontWindow(), nullptr);
  EXPECT_EQ(GetCurrentPort(nullptr), port);
  EXPECT_EQ(CurrentResourceFileRef(), file);
}

TEST_F(Progress, TakesNoTimeWhenNothingWaits) {
  StdProgressOpenDialog(progress);
  // Shows the window first, so that the time for opening it is not measured.
  update(0);
  const std::uint32_t start = platform::timeGetTime();
  for (int step = 0; step < 100; ++step) update(step * fixedOne / 100);
  EXPECT_LT(platform::timeGetTime() - start, 300u);
}

TEST_F(Progress, StandsAThirdDownTheScreenOrAWindow) {
  const auto corner = [&] {
    StdProgressOpenDialog(progress);  // the one before goes
    update(0);
    platform::RECT frame{};
    platform::GetWindowRect(GetNativeWindowHandle(frontDialog()), &frame);
    return std::pair{frame.left, frame.top};
  };
  const int top = GetMenuBarHeightGlobal();
  // The window is 280 by 56: centred across, with a third of the free height above it, counted
  // from below the menu bar.
  EXPECT_EQ(corner(), std::pair((1024 - 280) / 2, top + (768 - top - 56) / 3));
  const Rectangle bounds{100, 200, 456, 600};
  ToolboxWindow* const window = CreateNativeWindow(nullptr, &bounds, CountedString(), true,
                                                   windowFrame::plain, inFront, false, 0);
  const platform::POINT origin = pointIn(window, {0, 0});
  StdProgressPlaceNearWindow(progress, window);
  // The same rule within the window: 400 by 356 leaves 60 at the left and 100 above.
  EXPECT_EQ(corner(), std::pair(origin.x + (window->portRect.right - 280) / 2,
                                origin.y + (window->portRect.bottom - 56) / 3));
  StdProgressCloseDialog(progress);
  EXPECT_EQ(GetFrontWindow(), window);
  DisposeWindowRecord(window);
}

TEST_F(Progress, MovesABarControlOnlyWhereThereIsOne) {
  constexpr std::int16_t barFamily = 5;
  SetCapability("appr"_4cc, 1);
  // Returns the instance, so the window lives as long as the caller keeps it.
  const auto showQuarter = [] {
    OwnedInstance other(OpenFirstMatchingInstance(progressComponentType, 0));
    std::uint8_t cancelled = 0;
    StdProgressOpenDialog(other);
    StdProgressUpdate(other, fixedOne / 4, &cancelled);
    return other;
  };
  ControlRegisterDefinition(barFamily,
                            [](std::int16_t, ControlHandle, std::int16_t, Word) { return 0; });
  {
    const OwnedInstance shown = showQuarter();
    // A quarter is 1250, so the control runs to 5000.
    EXPECT_EQ(ControlGetValue(itemControl(frontDialog(), 3)), 1250);
  }
  // The block above has ended the first instance before its control definition is withdrawn.
  ControlRegisterDefinition(barFamily, nullptr);
  const OwnedInstance shown = showQuarter();
  EXPECT_EQ(filled(), barWidth / 4);
  // Capabilities outlast the fixture, so later tests would still find this one.
  RemoveCapability("appr"_4cc);
}

TEST_F(Progress, StopHoldsUntilTheNextOperation) {
  PlainProgressProc procedure = nullptr;
  StdProgressGetProcedure(progress, &procedure);
  procedure(progressOpen, 0, progress);
  EXPECT_EQ(procedure(progressUpdate, 0, progress), noError);
  user.clickAt(dialogItem(stopButton));
  // Updates go on until the click has been taken, since it is during updates that the window sees
  // it.
  user.runUntilDone([&] { procedure(progressUpdate, 0, progress); });
  // The stop is kept: a later update is refused and leaves the bar at 0, until close and open
  // start afresh.
  EXPECT_EQ(procedure(progressUpdate, fixedOne, progress), codecCancelledError);
  EXPECT_EQ(filled(), 0);
  procedure(progressClose, 0, progress);
  procedure(progressOpen, 0, progress);
  EXPECT_EQ(procedure(progressUpdate, 0, progress), noError);
}

TEST_F(Progress, TheUserStopsASlowOperationOnAMovie) {
  RegisterMovieClient();
  const Movie movie = MovieNew(0);
  MovieSetProgressProc(movie, standardProgressWindow, 0);
  // Lets time pass and then reports another 100 units of the total given to `MovieProgressBegin`.
  const auto workFor = [&](int milliseconds) {
    platform::letTimePass(milliseconds);
    return MovieReportProgress(movie, 100);
  };
  MovieProgressBegin(movie, progressImport, 150);  // more than half is done when it is slow
  // The first report comes after 1.6 seconds with 100 of 150 done, too far along for a window to
  // be worth showing.
  for (int report = 0; report < 2; ++report) workFor(1600);
  EXPECT_EQ(GetFrontWindow(), nullptr);
  MovieProgressEnd(movie);

  for (const bool byKey : {false, true}) {
    MovieProgressBegin(movie, progressImport, 1000);
    EXPECT_EQ(workFor(1400), noError);
    EXPECT_EQ(GetFrontWindow(), nullptr);
    EXPECT_EQ(workFor(400), noError);
    EXPECT_EQ(workFor(400), noError);
    EXPECT_EQ(itemText(frontDialog(), titleText), "Importing Movie");
    // Three reports of 100 out of 1000 make 3/10, which is 56 pixels.
    EXPECT_EQ(filled(), barWidth * 3 / 10);

    // All of it happens between two reports.
    using namespace platform::desktop;
    const platform::POINT stop = itemMiddle(frontDialog(), stopButton);
    moveMouse(stop.x, stop.y);
    // Key 27 is Escape; the "x" typed before it must not hide it.
    byKey ? (typeText("x"), pressKey(27), releaseKey(27)) : (pressMouse(), releaseMouse());
    EXPECT_EQ(workFor(400), progressStoppedError);
    MovieProgressEnd(movie);
    EXPECT_EQ(GetFrontWindow(), nullptr);
    user.events();
  }
  MovieDispose(movie);
  UnregisterMovieClient();
}

TEST(ProgressOnAShallowScreen, IsBlackOnWhite) {
  // The depth is changed while the library is down, so that it starts up on the new screen.
  const auto restart = [](int depth) {
    LibraryTerminate();
    platform::desktop::setMode({.bitsPerPixel = depth});
    return LibraryInitialize(0);
  };
  ASSERT_EQ(restart(4), noError);
  {
    const OwnedInstance progress(OpenFirstMatchingInstance(progressComponentType, 0));
    std::uint8_t cancelled = 0;
    StdProgressOpenDialog(progress);
    StdProgressUpdate(progress, fixedOne / 2, &cancelled);
    const platform::desktop::Image screen = platform::desktop::picture();
    // Half of 188 is 94, so column 93 is the last black one and column 94 the first white one.
    const platform::POINT middle = pointIn(frontDialog(), {41, 10 + barWidth / 2});
    EXPECT_EQ(screen.at(middle.x - 1, middle.y), 0u);
    EXPECT_EQ(screen.at(middle.x, middle.y), 0xFFFFFFu);
  }
  // Gives the tests that follow a 32-bit screen again; the block above has closed its instance
  // before the library ends.
  restart(32);
}

}  // namespace
}  // namespace lumenfold
