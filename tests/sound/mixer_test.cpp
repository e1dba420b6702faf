/*
 * Tests the mixer, the conversion chains and the sound clock by exact output where possible. Most
 * mixer tests play sources into a TestMixer, pull blocks until it runs dry, and compare the
 * samples with a plain reference or with values worked out by hand. Chains are built and pulled
 * directly, without a mixer. Tests that depend on time stop the platform's clock first and move it
 * themselves, so their results do not vary with the speed of the machine. Replaced allocation
 * operators let one test count the allocations made while mixing.
 */
#include <gtest/gtest.h>
#include <lumenfold/platform/processor.h>
#include <lumenfold/time_bases.h>

#include "support/plain_sound.h"

// The count is kept per thread, so allocations on other threads do not disturb a test that reads
// it.
static thread_local int allocations = 0;
void* operator new(std::size_t size) { return ++allocations, std::malloc(size); }
// Forwarding to the ordinary operator counts such an allocation once and keeps it on malloc, which
// the replaced deletes rely on when they call free.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept { return operator new(size); }
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }

namespace lumenfold {
namespace {

// Left out, the width is 16 bits and the rate 22,050 Hz; the expected lengths below build on both.
constexpr auto stereoWords = soundFormat(littleEndianSound, 2);
constexpr auto monoBytes = soundFormat(offsetBinarySound, 1, 8);
constexpr auto stereoBytes = soundFormat(offsetBinarySound, 2, 8);

// The request holds a pointer to the samples, so data must stay alive until the source has been
// pulled dry or stopped.
SourceBufferRequest requestFor(SoundBufferDescription format, const void* data,
                               std::size_t frames) {
  format.buffer = data;
  format.frameCount = static_cast<std::int32_t>(frames);
  return {.description = format};
}

// Runs the same mix at every vector level, since each must agree with the plain reference to the
// last bit.
TEST(Mixer, AddsAnyNumberOf16BitSourcesAndClampsOnce) {
  for (const auto vectors : platform::allVectors) {
    const platform::VectorLimit limit(vectors);
    for (const unsigned count : {1, 2, 5, 23}) {
      std::vector<plain::MixedSource> sources;
      for (unsigned i = 0; i < count; ++i) {
        // Even sources are stereo and odd ones mono. They get shorter by 97 frames each, so they
        // end at different places inside the 701-frame pulls. Volume 256 is unity: the first
        // source's left side, at 300, is amplified, and its right side is silent.
        const auto channels = static_cast<std::uint16_t>(2 - i % 2);
        sources.push_back({soundNoise(channels * (2500 - 97 * i), i), channels,
                           static_cast<std::uint16_t>(300 - 13 * i),
                           static_cast<std::uint16_t>(11 * i)});
      }
      TestMixer mixer(stereoWords, 701);
      for (const auto& source : sources)
        mixer.play(source.samples, source.channels, source.left, source.right);
      // The first source is the longest, so its 2,500 stereo frames are the length of the whole
      // mix.
      SoundSamples expected(2 * 2500);
      plain::mix(sources, expected);
      EXPECT_EQ(mixer.pullAll<std::int16_t>(), expected) << count;
    }
  }
}

// A single source that already has the output's format is passed on without a copy, which the
// comparison of pointers proves. The mixer must therefore stop showing the samples as soon as the
// source is stopped, because their owner may free them.
TEST(Mixer, HandsALoneSourceOnUntilItIsStopped) {
  const SoundSamples noise = soundNoise(2 * 1000);
  TestMixer mixer(stereoWords, 300);
  mixer.play(noise, 2);
  mixer.requests[0].completion = [](SourceBufferRequest** request) {
    (*request)->userValue = (*request)->result;
    return false;
  };
  EXPECT_EQ(mixer.pull().buffer, noise.data());
  SoundPauseSources(mixer, 1, mixer.sources.data());
  EXPECT_EQ(mixer.pull().frameCount, 0);
  SoundStartSources(mixer, 1, mixer.sources.data());
  const SoundBufferDescription& second = mixer.pull();
  // Pausing loses nothing: the first pull took 300 stereo frames, so the next begins at sample
  // 600.
  EXPECT_EQ(second.buffer, &noise[600]);
  EXPECT_EQ(SoundStopSources(mixer, 1, mixer.sources.data()), noError);
  // second refers to the description that the mixer returned, so stopping has to empty it in
  // place.
  EXPECT_EQ(second.frameCount, 0);  // the samples may be gone now
  EXPECT_EQ(mixer.requests[0].userValue, soundStoppedError);
  EXPECT_EQ(SoundRemoveSource(mixer, mixer.sources[0]), noError);
  EXPECT_EQ(SoundStartSources(mixer, 1, mixer.sources.data()), badSoundChannelError);
}

// Feeds in each byte value once, with volume 0x80 for half on the left and 0x180 for one and a
// half on the right. Silence is 128 and results round down: 255 gives 63.5 + 128, so 191, on the
// left, and 318, clamped to 255, on the right.
TEST(Mixer, ScalesOne8BitSourceByItsTables) {
  SoundBytes all, expected;
  for (int i = 0; i < 256; ++i) {
    all.push_back(static_cast<std::uint8_t>(i));
    for (const double volume : {0.5, 1.5})
      expected.push_back(
          static_cast<std::uint8_t>(std::clamp(std::floor((i - 128) * volume) + 128, 0., 255.)));
  }
  TestMixer mixer(stereoBytes, 100);
  mixer.play(all, 1, 0x80, 0x180);
  EXPECT_EQ(mixer.pullAll<std::uint8_t>(), expected);
}

TEST(Mixer, LimitsTwoToFour8BitSourcesAlongOneCurve) {
  // The first number is the sum of the sources in sixteenths of its range, the second the byte
  // that comes out. For two sources, 8 stands for a sum of 256, both silent, and gives 128.
  const std::pair<int, int> points[] = {{0, 0},    {2, 1},    {3, 4},    {4, 13},   {5, 34},
                                        {6, 64},   {7, 96},   {8, 128},  {9, 159},  {10, 191},
                                        {11, 221}, {12, 242}, {13, 251}, {14, 254}, {15, 255}};
  for (const int count : {2, 3, 4}) {
    std::vector<SoundBytes> sources(count);  // their sum counts upwards; the last is stereo
    // Dividing sum + i by count spreads the sum over the sources without losing the remainder: a
    // sum of 5 becomes 2 and 3. The position in the output is thus the sum itself.
    for (int sum = 0; sum <= 255 * count; ++sum)
      for (int i = 0; i < count; ++i)
        sources[i].insert(sources[i].end(), i == count - 1 ? 2 : 1,
                          static_cast<std::uint8_t>((sum + i) / count));
    TestMixer mixer(monoBytes, 500);
    for (int i = 0; i < count; ++i) mixer.play(sources[i], i == count - 1 ? 2 : 1);
    const SoundBytes curve = mixer.pullAll<std::uint8_t>();
    for (const auto& [sixteenths, value] : points)
      EXPECT_EQ(curve.at(sixteenths * count * 16), value);
    EXPECT_TRUE(std::is_sorted(curve.begin(), curve.end()));
    if (count == 2) {
      EXPECT_EQ(SoundBytes(&curve[255], &curve[259]), (SoundBytes{127, 128, 128, 129}));
    }
  }
}

// Covers mixes of four to ten sources. With -1 nobody sounds and the byte must be exactly 0x80;
// otherwise one loud source among silent ones has to lift it past 0x88, wherever it stands in the
// order.
TEST(Mixer, HearsEachOfMany8BitSources) {
  const SoundBytes silent(8, 0x80), loud(8, 0xFF);
  for (const auto [monos, stereos] : {std::array{4, 0}, {0, 4}, {2, 5}, {8, 1}, {5, 5}}) {
    for (int sounding = -1; sounding < monos + stereos; ++sounding) {
      TestMixer mixer(stereoBytes, 4);
      for (int i = 0; i < monos + stereos; ++i)
        mixer.play(i == sounding ? loud : silent, i < monos ? 1 : 2);
      const int mixed = *static_cast<const std::uint8_t*>(mixer.pull().buffer);
      EXPECT_TRUE(sounding < 0 ? mixed == 0x80 : mixed > 0x88)
          << monos << stereos << sounding << ' ' << mixed;
    }
  }
}

// The stereo source ends after one frame, and the mono source must then fill both sides instead of
// changing the layout.
TEST(Mixer, KeepsOneLayoutWhenAStereoSourceEndsAndAddsWordsToBytes) {
  const SoundBytes mono = {0x80, 0x90, 0xA0}, stereo = {0x80, 0x60};
  TestMixer bytes(stereoBytes, 10), words(stereoWords, 10);
  for (TestMixer* mixer : {&bytes, &words}) {
    mixer->play(mono, 1);
    mixer->play(stereo, 2);
  }
  EXPECT_EQ(bytes.pullAll<std::uint8_t>(), (SoundBytes{128, 96, 0x90, 0x90, 0xA0, 0xA0}));
  const SoundSamples ones(4, 1);
  words.play(ones, 1);
  // A byte becomes a word by subtracting 128 and using the result for both halves: 0x60 gives
  // 0xE0E0, or -0x1F20, and the added 1 makes -0x1F1F. The words last one frame longer than the
  // bytes, hence the final pair of ones.
  EXPECT_EQ(words.pullAll<std::int16_t>(),
            (SoundSamples{1, -0x1F1F, 0x1011, 0x1011, 0x2021, 0x2021, 1, 1}));
}

TEST(Mixer, ResamplesAlikeHoweverTheSoundIsCut) {
  // The callback below captures nothing, so it needs the noise to be static.
  static const SoundSamples noise = soundNoise(2 * 5000);
  for (const std::uint16_t hertz : {8000, 11025, 22255, 48000, 65000}) {
    SourceBufferRequest request =
        requestFor(soundFormat(littleEndianSound, 2, 16, hertz), nullptr, 0);
    request.moreData = [](SourceBufferRequest** asked) {
      SourceBufferRequest& self = **asked;
      self.description.buffer = noise.data() + 2 * self.userValue;
      // Hands out pieces of uneven length, 1 frame, then 51, then 151, so cuts fall at many
      // positions of the resampler. At 5,000 frames the length becomes 0, which ends the sound.
      self.description.frameCount =
          static_cast<std::int32_t>(std::min(self.userValue % 7 * 50 + 1, 5000 - self.userValue));
      self.userValue += self.description.frameCount;
      return true;
    };
    TestMixer mixer(stereoWords, 333);
    mixer.play(request);
    // Room enough for the slowest rate: 5,000 frames at 8,000 Hz become about 13,781 frames, or
    // 27,562 samples. The reference then returns the true length.
    SoundSamples expected(30000);
    expected.resize(plain::resample(noise, 2, plain::rateStep(hertz, 22050), expected.data()));
    EXPECT_EQ(mixer.pullAll<std::int16_t>(), expected) << hertz;
  }
}

// One second has passed when the sound is given a start at 1.5 or 0.5 seconds. The early one
// follows half a second of silence; the late one loses its first half, and its last sample still
// comes at the end.
TEST(Mixer, StartsOnTimeOrLeavesOutWhatIsLate) {
  const platform::StoppedClock stopped;
  const SoundSamples noise = soundNoise(2 * 22050);
  for (const int tenths : {5, -5}) {
    TestMixer mixer(stereoWords, 22050);
    SourceBufferRequest request = requestFor(stereoWords, noise.data(), 22050);
    ScaledTime start = {};
    request.description.flags = soundHasStartTime;
    // The request carries the address of start, so the time set later is seen without filling in
    // the request again.
    request.description.reserved = toWord(&start);
    // A start time means nothing without a clock, so the request is refused until the source has
    // been given one.
    EXPECT_EQ(mixer.play(request), noComponentError);
    ASSERT_EQ(SoundSetInfo(mixer, mixer.sources[0], soundClockInfo, 1), noError);
    platform::letTimePass(1000);
    start = {10 + tenths, 10};
    ASSERT_EQ(SoundSetSourceBuffer(mixer, mixer.sources[0], &request, 0), noError);
    const SoundBufferDescription& mixed = mixer.pull();
    ASSERT_EQ(mixed.frameCount, 22050);  // its own clock needs whole pulls
    const auto* frames = static_cast<const platform::StereoFrame*>(mixed.buffer);
    const SoundFrames heard(frames, frames + 22050);
    EXPECT_NEAR(audible(heard).size(), 11025, 1);
    EXPECT_EQ(tenths > 0 ? audible(heard).front().left : audible(heard).back().right,
              tenths > 0 ? noise.front() : noise.back());
  }
}

TEST(Mixer, PutsAFilterBeforeAChainThatIsBuiltAnew) {
  const SoundSamples words = {1, 2, 3, 4};
  const SoundBytes codes = {0xFF, 0xFE};
  TestMixer mixer(stereoWords, 10);
  mixer.play(words, 2);
  const PreMixFilter inverter = {{soundDecompressorType, "nvrt"_4cc}};
  const auto insert = [&] {
    return SoundSetInfo(mixer, mixer.sources[0], soundPreMixFilterInfo, toWord(&inverter));
  };
  // A filter cannot be put in while the source is still playing; once the mixer is pulled dry, the
  // same call succeeds.
  EXPECT_EQ(insert(), soundChannelBusyError);
  mixer.pullAll<std::int16_t>();
  ASSERT_EQ(insert(), noError);
  SourceBufferRequest request = requestFor(soundFormat(muLawSound, 2), codes.data(), 1);
  ASSERT_EQ(SoundSetSourceBuffer(mixer, mixer.sources[0], &request, 0), noError);
  // The mu-law codes 0xFF and 0xFE decode to 0 and 8, and the filter inverts their bits to -1 and
  // -9. It has survived the change of format and works on decoded samples.
  EXPECT_EQ(mixer.pullAll<std::int16_t>(), (SoundSamples{~0, ~8}));
}

TEST(Mixer, LeavesRatesVolumesAndLengthsAloneWhenAsked) {
  const SoundSamples noise = soundNoise(2 * 100);
  SoundBufferDescription output = soundFormat(littleEndianSound, 2, 16, 8000);
  // With these flags the source comes through untouched: a volume of 1 does not silence it, 100
  // frames are returned although 1,000 were asked for, and the rate stays 22,050 Hz in an 8,000 Hz
  // mixer.
  output.flags = mixWithoutRateConversion | mixWithoutVolumes | mixInAnyLengths;
  TestMixer untouched(output, 1000);
  untouched.play(noise, 2, 1, 1);
  const SoundBufferDescription& mixed = untouched.pull();
  EXPECT_EQ(mixed.buffer, noise.data());
  EXPECT_EQ(mixed.frameCount, 100);
  EXPECT_EQ(mixed.sampleRate, sampleRateOf(22050));

  TestMixer faster(stereoWords, 1000);
  faster.play(noise, 2);
  SoundSetInfo(faster, faster.sources[0], soundSampleRateInfo, sampleRateOf(44100));
  // Setting twice the mixer's rate on the source makes 200 frames of its 100.
  EXPECT_EQ(faster.pull().frameCount, 200);
}

TEST(Mixer, AllocatesNothingInAPull) {
  const SoundBytes data = reinterpreted<std::uint8_t>(soundNoise(20000));
  TestMixer mixer(stereoWords, 256);
  for (const auto& format :
       {soundFormat(imaSound, 2, 16, 44100), soundFormat(msAdpcmSound),
        soundFormat(bigEndianSound, 1, 8, 8000), soundFormat(aLawSound, 2, 8), monoBytes})
    ASSERT_EQ(mixer.play(requestFor(format, data.data(), 6400)), noError);
  // Opening the sources may allocate, so counting starts after that. The formats are chosen to
  // need decoding, resampling and widening at once.
  allocations = 0;
  int pulls = 0;
  while (mixer.pull().frameCount > 0) ++pulls;
  EXPECT_EQ(allocations, 0);
  // The 8,000 Hz source lasts longest: 6,400 frames become 17,640, which fill 68 pulls of 256 and
  // part of another.
  EXPECT_EQ(pulls, 69);
}

TEST(SoundChains, PlayBackwardsThroughTheFormatConverter) {
  const SoundBytes bytes = {0x00, 0xFF, 0x80, 0x81};
  const SoundSamples words = {32640, -32768, 127, 128};
  const auto reversed = [](SoundBufferDescription from, const void* data,
                           SoundBufferDescription to) {
    from.flags = soundPlaysBackwards;
    to.frameCount = 100;
    // There are four samples in every case, so a stereo source has two frames. Reversal swaps
    // whole frames and leaves left and right in place.
    SourceBufferRequest request = requestFor(from, data, 4 / from.channelCount);
    SoundBufferDescription last = {}, *made = nullptr;
    InstanceReference head = 0;
    EXPECT_EQ(BuildSoundConverterChain(&from, &to, &last, formatConverterStage | soundSourceStage,
                                       &head, 0),
              noError);
    const OwnedInstance chain(head);
    SoundSetSourceBuffer(chain, 0, &request, 0);
    EXPECT_EQ(SoundNextBuffer(chain, &made), noError);
    const auto* first = static_cast<const std::uint8_t*>(made->buffer);
    // The bytes are copied out here because the buffer comes from the chain, which is closed on
    // return.
    return SoundBytes(first, first + made->frameCount * to.channelCount * to.sampleSize / 8);
  };
  EXPECT_EQ(reversed(monoBytes, bytes.data(), monoBytes), (SoundBytes{0x81, 0x80, 0xFF, 0x00}));
  // Narrowing rounds to the nearest byte: 127 stays at 0x80, while 128 goes up to 0x81. Rounding
  // 32,640 up would overflow, so it is held at 0xFF.
  EXPECT_EQ(reversed(stereoWords, words.data(), stereoBytes), (SoundBytes{0x80, 0x81, 0xFF, 0x00}));
  EXPECT_EQ(reinterpreted<std::int16_t>(reversed(stereoBytes, bytes.data(), stereoWords)),
            (SoundSamples{0, 0x101, -32640, 0x7F7F}));
  EXPECT_EQ(reinterpreted<std::int16_t>(reversed(stereoWords, words.data(), stereoWords)),
            (SoundSamples{127, 128, 32640, -32768}));
}

TEST(SoundChains, HaveStagesThatSayWhatTheyDo) {
  const OwnedInstance ima(OpenFirstMatchingInstance(soundDecompressorType, imaSound));
  const OwnedInstance adpcm(OpenFirstMatchingInstance(soundDecompressorType, msAdpcmSound));
  EXPECT_EQ(CanDoRequest(ima, VersionRequest.selector), 0x10002);
  EXPECT_EQ(CanDoRequest(ima, CanDoRequest.selector), 1);
  EXPECT_EQ(CanDoRequest(ima, SoundStartSources.selector), 0);
  EXPECT_EQ(SoundPrepareOutput(ima, 0), badSelectorResult);
  // This stage passes the call on to its source, so it fails without one and succeeds once a
  // source is set, although the stage itself says it does not handle the request. The other
  // decompressor refuses it outright.
  EXPECT_EQ(SoundStartSources(ima, 0, nullptr), badInstanceResult);
  SoundSetSource(ima, 0, OpenFirstMatchingInstance(soundFilterType, "sour"_4cc));
  EXPECT_EQ(SoundStartSources(ima, 0, nullptr), noError);
  EXPECT_EQ(SoundStartSources(adpcm, 0, nullptr), badSelectorResult);
  const auto wide = soundFormat(littleEndianSound, 1, 24);
  SoundBufferDescription* possible = nullptr;
  // The refusal still comes with a proposal, the nearest width the stage offers.
  EXPECT_EQ(SoundProposeFormat(ima, &wide, &possible), parameterError);
  EXPECT_EQ(possible->sampleSize, 16);
  InstanceReference mixer;
  EXPECT_EQ(OpenSoundMixer(&wide, 0, &mixer), badSampleSizeError);
}

TEST(SoundClock, BendsTowardsHardwareThatRunsSlow) {
  const platform::StoppedClock stopped;
  const OwnedInstance clock(OpenFirstMatchingInstance(clockComponentType, soundClockSubtype));
  const auto now = [&] {
    ScaledTime time;
    ClockGetTime(clock, &time);
    return time.value;
  };
  // Returns how many microseconds the clock gained over the nominal length of the blocks. At first
  // it follows the host: 20 blocks of 51 ms gain 20,000. After another 1,200 blocks it must have
  // adopted the pace of the hardware.
  const auto gainedIn = [&](int blocks) {  // a block of 50 ms takes 51
    const std::int64_t before = now();
    for (int i = 0; i < blocks; ++i) {
      platform::putClockForward(51);
      SoundClockSync(clock, 400, sampleRateOf(8000));
    }
    return now() - before - blocks * 50'000;
  };
  SoundClockSync(clock, 0, sampleRateOf(8000));
  EXPECT_NEAR(gainedIn(20), 20'000, 2);
  gainedIn(20 * 60);
  EXPECT_NEAR(gainedIn(200), 0, 100);
  const std::int64_t before = now();
  // Time stands still between the two readings, yet the second is one higher, so no two readings
  // are equal.
  EXPECT_EQ(now(), before + 1);
}

// A block of 100 frames lasts 2,083 1/3 microseconds, and 120 of them exactly 250 ms. Dropping the
// third each time would lose 40,000 microseconds over the 120,000 blocks, far outside the
// tolerance of 100.
TEST(SoundClock, CountsBlocksThatLastNoWholeMicroseconds) {
  const platform::StoppedClock stopped;
  const OwnedInstance clock(OpenFirstMatchingInstance(clockComponentType, soundClockSubtype));
  ScaledTime first, last;
  SoundClockSync(clock, 0, sampleRateOf(48000));
  ClockGetTime(clock, &first);
  for (int i = 0; i < 120 * 1000; ++i) {
    if (i % 120 == 0) platform::putClockForward(250);
    SoundClockSync(clock, 100, sampleRateOf(48000));
  }
  ClockGetTime(clock, &last);
  EXPECT_NEAR(last.value - first.value, 250'000'000, 100);
}

}  // namespace
}  // namespace lumenfold
