// Threads at interrupt level, and the operations by which threads give up time and the lock.

#include <lumenfold/threads.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "frame/threads/threads.h"
#include "platform/system/system.h"

namespace lumenfold {
namespace {

struct InterruptThread {
  std::uint32_t id;
  std::uint64_t birth;  // ids come again, threads don't
  bool lives() const { return platform::threadBirth(id) == birth; }
};

constexpr std::size_t mostInterruptThreads = 63;
constinit std::mutex tableMutex;
std::vector<InterruptThread> table;

auto find(std::uint32_t id) {
  return std::find_if(table.begin(), table.end(), [id](const auto& each) { return each.id == id; });
}

std::int32_t registerInterruptThread(std::uint32_t id, void*) {
  const std::lock_guard lock(tableMutex);
  const auto hasEnded = [](const InterruptThread& each) { return !each.lives(); };
  if (const auto place = find(id); place != table.end()) {
    if (!hasEnded(*place)) return 0;
    table.erase(place);
  }
  if (table.size() == mostInterruptThreads) std::erase_if(table, hasEnded);
  const std::uint64_t birth = platform::threadBirth(id);
  if (birth == 0 || table.size() == mostInterruptThreads) return -1;
  table.push_back({id, birth});
  ++interruptThreadGeneration;
  return 0;
}

std::int32_t unregisterInterruptThread(std::uint32_t id) {
  const std::lock_guard lock(tableMutex);
  const auto place = find(id);
  if (place == table.end()) return -1;
  table.erase(place);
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
  const std::lock_guard lock(tableMutex);
  const auto place = find(currentThreadId());
  return place != table.end() && place->lives();
}

void forgetInterruptThreads() {
  const std::lock_guard lock(tableMutex);
  table.clear();
  ++interruptThreadGeneration;
}

}  // namespace lumenfold
