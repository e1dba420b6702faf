// Converts the film's music to 'ima4', a quarter of its size, and back, and says how much was lost.

#include <lumenfold/lumenfold.h>

#include <cmath>
#include <cstdio>
#include <span>
#include <vector>

#include "support/film.h"
#include "support/lanterns.h"

using namespace lumenfold;
using examples::check;
using Bytes = std::vector<std::byte>;

// Converts 16-bit stereo sound to another format and back, and compares the result with the
// original. Both ends of a conversion share one description except for the format code, so
// channels and rate stay the same. convert feeds whole packets in batches, collects what comes
// out, and flushes the converter before closing it; main then sums the squares of the music and of
// the error.
static SoundBufferDescription stereo(FourCharacterCode format) {
  return {.format = format,
          .channelCount = 2,
          .sampleSize = 16,
          .sampleRate = sampleRateOf(examples::lanterns::soundRate)};
}

static Bytes convert(std::span<const std::byte> input, FourCharacterCode from,
                     FourCharacterCode to) {
  const SoundBufferDescription source = stereo(from), result = stereo(to);
  SoundConverter converter;
  check(OpenSoundConverter(&source, &result, &converter), "There is no such conversion");
  std::uint32_t packets, inputBytes, outputBytes, packetsMade, bytesMade;
  check(GetSoundConverterBufferSizes(converter, 32768, &packets, &inputBytes, &outputBytes),
        "The converter names no sizes");
  // The converter names only totals for a batch, so the size of one packet is worked out from
  // them.
  const std::size_t packetSize = inputBytes / packets;

  Bytes output, buffer(outputBytes);
  while (input.size() >= packetSize) {
    // The last batch may be smaller than the others, but it still consists of whole packets.
    const auto count = std::min<std::uint32_t>(packets, input.size() / packetSize);
    check(
        ConvertSoundBuffer(converter, input.data(), count, buffer.data(), &packetsMade, &bytesMade),
        "The sound can't be converted");
    // Only bytesMade bytes are new; the rest of the buffer may be left from an earlier batch.
    output.insert(output.end(), buffer.begin(), buffer.begin() + bytesMade);
    input = input.subspan(count * packetSize);
  }
  // The converter can hold sound back until it has enough for a packet, and this brings out the
  // remainder.
  check(FlushSoundConverter(converter, buffer.data(), &packetsMade, &bytesMade), "No last packet");
  output.insert(output.end(), buffer.begin(), buffer.begin() + bytesMade);
  CloseSoundConverter(converter);
  return output;
}

int main() {
  check(LibraryInitialize(0), "The library doesn't start");
  const std::vector<std::int16_t> music = examples::lanterns::music();
  const Bytes packed = convert(std::as_bytes(std::span(music)), "sowt"_4cc, "ima4"_4cc);
  const Bytes unpacked = convert(packed, "ima4"_4cc, "sowt"_4cc);

  std::vector<std::int16_t> again(music.size());
  // Packets can make the result longer or shorter than the music, so the copy stops at the shorter
  // one. Samples it doesn't reach stay 0.
  std::memcpy(again.data(), unpacked.data(), std::min(unpacked.size(), 2 * again.size()));
  double signal = 0, noise = 0;
  for (std::size_t i = 0; i < music.size(); ++i) {
    signal += std::pow(music[i], 2);
    // The subtraction is done in int, so even 32767 - (-32768) = 65535 doesn't overflow.
    noise += std::pow(music[i] - again[i], 2);
  }
  // The sums are energies, hence the factor 10: a noise sum one thousandth of the signal's gives
  // 30 dB.
  std::printf("%zu KB became %zu KB; the noise lies %.0f dB below the music\n",
              2 * music.size() / 1024, packed.size() / 1024, 10 * std::log10(signal / noise));
  LibraryTerminate();
}
