// Who draws straight into the screen's memory. Meanwhile windows stay where they are, and nobody
// else looks at the screen or draws there:
//
//   const auto lock = lockStillScreen();    // to look, in place of lockGdi
//   const auto lock = lockCanvas(context);  // to draw as the window system does
//   const auto lock = lockToDraw();         // to lock a surface
#pragma once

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
  friend GdiLock lockStillScreen();

  std::thread::id owner_;
  std::uint64_t since_ = 0;  // by the platform's clock
};

/// The GDI lock, at a moment when no other thread has a surface locked. But it waits for a second
/// at most, and not for a surface that has been locked for so long already: a client that keeps the
/// screen stops nobody. For a thread that doesn't have the GDI lock yet.
[[nodiscard]] GdiLock lockStillScreen();

/// The GDI lock, to draw with a context or to read with another: on the screen as lockStillScreen.
/// A service that is part of another's work doesn't wait, as it would keep the lock meanwhile.
[[nodiscard]] GdiLock lockCanvas(HDC context, HDC source = nullptr);

/// The GDI lock, after those who have waited to look: one who draws without a pause would leave
/// them no moment.
[[nodiscard]] GdiLock lockToDraw();

}  // namespace lumenfold::platform
