/*
 * Hands out handles by chunk number, from 1, and keeps for each handle the index of its slot,
 * which stays right because slots are added at the end and not taken out.
 */
#include "handlers/standard/chunk_cache.h"

namespace lumenfold {

constexpr std::size_t poolSize = 255;

ChunkCache::Slot* ChunkCache::reusableSlot() {
  Slot* lastIdle = nullptr;
  for (Slot& slot : slots_) {
    if (slot.idle && !*slot.block) return &slot;
    if (slot.idle) lastIdle = &slot;
  }
  // Below the limit the caller makes a new handle, so an idle block that still has its data is
  // spared.
  if (slots_.size() < poolSize) return nullptr;
  isPool_ = lastIdle != nullptr;
  return lastIdle;
}

Handle ChunkCache::use(std::int32_t chunk) {
  Handle& block = blocks_[static_cast<std::size_t>(chunk - 1)];
  if (Slot* slot = block || !isPool_ ? nullptr : reusableSlot()) {
    // The former chunk must lose the handle, or find would give it another chunk's bytes.
    blocks_[static_cast<std::size_t>(slot->chunk - 1)] = nullptr;
    block = slot->block;
    DiscardHandleBlock(block);
    slot->chunk = chunk;
  } else if (!block) {
    block = AllocateEmptyHandle();
    if (!block) return nullptr;
    slotOfBlock_[block] = slots_.size();
    slots_.push_back({OwnedHandle(block), chunk, false});
  }
  slots_[slotOfBlock_[block]].idle = false;
  return block;
}

void ChunkCache::setIdle(Handle block) { slots_[slotOfBlock_.at(block)].idle = true; }

std::int32_t ChunkCache::chunkOf(Handle block) const {
  const auto slot = slotOfBlock_.find(block);
  return slot == slotOfBlock_.end() ? 0 : slots_[slot->second].chunk;
}

Handle ChunkCache::table() {
  if (isPool_) return nullptr;
  const auto size = static_cast<std::int32_t>(blocks_.size() * sizeof(Handle));
  // The extra cleared entry in front lets the table be indexed by chunk number.
  table_ = OwnedHandle(AllocateClearedHandle(size + std::int32_t{sizeof(Handle)}));
  if (table_) std::ranges::copy(blocks_, static_cast<Handle*>(*table_) + 1);
  return table_;
}

}  // namespace lumenfold
