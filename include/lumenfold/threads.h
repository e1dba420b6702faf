// The library lock, which every public operation holds while it runs, and threads that do without.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

/// Give the library lock up around work of the caller's own and take it back, as deep as it was.
/// Both do nothing for a thread that is not inside a library call, or that has the screen.
inline constexpr Operation<0x1d, 22, void()> SuspendLibraryLock;
inline constexpr Operation<0x1d, 21, void()> ResumeLibraryLock;

/// A thread at interrupt level runs library calls without waiting for the library lock, and must
/// not touch what the lock guards. At most 63 threads; a thread that ends is forgotten. The id is
/// the system's (gettid); the handle may be null. 0, or -1 when the table is full or the process
/// has no such thread.
inline constexpr Operation<0x1d, 19, std::int32_t(std::uint32_t threadId, void* threadHandle)>
    RegisterInterruptThread;
/// 0, or -1 when the thread is not registered.
inline constexpr Operation<0x1d, 20, std::int32_t(std::uint32_t threadId)>
    UnregisterInterruptThread;

inline constexpr Operation<0x1d, 18, std::int32_t()> YieldTimeSlice;
/// Sleeps, then takes one step of the message pump when bit 0 of the flags is set.
inline constexpr Operation<0x1d, 36, std::int32_t(std::int32_t milliseconds, std::int32_t flags)>
    SleepAndPumpMessages;

}  // namespace lumenfold
