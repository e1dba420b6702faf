// Two ways of storing a sample as a 4-bit difference from a prediction.
#pragma once

#include <array>

#include "sound/codecs/sample_coding.h"

namespace lumenfold::sample_coding {

// ---- IMA 4:1 -----------------------------------------------------------------------------------
//
// A packet holds 64 samples of one channel; the channels' packets alternate.
//
//   2 bytes   big-endian: the predictor's upper nine bits, then seven bits of step index
//   32 bytes  codes, the earlier in the low nibble: a sign, and three bits of magnitude

inline constexpr int imaPacketFrames = 64, imaPacketBytes = 34;

struct ImaChannel {
  int predictor = 0, stepIndex = 0;
};
using ImaState = std::array<ImaChannel, 2>;

void encodeIma(Bytes words, int channels, ImaState&, std::uint8_t* out);
/// A header counts only where the state doesn't agree with it: another sound begins there.
void decodeIma(Bytes packets, Layout, ImaState&, std::uint8_t* out);

// ---- MS ADPCM ----------------------------------------------------------------------------------
//
// A block stands alone. Numbers are little-endian, and each field is there for each channel.
//
//   1 byte    which pair of coefficients predicts
//   2 bytes   delta
//   2 bytes   second sample
//   2 bytes   first sample
//   the rest  signed codes, the earlier in the high nibble, channels alternating

struct MsAdpcmFormat {
  using Coefficients = std::array<std::int16_t, 2>;
  static constexpr int mostCoefficients = 32, headerBytes = 7, headerFrames = 2;

  int blockFrames = 500;
  int coefficientCount = 7;
  std::array<Coefficients, mostCoefficients> coefficients = {
      {{256, 0}, {512, -256}, {0, 0}, {192, 64}, {240, 0}, {460, -208}, {392, -232}}};

  static constexpr int bytesFor(int frames, int channels) {
    return headerBytes * channels + ((frames - headerFrames) * channels + 1) / 2;
  }
};

/// Writes all frames of the block: what can't be decoded is silence.
void decodeMsAdpcmBlock(Bytes block, const MsAdpcmFormat&, int channels, std::int16_t* out);

}  // namespace lumenfold::sample_coding
