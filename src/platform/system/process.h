// The end of the process. It may come at any moment, while threads of the library and the platform
// are at work, so the static objects of both are never destroyed: they are linked so that what the
// compiler registers for the exit is dropped. `std::atexit` is dropped too; this takes its place.
#pragma once

namespace lumenfold::platform {

/// The routines run in the reverse order of these calls, on the thread that ends the process.
void atProcessExit(void (*routine)());

}  // namespace lumenfold::platform
