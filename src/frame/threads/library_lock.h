// The library lock: one recursive lock around all library work. A thread keeps its own depth, so a
// nested call costs a look at thread-local storage. Interrupt-level threads (timers, file worker,
// sound feeding) pass without it. Lock order: library lock first, heap mutex second.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "frame/threads/quick_mutex.h"
#include "frame/threads/threads.h"

namespace lumenfold {

struct ThreadLockState {
  int depth;         // kept while the lock is given up in a sleep or a suspension
  int waitingDepth;  // so many of the calls, from the outermost on, only wait for what is in them
  int heapDepth;
  int keeps;  // above 0: between its calls the thread has the lock too
  int interruptScopes;
  bool owner;                         // holds the mutex now
  bool interruptLevel;                // as of the generation below
  std::uint32_t interruptGeneration;  // 0 when the next call is to look anew
};
extern thread_local constinit ThreadLockState threadLock;

/// What a thread holds while threadLock.owner is set, and while threadLock.heapDepth is above 0.
inline constinit QuickMutex libraryMutex;
inline constinit QuickMutex heapMutex;

/// Give the lock up and take it back around work of the caller's own; the depth is kept, and the
/// others have their own process settings meanwhile. Nothing for a thread that keeps the lock.
void suspendLibraryLock();
void resumeLibraryLock();

/// For a thread that may have come to interrupt level or left it, or that has suspended itself.
void enterLibraryLockAnew();

inline void enterLibraryLock() {
  ThreadLockState& own = threadLock;
  if (!own.owner) {
    if (own.interruptGeneration != interruptThreadGeneration.load(std::memory_order_relaxed))
      return enterLibraryLockAnew();
    if (own.interruptLevel) return;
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

/// The thread is at interrupt level in here. For one that doesn't have the lock.
class InterruptLevelScope {
 public:
  InterruptLevelScope() { change(1); }
  ~InterruptLevelScope() { change(-1); }
  InterruptLevelScope(const InterruptLevelScope&) = delete;

 private:
  static void change(int by) {
    threadLock.interruptScopes += by;
    threadLock.interruptGeneration = 0;
  }
};

/// The calling thread's depth while it holds the lock, else -1.
inline int libraryLockDepth() { return threadLock.owner ? threadLock.depth : -1; }

/// Around what a call does only to wait: a sleep, calls that wait in its place, the dispatch of a
/// message. Whenever the thread sleeps in there, others have the lock, and may change whatever the
/// lock guards.
///
/// This holds for the client's outermost call. One that a client's procedure makes inside another
/// keeps the lock while it sleeps, for that one is in the middle of some work; but where a scope
/// like this is around the procedure too, nothing is under way. A thread that keeps the lock
/// between its calls keeps it here as well.
class WaitScope {
 public:
  WaitScope() : before_(threadLock.waitingDepth) {
    if (threadLock.depth == before_ + 1) threadLock.waitingDepth = threadLock.depth;
  }
  ~WaitScope() { threadLock.waitingDepth = before_; }
  WaitScope(const WaitScope&) = delete;

 private:
  const int before_;
};

/// Calls a procedure that hears of what the user does, or asks a component for a dialog of its own:
/// clients answer with alerts and dialogs, and the others go on meanwhile. So nothing is under way
/// here, and behind the call everything is looked up anew.
///
/// A procedure that runs in the middle of some work, as for progress or drawing, is called plainly:
/// while it waits, it keeps the lock.
template <typename Procedure, typename... Arguments>
auto callInWaitScope(const Procedure& procedure, const Arguments&... arguments) {
  const WaitScope waits;
  if constexpr (requires { procedure.callUnlocked(arguments...); })
    return procedure.callUnlocked(arguments...);  // else CallComponent would be under way
  else
    return procedure(arguments...);
}

/// What a call has changed for the whole process until it ends. While its thread sleeps without the
/// lock, the others have their own back.
class ProcessSettingScope {
 public:
  ProcessSettingScope(const ProcessSettingScope&) = delete;

 protected:
  ProcessSettingScope() : outer_(std::exchange(innermost, this)) {}
  ~ProcessSettingScope() { innermost = outer_; }

 private:
  friend void suspendLibraryLock();
  friend void resumeLibraryLock();

  /// Sets what was set before, and remembers what is set now.
  virtual void exchange() = 0;
  static void giveBack();
  static void takeAgain(ProcessSettingScope* scope);

  static thread_local constinit ProcessSettingScope* innermost;
  ProcessSettingScope* const outer_;
};

/// Sleeps, without the lock if the thread only waits. The platform's sleeps all come here.
void sleepInWaitScope(const std::function<void()>& sleep);

/// Between the two the calling thread has the lock also while it is in no call. Both do nothing for
/// a thread at interrupt level.
void keepLibraryLock();
void stopKeepingLibraryLock();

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
