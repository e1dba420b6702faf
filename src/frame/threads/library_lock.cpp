/*
 * Takes, gives up and retakes the library mutex where the inline functions don't suffice. Giving
 * it up clears a thread's owner flag but leaves its depth, by which a later retake knows that
 * calls are still open. Process settings are swapped just before the unlock and again just after
 * the relock, so both happen under the lock.
 */
#include "frame/threads/library_lock.h"

#include "platform/system/sleeping.h"

namespace lumenfold {

thread_local constinit ThreadLockState threadLock = {};

static const bool platformSleepsInWaitScopes = platform::runSleepsThrough(sleepInWaitScope);

void enterLibraryLockAnew() {
  ThreadLockState& own = threadLock;
  own.interruptGeneration = interruptThreadGeneration;  // before the look at the table
  own.interruptLevel = isInterruptThread();
  if (own.interruptLevel) return;
  resumeLibraryLock();  // a call in a suspension ends it
  if (!own.owner) libraryMutex.lock();
  own.owner = true;
  ++own.depth;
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
  ProcessSettingScope::giveBack();
  // No generation is 0, so the next enterLibraryLock goes through enterLibraryLockAnew, which also
  // takes the settings again.
  threadLock.interruptGeneration = 0;
  threadLock.owner = false;
  libraryMutex.unlock();
}

void resumeLibraryLock() {
  if (threadLock.owner || threadLock.depth == 0) return;
  libraryMutex.lock();
  threadLock.owner = true;
  ProcessSettingScope::takeAgain(ProcessSettingScope::innermost);
}

thread_local constinit ProcessSettingScope* ProcessSettingScope::innermost = nullptr;

void ProcessSettingScope::giveBack() {
  for (ProcessSettingScope* each = innermost; each; each = each->outer_) each->exchange();
}

void ProcessSettingScope::takeAgain(ProcessSettingScope* scope) {
  if (!scope) return;
  // Outermost first, the reverse of giveBack.
  takeAgain(scope->outer_);
  scope->exchange();
}

void sleepInWaitScope(const std::function<void()>& sleep) {
  const ThreadLockState& own = threadLock;
  // With depth 2 and waitingDepth 1, a nested call is in the middle of work: the lock stays.
  const bool onlyWaits = own.owner && own.depth == own.waitingDepth && own.keeps == 0;
  if (!onlyWaits) return sleep();
  suspendLibraryLock();
  sleep();
  resumeLibraryLock();
}

}  // namespace lumenfold
