#include <lumenfold/lumenfold.h>

using namespace lumenfold;

int main() {
  if (LibraryInitialize(0) != 0) return 1;
  const Handle block = AllocateHandle(100);
  const bool hasResources = LoadResourceById("fttl"_4cc, -19071) != nullptr;
  const bool works = GetHandleLength(block) == 100 && hasResources;
  LibraryTerminate();
  return works ? 0 : 1;
}
