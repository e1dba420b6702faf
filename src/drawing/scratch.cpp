/*
 * Hands out working memory from a chain of blocks by moving a counter in the newest one.
 * startDrawingScratch must have made the first block before anything can be taken. A mark records
 * a block and its counter; going back to it frees the blocks added since, while the first one
 * stays until stopDrawingScratch.
 */
#include "drawing/scratch.h"

#include <algorithm>
#include <cstdlib>

#include "drawing/drawing_state.h"

namespace lumenfold {
namespace {

/// A block of the chain; its bytes follow it.
struct alignas(16) Block {
  Block* previous;
  std::size_t size, used;

  // The alignment makes sizeof(Block) a multiple of 16, so the bytes after it are aligned as the
  // block is.
  std::byte* bytes() { return reinterpret_cast<std::byte*>(this + 1); }
};

constexpr std::size_t firstBlockSize = 37888;
constexpr std::size_t reserve = 1024;  // what a further block has beyond the request

Block* current = nullptr;

bool addBlock(std::size_t size) {
  auto* block = static_cast<Block*>(std::malloc(sizeof(Block) + size));
  if (!block) return false;
  *block = {current, size, 0};
  current = block;
  return true;
}

void dropBlock() {
  Block* gone = current;
  current = gone->previous;
  std::free(gone);
}

}  // namespace

void* allocateDrawingScratch(std::size_t size, unsigned flags) {
  // Rounds up to 16: a size of 20 gives 35, and clearing the low four bits leaves 32. Close to the
  // largest size the sum wraps to a small number, which the test rounded < size catches.
  const std::size_t rounded = (size + 15) & ~std::size_t{15};
  const bool fits = current && current->size - current->used >= rounded;
  const bool mayGrow = current && flags & scratchMayGrow;
  if (rounded < size || (!fits && !(mayGrow && addBlock(rounded + reserve)))) {
    setDrawingError(drawingScratchError);
    return nullptr;
  }
  std::byte* place = current->bytes() + current->used;
  // After a peek the counter stands still, so the next request gets the same place.
  if (!(flags & scratchPeek)) current->used += rounded;
  if (flags & scratchCleared) std::memset(place, 0, rounded);
  return place;
}

ScratchMark saveScratchMark() { return {current, current ? current->used : 0}; }

void restoreScratchMark(ScratchMark mark) {
  if (!current) return;
  while (current != mark.block && current->previous) dropBlock();
  // The loop stops at the first block even when the mark names none, and the minimum then keeps
  // the counter within that block.
  current->used = std::min(mark.used, current->size);
}

ErrorCode startDrawingScratch() {
  if (!current && !addBlock(firstBlockSize)) return memoryFullError;
  return noError;
}

void stopDrawingScratch() {
  while (current) dropBlock();
}

}  // namespace lumenfold
