#pragma once

#include <lumenfold/offscreen.h>

#include "drawing/ports/ports.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

/// Makes a window current for a scope, with the screen's device, unless it is null.
class WindowPortScope {
 public:
  explicit WindowPortScope(ToolboxWindow* window) {
    if (window) SetCurrentPortAndDevice(listedWindow(window), nullptr);
  }

 private:
  CurrentPortScope before_;
};

}  // namespace lumenfold
