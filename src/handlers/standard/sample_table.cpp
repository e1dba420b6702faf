/*
 * Finds samples by time, number, chunk and size, and lets a table grow at its end. The lookups go
 * through findRun(), which picks a run from a sorted list, and then divide or multiply to get the
 * place within that run. Time, chunk and sync lookups each have a hint that even const methods
 * change, so one table must not be searched by two threads at once. Growing relies on the old
 * sample count, which is why appendSamples() raises it only after sizes, sync states and time runs
 * have been dealt with.
 */
#include "handlers/standard/sample_table.h"

#include <lumenfold/sample_descriptions.h>

#include <functional>
#include <numeric>

namespace lumenfold {
namespace {

/// The last run whose key is not above the wanted one; null when there is none.
template <auto Key, typename Run>
const Run* findRun(const std::vector<Run>& runs, std::int32_t wanted, std::size_t& hint) {
  const Run* const first = runs.data();
  const std::size_t count = runs.size();
  const auto keyAt = [&](std::size_t index) { return std::invoke(Key, first[index]); };
  // The index is checked first, so a hint left over from a longer list does no harm. The last run
  // has no upper limit here; callers check whether it really reaches that far.
  const auto covers = [&](std::size_t index) {
    return index < count && keyAt(index) <= wanted &&
           (index + 1 == count || keyAt(index + 1) > wanted);
  };
  // With keys 1, 11 and 21, a hint of 0 and 15 wanted, the first test fails, as 11 is not above
  // 15, and the second finds the run at 11.
  if (covers(hint) || covers(++hint)) return first + hint;
  // The binary search needs keys in ascending order.
  const Run* behind = std::upper_bound(
      first, first + count, wanted,
      [](std::int32_t key, const Run& run) { return key < std::invoke(Key, run); });
  if (behind == first) return nullptr;
  hint = static_cast<std::size_t>(behind - first - 1);
  return behind - 1;
}

// The key for a plain list of sample numbers, so that findRun() can search the sync samples, too.
constexpr std::int32_t itself(std::int32_t sample) { return sample; }

}  // namespace

Handle SampleTable::description(std::int32_t index) const {
  if (index < 1 || index > descriptionCount()) return nullptr;
  return descriptions[static_cast<std::size_t>(index - 1)];
}

std::int16_t SampleTable::dataReferenceOf(std::int32_t descriptionIndex) const {
  const Handle handle = description(descriptionIndex);
  if (!handle) return 0;
  const std::int16_t index = headOf(handle).dataReferenceIndex;
  // A stored 0 is taken for the first data reference, which keeps 0 free to mean a bad index.
  return index == 0 ? std::int16_t{1} : index;
}

// ---- Lookups -----------------------------------------------------------------------------------

const SampleTable::TimeRun* SampleTable::timeRunOf(std::int32_t sample) const {
  const TimeRun* run =
      hasSample(sample) ? findRun<&TimeRun::firstSample>(timeRuns, sample, timeHint_) : nullptr;
  // The sizes may promise more samples than the time runs cover. If the last run has 5 samples
  // from 11 on, sample 16 gets null even when sampleCount is 20.
  return run && sample - run->firstSample < run->count ? run : nullptr;
}

const SampleTable::ChunkRun* SampleTable::chunkRunOf(std::int32_t sample) const {
  // A chunk run doesn't know where it ends, so sampleToChunk() still has to compare its result
  // with chunkCount().
  return findRun<&ChunkRun::firstSample>(chunkRuns, sample, chunkHint_);
}

ErrorCode SampleTable::timeToSample(TimeValue time, SampleTiming& timing) const {
  if (time < 0 || time >= duration) return invalidTimeError;
  // Not tested for null: runs are read and appended from time 0 on without gaps, so a time below
  // `duration` has one.
  const TimeRun& run = *findRun<&TimeRun::start>(timeRuns, time, timeHint_);
  // In a run from sample 11 at time 1000 with 100 units each, time 1250 is 2 samples on: sample
  // 13, which starts at 1200.
  const std::int32_t passed = (time - run.start) / run.duration;
  if (!hasSample(run.firstSample + passed)) return sampleNumberError;
  timing = {run.firstSample + passed, run.start + passed * run.duration, run.duration};
  return noError;
}

ErrorCode SampleTable::sampleToTime(std::int32_t sample, SampleTiming& timing) const {
  const TimeRun* run = timeRunOf(sample);
  if (!run) return sampleNumberError;
  timing = {sample, run->start + (sample - run->firstSample) * run->duration, run->duration};
  return noError;
}

ErrorCode SampleTable::sampleToChunk(std::int32_t sample, ChunkPlace& place) const {
  if (!hasSample(sample)) return sampleNumberError;
  const ChunkRun* run = chunkRunOf(sample);
  if (!run) return chunkNumberError;
  // Whole chunks between the start of the run and the sample. With chunks of 10 from sample 21 and
  // chunk 3 on, sample 45 is 2 chunks on: it lies in chunk 5, whose first sample is 41.
  const std::int32_t passed = (sample - run->firstSample) / run->samplesPerChunk;
  if (std::int64_t{run->firstChunk} + passed > chunkCount()) return chunkNumberError;
  place = {run->firstChunk + passed, run->firstSample + passed * run->samplesPerChunk,
           run->samplesPerChunk, run->descriptionIndex};
  return noError;
}

ErrorCode SampleTable::chunkToSample(std::int32_t chunk, ChunkPlace& place) const {
  if (chunk < 1 || chunk > chunkCount()) return chunkNumberError;
  const ChunkRun* run = findRun<&ChunkRun::firstChunk>(chunkRuns, chunk, chunkHint_);
  if (!run) return chunkNumberError;
  const std::int64_t firstSample =
      run->firstSample + std::int64_t{chunk - run->firstChunk} * run->samplesPerChunk;
  // There may be more chunks than the samples can fill; one that would begin behind the last
  // sample has none.
  if (firstSample > sampleCount) return sampleNumberError;
  place = {chunk, static_cast<std::int32_t>(firstSample), run->samplesPerChunk,
           run->descriptionIndex};
  return noError;
}

ErrorCode SampleTable::bytesOfSamples(std::int32_t first, std::int32_t count,
                                      std::int32_t& bytes) const {
  if (!hasSample(first)) return sampleNumberError;
  if (count < 1) return parameterError;
  // A count that reaches beyond the media is cut, not refused.
  count = std::min(count, sampleCount - first + 1);
  const std::int64_t* sums = sizeSums.data();
  // Sizes of 10, 20 and 30 have the sums 0, 10, 30 and 60, so two samples from sample 2 on take 60
  // - 10 = 50 bytes.
  bytes = clampedTo32Bits(sizeSums.empty() ? std::int64_t{count} * constantSize
                                           : sums[first - 1 + count] - sums[first - 1]);
  return bytes >= 0 ? noError : badMovieAtomError;
}

ErrorCode SampleTable::findDescriptionChange(std::int32_t sample, std::int32_t descriptionIndex,
                                             bool forward, std::int32_t& found) const {
  // One behind the last sample, or 0, stands for no change in that direction.
  found = forward ? sampleCount + 1 : 0;
  if (descriptionCount() < 2) return noError;
  if (!hasSample(sample)) return sampleNumberError;
  const ChunkRun* own = chunkRunOf(sample);
  if (!own) return chunkNumberError;
  // A description index of 0 compares with the sample's own. Any other that differs from it makes
  // this sample the change.
  if (descriptionIndex != 0 && descriptionIndex != own->descriptionIndex) {
    found = sample;
    return noError;
  }
  const std::int64_t step = forward ? 1 : -1;
  for (std::int64_t index = own - chunkRuns.data(); index >= 0 && index < std::ssize(chunkRuns);
       index += step) {
    const ChunkRun& run = chunkRuns.data()[index];
    // Neighbouring runs may differ only in samples per chunk, which is no change of description.
    if (run.descriptionIndex == own->descriptionIndex) continue;
    found = std::min(run.firstSample, sampleCount + 1);
    break;
  }
  return noError;
}

// With sync samples 1, 11 and 21, sample 15 gives 11 and 21. Sample 11 is one itself and takes one
// side: forward it gives 11 and 21, backward 1 and 11.
SampleTable::SyncNeighbours SampleTable::syncAround(std::int32_t sample, bool forward) const {
  if (!syncSamples) {
    if (forward) return {sample, std::min(sample + 1, sampleCount), true};
    return {sample - 1, sample, true};
  }
  const std::vector<std::int32_t>& list = *syncSamples;
  const std::int32_t* entry = findRun<itself>(list, sample, syncHint_);
  if (!entry) return {0, list.empty() ? 0 : list.front(), false};
  // Behind the last sync sample there is no next one, and the entry stands in for it: sample 25
  // gives 21 twice. Callers see this by `next` not being above the sample.
  const std::int32_t next = entry == &list.back() ? *entry : entry[1];
  if (*entry != sample) return {*entry, next, false};
  if (forward) return {sample, next, true};
  return {entry == list.data() ? sample : entry[-1], sample, true};
}

std::int32_t SampleTable::longestSyncGap() const {
  if (!syncSamples) return 0;
  std::int64_t longest = 0, previous = 1;
  for (const std::int32_t sample : *syncSamples)
    longest = std::max(longest, sample - std::exchange(previous, sample));
  // The stretch from the last sync sample to the end counts as a gap, too. Sync samples 1, 11 and
  // 31 among 40 have gaps of 10, 20 and 41 - 31 = 10, so 20 is returned.
  return clampedTo32Bits(std::max(longest, std::int64_t{sampleCount} + 1 - previous));
}

std::int32_t SampleTable::countAlike(std::int32_t sample, std::int32_t limit) const {
  const TimeRun* run = timeRunOf(sample);
  if (!run) return 0;
  limit = std::min({limit, run->count - (sample - run->firstSample), sampleCount - sample + 1});
  if (sizeSums.empty() && !syncSamples) return limit;
  const auto sizeOf = [&](std::int32_t n) {
    return sizeSums.empty() ? 0 : sizeSums.data()[n] - sizeSums.data()[n - 1];
  };
  const SyncNeighbours sync = syncAround(sample, true);
  // What follows a sample that isn't a sync sample is like it up to the next one that is. With
  // this limit the loop needs to check sync states only behind a sync sample.
  if (!sync.isSync && sync.next > sample) limit = std::min(limit, sync.next - sample);
  if (sizeSums.empty() && !sync.isSync) return limit;
  std::int32_t count = 1;
  while (count < limit && sizeOf(sample + count) == sizeOf(sample) &&
         (!sync.isSync || syncAround(sample + count, true).isSync))
    ++count;
  return count;
}

// ---- Growing -----------------------------------------------------------------------------------

std::int64_t SampleTable::entriesFor(std::int32_t count, std::int32_t sizeEach, bool sync) const {
  const std::int64_t all = std::int64_t{sampleCount} + count;
  // Those of a sound count as one byte each, whatever they have.
  const bool firstSize = sizeSums.empty() && constantSize > 1 && sizeEach != constantSize;
  // When 5 samples of another size that are no sync samples join 100 that all are and share a size
  // above 1, both lists must be written out: 105 sizes and 105 sync entries, 210 in all.
  const std::int64_t sizes = firstSize ? all : sizeSums.empty() ? 0 : count;
  const std::int64_t syncs = syncSamples ? count : sync ? 0 : all;
  return sizes + syncs;
}

void SampleTable::appendSizes(std::int32_t count, std::int32_t sizeEach) {
  if (sampleCount == 0) {
    sizeSums.clear();
    constantSize = sizeEach;
  }
  if (sizeEach == constantSize && sizeEach != 0) return;  // 0 stands for "sizes follow"
  // The samples so far get sums of their own before the new ones are added. After 3 samples of 10
  // bytes, 2 of 25 turn the sums into 0, 10, 20, 30, 55 and 80.
  if (sizeSums.empty())
    for (std::int64_t sample = 0; sample <= sampleCount; ++sample)
      sizeSums.push_back(sample * constantSize);
  constantSize = 0;
  for (std::int32_t i = 0; i < count; ++i) sizeSums.push_back(sizeSums.back() + sizeEach);
}

void SampleTable::appendSyncStates(std::int32_t count, bool sync) {
  // Without a list all samples are sync samples, so the first that isn't one needs a list of all
  // before it. An empty list differs from none: it says that no sample is.
  if (!sync && !syncSamples) {
    syncSamples.emplace(static_cast<std::size_t>(sampleCount));
    std::iota(syncSamples->begin(), syncSamples->end(), 1);
  }
  if (sync && syncSamples)
    for (std::int32_t i = 1; i <= count; ++i) syncSamples->push_back(sampleCount + i);
}

void SampleTable::appendSamples(std::int32_t count, std::int32_t sizeEach, TimeValue durationEach,
                                bool sync) {
  // Nobody knows what the unknown atoms say about the samples, so they cannot be kept once these
  // change.
  otherAtoms.clear();
  appendSizes(count, sizeEach);
  appendSyncStates(count, sync);
  // A new run begins with no samples; the line after it counts them, as it does when the last run
  // goes on.
  if (timeRuns.empty() || timeRuns.back().duration != durationEach)
    timeRuns.push_back({duration, sampleCount + 1, 0, durationEach});
  timeRuns.back().count += count;
  sampleCount += count;
  duration += count * durationEach;
}

void SampleTable::appendChunk(std::int32_t offset, std::int32_t firstSample, std::int32_t count,
                              std::int32_t descriptionIndex) {
  // Added first, so that chunkCount() below is already the number of the new chunk. A chunk like
  // those before it only prolongs their run, and its first sample isn't stored.
  chunkOffsets.push_back(offset);
  if (chunkRuns.empty() || chunkRuns.back().samplesPerChunk != count ||
      chunkRuns.back().descriptionIndex != descriptionIndex)
    chunkRuns.push_back({firstSample, chunkCount(), count, descriptionIndex});
}

}  // namespace lumenfold
