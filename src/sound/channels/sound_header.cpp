/*
 * Copies sound headers and 'snd ' resources out of raw bytes with memcpy, so they may lie at
 * unaligned addresses. The overload of loadSoundHeader that takes a span proves that the header
 * fits, then leaves the copying to the pointer overload, which checks no bounds. formatOfHeader
 * reduces such a copy to one description for the encodings it knows. SoundResource reads the
 * command list and remembers where it stopped.
 */
#include "sound/channels/sound_header.h"

#include "sound/chain/formats.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::size_t synthesizerEntrySize = 6;

struct HostOrderReader : ByteCursor<const std::uint8_t> {
  using ByteCursor::ByteCursor;

  // Gives 0 when too few bytes are left, so a count that can't be read ends its loop at once.
  template <typename T>
  T number() {
    T value = 0;
    if (const auto bytes = take(sizeof value); !bytes.empty())
      std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
};

}  // namespace

SoundHeader loadSoundHeader(const void* at) {
  SoundHeader header = {};
  const auto encoding = static_cast<const std::uint8_t*>(at)[offsetof(SoundHeader, encoding)];
  const bool isLong = encoding == extendedSoundEncoding || encoding == compressedSoundEncoding;
  std::memcpy(&header, at, isLong ? sizeof header : standardSoundHeaderSize);
  return header;
}

std::optional<SoundHeader> loadSoundHeader(std::span<const std::uint8_t> resource,
                                           std::uint64_t offset) {
  if (offset + standardSoundHeaderSize > resource.size()) return std::nullopt;
  const std::uint8_t encoding = resource[offset + offsetof(SoundHeader, encoding)];
  // The pointer overload copies a whole SoundHeader for the longer encodings, so the room for it
  // is checked first.
  if (encoding >= compressedSoundEncoding && offset + sizeof(SoundHeader) > resource.size())
    return std::nullopt;
  return loadSoundHeader(&resource[offset]);
}

std::optional<HeaderFormat> formatOfHeader(const SoundHeader& header) {
  const auto sound = [&](FourCharacterCode format, std::uint32_t channels, std::uint16_t sampleSize,
                         std::uint32_t packets) {
    // A count too large for 16 bits is capped here: 0x10002 channels become 0xFFFF. The extended
    // case masks its count beforehand and gets 2.
    const auto channelCount = static_cast<std::uint16_t>(std::min<std::uint32_t>(channels, 0xFFFF));
    return SoundBufferDescription{
        0, format, channelCount, sampleSize, header.sampleRate, static_cast<std::int32_t>(packets)};
  };
  switch (header.encoding) {
    case standardSoundEncoding:
      return HeaderFormat{sound(offsetBinarySound, 1, 8, header.length), noSoundCompression};
    case extendedSoundEncoding: {
      const std::uint16_t size = header.extendedSampleSize < 8 ? 8 : header.extendedSampleSize;
      return HeaderFormat{
          sound(nativeSoundFormat(size), header.channelCount & 0xFFFF, size, header.frameCount),
          size == 8 ? noSoundCompression : compressionByFormat};
    }
    case compressedSoundEncoding:
      return HeaderFormat{
          sound(header.format, header.channelCount, header.compressedSampleSize, header.frameCount),
          header.compressionId};
    default:
      return std::nullopt;
  }
}

SoundResource::SoundResource(std::span<const std::uint8_t> bytes) {
  HostOrderReader in(bytes);
  format = in.number<std::uint16_t>();
  const auto synthesizers = in.number<std::uint16_t>();
  if (format == 1 && synthesizers > 0) {
    synthesizer = in.number<std::int16_t>();
    // The first id is already read, so two entries leave 2 * 6 - 2 = 10 bytes to skip.
    in.skip(synthesizers * synthesizerEntrySize - sizeof(std::int16_t));
  }
  for (unsigned count = in.number<std::uint16_t>(); count > 0; --count) {
    // Braces evaluate from left to right, which keeps the three reads in stored order.
    const ChannelCommand command = {in.number<std::uint16_t>(), in.number<std::int16_t>(),
                                    in.number<std::int32_t>()};
    // Leaves before the push, so a command cut off by the end is dropped, and a large count can't
    // go on past the bytes.
    if (in.failed()) break;
    commands.push_back(command);
  }
  complete = !in.failed();
  commandsEnd = in.position();
}

}  // namespace lumenfold
