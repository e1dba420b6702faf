#pragma once

#include <lumenfold/offscreen.h>

#include "drawing/ports/ports.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

/// Gives the current port back, unless that was a window which a client's procedure has ended.
class WindowPortScope {
 public:
  /// Makes the window current, with the screen's device, unless it is null.
  explicit WindowPortScope(ToolboxWindow* window = nullptr) {
    if (window) SetCurrentPortAndDevice(listedWindow(window), nullptr);
  }
  ~WindowPortScope() {
    setThreadCurrentPort(wasWindow_ && !listedWindow(port_) ? globals().windowManagerPort : port_);
    setThreadCurrentDevice(device_);
  }
  WindowPortScope(const WindowPortScope&) = delete;

 private:
  DrawingPort* const port_ = threadCurrentPort();
  GraphicsDevice** const device_ = threadCurrentDevice();
  const bool wasWindow_ = listedWindow(port_);
};

}  // namespace lumenfold
