// Sound calculated the plain way, sample by sample, to compare results and speed with; and the
// library's converter and mixer in a handy form.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/sound_converter.h>

#include <array>

#include "support/test_sounds.h"

namespace lumenfold {

// Independent sample-by-sample calculations to set beside the library's converter and mixer, which
// two small owner classes open, drive and close. A description from soundFormat opens a
// TestConverter; play makes one for a vector of samples and queues it at the mixer, whose output
// pull or pullAll then reads. The functions in plain keep nothing between calls, but ImaPredictor
// carries its value and index from sample to sample, so one stream must pass through one predictor
// in order.
constexpr SoundBufferDescription soundFormat(FourCharacterCode format, std::uint16_t channels = 1,
                                             std::uint16_t sampleSize = 16,
                                             std::uint16_t hertz = 22050) {
  return {0, format, channels, sampleSize, sampleRateOf(hertz)};
}

class TestConverter {
 public:
  TestConverter(const SoundBufferDescription& from, const SoundBufferDescription& to)
      : error(OpenSoundConverter(&from, &to, &converter_)) {}
  ~TestConverter() {
    if (converter_) CloseSoundConverter(converter_);
  }
  operator SoundConverter() const { return converter_; }

  /// In one call. The room is exact, so that a sanitizer sees a byte too many.
  template <typename Out, typename In>
  std::vector<Out> convert(const std::vector<In>& input, std::size_t packets, std::size_t room) {
    // The call below is not told the room, so it must hold at least the samples that these packets
    // make.
    std::vector<Out> output(room);
    std::uint32_t written = 0, bytes = 0;
    error = ConvertSoundBuffer(converter_, input.data(), static_cast<std::uint32_t>(packets),
                               output.data(), &written, &bytes);
    output.resize(bytes / sizeof(Out));
    return output;
  }

 private:
  // Declared ahead of error because members are initialized in this order: opening the converter
  // for error writes this handle, and a later initializer would set it back to null.
  SoundConverter converter_ = nullptr;

 public:
  ErrorCode error;
};

/// A mixer and the requests of its sources.
class TestMixer {
 public:
  TestMixer(SoundBufferDescription output, std::int32_t framesInPull) {
    output.frameCount = framesInPull;
    // play passes the address of an element of this vector to the mixer. The first 64 requests
    // keep their places; one more would move them all.
    requests.reserve(64);
    OpenSoundMixer(&output, 0, &mixer_);
  }
  ~TestMixer() { CloseSoundMixer(mixer_); }
  operator InstanceReference() const { return mixer_; }

  template <typename Sample>
  std::int32_t play(const std::vector<Sample>& samples, std::uint16_t channels,
                    std::uint16_t left = 0x100, std::uint16_t right = 0x100) {
    SoundBufferDescription sound = soundFormat(
        sizeof(Sample) == 1 ? offsetBinarySound : littleEndianSound, channels, 8 * sizeof(Sample));
    sound.frameCount = static_cast<std::int32_t>(samples.size() / channels);
    // Only a pointer goes into the description, so the caller's vector must stay alive and
    // unchanged in size while the mixer may read it.
    sound.buffer = samples.data();
    return play({.description = sound, .leftVolume = left, .rightVolume = right});
  }
  std::int32_t play(const SourceBufferRequest& request) {
    SoundAddSource(mixer_, &sources.emplace_back());
    return SoundSetSourceBuffer(mixer_, sources.back(), &requests.emplace_back(request), 0);
  }

  const SoundBufferDescription& pull() const {
    SoundBufferDescription* mixed = nullptr;
    SoundNextBuffer(mixer_, &mixed);
    return *mixed;
  }
  template <typename Sample>
  std::vector<Sample> pullAll() const {
    std::vector<Sample> all;
    // Each buffer is copied before the next pull, and the first one without frames ends the loop.
    // Sample must fit the output format, as the buffer is merely cast.
    for (const SoundBufferDescription* mixed; (mixed = &pull())->frameCount > 0;) {
      const auto* samples = static_cast<const Sample*>(mixed->buffer);
      all.insert(all.end(), samples, samples + mixed->frameCount * mixed->channelCount);
    }
    return all;
  }

  std::vector<SoundSourceId> sources;
  std::vector<SourceBufferRequest> requests;

 private:
  InstanceReference mixer_ = 0;
};

namespace plain {

inline std::int16_t clampedSample(int value) {
  return static_cast<std::int16_t>(std::clamp(value, -32768, 32767));
}

struct MixedSource {
  SoundSamples samples;
  std::uint16_t channels, left, right;
};

inline void mix(const std::vector<MixedSource>& sources, SoundSamples& stereo) {
  for (std::size_t frame = 0; frame < stereo.size() / 2; ++frame) {
    int left = 0, right = 0;
    for (const MixedSource& source : sources) {
      // A source that has ended adds nothing, while the longer ones play on.
      if (frame * source.channels >= source.samples.size()) continue;
      // Volumes count in 256ths, so 0x80 turns 1001 into 500. Even 65535 times -32768 still fits
      // an int.
      left += source.left * source.samples[frame * source.channels] >> 8;
      // The last channel of the frame is the right one: for frame 2 that is sample 5 in stereo,
      // and in mono sample 2, the same as on the left.
      right += source.right * source.samples[(frame + 1) * source.channels - 1] >> 8;
    }
    // Clamped only after all sources are added: 30000 + 30000 - 30000 stays 30000, where clamping
    // on the way would give 2767.
    stereo[2 * frame] = clampedSample(left);
    stereo[2 * frame + 1] = clampedSample(right);
  }
}

// Input frames for each output frame, in 16.16 fixed point and rounded down: 22050 to 44100 gives
// 0x8000. The target rate must not be zero.
inline std::uint64_t rateStep(std::uint64_t fromHertz, std::uint64_t toHertz) {
  return (fromHertz << 16) / toHertz;
}

/// Linear, one frame late; a whole step takes frames as they are. Answers the samples written.
template <typename Sample>
std::size_t resample(const std::vector<Sample>& in, std::size_t channels, std::uint64_t step,
                     Sample* out) {
  std::size_t count = 0;
  // The upper bits of place choose the frame and the lower 16 the way from the frame before it.
  // With a step of 0x8000, mono 0, 100, 200 becomes 0, 0, 0, 50, 100, 150.
  for (std::uint64_t place = 0; (place >> 16) * channels < in.size(); place += step) {
    const std::size_t at = (place >> 16) * channels,
                      before = at == 0 || step % 65536 == 0 ? at : at - channels;
    // The product needs 64 bits: a difference of up to 65535 times a fraction of up to 65535
    // overflows an int.
    for (std::size_t i = 0; i < channels; ++i)
      out[count++] = static_cast<Sample>(
          in[before + i] + ((in[at + i] - in[before + i]) * std::int64_t(place & 0xFFFF) >> 16));
  }
  return count;
}

// The code is stored inverted. 0xFF has size 0, and 0x00 gives ((30 + 33) << 7) - 33 = 8031, so
// -32124.
inline std::int16_t fromMuLaw(std::uint8_t code) {
  const int bits = ~code, size = ((2 * (bits & 15) + 33) << (bits >> 4 & 7)) - 33;
  return static_cast<std::int16_t>(bits & 0x80 ? -4 * size : 4 * size);
}

inline std::uint8_t toMuLaw(int sample) {
  // The limit keeps the sum at 32767 or less, so the exponent stays within 7. The added 132 is the
  // 33 of fromMuLaw at four times the scale.
  const int size = std::min(std::abs(sample), 32635) + 132;
  int exponent = 0;
  while (size >> exponent >= 256) ++exponent;
  // For 1000 the size is 1132, the exponent 3 and the low bits 1, so 0x31 is inverted to 0xCE,
  // which decodes to 988.
  const int code =
      ~((sample < 0 ? 0x80 : 0) | exponent << 4 | (size >> (exponent + 3) & 15)) & 0xFF;
  // The loudest negative samples would get code 0; they get 2 instead, which decodes to -30076.
  return static_cast<std::uint8_t>(code == 0 ? 2 : code);
}

inline std::int16_t fromALaw(std::uint8_t code) {
  // Here a set top bit means positive, unlike in mu-law. Nothing decodes to zero: 0xD5 gives 8 and
  // 0x55 gives -8.
  const int bits = code ^ 0x55, exponent = bits >> 4 & 7, place = 2 * (bits & 15) + 1;
  const int size = exponent == 0 ? place : (place + 32) << (exponent - 1);
  return static_cast<std::int16_t>(bits & 0x80 ? 8 * size : -8 * size);
}

inline std::uint8_t toALaw(int sample) {
  const int size = std::min(std::abs(sample), 32767);
  int exponent = 0;
  while (size >> exponent >= 256) ++exponent;
  // Exponents 0 and 1 share one step of 16. For 1000 the exponent is 2 and the place 15, so 0xAF
  // becomes 0xFA, which decodes to 1008.
  const int place = size >> (std::max(exponent, 1) + 3) & 15;
  return static_cast<std::uint8_t>(((sample < 0 ? 0 : 0x80) | exponent << 4 | place) ^ 0x55);
}

struct ImaPredictor {
  static constexpr int steps[] = {
      7,     8,     9,     10,    11,    12,    13,    14,    16,    17,    19,   21,    23,
      25,    28,    31,    34,    37,    41,    45,    50,    55,    60,    66,   73,    80,
      88,    97,    107,   118,   130,   143,   157,   173,   190,   209,   230,  253,   279,
      307,   337,   371,   408,   449,   494,   544,   598,   658,   724,   796,  876,   963,
      1060,  1166,  1282,  1411,  1552,  1707,  1878,  2066,  2272,  2499,  2749, 3024,  3327,
      3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845,  8630,  9493, 10442, 11487,
      12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
  int value = 0, index = 0;

  std::int16_t decode(int code) {
    const int step = steps[index];
    // Each part is rounded down by itself: at step 7, code 7 gives 0 + 7 + 3 + 1 = 11.
    const int size =
        step / 8 + (code >> 2 & 1) * step + (code >> 1 & 1) * (step / 2) + (code & 1) * (step / 4);
    value = clampedSample(code & 8 ? value - size : value + size);
    // Codes with the 4 bit raise the index by 2, 4, 6 or 8, the others lower it by one; the clamp
    // keeps it inside the table.
    index = std::clamp(index + (code & 4 ? 2 * (code & 3) + 2 : -1), 0, 88);
    return static_cast<std::int16_t>(value);
  }

  int encode(int sample) {
    int code = sample < value ? 8 : 0, rest = std::abs(sample - value);
    // Takes the largest part that still fits, then halves it. From a fresh predictor, 10 takes 7
    // and 3, which is code 6.
    for (int bit = 4, step = steps[index]; bit > 0; bit /= 2, step /= 2) {
      if (rest < step) continue;
      code |= bit;
      rest -= step;
    }
    // Moves the predictor by the decoded value, not the true sample, so that the encoder stays in
    // step with a decoder.
    decode(code);
    return code;
  }
};

/// Both: mono packets, from a silent start.
inline void decodeIma(const SoundBytes& packets, std::int16_t* out) {
  ImaPredictor predictor;
  // Two header bytes, then 64 codes, the low half of a byte first. The headers are skipped: the
  // predictor runs on from packet to packet.
  for (std::size_t packet = 0; packet < packets.size(); packet += 34)
    for (std::size_t i = 0; i < 64; ++i)
      *out++ = predictor.decode(packets[packet + 2 + i / 2] >> i % 2 * 4 & 15);
}
inline void encodeIma(const SoundSamples& samples, std::uint8_t* out) {
  ImaPredictor predictor;
  for (std::size_t at = 0; at < samples.size(); at += 2) {
    // The header holds the top nine bits of the value and, below them, the index, which at 88 or
    // less fits in seven bits. The count of samples must be even.
    if (at % 64 == 0) {
      *out++ = static_cast<std::uint8_t>(predictor.value >> 8);
      *out++ = static_cast<std::uint8_t>((predictor.value & 0x80) | predictor.index);
    }
    // A statement of its own, because the operands of | have no fixed order and the earlier sample
    // must move the predictor first.
    const int earlier = predictor.encode(samples[at]);
    *out++ = static_cast<std::uint8_t>(predictor.encode(samples[at + 1]) << 4 | earlier);
  }
}

inline constexpr std::array<std::array<std::int16_t, 2>, 7> adpcmCoefficients = {
    {{256, 0}, {512, -256}, {0, 0}, {192, 64}, {240, 0}, {460, -208}, {392, -232}}};

/// Mono blocks of 256 bytes.
inline void decodeMsAdpcm(const SoundBytes& blocks, std::int16_t* out) {
  static constexpr int adaptation[] = {230, 230, 230, 230, 307, 409, 512, 614,
                                       768, 614, 512, 409, 307, 230, 230, 230};
  // Seven header bytes and 249 of codes make 500 samples a block. The loop ends only on an exact
  // multiple of 256 bytes, and the first byte must be below 7 to index the coefficients.
  for (const std::uint8_t* block = blocks.data(); block != blocks.data() + blocks.size();
       block += 256) {
    const auto [first, second] = adpcmCoefficients[block[0]];
    int delta = block[1] | block[2] << 8;
    *out++ = static_cast<std::int16_t>(block[5] | block[6] << 8);
    *out++ = static_cast<std::int16_t>(block[3] | block[4] << 8);
    for (int i = 0; i < 498; ++i, ++out) {
      // The high half comes first. As a signed step, code 15 is -1; as an index into adaptation it
      // stays 15.
      const int code = block[7 + i / 2] >> (i % 2 ? 0 : 4) & 15;
      *out = clampedSample(((out[-1] * first + out[-2] * second) >> 8) +
                           (code - (code & 8) * 2) * delta);
      delta = std::max(adaptation[code] * delta >> 8, 16);
    }
  }
}

/// Blocks of MS ADPCM whose codes are mostly small, as those of real sound are.
inline SoundBytes someMsAdpcm(std::size_t blockBytes, std::size_t channels, std::size_t count) {
  std::mt19937 random(7);
  std::normal_distribution<double> spread(0, 2.4);
  const auto code = [&] { return std::clamp<long>(std::lrint(spread(random)), -8, 7) & 15; };
  SoundBytes blocks(blockBytes * count);
  for (std::size_t at = 0; at < blocks.size(); ++at) {
    const std::size_t i = at % blockBytes;
    // The high byte of each delta is set to 1, which keeps deltas between 256 and 511. For i below
    // channels the subtraction wraps, but the choice below tests that case first.
    const bool isDeltasTop = i < 3 * channels && (i - channels) % 2 == 1;
    blocks[at] = static_cast<std::uint8_t>(i < channels       ? random() % 7
                                           : isDeltasTop      ? 1
                                           : i < 7 * channels ? random()
                                                              : code() << 4 | code());
  }
  return blocks;
}

}  // namespace plain
}  // namespace lumenfold
