// Samples as runs: those that follow each other in one chunk and agree in all but their bytes.
#include "handlers/sample_lookups.h"
#include "handlers/standard/standard_handler.h"

namespace lumenfold {

// Means no limit, for bytes as well as for samples. Sums that are compared with it are made in 64
// bits, so they can't overflow.
constexpr std::int32_t anyCount = std::numeric_limits<std::int32_t>::max();

// The size is that of all samples in the run, the duration that of one. findRun fills it in, and
// getSample adds up several of them in another.
struct StandardHandler::Run {
  std::int32_t offset = 0, size = 0, count = 0, descriptionIndex = 0, firstSample = 0;
  TimeValue time = 0, duration = 0;
  std::uint16_t flags = 0;

  bool continuesIn(const Run& next) const {
    return duration == next.duration && descriptionIndex == next.descriptionIndex &&
           flags == next.flags &&
           std::int64_t{size} * next.count == std::int64_t{next.size} * count;
  }
};

// At least 1, even if the table can't answer, because callers divide by it.
std::int32_t StandardHandler::packetSamplesAt(std::int32_t sample) {
  std::int32_t count = 1;
  SampleTableGetPacketSamples(target_, sample, 0, &count);
  return std::max(count, 1);
}

std::int32_t StandardHandler::describeRun(std::int32_t sample, std::int32_t maximumCount,
                                          SampleReferenceRecord& record,
                                          std::int32_t& descriptionIndex) {
  ChunkPlace place;
  SampleTiming timing;
  SyncState sync;
  std::int32_t chunkOffset = 0, offsetInChunk = 0, size = 0;
  if (const std::int32_t error = SampleTableSampleToChunk(target_, sample, &place)) return error;
  if (const std::int32_t error = SampleTableSampleToTime(target_, sample, &timing)) return error;
  if (const std::int32_t error = findSyncState(target_, sample, sync)) return error;
  if (const std::int32_t error = SampleTableGetChunk(target_, place.chunk, nullptr, &chunkOffset))
    return error;
  if (const std::int32_t error = findOffsetInChunk(target_, place, sample, offsetInChunk))
    return error;

  // In a chunk of 10 samples that starts at sample 11, sample 14 has 7 left, itself included.
  const std::int32_t leftInChunk = place.sampleCount - (sample - place.firstSample);
  if (maximumCount < leftInChunk) {  // a part of a packet has no bytes of its own
    const std::int32_t packet = packetSamplesAt(sample);
    // Rounded down to whole packets, but to one at least: with packets of 4, a limit of 10 becomes
    // 8 and a limit of 3 becomes 4. A run may thus be longer than was asked for.
    maximumCount = std::max(maximumCount - maximumCount % packet, packet);
  }
  const std::int32_t count = table_->countAlike(sample, std::min(maximumCount, leftInChunk));
  if (const std::int32_t error = SampleTableGetBytes(target_, sample, count, &size)) return error;
  // A negative chunk offset is passed on as it is, with nothing added.
  const std::int32_t offset =
      chunkOffset < 0 ? chunkOffset : clampedTo32Bits(std::int64_t{chunkOffset} + offsetInChunk);
  record = {offset, size, timing.duration, count, sync.isSync ? std::uint16_t{0} : sampleNotSync};
  descriptionIndex = place.descriptionIndex;
  return noError;
}

std::int32_t StandardHandler::getReferences(TimeValue time, TimeValue* sampleTime,
                                            Handle description, std::int32_t* descriptionIndex,
                                            std::int32_t maximumCount, TimeValue maximumDuration,
                                            std::int32_t maximumRecords,
                                            SampleReferenceRecord* records,
                                            std::int32_t* recordCount) {
  // Told first, so that an early return leaves no stale count.
  tell(recordCount, 0);
  if (!table_) return noSampleTableError;
  SampleTiming first;
  ChunkPlace place;
  if (const std::int32_t error = SampleTableTimeToSample(target_, time, &first)) return error;
  if (const std::int32_t error = SampleTableSampleToChunk(target_, first.sample, &place))
    return error;
  if (!table_->description(place.descriptionIndex)) return descriptionIndexError;
  if (const std::int32_t error =
          description ? getDescription(place.descriptionIndex, description) : noError)
    return error;
  tell(sampleTime, first.time);
  tell(descriptionIndex, place.descriptionIndex);

  // The end is exclusive and samples count from 1, hence the one more.
  std::int64_t end = std::int64_t{table_->sampleCount} + 1;
  // In 64 bits, because getSample passes the largest count there is when it wants no limit.
  if (maximumCount > 0) end = std::min(end, std::int64_t{first.sample} + maximumCount);
  // The last moment counts in: time 1000 with a duration of 500 asks for the sample at 1499, and
  // the end goes behind its packet. If no sample is found there, the end stays as it was.
  if (SampleTiming last;
      maximumDuration > 0 &&
      SampleTableTimeToSample(target_, clampedTo32Bits(std::int64_t{time} + maximumDuration - 1),
                              &last) == noError)
    end = std::min(end, std::int64_t{last.sample} + packetSamplesAt(last.sample));

  // Each pass fills one record with one run. A run that was rounded up to a packet may pass the
  // end, which also stops the loop. Without records the count stays 0.
  for (std::int32_t sample = first.sample, filled = 0;
       records && sample < end && filled < maximumRecords;) {
    SampleReferenceRecord record;
    std::int32_t ownDescription = 0;
    if (const std::int32_t error =
            describeRun(sample, static_cast<std::int32_t>(end - sample), record, ownDescription))
      return error;
    // The caller is told one description for all records, so a run with another one ends the list.
    if (ownDescription != place.descriptionIndex) break;
    records[filled] = record;
    tell(recordCount, ++filled);
    sample += record.count;
  }
  return noError;
}

std::int32_t StandardHandler::getReference(std::int32_t* offset, std::int32_t* size, TimeValue time,
                                           TimeValue* sampleTime, TimeValue* duration,
                                           Handle description, std::int32_t* descriptionIndex,
                                           std::int32_t maximumCount, std::int32_t* count,
                                           std::uint16_t* flags) {
  SampleReferenceRecord record;
  std::int32_t found = 0;
  if (const std::int32_t error =
          SampleTableGetReferences(target_, time, sampleTime, description, descriptionIndex,
                                   maximumCount, 0, 1, &record, &found))
    return error;
  if (found != 1) return inconsistentRequestError;
  tell(offset, record.offset);
  tell(size, record.size);
  tell(duration, record.durationPerSample);
  tell(count, record.count);
  tell(flags, record.flags);
  return noError;
}

// ---- Their bytes -------------------------------------------------------------------------------

std::int32_t StandardHandler::findRun(TimeValue time, Handle description, std::int32_t maximumCount,
                                      Run& run) {
  if (const std::int32_t error = MediaHandlerGetSampleReference(
          target_, &run.offset, &run.size, time, &run.time, &run.duration, description,
          &run.descriptionIndex, maximumCount, &run.count, &run.flags))
    return error;
  // Goes by the start of the sample found and not by the time asked for, which may lie within the
  // sample.
  return timeToSample(run.time, &run.firstSample, nullptr, nullptr);
}

/// To what the budget allows, but one packet at least.
std::int32_t StandardHandler::shortenRun(Run& run, std::int64_t budget) {
  if (run.size <= budget) return noError;
  const std::int32_t packet = packetSamplesAt(run.firstSample);
  if (run.count <= packet) return noError;
  // With 1000 bytes left, a run of 40 samples in 4000 bytes can afford 10; packets of 4 make that
  // 8. The budget is below the size here, so the result fits and the divisor isn't 0.
  const auto affordable = static_cast<std::int32_t>(budget * run.count / run.size);
  run.count = std::max(affordable - affordable % packet, packet);
  return SampleTableGetBytes(target_, run.firstSample, run.count, &run.size);
}

std::int32_t StandardHandler::readRun(const Run& run, Handle data, std::int32_t offsetInHandle) {
  ChunkPlace place;
  std::int32_t offsetInChunk = 0;
  if (const std::int32_t error = SampleTableSampleToChunk(target_, run.firstSample, &place))
    return error;
  // Checked before the handle grows, so that a run refused here costs no memory.
  if (const std::int32_t error = checkThatDataHolds(target_, place.chunk, run.size)) return error;
  if (const ErrorCode error = growHandleTo(data, std::int64_t{offsetInHandle} + run.size))
    return error;
  if (const std::int32_t error = findOffsetInChunk(target_, place, run.firstSample, offsetInChunk))
    return error;
  // The cache is tried first and counts from the start of the chunk. If it fails for whatever
  // reason, the bytes are read through the data handler, which takes the run's own offset.
  if (ChunkCacheCopyBytes(target_, data, run.firstSample, run.count, &place, offsetInChunk,
                          offsetInHandle, run.size) == noError)
    return noError;
  InstanceReference dataHandler = 0;
  if (const std::int32_t error = SampleTableGetChunkDataHandler(target_, place.chunk, &dataHandler))
    return error;
  return DataHandlerRead(dataHandler, data, offsetInHandle, run.offset, run.size);
}

std::int32_t StandardHandler::getSample(Handle data, std::int32_t maximumSize, std::int32_t* size,
                                        TimeValue time, TimeValue* sampleTime, TimeValue* duration,
                                        Handle description, std::int32_t* descriptionIndex,
                                        std::int32_t maximumCount, std::int32_t* count,
                                        std::uint16_t* flags) {
  // With no limit from the caller or the handler, a single run is returned. A handler's limit is a
  // budget that runs are shortened to; a caller's is not, and a run that exceeds it is refused
  // whole.
  const bool oneRun = maximumSize <= 0 && maximumChunkSize_ <= 0;
  const std::int64_t budget = maximumSize > 0 || oneRun ? anyCount : maximumChunkSize_;
  if (maximumCount <= 0) maximumCount = anyCount;
  Run all;
  std::int32_t error = noError;
  do {
    const bool isFirst = all.count == 0;
    Run run;
    error = findRun(time, isFirst ? description : nullptr, maximumCount - all.count, run);
    // A later run must start just where the last one ended and be of the same kind, or it is left
    // for the next call.
    if (error || (!isFirst && (run.time != time || !all.continuesIn(run)))) break;
    error = shortenRun(run, budget - all.size);
    // The caller's limit applies only if there is a handle to fill.
    if (!error &&
        std::int64_t{all.size} + run.size > (data && maximumSize > 0 ? maximumSize : anyCount))
      error = sampleTooLargeError;
    if (!error && data) error = readRun(run, data, all.size);
    if (error) break;
    // Four samples of 25 from time 100 lead to 200, where the next run is looked for.
    time = run.time + run.count * run.duration;
    if (isFirst) {
      all = run;
    } else {
      all.size += run.size;
      all.count += run.count;
    }
  } while (!oneRun && all.size < budget && all.count < maximumCount);

  tell(size, all.size);
  tell(count, all.count);
  // An error counts only if nothing was gathered. After a first run, the samples read so far are
  // returned with noError, and totals leave out the run that failed.
  if (all.count == 0) return error;
  tell(sampleTime, all.time);
  tell(duration, all.duration);
  tell(descriptionIndex, all.descriptionIndex);
  tell(flags, all.flags);
  return noError;
}

}  // namespace lumenfold
