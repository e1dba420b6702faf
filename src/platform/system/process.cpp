#include "platform/system/process.h"

// The linker's --wrap option gives these their meaning.
extern "C" int __real___cxa_atexit(void (*routine)(void*), void* argument, void* module);
extern "C" int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }

namespace lumenfold::platform {

void atProcessExit(void (*routine)()) {
  static char module;  // without one, the thread sanitizer drops the argument
  __real___cxa_atexit([](void* kept) { reinterpret_cast<void (*)()>(kept)(); },
                      reinterpret_cast<void*>(routine), &module);
}

}  // namespace lumenfold::platform
