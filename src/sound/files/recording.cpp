/*
 * Writes the headers around recorded samples, for a sound resource in memory and for an AIFF or
 * AIFC file. Both take two steps, since the length is known only at the end: a header without data
 * is laid out first, the device records behind it, and a finishing call puts in the real size. The
 * format is asked of the device in both steps for a file, but read back from the header for a
 * resource. The device's settings must therefore stay the same while a file is being recorded.
 */
#include "sound/files/recording.h"

#include <lumenfold/sound_files.h>
#include <lumenfold/sound_input.h>

#include "frame/memory.h"
#include "sound/chain/formats.h"
#include "sound/channels/sound_header.h"

namespace lumenfold {
namespace {

/// The device knows the header of any other best.
bool hasFixedHeader(FourCharacterCode compression) {
  return compression == uncompressedSound || isThreeOrSixToOne(compression);
}

ErrorCode writeHeader(FileReference file, const StoredFormat& format, std::uint32_t dataBytes) {
  return SetupAIFFHeader(file, format.channelCount, format.sampleRate, format.sampleSize,
                         format.compression, dataBytes, 0);
}

// Makes the current position the end of the file and cuts off what lies behind. An odd position
// gets one pad byte more: 1001 gives a length of 1002.
ErrorCode endFileHere(FileReference file) {
  std::int32_t position = 0;
  if (const ErrorCode error = GetFilePosition(file, &position)) return error;
  return SetFileLength(file, position + position % 2);
}

/// As an AIFF file holds them.
ErrorCode wantSignedSamples(InstanceReference device, const StoredFormat& format,
                            std::uint16_t on) {
  // Compressed samples have no such setting to change, so this succeeds without asking the device.
  if (format.compression != uncompressedSound) return noError;
  return SetSoundInputInfo(device, inputSignedSamplesInfo, &on);
}

FourCharacterCode compressionOf(const SoundHeader& header) {
  if (header.encoding != compressedSoundEncoding) return uncompressedSound;
  if (header.compressionId == compression3to1) return threeToOneSound;
  return header.compressionId == compression6to1 ? sixToOneSound : +header.format;
}

}  // namespace

// Stops at the first setting the device refuses; those before it are already stored.
ErrorCode getRecordingFormat(InstanceReference device, StoredFormat& format) {
  const std::pair<FourCharacterCode, void*> settings[] = {
      {soundChannelCountInfo, &format.channelCount},
      {soundSampleRateInfo, &format.sampleRate},
      {soundSampleSizeInfo, &format.sampleSize},
      {inputCompressionInfo, &format.compression}};
  for (const auto& [info, value] : settings)
    if (const ErrorCode error = GetSoundInputInfo(device, info, value)) return error;
  return noError;
}

ErrorCode SetupSoundHeaderFromDevice(Handle sound, InstanceReference device) {
  StoredFormat format = {};
  if (const ErrorCode error = getRecordingFormat(device, format)) return error;
  std::int16_t headerSize = 0;
  // The data length is 0 for now; FinishRecordedSoundHeader() puts in the real one.
  return SetupSoundHeader(sound, format.channelCount, format.sampleRate, format.sampleSize,
                          format.compression, middleC, 0, &headerSize);
}

std::uint32_t FinishRecordedSoundHeader(InstanceReference device, Handle sound,
                                        std::uint32_t dataBytes) {
  // A copy of the header is changed and then written back over the resource, so nothing there
  // changes before the end.
  auto header = loadSoundHeader(bytesOf(sound), soundHeaderInResource);
  if (!header) return 0;
  const std::size_t size = sizeOfHeader(header->encoding);
  StoredFormat format = {static_cast<std::int16_t>(header->channelCount), 0,
                         static_cast<std::int16_t>(header->extendedSampleSize),
                         compressionOf(*header)};
  std::uint32_t packets = dataBytes;
  // A standard header holds its length in bytes, the others hold a number of packets.
  if (header->encoding == standardSoundEncoding) {
    header->length = dataBytes;
  } else {
    format.countPackets(dataBytes, packets);
    header->frameCount = packets;
    if (!hasFixedHeader(format.compression))
      GetSoundInputInfo(device, inputCompressedHeaderInfo, &*header);
  }
  // Only the bytes of this kind of header are copied; more would run over the first samples.
  std::memcpy(&bytesOf(sound)[soundHeaderInResource], &*header, size);
  // The size of the whole resource, by which the handle can be cut. An unreadable header answers 0
  // instead.
  return static_cast<std::uint32_t>(soundHeaderInResource + size + dataBytes);
}

ErrorCode BeginRecordingToFile(InstanceReference device, FileReference file) {
  StoredFormat format = {};
  if (const ErrorCode error = SetFilePosition(file, fromStart, 0)) return error;
  if (const ErrorCode error = getRecordingFormat(device, format)) return error;
  if (const ErrorCode error = writeHeader(file, format, 0)) return error;
  // Cuts off what an older file held behind the new header, where the samples will go.
  if (const ErrorCode error = endFileHere(file)) return error;
  return wantSignedSamples(device, format, 1);
}

// Needs the file's position right behind the last sample, where recording left it.
ErrorCode FinishRecordingToFile(InstanceReference device, FileReference file,
                                std::uint32_t dataBytes) {
  StoredFormat format = {};
  // Has to come before the rewind, which loses that position and would have the file cut at its
  // beginning.
  if (const ErrorCode error = endFileHere(file)) return error;
  if (const ErrorCode error = SetFilePosition(file, fromStart, 0)) return error;
  if (const ErrorCode error = getRecordingFormat(device, format)) return error;
  // Kept: the file's header stays as it was begun, and the device's is only asked for.
  if (SoundHeader header = {}; !hasFixedHeader(format.compression))
    return GetSoundInputInfo(device, inputCompressedHeaderInfo, &header);
  // Written over the first header. It has the same length as long as the format is unchanged, so
  // the samples stay where they are.
  if (const ErrorCode error = writeHeader(file, format, dataBytes)) return error;
  // Takes back the signed samples that BeginRecordingToFile() asked for, so later recordings into
  // memory don't get them.
  return wantSignedSamples(device, format, 0);
}

}  // namespace lumenfold
