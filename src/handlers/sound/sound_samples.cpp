// The sample table's requests, as sound needs them: bytes by the description, and whole packets.
#include <lumenfold/sample_descriptions.h>

#include "handlers/sound/sound_handler.h"
#include "handlers/standard/chunk_cache.h"
#include "storage/field_swapper.h"

namespace lumenfold {
namespace {

/// Extensions stay big-endian.
std::int32_t swapDescription(Handle description, ResourceDirection direction) {
  FieldSwapper swapper(bytesOf(description), direction);
  swapper.skip(sizeof(SampleDescription));
  const std::uint16_t version = swapper.word();
  swapper.fields("w l 4w l");  // from the revision to the sample rate
  if (version != 0) swapper.fields("4l");
  return swapper.failed() ? badMovieAtomError : noError;
}

}  // namespace

std::int32_t SoundHandler::descriptionToNative(Handle description) {
  return swapDescription(description, ResourceDirection::toHost);
}
std::int32_t SoundHandler::descriptionToStored(Handle description) {
  return swapDescription(description, ResourceDirection::toStored);
}

std::int32_t SoundHandler::formatOf(std::int32_t descriptionIndex, SoundFormat& format) const {
  Handle description = nullptr;
  const std::int32_t error = SampleTableGetDescription(delegate, descriptionIndex, &description);
  return error ? error : readSoundFormat(description, format);
}

std::int32_t SoundHandler::formatAt(std::int32_t sample, SoundFormat& format) const {
  ChunkPlace place;
  const std::int32_t error = SampleTableSampleToChunk(delegate, sample, &place);
  return error ? error : formatOf(place.descriptionIndex, format);
}

// ---- Adding ------------------------------------------------------------------------------------

std::int32_t SoundHandler::addSampleReference(std::int32_t offset, std::int32_t, TimeValue duration,
                                              Handle description, std::int32_t count,
                                              std::uint16_t flags, TimeValue* time) {
  return MediaHandlerAddSampleReference(delegate, offset, count, duration, description, count,
                                        flags, time);
}

std::int32_t SoundHandler::addSampleReferences(Handle description, std::uint16_t flags,
                                               TimeValue* time, TimeValue* addedDuration,
                                               std::int32_t first, std::int32_t last,
                                               SampleReferenceRecord* records, std::int32_t* used) {
  if (!records || first < 0) return parameterError;
  for (std::int32_t index = first; index <= last; ++index)
    records[index].size = records[index].count;
  return MediaHandlerAddSampleReferences(delegate, description, flags, time, addedDuration, first,
                                         last, records, used);
}

/// Half a second, unless the media has a maximum of its own.
std::int32_t SoundHandler::getChunkSizes(std::int32_t* outPreferred, std::int32_t* outMaximum) {
  std::int32_t preferred = 0, maximum = 0;
  MediaHandlerGetChunkSizes(delegate, &preferred, &maximum);
  SoundFormat format;
  const std::int32_t error = formatOf(1, format);
  if (maximum == 0) {
    preferred = 0;
    maximum = error ? usualChunkSize
                    : clampedTo32Bits((std::int64_t{format.bytesOf(mediaScale_)} + 2) / 2);
  }
  if (!error && format.bytesPerPacket >= 2)
    maximum = clampedTo32Bits(std::int64_t{maximum} + format.bytesPerPacket -
                              maximum % format.bytesPerPacket);
  tell(outPreferred, preferred);
  tell(outMaximum, maximum);
  return error;
}

// ---- Lookups -----------------------------------------------------------------------------------

// Packets count from the start of their chunk: the samples before it may be of another format.
std::int32_t SoundHandler::findSampleAt(TimeValue time, SampleTiming* timing) {
  if (const std::int32_t error = SampleTableTimeToSample(delegate, time, timing); error || !timing)
    return error;
  ChunkPlace place;
  SoundFormat format;
  if (const std::int32_t error = SampleTableSampleToChunk(delegate, timing->sample, &place))
    return error;
  if (const std::int32_t error = formatOf(place.descriptionIndex, format)) return error;
  const std::int32_t intoPacket = (timing->sample - place.firstSample) % format.framesPerPacket;
  return intoPacket == 0 ? noError
                         : SampleTableSampleToTime(delegate, timing->sample - intoPacket, timing);
}

std::int32_t SoundHandler::getBytes(std::int32_t first, std::int32_t count, std::int32_t* size) {
  std::int32_t sampleCount = 0;
  if (const std::int32_t error = SampleTableCountSamples(delegate, &sampleCount)) return error;
  if (first < 1 || first > sampleCount) return sampleNumberError;
  if (count < 1) return parameterError;
  const auto end = static_cast<std::int32_t>(
      std::min(std::int64_t{first} + count, std::int64_t{sampleCount} + 1));
  std::int64_t bytes = 0;
  for (std::int32_t sample = first, change = 0; sample < end; sample = change) {
    SoundFormat format;
    if (const std::int32_t error = formatAt(sample, format)) return error;
    if (const std::int32_t error =
            SampleTableFindDescriptionChange(delegate, sample, 0, true, &change))
      return error;
    change = std::clamp(change, sample + 1, end);
    bytes += format.bytesOf(change - sample);
  }
  tell(size, clampedTo32Bits(bytes));
  return noError;
}

std::int32_t SoundHandler::getPacketSamples(std::int32_t sample, std::int32_t descriptionIndex,
                                            std::int32_t* count) {
  SoundFormat format;
  const std::int32_t error =
      sample != 0 ? formatAt(sample, format) : formatOf(descriptionIndex, format);
  tell(count, error ? 1 : format.framesPerPacket);
  return error;
}

std::int32_t SoundHandler::getGroupBytes(std::int32_t descriptionIndex, std::int32_t count,
                                         std::int32_t, std::int32_t* size) {
  SoundFormat format;
  if (const std::int32_t error = formatOf(descriptionIndex, format)) return error;
  const std::int32_t bytes = format.bytesOf(count);
  tell(size, bytes != 0 ? bytes : format.bytesPerChannel);
  return noError;
}

// ---- Chunks ------------------------------------------------------------------------------------

std::int32_t SoundHandler::getBlock(std::int32_t chunk, Handle* out, std::int32_t size) {
  Handle block = nullptr;
  const std::int32_t state = ChunkCacheGetBlock(delegate, chunk, &block, size);
  tell(out, block);
  if (state != chunkAbsent || !handleHolds(block, 0, sizeof(SoundBlockHeader))) return state;
  ChunkPlace place;
  SoundFormat format;
  std::int32_t error = SampleTableChunkToSample(delegate, chunk, &place);
  if (!error) error = formatOf(place.descriptionIndex, format);
  if (error) {
    ChunkCacheRelease(delegate, block);
    return error;
  }
  auto& header = headerOf<SoundBlockHeader>(block);
  header.format = format;
  header.size = size;
  header.abilities = channel_.abilities;
  return chunkAbsent;
}

std::int32_t SoundHandler::copyCachedBytes(Handle to, std::int32_t, std::int32_t,
                                           const ChunkPlace* place, std::int32_t offsetInChunk,
                                           std::int32_t offsetInHandle, std::int32_t size) {
  if (!place || !handleHolds(to, offsetInHandle, size)) return parameterError;
  const bool inUse = chunks_.isHeld(place->chunk);
  Handle cached = nullptr;
  if (ChunkCacheGetBlock(delegate, place->chunk, &cached, 0) != chunkLoaded) return notCached;
  const HeldChunks::Hold chunk = chunks_.find(place->chunk);
  if (!inUse) chunk->keepCached = true;
  auto& block = static_cast<SoundBlockHeader&>(*chunk->header);
  const auto lock = playList_.lock();
  const std::uint8_t* bytes = chunk->bytesAt(offsetInChunk, size);
  if (!bytes || block.reduced || (inUse && (block.reversed || block.signFlipped))) return notCached;
  block.setReversed(false);
  std::uint8_t* const copy = bytesOf(to).data() + offsetInHandle;
  std::copy_n(bytes, size, copy);
  if (block.signFlipped) flipSigns({copy, copy + size});
  return noError;
}

std::int32_t SoundHandler::loadRange(TimeValue time, TimeValue duration, std::int32_t flags) {
  SampleTiming timing;
  SoundFormat format;
  // Kept: with negative flags, sound of more than 8 bits isn't loaded at all.
  if (flags < 0 && SampleTableTimeToSample(delegate, time, &timing) == noError &&
      formatAt(timing.sample, format) == noError && format.sampleSize > 8)
    return noError;
  if (flags & (loadAroundStart | loadAroundEnd))
    duration = clampedTo32Bits(2 * std::int64_t{mediaScale_});
  return MediaHandlerLoadRange(delegate, time, duration, flags);
}

}  // namespace lumenfold
