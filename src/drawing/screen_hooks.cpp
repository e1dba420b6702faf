/*
 * Supplies the default entries of screenHooks. For the main screen, describeDesktop opens
 * DirectDraw's primary surface, writes its address, size and layout into the pixel map, and keeps
 * the surface until closeDesktop. For offscreen devices, attachPlainMemory uses the caller's
 * pixels or allocates cleared ones, and an access flag tells detachPlainMemory whether to free
 * them.
 */
#include "drawing/screen_hooks.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

#include "drawing/colors.h"
#include "drawing/devices.h"
#include "drawing/drawing_state.h"
#include "drawing/pixel_maps.h"
#include "drawing/screen_access.h"
#include "drawing/screen_layouts.h"
#include "frame/memory.h"
#include "platform/direct_draw.h"
#include "platform/gdi_palettes.h"
#include "platform/modules.h"
#include "platform/windows.h"

namespace lumenfold {
namespace {

// ---- The desktop's own memory ------------------------------------------------------------------

/// Gives a reference back at its end.
template <typename Interface>
struct Release {
  void operator()(Interface* object) const { object->Release(); }
};
template <typename Interface>
using Owned = std::unique_ptr<Interface, Release<Interface>>;

/// Keeps the memory that the main device describes.
Owned<platform::IDirectDrawSurface> screenSurface;

Owned<platform::IDirectDrawSurface> openSurface() {
  // Loaded at run time, so a system without the library gets a null surface here instead of
  // failing to start the program.
  const platform::HMODULE module = platform::LoadLibraryA("ddraw.dll");
  if (!module) return nullptr;
  const auto create = reinterpret_cast<platform::DirectDrawCreateProcedure>(
      platform::GetProcAddress(module, "DirectDrawCreate"));
  platform::IDirectDraw* object = nullptr;
  platform::IDirectDrawSurface* surface = nullptr;
  if (create && create(nullptr, &object, nullptr) == platform::DD_OK) {
    // Ends with this block, so the DirectDraw object is released while its module is still loaded.
    const Owned<platform::IDirectDraw> owned(object);
    platform::DDSURFACEDESC wanted;
    wanted.dwFlags = platform::DDSD_CAPS;
    wanted.ddsCaps = platform::DDSCAPS_PRIMARYSURFACE;
    object->SetCooperativeLevel({}, platform::DDSCL_NORMAL);
    // A failure leaves surface null, and the caller tests for that alone.
    object->CreateSurface(&wanted, &surface, nullptr);
  }
  platform::FreeLibrary(module);
  return Owned<platform::IDirectDrawSurface>(surface);
}

/// What the hardware shows for each index.
void takeSystemColors(std::span<ColorEntry> entries) {
  std::array<platform::PALETTEENTRY, 256> shown;
  const platform::HDC screen = platform::GetDC(nullptr);
  const std::size_t count =
      platform::GetSystemPaletteEntries(screen, 0, shown.size(), shown.data());
  platform::ReleaseDC(nullptr, screen);
  // Repeats the byte in both halves, so that full intensity stays full: 0xFF becomes 0xFFFF and
  // 0x80 becomes 0x8080.
  const auto widen = [](int c) { return static_cast<std::uint16_t>(c * 0x0101); };
  // Only entries that both sides have are replaced; when the system reports none, the table keeps
  // the colours it came with.
  for (std::size_t i = 0; i < std::min(count, entries.size()); ++i)
    entries[i].color = {widen(shown[i].peRed), widen(shown[i].peGreen), widen(shown[i].peBlue)};
}

// From 16 bits up, pixels hold their colour themselves, so the table only gets a seed made from
// the depth. Below that it starts as the standard table, under a new seed because its colours may
// then differ.
void fillColors(ColorLookupTable** colors, int depth) {
  if (depth >= 16) {
    (*colors)->seed = directColorSeed(depth);
    (*colors)->lastIndex = 0;
  } else if (ColorLookupTable** standard =
                 GetColorTableResource(static_cast<std::int16_t>(depth))) {
    copyHandleContents(standard, &colors);
    DisposeColorTable(standard);
    (*colors)->seed = newColorSeed();
    // Has to follow the copy, which would otherwise put the standard colours back over these.
    takeSystemColors(entriesOf(colors));
  }
  (*colors)->flags = entriesInIndexOrder;
}

// Nothing is written to the map before the surface is locked and its layout found, so an error
// leaves the map as it was and the local owner releases the surface.
ErrorCode describeDesktop(PixelMap** map, ScreenAccessRecord** access) {
  Owned<platform::IDirectDrawSurface> surface = openSurface();
  platform::DDSURFACEDESC memory;
  if (!surface || surface->Lock(nullptr, &memory, platform::DDLOCK_WAIT, nullptr))
    return depthError;
  surface->Unlock(nullptr);
  const platform::DDPIXELFORMAT& pixels = memory.ddpfPixelFormat;
  const ScreenPixelLayout* layout = findScreenLayout(pixels.dwRGBBitCount, pixels.dwRBitMask,
                                                     pixels.dwGBitMask, pixels.dwBBitMask);
  if (!layout) return depthError;

  PixelMap& record = **map;
  record.base = static_cast<std::uint8_t*>(memory.lpSurface);
  // The pitch shares its field with pixelMapFlag, so readers have to mask the flag out.
  record.rowBytes = static_cast<std::uint16_t>(memory.lPitch) | pixelMapFlag;
  // The order is top, left, bottom, right, hence the height before the width.
  record.bounds = {0, 0, static_cast<std::int16_t>(memory.dwHeight),
                   static_cast<std::int16_t>(memory.dwWidth)};
  record.storage = plainStorage;
  record.packType = 1;
  record.packSize = 0;
  record.horizontalResolution = record.verticalResolution = screenResolution;
  setPixelLayout(record, layout->format, layout->depth);
  (*access)->flags = (*record.link)->flags = accessFlag::directDraw | accessFlag::chosen;
  fillColors(record.colorTable, layout->depth);
  screenSurface = std::move(surface);
  return noError;
}

void closeDesktop() { screenSurface = nullptr; }

// ---- Offscreen pixels --------------------------------------------------------------------------

ErrorCode attachPlainMemory(GraphicsDevice** device, const OffscreenPixelSource& source) {
  if (source.nativeBitmap)
    return parameterError;  // there is no window system to ask for its pixels
  void* pixels = source.pixels;
  if (!pixels) pixels = AllocateClearedPointer(source.rowBytes * source.height);
  if (!pixels) return memoryFullError;
  (*(*device)->access)->flags = source.pixels ? accessFlag::clientOwned : 0;
  // Reached only with pixels in hand; the errors above leave the device unchanged.
  mapOf(device).base = static_cast<std::uint8_t*>(pixels);
  mapOf(device).storage = reachableStorage;
  return noError;
}

// The base is cleared through the reference, so a second call finds null and frees nothing.
void detachPlainMemory(GraphicsDevice** device) {
  std::uint8_t*& base = mapOf(device).base;
  if (base && !((*(*device)->access)->flags & accessFlag::clientOwned)) DisposePointerBlock(base);
  base = nullptr;
}

ErrorCode knowNoNativeBitmap(void*, void*, NativeBitmapInfo* out) {
  *out = {};
  // Success with a format of 0: callers have to look at the format, not only at the error.
  return noError;
}

}  // namespace

// Hooks not listed here are null as well. ScreenAccessScope, for one, tests beginAccess and then
// does nothing.
ScreenHooks screenHooks{
    .describeScreen = describeDesktop,
    .closeScreen = closeDesktop,
    .attachPixels = attachPlainMemory,
    .detachPixels = detachPlainMemory,
    .describeNativeBitmap = knowNoNativeBitmap,
    .showColors = nullptr,
    .restorePalette = nullptr,
};

}  // namespace lumenfold
