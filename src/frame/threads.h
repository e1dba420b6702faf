// The threads that use the library: each with its current port and device, and those that run at
// interrupt level.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

/// A number of the calling thread's own, never 0 and never used again for another thread.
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

/// A port or device goes away: no thread keeps its address. Threads that had the port current get
/// the replacement, those that had the device read it as unset.
void replaceCurrentPortEverywhere(DrawingPort* gone, DrawingPort* replacement);
void forgetCurrentDeviceEverywhere(GraphicsDevice** gone);

}  // namespace lumenfold
