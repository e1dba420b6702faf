// Working memory of one drawing operation, taken by moving a counter and given back all at once.
#pragma once

#include <lumenfold/types.h>

#include <span>

namespace lumenfold {

inline constexpr unsigned scratchPeek = 1;     // answers the place without taking it
inline constexpr unsigned scratchMayGrow = 2;  // takes a further block when this one is full
inline constexpr unsigned scratchCleared = 4;

/// Aligned to 16 bytes. Null, with drawingScratchError as the result, when there is no room.
void* allocateDrawingScratch(std::size_t size, unsigned flags = scratchMayGrow);

template <typename T>
std::span<T> allocateScratchArray(std::size_t count, unsigned flags = scratchMayGrow) {
  auto* first = static_cast<T*>(allocateDrawingScratch(count * sizeof(T), flags));
  return {first, first ? count : 0};
}

struct ScratchMark {
  void* block;
  std::size_t used;
};
ScratchMark saveScratchMark();
void restoreScratchMark(ScratchMark mark);

/// Gives back at its end what was taken within it.
class ScratchScope {
 public:
  ScratchScope() : mark_(saveScratchMark()) {}
  ~ScratchScope() { restoreScratchMark(mark_); }
  ScratchScope(const ScratchScope&) = delete;

 private:
  ScratchMark mark_;
};

ErrorCode startDrawingScratch();
void stopDrawingScratch();

}  // namespace lumenfold
