// Films in windows that move, are covered and drawn again while their frames wait for their time.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <atomic>
#include <thread>

#include "support/coded_films.h"
#include "support/native_windows.h"
#include "support/run_length_extension.h"
#include "support/test_movies.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

using namespace platform;

// Thirty frames of 60 units last 1800 units, so a start at (frameCount - 2) * frameDuration = 1680
// leaves two frames before the end.
constexpr int width = 64, height = 48, frameCount = 30, keyEvery = 10;
constexpr TimeValue frameDuration = 60;  // a tenth of a second

/// Stripes that go to the right over a picture that stays.
TestImage pictureOf(int frame) {
  const TestImage ground = photograph(width, height);
  // Stripes are 4 pixels wide and come back after 32: for frame 9, 9 % 8 = 1, so columns 4 to 7
  // and 36 to 39 are coloured. Frames 8 apart look alike, and half of the picture, 32 columns,
  // still holds one whole stripe by which its frame can be told.
  return paintedImage(width, height, [&](int x, int y) {
    return x / 4 % 8 == frame % 8 ? 0xFF00FFu : ground.at(x, y);
  });
}

void addFilm(Movie movie, FourCharacterCode codec, TimeValue duration = frameDuration) {
  registerRunLengthCodec();
  // Raw frames get a temporal quality of 0. The other codecs get normalQuality and may store a
  // frame as its difference from the one before.
  FilmMaker maker(codec, width, height,
                  {.temporalQuality = codec == rawCodecType ? 0 : normalQuality});
  SequenceSetKeyFrameRate(maker.sequence, keyEvery);
  addTrack(movie, videoMediaType, 600, width, height, [&](Media media) {
    for (int frame = 0; frame < frameCount; ++frame) {
      const auto bytes = maker.add(pictureOf(frame));
      (*maker.description)->dataSize = 0;
      // A frame with a similarity of 0 is entered as a sync sample. The others are marked
      // sampleNotSync, because they build on earlier frames and a jump into the film has to start
      // decoding further back.
      MediaAddSample(media, TestHandle(std::string(bytes.begin(), bytes.end())), 0,
                     static_cast<std::int32_t>(bytes.size()), duration, asHandle(maker.description),
                     1, maker.similarity == 0 ? 0 : sampleNotSync, nullptr);
    }
  });
}

/// A window of the client's own, with a port.
class ClientWindow {
 public:
  // With a parent the window is a child, and x and y count from the parent's client area. Without
  // one it is a pop-up, and they are screen coordinates.
  ClientWindow(int x, int y, std::uint32_t flags, HWND parent = nullptr)
      : native(CreateWindowExA(0, paperClass(), "", (parent ? WS_CHILD : WS_POPUP) | WS_VISIBLE, x,
                               y, width, height, parent, nullptr, nullptr, nullptr)),
        port(AttachPortToNativeWindow(native, nullptr, flags)) {}
  ~ClientWindow() {
    // The port is detached while its native window still exists.
    DetachPortFromNativeWindow(port);
    DestroyWindow(native);
  }
  // A copy would detach and destroy the same window twice. A function can still return a
  // ClientWindow by value, since the object is then built in its final place.
  ClientWindow(const ClientWindow&) = delete;

  // Must stay declared before port: members are initialised in this order, and the port is
  // attached to this handle.
  const HWND native;
  ToolboxWindow* const port;
};

void moveTo(HWND window, int x, int y) {
  SetWindowPos(window, nullptr, x, y, 0, 0, SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
}

class FilmInWindow : public testing::Test {
 protected:
  // Serves the movie once while it stands at 0 and once after its start, so that the tests begin
  // with a film under way. A test that wants another time or rate sets it after this call.
  void play(DrawingPort* port) {
    MovieSetPortAndDevice(movie, port, nullptr);
    MovieSetTimeValue(movie, 0);
    TaskMovies(movie, 0);
    MovieStart(movie);
    TaskMovies(movie, 0);
    letTimePass(50);
  }

  /// The film's frame in a part of a window; -1 when that shows something else.
  int frameIn(HWND window, RECT part = {0, 0, width, height}) const {
    const desktop::Image screen = desktop::picture();
    POINT corner{};
    ClientToScreen(window, &corner);
    // Compares the part with the eight distinct pictures and returns the first whose squared red
    // and green differences average less than 1000 per pixel, which leaves room for lossy codecs
    // and 16-bit screens. Being off by 20 in both channels gives 800 and passes; 25 gives 1250 and
    // fails. The part must lie within the picture. The sum stays below 400 million for a whole
    // frame and so fits an int.
    for (int frame = 0; frame < 8; ++frame) {
      const TestImage wanted = pictureOf(frame);
      int squares = 0;
      for (int y = part.top; y < part.bottom; ++y)
        for (int x = part.left; x < part.right; ++x) {
          const std::uint32_t a = wanted.at(x, y), b = screen.at(corner.x + x, corner.y + y);
          squares += (redOf(a) - redOf(b)) * (redOf(a) - redOf(b)) +
                     (greenOf(a) - greenOf(b)) * (greenOf(a) - greenOf(b));
        }
      if (squares < 1000 * (part.right - part.left) * (part.bottom - part.top)) return frame;
    }
    return -1;
  }
  // Gives the number that frameIn should find: at time 1700, 1700 / 60 = 28 and 28 % 8 = 4.
  int frameNow() const { return MovieGetTime(movie, nullptr) / frameDuration % 8; }

  // The members are destroyed in reverse, so the movie goes before its client scope, and the clock
  // goes last.
  const StoppedClock clock;
  const MovieClientScope client;
  const MemoryMovie movie{newMovieActive};
};

struct Home {
  // Becomes part of the test's name, so it has to be unique among the homes and made of letters,
  // digits or underscores.
  const char* name;
  std::uint32_t flags;
  bool isChild;
};
class EachHome : public FilmInWindow, public testing::WithParamInterface<Home> {
 protected:
  // A child lives inside host, so host must outlive it; the tests declare host first for that
  // reason.
  static ClientWindow openWindow(const TestWindow& host) {
    return ClientWindow(80, 100, GetParam().flags, GetParam().isChild ? host.native() : nullptr);
  }
};
INSTANTIATE_TEST_SUITE_P(, EachHome,
                         testing::Values(Home{"Subclassed", 0, false},
                                         Home{"Clients", attachAsClientWindow, false},
                                         Home{"Untouched", attachWithoutSubclassing, false},
                                         Home{"SubclassedChild", 0, true},
                                         Home{"UntouchedChild", attachWithoutSubclassing, true}),
                         [](const auto& each) { return each.param.name; });

TEST_P(EachHome, TakesItsFilmAlongAndLeavesNothingBehind) {
  addFilm(movie, rawCodecType);  // a child is erased when it moves
  const TestWindow host({60, 60, 360, 460});
  dispatchMessages();
  const desktop::Image before = desktop::picture();
  {
    const ClientWindow window = openWindow(host);
    play(window.port);
    // The loop calls TaskMovies at steps 3, 6 and 9 alone, yet expects the current frame at the
    // window's new place after each move.
    for (int step = 1; step < 12; ++step) {
      moveTo(window.native, 80 + step * 13, 100 + step * 7);
      letTimePass(100);
      if (step % 3 == 0) TaskMovies(movie, 0);
      letTimePass(0);
      EXPECT_EQ(frameIn(window.native), frameNow()) << step;
    }
    MovieStop(movie);
    // The movie outlives the window, so it is given another port before the window's own is
    // detached at the end of the block.
    MovieSetPortAndDevice(movie, host, nullptr);
    ShowWindow(window.native, SW_HIDE);
  }
  dispatchMessages();
  EXPECT_EQ(desktop::picture().pixels, before.pixels);
}

TEST_P(EachHome, LeavesNothingWhereItMovedAndHid) {
  addFilm(movie, "cvid"_4cc);
  const TestWindow host({60, 60, 360, 460});
  dispatchMessages();
  const desktop::Image before = desktop::picture();
  const ClientWindow window = openWindow(host);
  play(window.port);
  moveTo(window.native, 180, 150);
  CycleScreenAccess(window.port);  // its port has followed, and no frame has been drawn there
  ShowWindow(window.native, SW_HIDE);
  dispatchMessages();
  // The movie still runs here. A frame that was waiting for its time must now appear neither at
  // the window's first place nor at its second.
  letTimePass(200);
  EXPECT_EQ(desktop::picture().pixels, before.pixels);
  MovieSetPortAndDevice(movie, host, nullptr);
}

TEST_P(EachHome, IsDrawnAgainOnceItsWindowShowsAgain) {
  addFilm(movie, rawCodecType);
  const TestWindow host({60, 60, 360, 460});
  const ClientWindow window = openWindow(host);
  MovieSetPortAndDevice(movie, window.port, nullptr);
  TaskMovies(movie, 0);
  ShowWindow(window.native, SW_HIDE);
  CycleScreenAccess(window.port);  // now its port knows that nothing shows
  ShowWindow(window.native, SW_SHOWNORMAL);
  dispatchMessages();
  // The movie was not started, so its time stays 0 and no new frame falls due. The picture has to
  // come back through this request and the TaskMovies call after it.
  MovieUpdateDisplay(movie);
  TaskMovies(movie, 0);
  EXPECT_EQ(frameIn(window.native), 0);
  MovieSetPortAndDevice(movie, host, nullptr);
}

/// Answers the updates as clients do.
void answerUpdates(Movie movie) {
  dispatchMessages();
  for (ToolboxEvent event; EventGetNext(eventMask::all, &event);) {
    // Other events are taken from the queue too and dropped, so a test cannot look for them
    // afterwards.
    if (event.what != updateEvent) continue;
    WindowBeginUpdate(event.window());
    MovieUpdateDisplay(movie);
    WindowEndUpdate(event.window());
  }
}

TEST_F(FilmInWindow, MayBeBlendedAndFarLargerThanItsWindow) {
  constexpr RGBTriple black{};
  const Track track = addVideoTrack(movie);
  // This mode keeps the greater value of each channel, so over black the film's own colours come
  // out. If the ground were not made black again between frames, the brighter frame 9 would remain
  // visible through frame 3.
  MediaHandlerSetGraphicsMode(TrackGetMediaHandler(track), addMaxMode, nullptr);
  const TestWindow window({100, 100, 200, 200});
  SetCurrentPort(window);
  SetBackgroundRGB(&black);
  MovieSetPortAndDevice(movie, window, nullptr);
  for (const std::int16_t zoom : {20, 700}) {
    // The sides are top, left, bottom and right. A zoom of 20 gives a box 160 wide and 120 high,
    // and 700 one of 5600 by 4200, whose edges still fit 16 bits.
    const Rectangle box{-40, -30, static_cast<std::int16_t>(6 * zoom - 40),
                        static_cast<std::int16_t>(8 * zoom - 30)};
    MovieSetBox(movie, &box);
    for (const int size : {60, 90, 50}) {
      SetWindowPos(window.native(), nullptr, 0, 0, size, size, SWP_NOMOVE | SWP_NOZORDER);
      answerUpdates(movie);
      for (const int frame : {9, 3}) {  // the second is darker
        MovieSetTimeValue(movie, frame * frameDuration);
        for (int turn = 0; turn < 2; ++turn) TaskMovies(movie, 0);
        RECT client;
        GetClientRect(window.native(), &client);
        const POINT corner = pointIn(window, {0, 0});
        const desktop::Image screen = desktop::picture();
        // Looks at the first pixel and at the last one on the diagonal that the client area still
        // contains, so a strip left undrawn after growing is noticed.
        for (const int at : {0, int(std::min(client.right, client.bottom)) - 1})
          EXPECT_EQ(screen.at(corner.x + at, corner.y + at), frameColor({}, frame))
              << "at " << at << " of " << size << ", zoomed " << zoom << " times";
      }
    }
  }
}

class EachCodec : public FilmInWindow, public testing::WithParamInterface<FourCharacterCode> {
 protected:
  // Puts the screen's mode back even when a test ends early. The movie still exists at this point,
  // since base members are destroyed later.
  ~EachCodec() override { desktop::setMode({}); }
};
INSTANTIATE_TEST_SUITE_P(, EachCodec, testing::Values("cvid"_4cc, "rle "_4cc, rawCodecType));

TEST_P(EachCodec, GoesOnAtOnceWhenLessOrMoreOfItShows) {
  addFilm(movie, GetParam());
  for (const int depth : {32, 16}) {
    SCOPED_TRACE(depth);
    desktop::setMode({.bitsPerPixel = depth});
    const TestWindow window({100, 100, 200, 200});
    std::optional<TestWindow> cover;
    play(window);
    const int half = width / 2;
    // Lets time pass and answers the updates before comparing, then checks repeatedly while the
    // film plays. The part names the area that should be visible; the rest of the window is not
    // compared.
    const auto expectFilmIn = [&](const char* what, RECT part) {
      SCOPED_TRACE(what);
      letTimePass(70);
      answerUpdates(movie);
      playFor(movie, 250, 50, [&] { EXPECT_EQ(frameIn(window.native(), part), frameNow()); });
    };
    expectFilmIn("whole", {0, 0, width, height});
    // At x = -32 columns 0 to 31 lie off the screen, so the comparison begins at column 32.
    MoveWindowTo(window, -half, 100, false);
    expectFilmIn("half off the screen", {half, 0, width, height});
    MoveWindowTo(window, 200, 100, false);
    expectFilmIn("back again", {0, 0, width, height});
    // With the client area's left edge at 200 this is 200 + 32 + 8 = 240. The 8 pixels keep the
    // cover's frame out of the half that is compared.
    const int beside = window.client().left + half + 8;  // the cover has a frame
    cover.emplace(Rectangle{100, static_cast<std::int16_t>(beside), 200, 400});
    expectFilmIn("half covered", {0, 0, half, height});
    cover.reset();
    expectFilmIn("uncovered", {0, 0, width, height});
    MovieStop(movie);
  }
}

TEST_F(FilmInWindow, GoesOnWhenTheOnlyFrameOnItsWayMissedTheScreen) {
  addFilm(movie, rawCodecType);
  const TestWindow window({100, 100, 200, 200});
  play(window);
  // From 1680 just frames 28 and 29 remain, so few can be waiting when the window moves half off
  // the screen. The jump back to 0 then has to bring new ones.
  MovieSetTimeValue(movie, (frameCount - 2) * frameDuration);
  playFor(movie, 50);
  MoveWindowTo(window, -width / 2, 100, false);
  letTimePass(100);
  MovieSetTimeValue(movie, 0);
  answerUpdates(movie);
  playFor(movie, 500, 50, [&] {
    EXPECT_EQ(frameIn(window.native(), {width / 2, 0, width, height}), frameNow());
  });
}

TEST_P(EachCodec, ShowsItsFramesWhereALoopBeginsAgain) {
  addFilm(movie, GetParam());
  const TestWindow window({100, 100, 200, 200});
  for (const std::uint16_t flags : {timeBaseLoops, timeBasePalindrome})
    for (const FixedPoint rate : {fixedOne, -fixedOne, fixedOne * 3 / 2, -fixedOne * 3 / 2}) {
      SCOPED_TRACE(testing::Message() << flags << " at " << rate);
      TimeBaseSetFlags(MovieGetTimeBase(movie), flags);
      play(window);
      // Starts shortly before the turn: at 1700, 100 units before the end, when going forwards,
      // and at 80 when going backwards towards 0.
      MovieSetTimeValue(movie,
                        rate > 0 ? (frameCount - 2) * frameDuration + 20 : frameDuration + 20);
      // Comes after play, which starts the movie itself and would otherwise have the last word on
      // the rate.
      MovieSetRate(movie, rate);
      playFor(movie, 600, 100, [&] {
        EXPECT_EQ(frameIn(window.native()), frameNow()) << MovieGetTime(movie, nullptr);
      });
      MovieStop(movie);
    }
}

TEST_F(FilmInWindow, PlaysOnABareScreenToo) {
  addFilm(movie, "cvid"_4cc);
  DrawingPort port;
  InitializeColorDrawingPort(&port);
  for (DrawingPort* const each : {&port, GetDesktopPort(nullptr)}) {
    play(each);
    playFor(movie, 300, 50, [&] { EXPECT_EQ(frameIn(GetDesktopWindow()), frameNow()); });
    MovieStop(movie);
  }
  // The movie is a member of the fixture and outlives the local port, so it must not hold that
  // port when it is released.
  MovieSetPortAndDevice(movie, GetDesktopPort(nullptr), nullptr);
  ReleaseColorDrawingPort(&port);
}

TEST_F(FilmInWindow, WaitsForTheScreenSaverAndGoesOnAfterIt) {
  addFilm(movie, "cvid"_4cc);
  const TestWindow window({100, 100, 200, 200});
  play(window);
  const desktop::Image before = desktop::picture();
  desktop::setScreenSaver(true);
  // Successive frames have their stripes in different places, so one drawn during this time would
  // change the pixels.
  playFor(movie, 300, 50, [&] { EXPECT_EQ(desktop::picture().pixels, before.pixels); });
  desktop::setScreenSaver(false);
  letTimePass(100);
  answerUpdates(movie);
  playFor(movie, 300, 50, [&] { EXPECT_EQ(frameIn(window.native()), frameNow()); });
}

TEST_F(FilmInWindow, IsErasedWithItsOwnColoursAfterAChangeOfDepth) {
  addFilm(movie, rawCodecType);
  const TestWindow window({100, 100, 200, 200});
  desktop::setMode({.bitsPerPixel = 8});
  CycleScreenAccess(window);
  play(window);
  MovieStop(movie);
  desktop::setMode({});
  MovieUpdateDisplay(movie);
  TaskMovies(movie, 0);
  answerUpdates(movie);
  SetCurrentPort(window);
  // The port was last used at 8 bits per pixel. Erasing at the new depth must give its white
  // background, not a value worked out for the old one.
  EraseRectangle(&window->portRect);
  const POINT corner = pointIn(window, {1, 1});
  EXPECT_EQ(desktop::picture().at(corner.x, corner.y), 0xFFFFFFu);
}

TEST_F(FilmInWindow, MayLoseThatBeforeItEnds) {
  addFilm(movie, rawCodecType);
  TestWindow window({100, 100, 200, 200});
  play(window);
  MoveWindowTo(window, 300, 100, false);
  // The film is still running and its port is still this window's. There is nothing to compare
  // afterwards; the test passes if the time that follows goes by without a crash.
  window.close();
  letTimePass(500);
}

// ---- On the running clock ----------------------------------------------------------------------

/// A film whose frames come every few milliseconds, in a window.
class QuickFilm {
 public:
  // Frames of 3 units at 600 per second last 5 milliseconds, and all thirty take 150. Looping
  // keeps them coming however long a test runs.
  QuickFilm() {
    addFilm(movie, rawCodecType, 3);
    setLooping(movie);
    MovieSetPortAndDevice(movie, window, nullptr);
    MovieStart(movie);
  }

  // The movie is declared last and so destroyed first, while its window and client scope still
  // exist.
  const MovieClientScope client;
  const TestWindow window{{100, 100, 200, 200}};
  const MemoryMovie movie{newMovieActive};
};

TEST(PlayingFilm, IsDrawnWhileTheScreenChangesItsDepth) {
  const QuickFilm film;
  for (int round = 0; round < 200; ++round) {
    TaskMovies(film.movie, 0);
    // Even rounds use 16 bits and odd ones 32, so the depth differs from that of the round before
    // while frames keep falling due.
    desktop::setMode({.width = 240, .height = 200, .bitsPerPixel = round % 2 ? 32 : 16});
    CycleScreenAccess(film.window);  // finds the screen's memory elsewhere
  }
  desktop::setMode({});
}

TEST(PlayingFilm, IsDrawnWhileItsWindowIsUpdatedAndItsOriginMoves) {
  const QuickFilm film;
  for (int round = 0; round < 1000; ++round) {
    TaskMovies(film.movie, 0);
    SetCurrentPort(film.window);
    // The origin runs through 0, 1 and 2, so the port's coordinates shift under a film that is
    // playing.
    SetPortOrigin(static_cast<std::int16_t>(round % 3), 0);
    for (std::int16_t i = 0; i < 20; ++i) {  // a region with many corners
      const Rectangle part{i, i, static_cast<std::int16_t>(i + 2),
                           static_cast<std::int16_t>(i + 9)};
      WindowInvalidateRect(&part);
    }
    WindowBeginUpdate(film.window);
    WindowEndUpdate(film.window);
  }
  SetPortOrigin(0, 0);
}

TEST(PlayingFilm, LeavesNothingBehindHoweverOftenItsWindowMoves) {
  const desktop::Image before = desktop::picture();
  {
    const QuickFilm film;
    for (int round = 0; round < 200; ++round) {
      TaskMovies(film.movie, 0);
      // The remainders make the window jump about: round 21 puts it at 777, 483 and round 22 at
      // 14, 506.
      MoveWindowTo(film.window, static_cast<std::int16_t>(round * 37 % 800),
                   static_cast<std::int16_t>(round * 23 % 600), false);
    }
  }
  EXPECT_EQ(desktop::picture().pixels, before.pixels);
}

TEST(PlayingFilm, HasItsTurnToItselfWhileOthersComeAndGo) {
  const QuickFilm film;
  std::atomic<bool> done = false;
  // Both threads use film and done by reference, so they must be joined before this function
  // returns.
  std::thread turns([&] {
    while (!done) TaskMovies(nullptr, 0);
  });
  std::thread painter([&] {
    while (!done) {
      BeginScreenAccess(film.window);
      NewColorSeed();
      EndScreenAccess(film.window);
    }
  });
  // The movie is destroyed at the end of its round while still started, as the other threads go on
  // taking turns and holding the screen.
  for (int round = 0; round < 100; ++round) {
    const MemoryMovie brief(newMovieActive);
    addVideoTrack(brief);
    MovieSetPortAndDevice(brief, film.window, nullptr);
    MovieStart(brief);
  }
  done = true;
  turns.join();
  painter.join();
}

TEST(PlayingFilm, StopsWhileItsClientHasTheScreen) {
  const QuickFilm film;
  for (int round = 0; round < 5; ++round) {
    TaskMovies(film.movie, 0);
    BeginScreenAccess(film.window);
    // Stopping and starting happen while this thread holds the screen. If the stop waited for a
    // frame that itself waits for the screen, neither would ever finish.
    MovieStop(film.movie);
    MovieStart(film.movie);
    TaskMovies(film.movie, 0);
    EndScreenAccess(film.window);
  }
}

}  // namespace
}  // namespace lumenfold
