// What the drawing layer's own folders need of devices beyond the public operations.
#pragma once

#include <lumenfold/devices.h>

#include "frame/threads/current_port_scope.h"
#include "frame/threads/threads.h"

namespace lumenfold {

/// The calling thread's device; the main screen when it has set none.
GraphicsDevice** currentDevice();

inline PixelMap& mapOf(GraphicsDevice** device) { return **(*device)->map; }

/// Of the inverse table that a device has or is to get.
inline constexpr std::uint16_t usualResolution = 4;
inline std::uint16_t resolutionOf(const GraphicsDevice& device) {
  return device.resolution ? device.resolution : usualResolution;
}

/// Makes a device current for a scope. The thread's port, too, is at its end what it was.
class CurrentDeviceScope {
 public:
  explicit CurrentDeviceScope(GraphicsDevice** device) { setThreadCurrentDevice(device); }

 private:
  CurrentPortScope before_;
};

inline bool hasFlag(const GraphicsDevice& device, int bit) { return device.flags >> bit & 1; }

/// A device without pixels: its map has an empty colour table, a link and no inverse table yet.
GraphicsDevice** newBareDevice();

// The devices of offscreen worlds: those that are left when drawing stops are no thread's any more.
void addOffscreenDevice(GraphicsDevice** device);
void removeOffscreenDevice(GraphicsDevice** device);
void forgetOffscreenDevices();

}  // namespace lumenfold
