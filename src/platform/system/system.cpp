#include "platform/system/system.h"

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <string>

namespace lumenfold::platform {

void GlobalMemoryStatus(MEMORYSTATUS* status) {
  status->dwTotalPhys = static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
                        static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

std::uint32_t GetCurrentProcessId() { return static_cast<std::uint32_t>(getpid()); }

std::uint32_t GetCurrentThreadId() { return static_cast<std::uint32_t>(gettid()); }

std::uint64_t threadBirth(std::uint32_t threadId) {
  std::ifstream status("/proc/self/task/" + std::to_string(threadId) + "/stat");
  std::string text;
  std::getline(status, text);
  // The second field is a name in parentheses that may hold blanks; the 22nd is the start time.
  std::size_t at = text.rfind(')');
  for (int field = 2; field < 22 && at != std::string::npos; ++field) at = text.find(' ', at + 1);
  return at == std::string::npos ? 0 : std::stoull(text.substr(at + 1));
}

void raiseThreadPriority() {
  setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), -10);  // refused to most users
}

}  // namespace lumenfold::platform
