#include "frame/threads/library_lock.h"

#include <chrono>
#include <thread>

namespace lumenfold {

thread_local constinit ThreadLockState threadLock = {};

bool findOutInterruptLevel() {
  threadLock.interruptGeneration = interruptThreadGeneration;  // before the look at the table
  return threadLock.interruptLevel = isInterruptThread();
}

void keepLibraryLock() {
  if (threadLock.owner) ++threadLock.keeps;
}

void stopKeepingLibraryLock() {
  if (threadLock.keeps == 0 || --threadLock.keeps > 0 || threadLock.depth > 0) return;
  suspendLibraryLock();
}

void suspendLibraryLock() {
  if (!threadLock.owner) return;
  threadLock.owner = false;
  libraryMutex.unlock();
}

void resumeLibraryLock() {
  if (threadLock.owner || threadLock.depth == 0) return;
  libraryMutex.lock();
  threadLock.owner = true;
}

void yieldLibraryLock() {
  if (!threadLock.owner) return;
  suspendLibraryLock();
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  resumeLibraryLock();
}

}  // namespace lumenfold
