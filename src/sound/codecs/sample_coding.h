// How samples are stored: plain numbers of several widths, and the two laws of G.711. Nothing here
// knows of the library. Decoded samples are 8-bit offset binary or 16-bit signed in host order, at
// any address; the output has room for as many samples as the input holds.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

namespace lumenfold::sample_coding {

using Bytes = std::span<const std::uint8_t>;

/// Of decoded samples. Channels are interleaved.
struct Layout {
  int channels, sampleBytes;
};

inline std::int16_t loadWord(const std::uint8_t* at) {
  std::int16_t sample;
  std::memcpy(&sample, at, sizeof sample);
  return sample;
}

/// A 16-bit value as a sample of so many bytes.
template <int SampleBytes>
void storeSample(std::uint8_t* at, int value) {
  const auto sample = static_cast<std::int16_t>(value);
  if constexpr (SampleBytes == 1)
    *at = static_cast<std::uint8_t>(sample >> 8 ^ 0x80);
  else
    std::memcpy(at, &sample, sizeof sample);
}

void swapWords(Bytes words, std::uint8_t* out);

/// Integers of three or four bytes, whose lower bytes repeat the upper ones.
struct IntegerForm {
  int bytes;
  bool littleEndian;
};
void encodeIntegers(Bytes samples, int sampleBytes, IntegerForm, std::uint8_t* out);
void decodeIntegers(Bytes integers, IntegerForm, int sampleBytes, std::uint8_t* out);

enum class Law { a, mu };
void encodeLaw(Bytes words, Law, std::uint8_t* out);
void decodeLaw(Bytes codes, Law, int sampleBytes, std::uint8_t* out);

/// Between 8 and 16 bits. Where the formats differ, 8-bit input changes its sign convention and
/// 16-bit input that stays so its byte order. What is narrowed becomes offset binary.
struct FormatChange {
  Layout from;
  int toSampleBytes;
  bool formatsDiffer, backwards;
};
void convertSampleFormat(Bytes samples, const FormatChange&, std::uint8_t* out);

}  // namespace lumenfold::sample_coding
