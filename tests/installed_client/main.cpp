// A client of the installed library: it asks the extension file beside it to greet whom its own
// resources name.

// Common toolkits make macros of these words.
#define emit
#define foreach for
#define forever for (;;)
#define signals public
#define slots

#include <lumenfold/platform/scripted_user.h>

#include "extension/echo.h"

using namespace lumenfold;

struct PlainEcho {
  ErrorCode echo(ConstCountedText text, CountedText out) {
    std::memcpy(out, text, text[0] + 1);
    return noError;
  }
};

extern "C" [[gnu::visibility("default")]] Word PlainEchoDispatch(const ComponentParamBlock* request,
                                                                 Word storage) {
  return ComponentSelectorTable<PlainEcho, 0x10000, Answers<EchoText, &PlainEcho::echo>>::answer(
      request, storage);
}

/// A component of the program's own, which lies in no extension file.
bool opensItsOwnComponent(ResourceFileRef file) {
  RegisterComponentResourceFile(file, 0);
  CountedString answer;
  const InstanceReference own = OpenFirstMatchingInstance("echo"_4cc, "own "_4cc);
  const bool answered =
      EchoText(own, CountedString("Here"), answer) == noError && answer.view() == "Here";
  CloseComponentInstance(own);
  return answered;
}

int main() {
  if (LibraryInitialize(0) != 0) return 1;
  const ResourceFileRef file = OpenResourceFileByName(CountedString("/proc/self/exe"));
  const bool hasItsOwnComponent = opensItsOwnComponent(file);
  CountedString name, greeting;
  GetIndexedStringResource(name, 128, 1);
  const InstanceReference echo = OpenFirstMatchingInstance("echo"_4cc, "test"_4cc);
  const bool greeted =
      EchoText(echo, name, greeting) == noError && greeting.view() == "Hello, reader";
  CloseComponentInstance(echo);
  const bool hasItsOwnResources = LoadResourceById("fttl"_4cc, -19071) != nullptr;
  LibraryTerminate();
  return greeted && hasItsOwnResources && hasItsOwnComponent ? 0 : 1;
}
