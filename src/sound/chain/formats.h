// What the stages of a chain need to know of formats and descriptions.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/sound_components.h>

namespace lumenfold {

inline constexpr FourCharacterCode formatConverterSubtype = "conv"_4cc;

/// What a stage makes at most in one pull.
inline constexpr std::int32_t stageFrames = 1024;
/// And the mixer.
inline constexpr std::int32_t mostMixedFrames = 32764;

inline constexpr std::uint8_t silentByte = 0x80;

/// One of the three formats whose samples are plain numbers of the sample size.
constexpr bool isPlainSound(FourCharacterCode format) {
  return format == offsetBinarySound || format == bigEndianSound || format == littleEndianSound;
}

/// Those that clients compress and expand themselves, by the operations of sound_converter.h.
constexpr bool isThreeOrSixToOne(FourCharacterCode format) {
  return format == threeToOneSound || format == sixToOneSound;
}

constexpr bool isMonoOrStereo(std::int64_t channels) { return channels == 1 || channels == 2; }

/// The format of samples within a chain.
constexpr FourCharacterCode nativeSoundFormat(std::uint32_t sampleSize) {
  return sampleSize == 8 ? offsetBinarySound : littleEndianSound;
}

/// Within a chain all that isn't mono is stereo, and all that isn't 8 bits is 16.
constexpr int channelsOf(const SoundBufferDescription& sound) {
  return sound.channelCount == 1 ? 1 : 2;
}
constexpr int sampleBytesOf(const SoundBufferDescription& sound) {
  return sound.sampleSize == 8 ? 1 : 2;
}
constexpr int frameBytesOf(const SoundBufferDescription& sound) {
  return channelsOf(sound) * sampleBytesOf(sound);
}

inline const std::uint8_t* samplesOf(const SoundBufferDescription& sound) {
  return static_cast<const std::uint8_t*>(sound.buffer);
}

/// Silence has no buffer to advance.
inline void consume(SoundBufferDescription& sound, std::int32_t frames, std::ptrdiff_t bytes) {
  sound.frameCount -= frames;
  if (sound.buffer) sound.buffer = samplesOf(sound) + bytes;
}
inline void consume(SoundBufferDescription& sound, std::int32_t frames) {
  consume(sound, frames, std::ptrdiff_t{frames} * frameBytesOf(sound));
}

/// A decompressor's frame is that of the sound which it saw last. One that fits stays: a block of
/// two channels may have an odd size.
constexpr void fitToChannels(CompressionInfo& info, int channels) {
  if (info.bytesPerFrame / channels != info.bytesPerPacket)
    info.bytesPerFrame = static_cast<std::uint16_t>(info.bytesPerPacket * channels);
}

/// Of the whole packets among so many frames.
constexpr std::int64_t packedBytes(const CompressionInfo& info, std::int64_t frames) {
  return frames / info.framesPerPacket * info.bytesPerFrame;
}

/// Input frames for one output frame in a rate converter, 16.16.
std::uint32_t rateStep(SampleRate input, std::uint32_t multiplier, SampleRate output);

/// Get, of a rate converter: by how much of a frame the sound that has just ended was heard for too
/// long, as there are only whole ones. A std::uint32_t, 16.16.
inline constexpr FourCharacterCode soundOverhangInfo = "ovhg"_4cc;

}  // namespace lumenfold
