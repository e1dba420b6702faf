// Procedures that run when an exception that nobody takes ends the process.
#pragma once

namespace lumenfold {

/// The calling thread becomes the one whose end counts.
void installCrashCleanup();
void removeCrashCleanup();

}  // namespace lumenfold
