/*
 * Takes over the screen and gives it back, shows a movie's information and searches its text, and
 * compares the results with what can be observed from outside. The full-screen tests carry a state
 * pointer from FullScreenBegin to FullScreenEnd and look at pixels, display mode, menu bar and
 * cursor in between and afterwards. The other tests register AboutBox and TextHandler as
 * components for the library to call. Static members of these two pass data between the test and
 * instances that it does not hold itself.
 */
#include <gtest/gtest.h>
#include <lumenfold/colors.h>
#include <lumenfold/globals.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_presentation.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/palettes.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>
#include <lumenfold/user_data.h>

#include "movie/core/records.h"
#include "support/desktop_user.h"
#include "support/stand_ins.h"
#include "support/test_movies.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

namespace desktop = platform::desktop;

// ShowCursor returns the counter after changing it, so one step down and one up reads it without
// altering it: from 0 it goes to -1 and back, and 0 is returned.
int cursorLevel() {
  platform::ShowCursor(false);
  return platform::ShowCursor(true);
}

TEST(FullScreen, TakesTheScreenAndGivesItBack) {
  const int widthBefore = desktop::mode().width;
  const std::int16_t barBefore = GetMenuBarHeightGlobal();
  FullScreenState* state = nullptr;
  std::int16_t width = 640, height = 480;
  // With onlyTrySize the call succeeds but must leave the state null and the screen's mode as it
  // was, so there is nothing to end.
  ASSERT_EQ(FullScreenBegin(&state, nullptr, &width, &height, nullptr, nullptr,
                            fullScreenFlag::onlyTrySize),
            0);
  EXPECT_EQ(state, nullptr);
  EXPECT_EQ(width, 640);
  EXPECT_EQ(desktop::mode().width, widthBefore);

  ToolboxWindow* window = nullptr;
  const RGBTriple red{0xFFFF, 0, 0};
  ASSERT_EQ(
      FullScreenBegin(&state, nullptr, &width, &height, &window, &red, fullScreenFlag::hideCursor),
      0);
  DesktopUser user;
  user.moveTo({100, 100});
  user.finish();
  // The colour's 16-bit channels reach the screen as their high bytes, 0xFFFF as 0xFF. The whole
  // 640 by 480 area must be red, 307200 pixels.
  EXPECT_EQ(std::ranges::count(desktop::picture().pixels, 0xFF0000u), 640 * 480);
  constexpr Rectangle square{0, 0, 10, 10};
  constexpr RGBTriple blue{0x3333, 0x6666, 0x9999};
  DrawingPort* world = nullptr;
  ASSERT_EQ(NewOffscreenWorld(&world, 32, &square, nullptr, nullptr, 0), noError);
  SetCurrentPortAndDevice(world, nullptr);
  SetForegroundRGB(&blue);
  PaintRectangle(&square);
  SetCurrentPortAndDevice(window, nullptr);
  TransferBits(&world->bitmap, &window->bitmap, &square, &square, sourceCopy, nullptr);
  EXPECT_EQ(desktop::picture().at(5, 5), 0x336699u);
  // Erasing uses the window's background, which is the red given to FullScreenBegin, so the copied
  // square disappears.
  EraseRectangle(&square);
  EXPECT_EQ(desktop::picture().at(5, 5), 0xFF0000u);
  DisposeOffscreenWorld(world);
  EXPECT_EQ(GetMenuBarHeightGlobal(), 0);
  EXPECT_EQ(cursorLevel(), -1);
  EXPECT_EQ(FullScreenEnd(state, 0), 0);
  EXPECT_EQ(desktop::mode().width, widthBefore);
  EXPECT_EQ(GetMenuBarHeightGlobal(), barBefore);
  EXPECT_EQ(GetFrontWindow(), nullptr);
  EXPECT_EQ(cursorLevel(), 0);
  EXPECT_EQ(FullScreenEnd(nullptr, 0), -50);
}

TEST(FullScreen, GivesBackAScreenThatBecameTooLargeForDirectAccess) {
  const int widthBefore = desktop::mode().width;
  FullScreenState* state = nullptr;
  std::int16_t width = 4096, height = 768;
  // Asks for neither a window nor a background colour, so this is about the change of mode and its
  // return.
  ASSERT_EQ(FullScreenBegin(&state, nullptr, &width, &height, nullptr, nullptr, 0), 0);
  EXPECT_EQ(desktop::mode().width, 4096);
  EXPECT_EQ(FullScreenEnd(state, 0), 0);
  EXPECT_EQ(desktop::mode().width, widthBefore);
}

/// The window's only colour besides the usual ones.
ColorPalette** givePalette(ToolboxWindow* window, const RGBTriple& color) {
  // A tolerant entry with a tolerance of 0 asks for exactly this colour, not a near one. The
  // caller owns the palette and has to free it.
  ColorPalette** const palette = ColorPaletteNew(1, nullptr, paletteUsage::tolerant, 0);
  SetPaletteEntryColor(palette, 0, &color);
  SetPortPalette(window, palette, false);
  ActivatePortPalette(window);
  return palette;
}

TEST(FullScreen, KeepsItsPaletteWhenItHasChangedTheScreensSize) {
  constexpr RGBTriple teal{0x1212, 0x7878, 0x7A7A}, rust{0xB4B4, 0x4646, 0x1E1E};
  const desktop::Mode mode = desktop::mode();
  // Keeps the size and changes just the depth to 8 bits, where a colour outside the usual ones
  // needs a palette entry to appear exactly.
  desktop::setMode({mode.width, mode.height, 8});
  {
    const TestWindow behind({100, 100, 200, 300});
    ColorPalette** const itsPalette = givePalette(behind, rust);
    FullScreenState* state = nullptr;
    ToolboxWindow* window = nullptr;
    std::int16_t width = 640, height = 480;
    ASSERT_EQ(FullScreenBegin(&state, nullptr, &width, &height, &window, nullptr, 0), 0);
    ColorPalette** const palette = givePalette(window, teal);
    SetCurrentPort(window);
    SetForegroundRGB(&teal);
    PaintRectangle(&window->portRect);
    dispatchMessages();
    // An exact match: 0x1212, 0x7878 and 0x7A7A become 12, 78 and 7A. A nearest colour from the
    // usual ones would not do, and neither would the palette of the window behind.
    EXPECT_EQ(desktop::picture().at(5, 5), 0x12787Au);
    FullScreenEnd(state, 0);
    for (ColorPalette** each : {palette, itsPalette}) FreeColorPalette(each);
  }
  desktop::setMode(mode);
}

struct AboutBox {
  // Static so that the test can read it without holding the instance. Text is appended, so a
  // second call would show up as a longer string.
  static inline std::string shown;
  std::int32_t show(RecordedPicture**, ConstCountedText name, ConstCountedText rights,
                    ConstCountedText, ConstCountedText title, ModalFilter, Word) {
    // Ends each part with a bar, which keeps an empty one visible: a title, the name Dawn and no
    // rights end in "Dawn||".
    for (const ConstCountedText each : {title, name, rights}) (shown += textOf(each)) += '|';
    return 0;
  }
};

TEST(MovieInformation, GoesToTheAboutBox) {
  const MovieClientScope client;
  const MemoryMovie movie;
  const Handle name = newHandle("Dawn");
  UserDataAddText(MovieGetUserData(movie), name, "\251nam"_4cc, 1, 0);
  // The handle is gone before the information is shown, so the user data must have kept the text
  // itself.
  DestroyHandle(name);
  EXPECT_EQ(MovieShowInformation(movie, nullptr, 0), -108);
  const StandIn<AboutBox, Answers<AboutBoxShow, &AboutBox::show>> box(aboutBoxType, "test"_4cc);
  EXPECT_EQ(MovieShowInformation(movie, nullptr, 0), 0);
  EXPECT_EQ(AboutBox::shown, "Movie Information|Dawn||");
}

/// Has the text at offset 3, in samples of 60 at the given times.
struct TextHandler {
  // An instance copies this when it is made, so it must be set before the component is opened. The
  // list must be ascending and not empty, since find takes its first and last items.
  static inline std::vector<TimeValue> nextSamples;
  static inline TimeValue highlighted = -1;
  const std::vector<TimeValue> samples = nextSamples;

  std::int32_t has(FourCharacterCode characteristic, std::uint8_t* out) {
    return *out = characteristic == textCharacteristic, 0;
  }
  std::int32_t find(const void*, std::int32_t, std::uint32_t flags, TimeValue from,
                    TimeValue* found, TimeValue* duration, std::int32_t* offset) {
    // Starts from the answer for wrapping round, then looks for a nearer one. Backwards, the last
    // sample that ends by the given time wins: from 290 in {120, 300} that is 120, as 120 + 60 <=
    // 290. Forwards, the first later sample wins: from 200 it is 300, while from 490 in {60, 300,
    // 480} the first, 60, remains.
    const bool back = flags & findTextFlag::backwards;
    *found = back ? samples.back() : samples.front();
    for (const TimeValue each : samples) {
      if (back && each + 60 <= from) *found = each;
      if (!back && each > from && *found <= from) *found = each;
    }
    // The text stands at offset 3, so a search from a greater offset has passed it in the current
    // sample. Otherwise that sample counts if the flags include it: 310 / 60 * 60 = 300.
    const bool isPassed = flags & findTextFlag::fromOffset && *offset > 3;
    for (const TimeValue each : samples)
      if (flags & findTextFlag::includingCurrentSample && !isPassed && from / 60 * 60 == each)
        *found = each;
    *duration = 60;
    *offset = 3;
    return 0;
  }
  std::int32_t highlight(TimeValue time, std::int32_t, std::int32_t, Word) {
    return highlighted = time, 0;
  }
};

TEST(TextSearch, FindsTheNearestMatchOfAllTracksAndWrapsRound) {
  const MovieClientScope client;
  const MemoryMovie movie;
  const Track tracks[] = {addVideoTrack(movie), addVideoTrack(movie)};
  EXPECT_EQ(MovieFindText(movie, "a", 1, 0, nullptr, nullptr, nullptr), noTextTrackError);

  const StandIn<TextHandler, Answers<MediaHandlerHasCharacteristic, &TextHandler::has>,
                Answers<TextMediaFind, &TextHandler::find>,
                Answers<TextMediaHighlight, &TextHandler::highlight>>
      component("mhlr"_4cc, "text"_4cc);
  const auto handle = [&](Track track, std::vector<TimeValue> samples) {
    // Set first, because the new instance takes its samples from here. The exchange then puts that
    // instance into the media and hands the old handler over to be closed.
    TextHandler::nextSamples = samples;
    CloseComponentInstance(
        std::exchange((*TrackGetMedia(track))->handler, OpenComponentInstance(component)));
  };
  handle(tracks[0], {120, 300});
  handle(tracks[1], {60, 300, 480});

  using namespace findTextFlag;
  // Where both tracks match at 300, the first is expected. An offset of 4 lies beyond the first
  // track's match, so the second track's at 300 is expected instead.
  const struct {
    TimeValue from;
    std::uint32_t flags;
    int track;
    TimeValue found;
    std::int32_t offset = -1;
  } cases[] = {{0, 0, 1, 60},
               {70, 0, 0, 120},
               {200, 0, 0, 300},
               {490, 0, 1, 60},
               {290, backwards, 0, 120},
               {30, backwards, 1, 480},
               {310, oneTrackOnly, 0, 120},
               {300, 0, 1, 480},
               {300, 0, 0, 300, 3},
               {300, 0, 1, 300, 4},
               {310, 0, 1, 480, 4}};
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    Track track = nullptr;
    TimeValue time = each.from;
    std::int32_t offset = each.offset;
    MovieFindText(movie, "a", 1, each.flags, &track, &time, &offset);
    EXPECT_EQ(std::tuple(track, time, offset), std::tuple(tracks[each.track], each.found, 3));
    // A backward search leaves the movie on the last unit of the sample found, 120 + 59 = 179, and
    // a forward one on its first.
    EXPECT_EQ(MovieGetTime(movie, nullptr), each.found + (each.flags & backwards ? 59 : 0));
    EXPECT_EQ(TextHandler::highlighted, each.found);
  }
  // The component is destroyed before the movie, so the tracks go now, while the handlers in their
  // media can still be closed.
  for (const Track each : tracks) TrackDispose(each);
}

}  // namespace
}  // namespace lumenfold
