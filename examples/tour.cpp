// A walk through the library, one stop a manager.

#include <lumenfold/lumenfold.h>

#include <cstdio>

using namespace lumenfold;

// Starts the library, prints the length of a 100-byte handle and the memory left while it exists,
// and shuts down; a failed start returns 1.
static void showMemory() {
  const Handle block = AllocateHandle(100);
  std::printf("memory    a handle of %d bytes, %d bytes free\n", GetHandleLength(block),
              GetFreeMemoryBytes());
  DestroyHandle(block);
}

int main() {
  if (const int error = LibraryInitialize(0)) {
    std::printf("The library did not start: %d\n", error);
    return 1;
  }
  showMemory();
  LibraryTerminate();
  return 0;
}
