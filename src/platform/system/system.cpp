/*
 * Answers questions about the machine's memory, the process and its threads with direct Linux
 * calls. Thread numbers here are kernel thread ids, so what GetCurrentThreadId returns suits
 * hasThread.
 */
#include "platform/system/system.h"

#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

namespace lumenfold::platform {

void GlobalMemoryStatus(MEMORYSTATUS* status) {
  status->dwTotalPhys = static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
                        static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

std::uint32_t GetCurrentProcessId() { return static_cast<std::uint32_t>(getpid()); }

std::uint32_t GetCurrentThreadId() { return static_cast<std::uint32_t>(gettid()); }

bool hasThread(std::uint32_t threadId) {
  // Signal 0 delivers nothing; the kernel merely checks that the thread exists.
  constexpr int noSignal = 0;
  return tgkill(getpid(), static_cast<pid_t>(threadId), noSignal) == 0;
}

void raiseThreadPriority() {
  setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), -10);  // refused to most users
}

}  // namespace lumenfold::platform
