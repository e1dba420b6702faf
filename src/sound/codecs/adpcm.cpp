/*
 * Encodes and decodes IMA 4:1 packets and decodes MS ADPCM blocks. IMA keeps a predictor and a
 * step index for each channel in a state that the caller passes from call to call. Encoder and
 * decoder both move it through decodeCode, which keeps them in step. An MS ADPCM block instead
 * carries its starting values in its own header, so nothing outlives the call. Samples of several
 * channels are interleaved, and strides lead from one sample of a channel to its next.
 */
#include "sound/codecs/adpcm.h"

#include <algorithm>
#include <cstdlib>

namespace lumenfold::sample_coding {
namespace {

int clamped(int sample) { return std::min(std::max(sample, -32768), 32767); }

// ---- IMA 4:1 -----------------------------------------------------------------------------------

constexpr std::array<std::int16_t, 89> imaSteps = {
    7,     8,     9,     10,    11,    12,    13,    14,    16,    17,    19,   21,    23,
    25,    28,    31,    34,    37,    41,    45,    50,    55,    60,    66,   73,    80,
    88,    97,    107,   118,   130,   143,   157,   173,   190,   209,   230,  253,   279,
    307,   337,   371,   408,   449,   494,   544,   598,   658,   724,   796,  876,   963,
    1060,  1166,  1282,  1411,  1552,  1707,  1878,  2066,  2272,  2499,  2749, 3024,  3327,
    3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845,  8630,  9493, 10442, 11487,
    12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
constexpr int lastStepIndex = imaSteps.size() - 1;
constexpr int predictorBits = 0xFF80, indexBits = 0x7F, imaSign = 8, imaHeaderBytes = 2;

/// What a code does at a step index.
struct ImaMove {
  std::int32_t difference, nextIndex;
};
// All 89 * 16 moves are worked out at compile time, so a code costs one lookup. At index 0 the
// step is 7: code 7 adds 0 + 7 + 3 + 1 = 11 and moves to index 8, while code 15 subtracts 11. The
// clamp keeps nextIndex usable as the next row.
constexpr auto imaMoves = [] {
  constexpr int indexChanges[] = {-1, -1, -1, -1, 2, 4, 6, 8};
  std::array<std::array<ImaMove, 16>, imaSteps.size()> moves = {};
  for (int index = 0; index <= lastStepIndex; ++index) {
    for (int code = 0; code < 16; ++code) {
      const int step = imaSteps[index];
      const int size = (step >> 3) + (code & 4 ? step : 0) + (code & 2 ? step >> 1 : 0) +
                       (code & 1 ? step >> 2 : 0);
      moves[index][code] = {code & imaSign ? -size : size,
                            std::clamp(index + indexChanges[code & 7], 0, lastStepIndex)};
    }
  }
  return moves;
}();

int decodeCode(ImaChannel& channel, int code) {
  const ImaMove move = imaMoves[channel.stepIndex][code];
  channel = {clamped(channel.predictor + move.difference), move.nextIndex};
  return channel.predictor;
}

// Picks the code by taking off the step, its half and its quarter wherever they fit. From
// predictor 0 at step 7, sample 10 leaves 3, then 0, which gives code 6; decoding that adds 7 + 3
// and lands on 10.
int encodeSample(ImaChannel& channel, int sample) {
  int rest = std::abs(sample - channel.predictor), code = sample < channel.predictor ? imaSign : 0;
  for (int bit = 4, step = imaSteps[channel.stepIndex]; bit > 0; bit >>= 1, step >>= 1) {
    // All ones or zero, so it serves as a mask in place of a branch.
    const int fits = -(rest >= step);
    code |= bit & fits;
    rest -= step & fits;
  }
  // The predictor must follow what a decoder will reconstruct, not the true sample, or errors
  // would pile up.
  decodeCode(channel, code);
  return code;
}

void encodePacket(const std::uint8_t* words, int stride, ImaChannel& state, std::uint8_t* out) {
  ImaChannel channel = state;  // stays in registers
  // The header holds the state before the packet's first code. It loses the predictor's lower
  // seven bits, but encoding goes on from the full value.
  const int header = (channel.predictor & predictorBits) | channel.stepIndex;
  out[0] = static_cast<std::uint8_t>(header >> 8);
  out[1] = static_cast<std::uint8_t>(header);
  for (int i = imaHeaderBytes; i < imaPacketBytes; ++i, words += 2 * stride) {
    // The earlier sample needs its own statement: each call changes the channel that the next one
    // starts from.
    const int earlier = encodeSample(channel, loadWord(words));
    out[i] =
        static_cast<std::uint8_t>(encodeSample(channel, loadWord(words + stride)) << 4 | earlier);
  }
  state = channel;
}

/// The running predictor is finer than a header's, and stays if the header could come from it.
void followHeader(ImaChannel& channel, const std::uint8_t* packet) {
  const ImaChannel stored = {
      static_cast<std::int16_t>((packet[0] << 8 | packet[1]) & predictorBits),
      std::min(packet[1] & indexBits, lastStepIndex)};
  // Cutting off seven bits lowers a predictor by at most 127. A running 1000 is stored as 896, 104
  // less, so it stays; a larger gap or another index takes over the stored state.
  if (stored.stepIndex != channel.stepIndex || std::abs(stored.predictor - channel.predictor) > 127)
    channel = stored;
}

template <int SampleBytes>
void decodePacket(const std::uint8_t* packet, ImaChannel& state, std::uint8_t* out, int stride) {
  ImaChannel channel = state;
  for (int i = imaHeaderBytes; i < imaPacketBytes; ++i, out += 2 * stride) {
    const int codes = packet[i];
    storeSample<SampleBytes>(out, decodeCode(channel, codes & 0xF));
    storeSample<SampleBytes>(out + stride, decodeCode(channel, codes >> 4));
  }
  state = channel;
}

// ---- MS ADPCM ----------------------------------------------------------------------------------

struct MsAdpcmChannel {
  int coefficient1, coefficient2, delta, sample1, sample2;  // sample 1 is the later

  std::int16_t decode(int code) {
    static constexpr int adaptation[] = {230, 230, 230, 230, 307, 409, 512, 614,
                                         768, 614, 512, 409, 307, 230, 230, 230};
    constexpr int smallestDelta = 16, largestDelta = 0x7FFFFFFF / 768;
    // Coefficients are in 256ths: the pair 512, -256 predicts twice the later sample minus the
    // earlier. Two products of 16-bit numbers can add up to more than an int holds, hence 64 bits.
    const auto predicted = static_cast<int>(
        (std::int64_t{sample1} * coefficient1 + std::int64_t{sample2} * coefficient2) >> 8);
    sample2 = sample1;
    // The exclusive or and subtraction extend the sign of four bits: 7 stays 7, 8 becomes -8 and
    // 15 becomes -1. This uses the old delta, so it must come before the update. With delta 16,
    // code 7 adds 112, and delta becomes 614 * 16 >> 8 = 38.
    sample1 = predicted + ((code ^ 8) - 8) * delta;
    delta = std::max(adaptation[code] * delta >> 8, smallestDelta);
    // As a branch, the limits stay out of the way from one sample to the next.
    if (sample1 != static_cast<std::int16_t>(sample1) || delta > largestDelta) [[unlikely]] {
      sample1 = clamped(sample1);
      // 768 is the largest adaptation, so under this limit the next product still fits an int.
      delta = std::min(delta, largestDelta);
    }
    return static_cast<std::int16_t>(sample1);
  }
};

int littleEndianWord(const std::uint8_t* at) {
  return static_cast<std::int16_t>(at[1] << 8 | at[0]);
}

/// Answers how many samples it has written.
template <int Channels>
int decodeBlock(Bytes block, const MsAdpcmFormat& format, std::int16_t* out) {
  constexpr std::size_t headerBytes = MsAdpcmFormat::headerBytes * Channels;
  if (block.size() < headerBytes) return 0;
  MsAdpcmChannel channels[Channels];
  for (int i = 0; i < Channels; ++i) {
    // The index comes from the block and must name a pair in use. Answering 0 also makes the
    // caller silence what an earlier channel has already written.
    if (block[i] >= format.coefficientCount) return 0;
    const auto field = [&](int n) {
      // A field's values for all channels lie side by side. In stereo, field 1 starts at byte 2 *
      // 3 = 6, with the second channel's at 8.
      return littleEndianWord(&block[Channels * (1 + 2 * n) + 2 * i]);
    };
    const auto [first, second] = format.coefficients[block[i]];
    channels[i] = {first, second, field(0), field(1), field(2)};
    out[i] = static_cast<std::int16_t>(channels[i].sample2);
    out[Channels + i] = static_cast<std::int16_t>(channels[i].sample1);
  }
  const std::uint8_t* codes = block.data() + headerBytes;
  int done = MsAdpcmFormat::headerFrames * Channels;
  // The shorter of format and data decides. A mono block of 256 bytes has 249 after its header,
  // which makes 2 + 498 = 500 samples.
  const auto count = static_cast<int>(std::min<std::size_t>(
      format.blockFrames * Channels, done + 2 * (block.size() - headerBytes)));
  for (; done + 1 < count; done += 2, ++codes) {
    out[done] = channels[0].decode(*codes >> 4);
    // In mono this is channel 0 again, so the low nibble continues from the high one; in stereo it
    // is the right channel.
    out[done + 1] = channels[Channels - 1].decode(*codes & 0xF);
  }
  // Only mono can have an odd count left; the last low nibble is then padding.
  if (done < count) out[done++] = channels[0].decode(*codes >> 4);
  return done;
}

}  // namespace

void encodeIma(Bytes words, int channels, ImaState& state, std::uint8_t* out) {
  const std::size_t blockBytes = 2 * imaPacketFrames * static_cast<std::size_t>(channels);
  // Words that don't fill a packet for each channel are left unencoded.
  for (; words.size() >= blockBytes; words = words.subspan(blockBytes))
    for (int i = 0; i < channels; ++i, out += imaPacketBytes)
      encodePacket(words.data() + 2 * i, 2 * channels, state[i], out);
}

void decodeIma(Bytes packets, Layout layout, ImaState& state, std::uint8_t* out) {
  const auto [channels, sampleBytes] = layout;
  const auto decode = sampleBytes == 1 ? decodePacket<1> : decodePacket<2>;
  const std::size_t blockBytes = imaPacketBytes * static_cast<std::size_t>(channels);
  for (; packets.size() >= blockBytes; packets = packets.subspan(blockBytes)) {
    for (int i = 0; i < channels; ++i) {
      const std::uint8_t* packet = &packets[i * imaPacketBytes];
      // Must come before decoding, which starts from the state and never looks at the header.
      followHeader(state[i], packet);
      decode(packet, state[i], out + i * sampleBytes, channels * sampleBytes);
    }
    out += imaPacketFrames * channels * sampleBytes;
  }
}

void decodeMsAdpcmBlock(Bytes block, const MsAdpcmFormat& format, int channels, std::int16_t* out) {
  const int written = (channels == 1 ? decodeBlock<1> : decodeBlock<2>)(block, format, out);
  // The buffer needs room for all frames of the format, however short the block is.
  std::fill(out + written, out + format.blockFrames * channels, 0);
}

}  // namespace lumenfold::sample_coding
