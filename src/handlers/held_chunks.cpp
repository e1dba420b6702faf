/*
 * Shares chunks among their users by reference count and gives the memory back when the last hold
 * goes. Blocks from the cache and memory lent by a caller both pass through enter, which lists the
 * chunk and attaches the clean-up; only the final step differs. The table has weak references, so
 * it finds a chunk but does not keep it. The clean-up uses this object, which must therefore
 * outlive every hold, and start has to come first, since all else relies on the handler and header
 * size it stores.
 */
#include "handlers/held_chunks.h"

namespace lumenfold {

std::int32_t HeldChunks::start(InstanceReference handler, std::int32_t headerSize,
                               DataCompletionProc procedure, Word reference) {
  handler_ = handler;
  headerSize_ = headerSize;
  procedure_ = procedure;
  reference_ = reference;
  return ChunkCacheSetBlockFormat(handler, headerSize, procedure, reference);
}

HeldChunks::Hold HeldChunks::enter(ChunkBlockHeader* header, std::int64_t size,
                                   std::function<void(const HeldChunk&)> letGo) {
  // A block is a header followed by the chunk's bytes: with a header of 32, a block of 1032 holds
  // 1000 bytes.
  std::uint8_t* const bytes = reinterpret_cast<std::uint8_t*>(header) + headerSize_;
  const Hold hold(new HeldChunk{header, {bytes, bytes + size}},
                  [this, letGo](const HeldChunk* chunk) {
                    const std::unique_ptr<const HeldChunk> last(chunk);
                    // Unlisted first, so that isHeld no longer reports a chunk that is going away.
                    held_.erase(chunk->header->chunk);
                    bytes_ -= std::ssize(chunk->bytes);
                    // A read still under way would write into memory that letGo is about to hand
                    // back, so it is cancelled first.
                    if (isBeingRead(*chunk->header))
                      finishChunkReads(handler_, chunk->header->chunk, reference_, true);
                    letGo(*chunk);
                  });
  held_[header->chunk] = hold;
  bytes_ += size;
  return hold;
}

HeldChunks::Hold HeldChunks::hold(Handle block) {
  // The header and the bytes are kept as plain pointers into the block, so it must not move from
  // here on.
  LockHandle(block);
  auto* header = static_cast<ChunkBlockHeader*>(*block);
  header->flags |= chunkHeld;
  return enter(header, GetHandleLength(block) - headerSize_, [this, block](const HeldChunk& chunk) {
    chunk.header->flags &= static_cast<std::uint8_t>(~chunkHeld);
    // A chunk without its bytes is not worth caching, whatever keepCached says.
    if (chunk.keepCached && chunk.isLoaded()) {
      ChunkCacheGiveBack(handler_, block);
    } else {
      ChunkCacheRelease(handler_, block);
    }
  });
}

HeldChunks::Hold HeldChunks::find(std::int32_t chunk) {
  if (const auto known = held_.find(chunk); known != held_.end()) return known->second.lock();
  Handle block = nullptr;
  return ChunkCacheGetBlock(handler_, chunk, &block, 0) > chunkAbsent ? hold(block) : nullptr;
}

std::int32_t HeldChunks::load(std::int32_t chunk, const DataSchedule* schedule, Hold& out) {
  // Somebody else may have started this read, and it may be unfinished or have failed. With a
  // schedule that is left as it is; without one, complete sees to the bytes.
  if (isHeld(chunk)) {
    out = find(chunk);
    return schedule ? noError : complete(*out);
  }
  Handle block = nullptr;
  std::int32_t size = 0;
  // Only negative results are errors; others also leave a usable block.
  if (const std::int32_t error = ChunkCacheLoad(handler_, chunk, &block, &size, schedule);
      error < 0)
    return error;
  out = hold(block);
  return noError;
}

std::int32_t HeldChunks::loadInto(void* memory, std::function<void()> giveBack, std::int32_t chunk,
                                  const DataSchedule* schedule, Hold& out) {
  std::int32_t size = 0;
  SampleTableGetChunk(handler_, chunk, &size, nullptr);
  // The memory must have room for headerSize_ and the whole chunk. If the read below fails, the
  // hold stays in out, and giveBack runs when it goes.
  out = enter(new (memory) ChunkBlockHeader{0, 0, chunk}, size,
              [giveBack](const HeldChunk&) { giveBack(); });
  out->borrowed = true;
  return read(*out, schedule);
}

std::int32_t HeldChunks::read(HeldChunk& chunk, const DataSchedule* schedule) {
  InstanceReference dataHandler = 0;
  std::int32_t offset = 0;
  // Cleared before each attempt, so that an old failure does not outlast a good read.
  chunk.header->flags &= static_cast<std::uint8_t>(~chunkReadFailed);
  std::int32_t error = SampleTableGetChunk(handler_, chunk.header->chunk, nullptr, &offset);
  if (!error) error = SampleTableGetChunkDataHandler(handler_, chunk.header->chunk, &dataHandler);
  // The read goes out under reference_, the same value by which finishChunkReads later waits for
  // it or cancels it.
  if (!error)
    error = DataHandlerScheduleRead(dataHandler, chunk.bytes.data(), offset,
                                    static_cast<std::int32_t>(chunk.bytes.size()), reference_,
                                    schedule, procedure_);
  if (error) chunk.header->flags |= chunkReadFailed;
  return error;
}

std::int32_t HeldChunks::complete(HeldChunk& chunk) {
  // The first round waits. The second cancels, but only if the chunk is still being read after
  // that.
  for (const bool cancel : {false, true})
    if (isBeingRead(*chunk.header))
      finishChunkReads(handler_, chunk.header->chunk, reference_, cancel);
  // Covers a read that failed and one that was cancelled: both leave the chunk not loaded, and it
  // is read again without a schedule.
  return chunk.isLoaded() ? noError : read(chunk, nullptr);
}

}  // namespace lumenfold
