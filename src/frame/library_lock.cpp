/*
 * Takes the library's one mutex on a thread's first entry and releases it on the last leave; a
 * suspension unlocks it too but keeps the thread's depth for the resumption.
 */
#include "frame/library_lock.h"

#include <chrono>
#include <thread>

#include "frame/threads.h"

namespace lumenfold {

thread_local constinit ThreadLockState threadLock = {};

static constinit std::mutex lockMutex;

std::recursive_mutex HeapMutexScope::mutex;

// The thread is looked up again only when the generation has changed. A new thread starts at 0,
// which no generation equals.
static bool passesWithoutLock() {
  const std::uint32_t generation = interruptThreadGeneration();
  if (threadLock.interruptGeneration != generation) {
    threadLock.interruptLevel = isInterruptThread(currentThreadId());
    threadLock.interruptGeneration = generation;
  }
  return threadLock.interruptLevel;
}

void enterLibraryLockFirst() {
  if (passesWithoutLock()) return;
  lockMutex.lock();
  threadLock.owner = true;
  ++threadLock.depth;
}

void leaveLibraryLockLast() {
  threadLock.owner = false;
  lockMutex.unlock();
}

void suspendLibraryLock() {
  if (!threadLock.owner) return;
  leaveLibraryLockLast();
}

void resumeLibraryLock() {
  // Depth 0 means that this thread has nothing to take back.
  if (threadLock.owner || threadLock.depth == 0) return;
  lockMutex.lock();
  threadLock.owner = true;
}

void yieldLibraryLock() {
  if (!threadLock.owner) return;
  suspendLibraryLock();
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  resumeLibraryLock();
}

}  // namespace lumenfold
