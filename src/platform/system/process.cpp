#include "platform/system/process.h"

#include <list>
#include <mutex>

#include "platform/system/system.h"

// The linker's --wrap option gives these their meaning.
extern "C" int __real___cxa_atexit(void (*routine)(void*), void* argument, void* module);
extern "C" int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }

namespace lumenfold::platform {

void atProcessExit(void (*routine)()) {
  struct Ending {
    void (*routine)();
    std::uint32_t process;
  };
  static std::mutex mutex;
  static std::list<Ending> all;
  const std::lock_guard lock(mutex);
  const auto end = [](void* kept) {
    const auto* ending = static_cast<const Ending*>(kept);
    if (ending->process == GetCurrentProcessId()) ending->routine();
  };
  static char module;  // without one, the thread sanitizer drops the argument
  __real___cxa_atexit(end, &all.emplace_back(Ending{routine, GetCurrentProcessId()}), &module);
}

}  // namespace lumenfold::platform
