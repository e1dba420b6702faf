// Writes and reads the header of a 'snd ' resource that holds one sampled sound.

#include <lumenfold/sound_files.h>

#include <algorithm>

#include "frame/memory.h"
#include "frame/operations.h"
#include "sound/chain/formats.h"
#include "sound/channels/sound_header.h"
#include "sound/files/recording.h"

namespace lumenfold {
namespace {

// Copied out as raw bytes, hence packed: the fields before the header take 2 + 2 + 2 + 4 + 2 + 2 +
// 2 + 4 = 20 bytes. Padding would move initFlags from 6 to 8, and everything behind it too.
struct [[gnu::packed]] SampledSoundResource {
  std::uint16_t format = 1;
  std::uint16_t synthesizerCount = 1, synthesizer = sampledSynthesizer;
  std::uint32_t initFlags = 0;
  std::uint16_t commandCount = 1, command = commandHasOffset | playSoundCommand, shortParameter = 0;
  // Counts from the start of the resource, which the flag in command announces, so it holds
  // wherever the handle's block moves.
  std::uint32_t headerOffset = soundHeaderInResource;
  SoundHeader header = {};
};
static_assert(offsetof(SampledSoundResource, header) == soundHeaderInResource);

/// What 3:1 and 6:1 have in their headers.
struct RatioFields {
  std::int16_t compressionId;
  std::uint16_t packetBits, synthesizer;
  std::uint32_t initFlags;
};
constexpr RatioFields threeToOneFields = {compression3to1, 16, 11, 0x300};
constexpr RatioFields sixToOneFields = {compression6to1, 8, 13, 0x400};

void describeCompression(SampledSoundResource& resource, const StoredFormat& format) {
  resource.header.encoding = compressedSoundEncoding;
  resource.header.compressedSampleSize = format.sampleSize;
  // 3:1 and 6:1 are told by a number and a packet size; any other compression is entered by its
  // four-character code.
  if (!isThreeOrSixToOne(format.compression)) {
    resource.header.compressionId = compressionByFormat;
    resource.header.format = format.compression;
    return;
  }
  const auto& fields = format.compression == threeToOneSound ? threeToOneFields : sixToOneFields;
  resource.header.compressionId = fields.compressionId;
  resource.header.packetBits = fields.packetBits;
  resource.header.synthesizer = fields.synthesizer;
  // Joins the mono or stereo flag that is already there.
  resource.initFlags |= fields.initFlags;
}

ErrorCode setupSoundHeader(Handle sound, std::int16_t channelCount, SampleRate sampleRate,
                           std::int16_t sampleSize, FourCharacterCode compression,
                           std::uint8_t baseNote, std::uint32_t dataBytes,
                           std::int16_t* headerSize) {
  StoredFormat format = {channelCount, sampleRate, sampleSize, compression};
  std::uint32_t packets = 0;
  // Comes first: it rejects channel counts below 1 and may replace format.sampleSize, which
  // describeCompression() enters later.
  if (const ErrorCode error = format.countPackets(dataBytes, packets)) return error;

  SampledSoundResource resource = {.initFlags =
                                       channelCount == 2 ? channelForStereo : channelForMono};
  resource.header.sampleRate = sampleRate;
  resource.header.baseNote = baseNote;
  // Uncompressed 8-bit mono counts bytes, and everything else counts packets: 4000 bytes of
  // uncompressed 16-bit stereo are 4000 * 8 / 32 = 1000 of them.
  if (compression == uncompressedSound && channelCount == 1 && sampleSize == 8) {
    resource.header.length = dataBytes;
  } else {
    resource.header.channelCount = channelCount;
    resource.header.frameCount = packets;
    resource.header.exactRate = format.exactRate();
    std::ranges::reverse(resource.header.exactRate.bytes);  // into host order, as all of it is
    if (compression == uncompressedSound) {
      resource.header.encoding = extendedSoundEncoding;
      resource.header.extendedSampleSize = sampleSize;
    } else {
      describeCompression(resource, format);
    }
  }

  const std::size_t size = soundHeaderInResource + sizeOfHeader(resource.header.encoding);
  // The handle isn't grown here, and nothing is written to one that is too small.
  if (bytesOf(sound).size() < size) return parameterError;
  // Copies no more than this encoding uses, because samples may follow directly behind it.
  std::memcpy(*sound, &resource, size);
  if (headerSize) *headerSize = static_cast<std::int16_t>(size);
  return noError;
}

ErrorCode getSoundResourceFormat(Handle sound, SoundBufferDescription* description,
                                 std::uint32_t* packetCount, std::uint32_t* dataOffset) {
  std::int32_t offset = 0;
  if (const ErrorCode error = GetSoundHeaderOffset(sound, &offset)) return error;
  const auto header = loadSoundHeader(bytesOf(sound), static_cast<std::uint32_t>(offset));
  const auto format = header ? formatOfHeader(*header) : std::nullopt;
  if (!format) return badSoundFormatError;
  *description = format->description;
  *packetCount = static_cast<std::uint32_t>(description->frameCount);
  *dataOffset = static_cast<std::uint32_t>(offset + sizeOfHeader(header->encoding));
  // Comes last, since it turns description->frameCount from packets into frames; *packetCount has
  // taken the count before that. If it fails, the three outputs have been written already.
  return countFrames(format->compressionId, *description);
}

constexpr Implementation operations[] = {
    implements<SetupSoundHeader, setupSoundHeader>(),
    implements<GetSoundResourceFormat, getSoundResourceFormat>(),
};
const OperationList headerOperations{operations};

}  // namespace
}  // namespace lumenfold
