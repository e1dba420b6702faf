// Converting and mixing sound, each beside a baseline: a copy, or the plain loop of the tests.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include "support/plain_sound.h"

using namespace lumenfold;

// Runs the library's converter and mixer over prepared buffers, and plain loops or memcpy over the
// same amount of data. The library's conversions go through convert, most baselines through
// plainly, and both end in repeat, which holds the timed loop. Inputs shared by several benchmarks
// are built once, before main, and only read afterwards.
static const int started = LibraryInitialize(0);

constexpr auto monoWords = soundFormat(littleEndianSound);
// Divides into 2000 packets of 64 frames for IMA and 256 blocks of 500 for ADPCM, so the divisions
// below leave no remainder.
constexpr std::size_t frames = 128'000;  // whole packets of every format

// ClobberMemory makes the compiler assume that the output is read after each pass; without it,
// stores that the next pass overwrites could be dropped. The baselines first give the output's
// address to DoNotOptimize, so that this covers their buffers too.
template <typename Work>
static void repeat(benchmark::State& state, Work work) {
  for (auto _ : state) {
    work();
    benchmark::ClobberMemory();
  }
}

// The packets are counted in the source format, while the room is in bytes of output. Its default,
// 8 * frames, is 1,024,000 bytes.
template <typename In>
static void convert(benchmark::State& state, const SoundBufferDescription& from,
                    const SoundBufferDescription& to, const std::vector<In>& input,
                    std::size_t packets, std::size_t room = 8 * frames) {
  const TestConverter converter(from, to);
  SoundBytes output(room);
  std::uint32_t written = 0, bytes = 0;
  repeat(state, [&] {
    ConvertSoundBuffer(converter, input.data(), packets, output.data(), &written, &bytes);
  });
  // The loop ignores the converter's result, so a last pass that wrote no bytes is what marks a
  // failure.
  if (bytes == 0) state.SkipWithError("nothing was converted");
}

constexpr std::size_t large = 16 << 20;

static void swapBytesBaseline(benchmark::State& state) {
  SoundBytes input(large, 1), output(large);
  benchmark::DoNotOptimize(output.data());
  repeat(state, [&] { std::memcpy(output.data(), input.data(), large); });
}
static void swapBytes(benchmark::State& state) {
  // A stereo frame of 16-bit samples takes 4 bytes, so 16 MiB are large / 4 = 4,194,304 packets,
  // and the output needs just as many bytes as the input.
  convert(state, soundFormat(bigEndianSound, 2), soundFormat(littleEndianSound, 2),
          SoundBytes(large, 1), large / 4, large);
}
BENCHMARK(swapBytesBaseline);
BENCHMARK(swapBytes);

// The sources differ in their noise and in one of their two levels, which rises from 20 to 160 in
// steps of 20 while the other stays at 50.
static std::vector<plain::MixedSource> eightSources() {
  std::vector<plain::MixedSource> sources;
  for (std::uint16_t i = 1; i <= 8; ++i)
    sources.push_back({soundNoise(2 * 16384, i), 2, static_cast<std::uint16_t>(20 * i), 50});
  return sources;
}
static void mixBaseline(benchmark::State& state) {
  const auto sources = eightSources();
  SoundSamples output(2 * 16384);
  benchmark::DoNotOptimize(output.data());
  repeat(state, [&] { plain::mix(sources, output); });
}
static void mix(benchmark::State& state) {
  const auto sources = eightSources();
  TestMixer mixer(soundFormat(littleEndianSound, 2), 1024);
  for (const auto& source : sources) mixer.play(source.samples, 2, source.left, source.right);
  // A pass pulls until no frames are left, which uses the sources up. Their buffers are therefore
  // set anew each time; otherwise later passes would time only an empty pull.
  repeat(state, [&] {
    for (std::size_t i = 0; i < sources.size(); ++i)
      SoundSetSourceBuffer(mixer, mixer.sources[i], &mixer.requests[i], 0);
    while (mixer.pull().frameCount > 0) continue;
  });
}
BENCHMARK(mixBaseline);
BENCHMARK(mix);

static const SoundSamples noise = soundNoise(frames);
// Any byte is a valid mu-law or A-law code, so noise will do. The 64,000 words give 128,000 codes,
// one for each frame.
static const SoundBytes codes = reinterpreted<std::uint8_t>(soundNoise(frames / 2));
// Must stay below codes, since statics of one file are initialized in order. It takes 2000 packets
// of 34 bytes, the first 68,000 of the 128,000 bytes.
static const SoundBytes imaPackets(codes.begin(), codes.begin() + frames / 64 * 34);
static const SoundBytes adpcmBlocks = plain::someMsAdpcm(256, 1, frames / 500);

// Room for 512,000 samples, as many bytes as convert has by default. Resampling needs the most:
// 64,000 stereo frames from 22050 to 48000 become about 139,320, or some 278,640 samples.
template <typename Loop>
static void plainly(benchmark::State& state, Loop loop) {
  SoundSamples output(4 * frames);
  benchmark::DoNotOptimize(output.data());
  repeat(state, [&] { loop(output.data()); });
}

static void muLawDecodeBaseline(benchmark::State& state) {
  plainly(state, [](std::int16_t* out) {
    std::transform(codes.begin(), codes.end(), out, plain::fromMuLaw);
  });
}
static void muLawDecode(benchmark::State& state) {
  convert(state, soundFormat(muLawSound), monoWords, codes, frames);
}
static void muLawEncodeBaseline(benchmark::State& state) {
  plainly(state, [](std::int16_t* out) {
    // An encoder makes one byte from each sample, so the buffer of words is written as bytes and
    // only its first 128,000 are used.
    std::transform(noise.begin(), noise.end(), reinterpret_cast<std::uint8_t*>(out),
                   plain::toMuLaw);
  });
}
static void muLawEncode(benchmark::State& state) {
  convert(state, monoWords, soundFormat(muLawSound), noise, frames);
}
static void aLawDecodeBaseline(benchmark::State& state) {
  plainly(state, [](std::int16_t* out) {
    std::transform(codes.begin(), codes.end(), out, plain::fromALaw);
  });
}
static void aLawDecode(benchmark::State& state) {
  convert(state, soundFormat(aLawSound), monoWords, codes, frames);
}
static void aLawEncodeBaseline(benchmark::State& state) {
  plainly(state, [](std::int16_t* out) {
    std::transform(noise.begin(), noise.end(), reinterpret_cast<std::uint8_t*>(out), plain::toALaw);
  });
}
static void aLawEncode(benchmark::State& state) {
  convert(state, monoWords, soundFormat(aLawSound), noise, frames);
}
static void imaEncodeBaseline(benchmark::State& state) {
  plainly(state,
          [](std::int16_t* out) { plain::encodeIma(noise, reinterpret_cast<std::uint8_t*>(out)); });
}
static void imaEncode(benchmark::State& state) {
  convert(state, monoWords, soundFormat(imaSound), noise, frames);
}
static void imaDecodeBaseline(benchmark::State& state) {
  plainly(state, [](std::int16_t* out) { plain::decodeIma(imaPackets, out); });
}
static void imaDecode(benchmark::State& state) {
  // Compressed input is counted in packets of 64 frames, so 2000 here, whereas imaEncode passes
  // the number of frames, as linear sound has one frame to a packet.
  convert(state, soundFormat(imaSound), monoWords, imaPackets, frames / 64);
}
static void msAdpcmBaseline(benchmark::State& state) {
  plainly(state, [](std::int16_t* out) { plain::decodeMsAdpcm(adpcmBlocks, out); });
}
static void msAdpcm(benchmark::State& state) {
  convert(state, soundFormat(msAdpcmSound), monoWords, adpcmBlocks, frames / 500);
}
static void rateBaseline(benchmark::State& state) {
  plainly(state,
          [](std::int16_t* out) { plain::resample(noise, 2, plain::rateStep(22050, 48000), out); });
}
static void rate(benchmark::State& state) {
  // The mono noise is read as stereo, two samples to a frame, which halves the number of frames to
  // 64,000. The baseline is told 2 channels for the same reason.
  convert(state, soundFormat(littleEndianSound, 2), soundFormat(littleEndianSound, 2, 16, 48000),
          noise, frames / 2);
}
BENCHMARK(muLawDecodeBaseline);
BENCHMARK(muLawDecode);
BENCHMARK(muLawEncodeBaseline);
BENCHMARK(muLawEncode);
BENCHMARK(aLawDecodeBaseline);
BENCHMARK(aLawDecode);
BENCHMARK(aLawEncodeBaseline);
BENCHMARK(aLawEncode);
BENCHMARK(imaEncodeBaseline);
BENCHMARK(imaEncode);
BENCHMARK(imaDecodeBaseline);
BENCHMARK(imaDecode);
BENCHMARK(msAdpcmBaseline);
BENCHMARK(msAdpcm);
BENCHMARK(rateBaseline);
BENCHMARK(rate);
