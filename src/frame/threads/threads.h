// The threads that use the library: each with its current port and device, and those that run at
// interrupt level.
#pragma once

#include <lumenfold/types.h>

#include <atomic>

namespace lumenfold {

/// The system's number of the calling thread.
std::uint32_t currentThreadId();

/// What a thread's port and device read until the thread first sets them.
template <typename Record>
Record* unsetForThread() {
  return reinterpret_cast<Record*>(Word{-1});
}

/// The calling thread's current port and device; null for a thread that found the table full.
DrawingPort* threadCurrentPort();
void setThreadCurrentPort(DrawingPort* port);
GraphicsDevice** threadCurrentDevice();
ErrorCode setThreadCurrentDevice(GraphicsDevice** device);

/// A port or device goes away: threads that have it current, now or after a scope, get another.
void replaceCurrentPortEverywhere(DrawingPort* gone, DrawingPort* replacement);
void replaceCurrentDeviceEverywhere(
    GraphicsDevice** gone, GraphicsDevice** replacement = unsetForThread<GraphicsDevice*>());

/// Whether the calling thread is at interrupt level: in an InterruptLevelScope, as the library's
/// own threads are, or registered by the client. Such threads pass through the library lock without
/// taking it.
bool isInterruptThread();

/// Changes with the set of interrupt-level threads; never 0. Lets a thread remember its answer.
inline constinit std::atomic<std::uint32_t> interruptThreadGeneration{1};

/// All threads of clients take the library lock again.
void forgetInterruptThreads();

}  // namespace lumenfold
