// The library lock: one recursive lock around all library work. A thread keeps its own depth, so a
// nested call costs a look at thread-local storage. Interrupt-level threads (timers, file worker,
// sound feeding) pass without it. Lock order: library lock first, heap mutex second.
#pragma once

#include <cstdint>

#include "frame/threads/quick_mutex.h"
#include "frame/threads/threads.h"

namespace lumenfold {

struct ThreadLockState {
  int depth;  // kept while the lock is given up in a yield or a suspension
  int heapDepth;
  int keeps;            // above 0: between its calls the thread has the lock too
  bool owner;           // holds the mutex now
  bool interruptLevel;  // as of the generation below
  std::uint32_t interruptGeneration;
};
extern thread_local constinit ThreadLockState threadLock;

/// What a thread holds while threadLock.owner is set, and while threadLock.heapDepth is above 0.
inline constinit QuickMutex libraryMutex;
inline constinit QuickMutex heapMutex;

bool findOutInterruptLevel();

inline void enterLibraryLock() {
  ThreadLockState& own = threadLock;
  if (!own.owner) {
    const bool known =
        own.interruptGeneration == interruptThreadGeneration.load(std::memory_order_relaxed);
    if (known ? own.interruptLevel : findOutInterruptLevel()) return;
    libraryMutex.lock();
    own.owner = true;
  }
  ++own.depth;
}

inline void leaveLibraryLock() {
  ThreadLockState& own = threadLock;
  if (!own.owner || --own.depth != 0) return;  // an interrupt-level thread never took it
  if (own.keeps > 0) return;
  own.owner = false;
  libraryMutex.unlock();
}

/// The calling thread's depth while it holds the lock, else -1.
inline int libraryLockDepth() { return threadLock.owner ? threadLock.depth : -1; }

/// Lets other threads run library code for about a millisecond; nothing for a thread without the
/// lock.
void yieldLibraryLock();

/// Between the two the calling thread has the lock also while it is in no call. Both do nothing for
/// a thread at interrupt level.
void keepLibraryLock();
void stopKeepingLibraryLock();

/// Give the lock up and take it back around work of the caller's own; the depth is kept.
void suspendLibraryLock();
void resumeLibraryLock();

/// Guards the memory manager, also against interrupt-level threads.
class HeapMutexScope {
 public:
  HeapMutexScope() {
    if (threadLock.heapDepth++ == 0) heapMutex.lock();
  }
  ~HeapMutexScope() {
    if (--threadLock.heapDepth == 0) heapMutex.unlock();
  }
  HeapMutexScope(const HeapMutexScope&) = delete;
};

}  // namespace lumenfold
