#include "controller/wired/wired.h"
namespace lumenfold::controller {
std::int32_t runWiredAction(Controller&, const WiredActionRequest&) { return 0; }
}  // namespace lumenfold::controller
