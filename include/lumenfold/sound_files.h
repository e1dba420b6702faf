// The headers that stand before stored samples: in a 'snd ' resource, and in AIFF and AIFC files.
#pragma once

#include <lumenfold/sound_components.h>

namespace lumenfold {

/// Writes the beginning of a resource that plays the samples behind it. The handle holds 84 bytes
/// at least, 42 for uncompressedSound in 8-bit mono.
inline constexpr Operation<0x24, 13,
                           ErrorCode(Handle sound, std::int16_t channelCount, SampleRate,
                                     std::int16_t sampleSize, FourCharacterCode compression,
                                     std::uint8_t baseNote, std::uint32_t dataBytes,
                                     std::int16_t* headerSize)>
    SetupSoundHeader;
/// The description counts frames, `packetCount` packets.
inline constexpr Operation<0x24, 16,
                           ErrorCode(Handle sound, SoundBufferDescription*,
                                     std::uint32_t* packetCount, std::uint32_t* dataOffset)>
    GetSoundResourceFormat;

/// Writes at the file's position: AIFF for uncompressedSound, else AIFC. The packet count is used
/// only for a compression without a decompressor.
inline constexpr Operation<0x24, 14,
                           ErrorCode(std::int16_t file, std::int16_t channelCount, SampleRate,
                                     std::int16_t sampleSize, FourCharacterCode compression,
                                     std::uint32_t dataBytes, std::uint32_t packetCount)>
    SetupAIFFHeader;
/// Reads from the file's position. Uncompressed samples are called bigEndianSound, whatever their
/// size; of 8 bits, a converter takes that as its input but not as its output.
inline constexpr Operation<0x24, 15,
                           ErrorCode(std::int16_t file, SoundBufferDescription*,
                                     std::uint32_t* packetCount, std::uint32_t* dataOffset)>
    ParseAIFFHeader;

}  // namespace lumenfold
