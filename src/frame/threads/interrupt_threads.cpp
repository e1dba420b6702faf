// Threads at interrupt level, and the operations by which threads give up time and the lock.

#include <lumenfold/threads.h>

#include <algorithm>
#include <functional>
#include <mutex>
#include <vector>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "frame/threads/threads.h"
#include "platform/system/system.h"

namespace lumenfold {
namespace {

constexpr std::size_t mostInterruptThreads = 63;
constinit std::mutex tableMutex;
std::vector<std::uint32_t> table;  // the ids of clients' threads

/// Ids come again: a thread's entry goes with it. What it calls while it ends still finds it at
/// interrupt level.
void forgetThisThreadWhenItEnds() {
  static thread_local const struct AtThreadEnd {
    ~AtThreadEnd() {
      const std::lock_guard lock(tableMutex);
      std::erase(table, currentThreadId());
    }
  } atThreadEnd;
}

std::int32_t registerInterruptThread(std::uint32_t id, void*) {
  if (id == currentThreadId()) forgetThisThreadWhenItEnds();
  const std::lock_guard lock(tableMutex);
  if (!platform::hasThread(id)) return -1;
  if (std::ranges::count(table, id) > 0) return 0;
  // One that somebody else has registered may have ended without ever calling the library.
  if (table.size() == mostInterruptThreads) std::erase_if(table, std::not_fn(platform::hasThread));
  if (table.size() == mostInterruptThreads) return -1;
  table.push_back(id);
  ++interruptThreadGeneration;
  return 0;
}

std::int32_t unregisterInterruptThread(std::uint32_t id) {
  const std::lock_guard lock(tableMutex);
  if (std::erase(table, id) == 0) return -1;
  ++interruptThreadGeneration;
  return 0;
}

std::int32_t yieldTimeSlice() {
  sleepInWaitScope(std::this_thread::yield);
  return 0;
}

std::int32_t sleepAndPumpMessages(std::int32_t milliseconds, std::int32_t flags) {
  platform::sleepOnClock(static_cast<std::uint32_t>(std::max(0, milliseconds)));
  return flags & 1 && hooks::pumpMessages ? hooks::pumpMessages() : 0;
}

constexpr Implementation operations[] = {
    implements<SuspendLibraryLock, suspendLibraryLock>(),
    implements<ResumeLibraryLock, resumeLibraryLock>(),
    implements<RegisterInterruptThread, registerInterruptThread>(),
    implements<UnregisterInterruptThread, unregisterInterruptThread>(),
    implements<YieldTimeSlice, yieldTimeSlice>(),
    implements<SleepAndPumpMessages, sleepAndPumpMessages>(),
};
const OperationList threadOperations{operations};

}  // namespace

bool isInterruptThread() {
  if (threadLock.interruptScopes > 0) return true;
  {
    const std::lock_guard lock(tableMutex);
    if (std::ranges::count(table, currentThreadId()) == 0) return false;
  }
  forgetThisThreadWhenItEnds();
  return true;
}

void forgetInterruptThreads() {
  const std::lock_guard lock(tableMutex);
  table.clear();
  ++interruptThreadGeneration;
}

}  // namespace lumenfold
