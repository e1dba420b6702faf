// The host's sound card is SDL's "disk" driver here, which writes into a pipe. It asks for no more
// sound while nobody reads that, like a card that is suspended or whose server hangs.

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include "sound/playing.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

class RestingCard : public testing::Test {
 protected:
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
    alarm(60);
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

/// Its sound tells the time in hundredths of a second.
class TimedMovie {
 public:
  TimedMovie() {
    constexpr int rate = 22050, seconds = 4;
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

  TimeValue time() const { return TimeBaseGetTime(MovieGetTimeBase(movie_), 100, nullptr); }
  int lagOf(const SoundFrames& heard) const {
    return heard.empty() ? 0 : time() - heard.back().left;
  }

  template <typename Look>
  void playUntil(TimeValue hundredths, Look look) const {
    while (time() < hundredths) {
      TaskMovies(movie_, 0);
      look();
      SleepAndPumpMessages(1, 0);
    }
  }

 private:
  const MovieClientScope client_;
  const MemoryMovie movie_;
};

TEST_F(RestingCard, GoesOnWithWhatTheMovieHasComeTo) {
  const TimedMovie movie;
  const auto lag = [&] { return movie.lagOf(audible(read())); };
  movie.playUntil(50, lag);
  movie.playUntil(200, [] {});
  movie.playUntil(250, lag);
  int worstLag = 0;
  movie.playUntil(300, [&] { worstLag = std::max(worstLag, std::abs(lag())); });
  EXPECT_LT(worstLag, 30);
}

TEST_F(RestingCard, IsInStepAfterAJumpThoughItPlaysTooFast) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the card is opened once in a process
  const auto jumpAndExit = [this] {
    setenv("SDL_DISKAUDIODELAY", "17", 1);  // milliseconds, for 21 of sound
    const TimedMovie movie;
    int lag = 0;
    const auto listen = [&] {
      for (SoundFrames frames; !(frames = read()).empty();) lag = movie.lagOf(audible(frames));
    };
    movie.playUntil(200, listen);
    std::fprintf(stderr, "%d hundredths of a second behind, ", lag);
    MovieSetTimeValue(movie, 0);
    movie.playUntil(40, listen);
    std::fprintf(stderr, "then %d\n", lag);
    _exit(std::abs(lag) < 30 ? 0 : 1);
  };
  EXPECT_EXIT(jumpAndExit(), testing::ExitedWithCode(0), "then");
}

}  // namespace
}  // namespace lumenfold
