// The host's sound card is SDL's "disk" driver here, which writes into a pipe. It asks for no more
// sound while nobody reads that, like a card that is suspended or whose server hangs.

#include <fcntl.h>
#include <lumenfold/threads.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include "sound/playing.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

class RestingCard : public testing::Test {
 public:
  RestingCard() {
    const std::string path = folder_.host("card");
    mkfifo(path.c_str(), 0600);
    pipe_ = open(path.c_str(), O_RDWR | O_NONBLOCK);
    signal(SIGPIPE, SIG_IGN);          // the card may still write when the test has closed it
    fcntl(pipe_, F_SETPIPE_SZ, 4096);  // one buffer of the card's
    unsetenv("LUMENFOLD_DESKTOP");
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", path.c_str(), 1);
  }
  ~RestingCard() { close(pipe_); }

  /// What it has played since; then it goes on.
  SoundFrames read() const {
    SoundFrames frames(1024);
    const ssize_t size = ::read(pipe_, frames.data(), frames.size() * sizeof frames[0]);
    frames.resize(static_cast<std::size_t>(std::max<ssize_t>(size, 0)) / sizeof frames[0]);
    return frames;
  }

 private:
  const TemporaryFolder folder_;
  int pipe_;
};

TEST_F(RestingCard, KeepsNeitherASoundNorTheProcess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto playAndExit = [] {
    std::atexit([] { _exit(0); });  // or the driver's file would be written to its end
    alarm(600);
    const SoundSamples tone = sineTone(440, 22050, 22050);
    const auto sound = soundHeaderFor(tone, 1);
    SoundChannel* channel = nullptr;
    NewSoundChannel(&channel, sampledSynthesizer, 0, nullptr);
    const ChannelCommand play = {playSoundCommand, 0, toWord(&sound)};
    QueueChannelCommand(channel, &play, true);
    DisposeSoundChannel(channel, false);  // when it has played
    std::exit(0);
  };
  EXPECT_EXIT(playAndExit(), testing::ExitedWithCode(0), "");
}

/// Its sound tells the time in hundredths of a second. It is long enough for the busiest machine.
class TimedMovie {
 public:
  TimedMovie() {
    constexpr int rate = 22050;
    addTrack(movie_, soundMediaType, rate, 0, 0, [](Media media) {
      std::string bytes;
      for (int i = 0; i < rate * seconds; ++i)
        bytes += {char((i * 100 / rate) >> 8), char(i * 100 / rate)};
      addSamples(media, describeSound({.rate = rate}), bytes, 1, rate * seconds);
    });
    MovieSetActive(movie_, true);
    MovieStart(movie_);
  }
  operator Movie() const { return movie_; }

  /// Until the time has come, or until `enough` holds; true when it did.
  template <typename Condition>
  bool play(TimeValue hundredths, Condition enough) const {
    while (time() < hundredths) {
      TaskMovies(movie_, 0);
      if (enough()) return true;
      SleepAndPumpMessages(1, 0);
    }
    return false;
  }

  /// Plays until its picture and its sound are at the same place; false when they never are.
  bool comesIntoStepWith(const RestingCard& card) const {
    return play(100 * seconds, [&] {
      const SoundFrames heard = audible(card.read());
      return !heard.empty() && std::abs(time() - heard.back().left) < 30;
    });
  }

 private:
  static constexpr int seconds = 60;

  TimeValue time() const { return TimeBaseGetTime(MovieGetTimeBase(movie_), 100, nullptr); }

  const MovieClientScope client_;
  const MemoryMovie movie_;
};

TEST_F(RestingCard, GoesOnWithWhatTheMovieHasComeTo) {
  const TimedMovie movie;
  EXPECT_TRUE(movie.comesIntoStepWith(*this));
  movie.play(200, [] { return false; });
  EXPECT_TRUE(movie.comesIntoStepWith(*this));
}

TEST_F(RestingCard, IsInStepAfterAJumpThoughItPlaysTooFast) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the card is opened once in a process
  const auto jumpAndExit = [this] {
    setenv("SDL_DISKAUDIODELAY", "17", 1);  // milliseconds, for 21 of sound
    const TimedMovie movie;
    movie.play(200, [this] {
      while (!read().empty()) {
      }
      return false;
    });
    MovieSetTimeValue(movie, 0);
    _exit(movie.comesIntoStepWith(*this) ? 0 : 1);
  };
  EXPECT_EXIT(jumpAndExit(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace lumenfold
