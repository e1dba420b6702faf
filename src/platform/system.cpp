/*
 * Answers questions about the machine and the process from POSIX calls and the steady clock, and
 * keeps no state of its own.
 */
#include "platform/system.h"

#include <unistd.h>

#include <chrono>

namespace lumenfold::platform {

void GlobalMemoryStatus(MEMORYSTATUS* status) {
  status->dwTotalPhys = static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
                        static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

std::uint32_t timeGetTime() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  // The cast keeps the low 32 bits, so 4294967296 ms comes out as 0.
  return static_cast<std::uint32_t>(
      std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

std::uint32_t GetCurrentProcessId() { return static_cast<std::uint32_t>(getpid()); }

}  // namespace lumenfold::platform
