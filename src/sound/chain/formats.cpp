/*
 * Tells how a sound format is packed, what it's called and how fast a rate converter steps through
 * it. A query first turns the compression id into a format, then takes the sizes from a built-in
 * table or from the format's decompressor. Answers from decompressors are kept in the sound
 * globals under formatsMutex, so a format is usually opened once. The frame size is filled in
 * last, as it alone depends on the caller's channels.
 */
#include "sound/chain/formats.h"

#include <lumenfold/resources.h>

#include "components/component_names.h"
#include "frame/math/wide_math.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/threads/threads.h"
#include "sound/manager.h"
#include "storage/resources/library_resources.h"

namespace lumenfold {
namespace {

constexpr std::int16_t uncompressedNameId = -16582;

std::optional<FourCharacterCode> formatMeant(std::int16_t compressionId, FourCharacterCode format,
                                             std::uint16_t sampleSize) {
  switch (compressionId) {
    case -2:
    case compressionByFormat:
      return format;
    case noSoundCompression:
      // Up to 8 bits the format given doesn't matter. Above that, offset binary is taken as
      // big-endian.
      if (sampleSize <= 8) return offsetBinarySound;
      return format == offsetBinarySound || format == bigEndianSound ? bigEndianSound
                                                                     : littleEndianSound;
    case compression3to1:
      return threeToOneSound;
    case compression6to1:
      return sixToOneSound;
    default:
      return std::nullopt;
  }
}

// The zero in these records is bytesPerFrame, which findSoundDecompressor sets.
std::optional<CompressionInfo> builtInInfo(FourCharacterCode format, std::uint16_t sampleSize) {
  constexpr std::int32_t size = sizeof(CompressionInfo);
  const auto bytes = static_cast<std::uint16_t>(sampleSize / 8);
  if (format == sixToOneSound) return CompressionInfo{size, format, compression6to1, 6, 1, 0, 1};
  if (format == threeToOneSound) return CompressionInfo{size, format, compression3to1, 6, 2, 0, 1};
  if (format == offsetBinarySound || (isPlainSound(format) && sampleSize == 8))
    return CompressionInfo{size, format, noSoundCompression, 1, bytes, 0, bytes};
  return std::nullopt;
}

ErrorCode askDecompressor(FourCharacterCode format, CompressionInfo& info) {
  SoundManagerGlobals* globals = soundGlobals();
  if (!globals) return noSoundHardwareError;
  {
    // Held only for the search, so a known format can be answered even on an interrupt thread.
    const std::lock_guard lock(globals->formatsMutex);
    for (const CompressionInfo& known : globals->knownFormats) {
      if (known.format != format) continue;
      info = known;
      return noError;
    }
  }
  if (isInterruptThread()) return notAtInterruptLevelError;  // opening needs the library lock
  const OwnedInstance decompressor(format ? OpenFirstMatchingInstance(soundDecompressorType, format)
                                          : 0);
  // Callers divide by the frames of a packet, so a decompressor that reports none is of no use.
  if (!decompressor || SoundGetInfo(decompressor, 0, soundCompressionInfo, &info) != noError ||
      info.framesPerPacket == 0)
    return unplayableFormatError;
  const std::lock_guard lock(globals->formatsMutex);
  // Kept only under the format asked for, or the search above wouldn't find it. Two threads may
  // both add one, and the first is then used.
  if (info.format == format) globals->knownFormats.push_back(info);
  return noError;
}

ErrorCode findSoundDecompressor(std::int16_t compressionId, FourCharacterCode givenFormat,
                                std::uint16_t channelCount, std::uint16_t sampleSize,
                                CompressionInfo* out) {
  // The caller's record size, cut to the real one, is put back below over that of the answer.
  out->recordSize = std::min<std::int32_t>(out->recordSize, sizeof *out);
  const auto format = formatMeant(compressionId, givenFormat, sampleSize);
  if (!format) return unplayableFormatError;
  CompressionInfo info;
  if (const auto builtIn = builtInInfo(*format, sampleSize))
    info = *builtIn;
  else if (const ErrorCode error = askDecompressor(*format, info))
    return error;
  info.recordSize = out->recordSize;
  info.bytesPerFrame = static_cast<std::uint16_t>(info.bytesPerPacket * channelCount);
  *out = info;
  return noError;
}

ErrorCode getSoundFormatName(FourCharacterCode format, CountedText out) {
  if (format == offsetBinarySound) {
    const OwnResourcesScope resources;
    const Handle text = LoadResourceById("STR "_4cc, uncompressedNameId);
    // A missing resource may leave no error set, and the caller must still get one.
    if (!text || !*text) return LastResourceError() ? LastResourceError() : resourceNotFoundError;
    storeCounted(out, textOf(static_cast<ConstCountedText>(*text)));
    return noError;
  }
  const ComponentDescription wanted = {soundDecompressorType, format};
  // The name is read from the component without opening it.
  const ComponentReference decompressor = FindNextMatchingComponent(0, &wanted);
  if (!decompressor) return unplayableFormatError;
  const std::string name = nameOfComponent(decompressor);
  if (name.empty()) return resourceNotFoundError;
  storeCounted(out, name);
  return noError;
}

constexpr Implementation operations[] = {
    implements<FindSoundDecompressor, findSoundDecompressor>(),
    implements<GetSoundFormatName, getSoundFormatName>(),
};
const OperationList formatOperations{operations};

}  // namespace

std::uint32_t rateStep(SampleRate input, std::uint32_t multiplier, SampleRate output) {
  constexpr std::uint32_t longestStep = 0x3FFFC0;  // just under 64
  // A ratio of 96 is cut to the longest step. With fixedOne as multiplier the result is the plain
  // ratio in 16.16.
  return std::min(multiplyDivide(input, multiplier, output), longestStep);
}

}  // namespace lumenfold
