// Windows.
#pragma once

#include <lumenfold/ports.h>

namespace lumenfold {

/// The system's window of a window port; null for any other port.
inline constexpr Operation<0x1d, 4, void*(const DrawingPort*)> GetNativeWindowHandle;

}  // namespace lumenfold
