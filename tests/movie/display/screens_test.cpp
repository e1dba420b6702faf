// Real video in a window, on screens of every kind, against a plain calculation of each pixel.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <random>

#include "support/coded_films.h"
#include "support/test_movies.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

namespace desktop = platform::desktop;

constexpr int screenWidth = 160, screenHeight = 120;
// The stage is larger than the squares can reach: with left at most 11 and top at most 5 they end
// at column 19 and row 13, so a margin that must stay black is compared too.
constexpr int side = 8, frameCount = 4, stageWidth = 24, stageHeight = 14;
constexpr TimeValue frameDuration = 60, mediaDuration = frameCount * frameDuration;
constexpr RGBTriple black = {};

/// Colours are counted in fifths, which every screen can show: 0x120 is 0x336600.
constexpr int fifth = 0x33;
// Rounds each part to the nearest fifth, so that what a shallow screen rounds off does not count:
// 26 to 76 all give 1. Each fifth takes one hexadecimal digit, with red on the left.
int inFifths(std::uint32_t color) {
  const auto part = [color](int shift) { return ((color >> shift & 255) + fifth / 2) / fifth; };
  return part(16) << 8 | part(8) << 4 | part(0);
}

/// A square of video in one primary colour, every other frame twice as bright.
struct Square {
  int primary;  // 0: blue, 1: green, 2: red
  Track track = nullptr;
  int left = 0, top = 0, layer = 0;
  TimeValue offset = 0;
  bool enabled = true, adds = false, leftHalfOnly = false, matted = false;

  // Each primary has a digit of its own: the second frame of the red square is 2 << 8, or 0x200.
  int colorOf(int frame) const { return (1 + frame % 2) << 4 * primary; }

  void addTo(Movie movie) {
    track = addTrack(movie, videoMediaType, 600, side, side, [&](Media media) {
      for (int frame = 0; frame < frameCount; ++frame) {
        // The length is given because the literal holds zero bytes, at which a plain string would
        // end. Blue goes into the last of the four bytes and red into the second.
        std::string pixel("\xFF\0\0\0", 4), pixels;
        pixel[3 - primary] = static_cast<char>((1 + frame % 2) * fifth);
        for (int i = 0; i < side * side; ++i) pixels += pixel;
        addSamples(media, describeVideo({.width = side, .height = side}), pixels, frameDuration);
      }
    });
  }

  // The flag and the media handler change together, since paintOver goes by the flag alone.
  void setAdding(bool on) {
    adds = on;
    MediaHandlerSetGraphicsMode(TrackGetMediaHandler(track), on ? addOverMode : sourceCopy,
                                nullptr);
  }

  /// The matte shuts the first column out.
  int paintOver(int behind, int x, int y, TimeValue time) const {
    // Clip and matte belong to the track and move with it. With left at 5, clipped and matted, the
    // square covers columns 6 to 8: the matte takes column 5, and the clip ends at 5 + 4.
    const bool inside = x >= left + matted && x < left + (leftHalfOnly ? side / 2 : side) &&
                        y >= top && y < top + side;
    if (!enabled || !inside || time < offset || time >= offset + mediaDuration) return behind;
    // Adding cannot carry from one digit into the next, because each square fills only its own
    // digit, with 2 at most. All three together give at most 0x222.
    return (adds ? behind : 0) + colorOf((time - offset) / frameDuration);
  }
};

struct Screen {
  const char* name;
  int depth;
  bool directDraw, dci;
};

class OnScreen : public testing::TestWithParam<Screen> {
 protected:
  // The library is shut down before the screen changes and started again afterwards, so it
  // initializes on the very screen that the test is about.
  OnScreen() {
    LibraryTerminate();
    desktop::setMode({screenWidth, screenHeight, GetParam().depth});
    desktop::setDirectAccess(GetParam().directDraw, GetParam().dci);
    EXPECT_EQ(LibraryInitialize(0), 0);
  }
};

INSTANTIATE_TEST_SUITE_P(
    , OnScreen,
    testing::Values(Screen{"DirectDraw32", 32, true, false},
                    Screen{"DirectDraw24", 24, true, false}, Screen{"DirectDraw8", 8, true, false},
                    Screen{"Dci16", 16, false, true}, Screen{"Gdi32", 32, false, false},
                    Screen{"Gdi24", 24, false, false}, Screen{"Gdi8", 8, false, false}),
    [](const auto& each) { return each.param.name; });

/// Three squares in a black window, and a client that answers its update events.
class Stage {
 public:
  explicit Stage(unsigned seed = 1) : random_(seed) {
    window.paint(black);
    SetBackgroundRGB(&black);
    MovieSetPortAndDevice(movie, window, nullptr);
    for (Square& square : squares) square.addTo(movie);
    SetRegionToRectCoordinates(leftHalf_, 0, 0, side / 2, side);
    // The matte is opened everywhere, and then the first pixel of each row is shut. Rows are found
    // by bytesPerRow, as a row may be longer than its 8 pixels.
    std::ranges::fill(matte_.bytes(), 255);
    for (int y = 0; y < side; ++y) matte_.bytes()[y * matte_.map().bytesPerRow()] = 0;
  }
  ~Stage() { DisposeRegionHandle(leftHalf_); }

  /// Answers what it was.
  const char* changeSomething() {
    // The square is drawn before it is known whether it will be used, so each call takes this
    // random number in either case, and a seed repeats the same run.
    Square& square = squares[below(3)];
    return below(2) ? change(square) : changeMovieOrWindow();
  }

  /// The first pixel that is wrong after a turn; empty when there is none.
  std::string fault() {
    // Updates come first, so that whatever a move or a cover laid bare is black and drawn again
    // before the movie gets its turn and the screen is read.
    answerUpdates();
    TaskMovies(movie, 0);
    // A codec whose waiting frames were called off refuses one more.
    if (MovieGetRate(movie) != 0) TaskMovies(movie, 0);
    platform::letTimePass(0);
    // Where two frames meet, going backward, either may show.
    if (MovieGetRate(movie) < 0 && MovieGetTime(movie, nullptr) % (frameDuration / 2) == 0)
      return "";
    const desktop::Image shown = desktop::picture();
    for (std::int16_t y = 0; y < stageHeight; ++y)
      for (std::int16_t x = 0; x < stageWidth; ++x) {
        const platform::POINT at = pointIn(window, {y, x});
        const int found = inFifths(shown.at(at.x, at.y));
        // Under the cover the screen must still be what it was when the cover came. Everywhere
        // else the calculation decides, even while a cover is there.
        const int expected = covered_.pixels.empty() || !isCovered(at)
                                 ? expectedAt(x, y)
                                 : inFifths(covered_.at(at.x, at.y));
        if (found != expected)
          return (testing::Message()
                  << x << ", " << y << std::hex << ": " << found << ", not " << expected)
              .GetString();
      }
    return "";
  }

  // These are built in this order and destroyed in reverse: the movie goes before the window it
  // draws in, and both go before the client's session ends.
  const platform::StoppedClock clock;
  const MovieClientScope client;
  const TestWindow window{{40, 20, 100, 140}};
  const MemoryMovie movie{newMovieActive};
  std::array<Square, 3> squares{{{0}, {1}, {2}}};

 private:
  int below(int limit) { return static_cast<int>(random_() % limit); }
  static bool flip(bool& flag) { return flag = !flag; }

  const char* change(Square& square) {
    const Track track = square.track;
    TransformMatrix matrix = identityMatrix;
    switch (below(7)) {
      case 0:
        // The new place is stored for the calculation and handed to the matrix in one step. The
        // matrix starts from identity, so a place replaces the last one and does not add to it.
        OffsetMatrix(&matrix, toFixed(square.left = below(12)), toFixed(square.top = below(6)));
        return TrackSetMatrix(track, &matrix), "matrix";
      case 1:
        return TrackSetLayer(track, square.layer = below(3)), "layer";
      case 2:
        return TrackSetEnabled(track, square.enabled = below(4)), "enabling";
      case 3:
        // Offsets are 0, 30 or 60, so the frames of two squares may change half a frame apart.
        return TrackSetOffset(track, square.offset = below(3) * frameDuration / 2), "offset";
      case 4:
        return TrackSetClipRegion(track, flip(square.leftHalfOnly) ? leftHalf_ : nullptr), "clip";
      case 5:
        return TrackSetMatte(track, (square.matted = !below(3)) ? matte_.handle() : nullptr),
               "matte";
      default:
        return square.setAdding(!square.adds), "mode";
    }
  }

  const char* changeMovieOrWindow() {
    switch (below(11)) {
      case 0:
        return MovieSetBufferHints(movie, below(3) - 1), "hints";
      case 1:
        MovieSetActive(movie, false);
        window.paint(black);  // what an inactive movie leaves is the client's
        return MovieSetActive(movie, true), "activation";
      case 2:
        // The picture itself is thrown away. What counts is that making it at some other time
        // leaves the screen as it was.
        return DisposePicture(MovieGetPictureAtTime(movie, below(mediaDuration))), "a picture";
      case 3:
        // The spare track comes and goes by turns. It has no samples, so the calculation needs no
        // part for it.
        if (!spare_)
          return TrackNewMedia(spare_ = MovieNewTrack(movie, 0, 0, 0), genericMediaType, 600,
                               nullptr, 0),
                 "new media";
        return TrackDispose(std::exchange(spare_, nullptr)), "a track gone";
      case 4:
        // The cover has to go first: the screen saved with it shows the window at its old place
        // and would be compared with the wrong pixels.
        cover_.reset();
        covered_ = {};
        platform::SetWindowPos(window.native(), nullptr, below(40), below(40), 0, 0,
                               platform::SWP_NOSIZE | platform::SWP_NOZORDER);
        if (MovieGetRate(movie) != 0) MovieUpdateDisplay(movie);  // a waiting frame may be dropped
        return "the window moved";
      case 5:
        return toggleCover(), "cover";
      case 6:
        return MovieSetRate(movie, (below(3) - 1) * fixedOne), "rate";
      case 7:
      case 8:
        return platform::letTimePass(50), "time passed";
      default:
        // Gives 10, 40 and so on up to 280, so a time set here is no multiple of 30 and lies off
        // the points where frames can meet. The highest may lie behind the movie's end, which
        // expectedAt allows for.
        return MovieSetTimeValue(movie, below(10) * frameDuration / 2 + 10), "time set";
    }
  }

  void toggleCover() {
    covered_ = {};
    if (cover_) return cover_.reset();
    // The cover is 80 wide and 40 high and begins at column 5 and row 3 of the stage, so it
    // reaches past the stage's right and bottom edges. That is why isCovered tests only left and
    // top.
    cover_.emplace(Rectangle{40, 40, 80, 120});
    const platform::POINT corner = pointIn(window, {3, 5});
    platform::SetWindowPos(cover_->native(), nullptr, corner.x, corner.y, 0, 0,
                           platform::SWP_NOSIZE | platform::SWP_NOZORDER);
    // The update events are answered before the screen is saved, so the saved picture has the
    // cover drawn and the rest of the stage up to date.
    answerUpdates();
    covered_ = desktop::picture();
  }
  // Needs a cover to be there. The caller makes sure by looking first whether a covered screen is
  // saved.
  bool isCovered(platform::POINT at) const {
    return at.x >= cover_->frame().left && at.y >= cover_->frame().top;
  }

  void answerUpdates() {
    dispatchMessages();
    for (ToolboxEvent event; EventGetNext(eventMask::all, &event);) {
      if (event.what != updateEvent) continue;
      // Each window's update is begun and ended, the cover's too, but only the stage is painted:
      // black first, then the movie over it.
      WindowBeginUpdate(event.window());
      if (event.window() == window) {
        window.paint(black);
        MovieUpdateDisplay(movie);
      }
      WindowEndUpdate(event.window());
    }
  }

  int expectedAt(int x, int y) const {
    // At its very end a movie still shows its last frame, so the time is held to the last unit
    // before the end.
    const TimeValue time = std::min(MovieGetTime(movie, nullptr), MovieGetDuration(movie) - 1);
    auto backToFront = squares;
    // The highest layer lies at the back and is painted first. The sort is stable, so within one
    // layer later squares cover earlier ones: layers 1, 0, 1 are painted as squares 0, 2, 1.
    std::ranges::stable_sort(backToFront, std::greater{}, &Square::layer);
    int color = 0;
    for (const Square& square : backToFront) color = square.paintOver(color, x, y, time);
    return color;
  }

  std::mt19937 random_;
  ScanRegion** leftHalf_ = NewEmptyRegion();
  const ImageWorld matte_{8, side, side};
  Track spare_ = nullptr;
  std::optional<TestWindow> cover_;
  desktop::Image covered_;  // the screen when the cover came
};

TEST_P(OnScreen, ShowsWhatThePlainCalculationDoesAfterEveryChange) {
  // The sum differs for each of the seven screens, from 8 for Gdi8 to 33 for DirectDraw32, so each
  // goes through a run of its own.
  Stage stage(GetParam().depth + GetParam().directDraw);
  std::string changes = "after the start";
  for (int step = 0; step < 80; ++step) {
    ASSERT_EQ(stage.fault(), "") << changes;
    // The whole list of changes is kept, because a wrong pixel may come from one made many steps
    // earlier.
    changes += std::string(", ") + stage.changeSomething();
  }
}

TEST(InAWindow, AnotherMediaLeavesABlendedTrackBlended) {
  Stage stage;
  stage.squares[2].setAdding(true);
  EXPECT_EQ(stage.fault(), "");
  TrackNewMedia(MovieNewTrack(stage.movie, 0, 0, 0), genericMediaType, 600, nullptr, 0);
  EXPECT_EQ(stage.fault(), "");
}

TEST_P(OnScreen, TheBufferFollowsTheScreensDepth) {
  Stage stage;
  Square& front = stage.squares[2];
  front.setAdding(true);
  const auto bufferDepth = [&] {
    return MovieGetTargetDepthAndDevice(stage.movie, front.track, nullptr);
  };
  // The first pass stays on the screen the test began with. The others switch while the movie is
  // open, except where the depth is already the current one.
  for (const int depth : {GetParam().depth, 16, 8, 24}) {
    SCOPED_TRACE(depth);
    if (depth != desktop::mode().bitsPerPixel) {
      desktop::setMode({screenWidth, screenHeight, depth});
      CycleScreenAccess(stage.window);
      stage.window.paint(black);
      MovieUpdateDisplay(stage.movie);
    }
    EXPECT_EQ(stage.fault(), "");
    EXPECT_EQ(MovieGetTargetDepthAndDevice(stage.movie, nullptr, nullptr), depth);
    // Only 24 bits differ: the movie reports the screen's depth, while the blended track's buffer
    // has 32.
    EXPECT_EQ(bufferDepth(), depth == 24 ? 32 : depth);
  }
}

TEST(InAWindow, AnOpenedMovieBlendsFromItsFirstTurnAndInItsPicture) {
  Stage stage;
  stage.squares[2].setAdding(true);
  stage.fault();
  const TestHandle stored;
  ASSERT_EQ(MovieWriteToHandle(stage.movie, stored), noError);
  const auto corner = [&] {
    const platform::POINT at = pointIn(stage.window, {1, 1});
    return inFifths(desktop::picture().at(at.x, at.y));
  };
  stage.window.paint(black);
  OwnedMovie opened;
  ASSERT_EQ(MovieNewFromHandle(opened.place(), stored, newMovieActive, nullptr), noError);
  TaskMovies(opened, 0);
  // Red is added to the green square, which hides the blue one behind it: 0x100 + 0x010.
  EXPECT_EQ(corner(), 0x110);

  RecordedPicture** picture = MovieGetPictureAtTime(opened, frameDuration);
  // Making the picture of the second frame must not touch the window. Only when the picture is
  // played does the corner become 0x220, both colours being twice as bright in that frame.
  EXPECT_EQ(corner(), 0x110);
  constexpr Rectangle place{0, 0, side, side};
  PlayPictureInRect(picture, &place);
  DisposePicture(picture);
  EXPECT_EQ(corner(), 0x220);
}

}  // namespace
}  // namespace lumenfold
