/*
 * Brackets direct access to a device's pixels with a mutex per device and a lock on its surface. A
 * begin finds the port's device, takes the mutex and locks the surface, or just counts when it is
 * locked already; the matching end undoes this in reverse order. When the main screen's surface
 * proves lost, the outermost begin reopens the screen but still answers an error. The lock count
 * and the mutex's levels are plain integers that rely on the mutex being held.
 */
#include "drawing/screen/screen_access.h"

#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/input.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include <chrono>
#include <thread>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "platform/system/system.h"

namespace lumenfold {

// ---- The mutex ---------------------------------------------------------------------------------

bool AccessMutex::tryTake() {
  if (!isMine()) {
    // 0 means free, and so does the id of a thread that has ended. The exchange replaces exactly
    // the id seen here, so when several threads find it free, one wins and the others answer
    // false.
    std::uint32_t owner = owner_.load(std::memory_order_relaxed);
    if (owner != 0 && platform::hasThread(owner)) return false;
    if (!owner_.compare_exchange_strong(owner, currentThreadId(), std::memory_order_acquire))
      return false;
    // An owner that has ended may have left its count behind.
    levels_ = 0;
    keepLibraryLock();
  }
  ++levels_;
  return true;
}

bool AccessMutex::take() {
  if (tryTake()) return true;
  using Clock = std::chrono::steady_clock;
  const std::chrono::milliseconds patience(platform::clockIsStopped() ? 60000 : 100);
  // A thread inside the library lock waits without limit; only others give up when their patience
  // ends.
  const bool isClient = libraryLockDepth() > 0;
  const auto begin = Clock::now();
  while (!tryTake()) {
    if (!isClient && Clock::now() - begin > patience) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
  return true;
}

void AccessMutex::give() {
  // Ownership is tested first, so a stranger can't lower the count. After three takes, two gives
  // leave 1 level and the third frees the mutex.
  if (!isMine() || --levels_ > 0) return;
  owner_.store(0, std::memory_order_release);
  stopKeepingLibraryLock();
}

void AccessMutex::giveAll() {
  if (!isMine()) return;
  // With one level left, the give below is the last, however deep the nesting was.
  levels_ = 1;
  give();
}

static void unlockSurface(ScreenAccessRecord& access) {
  if (access.lockCount > 0 && access.surface) access.surface->unlock();
  access.lockCount = 0;
}

void closeSurface(ScreenAccessRecord& access) {
  unlockSurface(access);
  access.surface = nullptr;
}

static bool takeAccessMutex(ScreenAccessRecord& access) {
  if (!access.drawing.take()) return false;
  if (access.drawing.levels() == 1) unlockSurface(access);  // left open by a thread that has ended
  return true;
}

AccessMutexScope::AccessMutexScope(ScreenAccessRecord& access) : mutex_(access.drawing) {
  takeAccessMutex(access);
}

bool screenSaverRuns() {
  constexpr std::uint32_t allowHooks = 1, enumerate = 0x40;
  // Opening by name succeeds only while a desktop of that name exists. The handle serves just for
  // this question and is closed at once.
  const platform::HDESK desktop =
      platform::OpenDesktopA("screen-saver", allowHooks, false, enumerate);
  return desktop && platform::CloseDesktop(desktop);
}

// ---- Begin and end -----------------------------------------------------------------------------

namespace {

/// A surface was lost to the screen saver. Once it has ended, nothing of before is good any more.
bool metScreenSaver = false;

void closeMainSurface() {
  closeSurface(**(*globals().mainDevice)->access);
  setClientSurface(nullptr, 0);
}

void recoverFromScreenSaver() {
  if (!metScreenSaver || screenSaverRuns()) return;
  metScreenSaver = false;
  closeMainSurface();
  SetDirectDrawObject(nullptr);
  reopenMainScreen();
}

ErrorCode lockSurface(ScreenAccessRecord& access) {
  // Reached with lockCount at 0, so success sets it to 1 instead of raising it. After a failure it
  // stays 0, and the matching end unlocks nothing.
  const ErrorCode error = access.surface ? access.surface->lock() : surfaceRefusedError;
  if (error == noError) access.lockCount = 1;
  return error;
}

ErrorCode openSurface(GraphicsDevice** device) {
  ScreenAccessRecord& access = **(*device)->access;
  // Only the outermost access finds the screen anew: those around the others have its address.
  if (device != globals().mainDevice || access.drawing.levels() > 1) return lockSurface(access);
  // That changes the device and all ports: the library lock's business.
  if (isInterruptThread()) return metScreenSaver ? surfaceLostError : lockSurface(access);
  recoverFromScreenSaver();
  const ErrorCode error = lockSurface(access);
  // While the screen saver is still remembered, even a successful lock is reported as lost. The
  // lock counts all the same, and the caller's end undoes it.
  if (error != surfaceLostError) return metScreenSaver ? surfaceLostError : error;
  closeMainSurface();
  reopenMainScreen();
  metScreenSaver = screenSaverRuns();
  lockSurface(access);  // callers draw whatever this answers
  return surfaceLostError;
}

/// The device that owns a colour port's pixels.
GraphicsDevice** deviceOf(const DrawingPort* port) {
  if (!port || !port->isColor()) return nullptr;
  PixelMapLink** link = (*port->color.map)->link;
  return link ? (*link)->device : nullptr;
}

/// An exception has left the thread's outermost call, or the thread ends.
void endAccessOfThisThread() {
  for (GraphicsDevice** each = globals().deviceList; each; each = (*each)->next) {
    ScreenAccessRecord& access = **(*each)->access;
    if (!access.drawing.isMine()) continue;
    // Unlocking comes first: once the mutex is given, another thread may be using lockCount.
    unlockSurface(access);
    access.drawing.giveAll();
  }
}

ErrorCode beginScreenAccess(DrawingPort* given) {
  // Constructed when a thread first passes here; its destructor then runs as that thread ends and
  // gives back what it still holds.
  static thread_local const struct AtThreadEnd {
    ~AtThreadEnd() {
      if (libraryLockDepth() == 0) endAccessOfThisThread();  // it has kept the lock
    }
  } atThreadEnd;
  DrawingPort* const port = meantPort(given);
  GraphicsDevice** device = deviceOf(port);
  return device ? beginSurfaceAccess(device, port) : noError;
}

ErrorCode endScreenAccess(DrawingPort* port) {
  GraphicsDevice** device = deviceOf(meantPort(port));
  return device ? endSurfaceAccess(device) : noError;
}

ErrorCode cycleScreenAccess(DrawingPort* port) {
  // The begin gives a lost main screen its chance to be reopened. Both answers are dropped.
  beginScreenAccess(port);
  endScreenAccess(port);
  return noError;
}

constexpr Implementation operations[] = {
    implements<BeginScreenAccess, beginScreenAccess>(),
    implements<EndScreenAccess, endScreenAccess>(),
    implements<CycleScreenAccess, cycleScreenAccess>(),
};
const OperationList screenAccessOperations{operations};

}  // namespace

ErrorCode beginSurfaceAccess(GraphicsDevice** device, DrawingPort* port) {
  ScreenAccessRecord& access = **(*device)->access;
  if (!(access.flags & accessFlag::bracketed)) return noError;
  if (!takeAccessMutex(access)) return surfaceRefusedError;
  // Two nested begins bring lockCount to 1, then 2; the first end lowers it to 1 and the second to
  // 0, which unlocks. The mutex's levels rise and fall alongside.
  if (access.lockCount > 0) {
    ++access.lockCount;
    return noError;
  }
  if (const ErrorCode error = openSurface(device)) return error;
  // Reached only when this call has locked the surface: nested begins have returned above, so the
  // visible region isn't renewed in the middle of an access.
  const bool watched = hooks::noticeWindowChange && port && isOnScreen(&port->bitmap) &&
                       !(access.flags & accessFlag::keepsVisibleRegion);
  return watched ? hooks::noticeWindowChange(port) : noError;
}

ErrorCode endSurfaceAccess(GraphicsDevice** device) {
  ScreenAccessRecord& access = **(*device)->access;
  if (!access.drawing.isMine()) return noError;
  // A count already at 0, after a failed lock or a forced unlock, isn't lowered further, but the
  // mutex level is still given back.
  const bool last = access.lockCount > 0 && --access.lockCount == 0;
  const ErrorCode error = last && access.surface ? access.surface->unlock() : noError;
  access.drawing.give();
  return error;
}

void closeSurfaceForWindowSystem(ScreenAccessRecord& access) {
  // A GDI surface holds no real lock and keeps its count. For others the count drops to 0, so
  // isReachable denies their pixels until a new begin.
  if (!(access.flags & accessFlag::gdi)) unlockSurface(access);
}

bool isReachable(GraphicsDevice** device) {
  if (!device) return true;
  const ScreenAccessRecord& access = **(*device)->access;
  return !(access.flags & accessFlag::bracketed) || access.flags & accessFlag::windowSystemOnly ||
         (access.drawing.isMine() && access.lockCount > 0);
}

Rectangle boundsInMovedWindow(const DrawingPort& port) {
  // Starts as the client area's corner (0, 0) and becomes its place on the screen. With that at
  // (300, 200) and portRect starting at (0, 0), the bounds go to (-300, -200).
  platform::POINT place{};
  platform::ClientToScreen(GetNativeWindowHandle(&port), &place);
  return movedTo(pixelsOf(port)->bounds, port.portRect.left - place.x, port.portRect.top - place.y);
}

void reopenMainScreen() {
  GraphicsDevice** const screen = globals().mainDevice;
  // Kept across the initialisation, so that the caller's drawing error survives it.
  const ErrorCode result = drawingError();
  (*screen)->mode = 0;
  InitGraphicsDevice((*screen)->reference, deviceMode::color, screen);
  setDrawingError(result);
  if (hooks::updateVisibleRegions) hooks::updateVisibleRegions();
}

void startScreenAccess() {
  metScreenSaver = false;
  hooks::endScreenAccess = endAccessOfThisThread;
}

void stopScreenAccess() { hooks::endScreenAccess = nullptr; }

bool currentPortIsOnScreen() {
  const DrawingPort* port = currentPort();
  return port && isOnScreen(&port->bitmap);
}

ScreenAccessScope::ScreenAccessScope(bool needed)
    : device_(needed ? globals().mainDevice : nullptr) {
  // The answer is dropped because the destructor must call the end in either case.
  if (device_) beginSurfaceAccess(device_, currentPort());
}

}  // namespace lumenfold
