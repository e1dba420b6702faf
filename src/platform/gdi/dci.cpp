/*
 * Gives callers the address and pixel layout of the screen's memory through procedures listed for
 * "dciman32.dll". The provider is a device context from GetDC(nullptr). A surface made with it
 * owns a ScreenAccess and a SurfaceLock, while the caller holds only a pointer to the record
 * inside. Access runs from DCIBeginAccess to DCIEndAccess, and DCIDestroy frees the surface.
 */
#include "platform/gdi/dci.h"

#include <lumenfold/platform/windows.h>

#include "platform/gdi/screen.h"
#include "platform/gdi/surface_lock.h"
#include "platform/system/modules.h"

namespace lumenfold::platform {
namespace {

/// What is behind the record that the caller sees.
struct Surface {
  // Must stay the first member, at offset 0: surfaceOf casts its address straight back to the
  // Surface.
  DCISURFACEINFO info{};
  ScreenAccess access;
  SurfaceLock lock;
};

HDC DCIOpenProvider() {
  const auto lock = lockGdi();
  return accessAllowed().dci ? GetDC(nullptr) : nullptr;
}

void DCICloseProvider(HDC provider) { ReleaseDC(nullptr, provider); }

std::int32_t DCICreatePrimary(HDC provider, DCISURFACEINFO** surface) {
  const auto lock = lockGdi();
  if (!surface || !find<ContextObject>(provider)) return DCI_FAIL_GENERIC;
  auto made = std::make_unique<Surface>();
  const Raster& raster = made->access.raster();
  const PixelLayout& layout = raster.layout;
  // Filled once and not renewed when the mode changes; from then on DCIBeginAccess refuses, so
  // stale sizes and addresses aren't used under its lock. The caller owns the surface after the
  // release below.
  made->info = {sizeof(DCISURFACEINFO),
                {layout.red, layout.green, layout.blue},
                static_cast<std::uint32_t>(layout.bits),
                static_cast<std::uint32_t>(raster.width),
                static_cast<std::uint32_t>(raster.height),
                static_cast<std::int32_t>(raster.rowBytes),
                reinterpret_cast<std::uintptr_t>(raster.top)};
  *surface = &made.release()->info;
  return DCI_OK;
}

Surface* surfaceOf(DCISURFACEINFO* info) {
  static_assert(offsetof(Surface, info) == 0);
  return reinterpret_cast<Surface*>(info);
}

std::int32_t DCIBeginAccess(DCISURFACEINFO* surface, std::int32_t, std::int32_t, std::int32_t,
                            std::int32_t) {
  const auto lock = lockToDraw();
  // Asked before the lock is taken, so a refused call has nothing for DCIEndAccess to give back.
  // The rectangle plays no part.
  if (surfaceOf(surface)->access.lost()) return DCI_ERR_SURFACEISOBSCURED;
  surfaceOf(surface)->lock.take();
  return DCI_OK;
}

void DCIEndAccess(DCISURFACEINFO* surface) {
  const auto lock = lockGdi();
  surfaceOf(surface)->lock.give();
}

void DCIDestroy(DCISURFACEINFO* surface) {
  const auto lock = lockGdi();
  delete surfaceOf(surface);
}

// Callers find these by name and call them through the types in dci.h, so a signature that differs
// has to fail here, at compile time.
static_assert(std::is_same_v<decltype(&DCIOpenProvider), DCIOpenProviderProcedure> &&
              std::is_same_v<decltype(&DCICloseProvider), DCICloseProviderProcedure> &&
              std::is_same_v<decltype(&DCICreatePrimary), DCICreatePrimaryProcedure> &&
              std::is_same_v<decltype(&DCIBeginAccess), DCIBeginAccessProcedure> &&
              std::is_same_v<decltype(&DCIEndAccess), DCIEndAccessProcedure> &&
              std::is_same_v<decltype(&DCIDestroy), DCIDestroyProcedure>);

const ModuleEntry entries[] = {{"DCIOpenProvider", asProcedure(DCIOpenProvider)},
                               {"DCICloseProvider", asProcedure(DCICloseProvider)},
                               {"DCICreatePrimary", asProcedure(DCICreatePrimary)},
                               {"DCIBeginAccess", asProcedure(DCIBeginAccess)},
                               {"DCIEndAccess", asProcedure(DCIEndAccess)},
                               {"DCIDestroy", asProcedure(DCIDestroy)}};
const NativeModule dci("dciman32.dll", entries);

}  // namespace
}  // namespace lumenfold::platform
