#include "frame/threads/library_lock.h"

#include "platform/system/sleeping.h"

namespace lumenfold {

thread_local constinit ThreadLockState threadLock = {};

static const bool platformSleepsInWaitScopes = platform::runSleepsThrough(sleepInWaitScope);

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
  if (!threadLock.owner || threadLock.keeps > 0) return;
  threadLock.owner = false;
  libraryMutex.unlock();
}

void resumeLibraryLock() {
  if (threadLock.owner || threadLock.depth == 0) return;
  libraryMutex.lock();
  threadLock.owner = true;
}

void sleepInWaitScope(const std::function<void()>& sleep) {
  const ThreadLockState& own = threadLock;
  const bool onlyWaits = own.owner && own.depth == own.waitingDepth;
  if (onlyWaits) suspendLibraryLock();
  sleep();
  if (onlyWaits) resumeLibraryLock();
}

}  // namespace lumenfold
