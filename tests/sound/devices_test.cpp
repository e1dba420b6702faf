/*
 * Plays sounds through the wave-out and DirectSound devices onto a simulated sound card and checks
 * what a listener on that card hears. Channels receive commands, letTimePass moves time forward,
 * and the frames heard are then compared with the source, often bit for bit. Tests that change
 * preferences or the card restart the library, because devices and stored settings are taken up at
 * its start. The fixtures put the preferences back afterwards, so that each test begins with the
 * defaults.
 */
#include <lumenfold/capabilities.h>
#include <lumenfold/startup.h>
#include <lumenfold/time_bases.h>

#include <thread>

#include "platform/audio/direct_sound.h"
#include "sound/playing.h"
#include "sound/preferences.h"
#include "support/plain_sound.h"

namespace lumenfold {
namespace {

using platform::letTimePass;
using platform::SoundCard;
using platform::SoundCardScope;

// Ends and starts the library again so that preferences and the present sound card are looked at
// anew. It returns void because the ASSERT macros need that; a failure leaves only this helper,
// and the calling test goes on.
void restart(std::int32_t flags = 0) {
  LibraryTerminate();
  ASSERT_EQ(LibraryInitialize(flags), 0);
}

void storePreference(FourCharacterCode type, std::string_view name, const SoundBytes& bytes) {
  ASSERT_EQ(writeSoundPreference(type, name, bytes.data(), bytes.size()), noError);
}

// Builds the 30 bytes of a stored device preference: five 32-bit words, two zero bytes, then two
// more words. The gap puts milliseconds at offset 22, off any 4-byte boundary, so the record is
// joined from pieces and not written as a plain struct.
SoundBytes storedSettings(std::uint32_t version, std::uint16_t rate, std::uint32_t milliseconds,
                          std::uint32_t buffers) {
  return reinterpreted<std::uint8_t>(
             std::vector<std::uint32_t>{version, sampleRateOf(rate), 16, 2, 0x01000100}) +
         SoundBytes(2) + reinterpreted<std::uint8_t>(std::vector{milliseconds, buffers});
}

// The call gets only an address, so T has to be the type in which the device stores this info. A
// smaller T would let it write beyond value.
template <typename T>
T deviceInfo(FourCharacterCode info) {
  T value = {};
  EXPECT_EQ(GetOutputDeviceInfo(0, info, &value), noError);
  return value;
}

// Choosing a device or changing its settings outlives a restart, so each test would otherwise pass
// its choice on to the next. One zero byte replaces each preference, and the restart has to come
// last to take them up. It also brings back components that a test destroyed.
class Devices : public Listening {
 protected:
  void TearDown() override {
    storePreference("odev"_4cc, "Output Device", {0});
    storePreference("wavo"_4cc, "WaveOut Prefs", {0});
    storePreference("ds2 "_4cc, "DirectSound Secondary Prefs", {0});
    restart();
  }
};

// Runs each of its tests once per device. The choice made in SetUp is stored, so it still holds
// after a test calls restart.
class EitherDevice : public Devices, public testing::WithParamInterface<FourCharacterCode> {
 protected:
  void SetUp() override { ASSERT_EQ(SetSoundOutputDevice(soundDevice(GetParam())), noError); }
};
INSTANTIATE_TEST_SUITE_P(, EitherDevice,
                         testing::Values(waveOutDeviceSubtype, directSoundDeviceSubtype));

TEST_P(EitherDevice, PlaysItsOwnFormatBitForBitInItsTime) {
  // One sound is far shorter than the other: 10 ms are 22050 * 10 / 1000 = 220 frames, 10000 ms
  // are 220500.
  for (const std::uint32_t milliseconds : {10, 10000}) {
    const SoundSamples noise = soundNoise(22050 * milliseconds / 1000 * 2);
    const auto sound = soundHeaderFor(noise, 2);
    // Made before the channel, so that it hears the very first frame; the check for no silence in
    // front depends on that.
    const platform::SoundListener listener;
    TestChannel channel;
    ASSERT_EQ(channel.queue(playSoundCommand, 0, &sound), noError);
    letTimePass(milliseconds / 2);
    EXPECT_EQ(listener.heard().size(), 22050 * (milliseconds / 2) / 1000);
    // The extra 5 ms let the device notice the end, so that the channel no longer reports busy.
    letTimePass(milliseconds / 2 + 5);
    EXPECT_EQ(silentFramesBefore(listener.heard()), 0u);
    EXPECT_EQ(audible(listener.heard()), framesOf(noise));
    EXPECT_FALSE(channel.status().busy);
  }
}

// A channel keeps to the sample size of its first sound. The 8-bit sound in between is loud but
// must take no time and leave no gap, and the callback queued after it still has to run.
TEST_P(EitherDevice, PlaysQueuedSoundsWithoutAGapAndSkipsOtherFormats) {
  const SoundSamples first = soundNoise(2 * 9001), second = soundNoise(2 * 77, 2);
  const SoundBytes bytes(500, 0xFF);
  const auto a = soundHeaderFor(first, 2), b = soundHeaderFor(second, 2),
             other = soundHeaderFor(bytes, 1);
  TestChannel channel;
  channel.queueTogether({play(a), play(b), play(other), {callbackCommand, 1}, play(a)});
  EXPECT_EQ(heardAfter(1000), framesOf(first + second + first));
  EXPECT_EQ(channel.callbacks, std::vector<std::int16_t>{1});
}

TEST_P(EitherDevice, MixesOnAThreadOfItsOwnAndPlaysOutWhenClosed) {
  // Static because a lambda that serves as a plain function pointer can't capture anything.
  static std::thread::id ranOn;
  const SoundSamples noise = soundNoise(2 * 500);
  const auto sound = soundHeaderFor(noise, 2);
  SoundChannel* channel = nullptr;
  NewSoundChannel(&channel, sampledSynthesizer, 0,
                  [](SoundChannel*, ChannelCommand*) { ranOn = std::this_thread::get_id(); });
  // Preset to the thread of the test: if the callback never ran, or ran here, the comparison below
  // would fail.
  ranOn = std::this_thread::get_id();
  for (const ChannelCommand& command : {{pauseQueueCommand}, play(sound), {callbackCommand}})
    QueueChannelCommand(channel, &command, false);
  // With false, disposing lets the queue finish first, even though it was paused and never
  // resumed. The callback has therefore run and the noise is on the card when this returns, and no
  // further time needs to pass.
  EXPECT_EQ(DisposeSoundChannel(channel, false), noError);
  EXPECT_NE(ranOn, std::this_thread::get_id());
  EXPECT_EQ(heardAfter(0), framesOf(noise));
}

TEST_P(EitherDevice, PlaysInEveryFormatThatItIsSetTo) {
  SoundBytes tone;
  // Makes offset-binary bytes: the shift comes first, then the sign bit is flipped.
  for (const std::int16_t sample : sineTone(440, 11025, 5512)) tone.push_back(sample >> 8 ^ 0x80);
  const auto sound = soundHeaderFor(tone, 1, sampleRateOf(11025));
  for (const auto [rate, size, channels] :
       {std::array{8000, 8, 1}, {11025, 8, 2}, {44100, 16, 1}, {48000, 16, 2}}) {
    ASSERT_EQ(SetOutputDeviceInfo(0, soundSampleRateInfo, sampleRateOf(rate)), noError);
    ASSERT_EQ(SetOutputDeviceInfo(0, soundSampleSizeInfo, size), noError);
    ASSERT_EQ(SetOutputDeviceInfo(0, soundChannelCountInfo, channels), noError);
    // Begins listening after the three settings, so that the one sound it finds was opened with
    // all of them.
    const platform::SoundListener listener;
    TestChannel channel;
    channel.queue(playSoundCommand, 0, &sound);
    letTimePass(600);
    ASSERT_EQ(listener.sounds().size(), 1u);
    EXPECT_EQ(listener.sounds()[0].rate, static_cast<std::uint32_t>(rate));
    const SoundFrames heard = audible(listener.heard(rate));
    // 5512 samples at 11025 hertz last half a second, which is rate / 2 frames on the card
    // whatever its rate.
    EXPECT_NEAR(heard.size(), rate / 2, 10);
    EXPECT_NEAR(pitchOf(heard, rate), 440, 0.5);
    EXPECT_EQ(heard[100].left, heard[100].right);
  }
  // The last settings were stored, so the device comes back at 48000 hertz.
  restart();
  EXPECT_EQ(deviceInfo<SampleRate>(soundSampleRateInfo), sampleRateOf(48000));
}

TEST_P(EitherDevice, LetsSoundsTakeTheirTimeWhileTheCardIsTakenAndComesBack) {
  const SoundSamples noise = soundNoise(2 * 22050);
  const auto sound = soundHeaderFor(noise, 2);
  TestChannel channel;
  {
    // While the card can't be opened, sounds run silently at their normal speed: the first, one
    // second long, has not ended after 950 ms but has after 1500.
    const SoundCardScope taken({.failsToOpen = true});
    channel.queueTogether({play(sound), {callbackCommand}, play(sound)});
    letTimePass(950);
    EXPECT_TRUE(channel.callbacks.empty());
    EXPECT_TRUE(heardAfter(550).empty());
    EXPECT_EQ(channel.callbacks.size(), 1u);
  }
  // The card became free 500 ms into the second sound, so about 11025 frames are left. Their start
  // is uncertain by up to 750 frames, which is why the comparison runs from the end backwards.
  const SoundFrames rest = heardAfter(600), all = framesOf(noise);
  EXPECT_NEAR(rest.size(), 11025, 750);
  EXPECT_TRUE(std::equal(rest.rbegin(), rest.rend(), all.rbegin()));
}

TEST_P(EitherDevice, TakesItsVolumeFromTheHardwareSettings) {
  const SoundSamples level(2 * 22050, 1000);
  const auto sound = soundHeaderFor(level, 2);
  SetHardwareVolume(0x00800040);  // waits for the device
  TestChannel channel;
  EXPECT_EQ(deviceInfo<std::uint32_t>("svol"_4cc), 0x00800040u);
  channel.queue(playSoundCommand, 0, &sound);
  using Frame = platform::StereoFrame;
  // 0x0100 is full volume, so 0x0080 halves 1000 and 0x0040 quarters it. Only the wave-out device
  // changes the samples themselves; through DirectSound they arrive unscaled.
  EXPECT_EQ(heardAfter(100).back(),
            GetParam() == waveOutDeviceSubtype ? (Frame{500, 250}) : (Frame{1000, 1000}));
  SetOutputDeviceInfo(0, soundHardwareMuteInfo, 1);
  // heardAfter counts from the start of the test and leaves out silence at the end. The muted 100
  // ms add nothing, and the 2205 frames of the first 100 ms remain.
  EXPECT_EQ(heardAfter(100).size(), 2205u);
  SetOutputDeviceInfo(0, soundHardwareMuteInfo, 0);
  SetHardwareVolume(0x01000100);
  EXPECT_EQ(heardAfter(100).back(), (Frame{1000, 1000}));
  EXPECT_EQ(deviceInfo<std::uint16_t>(soundHardwareBusyInfo), 1);
}

TEST_P(EitherDevice, StartsAScheduledSoundAtItsTimeOnAClockThatKeepsStep) {
  const SoundSamples noise = soundNoise(2 * 22050 * 5);
  TestChannel channel;
  InstanceReference clock = 0;
  // A channel has no clock until switchClockCommand turns it on.
  EXPECT_EQ(channel.now(getClockCommand, 0, &clock), noComponentError);
  ASSERT_EQ(channel.now(switchClockCommand, 1), noError);
  ASSERT_EQ(channel.now(getClockCommand, 0, &clock), noError);
  letTimePass(5);  // the silence that has started the device still plays

  ScheduledSound sound = {soundHeaderFor(noise, 2), scheduledAtTime | scheduledWithCallback, 7};
  // Reading the clock also fills in the scale and base of the start time, so only the value needs
  // moving. It counts microseconds: 500'000 is half a second.
  ClockGetTime(clock, &sound.startTime);
  sound.startTime.value += 500'000;
  ASSERT_EQ(channel.now(playScheduledCommand, 0, &sound), noError);
  letTimePass(4500);
  ScaledTime later;
  ClockGetTime(clock, &later);
  // Of the 4500 ms that passed, 500 went by before the start, which leaves 4'000'000 with 5 ms of
  // tolerance.
  EXPECT_NEAR(later.value - sound.startTime.value, 4'000'000, 5000);
  EXPECT_EQ(heardAfter(1100), framesOf(noise));
  // The silence is the 5 ms before the clock was read plus the 500 ms until the start, 11135
  // frames in all, give or take about a millisecond.
  EXPECT_NEAR(silentFramesBefore(listener.heard()), 22050 * 505 / 1000, 23);
  EXPECT_EQ(channel.callbacks, std::vector<std::int16_t>{7});
}

TEST_P(EitherDevice, StartsEachOfAQueueOfScheduledSoundsAtItsTime) {
  const SoundSamples noise = soundNoise(2 * 2205);
  TestChannel channel;
  InstanceReference clock = 0;
  channel.now(switchClockCommand, 1);
  channel.now(getClockCommand, 0, &clock);
  letTimePass(500);
  // Starts together with the reading of the clock below, so frame 0 of this listener is the time
  // in start.
  const platform::SoundListener afterwards;
  ScaledTime start;
  ClockGetTime(clock, &start);
  std::vector<ScheduledSound> sounds;
  // Each sound lasts 100 ms, so the one at 2100 is due at the moment the one at 2000 ends. The
  // vector is filled before anything is queued, because the commands hold addresses of its
  // elements and growing it would move them.
  for (const int milliseconds : {1000, 2000, 2100, 2777}) {
    sounds.push_back({soundHeaderFor(noise, 2), scheduledAtTime});
    sounds.back().startTime = {start.value + milliseconds * 1000, start.scale, start.base};
  }
  channel.queue(countdownCommand, 2, 1);
  for (const ScheduledSound& sound : sounds) channel.queue(playScheduledCommand, 0, &sound);
  TestChannel().queue(countdownCommand, 1, 1);
  letTimePass(4000);
  const SoundFrames heard = afterwards.heard(), whole = framesOf(noise);
  for (const ScheduledSound& sound : sounds) {
    const auto due = (sound.startTime.value - start.value) * 22050 / 1'000'000;
    // Looks for frames 10 to 50 of the noise, starting 1000 frames before the due time, so the
    // very edge of the sound needn't match. The 10 is taken off again below.
    const auto found = std::search(heard.begin() + due - 1000, heard.end(), whole.begin() + 10,
                                   whole.begin() + 50);
    EXPECT_NEAR(found - heard.begin() - 10, due, 3);
  }
}

/// Where it gets loud.
std::vector<std::ptrdiff_t> beatsOf(const SoundFrames& heard) {
  std::vector<std::ptrdiff_t> beats;
  // A beat is a frame that reaches 100 after one that didn't, or the very first frame. The ticks
  // have just this level, and a background of 1 is too quiet to count.
  for (std::size_t i = 0; i < heard.size(); ++i)
    if (heard[i].left >= 100 && (i == 0 || heard[i - 1].left < 100))
      beats.push_back(static_cast<std::ptrdiff_t>(i));
  return beats;
}

// A tick lasts 1102.5 frames on the card and the wait, given in half milliseconds, 9922.5;
// together they make 11025. Rounding each on its own would shift every beat a little, and over 19
// intervals the sum would pass the tolerance of one frame. The background makes the device mix
// throughout as well.
TEST_P(EitherDevice, BeatsTimeThatNothingAddsUpTo) {
  const SoundSamples tick(2205, 100), other(22050 * 12, 1);  // no whole number of frames
  const auto sound = soundHeaderFor(tick, 1, sampleRateOf(44100)),
             background = soundHeaderFor(other, 1);
  for (const bool alone : {true, false}) {
    const platform::SoundListener metronome;
    TestChannel channel, second;
    if (!alone) second.queue(playSoundCommand, 0, &background);
    // Pausing holds everything until all 20 beats are queued, so that queueing can't delay the
    // first of them.
    channel.now(pauseQueueCommand);
    for (int beat = 0; beat < 20; ++beat) {
      channel.queue(playSoundCommand, 0, &sound);
      channel.queue(waitCommand, 900);
    }
    channel.now(resumeQueueCommand);
    letTimePass(11'000);
    const auto beats = beatsOf(metronome.heard());
    ASSERT_EQ(beats.size(), 20u);
    EXPECT_NEAR(beats.back() - beats.front(), 19 * 11025, 1);
  }
}

// One channel only waits and calls back, and its callback starts the tick on another. The tick
// must sound at the time that the callback stands for in the queue, not at the next convenient
// point of mixing.
TEST_P(EitherDevice, BeatsTimeWithTicksThatCallbacksPlayOnAnotherChannel) {
  const SoundSamples tick(300, 100), other(22050 * 3, 1);
  const auto sound = soundHeaderFor(tick, 1), background = soundHeaderFor(other, 1);
  // Captures nothing, since it has to become a plain function pointer. The ticking channel comes
  // through userValue and the sound through the parameter of the callback, so both must stay alive
  // until the beat channel is disposed.
  const auto playTick = [](SoundChannel* beat, ChannelCommand* callback) {
    const ChannelCommand play = {playSoundCommand, 0, callback->longParameter};
    RunChannelCommandNow(fromWord<SoundChannel*>(beat->userValue), &play);
  };
  for (const bool alone : {true, false}) {
    const platform::SoundListener metronome;
    TestChannel ticks, second;
    ticks.now(installSoundCommand, 0, &sound);
    if (!alone) second.queue(playSoundCommand, 0, &background);
    SoundChannel* beat = nullptr;
    ASSERT_EQ(NewSoundChannel(&beat, sampledSynthesizer, 0, playTick), noError);
    beat->userValue = toWord(static_cast<SoundChannel*>(ticks));
    for (int i = 0; i < 10; ++i)
      for (const ChannelCommand& command :
           {ChannelCommand{waitCommand, 400}, {callbackCommand, 0, toWord(&sound)}})
        QueueChannelCommand(beat, &command, true);
    letTimePass(4000);
    DisposeSoundChannel(beat, true);
    const auto beats = beatsOf(metronome.heard());
    ASSERT_EQ(beats.size(), 10u);
    // A wait of 400 is 200 ms, or 4410 frames. Each beat is measured from the first and not from
    // its neighbour, so small errors in the same direction would add up and show.
    for (int i = 1; i < 10; ++i) EXPECT_NEAR(beats[i] - beats[0], i * 4410, 1);
  }
}

TEST_P(EitherDevice, HasAClockThatKeepsStepThroughEverySound) {
  const SoundSamples noise = soundNoise(60 * 22050);
  auto sound = soundHeaderFor(noise, 1);
  TestChannel channel;
  InstanceReference clock = 0;
  channel.now(switchClockCommand, 1);
  channel.now(getClockCommand, 0, &clock);
  const auto now = [&] {
    ScaledTime time;
    ClockGetTime(clock, &time);
    return time.value;
  };
  for (const int seconds : {3, 60}) {
    // Both rounds share one header, so it may be changed only when the previous sound is over. The
    // extra second at the end of the loop makes sure of that.
    sound.header.frameCount = seconds * 22050;
    channel.queue(playSoundCommand, 0, &sound);
    const std::int64_t start = now();
    letTimePass(seconds * 1000);
    EXPECT_NEAR(now() - start, seconds * 1'000'000, 2000);
    letTimePass(1000);
  }
}

// Stored settings can hold anything: zeros, the largest numbers, other versions, an odd rate or a
// record that is too short. The sound must come out bit for bit each time, so none of them may
// change the rate, stop the device or demand a buffer that can't be had.
TEST_P(EitherDevice, PlaysWhateverBuffersItsPreferenceAsksFor) {
  const SoundSamples noise = soundNoise(2 * 3000);
  const auto sound = soundHeaderFor(noise, 2);
  for (const SoundBytes& stored :
       {storedSettings(2, 22050, 0, 0), storedSettings(2, 22050, 0xFFFFFFFF, 0xFFFFFFFF),
        storedSettings(2, 22050, 100, 2), storedSettings(1, 22050, 7, 0),
        storedSettings(3, 12345, 20, 3), SoundBytes(7, 2)}) {
    storePreference("wavo"_4cc, "WaveOut Prefs", stored);
    storePreference("ds2 "_4cc, "DirectSound Secondary Prefs", stored);
    // Needed after storing, because devices take up their preferences when the library starts.
    restart();
    const platform::SoundListener listener;
    TestChannel channel;
    channel.queue(playSoundCommand, 0, &sound);
    letTimePass(200);
    EXPECT_EQ(audible(listener.heard()), framesOf(noise));
  }
}

TEST_P(EitherDevice, SettlesForWhatTheCardPlays) {
  // This card plays 44100 hertz in any form but 22050 only as 8-bit stereo. What the device offers
  // therefore depends on its present rate: one size at 22050, and both channel counts once it runs
  // at 44100.
  const SoundCardScope card({.accepts = [](const platform::WAVEFORMATEX& format) {
    return format.nSamplesPerSec == 44100 ||
           (format.nSamplesPerSec == 22050 && format.wBitsPerSample == 8 && format.nChannels == 2);
  }});
  EXPECT_EQ(deviceInfo<std::uint16_t>(soundSampleSizeInfo), 8);
  EXPECT_EQ(deviceInfo<std::uint16_t>(soundChannelCountInfo), 2);
  const auto rates = deviceInfo<SoundInfoList>(soundPlayableRatesInfo);
  ASSERT_EQ(rates.count, 2);
  EXPECT_EQ(static_cast<SampleRate*>(*rates.values)[1], sampleRateOf(44100));
  EXPECT_EQ(deviceInfo<SoundInfoList>(soundPlayableSizesInfo).count, 1);
  EXPECT_EQ(SetOutputDeviceInfo(0, soundSampleRateInfo, sampleRateOf(11025)), badSampleRateError);
  // Size and channel count are judged at the present rate, so these two are refused at 22050
  // though the card would take them at 44100.
  EXPECT_EQ(SetOutputDeviceInfo(0, soundSampleSizeInfo, 16), badSampleSizeError);
  EXPECT_EQ(SetOutputDeviceInfo(0, soundChannelCountInfo, 1), noSoundHardwareError);
  EXPECT_EQ(SetOutputDeviceInfo(0, soundSampleRateInfo, sampleRateOf(44100)), noError);
  EXPECT_EQ(deviceInfo<SoundInfoList>(soundPlayableChannelsInfo).count, 2);
}

// Removes a decompressor while a channel and a converter are both using it. The sound is cut
// short, but the queue, the device and later sounds have to go on.
TEST_P(EitherDevice, GoesOnWhenTheDecompressorOfItsSoundIsDestroyed) {
  const SoundBytes packets(34 * 1000, 0x11);
  const SoundSamples noise = soundNoise(2 * 300);
  for (const FourCharacterCode format : {imaSound, "nvrt"_4cc}) {
    auto sound = soundHeaderFor(packets, 1);
    sound.header.encoding = compressedSoundEncoding;
    sound.header.frameCount = 1000;
    sound.header.format = format;
    sound.header.compressionId = compressionByFormat;
    sound.header.compressedSampleSize = 16;
    const auto plain = soundHeaderFor(noise, 2);
    TestConverter converter(soundFormat(format), soundFormat(littleEndianSound, 1, 16, 44100));
    EXPECT_FALSE(converter.convert<std::int16_t>(packets, 10, 2000).empty());
    TestChannel channel;
    channel.queueTogether({play(sound), {callbackCommand}});
    letTimePass(20);

    const ComponentDescription decompressor = {soundDecompressorType, format};
    EXPECT_EQ(DestroyComponentEntry(FindNextMatchingComponent(0, &decompressor)), noError);
    letTimePass(500);
    // 1000 IMA packets would last 2.9 seconds, so a callback after 520 ms means that the rest of
    // the sound was given up and the queue moved on.
    EXPECT_EQ(channel.callbacks.size(), 1u);
    const platform::SoundListener afterwards;
    EXPECT_EQ(channel.queue(playSoundCommand, 0, &plain), noError);
    letTimePass(100);
    EXPECT_EQ(audible(afterwards.heard()), framesOf(noise));
    // The converter was opened before the decompressor went away and must now report an error
    // instead of calling it.
    converter.convert<std::int16_t>(packets, 10, 2000);
    EXPECT_EQ(converter.error, unplayableFormatError);
  }
}

// Each callback queues a sound and itself again, so the channel never runs dry. The looped
// commands take no time at all, and a mixer that tried to finish them would never return; it has
// to break off and keep other channels playing.
TEST_P(EitherDevice, GoesOnWhateverACallbackLoops) {
  const SoundBytes jingle(2205, 0xFF), packets(34 * 100, 0x11);
  const SoundSamples words = soundNoise(2 * 300), tick(300, 1000);
  const auto bytes = soundHeaderFor(jingle, 1), empty = soundHeaderFor(SoundBytes(), 1),
             wide = soundHeaderFor(words, 2), beat = soundHeaderFor(tick, 1);
  auto packed = soundHeaderFor(packets, 1);
  packed.header.encoding = compressedSoundEncoding;
  packed.header.frameCount = 100;
  packed.header.format = imaSound;
  packed.header.compressionId = compressionByFormat;
  packed.header.compressedSampleSize = 16;
  const struct {
    const char* name;
    ChannelCommand first, looped;
    bool losesDecompressor = false;
  } cases[] = {{"of another size", play(wide), play(bytes)},
               {"of a size that hasn't played before", play(bytes), play(wide)},
               {"empty", play(bytes), play(empty)},
               {"of no time", play(bytes), {waitCommand}},
               {"none", play(bytes), {idleCommand}},
               {"without its decompressor", play(packed), play(packed), true}};
  for (const auto& [name, first, looped, losesDecompressor] : cases) {
    SCOPED_TRACE(name);
    TestChannel looping, other;
    // Captured by reference, so that the test can later swap what the running loop queues.
    ChannelCommand next = looped;
    looping.atCallback = [&](const ChannelCommand& callback) {
      QueueChannelCommand(looping, &next, true);
      QueueChannelCommand(looping, &callback, true);
    };
    looping.queueTogether({first, {callbackCommand}});
    // 20 ms are enough for the packed sound to have begun, so the decompressor vanishes in the
    // middle of its use.
    if (losesDecompressor) {
      letTimePass(20);
      const ComponentDescription decompressor = {soundDecompressorType, imaSound};
      DestroyComponentEntry(FindNextMatchingComponent(0, &decompressor));
    }
    letTimePass(400);
    const platform::SoundListener listener;
    other.queue(playSoundCommand, 0, &beat);
    letTimePass(400);
    // The looped commands are skipped, empty or silent, so the 300 frames of the tick are all that
    // can be heard.
    EXPECT_EQ(audible(listener.heard()).size(), tick.size());
    EXPECT_GT(looping.callbacks.size(), 100u);

    // Looping the first sound again, which fits the channel, has to become audible, so the earlier
    // rounds must not have spoiled the channel. Without its decompressor it stays silent, and only
    // the callbacks are checked.
    next = first;
    const std::size_t before = looping.callbacks.size();
    letTimePass(400);
    EXPECT_TRUE(losesDecompressor || !audible(listener.sounds().back().frames).empty());
    EXPECT_GT(looping.callbacks.size(), before);
  }
}

TEST_F(Devices, DirectSoundPlaysOnAfterItsRingWasLost) {
  const SoundSamples noise = soundNoise(2 * 22050);
  const auto sound = soundHeaderFor(noise, 2);
  // Names its device directly, so the test doesn't depend on which one is chosen by preference.
  TestChannel channel(sampledSynthesizerOnDevice, soundDevice(directSoundDeviceSubtype));
  channel.queue(playSoundCommand, 0, &sound);
  letTimePass(300);
  platform::loseSoundBuffers();
  const SoundFrames heard = heardAfter(800), all = framesOf(noise);
  // Between 1 and 1280 frames may be missing, namely those that were in the ring when it was lost.
  // The comparison from the end shows that the rest follows in order, without a second gap in the
  // last 10000 frames.
  EXPECT_NEAR(heard.size(), all.size() - 640, 640);  // at most a ring is missing
  EXPECT_LT(heard.size(), all.size());
  EXPECT_TRUE(std::equal(heard.rbegin(), heard.rbegin() + 10000, all.rbegin()));
}

TEST_F(Devices, AreChosenByPreferenceOrByWhatTheMachineHas) {
  // Gives the subtype of the chosen device, or 0 if there is none, as the description then stays
  // empty.
  const auto chosen = [] {
    ComponentReference device = 0;
    ComponentDescription description = {};
    if (GetSoundOutputDevice(&device) == noError)
      GetComponentDescription(device, &description, nullptr, nullptr, nullptr);
    return description.subtype;
  };
  EXPECT_EQ(chosen(), directSoundDeviceSubtype);
  SetSoundOutputDevice(soundDevice(waveOutDeviceSubtype));
  restart();
  EXPECT_EQ(chosen(), waveOutDeviceSubtype);

  SetSoundOutputDevice(soundDevice(directSoundDeviceSubtype));
  for (const auto driver : {SoundCard::absent, SoundCard::emulated}) {
    // The card has to change before the restart, since that is when devices are registered. With
    // its driver absent or emulated, DirectSound isn't offered, and wave-out takes over although
    // the stored choice says otherwise.
    const SoundCardScope card({.directSound = driver});
    restart();
    EXPECT_EQ(soundDevice(directSoundDeviceSubtype), 0);
    EXPECT_EQ(chosen(), waveOutDeviceSubtype);
  }
  const SoundCardScope card({SoundCard::absent, SoundCard::absent});
  restart();
  SoundChannel* channel = nullptr;
  EXPECT_EQ(NewSoundChannel(&channel, 0, 0, nullptr), noSoundOutputDeviceError);
}

TEST_F(Devices, AreSharedByChannelsAndClosedWithTheLast) {
  const ComponentReference device = soundDevice(directSoundDeviceSubtype);
  SoundManagerStatus status;
  {
    const TestChannel first, second, third;
    // Three channels, yet the device is opened once. It closes when the block ends and the last of
    // them is destroyed.
    EXPECT_EQ(GetComponentOpenCount(device), 1);
    ASSERT_EQ(GetSoundManagerStatus(sizeof status, &status), noError);
    EXPECT_EQ(status.channelCount, 3);
    EXPECT_EQ(status.load, 21);
  }
  EXPECT_EQ(GetComponentOpenCount(device), 0);
  // A size that doesn't fit the status is refused, so nothing is written past what the caller has.
  EXPECT_EQ(GetSoundManagerStatus(5, &status), parameterError);
}

TEST_F(Devices, HaveAManagerThatKeepsAWordAndAVolume) {
  const auto kept = [] {
    std::pair<std::uint16_t, std::uint32_t> values;
    EXPECT_NE(GetSoundGlobalsWord(&values.first), nullptr);
    EXPECT_EQ(GetDefaultOutputVolume(&values.second), noError);
    return values;
  };
  EXPECT_EQ(kept(), std::pair(std::uint16_t{1}, 0x01000100u));
  SetSoundGlobalsWord(7);
  SetDefaultOutputVolume(0x00400080);
  EXPECT_EQ(kept(), std::pair(std::uint16_t{7}, 0x00400080u));
}

TEST_F(Devices, AreNotToBeHadWithoutTheManager) {
  // Still open when the manager goes away, which must close the device regardless. Its destructor
  // runs at the end of the test, when the library has no sound at all, and has to cope with that.
  const TestChannel leftOpen;
  EXPECT_EQ(DisposeSoundGlobals(), noError);
  EXPECT_EQ(GetComponentOpenCount(soundDevice(directSoundDeviceSubtype)), 0);
  restart(startWithoutSound);
  SoundChannel* channel = nullptr;
  std::uint32_t volume;
  CompressionInfo info;
  EXPECT_EQ(NewSoundChannel(&channel, 0, 0, nullptr), noSoundHardwareError);
  EXPECT_EQ(GetHardwareVolume(&volume), noSoundHardwareError);
  EXPECT_EQ(FindSoundDecompressor(-1, imaSound, 1, 16, &info), noSoundHardwareError);
}

TEST(SoundPreferences, AreKeptByTypeAndName) {
  const auto set = [](const char* name, std::string_view text) {
    Handle data = nullptr;
    NewHandleFromBytes(text.data(), &data, static_cast<std::int32_t>(text.size()));
    return SetSoundPreference("test"_4cc, CountedString(name), data);
  };
  // Returns the stored bytes as text, or the error as a number. The handle starts at 100 bytes and
  // is brought to the length of the data, which is why its length can be used to read them.
  const auto get = [](const char* name, FourCharacterCode type) {
    const Handle data = AllocateHandle(100);
    const ErrorCode error = GetSoundPreference(type, CountedString(name), data);
    return error ? std::to_string(error)
                 : std::string(static_cast<char*>(*data), GetHandleLength(data));
  };
  EXPECT_EQ(set("", "x"), parameterError);
  EXPECT_EQ(set("Name", "first"), noError);
  EXPECT_EQ(set("name", "other"), noError);
  EXPECT_EQ(set("Name", "a second value"), noError);
  restart();
  // Read after a restart, so the values were stored outside the library's memory. The longer
  // second value replaced the first, and the name that differs only in case kept its own.
  EXPECT_EQ(get("Name", "test"_4cc), "a second value");
  EXPECT_EQ(get("name", "test"_4cc), "other");
  EXPECT_EQ(get("Name", "else"_4cc), "-192");
}

}  // namespace
}  // namespace lumenfold
