// The machine, the process and its threads.
#pragma once

#include <lumenfold/platform/clock.h>

#include <cstdint>

namespace lumenfold::platform {

struct MEMORYSTATUS {
  std::uint64_t dwTotalPhys;
};
void GlobalMemoryStatus(MEMORYSTATUS* status);

std::uint32_t GetCurrentProcessId();
std::uint32_t GetCurrentThreadId();

/// Whether this process has such a thread. Opens nothing, so it can't fail.
bool hasThread(std::uint32_t threadId);

/// Lets the calling thread run before others, as far as the process may ask for it.
void raiseThreadPriority();

}  // namespace lumenfold::platform
