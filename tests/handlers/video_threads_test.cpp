// Video tracks and derived handlers, in offscreen worlds and on the screen.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <numeric>
#include <random>

#include "handlers/media_tools.h"
#include "handlers/video/frame_queue.h"
#include "imagecompression/codec_support.h"
#include "support/coded_films.h"
#include "support/jpeg_streams.h"
#include "support/run_length_extension.h"
#include "support/temporary_folder.h"
#include "support/test_codec.h"
#include "support/test_windows.h"

using namespace lumenfold;

namespace {

// Plays small movies against a clock that the tests move, and compares the pixels that come out
// with pictures computed beforehand. A Film supplies coded frames and the picture a plain sequence
// makes of them, so that a picture on the screen can be turned back into a frame number. The Shown
// fixture holds the movie and the two places it can draw to, an offscreen world and an optional
// window, and its helpers jump, play and read back. Codecs and handlers written here paint the
// time or a frame's number, or fail on purpose, where a test needs more than coded pictures. Their
// settings often outlast a single movie, so the tests put them back or set them anew.
constexpr int width = 32, height = 24, frameCount = 24, keyEvery = 8;
constexpr TimeValue frameDuration = 60;  // a tenth of a second
constexpr FourCharacterCode cinepak = "cvid"_4cc, runLength = "rle "_4cc, jpeg = "jpeg"_4cc,
                            colorMedia = "colr"_4cc;

/// Frames that depend on each other, and what a plain sequence makes of them.
struct Film {
  std::string description;
  std::vector<std::string> frames;
  std::vector<bool> isKey;
  std::vector<TestImage> pictures;

  // Codes the frames and decodes them again at once, since a lossy codec changes the pixels and
  // only its own output can be compared exactly. Frames and description are kept as plain bytes,
  // so they outlive the maker and can be put into a new handle for every sample.
  explicit Film(FourCharacterCode codec, FixedPoint scale = fixedOne) {
    registerRunLengthCodec();
    const bool hasDifferences = codec == cinepak || codec == runLength;
    // The library only reads JPEG: for that, the maker gives just the description.
    FilmMaker maker(codec == jpeg ? rawCodecType : codec, width, height,
                    {.temporalQuality = hasDifferences ? normalQuality : 0});
    SequenceSetKeyFrameRate(maker.sequence, keyEvery);
    (*maker.description)->codecType = codec;
    (*maker.description)->dataSize = 0;
    std::optional<FilmPlayer> player;
    TestImage picture = photograph(width, height);
    // Each frame adds one magenta block of 4 by 4 pixels to the same photograph, eight blocks to a
    // row. Frame 9 paints columns 4 to 7 of rows 4 to 7. The blocks stay, so the pictures differ
    // from one another and a frame number can be found from the pixels alone.
    for (int i = 0; i < frameCount; ++i) {
      for (int pixel = 0; pixel < 16; ++pixel)
        picture.at(i % 8 * 4 + pixel % 4, i / 8 * 4 + pixel / 4) = 0xFF00FF;
      const auto frame = codec == jpeg ? jpegOf(picture) : maker.add(picture);
      // The player is built from the description as it stands after the first frame has been
      // coded, not before.
      if (!player) player.emplace(maker.description, pixelFormat::bgra, scale);
      mustWork(player->show(frame));
      frames.emplace_back(frame.begin(), frame.end());
      // With a codec that stores differences, a similarity of 0 marks a key frame. The others code
      // every frame whole, yet frames 1, 3, 5 and 7 are declared dependent, so the flag is
      // exercised with these codecs too.
      isKey.push_back(hasDifferences ? maker.similarity == 0 : i % 2 == 0 || i >= keyEvery);
      pictures.push_back(player->world.image());
    }
    description = contentsOf(asHandle(maker.description));
  }

  // The time scale and the length of a frame are free, so the same pictures can run at rates whose
  // frame borders don't fall on the movie's units.
  Track addTo(Movie movie, TimeScale scale = 600, TimeValue perFrame = frameDuration) const {
    return addTrack(movie, videoMediaType, scale, width, height, [&](Media media) {
      for (int i = 0; i < frameCount; ++i)
        MediaAddSample(media, TestHandle(frames[i]), 0, frames[i].size(), perFrame,
                       TestHandle(description), 1, isKey[i] ? 0 : sampleNotSync, nullptr);
    });
  }

  /// -1 for a picture that is none of the film's.
  int numberOf(const TestImage& picture) const {
    // Pictures must match exactly. Where two frames look the same, the lower number is found,
    // which matters for films in which a frame repeats the one before it.
    const auto found = std::ranges::find(pictures, picture);
    return found == pictures.end() ? -1 : found - pictures.begin();
  }
};

std::vector<int> counting(int first, int last) {
  std::vector<int> numbers(std::abs(last - first) + 1);
  std::iota(numbers.begin(), numbers.end(), std::min(first, last));
  if (first > last) std::ranges::reverse(numbers);
  return numbers;
}

// The members are built in the order of their declaration and destroyed in reverse, so the clock
// is there before the movie and goes after it. The destructor disposes of the movie first, while
// the window and the world it may draw to still exist.
class Shown : public testing::Test {
 protected:
  Shown() { MovieSetPortAndDevice(movie, world.port, nullptr); }
  ~Shown() { movie.dispose(); }

  // Jumps and gives the movie a single turn, so whatever a test reads next must have been drawn in
  // that one turn. It doesn't change the rate: a movie that plays goes on from the new time.
  void goTo(TimeValue time) {
    MovieSetActive(movie, true);
    MovieSetTimeValue(movie, time);
    TaskMovies(movie, 0);
  }
  // With a window, its upper left corner is first copied into the world, so both places are read
  // in the same way. Only width by height pixels are copied, so a scale of 2 gives the whole
  // picture only offscreen, where the world is twice as large.
  TestImage picture(int scale = 1) const {
    const Rectangle area = {0, 0, height, width};
    if (window) {
      SetCurrentPortAndDevice(world.port, nullptr);
      TransferBits(&(*window)->bitmap, &world.port->bitmap, &area, &area, sourceCopy, nullptr);
    }
    const TestImage all = world.image();
    return paintedImage(scale * width, scale * height, [&](int x, int y) { return all.at(x, y); });
  }
  // Makes a new window and then directs the movie to it. To go back, a test must give the movie
  // another port before it resets the window, or the movie would be left with a port that is gone.
  void moveToScreen() {
    window.emplace(Rectangle{100, 100, 200, 200});
    MovieSetPortAndDevice(movie, *window, nullptr);
  }
  /// The frames in the order in which they appear.
  std::vector<int> watch(const Film& film, int milliseconds) {
    std::vector<int> seen;
    // Looks every 50 milliseconds, twice per frame of a tenth of a second, and notes a number only
    // when it changes. A picture that is none of the film's is noted as -1, so a half drawn or
    // wrong picture spoils the expected list.
    playFor(movie, milliseconds, 50, [&] {
      if (const int number = film.numberOf(picture()); seen.empty() || seen.back() != number)
        seen.push_back(number);
    });
    EXPECT_EQ(MovieGetTrackIdleError(movie, nullptr), noError);
    return seen;
  }

  const platform::StoppedClock clock;
  MovieClientScope client;
  TemporaryFolder folder;
  const ImageWorld world{pixelFormat::bgra, 2 * width, 2 * height};
  std::optional<TestWindow> window;
  FileMovie movie{folder.spec("film.mov")};
};

class EachCodec : public Shown, public testing::WithParamInterface<FourCharacterCode> {};
INSTANTIATE_TEST_SUITE_P(, EachCodec,
                         testing::Values(rawCodecType, runLength, cinepak, jpeg, "yuv2"_4cc));

TEST_P(EachCodec, ShowsAnyFrameAsAPlainSequenceDoes) {
  for (const int scale : {1, 2}) {
    // The film is decoded at the same scale at which the track is shown, so the enlarged pictures
    // can be compared pixel by pixel as well.
    const Film film(GetParam(), scale * fixedOne);
    const Track track = film.addTo(movie);
    TransformMatrix matrix = identityMatrix;
    matrix.m[0][0] = matrix.m[1][1] = scale * fixedOne;
    TrackSetMatrix(track, &matrix);
    std::mt19937 random(1);
    for (int step = 0; step < 3 * frameCount; ++step) {
      // First come the frames in order, then backward, then at random. With 24 frames, step 24
      // gives 2 * 24 - 1 - 24 = 23 and step 47 gives 0. The seed is fixed, so a failing step comes
      // again in the next run.
      const int frame = step < frameCount       ? step
                        : step < 2 * frameCount ? 2 * frameCount - 1 - step
                                                : random() % frameCount;
      // Seven units past the start lies well within the frame: 5 * 60 + 7 = 307, and 307 / 60 is 5
      // again.
      goTo(frame * frameDuration + 7);
      ASSERT_EQ(film.numberOf(picture(scale)), frame) << "step " << step << ", scale " << scale;
    }
    TrackDispose(track);
  }
}

TEST_F(Shown, AFrameThatStandsStillHasTheColorsOfEveryNewMode) {
  namespace desktop = platform::desktop;
  const Track track = Film(cinepak).addTo(movie);
  TransformMatrix stretched = identityMatrix;
  stretched.m[1][1] = 2 * fixedOne;
  TrackSetMatrix(track, &stretched);
  moveToScreen();
  goTo(7);
  const TestImage before = picture();
  const desktop::Mode mode = desktop::mode();
  desktop::setMode({mode.width, mode.height, 8});
  // Going to the next frame and back makes the codec draw the first frame again, now for a screen
  // of 8 bits. Without that, the picture from the old mode might simply have stayed.
  goTo(frameDuration + 7);
  goTo(7);
  EXPECT_FALSE(picture() == before);
  desktop::setMode(mode);
  // The time has not changed since the last turn, so only the update asks for a new drawing. The
  // result must equal the first picture exactly, with no trace of the 8 bit colors.
  MovieUpdateDisplay(movie);
  TaskMovies(movie, 0);
  EXPECT_TRUE(picture() == before);
}

TEST_P(EachCodec, PlaysOnInItsPlaceWhenTheScreenGetsFewerBits) {
  namespace desktop = platform::desktop;
  const Film film(GetParam());
  film.addTo(movie);
  moveToScreen();
  MovieStart(movie);
  playFor(movie, 510, 10);  // the next frames are ready by then, and wait for their time
  const desktop::Mode mode = desktop::mode();
  desktop::setMode({mode.width, mode.height, 16});
  window->paint({});
  // The film goes from 510 to 610 milliseconds, that is from frame 5 to frame 6, without a turn
  // for the movie. Whatever reaches the screen now comes from frames prepared before the mode
  // changed.
  platform::letTimePass(100);
  const desktop::Image screen = desktop::picture();
  TaskMovies(movie, 0);
  const TestImage shown = picture();
  desktop::setMode(mode);
  const platform::RECT client = window->client();
  // The film covers only the left 32 columns of the window. The 32 columns to their right must
  // still be black, which they would not be if a frame were written with the wrong pixel size or
  // row length.
  for (int y = 0; y < height; ++y)
    for (int x = width; x < 2 * width; ++x)
      ASSERT_EQ(screen.at(client.left + x, client.top + y), 0u) << x << ' ' << y;
  // Sixteen bits per pixel can't hold the full colors, so likeness is asked for rather than
  // equality.
  EXPECT_GT(psnr(shown, film.pictures[MovieGetTime(movie, nullptr) / frameDuration]), 30);
}

TEST_P(EachCodec, AFrameThatStandsStillTurnsWithItsTrack) {
  const Film film(GetParam());
  const Track track = film.addTo(movie);
  constexpr RGBTriple opaque{0xFFFF, 0xFFFF, 0xFFFF};
  // Blending with a full weight in all three channels gives the source itself, so both modes must
  // lead to the same picture although they may be drawn in different ways.
  for (const std::int16_t mode : {sourceCopy, blendMode}) {
    MediaHandlerSetGraphicsMode(TrackGetMediaHandler(track), mode, &opaque);
    for (const auto& [h, v] : {std::pair(-1, 1), {1, 1}, {-1, -1}, {1, -1}}) {
      TransformMatrix matrix = identityMatrix;
      // The mirroring is about the middle of the picture, so it stays in its place. Column x is
      // then filled from column 31 - x, and row y from row 23 - y.
      ScaleMatrixAbout(&matrix, h * fixedOne, v * fixedOne, width * fixedOne / 2,
                       height * fixedOne / 2);
      TrackSetMatrix(track, &matrix);
      goTo(0);
      const TestImage wanted = paintedImage(width, height, [&, h = h, v = v](int x, int y) {
        return film.pictures[0].at(h < 0 ? width - 1 - x : x, v < 0 ? height - 1 - y : y);
      });
      EXPECT_GT(psnr(wanted, picture()), 40) << "mode " << mode << ": " << h << ' ' << v;
    }
  }
}

TEST_P(EachCodec, PlaysForwardBackwardAcrossEditsAndRoundALoop) {
  const Film film(GetParam());
  const Track track = film.addTo(movie);
  // Frames 5 to 10 are cut out, so frame 11 follows frame 4. A codec with differences must then
  // decode from key frame 8 up to frame 11 in time, though frames 8 to 10 are not to be seen.
  TrackDeleteSegment(track, 5 * frameDuration,
                     6 * frameDuration);  // goes on in the middle of a group
  std::vector<int> all = counting(0, frameCount - 1);
  all.erase(all.begin() + 5, all.begin() + 11);
  for (const bool onScreen : {false, true}) {
    SCOPED_TRACE(onScreen ? "on the screen" : "offscreen");
    if (onScreen) moveToScreen();
    // The second pass must not loop, though the first has left the movie looping.
    TimeBaseSetFlags(MovieGetTimeBase(movie), 0);
    goTo(0);
    MovieStart(movie);
    EXPECT_EQ(watch(film, 2000), all);
    MovieSetRate(movie, -fixedOne);
    goTo(MovieGetDuration(movie));
    EXPECT_EQ(watch(film, 2000), std::vector(all.rbegin(), all.rend()));
    MovieStop(movie);
    setLooping(movie);
    // Movie frame 16 is film frame 22, because six were cut out. One second shows ten frames: 22
    // and 23, then from the start 0 to 4, and behind the cut 11 to 13.
    goTo(16 * frameDuration);
    MovieStart(movie);
    EXPECT_EQ(watch(film, 1000), (std::vector{22, 23, 0, 1, 2, 3, 4, 11, 12, 13}));
    MovieStop(movie);
  }
}

TEST_P(EachCodec, ShowsTheFrameOfItsTimeWhateverAClientDoes) {
  const Film film(GetParam());
  const Track track = film.addTo(movie);
  TrackDeleteSegment(track, 5 * frameDuration, 6 * frameDuration);
  // Appends frames 3 to 12 once more at twice the rate, so that each of them lasts only 30 units
  // there and the same frame belongs to two places in the movie.
  TrackInsertMedia(track, -1, 3 * frameDuration, 10 * frameDuration, 2 * fixedOne);
  ScanRegion** const corner = NewEmptyRegion();
  SetRegionToRectCoordinates(corner, 0, 0, 5, 5);
  std::mt19937 random(1);
  const auto anyTime = [&] { return TimeValue(random() % MovieGetDuration(movie)); };
  // The hint is both the mask and, half of the time, the value, so one flag is set or cleared and
  // the others stay as they are.
  const auto toggle = [&](std::uint32_t hint) {
    MovieSetMediaFlags(movie, random() % 2 * hint, hint);
  };
  // What a client may do, in any order. The rate is drawn from -2 to 2, zero included, and the
  // random number becomes an int before 2 is taken away, since an unsigned one would wrap around.
  // Deeds that clip or disable the track undo it themselves, so the film can be seen again when
  // the comparison follows.
  const std::function<void()> deeds[] = {
      [&] { MovieSetTimeValue(movie, anyTime()); },
      [&] { MovieSetRate(movie, (int(random() % 5) - 2) * fixedOne); },
      [&] { MovieStart(movie); },
      [&] {
        MoviePreroll(movie, MovieGetTime(movie, nullptr), random() % 2 ? fixedOne : -fixedOne);
      },
      [&] { platform::letTimePass(random() % 900); },
      [&] { playFor(movie, 300, 50); },
      [&] { MovieUpdateDisplay(movie); },
      [&] {
        toggle(std::array{hintKeepChunks, hintUseImageBuffer, hintHighQuality}[random() % 3]);
      },
      [&] { setLooping(movie); },
      [&] { PurgeHandles(purgeEverything); },
      [&] { MovieLoadRange(movie, anyTime(), 300, 0); },
      [&] {
        TrackSetClipRegion(track, corner);
        playFor(movie, 150, 50);
        TrackSetClipRegion(track, nullptr);
      },
      [&] {
        TrackSetEnabled(track, false);
        playFor(movie, 50, 50);
        TrackSetEnabled(track, true);
      }};
  goTo(0);
  std::string done;
  for (int step = 0; step < 120; ++step) {
    if (step == 40) moveToScreen();
    const std::size_t deed = random() % std::size(deeds);
    // Noted before the deed is done, so a failure message ends with the deed that led to it.
    done += std::to_string(deed) + " ";
    deeds[deed]();
    TaskMovies(movie, 0);
    platform::letTimePass(0);
    // At the very border between two frames either will do.
    const auto frameAt = [&](TimeValue time) {
      // At its very end a movie still shows its last frame, so the time is kept within the last
      // unit. The track then maps it through its edits to the media, where a division gives the
      // frame.
      time = std::clamp(time, 0, MovieGetDuration(movie) - 1);
      return TrackMapToMediaTime(time, track) / frameDuration;
    };
    const TimeValue now = MovieGetTime(movie, nullptr);
    const int shown = film.numberOf(picture());
    ASSERT_TRUE(shown == frameAt(now) || shown == frameAt(now - 1) || shown == frameAt(now + 1))
        << "frame " << shown << " at " << now << " after " << done;
    ASSERT_EQ(MovieGetTrackIdleError(movie, nullptr), noError);
  }
  DisposeRegionHandle(corner);
}

TEST_F(Shown, WhileScrubbingAKeyFrameComesFirstAndTheWantedOneNext) {
  const Film film(runLength);
  film.addTo(movie);
  goTo(0);
  // With this hint a jump may first show a key frame that is quick to decode. Frames 0, 8 and 16
  // are the key frames here.
  MovieSetMediaFlags(movie, hintKeyFramesOnly, hintKeyFramesOnly);
  // Going back, the key frame is the one that lies on the way.
  for (const auto& [frame, first] : {std::pair(20, 16), {22, 22}, {18, 18}, {3, 8}, {12, 8}}) {
    // From 0 to 20, key frame 16 comes first. From 20 to 22, and back to 18, no key frame lies
    // between, and the wanted frame comes at once. From 18 back to 3, the last key frame on the
    // way is 8. The movie stands still, so the film gets time afterwards to bring the wanted
    // frame.
    goTo(frame * frameDuration);
    EXPECT_EQ(film.numberOf(picture()), first);
    EXPECT_EQ(watch(film, 150), std::vector{frame});
  }
}

TEST_F(Shown, AMissedFrameLeavesTheOneBefore) {
  const Film film(runLength);
  const Track track = addTrack(movie, videoMediaType, 600, width, height, [&](Media media) {
    for (int i = 0; i < 12; ++i) {
      const bool missed = i == 3 || i == 4;
      // A sample of size 0 stands for a frame that was never recorded. It is no error, and the
      // picture before it stays: frames 3 and 4 both show 2, even when the jump to 4 comes from 8.
      MediaAddSample(media, TestHandle(film.frames[i]), 0, missed ? 0 : film.frames[i].size(),
                     frameDuration, TestHandle(film.description), 1,
                     film.isKey[i] ? 0 : sampleNotSync, nullptr);
    }
  });
  for (const auto& [frame, shown] : {std::pair(3, 2), {8, 8}, {4, 2}, {0, 0}, {4, 2}}) {
    goTo(frame * frameDuration);
    EXPECT_EQ(film.numberOf(picture()), shown) << frame;
    EXPECT_EQ(MovieGetTrackIdleError(movie, nullptr), noError);
  }
  goTo(0);
  MovieStart(movie);
  const std::vector<int> seen = watch(film, 490);
  EXPECT_EQ(seen, counting(0, 2));

  MovieStop(movie);
  moveToScreen();
  // The later piece is cut first, so the earlier cut doesn't shift its times. Frames 4, 8, 9, 10
  // and 11 remain, and with frame 8 put in front the order is 8, 4, 8, 9, 10, 11. The missed 4
  // must show 2, not the 8 that was on the screen just before it.
  TrackDeleteSegment(track, 5 * frameDuration, 3 * frameDuration);
  TrackDeleteSegment(track, 0, 4 * frameDuration);
  TrackInsertMedia(track, 0, 8 * frameDuration, frameDuration, fixedOne);
  goTo(0);
  MovieStart(movie);
  EXPECT_EQ(watch(film, 390), (std::vector{8, 2, 8, 9})) << "from elsewhere into the missed one";
}

/// Its codec refuses one frame. Another was missed, and counts as a key frame.
struct FaultyFilm : Film {
  static constexpr int missed = 13;
  const int refused;

  // The pictures are made again with the faults in them: the refused and the missed frame take
  // over the picture before them, and later differences build on that. With differences, frames
  // behind the refused one therefore lack its block until a key frame comes.
  FaultyFilm(FourCharacterCode codec, int refused) : Film(codec), refused(refused) {
    frames[refused] = "?";
    frames[missed].clear();
    isKey[missed] = true;
    const TestHandle images(description);
    FilmPlayer player(reinterpret_cast<ImageDescription**>(Handle(images)), pixelFormat::bgra);
    for (int i = 0; i < frameCount; ++i) {
      const std::vector<std::uint8_t> bytes(frames[i].begin(), frames[i].end());
      if (i != refused && i != missed) mustWork(player.show(bytes));
      pictures[i] = player.world.image();
    }
  }
  // The missed frame counts as a key frame but has no data to begin with, so it is passed over.
  // With run length and frame 8 refused, the search goes by 13 and ends at 16. A real key frame
  // must follow the refused one, as the search has no other end.
  int keyBehindRefused() const {
    int frame = refused + 1;
    while (!isKey[frame] || frame == missed) ++frame;
    return frame;
  }
};

/// Nothing of it can be seen, but what lies behind it is drawn anew with each of its frames.
void addTitle(Movie movie) {
  const Track title = addTrack(movie, videoMediaType, 600, width, height, [](Media media) {
    for (int i = 0; i < frameCount; ++i)
      addSamples(media, describeVideo({.width = width, .height = height}),
                 std::string(4 * width * height, 0), frameDuration);
  });
  TrackSetLayer(title, -1);
  // The title is all black, and the greater of black and any color is that color. It lies in
  // front, as layer -1 is above layer 0.
  MediaHandlerSetGraphicsMode(TrackGetMediaHandler(title), addMaxMode, nullptr);
}

/// In a window a film goes on behind the refused frame, and elsewhere with the next key frame.
class FaultyFilmPlay {
 public:
  FaultyFilmPlay(Movie movie, const FaultyFilm& film, bool goesOn,
                 std::function<TestImage()> picture)
      : movie_(movie), film_(film), goesOn_(goesOn), picture_(std::move(picture)) {}

  void stopAt(int frame, const char* how) {
    MovieSetTimeValue(movie_, frame * frameDuration);
    // The second round asks for a new drawing at the same time. A refused frame must fail again
    // then, and still leave the last good picture.
    for (const bool anew : {false, true}) {
      if (anew) MovieUpdateDisplay(movie_);
      TaskMovies(movie_, 0);
      expectFrame(frame, anew ? "drawn anew" : how);
    }
  }
  // Begins with a standstill, so that shown_ is known before the film runs. From unit 7, 2300
  // milliseconds lead to 7 + 1380 = 1387, in the last frame, and backward from 1387 to 7 again, so
  // neither run reaches an end of the film.
  void play(int from, FixedPoint rate, const char* how) {
    stopAt(from, how);
    // At the very border of two frames either will do.
    MovieSetTimeValue(movie_, from * frameDuration + 7);
    MovieSetRate(movie_, rate);
    playFor(movie_, 2300, 50,
            [&] { expectFrame(MovieGetTime(movie_, nullptr) / frameDuration, how); });
    MovieStop(movie_);
  }

 private:
  // Keeps in shown_ the last frame that could be drawn, since a failing one leaves whatever was
  // there, not the frame before it in the film. After a jump from 15 to a failing 7, frame 15 must
  // still be seen.
  void expectFrame(int frame, const char* how) {
    const bool fails = frame == film_.refused ||
                       (!goesOn_ && frame > film_.refused && frame < film_.keyBehindRefused());
    if (!fails) shown_ = frame == FaultyFilm::missed ? frame - 1 : frame;
    // Both sides are turned into numbers in the same way, so frames with equal pictures count as
    // the same. The missed frame is no failure: it shows its predecessor and sets no idle error.
    EXPECT_EQ(film_.numberOf(picture_()), film_.numberOf(film_.pictures[shown_]))
        << how << " at " << frame;
    EXPECT_EQ(MovieGetTrackIdleError(movie_, nullptr) != noError, fails) << how << " at " << frame;
  }

  const Movie movie_;
  const FaultyFilm& film_;
  const bool goesOn_;
  const std::function<TestImage()> picture_;
  int shown_ = 0;
};

TEST_P(EachCodec, KeepsItsLastPictureWhereAFrameIsRefusedOrMissed) {
  for (const int refused : {5, 8}) {  // the second is a key frame
    const FaultyFilm film(GetParam(), refused);
    const Track track = film.addTo(movie);
    // The three places build on each other: the window opened for the second remains for the
    // third, which adds a title above the film. The title makes the film count as drawn elsewhere,
    // so frames behind the refused one then wait for a key frame again.
    for (const char* where : {"offscreen", "in a window", "under a title"}) {
      SCOPED_TRACE(testing::Message() << refused << " is refused, " << where);
      const bool goesOn = where == std::string("in a window");
      if (goesOn) moveToScreen();
      if (where[0] == 'u') addTitle(movie);
      MovieSetActive(movie, true);
      TimeBaseSetFlags(MovieGetTimeBase(movie), 0);
      FaultyFilmPlay play(movie, film, goesOn, [this] { return picture(); });
      for (int frame = 0; frame < frameCount; ++frame) play.stopAt(frame, "stepped");
      for (int frame = frameCount; frame-- > 0;) play.stopAt(frame, "stepped back");
      // The jumps go into the stretch behind the refused frame, to the missed one and out again,
      // from both sides.
      for (const int frame : {15, 7, 14, 5, 20, 9, 13, 6, 8}) play.stopAt(frame, "jumped");
      play.play(0, fixedOne, "forward");
      play.play(frameCount - 1, -fixedOne, "backward");
      setLooping(movie);
      play.play(frameCount - 2, fixedOne, "looping");
    }
    while (const Track title = MovieGetTrackByIndex(movie, 2)) TrackDispose(title);
    TrackDispose(track);
    // The movie gets the world back before the window is destroyed, and the next round begins
    // offscreen with a single new film track.
    MovieSetPortAndDevice(movie, world.port, nullptr);
    window.reset();
  }
}

TEST_F(Shown, AnOlderFrameThatIsDrawnLateGivesWayAtOnce) {
  const Film film(jpeg);
  const Track track = film.addTo(movie);
  moveToScreen();
  goTo(0);
  MovieStart(movie);
  playFor(movie, 310, 10);
  EXPECT_EQ(film.numberOf(picture()), 3);
  const InstanceReference handler = TrackGetMediaHandler(track);
  std::uint32_t answer = 0;
  // One unit before frame 3 begins, so the handler is made to draw frame 2 although frame 3 is
  // already on the screen. The movie's next turn must bring 3 back without waiting for another
  // frame.
  const ScaledTime time{3 * frameDuration - 1, 600, MovieGetTimeBase(movie)};
  MediaHandlerInvalidate(handler, nullptr);
  MediaHandlerIdle(handler, 0, &answer, 3 * frameDuration - 1, &time);
  TaskMovies(movie, 0);
  platform::letTimePass(0);
  EXPECT_EQ(film.numberOf(picture()), 3);
}

TEST_F(Shown, AnotherDataReferenceShowsItsOwnData) {
  const Film film(rawCodecType);
  FileMovie turned(folder.spec("turned.mov"));
  // The second film holds the same frames in reverse order. Raw frames are equally long, so the
  // places noted for the samples of one film fit the other's data.
  const auto add = [&](Movie to, bool backward) {
    return addTrack(to, videoMediaType, 600, width, height, [&](Media media) {
      for (int i = 0; i < frameCount; ++i) {
        const std::string& frame = film.frames[backward ? frameCount - 1 - i : i];
        MediaAddSample(media, TestHandle(frame), 0, frame.size(), frameDuration,
                       TestHandle(film.description), 1, 0, nullptr);
      }
    });
  };
  const Media media = TrackGetMedia(add(movie, false)), other = TrackGetMedia(add(turned, true));
  Handle reference = nullptr;
  FourCharacterCode type = 0;
  ASSERT_EQ(MediaGetDataRef(other, 1, &reference, &type, nullptr), noError);
  goTo(0);
  MovieStart(movie);
  playFor(movie, 500);
  MovieStop(movie);
  // Everything is loaded and kept before the switch, and some frames have been played, so data
  // from the old file is at hand that must not be shown any more.
  EXPECT_EQ(MovieLoadRange(movie, 0, MovieGetDuration(movie), loadAndKeep), noError);
  EXPECT_EQ(MediaSetDataRef(media, 1, reference, type), noError);
  DestroyHandle(reference);
  EXPECT_EQ(sampleAt(MediaGetTrack(media), 0), film.frames.back());
  for (const int frame : {0, 5, 23}) {
    // Frame 0 must now be the film's last, 23, and frame 5 must be 18.
    goTo(frame * frameDuration);
    EXPECT_EQ(film.numberOf(picture()), frameCount - 1 - frame);
  }
}

TEST_F(Shown, ATrackThatLeansAheadShowsEachFrameAnEighthOfASecondEarly) {
  for (const FourCharacterCode codec : {cinepak, jpeg}) {
    const Film film(codec);
    const Track track = film.addTo(movie);
    VideoHandlerSetDisplayFlags(TrackGetMediaHandler(track), 0, displayWithoutLeanAhead);
    for (const bool onScreen : {false, true}) {
      SCOPED_TRACE(onScreen ? "on the screen" : "offscreen");
      if (onScreen) moveToScreen();
      goTo(0);
      MovieStart(movie);
      // An eighth of a second is 75 units, so the film begins with frame 1. The last look comes
      // after 950 milliseconds, at 570 + 75 = 645 units, which is frame 10.
      EXPECT_EQ(watch(film, 1000), counting(1, 10));
      MovieStop(movie);
    }
    TrackDispose(track);
    MovieSetPortAndDevice(movie, world.port, nullptr);
    window.reset();
  }
}

TEST_F(Shown, ACodecLendsMemoryForItsFramesAndMayTakeItBack) {
  struct Loan {
    std::vector<std::uint8_t> bytes;
    MemoryNoticeProc notice;
    Word reference;
  };
  std::map<const void*, Loan> loans;
  int framesInLoans = 0;
  TestCodec codec;
  // Answers only the requests for lending memory and leaves the others to the caller as unknown. A
  // return of memory gives 0 if it was on loan and 1 if it wasn't, so a second return would show
  // as an error. At most five loans are out at a time, and then the handler must manage with what
  // it has.
  codec.otherwise = [&](const ComponentParamBlock& request) -> Word {
    const Word* given = request.arguments;
    if (request.selector == CanDoRequest.selector) return given[0] == CodecNewMemory.selector;
    if (request.selector == CodecDisposeMemory.selector)
      return !loans.erase(fromWord<void*>(given[0]));
    if (request.selector != CodecNewMemory.selector) return badSelectorResult;
    if (loans.size() == 5) return codecMemoryKeptError;
    Loan loan = {std::vector<std::uint8_t>(given[1]), fromWord<MemoryNoticeProc>(given[3]),
                 given[4]};
    // The address is handed out before the loan moves into the map. That is sound, because moving
    // a vector leaves its bytes where they are.
    void* const memory = *fromWord<void**>(given[0]) = loan.bytes.data();
    loans[memory] = std::move(loan);
    return noError;
  };
  codec.duringBand = [&](CodecDecompressParams& params) {
    // A frame counts as lying in a loan when its data pointer stands just behind the last byte of
    // that loan.
    for (const auto& [memory, loan] : loans)
      framesInLoans += params.data == loan.bytes.data() + loan.bytes.size();
  };
  addTrack(movie, videoMediaType, 600, width, height, [](Media media) {
    for (int frame = 0; frame < 12; ++frame) {
      const std::int16_t lines = frame < 8 ? height : height / 2;  // needs another sequence
      ImageDescription description = describeVideo({.width = width, .height = lines});
      description.codecType = testCodecType;
      addSamples(media, description, std::string(4 * width * lines, char(frame)), frameDuration);
    }
  });
  goTo(0);
  MovieStart(movie);
  for (int frame = 0; frame < 12; ++frame) {
    playFor(movie, 100, 50);
    EXPECT_EQ(picture().at(1, 1), frame * 0x010101u);
    if (frame != 3) continue;
    ASSERT_FALSE(loans.empty());
    // Extracting keeps the bytes alive until this pass of the loop ends, and then they are freed.
    // The handler must let go of them during the notice, and the frames that follow must still be
    // right.
    auto taken = loans.extract(loans.begin());
    taken.mapped().notice(taken.mapped().bytes.data(), taken.mapped().reference);
  }
  EXPECT_GE(framesInLoans, 6);
  // Disposing of the movie here, while the codec and the map still exist, lets the handler return
  // every loan. They are local to the test, and the fixture's own disposal would come too late.
  movie.dispose();
  EXPECT_TRUE(loans.empty());
}

TEST_F(Shown, AStepDecodesOneFrameAndAJumpBeginsAtTheKeyFrame) {
  const Film film(runLength);
  ASSERT_FALSE(film.isKey[3] || film.isKey[4] || film.isKey[5]);
  const Track track = film.addTo(movie);
  goTo(4 * frameDuration);
  std::int32_t offset = 0;
  MediaGetSampleReference(TrackGetMedia(track), &offset, nullptr, 5 * frameDuration, nullptr,
                          nullptr, nullptr, nullptr, 1, nullptr, nullptr);
  const OwnedInstance writer =
      openDataHandler(fileReferenceType, locatorOf(folder.spec("film.mov")));
  DataHandlerOpenForWrite(writer);
  // Overwrites the file up to the start of frame 5. The step from 4 to 6 can then succeed only if
  // it goes on from the picture at hand, as beginning at key frame 0 would meet the spoiled bytes.
  // Frame 21 begins at key frame 16, which is still whole.
  DataHandlerWrite(writer, std::string(offset, '\xFF').data(), 0, offset, nullptr,
                   0);  // the frames so far are gone
  // The first try to reach frame 6 can't read its data. That failure must not make the film forget
  // that it stands at frame 4.
  platform::failFileCall(1, EIO, true);
  goTo(6 * frameDuration);  // a frame that couldn't be read is tried again from here
  platform::stopFailingFileCalls();
  for (const int frame : {6, 7, 21}) {
    goTo(frame * frameDuration);
    EXPECT_EQ(film.numberOf(picture()), frame);
  }
}

TEST_F(Shown, OnTheScreenFramesComeAtTheirTimesWithoutATask) {
  const Film film(cinepak);
  film.addTo(movie);
  moveToScreen();
  goTo(0);
  MoviePreroll(movie, 0, fixedOne);
  MovieStart(movie);
  TaskMovies(movie, 0);
  // The looks come at 50, 150, 250 and 350 milliseconds, in the middle of frames 0 to 3. No turn
  // is given in between, so the frames must have been queued ahead and drawn at their times.
  platform::letTimePass(50);
  for (int frame = 0; frame < 4; ++frame, platform::letTimePass(100))
    EXPECT_EQ(film.numberOf(picture()), frame);

  // By now 50 + 400 + 1500 = 1950 milliseconds have passed, so the film must go on with frame 19
  // and not show the ones it has slept through.
  platform::letTimePass(1500);  // the application is late, and the queue runs dry
  EXPECT_EQ(watch(film, 300), counting(19, 22));
}

TEST_P(EachCodec, GoesOnWhereItIsSentBackToAfterTheMachineSlept) {
  const Film film(GetParam());
  film.addTo(movie);
  moveToScreen();
  goTo(0);
  MovieStart(movie);
  playFor(movie, 310, 50);
  BeginScreenAccess(*window);  // its frames wait, as they did in a machine that slept
  platform::putClockForward(1500);
  TaskMovies(movie, 0);
  EndScreenAccess(*window);
  platform::letTimePass(0);  // those that are due are drawn before the movie goes back
  // The clock stands at about 1810 milliseconds, in frame 18. Frames queued for those later times
  // must not turn up after the jump back, and 2 to 16 must come one by one.
  MovieSetTimeValue(movie, 2 * frameDuration);
  EXPECT_EQ(watch(film, 1500), counting(2, 16));
}

TEST_F(Shown, OnTheScreenEachFrameKeepsItsTimeWhereTheMoviesUnitsCutIt) {
  const Film film(cinepak);
  moveToScreen();
  // Frame borders that don't fall on whole units of the movie. In the first edit a frame lasts
  // 1000 / 15 = 66.67 units, in the second 20 / 1.5 = 13.33, and in the last two about 20.02. The
  // durations are chosen within the film's 24 frames.
  const struct {
    TimeScale movieScale, mediaScale;
    TimeValue perFrame, duration;
    FixedPoint rate;
  } edits[] = {{1000, 15, 1, 933, fixedOne},
               {600, 600, 20, 320, fixedOne * 3 / 2},
               {600, 2997, 100, 480, fixedOne},
               {600, 30000, 1001, 480, fixedOne}};
  for (const auto& edit : edits) {
    MovieSetTimeScale(movie, edit.movieScale);
    const Track track = film.addTo(movie, edit.mediaScale, edit.perFrame);
    // The whole film is taken out of the track and put back as one edit, so length and rate are
    // those of the table.
    TrackDeleteSegment(track, 0, TrackGetDuration(track));
    TrackInsertEdit(track, 0, edit.duration, 0, edit.rate);
    for (const FixedPoint rate : {fixedOne, -fixedOne}) {
      SCOPED_TRACE(testing::Message() << "edit " << &edit - edits << ", rate " << rate / fixedOne);
      MovieStop(movie);
      goTo(rate > 0 ? 0 : edit.duration);
      MovieSetRate(movie, rate);
      const auto frameAt = [&](TimeValue time) {
        return TrackMapToMediaTime(std::clamp(time, 0, edit.duration - 1), track) / edit.perFrame;
      };
      // Three milliseconds and one unit: 4 units at a scale of 1000, and 1 + 1 = 2 at 600. A frame
      // may come this much early in the direction of play, but it may never be late.
      const TimeValue early = 3 * edit.movieScale / 1000 + 1;  // as timers may be
      std::string wrong;
      // Looks at every millisecond and runs five percent longer than the edit, so the end is seen
      // too. Mistakes are gathered in one text, because a failure at each look would flood the
      // report.
      playFor(movie, 1050 * edit.duration / edit.movieScale, 1, [&] {
        const TimeValue now = MovieGetTime(movie, nullptr);
        const int shown = film.numberOf(picture());
        if (shown != frameAt(now) && shown != frameAt(rate > 0 ? now + early : now - early))
          wrong += std::to_string(shown) + " at " + std::to_string(now) + "\n";
      });
      EXPECT_EQ(wrong, "");
    }
    TrackDispose(track);
  }
}

TEST_F(Shown, FramesThatCouldNotBeReadAreNotShown) {
  const TestVideo video = {.frames = frameCount, .width = 4 * width, .height = 4 * height};
  addVideoTrack(movie, video);
  moveToScreen();
  goTo(0);
  platform::failFileCall(1, EIO, true);
  // Only the frame at 0 has been drawn when reading begins to fail. For half a second that picture
  // must stay, and then the frame of the time, 300 / 60 = 5, must come as soon as files can be
  // read again.
  MovieStart(movie);
  playFor(movie, 500, 50);
  platform::stopFailingFileCalls();
  EXPECT_EQ(picture().at(1, 1), frameColor(video, 0));
  playFor(movie, 50, 50);
  EXPECT_EQ(picture().at(1, 1), frameColor(video, 5));
}

TEST(QueuedFrames, ThatTheCodecDoesNotGiveBackKeepTheirBytesAndTheirRecord) {
  FrameQueue queue;
  // With no time to wait, removing a frame that the codec still has returns at once instead of
  // waiting for its completion.
  queue.longestWait = {};
  const auto chunk = std::make_shared<HeldChunk>();
  queue.push({.sample = 1, .chunk = chunk});
  const CodecCompletionProc late = queue.launch(queue.back());
  queue.remove(queue.begin(), queue.end(), false);
  queue.push({.sample = 2});
  queue.launch(queue.back());
  // One count is the test's own, the other belongs to the removed frame. The codec may still read
  // these bytes, so the queue must hold them until it reports.
  EXPECT_EQ(chunk.use_count(), 2);

  // The late report must reach the record of the first frame, though a second one has been
  // launched since. That second frame stays in flight, and the first lets go of its bytes even
  // while the report still refers to it.
  late.procedure(noError, completionFlag::finished, late.refcon);
  const auto reports = queue.collectReports();
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(reports[0].frame->sample, 1);
  EXPECT_EQ(queue.back().state, QueuedFrame::inFlight);
  EXPECT_EQ(queue.framesInFlight(), 1);
  EXPECT_EQ(chunk.use_count(), 1);
}

TEST_F(Shown, FiguresOfNoTimeAreZero) {
  const InstanceReference handler = TrackGetMediaHandler(addVideoTrack(movie, {.frames = 1}));
  // The figures begin at 1, so zeros can only come from the calls.
  FixedPoint margin = 1, framesPerSecond = 1;
  VideoHandlerResetStatistics(handler);
  MediaHandlerGetPlaybackMargin(handler, &margin);
  VideoHandlerGetFramesPerSecond(handler, &framesPerSecond);
  EXPECT_EQ(std::pair(margin, framesPerSecond), std::pair(0, 0));
}

TEST_F(Shown, ClipMatteAndModeTakeEffect) {
  const auto paintColors = [&] {
    return addTrack(movie, colorMedia, 600, width, height, [](Media media) {
      for (const RGBTriple color : {RGBTriple{0, 0, 0}, {0x3C3C, 0x0101, 0}})
        addSamples(media, SampleDescription{16}, bytesOfValue(color), frameDuration);
    });
  };
  const ImageWorld matte(8, width, height);  // white, with a black upper half
  std::fill_n(matte.bytes().begin(), matte.bytes().size() / 2, 255);
  ScanRegion** const leftHalf = NewEmptyRegion();
  SetRegionToRectCoordinates(leftHalf, 0, 0, width / 2, height);
  addVideoTrack(movie,
                {.frames = 1, .frameDuration = 600, .width = width, .height = height, .blue = 200});
  const std::uint32_t ground = 0x2800C8, color = 0x3C0100;

  for (const bool derived : {false, true}) {
    SCOPED_TRACE(derived ? "a derived handler" : "video");
    const Track track =
        derived ? paintColors() : addVideoTrack(movie, {.width = width, .height = height});
    TrackSetLayer(track, -1);
    const auto corners = [&] {
      // Goes to the second sample. The three points lie upper left, upper right and lower left, so
      // the clip shows at the second point and the matte at the third.
      goTo(frameDuration);
      const TestImage shown = picture();
      return std::array{shown.at(1, 1), shown.at(width - 2, 1), shown.at(1, height - 2)};
    };
    EXPECT_EQ(corners(), (std::array{color, color, color}));
    TrackSetClipRegion(track, leftHalf);
    EXPECT_EQ(corners(), (std::array{color, ground, color}));
    TrackSetMatte(track, matte.handle());
    EXPECT_EQ(corners(), (std::array{color, ground, ground}));
    TrackSetMatte(track, nullptr);
    MediaHandlerSetGraphicsMode(MediaGetHandler(TrackGetMedia(track)), addMaxMode, nullptr);
    // The clip is still in force, so the right side shows the ground. On the left each channel
    // takes the greater value: 0x3C0100 and 0x2800C8 give 0x3C01C8.
    EXPECT_EQ(corners(), (std::array{0x3C01C8u, ground, 0x3C01C8u}));
    TrackDispose(track);
  }
  DisposeRegionHandle(leftHalf);
}

TEST_F(Shown, NothingOfABlendedTrackStaysOnADerivedHandlersPicture) {
  addTrack(movie, colorMedia, 600, width, height, [](Media media) {
    addSamples(media, SampleDescription{16}, bytesOfValue(RGBTriple{0x3C3C, 0x0101, 0}), 600);
  });
  const Track blended =
      addVideoTrack(movie, {.frames = 1, .width = width, .height = height, .blue = 200});
  TrackSetLayer(blended, -1);
  MediaHandlerSetGraphicsMode(MediaGetHandler(TrackGetMedia(blended)), addMaxMode, nullptr);
  goTo(0);
  EXPECT_EQ(picture().at(1, 1), 0x3C01C8u);
  MovieStart(movie);
  playFor(movie, 200);
  // The blended track has ended by now while the color goes on. The blue it added must be gone, so
  // the derived handler's picture has to be drawn anew beneath it.
  EXPECT_EQ(picture().at(1, 1), 0x3C0100u);
}

TEST_F(Shown, AnotherTrackMovesTheVideo) {
  const Track track = addVideoTrack(movie, {.frames = 1, .frameDuration = 600});
  TransformMatrix moved = identityMatrix;
  moved.m[2][0] = 20 * fixedOne;
  // The first matrix leaves the track in place, the second moves it 20 pixels to the right, and
  // the third sample is too short for a matrix. That one must leave the track where the second has
  // put it.
  addInput(track, matrixInput, {bytesOfValue(identityMatrix), bytesOfValue(moved), "short"},
           frameDuration);
  addVideoTrack(movie, {.frames = 1, .frameDuration = 600, .width = width, .blue = 200});
  TrackSetLayer(track, -1);
  for (const int sample : {0, 1, 2}) {
    goTo(sample * frameDuration);
    EXPECT_EQ(picture().at(sample == 0 ? 1 : 21, 1), 0x280000u) << sample;
    EXPECT_EQ(picture().at(sample == 0 ? 21 : 1, 1), 0x2800C8u) << sample;
  }
}

TEST_F(Shown, ATrackThatFeedsAnotherDrawsNothingItself) {
  const Film film(cinepak);
  const Track consumer = film.addTo(movie);
  const Track source =
      addVideoTrack(movie, {.frames = frameCount, .width = width, .height = height});
  // The source would lie in front of the film if it drew itself, so any drawing of its own would
  // show as a picture that isn't the film's.
  TrackSetLayer(source, -1);
  connectInput(consumer, source, videoMediaType);
  moveToScreen();
  goTo(0);
  MovieStart(movie);
  EXPECT_EQ(watch(film, 1000), counting(0, 9));
  // Once nothing draws from it any more, the source must appear by itself, with the frame of the
  // time: after one second that is frame 10.
  TrackDispose(consumer);  // with frames in its queue
  playFor(movie, 60);
  EXPECT_EQ(picture().at(1, 1), frameColor({}, 10));
}

/// Paints one colour: red for the time since its sample began, green and blue for the frames of the
/// tracks that it draws from.
class TimedEffect : public TestCodec {
 public:
  TimedEffect() {
    draws = false;
    // Claims just the request that hands over the time base, and keeps that time base for
    // painting. Other requests are answered as unknown.
    otherwise = [this](const ComponentParamBlock& request) -> Word {
      if (request.selector == CanDoRequest.selector)
        return request.arguments[0] == CodecSetTimeBase.selector;
      if (request.selector != CodecSetTimeBase.selector) return badSelectorResult;
      base_ = fromWord<TimeBase>(request.arguments[0]);
      return noError;
    };
    duringBand = [this](CodecDecompressParams& params) {
      params.codecReportByte = 1;  // the picture changes with the time
      paint(params, params.destinationPixMap);
    };
  }

  // The color expected at a time. At 450, red is 450 % 300 / 6 = 25 and green and blue are 450 /
  // 60 = 7, which gives 0x190707.
  static std::uint32_t colorAt(TimeValue time) {
    return time % lasts / 6 << 16 | (time / frameDuration) << 8 | time / frameDuration;
  }

  static constexpr TimeValue lasts = 300;

 private:
  // A source gives its picture directly or as a queue of pictures with times. One in the queue
  // whose time has come takes precedence over the direct one. Byte 2 of the data tells the frame,
  // and 0xFF means that there is no data at all.
  static std::uint8_t frameOf(const SecondarySource& source, TimeValue now) {
    const std::uint8_t* data = source.sourceData;
    if (const auto* queue = static_cast<const QueueHeader*>(source.sourceInput))
      for (auto* each = static_cast<const QueuedInputImage*>(queue->first); each;
           each = static_cast<const QueuedInputImage*>(each->link))
        if (each->time <= now && now < each->time + each->duration)
          data = static_cast<const std::uint8_t*>(each->image.data);
    return data ? data[2] : 0xFF;
  }

  // Channels begin at 0xFF and keep it where a time or a source is lacking, so a lost source can
  // be told from frame 0. Only the first two sources are painted. The color goes to the bytes
  // where the given pixel map keeps its channels.
  void paint(const CodecDecompressParams& params, const PixelMap& map) const {
    const TimeValue now = TimeBaseGetTime(base_, 600, nullptr);
    std::array<std::uint8_t, 3> color{0xFF, 0xFF, 0xFF};
    if (params.secondaryTime) color[0] = (now - params.secondaryTime->value) / 6;
    std::size_t channel = 1;
    for (const SecondarySource* each = params.sources; each && channel < 3; each = each->nextSource)
      color[channel++] = frameOf(*each, now);
    const Rectangle& to = params.destinationRect;
    const std::array<int, 3> places = channelBytesOf(map);
    for (int v = to.top; v < to.bottom; ++v)
      for (int h = to.left; h < to.right; ++h)
        for (int i = 0; i < 3; ++i)
          map.base[(v - map.bounds.top) * map.rowBytes + (h - map.bounds.left) * map.pixelSize / 8 +
                   places[i]] = color[i];
  }

  TimeBase base_ = nullptr;
};

/// Drawn by time from two tracks.
void addTimedEffect(Movie movie, int syncEvery = 1) {
  const Track effect = addTrack(movie, videoMediaType, 600, width, height, [](Media media) {
    ImageDescription description = describeVideo({.width = width, .height = height});
    description.codecType = testCodecType;
    for (int i = 0; i < 4; ++i) addSamples(media, description, "effect", TimedEffect::lasts);
  });
  const TestVideo source{.frames = 20, .width = width, .height = height, .syncEvery = syncEvery};
  for (int i = 0; i < 2; ++i) connectInput(effect, addVideoTrack(movie, source), videoMediaType);
}

TEST_F(Shown, AnEffectDrawsByTimeFromTwoTracks) {
  const TimedEffect codec;
  addTimedEffect(movie);
  setLooping(movie);
  for (const bool onScreen : {false, true}) {
    if (onScreen) moveToScreen();
    // Each stretch of 700 milliseconds covers 420 units, more than one sample of the effect, so
    // red must start again from 0 within it.
    const auto playRight = [&](const char* when) {
      playFor(movie, 700, 50, [&] {
        const TimeValue time = MovieGetTime(movie, nullptr);
        EXPECT_EQ(picture().at(1, 1), TimedEffect::colorAt(time))
            << when << " at " << time << (onScreen ? " on the screen" : " offscreen");
      });
    };
    MovieStop(movie);
    goTo(450);
    EXPECT_EQ(picture().at(1, 1), TimedEffect::colorAt(450)) << onScreen;
    MovieStart(movie);
    playRight("from the start");
    MovieUpdateDisplay(movie);
    playRight("after an update");
    platform::letTimePass(1200);
    playRight("behind a late turn");
    MovieSetTimeValue(movie, 150);
    playRight("after a jump back");
    MovieSetTimeValue(movie, 930);
    playRight("through a loop's end");
    MovieSetRate(movie, -fixedOne);
    playRight("backward");
  }
}

TEST_F(Shown, AnEffectHasItsSourcesWhateverHappensWhileItPlays) {
  const TimedEffect codec;
  addTimedEffect(movie);
  const Track title = addVideoTrack(movie, {.frames = 5, .width = width, .height = height / 2});
  TrackSetOffset(title, 300);
  MediaHandlerSetGraphicsMode(TrackGetMediaHandler(title), addMaxMode, nullptr);
  moveToScreen();
  const auto hear = [](Movie, Word) -> ErrorCode { return noError; };
  const auto connectAnew = [&] {
    const Track effect = MovieGetTrackByIndex(movie, 1);
    // The second reference goes first, so the first keeps its number until its turn. The turn that
    // follows lets the sources draw by themselves before they are connected again.
    for (const int input : {2, 1}) TrackDeleteReference(effect, inputSourceReferenceType, input);
    TaskMovies(movie, 0);
    for (const int source : {2, 3})
      connectInput(effect, MovieGetTrackByIndex(movie, source), videoMediaType);
  };
  const std::pair<const char*, std::function<void()>> events[] = {
      {"a blended title", [] {}},
      {"another rate behind a late turn",
       [&] { platform::letTimePass(1100), MovieSetRate(movie, fixedOne / 2); }},
      {"a procedure that hears of what is drawn",
       [&] { MovieSetDrawCompleteProc(movie, hear, 0); }},
      {"none any more", [&] { MovieSetDrawCompleteProc(movie, nullptr, 0); }},
      {"sources that have drawn themselves", connectAnew},
  };
  for (const auto& [event, happen] : events) {
    goTo(250);
    MovieSetRate(movie, fixedOne);
    playFor(movie, 20);
    happen();
    playFor(movie, 700, 50, [&, event = event] {
      const TimeValue time = MovieGetTime(movie, nullptr);
      // Looks at the bottom row, because the blended title covers the upper half only.
      EXPECT_EQ(picture().at(1, height - 1), TimedEffect::colorAt(time)) << event << ": " << time;
    });
  }
}

TEST_F(Shown, AnEffectGetsAFrameAgainThatItsSourcesRepeatBehindALateTurn) {
  const TimedEffect codec;
  constexpr int frame = 11;
  constexpr TimeValue repeated = 1160, end = 1200;
  addTimedEffect(movie, 8);
  for (const int source : {2, 3}) {
    const Track track = MovieGetTrackByIndex(movie, source);
    // The last 40 units of each source are replaced by a piece of frame 11, so the sources keep
    // their length but end with a frame that was already played.
    TrackDeleteSegment(track, repeated, end - repeated);
    TrackInsertMedia(track, repeated, frame * frameDuration, end - repeated, fixedOne);
  }
  moveToScreen();
  goTo(frame * frameDuration);
  MovieSetRate(movie, fixedOne);
  playFor(movie, 150);
  // From 660, 1150 milliseconds lead to 660 + 690 = 1350, past the end at 1200. The sources skip
  // from frame 11 straight to its repetition, and the effect must be given that picture again
  // though it is the same sample.
  platform::letTimePass(1000);
  playFor(movie, 100, 50, [&] { EXPECT_EQ(picture().at(1, 1) & 0xFF, frame); });
}

TEST_F(Shown, AnEffectGetsTheFirstPicturesOfItsSourcesBehindAGap) {
  constexpr TimeValue gap = 600, gapEnd = 900;
  const TimedEffect codec;
  addTimedEffect(movie);
  MovieInsertEmptySegment(movie, gap, gapEnd - gap);
  moveToScreen();
  for (const FixedPoint rate : {fixedOne, -fixedOne}) {
    goTo(rate > 0 ? 0 : MovieGetDuration(movie) - 1);
    MovieSetRate(movie, rate);
    playFor(movie, 2400, 50, [&] {
      const TimeValue time = MovieGetTime(movie, nullptr);
      if (time >= gap && time < gapEnd) return;
      // Behind the gap the material lies 300 units later, so movie time 960 shows what was at 660.
      // Within the gap there is nothing to compare.
      const TimeValue played = time < gap ? time : time - (gapEnd - gap);
      EXPECT_EQ(picture().at(1, 1), TimedEffect::colorAt(played)) << time << " at rate " << rate;
    });
  }
}

TEST_F(Shown, AnEffectGetsAPictureBetweenKeyFramesWherePlayingBegins) {
  const TimedEffect codec;
  // Only the first of the 20 frames is a key frame, so at 610 the sources must decode from frame 0
  // to frame 10 before the effect can get its first right picture.
  addTimedEffect(movie, 20);
  moveToScreen();
  goTo(610);
  MovieStart(movie);
  playFor(movie, 700, 50, [&] {
    const TimeValue time = MovieGetTime(movie, nullptr);
    EXPECT_EQ(picture().at(1, 1), TimedEffect::colorAt(time)) << time;
  });
}

TEST_F(Shown, AnEffectThatStandsStillIsDrawnAnewWhenAPieceIsCutOut) {
  const TimedEffect codec;
  addTimedEffect(movie);
  goTo(450);
  MovieDeleteSegment(movie, 0, 60);
  TaskMovies(movie, 0);
  // The movie stays at 450, but what lies there now was at 510 before the cut. The effect must
  // follow although neither time nor rate has changed.
  EXPECT_EQ(picture().at(1, 1), TimedEffect::colorAt(450 + 60));
}

TEST_F(Shown, AnEffectThatStandsStillShowsWhatItsSourcesGiveItNow) {
  const TimedEffect codec;
  addTimedEffect(movie);
  goTo(450);
  for (const int source : {2, 3})
    TrackDeleteSegment(MovieGetTrackByIndex(movie, source), 0, frameDuration);
  TaskMovies(movie, 0);
  // The sources have lost their first frame, so at 450 they give frame 8 instead of 7. The effect
  // itself isn't edited, and red stays at 25.
  EXPECT_EQ(picture().at(1, 1), TimedEffect::colorAt(450) + 0x000101) << "edited sources";
  MovieSetPlaySegment(movie, 420, 300);
  TaskMovies(movie, 0);
  // The effect's sample now counts from 420, where the play segment begins: (450 - 420) / 6 = 5.
  // The sources still give frame 8.
  EXPECT_EQ(picture().at(1, 1), 0x050808u) << "it begins later";
  MediaSetInputMap(TrackGetMedia(MovieGetTrackByIndex(movie, 1)), nullptr);
  TaskMovies(movie, 0);
  EXPECT_EQ(picture().at(1, 1), 0x05FFFFu) << "no inputs";
}

TEST_F(Shown, AnEffectGetsEachPictureOfATrackThatHasAnInputItself) {
  const TimedEffect codec;
  addTimedEffect(movie);
  addInput(MovieGetTrackByIndex(movie, 2), videoMediaType, std::vector<std::string>(20, "image"),
           frameDuration);
  moveToScreen();
  goTo(0);
  MovieStart(movie);
  playFor(movie, 700, 50, [&] {
    const TimeValue time = MovieGetTime(movie, nullptr);
    EXPECT_EQ(picture().at(1, 1), TimedEffect::colorAt(time)) << time;
  });
}

TEST_F(Shown, AnEffectKeepsNothingOfATrackThatIsThrownAway) {
  const TimedEffect codec;
  addTimedEffect(movie);
  const Track effect = MovieGetTrackByIndex(movie, 1);
  for (const bool switchedOff : {true, false}) {
    const Track source = addGenericTrack(movie, {"lent"}, 1200);
    connectInput(effect, source, videoMediaType);
    goTo(450);
    // The lent sample's byte 2 is its letter n, which must appear in green, while blue still shows
    // frame 7 of another source.
    ASSERT_EQ(picture().at(1, 1), 0x190007u | 'n' << 8);
    if (switchedOff) {
      TrackSetEnabled(source, false);
    } else {
      TrackDeleteReference(effect, inputSourceReferenceType,
                           TrackCountReferences(effect, inputSourceReferenceType));
    }
    // The turn in between lets the effect learn that the source is off. Then the source is
    // disposed of and an update forces a drawing, which would read freed data if the effect still
    // held the old pointer. Green must be 0xFF, for no data.
    TaskMovies(movie, 0);
    TrackDispose(source);
    MovieUpdateDisplay(movie);
    TaskMovies(movie, 0);
    EXPECT_EQ(picture().at(1, 1), 0x19FF07u) << switchedOff;
  }
}

/// Paints the time, too, but on the base decompressor, which keeps frames until theirs has come.
struct QueuingEffect {
  static constexpr FourCharacterCode type = "keep"_4cc;

  static void registerCodec() {
    using Table =
        ComponentSelectorTable<QueuingEffect, 0x10000, Answers<CodecGetInfo, &QueuingEffect::info>,
                               Answers<CodecSetTimeBase, &QueuingEffect::setTimeBase>,
                               Answers<ExamineBandRequest, &QueuingEffect::examine>,
                               Accepts<ReportBandNeeds>, Answers<StartBand, &QueuingEffect::start>,
                               Answers<DecodeBand, &QueuingEffect::decode>, Accepts<FinishBand>>;
    const ComponentDescription kind{decompressorType, type};
    RegisterComponentEntry(&kind, Table::answer, registerGlobally, nullptr, nullptr, nullptr);
  }
  static std::uint8_t blueAt(TimeValue time) { return time / 10; }

  // Makes the base decompressor send its requests to this component, so it can keep the queue
  // while this one only paints.
  std::int32_t open(InstanceReference self) { return TargetRequest(delegate, self); }
  std::int32_t info(CodecInfoRecord*) { return noError; }
  std::int32_t setTimeBase(TimeBase given) {
    base = given;
    return noError;
  }
  std::int32_t examine(CodecDecompressParams* params) {
    params->capabilities->wantedPixelSize = 32;
    return noError;
  }
  std::int32_t start(CodecDecompressParams* params, BandDecodeRecord*, std::int32_t) {
    params->codecReportByte = 1;
    return noError;
  }
  std::int32_t decode(BandDecodeRecord* band) {
    // Byte 7 of the second row is the last byte of pixel (1, 1) at 32 bits per pixel, which the
    // test reads as blue.
    band->destinationAddress[band->rowBytes + 7] = blueAt(TimeBaseGetTime(base, 600, nullptr));
    return noError;
  }

  TimeBase base = nullptr;
  OwnedInstance delegate{OpenFirstMatchingInstance(decompressorType, baseDecompressorSubtype)};
};

TEST_F(Shown, AnEffectGoesOnWhileItsNextFrameWaits) {
  QueuingEffect::registerCodec();
  addTrack(movie, videoMediaType, 600, width, height, [](Media media) {
    ImageDescription description = describeVideo({.width = width, .height = height});
    description.codecType = QueuingEffect::type;
    // Two long samples: while the first one plays, the second already waits in the queue. The
    // first must still be painted again as time goes on.
    for (int i = 0; i < 2; ++i) addSamples(media, description, "effect", 1200);
  });
  moveToScreen();
  goTo(0);
  MovieStart(movie);
  playFor(movie, 3000, 50, [&] {
    const TimeValue time = MovieGetTime(movie, nullptr);
    EXPECT_EQ(picture().at(1, 1) & 0xFF, QueuingEffect::blueAt(time)) << time;
  });
}

/// Paints its frames' numbers. It fails to decode one of them a few times, and may be slow with
/// another.
struct FailingCodec {
  static constexpr FourCharacterCode type = "fail"_4cc;
  static constexpr int unlucky = 5;
  static inline std::atomic<FourCharacterCode> format;
  static inline std::atomic<int> failures, slow = -1;
  static inline void (*beingSlow)();

  static void registerCodec() {
    using Table =
        ComponentSelectorTable<FailingCodec, 0x10000, Accepts<CodecGetInfo>,
                               Answers<ExamineBandRequest, &FailingCodec::examine>,
                               Accepts<ReportBandNeeds>, Answers<StartBand, &FailingCodec::start>,
                               Answers<DecodeBand, &FailingCodec::decode>, Accepts<FinishBand>>;
    const ComponentDescription kind{decompressorType, type};
    RegisterComponentEntry(&kind, Table::answer, registerGlobally, nullptr, nullptr, nullptr);
  }

  /// Ten frames, of which all but the first have the flags.
  static Track addTo(Movie movie, std::uint16_t flags) {
    return addTrack(movie, videoMediaType, 600, width, height, [&](Media media) {
      ImageDescription description = describeVideo({.width = width, .height = height});
      description.codecType = type;
      for (int i = 0; i < 10; ++i)
        addSamples(media, description, std::string(4, char(i)), frameDuration, 1,
                   i == 0 ? 0 : flags);
    });
  }

  std::int32_t open(InstanceReference self) { return TargetRequest(delegate, self); }
  std::int32_t examine(CodecDecompressParams* params) {
    **formats.handle() = format;
    (*formats.handle())[1] = 0;
    params->wantedFormats = formats.handle();
    return noError;
  }
  std::int32_t start(CodecDecompressParams*, BandDecodeRecord* band, std::int32_t) {
    // Bands may be dropped only while a slow frame is chosen, so the tests of failures never lose
    // a frame through lateness.
    band->dropClass = slow >= 0 ? alwaysDropBand : neverDropBand;
    return noError;
  }
  std::int32_t decode(BandDecodeRecord* band) {
    const int number = *band->dataPointer;
    if (number == slow) beingSlow();
    if (number == unlucky && failures > 0) {
      --failures;
      return badCodecDataError;
    }
    for (int y = 0; y < height; ++y)
      std::memset(band->destinationAddress + y * band->rowBytes, number, 4 * width);
    return noError;
  }

  WantedFormats formats;
  OwnedInstance delegate{OpenFirstMatchingInstance(decompressorType, baseDecompressorSubtype)};
};

TEST_F(Shown, AFrameThatFailsAtItsTimeIsTriedAgainAndToldAndTheFilmGoesOn) {
  FailingCodec::registerCodec();
  moveToScreen();
  std::vector<int> withoutIt = counting(0, 9);
  std::erase(withoutIt, FailingCodec::unlucky);
  const auto play = [&](int failures, int step) {
    // The first frame is drawn without failures, and only then are they allowed. With one failure
    // a second try succeeds, while with 1000 frame 5 can't be decoded during the run.
    FailingCodec::failures = 0;
    goTo(0);
    FailingCodec::failures = failures;
    std::vector<int> seen;
    std::set<int> errors;
    MovieStart(movie);
    playFor(movie, 1100, step, [&] {
      errors.insert(MovieGetTrackIdleError(movie, nullptr));
      if (const int now = picture().at(1, 1) & 0xFF; seen.empty() || seen.back() != now)
        seen.push_back(now);
    });
    MovieStop(movie);
    // Both values must be seen: the error is told when the frame fails, and it is gone once the
    // film has gone on.
    EXPECT_EQ(errors, (std::set<int>{badCodecDataError, noError}));
    return seen;
  };
  for (const std::uint16_t flags : {0, int{sampleNotSync}})
    for (const FourCharacterCode format : {pixelFormat::bgra, 32u}) {  // without and with a buffer
      SCOPED_TRACE(testing::Message() << "sample flags " << flags << ", format " << format);
      FailingCodec::format = format;
      const Track track = FailingCodec::addTo(movie, flags);
      EXPECT_EQ(play(1, 20), counting(0, 9));
      EXPECT_EQ(play(1000, 20), withoutIt);
      // Looks at 0, 250, 500, 750 and 1000 milliseconds. At 500 frame 5 is due but fails, so frame
      // 4, drawn from the queue in between, is still there. At the end the last frame, 9, remains.
      EXPECT_EQ(play(1000, 250), (std::vector{0, 2, 4, 7, 9}));
      TrackDispose(track);
    }
}

TEST_F(Shown, AFilmThatStopsOrJumpsShowsTheFrameOfItsTimeAlsoWhenThatWasDropped) {
  FailingCodec::registerCodec();
  FailingCodec::failures = 0;
  FailingCodec::slow = 7;  // into the time of the next, which may be dropped
  // Decoding frame 7 takes 120 milliseconds of the clock, longer than a frame lasts. After 710
  // milliseconds the movie is thus at 830, in frame 8, while 7 is still on the screen.
  FailingCodec::beingSlow = [] { platform::putClockForward(120); };
  moveToScreen();
  const std::function<void()> deeds[] = {[&] { MovieStop(movie); },
                                         [&] { MovieSetTimeValue(movie, 8 * frameDuration); }};
  for (const FourCharacterCode format : {pixelFormat::bgra, 32u})  // without and with a buffer
    for (const auto& stopOrJump : deeds) {
      FailingCodec::format = format;
      const Track track = FailingCodec::addTo(movie, 0);
      goTo(0);
      MovieStart(movie);
      playFor(movie, 710, 10);
      EXPECT_EQ(picture().at(1, 1) & 0xFF, 7u);
      stopOrJump();
      EXPECT_EQ(MovieGetTime(movie, nullptr) / frameDuration, 8);
      // A single turn must bring frame 8, even if it was dropped from the queue as too late.
      TaskMovies(movie, 0);
      EXPECT_EQ(picture().at(1, 1) & 0xFF, 8u);
      MovieStop(movie);
      TrackDispose(track);
    }
  FailingCodec::slow = -1;
}

TEST_F(Shown, AFrameThatIsLateDoesNotComeWhenItsTrackShowsNothingAnyMore) {
  FailingCodec::registerCodec();
  FailingCodec::failures = 0;
  FailingCodec::format = 32;
  FailingCodec::slow = 4;
  FailingCodec::beingSlow = [] { std::this_thread::sleep_for(std::chrono::milliseconds(50)); };
  moveToScreen();
  const Track track = FailingCodec::addTo(movie, 0);
  // Puts five empty frames' time behind frame 4, so the track shows nothing from 300 units on.
  TrackInsertEmptySegment(track, 5 * frameDuration, 5 * frameDuration);
  goTo(0);
  MovieStart(movie);
  playFor(movie, 350, 50);
  EXPECT_EQ(picture().at(1, 1) & 0xFF, 3u);
  // Goes from 350 to 550 milliseconds, which is 330 units and past the start of the empty piece,
  // while frame 4 may still be in work. It must not appear afterwards, and the ground stays white.
  platform::putClockForward(200);
  TaskMovies(movie, 0);
  platform::letTimePass(0);
  EXPECT_EQ(picture().at(1, 1) & 0xFF, 0xFFu);
  FailingCodec::slow = -1;
}

/// Draws nothing but its error.
struct FailingHandler {
  static inline std::int32_t error;

  // Builds on the generic handler, whose requests go to this component, and tells it that this one
  // draws by itself.
  std::int32_t open(InstanceReference self) {
    delegate = OwnedInstance(OpenFirstMatchingInstance(mediaHandlerType, genericMediaType));
    TargetRequest(delegate, self);
    return DerivedMediaSetFlags(delegate, derivedDraws, derivedDraws);
  }
  std::int32_t draw(TimeValue, std::uint32_t, std::uint32_t*, const ScaledTime*) { return error; }

  OwnedInstance delegate;
};

TEST_F(Shown, ADerivedHandlerThatFailsToDrawGivesItsTrackAnIdleError) {
  using Table = ComponentSelectorTable<FailingHandler, 0x10000,
                                       Answers<DerivedMediaDraw, &FailingHandler::draw>>;
  const ComponentDescription kind{mediaHandlerType, "fail"_4cc};
  RegisterComponentEntry(&kind, Table::answer, registerGlobally, nullptr, nullptr, nullptr);
  addTrack(movie, "fail"_4cc, 600, width, height,
           [](Media media) { addSamples(media, SampleDescription{16}, "sample", frameDuration); });
  // The second round draws without an error, and the track must not keep the one from before.
  for (const std::int32_t error : {badCodecDataError, noError}) {
    FailingHandler::error = error;
    goTo(0);
    EXPECT_EQ(MovieGetTrackIdleError(movie, nullptr), error);
  }
}

TEST_F(Shown, APictureHoldsTheFrameOfItsTime) {
  const FaultyFilm film(runLength, frameCount - 1);
  film.addTo(movie);
  goTo(0);
  // Frame 13 is missed, so the picture holds 12. Frame 14 is built on it, and its decoding must go
  // back beyond 13, which only counts as a key frame, to key frame 8.
  for (const int frame : {keyEvery + 3, 2, keyEvery, FaultyFilm::missed, FaultyFilm::missed + 1}) {
    RecordedPicture** const recorded = MovieGetPictureAtTime(movie, frame * frameDuration);
    ASSERT_NE(recorded, nullptr) << TakeMovieError();
    const Rectangle area = {0, 0, height, width};
    SetCurrentPortAndDevice(world.port, nullptr);
    PlayPictureInRect(recorded, &area);
    DisposePicture(recorded);
    EXPECT_EQ(film.numberOf(picture()), frame == FaultyFilm::missed ? frame - 1 : frame);
  }
}

TEST_F(Shown, APictureShowsAMattedTrackAsItLies) {
  const Track track = Film(runLength).addTo(movie);
  const ImageWorld matte(8, width, height);  // white, with a black upper half
  std::fill_n(matte.bytes().begin(), matte.bytes().size() / 2, 255);
  TrackSetMatte(track, matte.handle());
  const auto place = [](int a, int b, int c, int d, int h, int v) {
    return TransformMatrix{{{a * fixedOne, b * fixedOne, 0},
                            {c * fixedOne, d * fixedOne, 0},
                            {h * fixedOne, v * fixedOne, fractionOne}}};
  };
  // The places are moved, doubled, mirrored both ways and turned by a quarter. Doubled, the film
  // is 64 by 48 pixels and just fills the world.
  for (const TransformMatrix& matrix :
       {place(1, 0, 0, 1, 3, 2), place(2, 0, 0, 2, 0, 0), place(-1, 0, 0, 1, width, 0),
        place(1, 0, 0, -1, 0, height), place(0, 1, -1, 0, height, 0)}) {
    TrackSetMatrix(track, &matrix);
    for (const int frame : {keyEvery, keyEvery + 3}) {
      std::ranges::fill(world.bytes(), 0xFF);
      goTo(frame * frameDuration);
      MovieUpdateDisplay(movie);
      TaskMovies(movie, 0);
      const TestImage shown = world.image();
      RecordedPicture** const recorded = MovieGetPictureAtTime(movie, frame * frameDuration);
      ASSERT_NE(recorded, nullptr) << TakeMovieError();
      Rectangle box;
      MovieGetBox(movie, &box);
      // Movie and recorded picture are both drawn on a white ground, so the part that the matte
      // hides must be left untouched by either.
      std::ranges::fill(world.bytes(), 0xFF);
      SetCurrentPortAndDevice(world.port, nullptr);
      PlayPictureInRect(recorded, &box);
      DisposePicture(recorded);
      EXPECT_TRUE(world.image() == shown)
          << frame << ' ' << matrix.m[0][0] << ' ' << matrix.m[1][1];
    }
  }
  // The matte is taken off here, since its world is destroyed at the end of the test and the movie
  // lives on until the fixture goes.
  TrackSetMatte(track, nullptr);
}

TEST_F(Shown, APictureHoldsWhatAnEffectDraws) {
  const TimedEffect codec;
  addTimedEffect(movie);
  const Rectangle area = {0, 0, height, width};
  const std::function<void()> deeds[] = {
      [] {},
      [&] { goTo(60); },
      [&] { moveToScreen(), MovieStart(movie), playFor(movie, 200); },
  };
  // The picture is taken at 1000 from a movie that has just been opened, one that stands at 60 and
  // one that plays on the screen. Each must give red 100 / 6 = 16 and frame 16, whatever time the
  // movie itself is at.
  for (const auto& deed : deeds) {
    constexpr TimeValue time = 1000;  // beyond the frames that wait for theirs
    deed();
    RecordedPicture** const recorded = MovieGetPictureAtTime(movie, time);
    ASSERT_NE(recorded, nullptr) << TakeMovieError();
    SetCurrentPortAndDevice(world.port, nullptr);
    PlayPictureInRect(recorded, &area);
    DisposePicture(recorded);
    EXPECT_EQ(world.image().at(1, 1), TimedEffect::colorAt(time)) << &deed - deeds;
  }
}

TEST_F(Shown, APictureHoldsWhatADerivedHandlerDraws) {
  const Track track = addTrack(movie, colorMedia, 600, width, height, [](Media media) {
    for (const RGBTriple color : {RGBTriple{0, 0, 0x4040}, {0x3C3C, 0x0101, 0}})
      addSamples(media, SampleDescription{16}, bytesOfValue(color), frameDuration);
  });
  goTo(0);
  RecordedPicture** const recorded = TrackGetPictureAtTime(track, frameDuration);
  ASSERT_NE(recorded, nullptr) << TakeMovieError();
  // Recording the second sample must not disturb the movie, which still stands at the first and
  // has to show its blue. Only playing the recorded picture brings the second color.
  TaskMovies(movie, 0);
  EXPECT_EQ(picture().at(1, 1), 0x000040u);
  const Rectangle area = {0, 0, height, width};
  SetCurrentPortAndDevice(world.port, nullptr);
  PlayPictureInRect(recorded, &area);
  DisposePicture(recorded);
  EXPECT_EQ(picture().at(1, 1), 0x3C0100u);
}

}  // namespace
