/*
 * Converts between bytes, packets and frames of stored sound. countPackets() goes from a byte
 * count to packets when a header is written, and countFrames() from packets to frames when one is
 * read. For compressed sound both rely on what FindSoundDecompressor() reports, and pass its error
 * on.
 */
#include "sound/files/stored_format.h"

#include <limits>

#include "frame/math/wide_math.h"
#include "sound/chain/formats.h"

namespace lumenfold {

Extended80 StoredFormat::exactRate() const { return toExtended80(sampleRate / double{fixedOne}); }

ErrorCode StoredFormat::countPackets(std::uint32_t bytes, std::uint32_t& packets) {
  if (channelCount <= 0) return parameterError;
  std::int64_t frameBits = sampleSize * channelCount;
  if (compression != uncompressedSound) {
    CompressionInfo info;
    if (const ErrorCode error = FindSoundDecompressor(compressionByFormat, compression,
                                                      channelCount, sampleSize, &info))
      return error;
    frameBits = 8 * info.bytesPerFrame;
    if (!isThreeOrSixToOne(compression))
      sampleSize = static_cast<std::int16_t>(8 * info.bytesPerSample);
  }
  if (frameBits <= 0) return parameterError;
  // Rounds down: 4003 bytes of 32-bit frames make 1000 packets, and the last 3 bytes don't count.
  packets = static_cast<std::uint32_t>(std::int64_t{bytes} * 8 / frameBits);
  return noError;
}

ErrorCode countFrames(std::int16_t compressionId, SoundBufferDescription& sound) {
  CompressionInfo info;
  if (const ErrorCode error = FindSoundDecompressor(compressionId, sound.format, sound.channelCount,
                                                    sound.sampleSize, &info))
    return error;
  // Read as unsigned, so that a large count isn't negative; the product is then capped at the
  // largest signed 32-bit number.
  const std::int64_t packets = static_cast<std::uint32_t>(sound.frameCount);
  sound.format = info.format;
  sound.frameCount = static_cast<std::int32_t>(std::min<std::int64_t>(
      packets * info.framesPerPacket, std::numeric_limits<std::int32_t>::max()));
  return noError;
}

}  // namespace lumenfold
