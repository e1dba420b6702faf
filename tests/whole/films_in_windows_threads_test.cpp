// Short films of all kinds play in windows that are moved, sized, covered and updated meanwhile.
// Numbers decide what happens, the same each time. LUMENFOLD_TEST_SEEDS=1000-1999 tries others than
// the usual few; a failure names its own, and leaves a picture of the desktop and of what it should
// be in the folder "screenshots" beside the program.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/loudspeaker.h>

#include <map>
#include <random>

#include "support/coded_films.h"
#include "support/jpeg_streams.h"
#include "support/native_windows.h"
#include "support/run_length_extension.h"
#include "support/screenshots.h"
#include "support/seeds.h"
#include "support/test_movies.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

using namespace platform;
using desktop::Image;

// Whoever takes this by reference moves the common sequence on; whoever takes a copy can draw the
// same numbers again. The films and their stills rely on both.
class Numbers {
 public:
  explicit Numbers(int seed) : random_(static_cast<std::uint32_t>(seed)) {}
  int from(int least, int most) {
    // Both ends are included: `from(2, 5)` adds a remainder of 0 to 3 to 2. `most` must not be
    // below `least`. The standard fixes what the generator yields but not what its distributions
    // make of it, so a plain remainder keeps a seed's meaning everywhere.
    return least + static_cast<int>(random_() % static_cast<std::uint32_t>(most - least + 1));
  }
  bool oneIn(int count) { return from(1, count) == 1; }
  template <typename Value>
  Value oneOf(std::initializer_list<Value> values) {
    // A value that is listed twice comes up twice as often, which callers use as a weight.
    return values.begin()[from(0, static_cast<int>(values.size()) - 1)];
  }

 private:
  std::mt19937 random_;
};

// ---- Films --------------------------------------------------------------------------------------

constexpr int width = 48, height = 36, frameCount = 12, keyEvery = 5;

/// Stripes go to the right over a picture that stays.
TestImage pictureOf(int frame) {
  // 48 pixels hold 12 stripes of 4, so each frame has exactly one, at its own place: frame 5
  // colours x from 20 to 23. A wrong frame can thus be told from the right one.
  static const TestImage ground = photograph(width, height);
  return paintedImage(width, height, [&](int x, int y) {
    return x / 4 % frameCount == frame ? 0xFF00FFu : ground.at(x, y);
  });
}

// Codes the twelve pictures once with one codec. Only the two codecs with differences get a
// temporal quality; with the others each frame stands alone.
struct CodedFrames {
  explicit CodedFrames(FourCharacterCode codec) {
    const bool hasDifferences = codec == "cvid"_4cc || codec == "rle "_4cc;
    const bool isJpeg = codec == "jpeg"_4cc;  // the library only reads that
    FilmMaker maker(isJpeg ? rawCodecType : codec, width, height,
                    {.temporalQuality = hasDifferences ? normalQuality : 0});
    SequenceSetKeyFrameRate(maker.sequence, keyEvery);
    for (int frame = 0; frame < frameCount; ++frame) {
      const auto coded = isJpeg ? jpegOf(pictureOf(frame)) : maker.add(pictureOf(frame));
      bytes.emplace_back(coded.begin(), coded.end());
      // A similarity of 0 means a key frame. The others need the frames before them, and without
      // the flag a jump could start decoding at one of them.
      flags.push_back(hasDifferences && maker.similarity != 0 ? sampleNotSync : 0);
    }
    description = **maker.description;
    // For JPEG the description comes from a maker of raw frames, so it must be given the real
    // codec.
    description.codecType = codec;
    // One description serves frames of different lengths, so it states none.
    description.dataSize = 0;
  }
  ImageDescription description;
  std::vector<std::string> bytes;
  std::vector<std::uint16_t> flags;
};

// Codes each codec's frames on first use only. References into a map survive later insertions, so
// a caller can hold the frames of two codecs at once.
const CodedFrames& framesOf(FourCharacterCode codec) {
  static std::map<FourCharacterCode, CodedFrames> all;
  registerRunLengthCodec();
  return all.try_emplace(codec, codec).first->second;
}

/// The samples count themselves on the left side, from 1; the right one tells them from silence.
constexpr int soundRate = SoundListener::usualRate;
// Two seconds of 16-bit stereo, high byte first: sample 300 is 1, 44 on the left and 0, 1 on the
// right. The count must fit into 16 bits, or numbers would come again and look like repeated
// sound.
void addCountingSound(Movie movie) {
  SoundDescription description = describeSound({.rate = soundRate});
  description.channelCount = 2;
  std::string bytes;
  for (int frame = 1; frame <= 2 * soundRate; ++frame)
    bytes += {char(frame >> 8), char(frame), 0, 1};
  addTrack(movie, soundMediaType, soundRate, 0, 0,
           [&](Media media) { addSamples(media, description, bytes, 1, 2 * soundRate); });
}

/// At any size, and perhaps turned.
void place(Movie movie, Track track, Numbers& numbers) {
  // The turn comes before the box is read, so the box below is that of the turned film, and
  // setting it brings the film back to a corner within the window.
  if (numbers.oneIn(4)) {
    TransformMatrix turn = identityMatrix;
    RotateMatrixAbout(&turn, numbers.oneOf({30, 90, 180}) * fixedOne, 0, 0);
    TrackSetMatrix(track, &turn);
  }
  Rectangle box;
  MovieGetBox(movie, &box);
  // The size in halves of the natural one, which is listed twice. With 3, a width of 48 becomes 72
  // and ends at 84, beyond the window's 80, so some films are cut off.
  const int halves = numbers.oneOf({2, 2, 1, 3, 4});
  const auto end = [=](int start, int size) {
    return static_cast<std::int16_t>(start + size * halves / 2);
  };
  box = {8, 12, end(8, box.bottom - box.top), end(12, box.right - box.left)};
  MovieSetBox(movie, &box);
}

/// The whole media, then parts of it at other rates, and perhaps a gap. It may play in a loop.
void fill(Movie movie, Numbers numbers, bool withSound) {
  struct Timing {
    TimeScale scale;
    TimeValue frame;
  };
  // `numbers` is a copy, so two calls that are given the same state build the same film, and the
  // caller's sequence does not move.
  MovieSetTimeScale(movie, numbers.oneOf({600, 1000, 2997}));
  const Timing timing =
      numbers.oneOf<Timing>({{600, 60}, {15, 1}, {2997, 100}, {1000, 42}, {30, 2}, {24, 1}});
  const auto codec = [&] {
    return numbers.oneOf(
        {"cvid"_4cc, "cvid"_4cc, "rle "_4cc, rawCodecType, "jpeg"_4cc, "yuv2"_4cc});
  };
  // Both parts go into one media, so the codec may change in the middle of the film, after frame
  // 12.
  const CodedFrames* const parts[] = {&framesOf(codec()), &framesOf(codec())};
  const Track track =
      addTrack(movie, videoMediaType, timing.scale, width, height, [&](Media media) {
        for (const CodedFrames* part : parts)
          for (int frame = 0; frame < frameCount; ++frame)
            addSamples(media, part->description, part->bytes[frame], timing.frame, 1,
                       part->flags[frame]);
      });
  // In the media's time scale: 24 frames of 60 make 1440.
  const TimeValue whole = MediaGetDuration(TrackGetMedia(track));
  for (int edit = numbers.from(0, 3); edit > 0; --edit) {
    const TimeValue start = numbers.from(0, whole / 2);
    // Since `start` is at most half of the media, at least half remains, and the length's range
    // from a quarter up is not empty. For 24 the start is at most 12, and the length lies between
    // 6 and at least 12.
    mustWork(TrackInsertMedia(track, numbers.oneOf({0, atEndOfTrack}), start,
                              numbers.from(whole / 4, whole - start),
                              numbers.oneOf({fixedOne, fixedOne * 3 / 2, fixedOne / 2})),
             "an edit");
  }
  // A quarter of a second, a third of the way into the film.
  if (numbers.oneIn(3))
    TrackInsertEmptySegment(track, MovieGetDuration(movie) / 3, MovieGetTimeScale(movie) / 4);
  if (withSound) addCountingSound(movie);
  if (numbers.oneIn(3)) setLooping(movie);
  if (numbers.oneIn(4)) TimeBaseSetFlags(MovieGetTimeBase(movie), timeBasePalindrome);
  place(movie, track, numbers);
}

constexpr int windowWidth = 80, windowHeight = 60;

/// The same film once more, for single pictures of a window that it stands still in.
class StillFilm {
 public:
  StillFilm(const Numbers& numbers, bool withSound) {
    // The world is larger than the largest client size that a change asks for, 130 by 100, so a
    // still covers whatever a sized window can show.
    MovieSetPortAndDevice(movie_, world_.port, nullptr);
    fill(movie_, numbers, withSound);
  }
  TestImage at(TimeValue time) {
    // The film may not cover everything, and the still before would show through beside it or in a
    // gap. With 8 bits white is index 0, otherwise all bits are set.
    std::ranges::fill(world_.bytes(), depth_ == 8 ? 0 : 0xFF);  // white
    MovieSetTimeValue(movie_, time);
    // Asks for a drawing even if the time is the same as before, since the world has just been
    // wiped.
    MovieUpdateDisplay(movie_);
    TaskMovies(movie_, 0);
    return world_.image();
  }

 private:
  /// The screen's: codecs scale differently into each depth.
  const int depth_ = desktop::mode().bitsPerPixel;
  const ImageWorld world_{static_cast<FourCharacterCode>(depth_), 160, 160};
  const MemoryMovie movie_{newMovieActive};
};

// ---- Windows ----------------------------------------------------------------------------------

constexpr char filmProperty[] = "Film";
Movie filmIn(HWND window) { return static_cast<Movie>(GetPropA(window, filmProperty)); }

/// Paints itself white, and lets its film draw again.
LRESULT clientProcedure(HWND window, std::uint32_t message, WPARAM first, LPARAM second) {
  if (message != WM_PAINT) return DefWindowProcA(window, message, first, second);
  PAINTSTRUCT painting;
  // Has the background erased and marks the window as painted; without this pair WM_PAINT would
  // keep coming.
  BeginPaint(window, &painting);
  EndPaint(window, &painting);
  // There is no film yet while the window is being opened, nor after the property is removed.
  if (const Movie film = filmIn(window)) MovieUpdateDisplay(film);
  return 0;
}

/// One of the library's, or of the client's with any of the ways to attach a port, perhaps within
/// another one.
class FilmWindow {
 public:
  explicit FilmWindow(Numbers& numbers) {
    const auto x = static_cast<std::int16_t>(numbers.from(10, 200));
    const auto y = static_cast<std::int16_t>(numbers.from(40, 150));
    // A window of the library is closed by its `TestWindow`. One of the client's is opened,
    // attached and later destroyed here.
    if (numbers.oneIn(2)) {
      librarys_.emplace(Rectangle{y, x, static_cast<std::int16_t>(y + windowHeight),
                                  static_cast<std::int16_t>(x + windowWidth)});
      port = *librarys_;
      native = librarys_->native();
      return;
    }
    const WNDCLASSA stage{.lpfnWndProc = clientProcedure,
                          .hbrBackground = systemColorBrush(COLOR_WINDOW),
                          .lpszClassName = "Stage"};
    // For the second window this fails because the class exists already, which does no harm.
    RegisterClassA(&stage);
    const auto open = [&](HWND parent, int left, int top, int margin) {
      return CreateWindowExA(0, "Stage", "", (parent ? WS_CHILD : WS_POPUP) | WS_VISIBLE, left, top,
                             windowWidth + margin, windowHeight + margin, parent, nullptr, nullptr,
                             nullptr);
    };
    // The host is 20 larger both ways and holds the film's window at 10, 10, so a border of 10
    // stays around it.
    if (numbers.oneIn(3)) host = open(nullptr, x, y, 20);
    native = host ? open(host, 10, 10, 0) : open(nullptr, x, y, 0);
    port = AttachPortToNativeWindow(
        native, nullptr, numbers.oneOf({0u, attachAsClientWindow, attachWithoutSubclassing}));
  }
  ~FilmWindow() {
    if (librarys_) return;
    // The port goes first, while its window still exists. Destroying the host takes the child with
    // it.
    DetachPortFromNativeWindow(port);
    DestroyWindow(outermost());
  }
  FilmWindow(const FilmWindow&) = delete;

  HWND outermost() const { return host ? host : native; }

  ToolboxWindow* port;
  HWND native, host = nullptr;

 private:
  std::optional<TestWindow> librarys_;
};

/// Which window each pixel of the screen belongs to; null for the bare desktop.
std::vector<HWND> ownersOfPixels(const Image& screen) {
  std::vector<HWND> windows, owners(screen.pixels.size());
  // The walk starts at the topmost window. Inserting at the front turns the order round, so that
  // higher windows overwrite lower ones below. With A and its child a above B, the list is B, A,
  // a. Only the first child is looked at, enough for a host with one film.
  for (HWND each = GetWindow(GetDesktopWindow(), GW_CHILD); each;
       each = GetWindow(each, GW_HWNDNEXT)) {
    if (const HWND child = GetWindow(each, GW_CHILD)) windows.insert(windows.begin(), child);
    windows.insert(windows.begin(), each);
  }
  for (const HWND each : windows) {
    if (!IsWindowVisible(each)) continue;
    // A child takes only pixels that its parent holds at that moment, which cuts it off at the
    // parent's edges.
    const HWND parent = GetParent(each);
    RECT frame;
    GetWindowRect(each, &frame);
    for (int y = std::max(frame.top, 0); y < std::min(frame.bottom, screen.height); ++y)
      for (int x = std::max(frame.left, 0); x < std::min(frame.right, screen.width); ++x)
        if (HWND& owner = owners[y * screen.width + x]; !parent || owner == parent) owner = each;
  }
  return owners;
}

/// How near the average colours of each small square must be. The dither's phase follows the place.
struct Likeness {
  int side, tolerance;

  bool between(const Image& one, const Image& other) const {
    // Width and height must be multiples of `side`, or the last squares would reach outside the
    // picture.
    for (int top = 0; top < one.height; top += side)
      for (int left = 0; left < one.width; left += side) {
        int red = 0, green = 0, blue = 0;
        for (int y = top; y < top + side; ++y)
          for (int x = left; x < left + side; ++x) {
            const std::uint32_t a = one.at(x, y), b = other.at(x, y);
            // The differences keep their signs, so the lighter and darker dots of a dither cancel
            // out within a square. With a side of 4 and a tolerance of 80, a sum of up to 1280
            // passes.
            red += redOf(a) - redOf(b), green += greenOf(a) - greenOf(b);
            blue += blueOf(a) - blueOf(b);
          }
        if (std::max({std::abs(red), std::abs(green), std::abs(blue)}) > tolerance * side * side)
          return false;
      }
    return true;
  }
};

// ---- A film that plays in a window --------------------------------------------------------------

class PlayingFilm {
 public:
  PlayingFilm(Numbers& numbers, bool withSound)
      : window(numbers), stills_(numbers, withSound), withSound_(withSound) {
    // The window has moved `numbers` on, but the stills only used a copy, so this film comes out
    // the same as theirs.
    fill(movie, numbers, withSound);
    MovieSetPortAndDevice(movie, window.port, nullptr);
    SetPropA(window.native, filmProperty, movie);
  }
  ~PlayingFilm() {
    // The window outlives the movie, so its procedure must no longer find it.
    RemovePropA(window.native, filmProperty);
    MovieStop(movie);
  }

  void play(FixedPoint rate) {
    // What was heard so far is judged before the rate changes.
    expectNoSoundTwice();
    // The rest of what played before is still heard, perhaps backward. On the running clock nobody
    // knows to a sample where it ends.
    const bool starts = MovieGetRate(movie) == 0 && rate == fixedOne && !ranBackward_;
    // A stop keeps the memory of a backward run, so the next start is not listened to. That start
    // clears it, and a later one can be.
    if (rate != 0) ranBackward_ = rate < 0;
    MovieSetRate(movie, rate);
    // Any flag means that the film may repeat itself, and then samples rightly come twice.
    const bool loops = TimeBaseGetFlags(MovieGetTimeBase(movie)) != 0;
    if (starts && withSound_ && !loops && clockIsStopped()) listener_.emplace();
  }
  void jump(TimeValue time) {
    // A jump back may repeat samples, so listening ends here until the next start from a stop.
    expectNoSoundTwice();
    MovieSetTimeValue(movie, time);
  }

  /// Puts what its window ought to show into a picture of the screen. Within two milliseconds of
  /// the border of two frames either is right.
  void paintInto(Image& screen, const std::vector<HWND>& owners, const Likeness& likeness) {
    // `screen` is painted over at each try, so the comparison needs a copy of what was there.
    const Image shown = screen;
    const TimeValue now = MovieGetTime(movie, nullptr);
    // In the movie's units, rounded down: a time scale of 600 gives 900 / 200 = 4.
    const TimeValue near = MovieGetTimeScale(movie) * 3 / 2 / 200;  // at the highest rate
    // The current time comes again at the end, so that when no try fits, the picture left for the
    // comparison and the screenshot is the one of now.
    for (const TimeValue time : {now, now - near, now + near, now}) {
      paintStill(screen, owners, stills_.at(std::clamp(time, 0, MovieGetDuration(movie))));
      if (likeness.between(screen, shown)) return;
    }
  }

  const FilmWindow window;
  const MemoryMovie movie{newMovieActive};

 private:
  void paintStill(Image& screen, const std::vector<HWND>& owners, const TestImage& still) const {
    RECT client;
    GetClientRect(window.native, &client);
    POINT corner{};
    ClientToScreen(window.native, &corner);
    if (window.host)
      for (std::size_t at = 0; at < owners.size(); ++at)
        if (owners[at] == window.host) screen.pixels[at] = 0xFFFFFF;
    for (int y = std::max(-corner.y, 0); y < std::min(client.bottom, screen.height - corner.y); ++y)
      for (int x = std::max(-corner.x, 0); x < std::min(client.right, screen.width - corner.x);
           ++x) {
        const int at = (corner.y + y) * screen.width + corner.x + x;
        // Pixels that another window covers stay as they are, so a film that draws over its
        // neighbour is noticed.
        if (owners[at] != window.native) continue;
        screen.pixels[at] = x < still.width && y < still.height ? still.at(x, y) : 0xFFFFFF;
      }
  }

  void expectNoSoundTwice() {
    if (!listener_) return;
    int last = 0;
    for (const StereoFrame& frame : listener_->heard()) {
      // Silence has 0 on the right, while samples of the film have 1 there.
      if (frame.right == 0) continue;
      // Counts above 32767 are negative as signed samples; the cast brings them back.
      const int number = static_cast<std::uint16_t>(frame.left);
      // Left out numbers are accepted; only a repeated or smaller one is an error, and one report
      // is enough.
      if (number <= last) {
        ADD_FAILURE() << "sample " << number << " is heard after " << last;
        break;
      }
      last = number;
    }
    listener_.reset();
  }

  StillFilm stills_;
  const bool withSound_;
  bool ranBackward_ = false;
  std::optional<SoundListener> listener_;  // since a start at rate 1
};

// ---- What happens to them -----------------------------------------------------------------------

class Play {
 public:
  explicit Play(int seed) : seed_(seed), numbers_(seed) {
    // The depth is drawn from the seed before this body runs, because `numbers_` is declared
    // before `depth_`.
    desktop::setMode({.width = 320, .height = 240, .bitsPerPixel = depth_});
    dispatchMessages();
    // Must be taken before the first window opens: `looksRight()` compares all uncovered pixels
    // with it.
    bare_ = desktop::picture();
    // Only the first film has sound, so the counts of two films are never mixed.
    for (int film = 0; film < 2; ++film)
      films_.push_back(std::make_unique<PlayingFilm>(numbers_, film == 0));
  }
  ~Play() {
    // The windows must be gone before the screen gets its usual mode back.
    films_.clear();
    desktop::setMode({});
  }

  void changeSomething() {
    PlayingFilm& film = *films_[numbers_.from(0, 1)];
    const HWND window = film.window.outermost();
    // Drawn for each change, even if it needs no place, so each kind of change starts from the
    // same point of the sequence.
    const int x = numbers_.from(-40, 300), y = numbers_.from(-10, 220);
    constexpr std::uint32_t inPlace = SWP_NOACTIVATE | SWP_NOZORDER;
    // 9 has no case: then nothing changes and the films just go on.
    switch (numbers_.from(0, 9)) {
      case 0:
        return film.play(numbers_.oneOf({fixedOne, fixedOne * 3 / 2, -fixedOne, -fixedOne / 2, 0}));
      case 1:
        return film.play(fixedOne);
      case 2:
        return film.jump(numbers_.from(0, MovieGetDuration(film.movie)));
      case 3:
        return MoveWindowTo(film.window.port, static_cast<std::int16_t>(x),
                            static_cast<std::int16_t>(y), false);
      case 4:
        SetWindowPos(window, nullptr, x, y, 0, 0, inPlace | SWP_NOSIZE);
        return;
      case 5:
        SetWindowPos(window, nullptr, 0, 0, numbers_.from(20, 130), numbers_.from(30, 100),
                     inPlace | SWP_NOMOVE);
        return;
      case 6:
        return BringWindowToFront(film.window.port);
      case 7: {
        // Left is at most 40 and top at most 30, so the part is never empty.
        const RECT part{numbers_.from(0, 40), numbers_.from(0, 30), 60, 50};
        InvalidateRect(window, &part, true);
        return;
      }
      case 8:
        ShowWindow(window, IsWindowVisible(window) ? SW_HIDE : SW_SHOWNORMAL);
        return;
    }
  }

  /// As clients do in their loops.
  void takeTurn() {
    // Messages and update events come first, so that the films draw at the end with all that they
    // brought.
    dispatchMessages();
    for (ToolboxEvent event; EventGetNext(eventMask::all, &event);) {
      if (event.what != updateEvent) continue;
      WindowBeginUpdate(event.window());
      // The library's windows do not use the client's procedure, so their films are told here.
      if (const Movie film = filmIn(GetNativeWindowHandle(event.window())))
        MovieUpdateDisplay(film);
      WindowEndUpdate(event.window());
    }
    TaskMovies(nullptr, 0);
  }

  void stop() {
    // Goes through `play()`, so the sound since the last start is judged too.
    for (const auto& film : films_) film->play(0);
  }

  /// Frames of windows are as they are.
  bool looksRight() {
    const Image shown = desktop::picture();
    const std::vector<HWND> owners = ownersOfPixels(shown);
    // Dithered pictures with 8 bits are compared by averages of 4 by 4 pixels, deeper ones pixel
    // by pixel, with more room for the coarser colours of 16 bits.
    const Likeness likeness = depth_ == 8 ? Likeness{4, 80} : Likeness{1, depth_ == 16 ? 24 : 2};
    // Starts from the screen itself, so whatever is not replaced below, such as window frames,
    // counts as right.
    Image wanted = shown;
    for (std::size_t at = 0; at < owners.size(); ++at)
      if (!owners[at]) wanted.pixels[at] = bare_.pixels[at];
    for (const auto& film : films_) film->paintInto(wanted, owners, likeness);
    if (likeness.between(wanted, shown)) return true;
    const std::string name = "films_" + std::to_string(seed_);
    savePicture(name + "_shown", shown);
    savePicture(name + "_wanted", wanted);
    return false;
  }

  int upTo(int most) { return numbers_.from(1, most); }

 private:
  const int seed_;
  Numbers numbers_;
  const int depth_ = numbers_.oneOf({32, 32, 16, 8});
  const MovieClientScope client_;
  Image bare_;
  std::vector<std::unique_ptr<PlayingFilm>> films_;
};

TEST(FilmsInWindows, ShowTheFrameOfTheirTimeAndNothingElsewhere) {
  // Time only moves where the test says so, so the film's time is the same when it is drawn and
  // when it is compared.
  const StoppedClock clock;
  withEachSeed(5, [](int seed) {
    Play play(seed);
    for (int step = 0; step < 30; ++step) {
      play.changeSomething();
      letTimePass(play.upTo(120));
      play.takeTurn();
      letTimePass(0);
      ASSERT_TRUE(play.looksRight()) << "after step " << step;
    }
    // Without this, the sound after the last start or jump would go unjudged.
    play.stop();
  });
}

TEST(FilmsInWindows, LookRightOnceTheyStandOnTheRunningClock) {
  withEachSeed(2, [](int seed) {
    Play play(seed);
    for (int round = 0; round < 3; ++round) {
      for (int step = 0; step < 30; ++step) {
        play.changeSomething();
        play.takeTurn();
        sleepOnClock(play.upTo(5));
      }
      // On a running clock a moving film would go on between its drawing and the picture of the
      // screen, so it is stopped first, and one more turn lets it draw where it stands.
      play.stop();
      play.takeTurn();
      ASSERT_TRUE(play.looksRight()) << "in round " << round;
    }
  });
}

}  // namespace
}  // namespace lumenfold
