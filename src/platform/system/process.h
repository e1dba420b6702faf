// The end of the process. It may come at any moment, while threads of the library and the platform
// are at work, so the static objects of both are never destroyed: they are linked so that what the
// compiler registers for the exit is dropped. `std::atexit` is dropped too; this takes its place.
#pragma once

namespace lumenfold::platform {

/// The routines run in the reverse order of these calls, on the thread that ends the process.
/// A forked child runs none of its parent's: it doesn't have the threads that they stop, and a lock
/// that one of those held stays locked there.
void atProcessExit(void (*routine)());

}  // namespace lumenfold::platform
