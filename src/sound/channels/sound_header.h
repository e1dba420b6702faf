// Sound headers and the 'snd ' resources around them, in host order and at any address:
//
//   format 1:  1, synthesizer count, {id (2), init flags (4)}..., command count, commands, the rest
//   format 2:  2, unused (2), command count, commands, one sound header
//   command:   number (2), short parameter (2), long parameter (4)
#pragma once

#include <lumenfold/sound_channels.h>

#include <optional>
#include <span>
#include <vector>

namespace lumenfold {

inline constexpr std::uint8_t middleC = 60;

/// A flag of a scheduled sound: see soundContinues.
inline constexpr std::uint16_t scheduledToContinue = 4;

inline std::size_t sizeOfHeader(std::uint8_t encoding) {
  return encoding == standardSoundEncoding ? standardSoundHeaderSize : sizeof(SoundHeader);
}

/// A copy; what a standard header lacks is zero.
SoundHeader loadSoundHeader(const void* header);
/// Nothing when it doesn't lie within the bytes.
std::optional<SoundHeader> loadSoundHeader(std::span<const std::uint8_t> resource,
                                           std::uint64_t offset);

/// What a header says, whatever its encoding. The description counts packets and has no buffer.
struct HeaderFormat {
  SoundBufferDescription description;
  std::int16_t compressionId;
};
/// Nothing for an unknown encoding.
std::optional<HeaderFormat> formatOfHeader(const SoundHeader&);

struct SoundResource {
  std::uint16_t format = 0;
  std::optional<std::int16_t> synthesizer;  // the first that it names
  std::vector<ChannelCommand> commands;     // as stored, as far as they lie within the resource
  bool complete = false;                    // all do
  std::size_t commandsEnd = 0;

  explicit SoundResource(std::span<const std::uint8_t>);
};

}  // namespace lumenfold
