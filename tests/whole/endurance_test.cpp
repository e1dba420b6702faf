// The whole library over time. LUMENFOLD_TEST_MINUTES=60 makes the loop as long as that.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/loudspeaker.h>
#include <malloc.h>

#include <cmath>

#include "support/belongings.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"
#include "support/test_windows.h"

// Weak, so that the program links without a sanitizer too; the address is null then, and Holdings
// asks malloc instead.
extern "C" [[gnu::weak]] std::size_t __sanitizer_get_current_allocated_bytes();

namespace lumenfold {
namespace {

constexpr TestVideo video = {.frames = 20};  // two seconds
// 44100 frames of sound for 20 pictures, so 2205 for each.
constexpr int rate = 22050, soundFrames = 2 * rate, soundFramesEach = soundFrames / video.frames;

/// The left side counts the frames of the sound, and the right one is never silent.
void writeMovie(const FileSpec& spec) {
  FileMovie movie(spec);
  addVideoTrack(movie, video);
  SoundDescription description = describeSound({.rate = rate});
  description.channelCount = 2;
  std::string bytes;
  // Four bytes for a frame: the count in 16 bits on the left, high byte first, and a 1 on the
  // right. The count ends at 44099 and so fits without a sign.
  for (int frame = 0; frame < soundFrames; ++frame) bytes += {char(frame >> 8), char(frame), 0, 1};
  addTrack(movie, soundMediaType, rate, 0, 0,
           [&](Media media) { addSamples(media, description, bytes, 1, soundFrames); });
  movie.save();
}

// The movie draws into the port that is current when it is opened, so the window is selected
// first. It starts from the beginning, in a loop, at the given distance from the left.
OwnedMovie startIn(const TestWindow& window, const FileSpec& spec, std::int16_t left = 0) {
  SetCurrentPort(window);
  OwnedMovie movie = openMovie(spec, newMovieActive);
  const Rectangle box{0, left, video.height, std::int16_t(left + video.width)};
  MovieSetBox(movie, &box);
  setLooping(movie);
  MoviePreroll(movie, 0, fixedOne);
  mustWork(MovieStart(movie), "starting");
  return movie;
}

int frameShown(const TestWindow& window, std::int16_t left = 0) {
  const platform::POINT point = pointIn(window, {2, std::int16_t(left + 2)});
  // The second-lowest byte of a pixel is the number of the picture in these videos.
  return platform::desktop::picture().at(point.x, point.y) >> 8 & 0xFF;
}

// Making one takes the measurements, in the initialisers. So the moment it is declared matters.
struct Holdings {
  std::size_t memory = __sanitizer_get_current_allocated_bytes
                           ? __sanitizer_get_current_allocated_bytes()
                           : mallinfo2().uordblks;
  std::ptrdiff_t files = entriesOf("/proc/self/fd"), threads = entriesOf("/proc/self/task");

  static std::ptrdiff_t entriesOf(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  }
};

void expectSameAs(const Holdings& before) {
  const Holdings now;
  EXPECT_LE(now.memory, before.memory + 4096);  // the loudspeaker keeps a page more or less
  EXPECT_EQ(now.files, before.files);
  EXPECT_EQ(now.threads, before.threads);
}

class Endurance : public testing::Test {
 protected:
  Endurance() {
    platform::desktop::setMode({.width = 200, .height = 60});
    // Lasts for the writing only; the tests open their own.
    const MovieClientScope client;
    writeMovie(spec);
  }

  static constexpr Rectangle place{30, 10, 40, 190};
  const platform::StoppedClock clock;
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("loop.mov");
};

/// Plays five rounds, and follows them with eyes and ears.
void watchTenSeconds(Movie movie, const TestWindow& window) {
  const platform::SoundListener listener;
  std::vector<std::pair<std::uint64_t, int>> seen;
  const std::uint64_t start = platform::clockMicroseconds();
  playFor(movie, 10'000, 25,
          [&] { seen.emplace_back(platform::clockMicroseconds() - start, frameShown(window)); });
  const std::vector<platform::StereoFrame> heard = listener.heard();
  // Undoes the sign: a count of 44099 is heard as -21437.
  const auto counted = [&](std::size_t at) { return int{std::uint16_t(heard[at].left)}; };

  for (std::size_t i = 1; i < seen.size(); ++i) {
    const auto [time, frame] = seen[i];
    // From one look to the next the picture stays or goes on by one, also over the wrap: from 19
    // to 0 is (0 - 19 + 20) % 20 = 1. A step back by one would give 19.
    ASSERT_LE((frame - seen[i - 1].second + video.frames) % video.frames, 1) << "at " << time;
    const std::size_t at = time * rate / 1'000'000;
    if (at >= heard.size() || heard[at].right == 0) continue;
    // Both in pictures, with the middle of the one shown. The remainder takes the shorter way
    // round the loop: sound 44000 is 19.95, against 0.5 for picture 0 that is 19.45 apart, or
    // -0.55.
    const double apart = std::remainder(1.0 * counted(at) / soundFramesEach - (frame + 0.5), 20);
    ASSERT_LT(std::abs(apart), 1.5) << "picture and sound at " << time;
  }
  int breaks = 0, audible = 0;
  for (std::size_t i = 1; i < heard.size(); ++i) {
    if (heard[i - 1].right == 0) continue;
    ++audible;
    if (heard[i].right != 0 && counted(i) == counted(i - 1) + 1) continue;
    ++breaks;
    // The sound may break only where the loop starts again, within the last 2205 frames.
    ASSERT_GT(counted(i - 1), soundFrames - soundFramesEach) << "a break away from the wrap";
  }
  // Ten seconds hold five wraps of a loop of two seconds.
  EXPECT_LE(breaks, 5);
  EXPECT_GT(audible, 9 * rate);
}

TEST_F(Endurance, ALoopLosesNothingAndGathersNothing) {
  const MovieClientScope client;
  const TestWindow window(place);
  const OwnedMovie movie = startIn(window, spec);
  // Longer than one watch, so that what is set up once is there before the measuring.
  playFor(movie, 11'000);
  const auto owned = belongings();
  const Holdings settled;
  const char* minutes = std::getenv("LUMENFOLD_TEST_MINUTES");
  // Six watches of ten seconds make a minute.
  for (int turn = minutes ? 6 * std::atoi(minutes) : 2; turn > 0; --turn)
    ASSERT_NO_FATAL_FAILURE(watchTenSeconds(movie, window));
  expectSameAs(settled);
  EXPECT_EQ(belongings(), owned);
}

TEST_F(Endurance, SixteenMoviesPlayAtOnce) {
  const MovieClientScope client;
  const TestWindow window(place);
  std::vector<OwnedMovie> movies;
  for (int i = 0; i < 16; ++i) movies.push_back(startIn(window, spec, 10 * i));
  const platform::SoundListener listener;
  playFor(nullptr, 3000);
  for (int i = 0; i < 16; ++i) {
    // After three seconds the loop of two is one second into its second round, near picture 9 or
    // 10.
    EXPECT_NEAR(frameShown(window, 10 * i), 9, 2) << i;
    EXPECT_EQ(MovieGetTrackIdleError(movies[i], nullptr), noError);
  }
  // Each movie has 1 on the right, so the sum counts those that are mixed in, here after one
  // second.
  EXPECT_EQ(listener.heard().at(rate).right, 16) << "all are heard";
}

TEST_F(Endurance, RoundsOfStartUpPlayAndShutDownLeaveNothing) {
  std::optional<Holdings> settled;
  for (int round = 0, rounds = std::getenv("LUMENFOLD_TEST_MINUTES") ? 100 : 10; round < rounds;
       ++round) {
    {
      const MovieClientScope client;
      const TestWindow window(place);
      const OwnedMovie movie = startIn(window, spec);
      playFor(movie, 500);
      ASSERT_NEAR(frameShown(window), 4, 2);
    }
    ASSERT_EQ(LibraryTerminate(), 0);
    // Not at once, as the first rounds may set up what stays. Both measurements are taken while
    // the library is shut down.
    if (round == 2) settled.emplace();
    if (round == rounds - 1) expectSameAs(*settled);
    // The next round needs it, and so do tests that come later in this program.
    ASSERT_EQ(LibraryInitialize(0), 0);
  }
}

}  // namespace
}  // namespace lumenfold
