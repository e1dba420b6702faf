// The player of ./demo as a program of its own, on a real X server and a real sound driver.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <future>
#include <optional>

#include "support/temporary_folder.h"
#include "support/test_movies.h"
// Last, for the X server's headers define common words.
#include "support/real_display.h"

namespace {

constexpr lumenfold::TestVideo video = {.frames = 20, .width = 320, .height = 100, .blue = 201};

struct Sight {
  int frame, left, top;
};

/// The movie's picture is where the first of its colours begins.
std::optional<Sight> look() {
  const auto screen = windowScreenshot();
  // The green byte gives the frame that a pixel may show, and the whole colour then has to match.
  // Rows are searched from the top, so the first match is the picture's upper left corner: in a
  // screen 400 wide, pixel 1000 is at left 200, top 2.
  for (int at = 0; at < std::ssize(screen.pixels); ++at)
    if (const int frame = screen.pixels[at] >> 8 & 0xFF;
        frame < video.frames && screen.pixels[at] == frameColor(video, frame))
      return Sight{frame, at % screen.width, at / screen.width};
  return {};
}

bool showsFrame(int least, int most) {
  return eventually([=] {
    const auto sight = look();
    return sight && sight->frame >= least && sight->frame <= most;
  });
}

TEST(Player, IsSeenHeardAndObeys) {
  using namespace lumenfold;
  const TemporaryFolder folder;
  {
    const MovieClientScope client;
    FileMovie movie(folder.spec("a.mov"));
    addVideoTrack(movie, video);
    addSoundTrack(movie, {.frames = 2 * 44100, .rate = 44100});
    movie.save();
  }
  // The shell waits until the player ends, so it has a thread of its own. SDL's disk driver writes
  // the sound into the file card, and the exit status comes back as text.
  auto ending = std::async(std::launch::async, [&] {
    return run("cd " + folder.host("").string() +
               "; SDL_AUDIODRIVER=disk SDL_DISKAUDIOFILE=card timeout 1200 " PLAYER
               " a.mov; echo $?");
  });
  ASSERT_TRUE(showsFrame(19, 19)) << "it plays by itself";

  const Sight picture = *look();
  const auto onBar = [&](int x, const std::string& deed) {
    run("xdotool mousemove --window " + hostWindow() + " " + std::to_string(picture.left + x) +
        " " + std::to_string(picture.top + video.height + 8) + " " + deed);
  };
  // The slider is 320 - 88 = 232 long. A quarter of it, 58, is a quarter of the 20 frames, so
  // frame 5, or 4 when rounding falls short.
  constexpr int playButton = 23, sliderStart = 36, sliderLength = video.width - 88;
  // The movie has come to its end, and so the thumb is there to be taken.
  onBar(sliderStart + sliderLength, "mousedown 1");
  onBar(sliderStart + sliderLength / 4, "");
  EXPECT_TRUE(showsFrame(4, 5)) << "while the thumb is held";
  onBar(sliderStart + sliderLength / 2, "");
  EXPECT_TRUE(showsFrame(9, 10));
  onBar(sliderStart + sliderLength / 2, "mouseup 1");
  onBar(playButton, "click 1");
  EXPECT_TRUE(showsFrame(19, 19)) << "after a click on play";
  closeHostWindow();
  EXPECT_EQ(ending.get(), "0\n");

  const std::string bytes = folder.read("card");
  std::vector<std::int16_t> samples(bytes.size() / 2);
  std::memcpy(samples.data(), bytes.data(), 2 * samples.size());
  int rising = 0;  // of the left side, as the movie's sawtooth does
  // Left and right alternate, so i - 2 is the same side. Silence and the sawtooth's falls don't
  // count.
  for (std::size_t i = 2; i < samples.size(); i += 2)
    rising += samples[i] > samples[i - 2] && samples[i] - samples[i - 2] < 200;
  // One play has 2 * 44100 steps at most, so the second, from the middle on, must be heard too.
  EXPECT_GT(rising, 2 * 44100);
}

}  // namespace
