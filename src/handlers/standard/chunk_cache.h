// The blocks of a media's chunks. As a table, the cache has a handle for every chunk that was ever
// asked for. As a pool it has at most 255, and gives those that were handed back to other chunks;
// when all are in use, it becomes a table. Knows nothing of reading.
#pragma once

#include <lumenfold/media_samples.h>

#include <unordered_map>
#include <vector>

#include "handlers/handler_tools.h"

namespace lumenfold {

/// Of a block that is not empty.
template <typename Header = ChunkBlockHeader>
Header& headerOf(Handle block) {
  return *static_cast<Header*>(*block);
}

class ChunkCache {
 public:
  explicit ChunkCache(bool asPool) : isPool_(asPool) {}

  std::int32_t chunkCount() const { return static_cast<std::int32_t>(blocks_.size()); }
  void setChunkCount(std::int32_t count) {
    blocks_.resize(static_cast<std::size_t>(std::max(count, chunkCount())));
  }

  /// The chunk's handle, which may be empty; null when it has none.
  Handle find(std::int32_t chunk) const { return blocks_[static_cast<std::size_t>(chunk - 1)]; }
  /// Gives the chunk a handle if need be, and counts it as in use. Null without memory.
  Handle use(std::int32_t chunk);
  /// A pool may give the handle to another chunk.
  void setIdle(Handle block);
  /// 0 for a handle that is not the cache's.
  std::int32_t chunkOf(Handle block) const;

  /// The handles by chunk, as they are now; null for a pool.
  Handle table();

 private:
  struct Slot {
    OwnedHandle block;
    std::int32_t chunk;
    bool idle;
  };
  Slot* reusableSlot();

  bool isPool_;
  std::vector<Handle> blocks_;  // by chunk
  std::vector<Slot> slots_;
  std::unordered_map<Handle, std::size_t> slotOfBlock_;
  OwnedHandle table_;
};

}  // namespace lumenfold
