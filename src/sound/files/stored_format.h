// What the writers and readers of stored sound share.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/sound_components.h>
#include <lumenfold/wide_math.h>

namespace lumenfold {

/// Samples as a file or a recording device names them.
struct StoredFormat {
  std::int16_t channelCount;
  SampleRate sampleRate;
  std::int16_t sampleSize;
  FourCharacterCode compression;

  Extended80 exactRate() const;

  /// The packets in so many bytes. A format with a decompressor takes its sample size from that.
  ErrorCode countPackets(std::uint32_t bytes, std::uint32_t& packets);
};

/// Turns a description that counts packets into one that counts frames, in the format meant.
ErrorCode countFrames(std::int16_t compressionId, SoundBufferDescription&);

}  // namespace lumenfold
