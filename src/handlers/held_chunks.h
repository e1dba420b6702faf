// Chunks that a playing handler needs, each locked in memory for as long as somebody holds it:
//
//   std::shared_ptr<HeldChunk> chunk;
//   chunks.load(number, &schedule, chunk);  // the read is under way
//   chunks.complete(*chunk);                // now its bytes are there
//
// Under the library lock, also when the last hold goes. Other threads may look at what is held.
#pragma once

#include <functional>
#include <unordered_map>

#include "handlers/sample_lookups.h"

namespace lumenfold {

struct HeldChunk {
  ChunkBlockHeader* header;
  std::span<std::uint8_t> bytes;
  bool keepCached = false;  // when the last hold goes
  bool borrowed = false;    // not the cache's: its owner may want the memory back
  bool unreadable = false;  // as a whole: where a file is cut off, some samples may be there

  bool isLoaded() const { return header->loaded; }
  /// Null unless they lie in the chunk: a damaged sample table may say anything.
  const std::uint8_t* bytesAt(std::int32_t offset, std::int32_t size) const {
    return offset >= 0 && size >= 0 && std::int64_t{offset} + size <= std::ssize(bytes)
               ? bytes.data() + offset
               : nullptr;
  }
};

class HeldChunks {
 public:
  using Hold = std::shared_ptr<HeldChunk>;

  /// Tells the media handler how its cache's blocks begin, and who hears of their reads.
  std::int32_t start(InstanceReference handler, std::int32_t headerSize, DataCompletionProc,
                     Word reference);

  bool isHeld(std::int32_t chunk) const { return held_.contains(chunk); }
  std::size_t count() const { return held_.size(); }
  std::int64_t bytes() const { return bytes_; }
  /// Null when the chunk would have to be read.
  Hold find(std::int32_t chunk);
  /// Without a schedule the bytes are there afterwards.
  std::int32_t load(std::int32_t chunk, const DataSchedule*, Hold&);
  /// The same into memory that is not the cache's, with room for a header; `giveBack` frees it.
  std::int32_t loadInto(void* memory, std::function<void()> giveBack, std::int32_t chunk,
                        const DataSchedule*, Hold&);
  /// Waits for the read; one that has failed, or was cancelled with another, is done again.
  std::int32_t complete(HeldChunk&);

 private:
  Hold hold(Handle block);
  Hold enter(ChunkBlockHeader*, std::int64_t size, std::function<void(const HeldChunk&)> letGo);
  std::int32_t read(HeldChunk&, const DataSchedule*);

  InstanceReference handler_ = 0;
  std::int32_t headerSize_ = 0;
  DataCompletionProc procedure_ = nullptr;
  Word reference_ = 0;
  std::unordered_map<std::int32_t, std::weak_ptr<HeldChunk>> held_;
  std::int64_t bytes_ = 0;  // of all that are held
};

}  // namespace lumenfold
