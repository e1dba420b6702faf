// For the library, which works out by itself what shows of its windows.
#pragma once

#include <cstdint>

namespace lumenfold::platform {

/// Never 0; another number whenever the screen, or the place, style or properties of a window
/// have changed.
std::uint32_t windowArrangement();
/// For changes that the platform can't see.
void noteArrangementChange();

}  // namespace lumenfold::platform
