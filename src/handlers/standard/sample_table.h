// A media's samples: when each plays, in which chunk it lies, how long it is, whether decoding can
// begin there. Kept as runs, as movies store it. A lookup tries the run that it found last and that
// run's successor before it searches, so playing costs the same in a table of any size.
//
// Samples, chunks and descriptions count from 1. The tables of a damaged movie may disagree with
// each other: every lookup checks what it finds.
#pragma once

#include <lumenfold/media_samples.h>
#include <lumenfold/sample_descriptions.h>

#include <map>
#include <optional>
#include <vector>

#include "handlers/handler_tools.h"

namespace lumenfold {

/// The fields that all descriptions begin with.
inline SampleDescription& headOf(Handle description) {
  return *static_cast<SampleDescription*>(*description);
}

class SampleTable {
 public:
  struct TimeRun {
    TimeValue start;
    std::int32_t firstSample, count;
    TimeValue duration;
  };
  struct ChunkRun {
    std::int32_t firstSample, firstChunk, samplesPerChunk, descriptionIndex;
  };
  struct ShadowSync {
    std::int32_t sample, syncSample;
  };
  struct SyncNeighbours {
    std::int32_t previous, next;
    bool isSync;
  };
  /// Of the chunks in one data reference.
  struct DataRange {
    std::int32_t first, end;
  };

  TimeValue duration = 0;
  std::int32_t sampleCount = 0;
  std::vector<OwnedHandle> descriptions;
  std::vector<TimeRun> timeRuns;
  std::vector<ChunkRun> chunkRuns;
  std::vector<std::int32_t> chunkOffsets;
  std::int32_t constantSize = 0;
  std::vector<std::int64_t> sizeSums;  // [n]: of samples 1 to n; empty with a constant size
  std::optional<std::vector<std::int32_t>> syncSamples;  // none: all are
  std::vector<ShadowSync> shadowSyncs;
  std::vector<std::uint32_t> sampleIds;                  // may be shorter than the media
  std::map<FourCharacterCode, std::uint32_t> atomFlags;  // as they were read
  std::vector<std::uint8_t> otherAtoms;  // unknown ones as they were read, for the same samples

  /// By data reference; empty until somebody asks for one.
  std::map<std::int32_t, std::optional<DataRange>> dataRanges;
  std::int32_t lastSharedSample = 1;  // where the next search for samples begins

  std::int32_t chunkCount() const { return static_cast<std::int32_t>(chunkOffsets.size()); }
  std::int32_t descriptionCount() const { return static_cast<std::int32_t>(descriptions.size()); }
  bool hasSample(std::int32_t sample) const { return sample >= 1 && sample <= sampleCount; }
  /// Null for a bad index.
  Handle description(std::int32_t index) const;
  /// From 1; 0 for a bad index.
  std::int16_t dataReferenceOf(std::int32_t descriptionIndex) const;

  ErrorCode timeToSample(TimeValue, SampleTiming&) const;
  ErrorCode sampleToTime(std::int32_t sample, SampleTiming&) const;
  ErrorCode sampleToChunk(std::int32_t sample, ChunkPlace&) const;
  ErrorCode chunkToSample(std::int32_t chunk, ChunkPlace&) const;
  ErrorCode bytesOfSamples(std::int32_t first, std::int32_t count, std::int32_t& bytes) const;
  ErrorCode findDescriptionChange(std::int32_t sample, std::int32_t descriptionIndex, bool forward,
                                  std::int32_t& found) const;
  /// `previous` is 0 before the first sync sample.
  SyncNeighbours syncAround(std::int32_t sample, bool forward) const;
  std::int32_t longestSyncGap() const;
  /// How many samples from this one on, at most `limit`, have its duration, size and sync state.
  std::int32_t countAlike(std::int32_t sample, std::int32_t limit) const;

  /// The entries of their own that such samples would need. The first that differ from all before
  /// make these need theirs, too.
  std::int64_t entriesFor(std::int32_t count, std::int32_t sizeEach, bool sync) const;
  /// Samples first, then the chunks that hold them.
  void appendSamples(std::int32_t count, std::int32_t sizeEach, TimeValue durationEach, bool sync);
  void appendChunk(std::int32_t offset, std::int32_t firstSample, std::int32_t count,
                   std::int32_t descriptionIndex);

 private:
  const TimeRun* timeRunOf(std::int32_t sample) const;
  const ChunkRun* chunkRunOf(std::int32_t sample) const;
  void appendSizes(std::int32_t count, std::int32_t sizeEach);
  void appendSyncStates(std::int32_t count, bool sync);

  mutable std::size_t timeHint_ = 0, chunkHint_ = 0, syncHint_ = 0;
};

}  // namespace lumenfold
