// The host's sound card is SDL's "disk" driver here, which takes samples in real time and writes
// them to a file: 48,000 stereo frames in a second.

#include <thread>

#include "sound/playing.h"
#include "support/temporary_folder.h"

namespace lumenfold {
namespace {

TEST(HostCard, PlaysAToneAtItsOwnPace) {
  const TemporaryFolder folder;
  unsetenv("LUMENFOLD_DESKTOP");
  setenv("SDL_AUDIODRIVER", "disk", 1);
  setenv("SDL_DISKAUDIOFILE", folder.host("card").c_str(), 1);
  const auto written = [&] {
    const std::string bytes = folder.read("card");
    return reinterpreted<platform::StereoFrame>(std::vector(bytes.begin(), bytes.end()));
  };

  const SoundSamples tone = sineTone(440, 22050, 22050 / 4);
  const auto sound = soundHeaderFor(tone, 1);
  const platform::SoundListener listener;
  TestChannel channel(sampledSynthesizerOnDevice, soundDevice(waveOutDeviceSubtype));
  channel.queue(playSoundCommand, 0, &sound);  // all of it fits the device's buffers
  DisposeSoundChannel(channel, false);
  ASSERT_EQ(listener.sounds().size(), 1u);
  EXPECT_EQ(listener.sounds()[0].frames.size(), tone.size());

  const std::size_t flushed = written().size() + 4096;
  for (int i = 0; i < 1000 && written().size() < flushed; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  const SoundFrames heard = audible(written());
  ASSERT_NEAR(heard.size(), 48000 / 4, 12);
  EXPECT_NEAR(pitchOf(heard, 48000), 440, 0.1);
  for (std::size_t i = 10; i + 10 < heard.size(); ++i)  // a crackle would be a kink
    ASSERT_LT(std::abs(heard[i - 1].left - 2 * heard[i].left + heard[i + 1].left), 100) << i;
}

}  // namespace
}  // namespace lumenfold
