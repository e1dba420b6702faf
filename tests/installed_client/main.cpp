#include <lumenfold/lumenfold.h>

using namespace lumenfold;

int main() {
  if (LibraryInitialize(0) != 0) return 1;
  const Handle block = AllocateHandle(100);
  const bool works = GetHandleLength(block) == 100;
  LibraryTerminate();
  return works ? 0 : 1;
}
