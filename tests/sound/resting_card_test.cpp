// The host's sound card is SDL's "disk" driver here, which writes into a pipe. It asks for no more
// sound while nobody reads that, like a card that is suspended or whose server hangs.

#include <fcntl.h>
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

TEST_F(RestingCard, GoesOnWithWhatTheMovieHasComeTo) {
  constexpr int rate = 22050, seconds = 4;
  const MovieClientScope client;
  const MemoryMovie movie;
  addTrack(movie, soundMediaType, rate, 0, 0, [](Media media) {
    std::string bytes;  // tell the time in hundredths of a second
    for (int i = 0; i < rate * seconds; ++i)
      bytes += {char((i / (rate / 100)) >> 8), char(i / (rate / 100))};
    addSamples(media, describeSound({.rate = rate}), bytes, 1, rate * seconds);
  });
  MovieSetActive(movie, true);
  MovieStart(movie);
  const TimeBase base = MovieGetTimeBase(movie);
  const auto playsUntil = [&](TimeValue hundredths, const auto& look) {
    while (TimeBaseGetTime(base, 100, nullptr) < hundredths) {
      TaskMovies(movie, 0);
      look();
      SleepAndPumpMessages(1, 0);
    }
  };
  const auto lag = [&] {
    const SoundFrames heard = audible(read());
    return heard.empty() ? 0 : TimeBaseGetTime(base, 100, nullptr) - heard.back().left;
  };
  playsUntil(50, lag);
  playsUntil(200, [] {});
  playsUntil(250, lag);
  int worstLag = 0;
  playsUntil(300, [&] { worstLag = std::max(worstLag, std::abs(lag())); });
  EXPECT_LT(worstLag, 30);
}

}  // namespace
}  // namespace lumenfold
