// Every converter stays within its resource. Of those without text writing undoes reading, however
// damaged the data is.

#include "storage/resources/resource_converters.h"

#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <cstdlib>

#include "frame/memory.h"

using namespace lumenfold;

// Converts the input to host order and back in place, as the resource type that its first byte
// picks, and compares the result with the original bytes. Input without at least one byte behind
// the type is skipped.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0 || size < 2) return 0;
  const auto types = builtInConverterTypes();
  const FourCharacterCode type = types[data[0] % types.size()];
  const std::span stored(data + 1, size - 1);

  Handle handle;
  if (NewHandleFromBytes(stored.data(), &handle, static_cast<std::int32_t>(stored.size())))
    return 0;
  convertResource(type, handle, ResourceDirection::toHost);
  convertResource(type, handle, ResourceDirection::toStored);
  // Types with text are converted both ways too, but are left out of the comparison, as their
  // bytes may come back different.
  constexpr FourCharacterCode withText[] = {"STR "_4cc, "STR#"_4cc, "TEXT"_4cc, "DLOG"_4cc,
                                            "WIND"_4cc, "DITL"_4cc, "CNTL"_4cc, "MENU"_4cc};
  // The block must match in length as well as in content, so a converter may not leave it longer
  // or shorter.
  if (std::ranges::find(withText, type) == std::end(withText) &&
      !std::ranges::equal(bytesOf(handle), stored))
    std::abort();
  DestroyHandle(handle);
  return 0;
}
