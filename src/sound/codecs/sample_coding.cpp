/*
 * Converts buffers of samples between byte orders, to and from 24-bit and 32-bit integers and
 * G.711 codes, and between 8 and 16 bits. No function keeps anything between calls. The G.711 side
 * reads from tables built at compile time, so a sample costs a lookup and a little arithmetic. The
 * public functions mostly choose a specialised loop by width, law or processor and leave the work
 * to it; the integer conversions run loops of their own.
 */
#include "sound/codecs/sample_coding.h"

#include <lumenfold/platform/processor.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

namespace lumenfold::sample_coding {
namespace {

// __restrict promises that input and output don't overlap, so words can't be swapped in place.
// Being inlined, the loop is compiled for wide vectors within swapWide. An odd last byte is left
// out.
[[gnu::always_inline]] inline void swapEach(Bytes words, std::uint8_t* __restrict out) {
  const std::uint8_t* in = words.data();
  for (std::size_t i = 0, size = words.size() & ~std::size_t{1}; i < size; i += 2) {
    // Unsigned, or the right shift would bring in copies of the sign: 0x8012 has to become 0x1280,
    // not 0xFF80.
    const auto word = static_cast<std::uint16_t>(loadWord(in + i));
    storeSample<2>(out + i, static_cast<std::uint16_t>(word << 8 | word >> 8));
  }
}

/// A long sound comes a page at a time, and the processor doesn't look beyond a page by itself.
LUMENFOLD_WIDE_VECTORS void swapWide(Bytes words, std::uint8_t* out) {
  constexpr std::size_t line = 64, page = 4096;
  for (; words.size() >= line; words = words.subspan(line), out += line) {
    // Near the end this points beyond the sound, which a prefetch tolerates. The sum is made on an
    // integer because such pointer arithmetic is undefined.
    __builtin_prefetch(
        reinterpret_cast<void*>(reinterpret_cast<std::uintptr_t>(words.data()) + page));
    swapEach(words.first(line), out);
  }
  swapEach(words, out);
}

// ---- G.711: a sign, three bits of segment and four of place within it --------------------------

constexpr int muLawBias = 0x84, muLawLoudest = 32635;

constexpr int expandALaw(int code) {
  code ^= 0x55;
  const int segment = code >> 4 & 7, place = (code & 0xF) << 4;
  // Segments 0 and 1 share steps of 16, later ones double them, and the 8 aims at the middle of a
  // step. Code 0xFA becomes 0xAF: segment 2, place 240, thus (240 + 264) << 1 = 1008.
  const int magnitude = segment == 0 ? place + 8 : (place + 0x108) << (segment - 1);
  return code & 0x80 ? magnitude : -magnitude;
}

constexpr int expandMuLaw(int code) {
  code = ~code;
  const int magnitude = ((((code & 0xF) << 3) + muLawBias) << (code >> 4 & 7)) - muLawBias;
  return code & 0x80 ? -magnitude : magnitude;
}

template <int Expand(int)>
constexpr auto expansions = [] {
  std::array<std::int16_t, 256> values = {};
  for (int code = 0; code < 256; ++code) values[code] = static_cast<std::int16_t>(Expand(code));
  return values;
}();

/// Segment and place of a magnitude, by its upper bits. Segment 0 of the A-law is as fine as 1.
template <int Shift, int FinestSegment>
constexpr auto magnitudeCodes = [] {
  // The extra entry is for -32768, whose magnitude gives index 2048 in the A-law table. The limit
  // to 0x7FFF keeps it in segment 7.
  std::array<std::uint8_t, (0x8000 >> Shift) + 1> codes = {};
  for (unsigned i = 0; i < codes.size(); ++i) {
    const unsigned magnitude = std::min(i << Shift, 0x7FFFu);
    const int segment = static_cast<int>(std::bit_width(magnitude >> 8));
    codes[i] = static_cast<std::uint8_t>(
        segment << 4 | (magnitude >> (std::max(segment, FinestSegment) + 3) & 0xF));
  }
  return codes;
}();

std::uint8_t compressALaw(int sample) {
  // 0xD5 is the 0x55 of expandALaw plus the sign bit, which the code sets for positive samples.
  // 1000 gives 0x2F and then 0xFA.
  return static_cast<std::uint8_t>(
      ((sample >> 8 & 0x80) | magnitudeCodes<4, 1>[std::abs(sample) >> 4]) ^ 0xD5);
}

/// Code 0 is never written.
std::uint8_t compressMuLaw(int sample) {
  // Limited before the bias is added, so the sum ends at 32767, still in segment 7.
  const int magnitude = std::min(std::abs(sample), muLawLoudest) + muLawBias;
  const auto code =
      static_cast<std::uint8_t>(~((sample >> 8 & 0x80) | magnitudeCodes<3, 0>[magnitude >> 3]));
  // Code 2 expands to -30076, where 0 would give -32124.
  return code == 0 ? 2 : code;
}

template <std::uint8_t Compress(int)>
void compressEach(Bytes words, std::uint8_t* out) {
  for (std::size_t i = 0; i < words.size() / 2; ++i) out[i] = Compress(loadWord(&words[2 * i]));
}

template <int SampleBytes>
void expandEach(Bytes codes, const std::array<std::int16_t, 256>& values, std::uint8_t* out) {
  for (std::size_t i = 0; i < codes.size(); ++i)
    storeSample<SampleBytes>(out + i * SampleBytes, values[codes[i]]);
}

// ---- Sample formats ----------------------------------------------------------------------------

template <int FromBytes, int ToBytes, typename Change>
void changeEach(Bytes samples, const FormatChange& change, std::uint8_t* out, Change changed) {
  const std::size_t count = samples.size() / FromBytes, channels = change.from.channels;
  // Six stereo samples are read backwards in the order 4, 5, 2, 3, 0, 1. The exclusive or works
  // for one or two channels.
  for (std::size_t i = 0; i < count; ++i) {
    // Backwards, the frames change places and not the channels within them.
    const std::uint8_t* at =
        &samples[FromBytes * (change.backwards ? (count - 1 - i) ^ (channels - 1) : i)];
    const int value = changed(FromBytes == 1 ? *at : loadWord(at));
    if constexpr (ToBytes == 1)
      out[i] = static_cast<std::uint8_t>(value);
    else
      storeSample<2>(out + 2 * i, value);
  }
}

}  // namespace

void swapWords(Bytes words, std::uint8_t* out) {
  if (platform::vectors() == platform::Vectors::wide) return swapWide(words, out);
  swapEach(words, out);
}

void encodeIntegers(Bytes samples, int sampleBytes, IntegerForm form, std::uint8_t* out) {
  for (; !samples.empty(); samples = samples.subspan(sampleBytes)) {
    // Repeating the byte fills both halves of the word: 0xFF becomes 0x7F7F and 0x80 becomes 0.
    const int value = sampleBytes == 1 ? (samples[0] ^ 0x80) * 0x101 : loadWord(samples.data());
    for (int i = 0; i < form.bytes; ++i) {
      // 0x1234 becomes 12 34 12 in three bytes, in either order. Four bytes are 12 34 12 34, or 34
      // 12 34 12 when little-endian.
      const int fromTop = form.littleEndian ? form.bytes - 1 - i : i;
      *out++ = static_cast<std::uint8_t>(fromTop % 2 == 0 ? value >> 8 : value);
    }
  }
}

void decodeIntegers(Bytes integers, IntegerForm form, int sampleBytes, std::uint8_t* out) {
  // Only the two upper bytes are read, the last two when little-endian; the lower ones are
  // dropped.
  const int top = form.littleEndian ? form.bytes - 1 : 0, next = form.littleEndian ? top - 1 : 1;
  for (; !integers.empty(); integers = integers.subspan(form.bytes), out += sampleBytes) {
    const int value = integers[top] << 8 | integers[next];
    sampleBytes == 1 ? storeSample<1>(out, value) : storeSample<2>(out, value);
  }
}

void encodeLaw(Bytes words, Law law, std::uint8_t* out) {
  law == Law::a ? compressEach<compressALaw>(words, out) : compressEach<compressMuLaw>(words, out);
}

void decodeLaw(Bytes codes, Law law, int sampleBytes, std::uint8_t* out) {
  const auto& values = law == Law::a ? expansions<expandALaw> : expansions<expandMuLaw>;
  sampleBytes == 1 ? expandEach<1>(codes, values, out) : expandEach<2>(codes, values, out);
}

void convertSampleFormat(Bytes samples, const FormatChange& change, std::uint8_t* out) {
  const int flip = change.formatsDiffer ? 0x80 : 0;
  if (change.from.sampleBytes == 1 && change.toSampleBytes == 1) {
    changeEach<1, 1>(samples, change, out, [=](int byte) { return byte ^ flip; });
  } else if (change.from.sampleBytes == 1) {
    changeEach<1, 2>(samples, change, out, [=](int byte) { return (byte ^ flip) * 0x101; });
  } else if (change.toSampleBytes == 1) {
    // Rounds to the nearest step. Without the limit 32767 would come to 128 and turn into 0, the
    // lowest sample.
    changeEach<2, 1>(samples, change, out,
                     [](int word) { return std::min((word + 128) >> 8, 127) ^ 0x80; });
  } else {
    changeEach<2, 2>(samples, change, out, [=](int word) {
      return flip ? (word & 0xFF) << 8 | (word >> 8 & 0xFF) : word;
    });
  }
}

}  // namespace lumenfold::sample_coding
