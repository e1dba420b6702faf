// How a device's pixels are reached, and who reaches them now.
#pragma once

#include <lumenfold/devices.h>

#include <atomic>

#include "drawing/screen/native_bitmaps.h"
#include "drawing/screen/screen_surfaces.h"
#include "frame/globals.h"
#include "frame/threads/threads.h"

namespace lumenfold {

/// Held by one thread at a time, which may take it again. Any thread may ask whether it is the one.
/// A thread that has ended holds it no more. One that has taken it under the library lock keeps
/// that too until it gives this.
class AccessMutex {
 public:
  bool isMine() const { return owner_.load(std::memory_order_relaxed) == currentThreadId(); }
  bool tryTake();
  /// Waits for it. False for a thread at interrupt level after a tenth of a second: the owner may
  /// be waiting for that thread. On a stopped clock only that counts, so it waits much longer.
  bool take();
  /// Nothing for a thread that doesn't hold it.
  void give();
  void giveAll();
  int levels() const { return levels_; }  // for who holds it

 private:
  std::atomic<std::uint32_t> owner_ = 0;
  int levels_ = 0;
};

/// Lies in a locked handle and never moves.
struct ScreenAccessRecord {
  std::atomic<std::uint32_t> flags = 0;         // accessFlag
  ScreenSurfacePointer surface;                 // of a screen
  AccessMutex drawing;                          // held between begin and end of direct access
  std::int32_t lockCount = 0;                   // the surface is locked when this is above 0
  NativeBitmap bitmap;                          // of an offscreen device
  std::int16_t alignment = 0;                   // of a world: how far right of its screen's edge
  ColorLookupTable** realisedColors = nullptr;  // last shown on the screen
};

/// Opens the surface of a device that has one. The port is the one about to be drawn into, or null:
/// its visible region is brought up to date. Each call wants an end, whatever it answers.
ErrorCode beginSurfaceAccess(GraphicsDevice** device, DrawingPort* port);
ErrorCode endSurfaceAccess(GraphicsDevice** device);

/// For work of the window system, which must not meet a locked surface.
void closeSurfaceForWindowSystem(ScreenAccessRecord& access);

/// False as long as a surface that should be open isn't: nobody may touch its pixels then. Pixels
/// of no device are always reachable.
bool isReachable(GraphicsDevice** device);

/// Gives back the surface of a device that is to have another.
void closeSurface(ScreenAccessRecord& access);

/// Finds the way to the main screen anew.
void reopenMainScreen();

/// Keeps all other threads from a device's pixels, the main screen's unless it names another.
/// Around any change of how they are reached, and of what a port on the screen shows and where.
class AccessMutexScope {
 public:
  explicit AccessMutexScope(ScreenAccessRecord& access = **(*globals().mainDevice)->access);
  ~AccessMutexScope() { mutex_.give(); }
  AccessMutexScope(const AccessMutexScope&) = delete;

 private:
  AccessMutex& mutex_;
};

/// Of the pixels of a port whose window has moved: the port itself may not know it yet.
Rectangle boundsInMovedWindow(const DrawingPort& port);

void startScreenAccess();
void stopScreenAccess();

bool screenSaverRuns();

bool currentPortIsOnScreen();

/// Direct access to the screen while it is drawn into or read.
class ScreenAccessScope {
 public:
  explicit ScreenAccessScope(bool needed = currentPortIsOnScreen());
  ~ScreenAccessScope() {
    if (device_) endSurfaceAccess(device_);
  }
  ScreenAccessScope(const ScreenAccessScope&) = delete;

 private:
  GraphicsDevice** device_;
};

}  // namespace lumenfold
