// A memory budget that is nearly used up.
#pragma once

#include <lumenfold/memory.h>

#include <vector>

#include "frame/memory.h"

namespace lumenfold {

/// Leaves about so much of the memory budget. The blocks are never touched. Most of them are kept
/// for the next time, at no size: the address sanitizer takes seconds to make them.
class ScarceMemory {
 public:
  explicit ScarceMemory(std::int32_t left) {
    PurgeHandles(purgeEverything);
    while (GetFreeMemoryBytes() - left > pieceSize) pieces_.push_back(newPiece());
    if (const std::int32_t more = GetFreeMemoryBytes() - left; more > 64)
      rest_ = AllocatePointer(more);
  }
  ~ScarceMemory() {
    if (rest_) DisposePointerBlock(rest_);
    for (void* piece : pieces_) {
      ResizePointerBlock(piece, 0);
      kept.push_back(piece);
    }
  }
  ScarceMemory(const ScarceMemory&) = delete;

 private:
  static constexpr std::int32_t pieceSize = 16 << 20;

  static void* newPiece() {
    if (kept.empty()) {
      registerMemoryCleanupProc([](Word, Word) { kept.clear(); }, 0);
      return AllocatePointer(pieceSize);
    }
    void* const piece = kept.back();
    kept.pop_back();
    ResizePointerBlock(piece, pieceSize);
    return piece;
  }

  static inline std::vector<void*> kept;
  std::vector<void*> pieces_;
  void* rest_ = nullptr;
};

}  // namespace lumenfold
