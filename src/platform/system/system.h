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

/// When a thread of this process began, in a unit of the system's; 0 when there is no such thread.
/// Tells a thread from a later one with the same id.
std::uint64_t threadBirth(std::uint32_t threadId);

/// Lets the calling thread run before others, as far as the process may ask for it.
void raiseThreadPriority();

}  // namespace lumenfold::platform
