// Another thread lets time pass while channels come and go, so that the feeding and the timer
// thread meet the client at every point.

#include <lumenfold/startup.h>
#include <lumenfold/time_bases.h>

#include <thread>

#include "sound/playing.h"

namespace lumenfold {
namespace {

class PlayingThreads : public testing::TestWithParam<FourCharacterCode> {
 protected:
  // The thread below already lets time pass when the device is chosen, for the fixture's members
  // are built before SetUp runs.
  void SetUp() override { SetSoundOutputDevice(soundDevice(GetParam())); }

  // A sound of 300 frames at 32000 a second lasts 9.4 ms and a wait of 3 half milliseconds 1.5 ms,
  // so the sampled channel is busy for about 218 ms of the clock.
  void keepBusy(TestChannel& sampled, TestChannel& notes) const {
    sampled.now(switchClockCommand, 1);
    for (int i = 0; i < 20; ++i) {
      sampled.queue(playSoundCommand, 0, &sound);
      sampled.queue(callbackCommand);
      sampled.queue(waitCommand, 3);
      notes.queue(timedNoteCommand, 5, 60 + i);
    }
  }

  const SoundSamples noise = soundNoise(2 * 300);
  const AddressedSoundHeader sound = soundHeaderFor(noise, 2, sampleRateOf(32000));
  const platform::StoppedClock stopped;
  // Last of the members, so it goes first: its destructor asks for the stop and joins while the
  // clock is still there.
  const std::jthread time{[](std::stop_token end) {
    while (!end.stop_requested()) platform::letTimePass(1);
  }};
};
INSTANTIATE_TEST_SUITE_P(, PlayingThreads,
                         testing::Values(waveOutDeviceSubtype, directSoundDeviceSubtype));

TEST_P(PlayingThreads, ChannelsAreDisposedOfWhileTheyPlay) {
  const platform::SoundListener listener;
  for (int round = 0; round < 30; ++round) {
    TestChannel sampled, notes(noteSynthesizer);
    keepBusy(sampled, notes);
    InstanceReference clock = 0;
    ScaledTime now;
    sampled.now(getClockCommand, 0, &clock);
    for (int i = 0; i < round; ++i) {
      platform::letTimePass(1);
      EXPECT_EQ(ClockGetTime(clock, &now), noError);
      sampled.now(setVolumeCommand, 0, i);
    }
    // In four rounds of five the destructor cuts the sampled channel short. In the others, false
    // makes disposal wait for the queue's end, so the 20 callbacks must have come.
    if (round % 5 != 0) continue;
    EXPECT_EQ(DisposeSoundChannel(sampled, false), noError);
    EXPECT_EQ(sampled.callbacks.size(), 20u);
  }
  EXPECT_FALSE(audible(listener.heard()).empty());
}

TEST_P(PlayingThreads, TheLibraryShutsDownWhileTheyPlay) {
  for (int round = 0; round < 3; ++round) {
    TestChannel sampled, notes(noteSynthesizer);
    keepBusy(sampled, notes);
    platform::letTimePass(7 * round);
    LibraryTerminate();
    ASSERT_EQ(LibraryInitialize(0), 0);
    // The pointer was made before the restart, and the library must refuse it rather than use what
    // it points to.
    EXPECT_EQ(sampled.now(quietCommand), badSoundChannelError);
  }
}

}  // namespace
}  // namespace lumenfold
