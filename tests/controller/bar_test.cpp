/*
 * Tests the movie controller's bar: its layout against a second calculation, its buttons, slider
 * and chapter menu through a simulated user, and its drawing through the pixels of a simulated
 * desktop. The Player base supplies movie, window, controller and user. Steps given to the user
 * are lined up, and run() plays them; a then() looks at the state between two steps. Where the
 * screen doesn't show enough, insideOf reaches the controller's own state.
 */
#include "controller/state.h"
#include "player.h"
#include "support/screenshots.h"

using namespace lumenfold;
using namespace lumenfold::controller;
using namespace lumenfold::platform;

namespace {

using Edges = std::map<int, std::pair<int, int>>;

/// The parts that aren't empty, worked out with nothing but numbers.
Edges plainLayout(int width, const BarWishes& wishes) {
  Edges parts;
  // Wide bars have a slider. The limit is 48 pixels, or 64 with a size box.
  const bool wide = width - 32 >= (wishes.sizeBox ? 32 : 16);
  // Counts how many parts of 16 pixels still fit, and goes down as they are placed. At width 100
  // that is (100 - 32) / 16 = 4.
  int cells = (width - (wide ? 32 : 0)) / 16, left = 0, right = width;
  if (cells == 0) return parts;
  if (wishes.sizeBox) {
    parts[sizeBox] = {--cells == 0 && !wide ? 0 : right - 16, right};
    // 15 and not 16, because neighbours share one column of pixels as their border.
    right -= 15;
  }
  if (cells > 0) {
    bool volume = wishes.volumeButton;
    // With a single cell left, the play button takes it.
    if (!wide && cells < 2) volume = false;
    // A narrow bar has no slider to take up the rest, so its buttons widen. At width 40 with a
    // volume button and no size box, w is (40 + 2) / 2 = 21.
    const int w = wide ? 16 : !volume ? right - left + 1 : (right - left + 2) / 2;
    if (wishes.customButton) --cells, parts[customButton] = {right - w, right}, right += 1 - w;
    if (volume) --cells, parts[volumeButton] = {left, left + w}, left += w - 1;
    --cells, parts[playButton] = {left, left + w}, left += w - 1;
  }
  // Both step buttons or neither. With right at 100 and s at 16, forward takes 84 to 100 and back
  // 69 to 85, and right becomes 70, again with one shared column each.
  if (cells >= 2 && wishes.stepButtons) {
    const int s = cells == 2 && !wide ? (right - left + 2) / 2 : 16;
    parts[forwardButton] = {right - s, right};
    parts[backButton] = {right - 2 * s + 1, right - s + 1};
    right -= 2 * s - 2;
  }
  // The list gives way unless more than 80 pixels remain for the slider: a list of 70 needs over
  // 150 between left and right.
  if (const int list = wishes.chapterListWidth; wide && list && right - left - list > 80)
    parts[chapterList] = {right - list, right}, right -= list;
  if (wide && right > left) parts[slider] = {left, right};
  return parts;
}

// The instance's storage word is the pointer. The reference ends with the controller, so fetch it
// anew after another one is made.
Controller& insideOf(InstanceReference controller) {
  return *fromWord<Controller*>(GetInstanceStorage(controller));
}

/// Before the test's window opens.
class Screen : public testing::WithParamInterface<int> {
 protected:
  // A parameter of 1 doesn't mean a 1-bit screen: it runs at 32 bits, and the test itself takes
  // the colour strip away.
  Screen() { restart(GetParam() == 1 ? 32 : GetParam()); }
  ~Screen() { restart(32); }
  // The mode changes while the library is down, so that it starts up with the new depth.
  static void restart(int depth) {
    LibraryTerminate();
    desktop::setMode({.bitsPerPixel = depth});
    LibraryInitialize(0);
  }
};
// The order of the bases matters: Screen is constructed before Player and destroyed after it, so
// no window is open during a restart.
class BarOnScreen : public Screen, public Player {};

}  // namespace

TEST(BarLayout, AgreesWithAPlainModelAtEveryWidth) {
  for (int width = 0; width <= 700; ++width) {
    // One bit for each wish, the highest for a chapter list of 70 pixels.
    for (int set = 0; set < 32; ++set) {
      const BarWishes wishes{bool(set & 1), bool(set & 2), bool(set & 4), bool(set & 8),
                             set & 16 ? 70 : 0};
      Edges found;
      for (int part = 0;
           const Rectangle& place : layOutBar(rectangleOf(5, 0, 21, width), wishes).parts) {
        if (!isEmpty(place)) found[part] = {place.left, place.right};
        // Counts empty places too, since the index names the part.
        ++part;
      }
      ASSERT_EQ(found, plainLayout(width, wishes)) << width << " wide, set " << set;
    }
  }
  // A line this short leaves the thumb no way to go, so each position means the start time, 7, and
  // the thumb stays put.
  const TimeLine stuck{rectangleOf(0, 30, 16, 40), {7, 100}};
  EXPECT_EQ(stuck.timeAt(35), 7);
  EXPECT_EQ(stuck.thumbAt(50).left, 31);
}

TEST_F(Player, TheThumbMovesAloneAndAtMostTwiceASecond) {
  addSoundTrack(movie);
  open();
  Rectangle line;
  EXPECT_TRUE(act(action::getSliderRect, &line));
  EXPECT_EQ(line, rectangleOf(height, 35, height + 16, 285));
  const auto thumbLeft = [&] {  // its side is the only run of that shade in this row
    for (int h = 31; h < 290; ++h)
      if (pixel(h, barRow) == 0x464646) return h;
    return -1;
  };
  for (const TimeValue t : {0, 7, 599, 1200}) {
    // The thumb travels 248 pixels for a duration of 1200. At 599 it has gone 599 * 248 / 1200 =
    // 123, rounded down.
    goTo(t);
    EXPECT_EQ(thumbLeft(), 31 + t * 248 / 1200);
  }
  goTo(0);
  act(action::play, fixedOne), idleFor(10);
  // A mark on the slider, away from the thumb. Drawing the whole slider again would wipe it out.
  const Rectangle mark = rectangleOf(height, 200, height + 16, 210);
  SetCurrentPort(window);
  PaintRectangle(&mark);
  std::set<int> places;
  for (int turn = 0; turn < 12; ++turn) idleFor(100), places.insert(thumbLeft());
  // Twelve idles of 100 ms make 1.2 seconds: the place at the start and two moves, half a second
  // apart.
  EXPECT_EQ(places.size(), 3u);
  EXPECT_EQ(pixel(205, barRow), 0u) << "more than the thumb was drawn";

  act(action::play, 0), idleFor(10);
  // Paints over the whole window, so that anything drawn later changes the memory.
  PaintRectangle(&static_cast<ToolboxWindow*>(window)->portRect);
  const auto before = desktop::memory();
  idleFor(1100);
  EXPECT_TRUE(desktop::memory() == before) << "an idle of a stopped movie has drawn";
}

TEST_F(Player, TheThumbAndButtonsEndWhereTheMouseLetsGoWhileATimerWorks) {
  open();
  MovieControllerEnableEditing(controller, true);
  constexpr int playButton = 8, forwardButton = 312;
  // Once with plain user input and once with the drag run inside a timer's callback; the results
  // must agree.
  for (const bool inTimer : {false, true}) {
    const auto drag = [&](POINT from, POINT to) {
      inTimer ? user.dragInTimer(from, to, GetNativeWindowHandle(window))
              : void(user.drag(from, to));
      user.letGo(VK_SHIFT), run();
    };
    select(0, 0), goTo(0);
    drag(at(35), at(160));
    // 125 of the 248 pixels are about 604 of 1200. The 50 allowed are some 10 pixels.
    EXPECT_NEAR(time(), 600, 50) << inTimer;
    user.hold(VK_SHIFT), drag(at(160), at(220));
    EXPECT_NEAR(selection().second, 290, 50) << inTimer;
    goTo(0), drag(at(forwardButton), at(forwardButton));
    EXPECT_EQ(time(), 60) << inTimer;
    // Released 40 pixels above the button, so the press must not start the movie.
    drag(at(playButton), at(playButton, barRow - 40));
    EXPECT_EQ(rate(), 0) << inTimer;
  }
}

TEST_F(Player, AClickThatWaitsBehindADragTakesItNowhere) {
  open();
  user.press(at(35)).moveTo(at(160)).wait(100).then([this] {
    // Fires during the drag. It lets go where the drag has got to, then clicks in the screen's
    // corner before the controller has handled the release. The drag must still end at 160, which
    // is about 604.
    SetTimer(GetNativeWindowHandle(window), 99, 1, [](HWND own, auto, std::uintptr_t id, auto) {
      // First of all, so that the clicks below are made once.
      KillTimer(own, id);
      desktop::releaseMouse(), desktop::moveMouse(0, 0);
      desktop::pressMouse(), desktop::releaseMouse();
    });
  });
  user.wait(100), run();
  EXPECT_NEAR(time(), 600, 50);
}

TEST_F(Player, APullOfTheVolumeCountsFromItsPress) {
  addSoundTrack(movie);
  open();
  constexpr int volumeButton = 8;
  const int before = MovieGetVolume(movie);
  // Press and release without a pull leave the volume as it was.
  user.click(at(volumeButton)), run();
  EXPECT_EQ(MovieGetVolume(movie), before);
  user.then([this] {  // it is over before the slider shows
    const POINT from = at(volumeButton), to = at(volumeButton, barRow + 30);
    desktop::moveMouse(from.x, from.y), desktop::pressMouse(), desktop::moveMouse(to.x, to.y);
  });
  user.wait(100).release(), run();
  EXPECT_LT(MovieGetVolume(movie), before);
}

TEST_F(Player, TheColoursFollowTheSystemsButtons) {
  open();
  desktop::setButtonColors(0xD0A060, 0x102080);
  MovieControllerDraw(controller, window);
  const ColorEntry* entries = (*insideOf(controller).bar.colors)->entries;
  // Entry 4 is the button colour itself. Below it the entries blend towards white, above it
  // towards black: entry 2 is (2 * 41120 + 2 * 65535) / 4 = 53327.
  for (int k = 1; k < 15; ++k)
    EXPECT_EQ(entries[k].color.green,
              k <= 4 ? (k * 0xA0A0 + (4 - k) * 65535) / 4 : 0xA0A0 * (15 - k) / 11);
  EXPECT_EQ(pixel(7, barRow), 0x102080u) << "the sign of the play button";
  EXPECT_EQ(pixel(100, height + 12), 0xD0A060u) << "the slider";
  // The colours belong to the desktop and not to this test's window, so they are put back.
  desktop::setButtonColors(0xC0C0C0, 0);
}

TEST_F(Player, PlacesMovieAndBar) {
  TrackSetDimensions(picture, 160 * fixedOne, 120 * fixedOne);
  const auto boundsAfter = [&](Rectangle room, std::uint32_t flags) {
    MovieControllerDispose(controller);
    // Placing a movie can scale it through its matrix, so each case starts from the natural 160 by
    // 120.
    MovieSetMatrix(movie, nullptr);
    controller = MovieControllerNew(movie, &room, flags);
    MovieControllerGetBoundsRect(controller, &room);
    return room;
  };
  // 120 rows of movie and 16 of bar: 10 + 136 = 146.
  EXPECT_EQ(boundsAfter(rectangleOf(10, 20, 210, 220), placeAtTopLeft),
            rectangleOf(10, 20, 146, 180));
  // Centred in what is left over: (216 - 136) / 2 = 40 and (200 - 160) / 2 = 20.
  EXPECT_EQ(boundsAfter(rectangleOf(0, 0, 216, 200), 0), rectangleOf(40, 20, 176, 180));
  // 82 columns are too few for 160, so the movie is halved to 80 by 60 and not fitted to the last
  // pixel.
  EXPECT_EQ(boundsAfter(rectangleOf(0, 0, 216, 82), 0), rectangleOf(70, 1, 146, 81));
  EXPECT_EQ(boundsAfter(rectangleOf(0, 0, 100, 200), placeFilling), rectangleOf(0, 0, 100, 200));
  // The bar hangs below the room, down to 141, and the frame adds one pixel on each side.
  EXPECT_EQ(boundsAfter(rectangleOf(5, 5, 125, 165), placeAtTopLeft | newControllerWithFrame),
            rectangleOf(4, 4, 142, 166));

  MovieControllerSetAttached(controller, false);
  Rectangle bar = rectangleOf(150, 10, 160, 300);
  // A bar of 10 rows is reported as an error and yet placed, with 16 rows, as the bounds below
  // show.
  EXPECT_EQ(MovieControllerPosition(controller, nullptr, &bar, 0), controllerHeightError);
  MovieControllerGetBoundsRect(controller, &bar);
  EXPECT_EQ(bar, rectangleOf(150, 10, 166, 300));
  MovieControllerRemoveMovie(controller);
  EXPECT_EQ(MovieControllerSetDuration(controller, -1), parameterError);
  MovieControllerSetDuration(controller, 100);
  user.click(at(295, 158)).drag(at(100, 158), at(310, 158)), run();
  // The drag goes past the right end, and the time stops at the duration.
  EXPECT_EQ(MovieControllerGetCurrentTime(controller, nullptr), 100);
  MovieControllerSetAttached(controller, true);
  EXPECT_EQ(MovieControllerPosition(controller, nullptr, nullptr, 0), parameterError);
}

TEST_P(BarOnScreen, EveryButtonLooksPressedOnlyWhileItIs) {
  addSoundTrack(movie);
  addSideTrack(picture, "chap"_4cc, "teXt"_4cc, {"Dusk", "Lanterns", "Night"}, 400);
  open();
  if (GetParam() == 1) insideOf(controller).artwork->color.strip = {};
  desktop::setButtonColors(0xC1C1C1, 0);  // so that it looks for its strip again
  act(action::setFlags, controllerFlag::noMovieFrame | controllerFlag::customButton);
  MovieControllerEnableEditing(controller, true);
  select(500, 400), goTo(600), run();
  const auto look = [&](const std::string& what) {
    saveScreenshot("bar_" + std::to_string(GetParam()) + "_" + what, window);
  };
  look("usual");
  const Controller& inside = insideOf(controller);
  for (const Part part : {playButton, backButton, forwardButton, volumeButton, chapterList}) {
    // Four columns in and two rows down is the button's face, beside its sign.
    const int h = inside.bar.layout.parts[part].left + 4;
    const std::uint32_t usual = pixel(h, height + 2);
    user.press(at(h + 4)).then([&] {
      look("pressed_" + std::to_string(part));
      EXPECT_TRUE(pixel(h, height + 2) != usual || part == volumeButton) << part;
    });
    // The step above refers to this round's h and usual, so run() has to finish before the next
    // round begins.
    user.release(), run();
    EXPECT_EQ(pixel(h, height + 2), usual) << part;
    EXPECT_GE(usual & 0xFF, 0xC0u) << part;
  }
  act(action::setUseBadge, true);
  MovieControllerSetVisible(controller, false), run();
  look("badge");
  desktop::setButtonColors(0xC0C0C0, 0);
}
INSTANTIATE_TEST_SUITE_P(Depths, BarOnScreen, testing::Values(1, 8, 16, 24, 32));

class IndexedScreen : public Screen, public Player {};
TEST_P(IndexedScreen, APaletteTrackChangesItsColours) {
  // Sixteen bytes: ten zeros, then red, green and blue in two bytes each. The factor 0x101 doubles
  // the byte, so 0x57 becomes 0x5757.
  const auto tableOf = [](int red) {
    return bigEndian(0, 8) + bigEndian(0, 2) + bigEndian(red * 0x101, 2) +
           bigEndian(0x1212'3434, 4);
  };
  // The third table is cut after 12 bytes, just behind its red.
  addSideTrack(picture, "ctab"_4cc, "ctab"_4cc,
               {tableOf(0x57), tableOf(0x9B), tableOf(1).substr(0, 12)}, 400);
  // Looks at the high bytes in all 256 screen colours. Green has to be 0x12 too, so that another
  // colour with the same red is not taken for it.
  const auto screenHas = [](int red) {
    const ColorLookupTable& table = **(*(*GetMainScreenDevice())->map)->colorTable;
    return std::any_of(table.entries, table.entries + 256, [red](const ColorEntry& entry) {
      return entry.color.red >> 8 == red && entry.color.green >> 8 == 0x12;
    });
  };
  open();
  EXPECT_FALSE(screenHas(0x57));
  act(action::setFlags, controllerFlag::noMovieFrame | controllerFlag::useWindowPalette);
  EXPECT_TRUE(screenHas(0x57));
  act(action::prerollAndPlay, fixedOne), idleFor(800);
  EXPECT_TRUE(screenHas(0x9B) && !screenHas(0x57));
  idleFor(800);
  EXPECT_FALSE(screenHas(0x9B)) << "a table that is cut short is none";
  run();
  // Changing the screen's colours must leave nothing in the window waiting to be redrawn.
  EXPECT_TRUE(RegionIsEmpty(static_cast<ToolboxWindow*>(window)->updateRegion));
}
INSTANTIATE_TEST_SUITE_P(Depths, IndexedScreen, testing::Values(8));

TEST_F(Player, ChaptersThatAreMadeAnewTakeThePlaceOfTheOldOnes) {
  // Disposed of before the controller opens, so its chapter must not turn up.
  TrackDispose(addSideTrack(picture, "chap"_4cc, "teXt"_4cc, {"Old"}, 400));
  addSideTrack(picture, "chap"_4cc, "teXt"_4cc, {"New"}, 400);
  open();
  const Chapters& chapters = insideOf(controller).chapters;
  ASSERT_EQ(chapters.all.size(), 1u);
  EXPECT_EQ(chapters.all[0].name, "New");
}

TEST_F(Player, TheChapterMenuMovesTheMovie) {
  // Each text starts with its length in two bytes. 3 cuts "One..." to "One"; 900 is more than is
  // there, and "Two" ends with its data.
  const Track names = addSideTrack(picture, "chap"_4cc, "text"_4cc,
                                   {bigEndian(3, 2) + "One...", bigEndian(900, 2) + "Two",
                                    bigEndian(300, 2) + std::string(5, 'x')},
                                   300);
  // The chapters now begin at 120, 420 and 720.
  TrackSetOffset(names, 120);
  open();
  const Chapters& chapters = insideOf(controller).chapters;
  ASSERT_EQ(chapters.all.size(), 3u);
  EXPECT_EQ(chapters.all[0].name + chapters.all[1].name, "OneTwo");
  goTo(200);
  const Rectangle list = insideOf(controller).part(chapterList);
  // The first and last row of the list: a press there must not pick a neighbouring chapter.
  for (const int edge : {list.top + 0, list.bottom - 1}) {
    user.press(at(270, edge)).then([&] { EXPECT_EQ(time(), 200) << "a click alone"; }).release();
    run();
  }
  user.press(at(270)).then([&] { EXPECT_EQ(time(), 200); });
  // The movie follows while the button is still down. One row further is the second chapter, 120 +
  // 300 = 420.
  user.moveTo(at(270, barRow + 15)).then([&] { EXPECT_EQ(time(), 420); });
  user.moveTo(at(100, barRow + 15)).release(), run();
  EXPECT_EQ(time(), 200) << "released outside";
  user.hold(VK_SHIFT).drag(at(270), at(270, barRow + 15)).letGo(VK_SHIFT), run();
  // With shift held, the chapter is selected: its start and its length.
  EXPECT_EQ(selection(), Selection(420, 300));
  EXPECT_EQ(chapters.current, 1u);

  // The segment runs from 730 to 930, so even the third chapter begins before it.
  MovieSetPlaySegment(movie, 730, 200);
  MovieControllerMovieChanged(controller, movie), goTo(800);
  EXPECT_EQ(chapters.all.size(), 3u) << "a play segment hides no chapter";
  EXPECT_EQ(chapters.current, 2u);

  // Takes away whatever error this leaves, so that the check below sees that of
  // MovieControllerMovieChanged alone.
  TrackDisposeMedia(TrackGetMedia(names)), TakeMovieError();
  MovieControllerMovieChanged(controller, movie);
  EXPECT_EQ(TakeMovieError(), noError) << "a track without a media has no chapters";
  EXPECT_TRUE(chapters.all.empty());
}
