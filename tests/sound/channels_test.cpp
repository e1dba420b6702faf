/*
 * Drives sound channels with commands, lets time pass and compares the stereo frames heard, 22,050
 * a second, with frames worked out by the tests. Commands that are queued run in order, while
 * those given with now() run at once, past whatever is waiting. Durations in commands count half
 * milliseconds, so 2000 is one second, but letTimePass and heardAfter take milliseconds.
 * heardAfter returns what has been audible since listening began, not just in the time it lets
 * pass. Sounds are handed over by address, so their samples and headers are declared before the
 * channel that plays them.
 */
#include <memory>

#include "sound/output/output_device.h"
#include "sound/playing.h"
#include "support/plain_sound.h"
#include "support/stand_ins.h"

namespace lumenfold {
namespace {

using platform::letTimePass;
using Channels = Listening;
using Numbers = std::vector<std::int16_t>;

std::span<const platform::StereoFrame> part(const SoundFrames& frames, std::size_t fromMillisecond,
                                            std::size_t toMillisecond) {
  // Too short a sound fails here, and the end is then cut to the frames there are. The span points
  // into the caller's frames, which have to outlive it.
  EXPECT_LE(toMillisecond * 22050 / 1000, frames.size());
  return std::span(frames)
      .first(std::min(toMillisecond * 22050 / 1000, frames.size()))
      .subspan(fromMillisecond * 22050 / 1000);
}

// Makes a header for compressed data by filling in one for an empty sound. The frame count holds
// packets here, and only the address of the data is kept.
AddressedSoundHeader compressed(FourCharacterCode format, const void* data, std::uint32_t packets,
                                std::uint32_t channels = 1) {
  AddressedSoundHeader sound = soundHeaderFor(SoundBytes(), channels);
  sound.samples = data;
  sound.header.encoding = compressedSoundEncoding;
  sound.header.frameCount = packets;
  sound.header.format = format;
  sound.header.compressionId = compressionByFormat;
  sound.header.compressedSampleSize = 16;
  return sound;
}

TEST_F(Channels, PlayNotesAtTheirPitchForTheirTime) {
  TestChannel channel(noteSynthesizer);
  // One second of note 69, half a second of rest and one second of note 81, an octave higher, make
  // the 2.5 seconds expected below. The parts that are compared stay clear of the borders between
  // them.
  channel.queueTogether({{timedNoteCommand, 2000, 69},
                         {restCommand, 1000},
                         {setTimbreCommand, 254},
                         {timedNoteCommand, 2000, 81}});
  const SoundFrames heard = heardAfter(3000);
  EXPECT_NEAR(pitchOf(part(heard, 0, 990)), 440, 0.44);
  EXPECT_NEAR(pitchOf(part(heard, 1510, 2490)), 880, 0.88);
  const auto rest = part(heard, 1001, 1499);
  EXPECT_EQ(std::count(rest.begin(), rest.end(), platform::StereoFrame{}), std::ssize(rest));
  EXPECT_NEAR(heard.size(), 22050 * 2.5, 3);
  const auto power = [](auto frames) {
    double sum = 0;
    for (const auto frame : frames) sum += std::pow(frame.left, 2);
    return sum;
  };
  EXPECT_GT(power(part(heard, 1600, 2400)), 1.03 * power(part(heard, 100, 900)));  // squarer
  EXPECT_FALSE(channel.status().busy);
}

TEST_F(Channels, PlayTheClientsWaveUntilNoteZero) {
  const SoundBytes triangle = {0, 128, 255, 128};
  TestChannel channel(waveTableSynthesizer, channelLeftOnly);  // which this synthesizer ignores
  EXPECT_EQ(channel.now(setTimbreCommand, 1), badSoundChannelError);
  ASSERT_EQ(channel.now(setWaveTableCommand, 4, triangle.data()), noError);
  // This note has no duration and sounds until the command with note zero further down.
  channel.queue(noteCommand, 0, 57);
  const SoundFrames heard = heardAfter(1000);
  EXPECT_NEAR(pitchOf(heard), 220, 0.22);
  const auto [low, high] = std::minmax_element(heard.begin(), heard.end(),
                                               [](auto a, auto b) { return a.right < b.right; });
  // The right side is measured, which would be silent if the channel had heeded its left-only
  // flag. The wave comes out at a quarter of full scale: byte 0 stands for -128 and gives -32,
  // byte 255 stands for 127 and gives 31.
  EXPECT_EQ(low->right >> 8, -32);
  EXPECT_EQ(high->right >> 8, 31);
  channel.queue(timedNoteCommand, 1000, 0);
  // Another 500 ms pass, yet no more than 70 ms of sound may be added to the first second.
  EXPECT_LT(heardAfter(500).size(), 22050 * 1.07);
}

TEST_F(Channels, LoopASampleWhileItsNoteIsHeld) {
  const SoundSamples attack = soundNoise(2 * 50), loop = soundNoise(2 * 100, 2),
                     tail = soundNoise(2 * 70, 3);
  const SoundSamples all = attack + loop + tail;
  auto sound = soundHeaderFor(all, 2);
  sound.header.loopStart = 50;
  sound.header.loopEnd = 150;
  TestChannel channel;
  EXPECT_EQ(channel.queue(timedNoteCommand, 400, 60), noError);  // nothing is installed
  channel.queueTogether({{installSoundCommand, 0, toWord(&sound)}, {timedNoteCommand, 400, 60}});
  const SoundFrames heard = heardAfter(500);
  // The number of turns is taken from the length heard, so this comparison checks only the order
  // and content of the frames; the length has its own check below.
  SoundSamples expected = attack;
  while (expected.size() + tail.size() < 2 * heard.size()) expected = expected + loop;
  EXPECT_EQ(heard, framesOf(expected + tail));
  // 200 ms are 4,410 frames. The loop's end comes 0 to 100 frames later, so 50 is both the middle
  // and the tolerance, and the tail adds 70.
  EXPECT_NEAR(heard.size(), 4410 + 50 + 70, 50);  // to the loop's end, and its tail

  sound.header.loopEnd = 0xFFFFFFFF;  // ends with the sound
  channel.queueTogether({{installSoundCommand, 0, toWord(&sound)}, {timedNoteCommand, 100, 72}});
  letTimePass(200);
  EXPECT_FALSE(channel.status().busy);
}

TEST_F(Channels, EndASampledNoteWhenTheyTurnToTones) {
  const SoundSamples noise = soundNoise(2 * 100);
  auto sound = soundHeaderFor(noise, 2);
  // The loop spans the whole sound, so the held note would never end by itself.
  sound.header.loopEnd = 100;
  TestChannel channel;
  channel.queueTogether({{installSoundCommand, 0, toWord(&sound)}, {noteCommand, 0, 60}});
  letTimePass(100);
  EXPECT_EQ(ReinitSoundChannel(channel, 0, noteSynthesizer), noError);
  // 100 ms are 2,205 frames; at most 1,280 more may follow after the change of synthesizer.
  EXPECT_LE(heardAfter(300).size(), 2205u + 1280);
  EXPECT_FALSE(channel.status().busy);
}

TEST_F(Channels, KeepTheirNoteAndCountdownWhileOtherCommandsRunAtOnce) {
  TestChannel first(noteSynthesizer), second(noteSynthesizer);
  // The count of 2 lets the note wait for the second channel. The amplitude is set once during
  // this wait and once during the note, and neither may release the countdown early, restart the
  // note or cut it: 200 ms are 4,410 frames.
  first.queueTogether({{countdownCommand, 2, 77}, {timedNoteCommand, 400, 69}});
  first.now(setAmplitudeCommand, 200);
  second.queue(countdownCommand, 1, 77);
  letTimePass(100);
  first.now(setAmplitudeCommand, 255);
  EXPECT_NEAR(heardAfter(900).size(), 4410, 3);
}

TEST_F(Channels, ChangeRateAndPitch) {
  const SoundSamples tone = sineTone(440, 22050, 8 * 22050);
  auto sound = soundHeaderFor(tone, 1);
  // Played at middle C, note 60, a sound with base note 48 goes up an octave, from 440 to 880 Hz.
  sound.header.baseNote = 48;
  TestChannel channel;
  channel.queue(playSoundCommand, playAtMiddleC, &sound);
  letTimePass(500);
  // The multiplier applies to the sound's own rate and not to the note's: half of 440 gives the
  // 220 Hz below, not half of 880.
  EXPECT_EQ(channel.now(setRateMultiplierCommand, 0, fixedOne / 2), noError);
  letTimePass(500);
  std::uint32_t rate = 0;
  channel.now(getRateCommand, 0, &rate);
  // Rates are fixed-point multiples of 22,254.5454 Hz, so half of 22,050 Hz reads as about 32,467
  // rather than 0x8000.
  EXPECT_NEAR(rate, 0x8000 * 22050 / 22254.5454, 1);
  // Three times half the sound's own rate is 1.5 times 440, or 660 Hz. The multiplier that is read
  // back at the end stays at one half all the same.
  channel.now(setRateCommand, 0, 3 * rate);
  const SoundFrames heard = heardAfter(500);
  EXPECT_NEAR(pitchOf(part(heard, 0, 500)), 880, 0.5);
  EXPECT_NEAR(pitchOf(part(heard, 600, 1000)), 220, 0.5);
  EXPECT_NEAR(pitchOf(part(heard, 1100, 1490)), 660, 0.5);
  channel.now(getRateMultiplierCommand, 0, &rate);
  EXPECT_EQ(rate, 0x8000u);
}

TEST_F(Channels, ChangeVolumesWhileTheyPlay) {
  const SoundSamples level(22050, 10000);
  const auto sound = soundHeaderFor(level, 1);
  TestChannel channel;
  channel.queue(playSoundCommand, 0, &sound);
  // The steps build on each other. The volume's low half is the left side, 0x200 or double, and
  // its high half the right, 0x40 or a quarter. An amplitude of 51 is a fifth of 255: a fifth of
  // 512 is 102.4, expected as 103, and a fifth of 64 is 12.8, expected as 13.
  const struct {
    ChannelCommand command;
    platform::StereoFrame heard;
  } steps[] = {{{setVolumeCommand, 0, 0x0040'0200}, {20000, 2500}},
               {{setAmplitudeCommand, 51}, {103 * 10000 / 256, 13 * 10000 / 256}},
               {{reinitCommand, 0, channelRightOnly}, {0, 13 * 10000 / 256}}};
  for (const auto& step : steps) {
    EXPECT_EQ(RunChannelCommandNow(channel, &step.command), noError);
    EXPECT_EQ(heardAfter(100).back(), step.heard);
  }
  std::uint32_t volumes = 0;
  std::uint16_t amplitude = 0;
  channel.now(getVolumeCommand, 0, &volumes);
  channel.now(getAmplitudeCommand, 0, &amplitude);
  // The command reads back the volume as it was set. The channel info further down gives what
  // results from volume, amplitude and side together: 0 on the left and 13 on the right.
  EXPECT_EQ(volumes, 0x0040'0200u);
  EXPECT_EQ(amplitude, 51);
  EXPECT_EQ(GetChannelInfo(channel, soundVolumeInfo, &volumes), noError);
  EXPECT_EQ(volumes, 13u << 16);
  EXPECT_EQ(channel.status().initFlags, channelRightOnly);
}

TEST_F(Channels, WaitPauseAndResume) {
  const SoundBytes click(10, 0xFF);
  const auto sound = soundHeaderFor(click, 1);
  TestChannel channel;
  channel.queueTogether(
      {{waitCommand, 400}, {callbackCommand, 1}, {pauseQueueCommand}, play(sound)});
  // The wait lasts 200 ms, so the callback is not yet due after 195.
  letTimePass(195);
  EXPECT_EQ(channel.callbacks, Numbers{});
  EXPECT_TRUE(heardAfter(305).empty());
  EXPECT_EQ(channel.callbacks, Numbers{1});
  EXPECT_TRUE(channel.status().paused);
  channel.now(resumeQueueCommand);
  EXPECT_EQ(heardAfter(50), SoundFrames(10, {0x7F7F, 0x7F7F}));
  // 195 and 305 ms of silence are 500 ms, or exactly 11,025 frames: the click begins at the moment
  // of the resume.
  EXPECT_EQ(silentFramesBefore(listener.heard()), 11025u);
}

TEST_F(Channels, GoOnWithTheQueueAfterAnImmediateQuiet) {
  const SoundSamples endless(22050 * 10, 100), next = soundNoise(2 * 300);
  const auto first = soundHeaderFor(endless, 1), second = soundHeaderFor(next, 2);
  TestChannel channel;
  channel.queueTogether({play(first), play(second)});
  letTimePass(100);
  // Quiet run at once ends only the sound that is playing; the queued one has to follow. Up to
  // 1,280 frames of the first may still come after its 2,205, which is why only the last 300
  // frames are compared.
  channel.now(quietCommand);
  const SoundFrames heard = heardAfter(200);
  EXPECT_LT(heard.size(), 2205u + 1280 + 300 + 1);
  EXPECT_EQ(SoundFrames(heard.end() - 300, heard.end()), framesOf(next));
}

TEST_F(Channels, BeginEachSoundWithItsOwnFirstSampleAfterAPause) {
  const SoundSamples loud(2000, 20000), quiet(2000, 100);
  // At half the output rate, frames are filled in between samples. Were the last 20,000 of the
  // first sound still remembered, the second would begin with a value between it and 100.
  const auto first = soundHeaderFor(loud, 1, sampleRateOf(11025)),
             second = soundHeaderFor(quiet, 1, sampleRateOf(11025));
  TestChannel channel;
  channel.queue(playSoundCommand, 0, &first);
  letTimePass(2000);
  channel.queue(playSoundCommand, 0, &second);
  letTimePass(2000);
  EXPECT_EQ(audible(listener.sounds().back().frames), SoundFrames(4000, {100, 100}));
}

TEST_F(Channels, StartTogetherWhenTheLastArrives) {
  // Each sum of these levels is different, so 321 throughout proves that all three sound together
  // in every frame. A late start of one would show as another value.
  const SoundSamples levels[] = {SoundSamples(1000, 1), SoundSamples(1000, 20),
                                 SoundSamples(1000, 300)};
  const AddressedSoundHeader sounds[] = {soundHeaderFor(levels[0], 1), soundHeaderFor(levels[1], 1),
                                         soundHeaderFor(levels[2], 1)};
  TestChannel channels[3], other;
  // It waits under another label, 78, so the arrivals under 77 must not release it.
  other.queueTogether({{countdownCommand, 2, 78}, {callbackCommand}});
  for (std::int16_t i = 0; i < 3; ++i) {
    EXPECT_TRUE(heardAfter(100).empty());
    // The counts are 3, 2 and 1. An arrival takes one from the counts under its label, its own
    // included, so the third brings all of them to zero at once.
    channels[i].queueTogether(
        {{countdownCommand, static_cast<std::int16_t>(3 - i), 77}, play(sounds[i])});
  }
  EXPECT_EQ(heardAfter(100), SoundFrames(1000, {321, 321}));
  EXPECT_TRUE(other.callbacks.empty());
  EXPECT_EQ(DisposeSoundChannel(other, false), noError);  // which releases it
  EXPECT_EQ(other.callbacks.size(), 1u);
}

TEST_F(Channels, PlayTwoBuffersInTurnAndSilenceWhileNoneIsReady) {
  struct Buffer : DoubleBuffer {
    std::uint8_t samples[500];
  };
  // Static because the refill function is passed as a plain function pointer and so can capture
  // nothing. The count is therefore set back to zero before use, in case the test runs again.
  static std::size_t filled;
  static SoundBytes codes(500 * 9);
  for (std::size_t i = 0; i < codes.size(); ++i) codes[i] = static_cast<std::uint8_t>(i % 120 + 1);
  const auto fill = [](SoundChannel*, DoubleBuffer* buffer) {
    // When the codes have run out, the buffer is left as it is, without being marked ready.
    if (filled == codes.size()) return;
    std::copy_n(&codes[filled], 500, static_cast<Buffer*>(buffer)->samples);
    filled += buffer->frameCount = 500;
    buffer->flags = doubleBufferReady | (filled == codes.size() ? doubleBufferIsLast : 0);
  };
  filled = 0;
  Buffer first = {}, second = {};
  const DoubleBufferHeader header = {1,    16,        -1, 0, sampleRateOf(22050), {&first, &second},
                                     fill, muLawSound};
  TestChannel channel;
  EXPECT_EQ(QueueRefillPlayCommand(channel, &header), noError);
  channel.queue(callbackCommand);
  // Both buffers start with their flags at zero, so the channel plays silence and does not end.
  // The test then fills them by hand, and the other seven of the nine fills come from the channel.
  EXPECT_TRUE(heardAfter(200).empty());
  fill(channel, &first);
  fill(channel, &second);
  SoundFrames expected;
  for (const std::uint8_t code : codes)
    expected.push_back({plain::fromMuLaw(code), plain::fromMuLaw(code)});
  EXPECT_EQ(heardAfter(500), expected);
  // Queued behind the buffers, the callback may run only after the one marked as last.
  EXPECT_EQ(channel.callbacks.size(), 1u);
}

TEST_F(Channels, WaitForABufferWithTheQuietestALawCode) {
  DoubleBuffer notReady = {};
  const DoubleBufferHeader header = {
      1,       16,       compressionByFormat, 0, sampleRateOf(22050), {&notReady, &notReady},
      nullptr, aLawSound};
  TestChannel channel;
  EXPECT_EQ(QueueRefillPlayCommand(channel, &header), noError);
  // A-law has no code for zero; its quietest one decodes to 8, so waiting is heard as 8 on both
  // sides for 100 ms, or 2,205 frames.
  EXPECT_EQ(heardAfter(100), SoundFrames(2205, {8, 8}));
}

TEST_F(Channels, LoopAMonoSoundByItsOwnFramesAfterAStereoOne) {
  SoundBytes codes(20, 0x10);
  std::fill_n(&codes[10], 10, 0x20);
  // The same 20 bytes are 10 stereo frames or 20 mono ones. The mono loop from 10 to 20 covers
  // just the codes 0x20; reckoned with the two bytes of a stereo frame, it would lie elsewhere.
  const auto stereo = compressed(muLawSound, codes.data(), 10, 2);
  auto mono = compressed(muLawSound, codes.data(), 20);
  mono.header.loopStart = 10;
  mono.header.loopEnd = 20;
  TestChannel channel;
  channel.queueTogether(
      {play(stereo), {installSoundCommand, 0, toWord(&mono)}, {noteCommand, 0, 60}});
  EXPECT_EQ(heardAfter(100).back().left, plain::fromMuLaw(0x20));
}

TEST_F(Channels, PlayThroughADecompressorOfAnExtensionFile) {
  const SoundSamples noise = soundNoise(2 * 3000);
  SoundSamples inverted = noise;
  // The decompressor has to invert each sample again, which gives back the noise. Two plays in a
  // row also show that no frame is lost or added between them.
  for (std::int16_t& sample : inverted) sample = static_cast<std::int16_t>(~sample);
  const auto sound = compressed("nvrt"_4cc, inverted.data(), 3000, 2);
  TestChannel channel;
  channel.queueTogether({play(sound), play(sound)});
  EXPECT_EQ(heardAfter(400), framesOf(noise + noise));
}

TEST_F(Channels, KeepTheirBlockSizeOrRefuseWhatWasCountedByIt) {
  constexpr std::uint16_t blockBytes = 1024, blockFrames = 2036, blockCount = 30;
  // The format record of Microsoft ADPCM as 16-bit words. A block of 1,024 bytes has a header of 7
  // with two samples in it, and two samples in each further byte: 2 + 2 * 1017 = 2036. The one
  // coefficient pair, 256 and 0, predicts the previous sample unchanged.
  const std::vector<std::uint16_t> settings = {2, 1, 22050,       0, 11100, 0, blockBytes,
                                               4, 8, blockFrames, 1, 256,   0};
  // The atom's size of 34 counts its own 8 bytes and the 13 words. An empty atom of type zero ends
  // the list.
  const SoundBytes atoms = SoundBytes{0, 0, 0, 34, 'm', 's', 0, 2} +
                           reinterpreted<std::uint8_t>(settings) +
                           SoundBytes{0, 0, 0, 8, 0, 0, 0, 0};
  SoundBytes blocks(blockBytes * blockCount);  // each stays at its first two samples
  for (std::size_t at = 0; at < blocks.size(); at += blockBytes)
    blocks[at + 4] = blocks[at + 6] = 0x12;
  auto sound = compressed(msAdpcmSound, blocks.data(), blockCount);
  TestChannel channel;
  ASSERT_EQ(channel.now(installSoundCommand, 0, &sound), noError);
  ASSERT_EQ(SetChannelInfo(channel, soundFormatAtomsInfo, toWord(atoms.data())), noError);
  // The header now differs from the installed one in this field, yet the block settings given in
  // between have to survive the play command.
  sound.header.compressedSampleSize = 8;
  channel.queueTogether({play(sound)});
  const SoundFrames heard = heardAfter(3000);
  EXPECT_EQ(std::ranges::count(heard, platform::StereoFrame{0x1200, 0x1200}),
            blockFrames * blockCount);

  const SoundBufferDescription other = soundFormat(offsetBinarySound, 1, 8);
  ASSERT_EQ(channel.now(loadDescriptionCommand, 0, &other), noError);  // the settings are gone
  // The installed sound can no longer be reckoned in blocks of 1,024 bytes, so its note is refused
  // instead of being played with another size.
  EXPECT_EQ(channel.now(noteCommand, 0, 60), badSoundFormatError);
}

TEST_F(Channels, RefuseWhatTheyCannotPlayAndPlayOn) {
  const SoundSamples noise = soundNoise(2 * 60);
  const auto good = soundHeaderFor(noise, 2);
  const auto changed = [&](auto change) {
    auto sound = good;
    change(sound.header);
    return sound;
  };
  // The IMA case is about overflow: 0x4000000 packets of 64 frames are 2 to the power of 32, one
  // more than 32 bits can hold.
  const std::pair<AddressedSoundHeader, ErrorCode> cases[] = {
      {changed([](SoundHeader& h) { h.channelCount = 0; }), badSoundFormatError},
      {changed([](SoundHeader& h) { h.channelCount = 3; }), badSoundFormatError},
      {changed([](SoundHeader& h) { h.extendedSampleSize = 24; }), badSoundFormatError},
      {changed([](SoundHeader& h) { h.encoding = 1; }), unplayableFormatError},
      {compressed("what"_4cc, noise.data(), 1), unplayableFormatError},
      {compressed(imaSound, noise.data(), 0x4000000), badSoundFormatError},
      {compressed(threeToOneSound, noise.data(), 1), noSoundHardwareError}};
  TestChannel channel;
  SoundSamples expected;
  for (const auto& [sound, error] : cases) {
    EXPECT_EQ(channel.queue(playSoundCommand, 0, &sound), error);
    EXPECT_EQ(channel.queue(playSoundCommand, 0, &good), noError);
    letTimePass(20);
    EXPECT_EQ(audible(listener.sounds().back().frames), framesOf(noise));
  }
  // The refused sounds leave no trace: there is one stretch of sound for each good one, set apart
  // by the 20 ms that pass.
  EXPECT_EQ(listener.sounds().size(), std::size(cases));
  for (const std::uint16_t number : {1, 24, 79, 88}) EXPECT_EQ(channel.now(number), parameterError);
  EXPECT_EQ(TestChannel(noteSynthesizer).now(playSoundCommand, 0, &good), badSoundChannelError);
  // A wait run at once also makes the channel busy, so it cannot change its synthesizer before the
  // 50 ms are over.
  channel.now(waitCommand, 100);
  EXPECT_EQ(ReinitSoundChannel(channel, 0, noteSynthesizer), soundDeviceBusyError);
}

TEST_F(Channels, PlayWhatACallbackHasQueuedAsItSetsThemThen) {
  SoundSamples steps(11025, 100);
  // Neighbouring samples differ widely, so a frame filled in between two of them is easy to tell
  // from a sample itself.
  for (std::size_t i = 0; i < steps.size(); i += 2) steps[i] = 20000;
  const auto sound = soundHeaderFor(steps, 1, sampleRateOf(16000));
  const struct {
    ChannelCommand command;
    double rate;
  } settings[] = {{{setRateMultiplierCommand, 0, 2 * fixedOne}, 32000},
                  {{setRateCommand, 0, fixedOne / 2}, 22254.5454 / 2},
                  {{reinitCommand, 0, channelWithoutInterpolation}, 16000}};
  for (const auto& [command, rate] : settings) {
    SCOPED_TRACE(command.number);
    const platform::SoundListener afterwards;
    TestChannel channel;
    std::uint32_t told = 0;
    // The sound is queued first and the setting run after it, still within the callback. The
    // setting must apply to this second sound and leave the first at 16,000 Hz.
    channel.atCallback = [&](const ChannelCommand&) {
      channel.queue(playSoundCommand, 0, &sound);
      RunChannelCommandNow(channel, &command);
      channel.now(getRateCommand, 0, &told);
    };
    channel.now(installSoundCommand, 0, &sound);
    const SoundBytes nothing(1, 0x80);
    channel.queueTogether({play(sound), {callbackCommand}});
    letTimePass(3000);
    const SoundFrames heard = audible(afterwards.heard());
    // The first sound lasts 11,025 / 16,000 seconds and the second 11,025 / rate, both heard at
    // 22,050 frames a second.
    EXPECT_NEAR(heard.size(), 11025 * 22050 * (1 / 16000. + 1 / rate), 10);
    EXPECT_NEAR(told * 22254.5454 / fixedOne, rate, 1);
    const auto isBetween = [](platform::StereoFrame frame) {
      return frame.left != 100 && frame.left != 20000;
    };
    // Even at 32,000 Hz the second sound fills about 7,600 frames, so the last 5,000 belong to it
    // alone. Only the flag against interpolation leaves no values in between.
    EXPECT_EQ(std::any_of(heard.end() - 5000, heard.end(), isBetween),
              command.number != reinitCommand);
  }
}

TEST_F(Channels, PlayAtOnceWhatManyCallbacksInARowHaveSetUp) {
  const SoundSamples noise = soundNoise(2 * 300);
  const auto sound = soundHeaderFor(noise, 2);
  TestChannel channel;
  channel.atCallback = [&](const ChannelCommand& callback) {
    // Three callbacks are queued, and each queues itself again except when the total reaches a
    // multiple of 300. So one drops out at 300 and another at 600, and the last queues the sound
    // at 900.
    if (channel.callbacks.size() == 900)
      channel.queue(playSoundCommand, 0, &sound);
    else if (channel.callbacks.size() % 300 != 0)
      QueueChannelCommand(channel, &callback, true);
  };
  for (int part = 0; part < 3; ++part) channel.queue(callbackCommand);
  EXPECT_EQ(heardAfter(100), framesOf(noise));
}

TEST_F(Channels, GoOnWithTheirSoundWhenADurationThatIsRunAtOnceEnds) {
  const SoundSamples noise = soundNoise(2 * 4410), next = soundNoise(2 * 300, 2);
  const auto first = soundHeaderFor(noise, 2), second = soundHeaderFor(next, 2);
  for (const std::uint16_t duration : {waitCommand, restCommand}) {
    const platform::SoundListener afterwards;
    TestChannel channel;
    channel.queueTogether({play(first), play(second)});
    letTimePass(20);
    // The duration ends after 50 ms, in the middle of the first sound, which lasts 200. Its end
    // must not be taken for the sound's, or the second would begin too early.
    channel.now(duration, 100);
    letTimePass(500);
    EXPECT_EQ(audible(afterwards.heard()), framesOf(noise + next));
  }
}

TEST_F(Channels, KeepTimeAfterPollingAndAStandstill) {
  const SoundSamples music(22050 * 10, 1), tick = {100};
  const auto background = soundHeaderFor(music, 1);
  for (const bool polls : {true, false}) {
    TestChannel channel, other;
    if (polls) other.queue(playSoundCommand, 0, &background);
    std::vector<std::uint64_t> beats;
    const std::uint64_t start = platform::clockMilliseconds();
    channel.atCallback = [&](const ChannelCommand&) {
      const std::uint64_t passed = platform::clockMilliseconds() - start;
      // With polling, the callback queues waits of zero for two seconds before it beats every 500
      // ms; without, it beats from the start.
      const bool waits = !polls || passed > 2000;
      if (waits) beats.push_back(passed);
      channel.queue(waitCommand, waits ? 1000 : 0);
      channel.queue(callbackCommand);
    };
    channel.queueTogether({{waitCommand, 2}, {callbackCommand}});
    letTimePass(polls ? 4000 : 1000);
    // An hour would hold 7,200 beats. They must not be made up for after the jump.
    if (!polls) platform::putClockForward(3'600'000);
    letTimePass(1000);
    // With polling, the beats fill the last three of five seconds, about 6. Without, two seconds
    // pass besides the jump, which makes about 5.
    EXPECT_NEAR(beats.size(), polls ? 6 : 5, 1);
  }
}

TEST_F(Channels, CallBackWhenTheScheduledSoundOfTheCallbackEnds) {
  const SoundSamples noise = soundNoise(2 * 11025);
  ScheduledSound sounds[] = {{soundHeaderFor(noise, 2), scheduledWithCallback, 1},
                             {soundHeaderFor(noise, 2), scheduledWithCallback, 2}};
  TestChannel channel;
  channel.queueTogether({{playScheduledCommand, 0, toWord(&sounds[0])},
                         {playScheduledCommand, 0, toWord(&sounds[1])},
                         {callbackCommand, 3}});
  letTimePass(700);
  // Each sound lasts 500 ms, so after 700 only the first has ended. Callback 3 stands behind both
  // in the queue.
  EXPECT_EQ(channel.callbacks, Numbers{1});
  letTimePass(700);
  EXPECT_EQ(channel.callbacks, (Numbers{1, 2, 3}));
}

/// Pulled by the test; it has nothing of the library's devices but a mixer.
struct ClientsDevice {
  // Static so that the test can pull from the mixer without having the device's instance. It is
  // kept open by the owned instance, and so only as long as the device.
  static inline InstanceReference mixer = 0;
  OwnedInstance own;

  std::int32_t prepare(std::uint32_t) {
    SoundBufferDescription mixed = soundFormat(littleEndianSound, 2);
    mixed.frameCount = 441;
    const std::int32_t error = OpenSoundMixer(&mixed, 0, &mixer);
    own = OwnedInstance(mixer);
    return error;
  }
  Word passToMixer(const ComponentParamBlock& request) const {
    // The request goes on unchanged, so the mixer answers calls made to the device.
    return DelegateComponentCall(&request, mixer);
  }
};

TEST_F(Channels, EndTheirWaitsOnAClientsDeviceWhetherItPlaysOrNot) {
  // Declared before the channel, so that it is destroyed after it.
  const StandIn<ClientsDevice, Answers<SoundPrepareOutput, &ClientsDevice::prepare>,
                MixerAnswers<SoundAddSource>, MixerAnswers<SoundRemoveSource>,
                MixerAnswers<SoundGetInfo>, MixerAnswers<SoundSetInfo>,
                MixerAnswers<SoundStartSources>, MixerAnswers<SoundStopSources>,
                MixerAnswers<SoundSetSourceBuffer>>
      device(soundOutputType, "mine"_4cc);
  const SoundSamples noise = soundNoise(2 * 441);
  const auto sound = soundHeaderFor(noise, 2);
  TestChannel channel(sampledSynthesizerOnDevice, device);
  channel.now(installSoundCommand, 0, &sound);
  channel.queueTogether({{countdownCommand, 1, 7},
                         {waitCommand, 200},
                         {callbackCommand, 1},
                         play(sound),
                         {waitCommand, 40},
                         play(sound)});
  // Nothing has been pulled so far, so the wait of 100 ms has to run by the clock: the callback is
  // missing after 90 ms and there after 110.
  letTimePass(90);
  EXPECT_EQ(channel.callbacks, Numbers{});
  letTimePass(20);
  EXPECT_EQ(channel.callbacks, Numbers{1});
  SoundSamples heard;
  // A pull asks for 441 frames, or 20 ms. The second wait is just as long and has to appear as 441
  // silent frames between the sounds, whatever the clock says.
  for (int pull = 0; pull < 4; ++pull) {
    SoundBufferDescription* mixed = nullptr;
    ASSERT_EQ(SoundNextBuffer(ClientsDevice::mixer, &mixed), noError);
    const auto* samples = static_cast<const std::int16_t*>(mixed->buffer);
    heard.insert(heard.end(), samples, samples + 2 * mixed->frameCount);
  }
  EXPECT_EQ(heard, noise + SoundSamples(2 * 441) + noise);
}

TEST_F(Channels, HaveARingAsLongAsTheirRecordSays) {
  constexpr std::int16_t length = 200;
  // The record ends with its queue, so the room is reckoned up to the queue plus 200 commands.
  // Words give it their alignment and start at zero, hence a queue length of zero at the first
  // attempt below.
  std::vector<Word> room((offsetof(SoundChannel, queue) + length * sizeof(ChannelCommand)) /
                         sizeof(Word));
  auto* own = reinterpret_cast<SoundChannel*>(room.data());
  static int calls;
  const auto count = [](SoundChannel*, ChannelCommand* command) {
    // Commands are numbered as they are queued, so this checks that they are called in order, also
    // around the end of the ring.
    EXPECT_EQ(command->longParameter, calls++);
  };
  calls = 0;
  EXPECT_EQ(NewSoundChannel(&own, 0, 0, count), parameterError);
  own->queueLength = length;
  EXPECT_EQ(NewSoundChannel(&own, 2, 0, count), parameterError);
  ASSERT_EQ(NewSoundChannel(&own, 0, 0, count), noError);
  EXPECT_EQ(NewSoundChannel(&own, 0, 0, count), soundChannelBusyError);

  // The wait of one second is taken from the queue at once and holds back the rest, which leaves
  // the ring's 200 places to the callbacks.
  ChannelCommand command = {waitCommand, 2000};
  QueueChannelCommand(own, &command, true);
  for (command = {callbackCommand}; command.longParameter < length; ++command.longParameter)
    ASSERT_EQ(QueueChannelCommand(own, &command, true), noError);
  EXPECT_EQ(QueueChannelCommand(own, &command, true), soundQueueFullError);
  // With false the call waits for a place instead of failing. The loop has left the number at 200,
  // so this is the 201st callback.
  EXPECT_EQ(QueueChannelCommand(own, &command, false), noError);
  EXPECT_EQ(calls, length + 1);
  EXPECT_EQ(DisposeSoundChannel(own, true), noError);
  // The client's memory outlives the channel and can still be read. The cleared state marks the
  // record as closed, and a further command is refused.
  EXPECT_EQ(own->playbackState, nullptr);
  EXPECT_EQ(QueueChannelCommand(own, &command, true), badSoundChannelError);
}

TEST_F(Channels, CannotBeDisposedOfByTheirOwnCallback) {
  SoundChannel* channel = nullptr;
  NewSoundChannel(&channel, 0, 0, [](SoundChannel* self, ChannelCommand*) {
    // The function can capture nothing, so it leaves the error in the channel's own record.
    // Reading it afterwards relies on the disposal having been refused.
    self->userValue = DisposeSoundChannel(self, true);
  });
  const ChannelCommand command = {callbackCommand};
  QueueChannelCommand(channel, &command, false);
  EXPECT_EQ(channel->userValue, notAtInterruptLevelError);
  DisposeSoundChannel(channel, true);
}

TEST_F(Channels, HaveSynthesizersThatAnswerQuestions) {
  const TestChannel one;
  const auto ask = [](std::int16_t synthesizer, ChannelCommand command) {
    EXPECT_EQ(QuerySynthesizer(synthesizer, &command), noError);
    return command;
  };
  // The parameter starts at the opposite of the expected answer, here 0 for 1 and below 1 for 0,
  // so an answer that was never written would be noticed.
  EXPECT_EQ(ask(sampledSynthesizer, {queryInitFlagsCommand, 0, channelForStereo}).shortParameter,
            1);
  EXPECT_EQ(ask(noteSynthesizer, {queryInitFlagsCommand, 1, channelForStereo}).shortParameter, 0);
  EXPECT_EQ(ask(noteSynthesizer, {queryVersionCommand}).longParameter, 0x30000);
  EXPECT_EQ(ask(noteSynthesizer, {queryTotalLoadCommand}).shortParameter, 14);
  ChannelCommand other = {quietCommand};
  EXPECT_EQ(QuerySynthesizer(noteSynthesizer, &other), parameterError);
}

}  // namespace
}  // namespace lumenfold
