// Adding samples: sharing those that the table has already, and making chunks of the others.
#include <lumenfold/media.h>
#include <lumenfold/sample_descriptions.h>

#include "handlers/sample_lookups.h"
#include "handlers/standard/sample_table_atoms.h"
#include "handlers/standard/standard_handler.h"
#include "movie/atoms/atom_writer.h"
#include "movie/core/records.h"

namespace lumenfold {
namespace {

/// Without a maximum size, a chunk stays below this size and this part of a second.
constexpr std::int32_t usualChunkLimit = 0x100000;
constexpr std::int32_t chunksPerSecond = 3;

TimeValue durationEach(const SampleReferenceRecord& record) {
  return std::max<TimeValue>(+record.durationPerSample, 1);
}
std::int64_t durationOf(const SampleReferenceRecord& record) {
  return std::int64_t{record.count} * durationEach(record);
}
bool isSync(const SampleReferenceRecord& record) { return !(record.flags & sampleNotSync); }

/// The bytes of some of a record's samples. Only the handler in front knows them for sound.
std::int32_t bytesOfGroup(InstanceReference target, std::int32_t descriptionIndex,
                          const SampleReferenceRecord& record, std::int32_t count) {
  std::int32_t bytes = clampedTo32Bits(std::int64_t{record.size / record.count} * count);
  SampleTableGetGroupBytes(target, descriptionIndex, count, bytes, &bytes);
  return bytes;
}

/// Samples that are all alike take no room, so a small file can claim a billion. One that differs
/// makes the table list them all, and there is room for only so many.
bool hasRoomFor(const SampleTable& table, std::span<const SampleReferenceRecord> records) {
  constexpr std::int64_t mostListed = 1 << 25;
  const auto sizeEach = [](const SampleReferenceRecord& each) { return each.size / each.count; };
  const std::int32_t size = table.sampleCount > 0 ? table.constantSize : sizeEach(records.front());
  bool alike = size != 0 && !table.syncSamples;
  std::int64_t count = table.sampleCount;
  for (const SampleReferenceRecord& record : records) {
    alike = alike && isSync(record) && sizeEach(record) == size;
    count += record.count;
  }
  return alike || count <= mostListed;
}

/// Adds the records of one request to the table.
class ChunkMaker {
 public:
  ChunkMaker(SampleTable& table, InstanceReference target, std::int32_t descriptionIndex,
             TimeScale timeScale, bool ownChunks)
      : table_(table),
        target_(target),
        descriptionIndex_(descriptionIndex),
        timeScale_(timeScale),
        ownChunks_(ownChunks) {
    std::int32_t preferredSize = 0;
    MediaHandlerGetChunkSizes(target, &preferredSize, &maximumSize_);
    SampleTableGetPacketSamples(target, 0, descriptionIndex, &packet_);
    packet_ = std::max(packet_, 1);
  }

  void add(const SampleReferenceRecord& record) {
    Chunk rest = {record.offset, bytesOf(record, record.count), table_.sampleCount + 1,
                  record.count, durationOf(record)};
    table_.appendSamples(record.count, record.size / record.count, durationEach(record),
                         isSync(record));
    if (mayJoin(rest)) {
      open_ = {open_.offset, open_.size + rest.size, open_.firstSample, open_.count + rest.count,
               open_.duration + rest.duration};
      return;
    }
    finish();
    const std::int32_t limit = maximumSize_ > 0 ? maximumSize_ : usualChunkLimit;
    while (!ownChunks_ && rest.size > limit && rest.count > packet_) {
      const std::int64_t packets = std::max(limit / std::max(bytesOf(record, packet_), 1), 1);
      const auto count =
          static_cast<std::int32_t>(std::min<std::int64_t>(packets * packet_, rest.count));
      open_ = {rest.offset, bytesOf(record, count), rest.firstSample, count,
               std::int64_t{count} * durationEach(record)};
      rest = {rest.offset + open_.size, rest.size - open_.size, rest.firstSample + count,
              rest.count - count, rest.duration - open_.duration};
      finish();
    }
    open_ = rest;
  }

  void finish() {
    if (open_.count == 0) return;
    const std::int32_t offset = static_cast<std::int32_t>(open_.offset),
                       end = clampedTo32Bits(open_.offset + open_.size);
    table_.appendChunk(offset, open_.firstSample, open_.count, descriptionIndex_);
    open_ = {};
    const auto known = table_.dataRanges.find(table_.dataReferenceOf(descriptionIndex_));
    if (known == table_.dataRanges.end()) return;
    const auto range = known->second.value_or(SampleTable::DataRange{offset, end});
    known->second = {std::min(range.first, offset), std::max(range.end, end)};
  }

 private:
  struct Chunk {
    std::int64_t offset, size;
    std::int32_t firstSample, count;
    std::int64_t duration;
  };

  std::int32_t bytesOf(const SampleReferenceRecord& record, std::int32_t count) const {
    return bytesOfGroup(target_, descriptionIndex_, record, count);
  }

  bool mayJoin(const Chunk& next) const {
    if (ownChunks_ || open_.count == 0 || open_.count % packet_ != 0) return false;
    if (next.offset != open_.offset + open_.size) return false;
    if (maximumSize_ > 0) return open_.size + next.size <= maximumSize_;
    return open_.size + next.size < usualChunkLimit &&
           open_.duration + next.duration < timeScale_ / chunksPerSecond;
  }

  SampleTable& table_;
  const InstanceReference target_;
  const std::int32_t descriptionIndex_;
  const TimeScale timeScale_;
  const bool ownChunks_;
  std::int32_t maximumSize_ = 0, packet_ = 1;
  Chunk open_ = {};  // following records may still join it
};

std::int32_t checkRecords(std::span<const SampleReferenceRecord> records) {
  const auto isEmpty = [](const SampleReferenceRecord& record) {
    return record.count < 1 || record.size < 0;
  };
  return records.empty() || std::ranges::any_of(records, isEmpty) ? parameterError : noError;
}

std::int64_t durationOf(std::span<const SampleReferenceRecord> records) {
  std::int64_t sum = 0;
  for (const auto& record : records) sum = clampedTo32Bits(sum + durationOf(record));
  return sum;
}

}  // namespace

std::int32_t StandardHandler::setChunkSizes(std::int32_t preferred, std::int32_t maximum) {
  if (maximum != 0 && maximum < preferred) return parameterError;
  preferredChunkSize_ = preferred;
  maximumChunkSize_ = maximum;
  return noError;
}

std::int32_t StandardHandler::getChunkSizes(std::int32_t* preferred, std::int32_t* maximum) {
  tell(preferred, preferredChunkSize_);
  tell(maximum, maximumChunkSize_);
  return noError;
}

// ---- Samples that are there already ------------------------------------------------------------

/// 0 when no sample of the chunk begins there.
std::int32_t StandardHandler::findSampleAtOffset(std::int32_t chunk, std::int32_t offset) {
  const std::int64_t wanted =
      std::int64_t{offset} - table_->chunkOffsets[static_cast<std::size_t>(chunk - 1)];
  ChunkPlace place;
  std::int32_t size = 0;
  if (wanted < 0 || SampleTableGetChunk(target_, chunk, &size, nullptr) != noError ||
      wanted >= size)
    return 0;
  if (findChunk(chunk, &place) != noError) return 0;
  const auto offsetOf = [&](std::int32_t sample) {
    std::int32_t bytes = 0;
    findOffsetInChunk(target_, place, sample, bytes);
    return bytes;
  };
  std::int32_t low = place.firstSample;
  std::int32_t high = static_cast<std::int32_t>(
      std::min<std::int64_t>(std::int64_t{low} + place.sampleCount - 1, table_->sampleCount));
  while (low < high) {
    const std::int32_t middle = low + (high - low) / 2;
    if (offsetOf(middle) < wanted) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return offsetOf(low) == wanted ? low : 0;
}

bool StandardHandler::matchesAt(std::int32_t sample, const SampleReferenceRecord& record,
                                std::int32_t descriptionIndex) {
  std::int64_t offset = record.offset;
  for (std::int32_t left = record.count; left > 0;) {
    SampleReferenceRecord run;
    std::int32_t ownDescription = 0;
    if (describeRun(sample, left, run, ownDescription) != noError) return false;
    if (ownDescription != descriptionIndex || run.offset != offset ||
        isSync(run) != isSync(record) || run.durationPerSample != durationEach(record) ||
        run.size != bytesOfGroup(target_, descriptionIndex, record, run.count))
      return false;
    sample += run.count;
    offset += run.size;
    left -= run.count;
  }
  return true;
}

// Samples are mostly asked for in their order, so the search goes on where the last one ended.
std::optional<TimeValue> StandardHandler::findExisting(const SampleReferenceRecord& record,
                                                       std::int32_t descriptionIndex) {
  std::int32_t first = 0, end = 0;
  if (SampleTableGetDataRange(target_, table_->dataReferenceOf(descriptionIndex), &first, &end) !=
      noError)
    return {};
  if (record.offset < first || record.offset >= end) return {};
  ChunkPlace start = {1, 1, 0, 0};
  table_->sampleToChunk(table_->lastSharedSample, start);
  for (std::int32_t passed = 0; passed < table_->chunkCount(); ++passed) {
    const std::int32_t sample =
        findSampleAtOffset((start.chunk - 1 + passed) % table_->chunkCount() + 1, record.offset);
    if (SampleTiming timing; sample != 0 && matchesAt(sample, record, descriptionIndex) &&
                             findTiming(sample, &timing) == noError) {
      table_->lastSharedSample = sample;
      return timing.time;
    }
  }
  return {};
}

/// Those of the first records that the table has, one right after the other.
StandardHandler::Records StandardHandler::findExisting(Records records,
                                                       std::int32_t descriptionIndex,
                                                       TimeValue& time) {
  std::size_t found = 0;
  for (std::int64_t expected = 0; found < records.size(); ++found) {
    const auto start = findExisting(records[found], descriptionIndex);
    if (!start || (found > 0 && *start != expected)) break;
    if (found == 0) time = *start;
    expected = *start + durationOf(records[found]);
  }
  // What is added next must begin with a sync sample.
  while (found > 0 && found < records.size() && !isSync(records[found])) --found;
  return records.first(found);
}

// ---- The table ---------------------------------------------------------------------------------

std::int32_t StandardHandler::addToTable(Handle description, std::uint16_t flags, TimeValue* time,
                                         TimeValue* addedDuration, TimeValue* mediaDuration,
                                         std::int32_t* chunkCount, std::int32_t first,
                                         std::int32_t last, SampleReferenceRecord* list,
                                         std::int32_t* used) {
  if (!table_) return noSampleTableError;
  if (!list || first < 0 || last < first) return parameterError;
  const Records records(list + first, list + last + 1);
  if (const std::int32_t error = checkRecords(records)) return error;
  std::int32_t descriptionIndex = 0;
  std::int16_t dataReference = 0;
  if (const std::int32_t error =
          MediaHandlerFindOrAddDescription(target_, description, &descriptionIndex, &dataReference))
    return error;

  TimeValue start = 0;
  Records taken;
  if (time && !(flags & addWithoutSearch)) taken = findExisting(records, descriptionIndex, start);
  if (taken.empty()) {
    if (flags & addOnlyExisting) return samplesNotInTableError;
    start = table_->duration;
    if (std::max(start, table_->sampleCount) + durationOf(records) >=
        std::numeric_limits<TimeValue>::max())
      return invalidDurationError;
    if (!hasRoomFor(*table_, records)) return memoryFullError;
    ChunkMaker maker(*table_, target_, descriptionIndex, timeScale_, flags & addAsOwnChunks);
    for (const auto& record : taken = records) maker.add(record);
    maker.finish();
  }
  tell(time, start);
  tell(addedDuration, static_cast<TimeValue>(durationOf(taken)));
  tell(mediaDuration, table_->duration);
  tell(chunkCount, table_->chunkCount());
  tell(used, static_cast<std::int32_t>(taken.size()));
  return noError;
}

std::int32_t StandardHandler::addExistingToTable(Handle description, std::int32_t count,
                                                 SampleReferenceRecord* list, TimeValue* time,
                                                 std::int32_t* chunkCount,
                                                 TimeValue* mediaDuration) {
  if (!table_) return noSampleTableError;
  if (!list || count < 1) return parameterError;
  const Records records(list, list + count);
  if (const std::int32_t error = checkRecords(records)) return error;
  std::int32_t descriptionIndex = 0;
  std::int16_t dataReference = 0;
  if (const std::int32_t error =
          MediaHandlerFindOrAddDescription(target_, description, &descriptionIndex, &dataReference))
    return error;
  for (const auto& record : records)
    if (!findExisting(record, descriptionIndex)) return sampleRecordNotFoundError;

  for (std::int32_t first = 0, used = 0; first < count; first += used) {
    TimeValue start = 0, added = 0;
    if (const std::int32_t error =
            SampleTableAdd(target_, description, 0, &start, &added, mediaDuration, chunkCount,
                           first, count - 1, list, &used))
      return error;
    if (first == 0) tell(time, start);
  }
  return noError;
}

// ---- The media ---------------------------------------------------------------------------------

std::int32_t StandardHandler::prepareToAdd(Handle description) {
  if (referenceCount() == 0) return noDefaultDataReferenceError;
  if (!handleHolds(description, 0, sizeof(SampleDescription))) return noDescriptionError;
  firstReferenceIsProvisional_ = false;
  SampleDescription& head = headOf(description);
  if (head.dataReferenceIndex == 0) head.dataReferenceIndex = 1;
  return noError;
}

void StandardHandler::noteTableSize() const {
  if (!media_ || !table_) return;
  (*media_)->tableSize = storedSizeOf(*table_);
  (*media_)->lastSampleWithId = static_cast<std::int32_t>(table_->sampleIds.size());
}

std::int32_t StandardHandler::noteGrowth(TimeValue mediaDuration, std::int32_t chunkCount) {
  noteTableSize();
  if (mediaDuration > mediaDuration_) {
    mediaDuration_ = mediaDuration;
    if (media_) MediaSetDuration(media_, mediaDuration);
  }
  return cache_ ? ChunkCacheSetChunkCount(target_, chunkCount) : ChunkCacheCreate(target_);
}

std::int32_t StandardHandler::addSampleReferences(Handle description, std::uint16_t flags,
                                                  TimeValue* time, TimeValue* addedDuration,
                                                  std::int32_t first, std::int32_t last,
                                                  SampleReferenceRecord* records,
                                                  std::int32_t* used) {
  if (const std::int32_t error = prepareToAdd(description)) return error;
  TimeValue mediaDuration = 0;
  std::int32_t chunkCount = 0;
  const std::int32_t error =
      SampleTableAdd(target_, description, flags, time, addedDuration, &mediaDuration, &chunkCount,
                     first, last, records, used);
  return error ? error : noteGrowth(mediaDuration, chunkCount);
}

std::int32_t StandardHandler::addExistingSamples(Handle description, std::int32_t count,
                                                 SampleReferenceRecord* records, TimeValue* time) {
  if (const std::int32_t error = prepareToAdd(description)) return error;
  TimeValue mediaDuration = 0;
  std::int32_t chunkCount = 0;
  const std::int32_t error = SampleTableAddExisting(target_, description, count, records, time,
                                                    &chunkCount, &mediaDuration);
  return error ? error : noteGrowth(mediaDuration, chunkCount);
}

std::int32_t StandardHandler::addSampleReference(std::int32_t offset, std::int32_t size,
                                                 TimeValue duration, Handle description,
                                                 std::int32_t count, std::uint16_t flags,
                                                 TimeValue* time) {
  SampleReferenceRecord record = {offset, size, duration, count,
                                  static_cast<std::uint16_t>(flags & sampleNotSync)};
  TimeValue added = 0;
  std::int32_t used = 0;
  return addSampleReferences(description, flags, time, &added, 0, 0, &record, &used);
}

/// Samples without their movie would be lost, so some room is left for that. It is measured only
/// now and then: whatever the movie's tracks have taken since counts as if it lay in this file.
std::int32_t StandardHandler::takeRoom(DataReferenceEntry& entry, std::int32_t size,
                                       std::int32_t count, std::uint16_t flags) const {
  constexpr std::int64_t entrySize = 4, otherEntries = 64, measurements = 16;
  constexpr std::int64_t mostUnmeasured = 0x20000;  // other programs fill the disk, too
  const bool sync = !(flags & sampleNotSync);
  const std::int64_t entries = table_ ? table_->entriesFor(count, size / count, sync) : 0;
  const std::int64_t taken = size + entries * entrySize + otherEntries;
  if (!media_) return noError;
  MovieRecord& movie = movieOf(**media_);
  if (movie.samplesTaken + taken > entry.roomLasts) {
    const std::int64_t room = roomForSamples(movie, entry.handler);
    if (taken > room) return diskFullError;
    entry.roomLasts = movie.samplesTaken + std::min(room / measurements, mostUnmeasured);
  }
  movie.samplesTaken += taken;
  return noError;
}

std::int32_t StandardHandler::addSample(Handle data, std::int32_t offsetInData, std::int32_t size,
                                        TimeValue duration, Handle description, std::int32_t count,
                                        std::uint16_t flags, TimeValue* time) {
  if (!handleHolds(description, 0, sizeof(SampleDescription))) return noDescriptionError;
  if (count < 1) return parameterError;
  const std::int16_t index = headOf(description).dataReferenceIndex;
  DataReferenceEntry* entry = entryWithHandler(index);
  if (!entry) return noDataHandlerError;
  if (!entry->writing && !editing_) return notOpenForWritingError;
  if (const std::int32_t error = openWriting(index)) return error;
  if (const std::int32_t error = takeRoom(*entry, size, count, flags)) return error;
  std::int32_t offset = 0;
  if (const std::int32_t error =
          DataHandlerAppend(entry->handler, data, offsetInData, size, &offset))
    return error;
  return MediaHandlerAddSampleReference(target_, offset, size, duration, description, count, flags,
                                        time);
}

}  // namespace lumenfold
