/*
 * Lets a program draw straight into the screen's memory and change the display mode.
 * DirectDrawCreate makes the object whose CreateSurface makes the primary surface, and that
 * surface's Lock gives out the address. Both kinds of object count their references and delete
 * themselves at zero; neither holds a reference to the other, so they may be released in either
 * order.
 */
#include <lumenfold/platform/direct_draw.h>

#include <atomic>

#include "platform/gdi/screen.h"
#include "platform/gdi/surface_lock.h"
#include "platform/system/modules.h"

namespace lumenfold::platform {
namespace {

template <typename Interface>
class Counted : public Interface {
 public:
  // Virtual so that `delete this` in Release also destroys what the derived class holds, such as a
  // surface's access and lock.
  virtual ~Counted() = default;
  std::uint32_t AddRef() override { return ++references_; }
  std::uint32_t Release() override {
    // The count is kept in a local because the member is gone after the delete. The decrement is
    // atomic, so just one thread sees 0.
    const std::uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }

 private:
  // Starts at one: the reference that `new` hands to the caller.
  std::atomic<std::uint32_t> references_{1};
};

class PrimarySurface final : public Counted<IDirectDrawSurface> {
 public:
  std::int32_t GetSurfaceDesc(DDSURFACEDESC* description) override {
    if (!description) return DDERR_INVALIDPARAMS;
    constexpr std::uint32_t rgb = 0x40, indexed = 0x20;
    const Raster& raster = access_.raster();
    const PixelLayout& layout = raster.layout;
    description->dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT | DDSD_PITCH | DDSD_PIXELFORMAT;
    description->dwWidth = static_cast<std::uint32_t>(raster.width);
    description->dwHeight = static_cast<std::uint32_t>(raster.height);
    description->lPitch = static_cast<std::int32_t>(raster.rowBytes);
    // An indexed layout gets 0x40 | 0x20 = 0x60, others 0x40.
    description->ddpfPixelFormat = {sizeof(DDPIXELFORMAT),
                                    layout.indexed() ? rgb | indexed : rgb,
                                    0,
                                    static_cast<std::uint32_t>(layout.bits),
                                    layout.red,
                                    layout.green,
                                    layout.blue};
    description->ddsCaps = DDSCAPS_PRIMARYSURFACE;
    return DD_OK;
  }

  std::int32_t Lock(const RECT* area, DDSURFACEDESC* description, std::uint32_t, void*) override {
    const auto lock = lockToDraw();
    if (access_.lost()) return DDERR_SURFACELOST;
    // Only the whole surface can be locked. GetSurfaceDesc refuses a null description, and the
    // lock is taken last, so no failure leaves it held.
    if (area || GetSurfaceDesc(description) != DD_OK) return DDERR_INVALIDPARAMS;
    description->lpSurface = access_.raster().top;
    lock_.take();
    return DD_OK;
  }

  std::int32_t Unlock(void*) override {
    const auto lock = lockGdi();
    // The lock is given back even if the screen was lost meanwhile; the loss is reported
    // afterwards.
    if (!lock_.give()) return DDERR_NOTLOCKED;
    return access_.lost() ? DDERR_SURFACELOST : DD_OK;
  }

 private:
  ScreenAccess access_;
  SurfaceLock lock_;
};

class DirectDraw final : public Counted<IDirectDraw> {
 public:
  std::int32_t SetCooperativeLevel(HWND, std::uint32_t flags) override {
    return flags == DDSCL_NORMAL ? DD_OK : DDERR_UNSUPPORTED;
  }

  std::int32_t CreateSurface(const DDSURFACEDESC* wanted, IDirectDrawSurface** surface,
                             void* aggregate) override {
    if (!wanted || !surface || aggregate) return DDERR_INVALIDPARAMS;
    *surface = nullptr;
    // The caps must equal DDSCAPS_PRIMARYSURFACE exactly; one more bit is refused. *surface is
    // already null by then, so a refusal leaves no stale pointer.
    if (!(wanted->dwFlags & DDSD_CAPS) || wanted->ddsCaps != DDSCAPS_PRIMARYSURFACE)
      return DDERR_UNSUPPORTED;
    const auto lock = lockGdi();
    *surface = new PrimarySurface;
    return DD_OK;
  }

  std::int32_t SetDisplayMode(std::uint32_t width, std::uint32_t height,
                              std::uint32_t bitsPerPixel) override {
    // Checked before the casts to int, where 0xFFFFFFFF would turn into -1.
    if (width > 0xFFFF || height > 0xFFFF || bitsPerPixel < 8 || bitsPerPixel > 32)
      return DDERR_UNSUPPORTED;
    const auto lock = lockGdi();
    desktop::Mode mode{static_cast<int>(width), static_cast<int>(height),
                       static_cast<int>(bitsPerPixel)};
    const desktop::Mode& now = screen().mode;
    // At the same depth the colour masks carry over, so going from 800x600 to 640x480 at 16 bits
    // keeps the pixel layout. At another depth the old masks wouldn't fit, and the mode keeps its
    // defaults.
    if (now.bitsPerPixel == mode.bitsPerPixel) {
      mode.redMask = now.redMask;
      mode.greenMask = now.greenMask;
      mode.blueMask = now.blueMask;
    }
    return changeMode(mode) ? DD_OK : DDERR_UNSUPPORTED;
  }
};

std::int32_t DirectDrawCreate(const void* driver, IDirectDraw** object, void* aggregate) {
  if (driver || !object || aggregate) return DDERR_INVALIDPARAMS;
  const auto lock = lockGdi();
  *object = accessAllowed().directDraw ? new DirectDraw : nullptr;
  // *object is written even when access isn't allowed, so the caller then finds null there.
  return *object ? DD_OK : DDERR_UNSUPPORTED;
}
static_assert(std::is_same_v<decltype(&DirectDrawCreate), DirectDrawCreateProcedure>);

const ModuleEntry entries[] = {{"DirectDrawCreate", asProcedure(DirectDrawCreate)}};
const NativeModule directDraw("ddraw.dll", entries);

}  // namespace
}  // namespace lumenfold::platform
