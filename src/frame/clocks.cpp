#include <lumenfold/os_utilities.h>

#include "frame/operations.h"
#include "platform/system.h"

namespace lumenfold {

static std::uint32_t getTickCount60() {
  return static_cast<std::uint32_t>(std::uint64_t{platform::timeGetTime()} * 6 / 100);
}

static constexpr Implementation operations[] = {
    implements<GetTickCount60, getTickCount60>(),
};
static const OperationList clockOperations{operations};

}  // namespace lumenfold
