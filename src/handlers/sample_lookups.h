// Questions about samples that take more than one request. They go to a media handler, so that
// whoever stands in front of the standard one has its say.
#pragma once

#include <lumenfold/media_samples.h>

#include "handlers/handler_tools.h"

namespace lumenfold {

/// The answer of ChunkCacheCopyBytes when the caller must read the bytes itself.
inline constexpr std::int32_t notCached = 1;

/// The bytes between the start of a chunk and one of its samples.
inline std::int32_t findOffsetInChunk(InstanceReference handler, const ChunkPlace& place,
                                      std::int32_t sample, std::int32_t& offset) {
  offset = 0;
  if (sample == place.firstSample) return noError;
  return SampleTableGetBytes(handler, place.firstSample, sample - place.firstSample, &offset);
}

struct SampleLocation {
  ChunkPlace place;
  std::int32_t offsetInChunk, size;
};

inline std::int32_t locateSample(InstanceReference handler, std::int32_t sample,
                                 SampleLocation& location) {
  if (const std::int32_t error = SampleTableSampleToChunk(handler, sample, &location.place))
    return error;
  if (const std::int32_t error =
          findOffsetInChunk(handler, location.place, sample, location.offsetInChunk))
    return error;
  return SampleTableGetBytes(handler, sample, 1, &location.size);
}

struct SyncState {
  std::int32_t previous = 0, next = 0;  // `previous` is the sample itself when it is a sync sample
  bool isSync = false;
};

/// Before the first sync sample, decoding begins with the media.
inline std::int32_t findSyncState(InstanceReference handler, std::int32_t sample,
                                  SyncState& state) {
  std::int16_t isSync = 0;
  const std::int32_t error =
      SampleTableFindSyncSamples(handler, sample, true, &state.previous, &state.next, &isSync);
  state.isSync = isSync != 0;
  state.previous = std::max(state.previous, 1);
  return error;
}

/// Ends the waiting reads of a chunk's data handler that have this reference value.
inline std::int32_t finishChunkReads(InstanceReference handler, std::int32_t chunk, Word reference,
                                     bool cancel) {
  InstanceReference dataHandler = 0;
  const std::int32_t error = SampleTableGetChunkDataHandler(handler, chunk, &dataHandler);
  return error ? error : DataHandlerFinishReads(dataHandler, reference, cancel);
}

/// Before much memory is taken for bytes of a chunk: a damaged table may name any size.
inline std::int32_t checkThatDataHolds(InstanceReference handler, std::int32_t chunk,
                                       std::int32_t size) {
  constexpr std::int32_t harmless = 0x100000;
  InstanceReference dataHandler = 0;
  std::int32_t dataSize = 0;
  if (size <= harmless) return noError;
  if (const std::int32_t error = SampleTableGetChunkDataHandler(handler, chunk, &dataHandler))
    return error;
  return DataHandlerGetFileSize(dataHandler, &dataSize) == noError && size > dataSize
             ? endOfFileError
             : noError;
}

/// The header of the block whose bytes a read was given.
template <typename Header>
Header& headerBefore(void* bytes) {
  return static_cast<Header*>(bytes)[-1];
}

/// The last thing that a read's completion does: the block may be gone right afterwards.
inline void noteChunkRead(ChunkBlockHeader& header, ErrorCode result) {
  if (result == noError) {
    header.loaded = 1;
  } else {
    header.flags |= chunkReadFailed;
  }
}

inline bool isBeingRead(const ChunkBlockHeader& header) {
  return !header.loaded && !(header.flags & chunkReadFailed);
}

}  // namespace lumenfold
