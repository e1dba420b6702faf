// The standard handler's requests that look into the sample table.
#include <lumenfold/sample_descriptions.h>

#include <functional>

#include "handlers/sample_lookups.h"
#include "handlers/standard/sample_table_atoms.h"
#include "handlers/standard/standard_handler.h"

namespace lumenfold {
namespace {

/// Data reference 0 stands for the first.
bool sameDescription(Handle one, Handle other) {
  // The bytes after the head are compared as they are, but of the head only size, format and data
  // reference count. The reserved fields are left out, so a mark in one handle does not make it
  // differ.
  const SampleDescription a = headOf(one), b = headOf(other);
  return a.size == b.size && a.format == b.format &&
         std::max<std::int16_t>(a.dataReferenceIndex, 1) ==
             std::max<std::int16_t>(b.dataReferenceIndex, 1) &&
         std::ranges::equal(bytesOf(one).subspan(sizeof a), bytesOf(other).subspan(sizeof b));
}

// Changes the caller's own handle. A size of 0 is replaced by the handle's length, because
// sameDescription compares the size fields. Whoever needs the mark in reserved2 must read it
// before this call.
void clearMark(Handle description) {
  SampleDescription& head = headOf(description);
  if (head.size == 0) head.size = GetHandleLength(description);
  head.reserved1 = head.reserved2 = 0;
}

/// Tells the answer of a lookup that has one.
template <typename Answer, typename Lookup>
std::int32_t lookUp(const SampleTable* table, Answer* out, Lookup lookup) {
  // The null check comes before the lookup runs, so the lambdas passed in can use table_ without a
  // check. The answer starts zeroed and is told only on success: a lookup that finds nothing but
  // reports no error tells that zeroed answer.
  if (!table) return noSampleTableError;
  Answer answer = {};
  const ErrorCode error = lookup(answer);
  if (!error) tell(out, answer);
  return error;
}

std::int32_t count(const SampleTable* table, std::int32_t* out, auto counter) {
  if (table) tell(out, std::invoke(counter, *table));
  return table ? noError : noSampleTableError;
}

}  // namespace

std::int32_t StandardHandler::newTable(SampleTable** table) {
  if (!table) return parameterError;
  *table = new SampleTable;
  return noError;
}

std::int32_t StandardHandler::disposeTable(SampleTable* table) {
  // Without this, later requests would go on using the deleted table instead of returning
  // noSampleTableError.
  if (table == table_) table_ = nullptr;
  delete table;
  return noError;
}

std::int32_t StandardHandler::storeTable(SampleTable* table) {
  table_ = table;
  return noError;
}

std::int32_t StandardHandler::readTable(AtomReaderCursor* cursor, Word) {
  // Reads into the table already stored, so storeTable has to come first; writeTable, in contrast,
  // writes the table it is given.
  return table_ ? readSampleTable(cursor, *table_, target_) : noSampleTableError;
}

std::int32_t StandardHandler::writeTable(AtomWriter* writer, SampleTable* table) {
  return table ? writeSampleTable(writer, *table, target_) : noSampleTableError;
}

std::int32_t StandardHandler::countChunks(std::int32_t* out) {
  return count(table_, out, &SampleTable::chunkCount);
}
std::int32_t StandardHandler::countDescriptions(std::int32_t* out) {
  return count(table_, out, &SampleTable::descriptionCount);
}
std::int32_t StandardHandler::countSamples(std::int32_t* out) {
  return count(table_, out, &SampleTable::sampleCount);
}
std::int32_t StandardHandler::getLongestSyncGap(std::int32_t* out) {
  return count(table_, out, &SampleTable::longestSyncGap);
}

std::int32_t StandardHandler::countSyncSamples(std::int32_t* out) {
  return count(table_, out, [](const SampleTable& table) {
    // A table without a sync list counts all its samples as sync samples, whereas a list that is
    // there but empty gives 0.
    return table.syncSamples ? static_cast<std::int32_t>(table.syncSamples->size())
                             : table.sampleCount;
  });
}

// ---- Times and chunks --------------------------------------------------------------------------

std::int32_t StandardHandler::findSampleAt(TimeValue time, SampleTiming* out) {
  return lookUp(table_, out, [&](auto& timing) { return table_->timeToSample(time, timing); });
}

std::int32_t StandardHandler::findTiming(std::int32_t sample, SampleTiming* out) {
  return lookUp(table_, out, [&](auto& timing) { return table_->sampleToTime(sample, timing); });
}

std::int32_t StandardHandler::findChunkOf(std::int32_t sample, ChunkPlace* out) {
  return lookUp(table_, out, [&](auto& place) { return table_->sampleToChunk(sample, place); });
}

std::int32_t StandardHandler::findChunk(std::int32_t chunk, ChunkPlace* out) {
  return lookUp(table_, out, [&](auto& place) { return table_->chunkToSample(chunk, place); });
}

std::int32_t StandardHandler::getBytes(std::int32_t first, std::int32_t count, std::int32_t* out) {
  return lookUp(table_, out,
                [&](std::int32_t& size) { return table_->bytesOfSamples(first, count, size); });
}

std::int32_t StandardHandler::getChunk(std::int32_t chunk, std::int32_t* size,
                                       std::int32_t* offset) {
  ChunkPlace place;
  // Success here is what makes chunk - 1 a usable index below, and it shows that table_ is not
  // null.
  if (const std::int32_t error = findChunk(chunk, &place)) return error;
  tell(offset, table_->chunkOffsets[static_cast<std::size_t>(chunk - 1)]);
  return size ? SampleTableGetBytes(target_, place.firstSample, place.sampleCount, size) : noError;
}

std::int32_t StandardHandler::getChunkDetails(
    std::int32_t sample, std::int16_t forward, std::int32_t* chunk, std::int32_t* offset,
    std::int32_t* size, Handle* description, std::int32_t* descriptionIndex,
    std::int32_t* indexInChunk, std::int32_t* samplesInChunk, std::int32_t* adjacentChunk) {
  ChunkPlace place;
  Handle stored = nullptr;
  // SampleTableGetChunk tells size and offset itself, so those two may be set even when the
  // description is then not found. Once getStoredDescription succeeds, table_ is known not to be
  // null, which the clamp below relies on.
  if (const std::int32_t error = SampleTableSampleToChunk(target_, sample, &place)) return error;
  if (const std::int32_t error = SampleTableGetChunk(target_, place.chunk, size, offset))
    return error;
  if (const std::int32_t error = getStoredDescription(place.descriptionIndex, &stored))
    return error;
  tell(chunk, place.chunk);
  tell(descriptionIndex, place.descriptionIndex);
  // Counts from 0: sample 12 in a chunk that starts with sample 10 gives 2.
  tell(indexInChunk, sample - place.firstSample);
  tell(samplesInChunk, place.sampleCount);
  // The neighbour stays within the table: going back from chunk 1 gives 1 rather than 0, and going
  // forward from the last chunk gives the last one again.
  tell(adjacentChunk, std::clamp(place.chunk + (forward ? 1 : -1), 1, table_->chunkCount()));
  // The caller gets a copy, since stored is the table's handle. If the copy fails, the other
  // answers have already been told.
  if (description) *description = newHandleCopy(stored);
  return description && !*description ? memoryFullError : noError;
}

std::int32_t StandardHandler::getPacketSamples(std::int32_t, std::int32_t, std::int32_t* count) {
  tell(count, 1);
  return noError;
}

std::int32_t StandardHandler::getGroupBytes(std::int32_t, std::int32_t, std::int32_t recordedSize,
                                            std::int32_t* size) {
  tell(size, recordedSize);
  return noError;
}

// ---- Sync samples ------------------------------------------------------------------------------

std::int32_t StandardHandler::findSyncSamples(std::int32_t sample, std::int16_t forward,
                                              std::int32_t* previous, std::int32_t* next,
                                              std::int16_t* isSync) {
  if (!table_) return noSampleTableError;
  if (!table_->hasSample(sample)) return sampleNumberError;
  const auto around = table_->syncAround(sample, forward);
  tell(previous, around.previous);
  tell(next, around.next);
  tell(isSync, around.isSync);
  return noError;
}

std::int32_t StandardHandler::findSyncTime(TimeValue time, TimeValue* syncTime) {
  SampleTiming timing = {};
  // Time 0 is answered with 0 without any lookup, and so without a table too. Otherwise, if the
  // sample at that time is not a sync sample, the timing of the sync sample before it takes its
  // place: with sync samples 1 and 5, a time in sample 7 gives the time of sample 5.
  if (time != 0) {
    SyncState sync;
    if (const std::int32_t error = SampleTableTimeToSample(target_, time, &timing)) return error;
    if (const std::int32_t error = findSyncState(target_, timing.sample, sync)) return error;
    if (const std::int32_t error =
            sync.isSync ? noError : SampleTableSampleToTime(target_, sync.previous, &timing))
      return error;
  }
  tell(syncTime, timing.time);
  return noError;
}

std::int32_t StandardHandler::findShadowSync(std::int32_t sample, std::int16_t forward,
                                             std::int16_t* found, std::int32_t* syncSample,
                                             std::int32_t* previous, std::int32_t* next) {
  if (!table_) return noSampleTableError;
  const auto& pairs = table_->shadowSyncs;
  if (!pairs.empty() && !table_->hasSample(sample)) return sampleNumberError;
  // The pairs are in order of sample, and behind is the first one past the given sample. With
  // pairs for samples 3, 8 and 12, sample 10 gives found 0, previous 8 and next 12. Sample 8 gives
  // found 1 with the same neighbours going forward, but previous 3 and next 8 going back.
  const auto behind = std::ranges::upper_bound(pairs, sample, {}, &SampleTable::ShadowSync::sample);
  const auto before = behind - pairs.begin();
  const SampleTable::ShadowSync pair = before > 0 ? behind[-1] : SampleTable::ShadowSync{};
  const bool exact = before > 0 && pair.sample == sample, looksBack = exact && !forward;
  tell(found, pairs.empty() ? std::int16_t{-1} : std::int16_t{exact});
  tell(syncSample, pair.syncSample);
  // At the ends the nearest pair stands in for the one that is not there: with pairs for 3, 8 and
  // 12, sample 3 going back gives 3 for both, and sample 20 gives 12 for both.
  tell(previous, looksBack && before > 1 ? behind[-2].sample : pair.sample);
  tell(next, looksBack || behind == pairs.end() ? pair.sample : behind->sample);
  return noError;
}

std::int32_t StandardHandler::setShadowSync(std::int32_t sample, std::int32_t syncSample) {
  if (!table_) return noSampleTableError;
  auto& pairs = table_->shadowSyncs;
  // Keeps the pairs sorted, as the binary search in findShadowSync needs. A pair that the sample
  // already has is overwritten, not doubled.
  auto place = std::ranges::lower_bound(pairs, sample, {}, &SampleTable::ShadowSync::sample);
  if (place == pairs.end() || place->sample != sample) place = pairs.emplace(place);
  *place = {sample, syncSample};
  return noError;
}

std::int32_t StandardHandler::getShadowSync(std::int32_t sample, std::int32_t* syncSample) {
  std::int16_t found = 0;
  std::int32_t shadow = 0, previous = 0, next = 0;
  const std::int32_t error =
      SampleTableFindShadowSync(target_, sample, true, &found, &shadow, &previous, &next);
  // A found of 0 can still come with the sync sample of an earlier pair, so only an exact match,
  // 1, is passed on.
  tell(syncSample, found == 1 ? shadow : 0);
  return error;
}

// ---- Sample ids --------------------------------------------------------------------------------

std::int32_t StandardHandler::setSampleId(std::int32_t sample, std::uint32_t id) {
  if (!table_) return noSampleTableError;
  if (!table_->hasSample(sample)) return sampleNumberError;
  // An id that another sample has is refused, but a sample may be given its own id again. For id 0
  // findSampleById returns an error, which skips the refusal, so several samples can have 0.
  if (std::int32_t owner = 0;
      findSampleById(id, &owner) == noError && owner != 0 && owner != sample)
    return parameterError;
  const auto place = static_cast<std::size_t>(sample);
  // The list grows only as far as needed: an id for sample 5 in a list of 2 makes it 5 long, with
  // 0 for samples 3 and 4.
  if (table_->sampleIds.size() < place) table_->sampleIds.resize(place);
  table_->sampleIds[place - 1] = id;
  noteTableSize();
  return noError;
}

std::int32_t StandardHandler::getSampleId(std::int32_t sample, std::uint32_t* out) {
  return lookUp(table_, out, [&](std::uint32_t& id) {
    if (!table_->hasSample(sample)) return sampleNumberError;
    if (sample <= std::ssize(table_->sampleIds))
      id = table_->sampleIds[static_cast<std::size_t>(sample - 1)];
    return noError;
  });
}

std::int32_t StandardHandler::findSampleById(std::uint32_t id, std::int32_t* out) {
  return lookUp(table_, out, [&](std::int32_t& sample) {
    const auto& ids = table_->sampleIds;
    if (const auto found = std::ranges::find(ids, id); found != ids.end())
      sample = static_cast<std::int32_t>(found - ids.begin()) + 1;
    // An id that no sample has gives sample 0 and no error. Id 0 is refused, as it is also what
    // fills the gaps in the list.
    return id == 0 ? parameterError : noError;
  });
}

// ---- Descriptions ------------------------------------------------------------------------------

std::int32_t StandardHandler::getStoredDescription(std::int32_t index, Handle* out) {
  return lookUp(table_, out, [&](Handle& description) {
    description = table_->description(index);
    return description ? noError : descriptionIndexError;
  });
}

std::int32_t StandardHandler::storeDescription(std::int32_t index, Handle description) {
  Handle old = nullptr;
  if (const std::int32_t error = getStoredDescription(index, &old)) return error;
  if (!handleHolds(description, 0, sizeof(SampleDescription))) return noDescriptionError;
  clearMark(description);
  if (description != old)
    table_->descriptions[static_cast<std::size_t>(index - 1)] = OwnedHandle(description);
  table_->dataRanges.clear();
  return noError;
}

// The caller's handle is marked with the index, which is tried first when the handle comes again.
std::int32_t StandardHandler::findOrAddDescription(Handle description, std::int32_t* out,
                                                   std::int16_t* dataReference) {
  if (!table_) return noSampleTableError;
  if (!handleHolds(description, 0, sizeof(SampleDescription))) return noDescriptionError;
  // The mark has to be read before clearMark wipes it. It is only a hint: the description at that
  // index is still compared, since the handle may have been changed in the meantime.
  std::int32_t index = headOf(description).reserved2;
  clearMark(description);
  const auto matches = [&] { return sameDescription(table_->description(index), description); };
  // The lambda refers to index itself, so it follows the loop. When nothing matches, index ends
  // one past the count, 4 for a table of 3, which is just the number that the copy gets when it is
  // added.
  if (!table_->description(index) || !matches())
    for (index = 1; index <= table_->descriptionCount() && !matches();) ++index;
  if (index > table_->descriptionCount()) {
    OwnedHandle copy = copyOfHandle(description);
    if (!copy) return memoryFullError;
    table_->descriptions.push_back(std::move(copy));
  }
  if (description != table_->description(index))
    headOf(description).reserved2 = static_cast<std::uint16_t>(index);
  tell(out, index);
  tell(dataReference, table_->dataReferenceOf(index));
  return noError;
}

std::int32_t StandardHandler::findDescriptionChange(std::int32_t sample,
                                                    std::int32_t descriptionIndex,
                                                    std::int16_t forward, std::int32_t* out) {
  return lookUp(table_, out, [&](std::int32_t& found) {
    return table_->findDescriptionChange(sample, descriptionIndex, forward, found);
  });
}

}  // namespace lumenfold
