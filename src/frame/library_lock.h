// The library lock: one recursive lock around all library work. A thread keeps its own depth, so a
// nested call costs a look at thread-local storage. Interrupt-level threads (timers, file worker,
// sound feeding) pass without it. Lock order: library lock first, heap mutex second.
#pragma once

#include <cstdint>
#include <mutex>

namespace lumenfold {

struct ThreadLockState {
  int depth;            // kept while the lock is given up in a yield or a suspension
  bool owner;           // holds the mutex now
  bool interruptLevel;  // as of the generation below
  std::uint32_t interruptGeneration;
};
extern thread_local constinit ThreadLockState threadLock [[gnu::tls_model("initial-exec")]];

void enterLibraryLockFirst();
void leaveLibraryLockLast();

inline void enterLibraryLock() {
  if (threadLock.owner) {
    ++threadLock.depth;
  } else {
    enterLibraryLockFirst();
  }
}

inline void leaveLibraryLock() {
  if (!threadLock.owner) return;  // an interrupt-level thread never took it
  if (--threadLock.depth == 0) leaveLibraryLockLast();
}

/// The calling thread's depth while it holds the lock, else -1.
inline int libraryLockDepth() { return threadLock.owner ? threadLock.depth : -1; }

/// Lets other threads run library code for about a millisecond; nothing for a thread without the
/// lock.
void yieldLibraryLock();

/// Give the lock up and take it back around work of the caller's own; the depth is kept.
void suspendLibraryLock();
void resumeLibraryLock();

/// Guards the memory manager, also against interrupt-level threads.
class HeapMutexScope {
 public:
  HeapMutexScope() { mutex.lock(); }
  ~HeapMutexScope() { mutex.unlock(); }
  HeapMutexScope(const HeapMutexScope&) = delete;

 private:
  static std::recursive_mutex mutex;
};

/// Changed whenever the set of interrupt-level threads changes; never 0.
std::uint32_t interruptThreadGeneration();
bool isInterruptThread(std::uint32_t threadId);

}  // namespace lumenfold
