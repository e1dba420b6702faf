// Handles and worlds that go away with their owner.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/memory.h>
#include <lumenfold/offscreen.h>

#include <memory>

#include "drawing/offscreen/owned_world.h"
#include "frame/owned_handle.h"

namespace lumenfold {

struct BlockDisposer {
  void operator()(void* block) const { DisposePointerBlock(block); }
};
using OwnedBlock = std::unique_ptr<std::uint8_t, BlockDisposer>;

/// Null without memory.
inline OwnedBlock newBlock(std::int32_t size) {
  return OwnedBlock(static_cast<std::uint8_t*>(AllocatePointer(size)));
}

/// Makes the block hold so many bytes; what it held may be lost. False without memory.
inline bool makeRoom(OwnedBlock& block, std::int32_t size) {
  if (block && size <= GetPointerBlockSize(block.get())) return true;
  block.reset();
  block = newBlock(size);
  return block != nullptr;
}

/// A region that is made when it is first needed, and kept for the next time; null without memory.
inline ScanRegion** madeOnce(OwnedRecord<ScanRegion>& region) {
  if (!region) region.reset(NewEmptyRegion());
  return region.get();
}

}  // namespace lumenfold
