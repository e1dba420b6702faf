// The platform's sleeps: for a time, or until there is a message. A caller may hold a lock that
// others need meanwhile.
#pragma once

#include <functional>

namespace lumenfold::platform {

/// Runs the sleep that it is given, and may do something before and after it.
using SleepRunner = void (*)(const std::function<void()>& sleep);

/// From now on all sleeps run through this one. True.
bool runSleepsThrough(SleepRunner runner);

/// For whoever sleeps.
void runSleep(const std::function<void()>& sleep);

}  // namespace lumenfold::platform
