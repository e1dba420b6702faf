// Clocks, delays, queues, timers and dates.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

/// The clock in sixtieths of a second.
inline constexpr Operation<0x0e, 5, std::uint32_t()> GetTickCount60;

}  // namespace lumenfold
