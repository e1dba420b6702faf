// How a device's pixels are reached, and who reaches them now.
#pragma once

#include <lumenfold/devices.h>

#include <mutex>

#include "drawing/ports.h"
#include "drawing/screen_hooks.h"

namespace lumenfold {

/// The low byte is also in the flags of the device's PixelMapLink.
namespace accessFlag {
inline constexpr std::uint32_t windowSystemOnly = 0x01, bracketed = 0x02, keepsVisibleRegion = 0x04,
                               clientOwned = 0x08, directDraw = 0x10, dci = 0x20, gdi = 0x40,
                               chosen = 0x80;
}

/// Lies in a locked handle, so that its mutexes never move.
struct ScreenAccessRecord {
  std::uint32_t flags;
  void* surface;
  std::recursive_mutex disposal;  // taken while the device goes away
  std::recursive_mutex drawing;   // held between begin and end of direct access
  std::int32_t lockCount;
  void* memoryContext;  // of an offscreen device
  void* bitmap;
  void* previousBitmap;
  ColorLookupTable** realisedColors;  // last shown on the screen
};

/// Direct access to the current port's surface while it is drawn into or read.
class ScreenAccessScope {
 public:
  explicit ScreenAccessScope(bool needed = true)
      : port_(needed && screenHooks.beginAccess ? currentPort() : nullptr) {
    if (port_) screenHooks.beginAccess(port_);
  }
  ~ScreenAccessScope() {
    if (port_) screenHooks.endAccess(port_);
  }
  ScreenAccessScope(const ScreenAccessScope&) = delete;

 private:
  DrawingPort* port_;
};

}  // namespace lumenfold
