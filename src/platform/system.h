// The machine, the process and its clock.
#pragma once

#include <cstdint>

namespace lumenfold::platform {

struct MEMORYSTATUS {
  std::uint64_t dwTotalPhys;
};
void GlobalMemoryStatus(MEMORYSTATUS* status);

/// Milliseconds of one clock for ticks, timers and microseconds; wraps after 49 days.
std::uint32_t timeGetTime();

std::uint32_t GetCurrentProcessId();

}  // namespace lumenfold::platform
