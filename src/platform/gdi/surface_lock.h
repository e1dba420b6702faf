// Who draws straight into the screen's memory. Meanwhile windows stay where they are, and nobody
// looks at the screen:
//
//   const auto lock = lockStillScreen();  // in place of lockGdi
#pragma once

#include <chrono>
#include <thread>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {

/// Of one surface, under the GDI lock.
class SurfaceLock {
 public:
  SurfaceLock() = default;
  ~SurfaceLock();
  SurfaceLock(const SurfaceLock&) = delete;

  void take();
  bool give();  // false when it wasn't taken

 private:
  friend std::unique_lock<std::recursive_mutex> lockStillScreen();

  std::thread::id owner_;
  std::chrono::steady_clock::time_point since_;  // the platform's clock may stand still
};

/// The GDI lock, at a moment when no other thread has a surface locked. But it waits for a second
/// at most, and not for a surface that has been locked for so long already: a client that keeps the
/// screen stops nobody. For a thread that doesn't have the GDI lock yet.
[[nodiscard]] std::unique_lock<std::recursive_mutex> lockStillScreen();

}  // namespace lumenfold::platform
