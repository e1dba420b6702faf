/*
 * Works out how a sound description's format divides bytes into packets, and rewrites chunks that
 * have been read so that the sound output can take them. readSoundFormat takes the geometry stated
 * in the description or has findGeometry derive it, and bytesOf then turns frames into bytes.
 * SoundBlockHeader changes the bytes behind it in place and updates its format, size and flags
 * along with them, so that the header keeps describing what is there. No second buffer is needed,
 * since none of the changes makes the sound longer.
 */
#include "handlers/sound/sound_format.h"

#include <lumenfold/capabilities.h>
#include <lumenfold/sample_descriptions.h>

#include "handlers/handler_tools.h"
#include "sound/chain/formats.h"

namespace lumenfold {
namespace {

// The names shift by one here: the description's bytesPerPacket is for one channel, and its
// bytesPerFrame covers all channels. Stereo with 64 samples in 34 bytes per channel states 64, 34
// and 68. On false the format is left untouched, for findGeometry to fill.
bool takeStatedGeometry(Handle description, SoundFormat& format) {
  if (!handleHolds(description, 0, sizeof(SoundDescriptionVersion1))) return false;
  const auto& stated = *static_cast<const SoundDescriptionVersion1*>(*description);
  const auto usable = [](std::uint32_t count) { return static_cast<std::int32_t>(count) > 0; };
  if (stated.version == 0 || !usable(stated.samplesPerPacket) || !usable(stated.bytesPerPacket) ||
      !usable(stated.bytesPerFrame))
    return false;
  format.framesPerPacket = static_cast<std::int32_t>(stated.samplesPerPacket);
  format.bytesPerChannel = static_cast<std::int32_t>(stated.bytesPerPacket);
  format.bytesPerPacket = static_cast<std::int32_t>(stated.bytesPerFrame);
  return true;
}

ErrorCode findGeometry(SoundFormat& format) {
  if (isPlainSound(format.code)) {
    // Whole bytes from 8 to 32 bits are taken; framesPerPacket keeps its default of 1.
    if (format.sampleSize % 8 != 0 || format.sampleSize < 8 || format.sampleSize > 32)
      return unplayableFormatError;
    format.bytesPerChannel = format.sampleSize / 8;
  } else if (isThreeOrSixToOne(format.code)) {
    const bool threeToOne = format.code == threeToOneSound;
    format.compressionId = threeToOne ? compression3to1 : compression6to1;
    format.framesPerPacket = 6;
    format.bytesPerChannel = threeToOne ? 2 : 1;
  } else {
    CompressionInfo info;
    // A zero count is refused too, because bytesOf divides by framesPerPacket.
    if (!findSoundAbilities().volumeAnd16Bits ||
        FindSoundDecompressor(compressionByFormat, format.code,
                              static_cast<std::uint16_t>(format.channelCount),
                              static_cast<std::uint16_t>(format.sampleSize), &info) ||
        info.framesPerPacket == 0 || info.bytesPerPacket == 0)
      return unplayableFormatError;
    format.framesPerPacket = info.framesPerPacket;
    format.bytesPerChannel = info.bytesPerPacket;
  }
  format.bytesPerPacket =
      clampedTo32Bits(std::int64_t{format.bytesPerChannel} * format.channelCount);
  return noError;
}

/// Keeps the most significant bytes of each sample, and answers how many bytes are left.
std::int32_t shortenSamples(std::span<std::uint8_t> sound, std::size_t size, std::size_t kept,
                            bool littleEndian) {
  // Writing can't overtake reading, as kept is at most size, but the two may overlap, hence
  // memmove. From 3 bytes to 2, a little-endian sample keeps its bytes 1 and 2, a big-endian one 0
  // and 1.
  std::uint8_t* out = sound.data();
  for (std::size_t at = 0; at + size <= sound.size(); at += size, out += kept)
    std::memmove(out, &sound[at + (littleEndian ? size - kept : 0)], kept);
  return static_cast<std::int32_t>(out - sound.data());
}

// Averages pairs of unsigned bytes, so signed samples must have been through flipSigns. The sum is
// an int and can't overflow: 100 and 201 give 150.
std::int32_t mixToMono(std::span<std::uint8_t> sound) {
  const std::size_t frames = sound.size() / 2;
  for (std::size_t frame = 0; frame < frames; ++frame)
    sound[frame] = static_cast<std::uint8_t>((sound[2 * frame] + sound[2 * frame + 1]) / 2);
  return static_cast<std::int32_t>(frames);
}

// Swaps whole frames from both ends inward, so the channels keep their order within a frame. Doing
// it twice restores the sound.
void reverseFrames(std::span<std::uint8_t> sound, std::size_t size) {
  const std::size_t frames = sound.size() / size;
  for (std::size_t frame = 0; frame < frames / 2; ++frame) {
    std::uint8_t* const early = &sound[frame * size];
    std::swap_ranges(early, early + size, &sound[(frames - 1 - frame) * size]);
  }
}

/// A byte holds three codes, of 3, 2 and 3 bits; the outer two change places.
void reverseCodes(std::span<std::uint8_t> sound, bool toBackward) {
  std::ranges::reverse(sound);
  for (std::uint8_t& byte : sound) {
    // Going backward, 0x2A has the codes 1, 1 and 2 from the top and becomes 0x69, with 3, 1 and
    // 1. The way back flips the same code's lowest bit again and gives 0x2A.
    const int low = byte & 7, middle = byte & 0x18, high = byte >> 5;
    byte = static_cast<std::uint8_t>(toBackward ? (low ^ 1) << 5 | middle | high
                                                : low << 5 | middle | (high ^ 1));
  }
}

}  // namespace

std::int32_t SoundFormat::bytesOf(std::int64_t frames) const {
  // Divides first, so a part of a packet counts for nothing: with 64 frames in 68 bytes, 130
  // frames make 136 bytes.
  return clampedTo32Bits(frames / framesPerPacket * bytesPerPacket);
}

ErrorCode readSoundFormat(Handle description, SoundFormat& format) {
  if (!handleHolds(description, 0, sizeof(SoundDescription))) return unplayableFormatError;
  const auto sound = *static_cast<const SoundDescription*>(*description);
  if (sound.channelCount < 1) return unplayableFormatError;
  // A format of 0 is read as offset binary. For plain sound the stated geometry is passed over,
  // and the sample size decides.
  format = {sound.format ? sound.format : offsetBinarySound, compressionByFormat,
            sound.channelCount, sound.sampleSize, sound.sampleRate};
  return !isPlainSound(format.code) && takeStatedGeometry(description, format)
             ? noError
             : findGeometry(format);
}

SoundAbilities findSoundAbilities() {
  constexpr std::int32_t stereoOutput = 1, volumeAnd16Bits = 4;
  std::int32_t bits = 0;
  GetCapability("snd "_4cc, &bits);
  return {(bits & stereoOutput) != 0, (bits & volumeAnd16Bits) != 0};
}

void flipSigns(std::span<std::uint8_t> samples) {
  for (std::uint8_t& sample : samples) sample ^= 0x80;
}

void SoundBlockHeader::makePlayable() {
  if (!isPlainSound(format.code)) return;
  // 24 and 32 bits come down to 16 where the output takes them, and anything above 8 bits to 8
  // where it doesn't.
  if (const std::int32_t kept = abilities.volumeAnd16Bits ? 2 : 1; format.bytesPerChannel > kept) {
    size = shortenSamples(sound(), static_cast<std::size_t>(format.bytesPerChannel),
                          static_cast<std::size_t>(kept), format.code == littleEndianSound);
    format.bytesPerChannel = kept;
    format.sampleSize = 8 * kept;
    reduced = true;
  }
  // Comes after the shortening, which leaves signed bytes that need the flip as well.
  if (format.sampleSize == 8 && format.code != offsetBinarySound) {
    flipSigns(sound());
    format.code = offsetBinarySound;
    signFlipped = true;
  }
  // Without 16-bit output the samples are 8-bit offset binary by now, as mixToMono needs them.
  if (format.channelCount == 2 && !abilities.volumeAnd16Bits && !abilities.stereo) {
    size = mixToMono(sound());
    format.channelCount = 1;
    reduced = true;
  }
  format.bytesPerPacket = format.bytesPerChannel * format.channelCount;
}

bool SoundBlockHeader::canReverse() const {
  return format.framesPerPacket == 1 || isThreeOrSixToOne(format.code);
}

void SoundBlockHeader::setReversed(bool wanted) {
  if (wanted == reversed || !canReverse()) return;
  if (format.framesPerPacket == 1) {
    reverseFrames(sound(), static_cast<std::size_t>(format.bytesPerPacket));
  } else {
    // Unlike reverseFrames, this isn't its own inverse, so it must be told the direction.
    reverseCodes(sound(), wanted);
  }
  reversed = wanted;
}

}  // namespace lumenfold
