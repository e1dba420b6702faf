// Whole chunks in memory. A block is locked while it is being read, and is never let go before its
// read has ended.
#include <lumenfold/movie_progress.h>

#include "handlers/sample_lookups.h"
#include "handlers/standard/standard_handler.h"

namespace lumenfold {
namespace {

/// Where nobody in front has a procedure; the reference is the header's size.
void noteReadEnded(void* bytes, Word headerSize, ErrorCode result) {
  // readBlock reads to the address just past the header, so going back by the header's size gives
  // the block's header.
  noteChunkRead(
      *reinterpret_cast<ChunkBlockHeader*>(static_cast<std::uint8_t*>(bytes) - headerSize), result);
}

void changeFlags(Handle block, std::uint8_t flags, bool set) {
  if (set) {
    headerOf(block).flags |= flags;
  } else {
    // The complement is an int: for 0x04 it is 0xFFFFFFFB, which the cast cuts to 0xFB, so the
    // other seven bits stay as they were.
    headerOf(block).flags &= static_cast<std::uint8_t>(~flags);
  }
}

/// Keeps another thread's allocation from emptying a block that is being looked at.
class UnpurgeableScope {
 public:
  // The old state must be read before the mark changes it. Scopes can nest: an inner one finds the
  // block unpurgeable and leaves it so, and the outer one restores it.
  explicit UnpurgeableScope(Handle block)
      : block_(block), wasPurgeable_(GetHandleFlags(block) & handlePurgeable) {
    MarkHandleUnpurgeable(block);
  }
  ~UnpurgeableScope() {
    if (wasPurgeable_) MarkHandlePurgeable(block_);
  }
  UnpurgeableScope(const UnpurgeableScope&) = delete;

 private:
  Handle block_;
  bool wasPurgeable_;
};

}  // namespace

// ---- The cache ---------------------------------------------------------------------------------

std::int32_t StandardHandler::createCache() {
  if (!cache_)
    MediaHandlerStoreChunkCache(target_, new ChunkCache(cacheMode_ & chunkCachePoolMode));
  // A format that was set before the cache was made stays; otherwise the null procedure selects
  // noteReadEnded.
  if (!readEnded_) setBlockFormat(headerSize_, nullptr, 0);
  // The cache's count only grows, so the 0 passed when there is no sample table takes no chunks
  // away.
  return ChunkCacheSetChunkCount(target_, table_ ? table_->chunkCount() : 0);
}

std::int32_t StandardHandler::disposeCache() {
  // A read writes straight into its block, so it has to end before the cache and its handles go.
  if (cache_ && references_)
    for (std::int32_t chunk = 1; chunk <= cache_->chunkCount(); ++chunk)
      endRead(cache_->find(chunk), chunk);
  delete std::exchange(cache_, nullptr);
  return noError;
}

std::int32_t StandardHandler::storeCache(ChunkCache* cache) {
  cache_ = cache;
  return noError;
}

std::int32_t StandardHandler::setCacheMode(std::uint16_t mode) {
  // createCache looks at the mode when it makes a cache; one that exists already keeps its kind.
  cacheMode_ = mode;
  return noError;
}

std::int32_t StandardHandler::setChunkCount(std::int32_t count) {
  if (cache_) cache_->setChunkCount(count);
  return cache_ ? noError : noChunkCacheError;
}

std::int32_t StandardHandler::setBlockFormat(std::int32_t headerSize, DataCompletionProc procedure,
                                             Word reference) {
  headerSize_ = std::max<std::int32_t>(headerSize, sizeof(ChunkBlockHeader));
  readEnded_ = procedure ? procedure : noteReadEnded;
  // Has to come after headerSize_ is raised to its minimum, since noteReadEnded subtracts exactly
  // this number.
  readReference_ = procedure ? reference : headerSize_;
  return noError;
}

std::int32_t StandardHandler::getBlockTable(Handle* table) {
  // The cache keeps the handle and replaces it at the next call. A pool answers with null and
  // noError.
  if (cache_) tell(table, cache_->table());
  return cache_ ? noError : noChunkCacheError;
}

// ---- One block ---------------------------------------------------------------------------------

std::int32_t StandardHandler::getBlock(std::int32_t chunk, Handle* out, std::int32_t size) {
  tell(out, nullptr);
  if (!cache_) return noChunkCacheError;
  if (chunk < 1 || chunk > cache_->chunkCount() || size < 0) return parameterError;
  const Handle block = cache_->use(chunk);
  if (!block) return memoryFullError;
  tell(out, block);
  // Has to come before the look at *block, or the block could be emptied between the test and the
  // use of its header.
  MarkHandleUnpurgeable(block);
  if (*block) return headerOf(block).loaded ? chunkLoaded : chunkPending;

  // The sum is made in 64 bits, so a size near the 32-bit limit cannot wrap to a negative one.
  if (size > 0) ReplaceHandleBlock(block, clampedTo32Bits(std::int64_t{headerSize_} + size));
  if (!*block) {
    // The chunk keeps this empty handle for now, but a pool may pass it on, and prefers it to idle
    // blocks with data.
    cache_->setIdle(block);
    return size > 0 ? memoryFullError : chunkAbsent;
  }
  SetHandleFlags(block, 0);
  // Only the header is cleared. Until a read ends, the next call finds the block not loaded and
  // answers chunkPending.
  std::memset(*block, 0, static_cast<std::size_t>(headerSize_));
  headerOf(block).chunk = chunk;
  return chunkAbsent;
}

/// Afterwards the block is loaded, or its read has failed. A read that finishing leaves waiting is
/// cancelled.
void StandardHandler::endRead(Handle block, std::int32_t chunk) {
  // A purgeable block has been through here.
  if (!block || GetHandleFlags(block) & handlePurgeable || !*block) return;
  for (const bool cancel : {false, true})
    if (isBeingRead(headerOf(block))) finishChunkReads(target_, chunk, readReference_, cancel);
  // loadChunk takes this flag, on a block that is not loaded, as leave to read again.
  if (!headerOf(block).loaded) changeFlags(block, chunkReadFailed, true);
}

std::int32_t StandardHandler::readBlock(Handle block, std::int32_t chunk, std::int32_t offset,
                                        std::int32_t size, const DataSchedule* schedule) {
  InstanceReference dataHandler = 0;
  std::int32_t error = SampleTableGetChunkDataHandler(target_, chunk, &dataHandler);
  // getBlock returns an existing block without resizing it, so it may be too small for the size
  // asked for now.
  if (!error && !handleHolds(block, headerSize_, size)) error = inconsistentRequestError;
  const bool wasLocked = GetHandleFlags(block) & handleLocked;
  if (!error) {
    // Cleared before the read is scheduled, so that a result noted by an early completion is not
    // wiped.
    changeFlags(block, chunkReadFailed, false);
    // The read gets a plain address inside the block, which must not move until the read has
    // ended.
    LockHandle(block);
    error = DataHandlerScheduleRead(dataHandler, bytesOf(block).data() + headerSize_, offset, size,
                                    readReference_, schedule, readEnded_);
  }
  if (error) changeFlags(block, chunkReadFailed, true);
  // A block that was locked before has a user, who lets it go.
  if (wasLocked) return error;
  if (error) ChunkCacheRelease(target_, block);
  // With a schedule the read may still be writing, so the lock stays until unlockBlock has ended
  // the read.
  if (!schedule) UnlockHandle(block);
  return error;
}

std::int32_t StandardHandler::loadChunk(std::int32_t chunk, Handle* out, std::int32_t* outSize,
                                        const DataSchedule* schedule) {
  std::int32_t offset = 0, size = 0;
  Handle block = nullptr;
  if (const std::int32_t error = SampleTableGetChunk(target_, chunk, &size, &offset)) return error;
  if (size <= 0) return badMovieAtomError;
  if (const std::int32_t error = checkThatDataHolds(target_, chunk, size)) return error;
  const std::int32_t state = ChunkCacheGetBlock(target_, chunk, &block, size);
  if (state < 0) return state;
  // Without a schedule the caller wants the data now, so a read that is under way is waited for.
  if (state == chunkPending && !schedule) endRead(block, chunk);
  // Also true if the wait just above ended in failure, so such a chunk is read once more. A
  // pending block with a schedule is left to its read; noError then does not mean that the data is
  // there.
  const bool wasGivenUp = !headerOf(block).loaded && headerOf(block).flags & chunkReadFailed;
  if (state == chunkAbsent || wasGivenUp)
    if (const std::int32_t error = readBlock(block, chunk, offset, size, schedule)) return error;
  tell(out, block);
  tell(outSize, size);
  return noError;
}

// Does not wait: a block that is still being read counts as not cached, like one that is empty or
// too short.
std::int32_t StandardHandler::copyCachedBytes(Handle to, std::int32_t, std::int32_t,
                                              const ChunkPlace* place, std::int32_t offsetInChunk,
                                              std::int32_t offsetInHandle, std::int32_t size) {
  if (!cache_ || !place || place->chunk < 1 || place->chunk > cache_->chunkCount())
    return notCached;
  const Handle block = cache_->find(place->chunk);
  if (!block) return notCached;
  const UnpurgeableScope kept(block);
  // With a header of 64 bytes, offset 100 in the chunk is byte 164 of the block.
  const std::int64_t from = std::int64_t{headerSize_} + offsetInChunk;
  // The size is tested first, because an emptied block has no header to look at.
  if (!handleHolds(block, from, size) || !headerOf(block).loaded) return notCached;
  if (!handleHolds(to, offsetInHandle, size)) return parameterError;
  std::copy_n(bytesOf(block).data() + from, size, bytesOf(to).data() + offsetInHandle);
  return noError;
}

bool StandardHandler::isOwnBlock(Handle block) const {
  // setIdle throws for a handle that the cache does not know, so callers that have a handle from
  // outside need this test first.
  return cache_ && cache_->chunkOf(block) != 0;
}

bool StandardHandler::mayLetGo(Handle block) {
  if (!isOwnBlock(block)) return false;
  // Comes before the scope, because endRead goes by the purgeable mark that the scope takes away.
  endRead(block, cache_->chunkOf(block));
  const UnpurgeableScope kept(block);
  return !*block || !(headerOf(block).flags & (chunkHeld | chunkKept));
}

std::int32_t StandardHandler::discardBlock(Handle block) {
  if (!mayLetGo(block)) return noError;
  DiscardHandleBlock(block);
  // If the block is still there after the discard, its slot stays in use and is not given to
  // another chunk.
  if (!*block) cache_->setIdle(block);
  return noError;
}

std::int32_t StandardHandler::makeBlockPurgeable(Handle block) {
  // The slot is not set idle: the chunk keeps its handle, and only the memory may go.
  if (mayLetGo(block)) MarkHandlePurgeable(block);
  return noError;
}

std::int32_t StandardHandler::unlockBlock(Handle block) {
  if (!isOwnBlock(block)) return noError;
  // Unlocking first would let the block move while the read still writes to its old address.
  endRead(block, cache_->chunkOf(block));
  UnlockHandle(block);
  return noError;
}

std::int32_t StandardHandler::releaseBlock(Handle block) {
  unlockBlock(block);
  return discardBlock(block);
}

// Unlike discardBlock, this leaves the data in place. The chunk can still be found and used again
// until memory runs short or a pool gives the handle to another chunk.
std::int32_t StandardHandler::giveBlockBack(Handle block) {
  unlockBlock(block);
  if (!mayLetGo(block)) return noError;
  MarkHandlePurgeable(block);
  cache_->setIdle(block);
  return noError;
}

// ---- Ranges ------------------------------------------------------------------------------------

/// The block is not empty, and for now not purgeable. A locked one has a user, who still needs it.
void StandardHandler::actOnBlock(Handle block, std::uint32_t actions) {
  if (actions & chunksClearProgress) changeFlags(block, chunkCountedInProgress, false);
  if (actions & chunksKeep) changeFlags(block, chunkKept, true);
  if (actions & chunksStopKeeping) changeFlags(block, chunkKept, false);
  // A held block has its flags changed above, but is neither locked, unlocked nor released from
  // here.
  if (headerOf(block).flags & chunkHeld) return;
  if (actions & chunksLock) LockHandle(block);
  if (actions & chunksUnlock) ChunkCacheUnlock(target_, block);
  if (actions & chunksRelease) {
    if (actions & chunksReleaseLocked) ChunkCacheUnlock(target_, block);
    if (!(GetHandleFlags(block) & handleLocked)) discardBlock(block);
  }
}

std::int32_t StandardHandler::actOnChunks(std::int32_t first, std::int32_t last,
                                          std::uint32_t actions, ChunkFinishedProc procedure,
                                          Word reference) {
  if (!cache_) return noChunkCacheError;
  // Both ends are brought into range: with 10 chunks, 0 to -1 becomes 1 to 10.
  if (last == -1 || last > cache_->chunkCount()) last = cache_->chunkCount();
  const bool makePurgeable = actions & (chunksMakePurgeable | chunksStopKeeping);
  for (std::int32_t chunk = std::max(first, 1); chunk <= last; ++chunk) {
    const Handle block = cache_->find(chunk);
    if (!block) continue;
    // The mark is remembered, taken off while the header is in use, and put back at the end of the
    // loop unless the actions change it.
    bool purgeable = GetHandleFlags(block) & handlePurgeable;
    MarkHandleUnpurgeable(block);
    if (*block &&
        (!(actions & chunksOnlyReadByRange) || headerOf(block).flags & chunkReadByRange)) {
      if (isBeingRead(headerOf(block)) && (makePurgeable || actions & chunksOnlyReadByRange)) {
        endRead(block, chunk);
        if (procedure) procedure(chunk, reference);
      }
      // With chunksMakePurgeable, a release spares blocks that were not yet purgeable. The first
      // such call makes a block purgeable, and a second one discards it.
      const bool spared = actions & chunksMakePurgeable && !purgeable;
      actOnBlock(block, spared ? actions & ~chunksRelease : actions);
      if (actions & (chunksMakeUnpurgeable | chunksKeep)) purgeable = false;
      // Has to follow actOnBlock, which may have emptied the block or changed chunkKept.
      if (makePurgeable && *block && !(headerOf(block).flags & (chunkKept | chunkHeld)))
        purgeable = true;
    }
    if (purgeable && *block) MarkHandlePurgeable(block);
  }
  return noError;
}

std::int32_t StandardHandler::loadChunks(std::int32_t first, std::int32_t last,
                                         const DataSchedule* schedule) {
  if (!cache_) return noChunkCacheError;
  if (last == -1 || last > cache_->chunkCount()) last = cache_->chunkCount();
  for (std::int32_t chunk = std::max(first, 1); chunk <= last; ++chunk) {
    Handle block = nullptr;
    std::int32_t size = 0;
    // loadChunk takes an empty chunk for an error, which would end the whole range.
    if (SampleTableGetChunk(target_, chunk, &size, nullptr) == noError && size == 0) continue;
    // Asked with size 0, before the load, to learn whether the block was there already.
    const bool wasThere = ChunkCacheGetBlock(target_, chunk, &block, 0) > 0;
    if (const std::int32_t error = ChunkCacheLoad(target_, chunk, &block, &size, schedule);
        error < 0)
      return error;
    // Only blocks that this call brought in are marked, so endLoading leaves those of other users
    // alone.
    if (!wasThere) changeFlags(block, chunkReadByRange, true);
    // Progress is counted here, and not by the completions, which may run on another thread.
    const bool counted =
        headerOf(block).flags.fetch_or(chunkCountedInProgress) & chunkCountedInProgress;
    // A chunk counts once, however many ranges cover it, until chunksClearProgress takes the flag
    // off.
    if (reportsProgress_ && !counted && movie_) {
      // The read is finished before its size is reported, so with progress the chunks load one
      // after another despite the schedule.
      endRead(block, chunk);
      if (const ErrorCode error = MovieReportProgress(movie_, size)) return error;
    }
  }
  return noError;
}

/// From the sync sample on that the first one needs.
std::int32_t StandardHandler::findChunks(TimeValue start, TimeValue end, ChunkPlace& first,
                                         ChunkPlace& last) {
  SampleTiming firstSample, lastSample;
  if (const std::int32_t error = SampleTableGetSyncTime(target_, start, &start)) return error;
  if (const std::int32_t error = SampleTableTimeToSample(target_, start, &firstSample))
    return error;
  // The end is exclusive: for 0 to 600 the last sample is the one at 599.
  if (const std::int32_t error = SampleTableTimeToSample(target_, end - 1, &lastSample))
    return error;
  if (const std::int32_t error = SampleTableSampleToChunk(target_, firstSample.sample, &first))
    return error;
  return SampleTableSampleToChunk(target_, lastSample.sample, &last);
}

std::int32_t StandardHandler::loadPart(TimeValue time, TimeValue duration, std::int32_t flags) {
  // A duration of 0 counts as 1, and the end stops at the table's. With a table of 600, time 100
  // gives 100 to 101, and time 600 gives nothing.
  const TimeValue end =
      std::min(clampedTo32Bits(std::int64_t{time} + std::max(duration, 1)), table_->duration);
  if (time >= end) return noError;
  ChunkPlace first, last;
  if (const std::int32_t error = findChunks(time, end, first, last)) return error;
  // 0 stands for no chunk yet. Parts 5 to 8 and 20 to 22 are remembered as 5 to 22; endLoading
  // passes over blocks in the gap that no range read.
  firstLoadedChunk_ = firstLoadedChunk_ ? std::min(firstLoadedChunk_, first.chunk) : first.chunk;
  lastLoadedChunk_ = std::max(lastLoadedChunk_, last.chunk);

  const auto act = [&](std::uint32_t actions) {
    return ChunkCacheAct(target_, first.chunk, last.chunk, actions, nullptr, 0);
  };
  // Negative flags skip both of these requests, so the chunks are loaded.
  if (flags >= 0 && flags & loadRelease) return act(chunksStopKeeping | chunksRelease);
  if (flags >= 0 && flags & loadStopKeeping) return act(chunksStopKeeping);
  const DataSchedule whenThereIsTime = {{0, noDeadlineScale, timeBase_}};
  if (const std::int32_t error =
          ChunkCacheLoadRange(target_, first.chunk, last.chunk, &whenThereIsTime))
    return error;
  // Keeping comes after loading, because the mark is stored in the block's header.
  return flags & loadAndKeep ? act(chunksKeep) : noError;
}

std::int32_t StandardHandler::loadRange(TimeValue time, TimeValue duration, std::int32_t flags) {
  if (!table_) return noSampleTableError;
  reportsProgress_ = flags >= 0;
  if (flags & loadRestartProgress) ChunkCacheAct(target_, 1, -1, chunksClearProgress, nullptr, 0);
  // With neither flag the part at the start is loaded; with both, the two parts follow each other.
  if (flags & loadAroundStart || !(flags & loadAroundEnd))
    if (const std::int32_t error = loadPart(time, duration, flags)) return error;
  // The second part begins where the first ends: time 1000 and duration 500 give 1500 to 2000.
  return flags & loadAroundEnd
             ? loadPart(clampedTo32Bits(std::int64_t{time} + duration), duration, flags)
             : noError;
}

std::int32_t StandardHandler::endLoading() {
  // Taking the span and resetting it at once makes a second call do nothing.
  const std::int32_t first = std::exchange(firstLoadedChunk_, 0),
                     last = std::exchange(lastLoadedChunk_, 0);
  reportsProgress_ = false;
  if (last == 0) return noError;
  // Reads still under way are ended before the blocks are unlocked; those marked as kept do not
  // become purgeable.
  return ChunkCacheAct(target_, first, last,
                       chunksOnlyReadByRange | chunksUnlock | chunksMakePurgeable, nullptr, 0);
}

}  // namespace lumenfold
