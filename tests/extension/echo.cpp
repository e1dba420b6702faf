// The component of an extension file. Clients find it by its description and don't link against it.

#include "extension/echo.h"

using namespace lumenfold;

namespace {

struct Echo {
  InstanceReference self = 0;

  std::int32_t open(InstanceReference reference) {
    self = reference;
    return noError;
  }

  /// The greeting lies in the component's own resources.
  ErrorCode echo(ConstCountedText text, CountedText out) {
    const ErrorCode error = GetComponentIndexedString(self, out, 128, 1);
    std::memcpy(out + 1 + out[0], text + 1, text[0]);
    out[0] = static_cast<std::uint8_t>(out[0] + text[0]);
    return error;
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word EchoDispatch(const ComponentParamBlock* request,
                                                            Word storage) {
  using Table = ComponentSelectorTable<Echo, 0x10000, Answers<EchoText, &Echo::echo>>;
  return Table::answer(request, storage);
}
