// Sound from one format into another, without playing it:
//
//   OpenSoundConverter(&from, &to, &converter);
//   GetSoundConverterBufferSizes(converter, 65536, &packets, &inputBytes, &outputBytes);
//   ConvertSoundBuffer(converter, input, packets, output, &packetsOut, &bytesOut);  // as often
//   FlushSoundConverter(converter, output, &packetsOut, &bytesOut);
//   CloseSoundConverter(converter);
//
// Between rates without a simple ratio, an hour gets up to 0.2 seconds longer.
#pragma once

#include <lumenfold/sound_components.h>

namespace lumenfold {

struct SoundConverterRecord;
using SoundConverter = SoundConverterRecord*;

/// After an error the last place is as it was.
inline constexpr Operation<0x25, 39,
                           ErrorCode(const SoundBufferDescription* input,
                                     const SoundBufferDescription* output, SoundConverter*)>
    OpenSoundConverter;
inline constexpr Operation<0x25, 40, ErrorCode(SoundConverter)> CloseSoundConverter;

/// How much to convert at a time so that neither side needs much more than the wanted bytes. None
/// of the places may be null.
inline constexpr Operation<0x25, 41,
                           ErrorCode(SoundConverter, std::uint32_t wantedBytes,
                                     std::uint32_t* inputPackets, std::uint32_t* inputBytes,
                                     std::uint32_t* outputBytes)>
    GetSoundConverterBufferSizes;
/// Forgets what earlier calls have left in the chain.
inline constexpr Operation<0x25, 42, ErrorCode(SoundConverter)> ResetSoundConverter;
/// Writes all that comes out, whatever the room: hand over no more than the sizes above allow.
inline constexpr Operation<0x25, 43,
                           ErrorCode(SoundConverter, const void* input, std::uint32_t inputPackets,
                                     void* output, std::uint32_t* outputPackets,
                                     std::uint32_t* outputBytes)>
    ConvertSoundBuffer;
/// Completes a packet that was begun with silence, and writes it.
inline constexpr Operation<0x25, 44,
                           ErrorCode(SoundConverter, void* output, std::uint32_t* outputPackets,
                                     std::uint32_t* outputBytes)>
    FlushSoundConverter;

/// SoundGetInfo and SoundSetInfo for the chain. Every conversion begins at full volume and with a
/// rate multiplier of 1, whatever has been set.
inline constexpr Operation<0x25, 45, ErrorCode(SoundConverter, FourCharacterCode info, void* value)>
    GetSoundConverterInfo;
inline constexpr Operation<0x25, 46, ErrorCode(SoundConverter, FourCharacterCode info, Word value)>
    SetSoundConverterInfo;

// ---- 3:1 and 6:1 -------------------------------------------------------------------------------

/// What the compressors carry from call to call. All zero at first.
struct [[gnu::packed]] RatioCompressionState {
  std::int16_t stepIndex, prediction;
  std::int32_t gain, previousLevel;
  std::int32_t reserved;
  std::int32_t filter[4];
  std::uint8_t initialised, unused;
};

/// The same for the expanders.
struct [[gnu::packed]] RatioExpansionState {
  std::int32_t levels[3];  // the last three, the oldest first
  std::int32_t previousLevel, stepIndex, prediction, gain;
  std::uint16_t unused;
};

/// Each works on one channel, counted from 1, of interleaved input, and writes without gaps.
/// Samples are 8-bit offset binary. A packet is six samples: two bytes at 3:1, one at 6:1. Either
/// state may be null; without `after`, `before` itself is brought up to date.
using RatioCompression = void(const void* samples, void* packets, std::uint32_t sampleCount,
                              RatioCompressionState* before, RatioCompressionState* after,
                              std::uint32_t channelCount, std::uint32_t channel);
using RatioExpansion = void(const void* packets, void* samples, std::uint32_t packetCount,
                            RatioExpansionState* before, RatioExpansionState* after,
                            std::uint32_t channelCount, std::uint32_t channel);

inline constexpr Operation<0x25, 21, RatioCompression> Compress3to1;
inline constexpr Operation<0x25, 22, RatioExpansion> Expand3to1;
inline constexpr Operation<0x25, 23, RatioCompression> Compress6to1;
inline constexpr Operation<0x25, 24, RatioExpansion> Expand6to1;

}  // namespace lumenfold
