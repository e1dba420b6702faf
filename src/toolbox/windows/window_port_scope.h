#pragma once

#include <lumenfold/offscreen.h>

#include "drawing/ports/ports.h"
#include "frame/threads/library_lock.h"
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

/// A child of the window has its place in the window's port, which otherwise leaves the children
/// out; with null none does.
class ChildPlaceScope {
 public:
  ChildPlaceScope(const DrawingPort* owner, platform::HWND child)
      : window_(nativeWindowOf(owner)), child_(child) {
    exchange();
  }
  ~ChildPlaceScope() {
    resumeLibraryLock();  // an exception may come out of a suspension
    exchange();
  }
  ChildPlaceScope(const ChildPlaceScope&) = delete;

  void exchange() {
    if (ToolboxWindow* owner = windowOf(window_)) child_ = setDrawingChild(owner, child_);
  }

 private:
  const platform::HWND window_;
  platform::HWND child_;
};

/// Makes a window current for what a child of it shows through its port: not while the thread
/// sleeps without the library lock.
class ChildDrawingScope final : ProcessSettingScope {
 public:
  ChildDrawingScope(ToolboxWindow* owner, platform::HWND child)
      : port_(owner), place_(owner, child) {}

 private:
  void exchange() override { place_.exchange(); }

  WindowPortScope port_;
  ChildPlaceScope place_;
};

}  // namespace lumenfold
