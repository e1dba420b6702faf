#pragma once

#include <lumenfold/offscreen.h>

#include "drawing/ports/ports.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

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

/// The same for what a child window shows through its owner's port, which otherwise leaves the
/// children out.
class ChildDrawingScope {
 public:
  ChildDrawingScope(ToolboxWindow* owner, platform::HWND child) : owner_(owner), port_(owner) {
    if (listedWindow(owner)) before_ = setDrawingChild(owner, child);
  }
  ~ChildDrawingScope() {
    if (listedWindow(owner_)) setDrawingChild(owner_, before_);
  }
  ChildDrawingScope(const ChildDrawingScope&) = delete;

 private:
  ToolboxWindow* owner_;
  platform::HWND before_ = nullptr;
  WindowPortScope port_;
};

}  // namespace lumenfold
