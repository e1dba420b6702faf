// What the movie operations ask about samples, put together from the sample table's requests.
#include "handlers/sample_lookups.h"
#include "handlers/standard/standard_handler.h"

namespace lumenfold {

std::int32_t StandardHandler::getDescription(std::int32_t index, Handle description) {
  if (!description) return parameterError;
  Handle stored = nullptr;
  const std::int32_t error = SampleTableGetDescription(target_, index, &stored);
  return error ? error : fillHandle(description, stored);
}

// The caller keeps its own handle, since the table gets a copy. After success the copy is left to
// the table, so only a failed call destroys it here.
std::int32_t StandardHandler::replaceDescription(std::int32_t index, Handle description) {
  if (!description) return noDescriptionError;
  const Handle copy = newHandleCopy(description);
  if (!copy) return memoryFullError;
  const std::int32_t error = SampleTableReplaceDescription(target_, index, copy);
  if (error) DestroyHandle(copy);
  return error;
}

std::int32_t StandardHandler::sampleToTime(std::int32_t sample, TimeValue* time,
                                           TimeValue* duration) {
  SampleTiming timing;
  if (const std::int32_t error = SampleTableSampleToTime(target_, sample, &timing)) return error;
  tell(time, timing.time);
  tell(duration, timing.duration);
  return noError;
}

std::int32_t StandardHandler::timeToSample(TimeValue time, std::int32_t* sample,
                                           TimeValue* sampleTime, TimeValue* duration) {
  // Zeroed because the sample is told even after an error. Time and duration are told only on
  // success.
  SampleTiming timing = {};
  const std::int32_t error = SampleTableTimeToSample(target_, time, &timing);
  tell(sample, timing.sample);
  if (error) return error;
  tell(sampleTime, timing.time);
  tell(duration, timing.duration);
  return noError;
}

std::int32_t StandardHandler::getDataSize(TimeValue time, TimeValue duration, std::int32_t* size) {
  if (!table_) return noSampleTableError;
  const TimeValue start = std::max(time, 0);
  // The end counts from the unclipped time: 150 units from -50 end at 100, not at 150. The sum is
  // made in 64 bits, so a long duration cannot wrap before it is cut to the media's end.
  const TimeValue end = std::min(clampedTo32Bits(std::int64_t{time} + duration), table_->duration);
  if (start >= end) return noError;
  SampleTiming first, last;
  if (const std::int32_t error = SampleTableTimeToSample(target_, start, &first)) return error;
  // The end is exclusive, so the last sample wanted plays at end - 1. With samples of 100 units
  // each, 150 units from 150 ask at 150 and 299 and get samples 2 and 3. The count is then 3 - 2 +
  // packetSamplesAt(3), which is 2 if a packet holds one sample.
  if (const std::int32_t error = SampleTableTimeToSample(target_, end - 1, &last)) return error;
  const std::int64_t count =
      std::int64_t{last.sample} - first.sample + packetSamplesAt(last.sample);
  return SampleTableGetBytes(target_, first.sample, clampedTo32Bits(count), size);
}

// ---- Boundaries --------------------------------------------------------------------------------
// Each finds the sample at whose start the boundary lies; one that doesn't exist stands for none.
// `here` tells that the sample's own start will do.

std::int32_t StandardHandler::findSampleBoundary(const SampleTiming& at, bool forward, bool here,
                                                 std::int32_t& found) {
  // Backward from sample 1 this gives 0, a number that no sample has. Forward it steps over a
  // whole packet, in 64 bits so that the sum cannot overflow before it is clamped.
  const std::int64_t next =
      forward ? std::int64_t{at.sample} + packetSamplesAt(at.sample) : at.sample - 1;
  found = here ? at.sample : clampedTo32Bits(next);
  return noError;
}

std::int32_t StandardHandler::findSyncBoundary(const SampleTiming& at, bool forward, bool here,
                                               std::int32_t& found) {
  std::int32_t previous = 0, next = 0;
  std::int16_t isSync = 0;
  if (const std::int32_t error =
          SampleTableFindSyncSamples(target_, at.sample, forward, &previous, &next, &isSync))
    return error;
  if (isSync && here) {
    found = at.sample;
  } else if (forward) {
    // A neighbour that doesn't lie beyond the sample means that there is none in that direction.
    found = next > at.sample ? next : 0;
    // With 1024 samples in a packet, at sample 1 and with 2 as the next sync sample, the boundary
    // becomes 1025 in place of 2.
    if (next == at.sample + 1)
      findSampleBoundary(at, true, false, found);  // packets are not parted
  } else {
    found = previous < at.sample ? previous : 0;
  }
  return noError;
}

std::int32_t StandardHandler::findDescriptionBoundary(const SampleTiming& at, bool forward,
                                                      bool here, TimeValue describedTime,
                                                      std::int32_t& found) {
  found = at.sample;
  // Without a time to compare with, the sample itself is the answer.
  if (describedTime == -1) return noError;
  SampleTiming described;
  ChunkPlace place, own, before;
  if (const std::int32_t error = SampleTableTimeToSample(target_, describedTime, &described))
    return error;
  if (const std::int32_t error = SampleTableSampleToChunk(target_, described.sample, &place))
    return error;
  // The sample's own start is a boundary if the sample before it has another description; `found`
  // holds it already. Sample 1 has none before it, so a failed lookup isn't an error here but
  // leaves the answer to the search below.
  if (here && SampleTableSampleToChunk(target_, at.sample, &own) == noError &&
      SampleTableSampleToChunk(target_, at.sample - 1, &before) == noError &&
      own.descriptionIndex != before.descriptionIndex)
    return noError;
  return SampleTableFindDescriptionChange(target_, at.sample, place.descriptionIndex, forward,
                                          &found);
}

// Works in three steps: from the time to its sample, from there to the sample at the boundary, and
// back to a time. -1 is told first and stays when a step fails. If the flags ask for several
// kinds, samples and steps win over sync samples, and these over descriptions.
std::int32_t StandardHandler::findBoundary(std::uint16_t flags, TimeValue time, FixedPoint rate,
                                           TimeValue* found, Word, TimeValue describedTime) {
  tell(found, -1);
  const bool ofSample = flags & (boundaryOfSample | boundaryOfStep);
  if (!ofSample && !(flags & (boundaryOfSyncSample | boundaryOfDescription))) return parameterError;
  SampleTiming at, boundary;
  std::int32_t sample = 0;
  std::int32_t error = SampleTableTimeToSample(target_, time, &at);
  if (!error) {
    const bool forward = rate >= 0;
    // Forward, the start will do only if the time is exactly on it: at 150, a sample that began at
    // 100 has its start behind it. Backward, the start is never too late. A rate of 0 counts as
    // forward.
    const bool here = flags & boundaryMayBeHere && (!forward || at.time == time);
    error = ofSample ? findSampleBoundary(at, forward, here, sample)
            : flags & boundaryOfSyncSample
                ? findSyncBoundary(at, forward, here, sample)
                : findDescriptionBoundary(at, forward, here, describedTime, sample);
  }
  if (!error) error = SampleTableSampleToTime(target_, sample, &boundary);
  if (!error) tell(found, boundary.time);
  // Running out of samples is an answer and not a failure: the caller gets noError and the -1 from
  // above.
  const bool none =
      error == invalidTimeError || error == sampleNumberError || error == timeNotInTrackError;
  return none ? noError : error;
}

// ---- Progressive loading -----------------------------------------------------------------------

/// A step in which no run begins waits for the next run; behind the last one, for that.
static void fillGaps(std::span<std::uint32_t> slots) {
  // From {0, 500, 0, 900, 0} this makes {500, 500, 900, 900, 900}. A row without any run stays 0.
  const auto last =
      std::find_if(slots.rbegin(), slots.rend(), [](std::uint32_t end) { return end != 0; });
  std::uint32_t end = last == slots.rend() ? 0 : *last;
  for (auto slot = slots.rbegin(); slot != slots.rend(); ++slot) end = *slot = *slot ? *slot : end;
}

std::int32_t StandardHandler::getLoadTable(Handle table, TimeValue start, TimeValue end,
                                           TimeValue step, std::int16_t first, std::int16_t last,
                                           std::int32_t* stepCount) {
  if (!table_) return noSampleTableError;
  // A first reference of -1 asks for all of them. The check below lets `last` be one less than
  // `first`, which gives no rows.
  if (first == -1) std::tie(first, last) = std::pair(1, referenceCount());
  if (!table || start < 0 || step < 1 || end > table_->duration || last < first - 1)
    return parameterError;
  // Rounded up, so that a part of a step at the end has a slot, too: 0 to 1000 by 300 makes 4.
  const std::int64_t steps =
      std::max<std::int64_t>((std::int64_t{end} - start + step - 1) / step, 1);
  const std::int64_t rows = last - first + 1;
  if (const ErrorCode error =
          setHandleLength(table, rows * steps * std::int64_t{sizeof(std::uint32_t)}))
    return error;
  // fillGaps() takes 0 for a slot in which no run begins, and the maximum in the loop starts from
  // it.
  std::ranges::fill(bytesOf(table), 0);
  tell(stepCount, static_cast<std::int32_t>(steps));
  // Goes through the handle at each use, so no pointer into its block is kept across the calls in
  // the loop.
  const auto row = [&](std::int64_t index) {
    return static_cast<std::uint32_t*>(*table) + index * steps;
  };

  for (TimeValue time = start; time < end;) {
    SampleReferenceRecord run;
    std::int32_t descriptionIndex = 0, runCount = 0;
    // The call below may change `time`. The end of the loop goes at least one unit beyond what was
    // asked, so a run without length cannot hold it up forever.
    const TimeValue asked = time;
    if (const std::int32_t error = MediaHandlerGetSampleReferences(
            target_, asked, &time, nullptr, &descriptionIndex, 0, 0, 1, &run, &runCount))
      return error;
    if (runCount == 0) break;
    if (const std::int64_t index = table_->dataReferenceOf(descriptionIndex) - first;
        index >= 0 && index < rows) {
      // A run that began before `start` counts in the first step. The slot keeps the highest end,
      // as runs need not lie in the file in the order in which they play: ends of 900 and 400
      // leave 900.
      std::uint32_t& slot = row(index)[(std::max(time, start) - start) / step];
      slot = std::max(slot, static_cast<std::uint32_t>(std::int64_t{run.offset} + run.size));
    }
    time = std::max(time + run.count * run.durationPerSample, asked + 1);
  }
  for (std::int64_t index = 0; index < rows; ++index) fillGaps({row(index), row(index) + steps});
  return noError;
}

}  // namespace lumenfold
