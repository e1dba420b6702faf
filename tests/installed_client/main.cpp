// A client of the installed library: it asks the extension file beside it to greet whom its own
// resources name.

#include "extension/echo.h"

using namespace lumenfold;

int main() {
  if (LibraryInitialize(0) != 0) return 1;
  OpenResourceFileByName(CountedString("/proc/self/exe"));
  CountedString name, greeting;
  GetIndexedStringResource(name, 128, 1);
  const InstanceReference echo = OpenFirstMatchingInstance("echo"_4cc, "test"_4cc);
  const bool greeted =
      EchoText(echo, name, greeting) == noError && greeting.view() == "Hello, reader";
  CloseComponentInstance(echo);
  const bool hasItsOwnResources = LoadResourceById("fttl"_4cc, -19071) != nullptr;
  LibraryTerminate();
  return greeted && hasItsOwnResources ? 0 : 1;
}
