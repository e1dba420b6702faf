// Waiting for a tick of the 60 Hz count.
#pragma once

#include <lumenfold/os_utilities.h>

namespace lumenfold {

inline constexpr std::int32_t ticksPerSecond = 60;

/// Also across the moment at which the count wraps.
inline bool hasCome(std::uint32_t tick) {
  return static_cast<std::int32_t>(GetTickCount60() - tick) >= 0;
}

}  // namespace lumenfold
