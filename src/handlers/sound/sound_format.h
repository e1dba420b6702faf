// How a sound description packs its frames, and what is done to a chunk before it can be played.
#pragma once

#include <lumenfold/media_samples.h>
#include <lumenfold/sound_components.h>

#include <span>

namespace lumenfold {

struct SoundFormat {
  FourCharacterCode code = 0;
  std::int16_t compressionId = 0;
  std::int32_t channelCount = 0, sampleSize = 0;
  SampleRate sampleRate = 0;
  std::int32_t framesPerPacket = 1;
  std::int32_t bytesPerChannel = 0, bytesPerPacket = 0;  // of one packet

  std::int32_t bytesOf(std::int64_t frames) const;
};

/// unplayableFormatError for one whose packets can't be told.
ErrorCode readSoundFormat(Handle description, SoundFormat&);

/// What the machine's sound output can do.
struct SoundAbilities {
  bool stereo, volumeAnd16Bits;
};
SoundAbilities findSoundAbilities();

/// The header of a sound chunk in the cache. It says what the bytes behind it are now.
struct SoundBlockHeader : ChunkBlockHeader {
  SoundFormat format;
  std::int32_t size;
  SoundAbilities abilities;
  bool reduced;  // bits or channels are lost
  bool signFlipped;
  bool reversed;

  std::span<std::uint8_t> sound() {
    return {reinterpret_cast<std::uint8_t*>(this + 1), static_cast<std::size_t>(size)};
  }
  /// Once, when the bytes have been read.
  void makePlayable();
  /// Packets of several frames can't be turned round, and always play forward.
  bool canReverse() const;
  void setReversed(bool);
};

void flipSigns(std::span<std::uint8_t> samples);

}  // namespace lumenfold
