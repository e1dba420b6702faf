#include "drawing/screen_hooks.h"

#include <cstdlib>

#include "drawing/devices.h"
#include "drawing/drawing_state.h"
#include "drawing/pixel_maps.h"
#include "drawing/screen_access.h"
#include "frame/memory.h"

namespace lumenfold {
namespace {

constexpr int screenWidth = 1024, screenHeight = 768, screenBits = 32;
constexpr int screenRowBytes = screenWidth * screenBits / 8;

void* framebuffer = nullptr;

ErrorCode describeFramebuffer(PixelMap** map, ScreenAccessRecord** access) {
  if (!framebuffer) framebuffer = std::calloc(screenHeight, screenRowBytes);
  if (!framebuffer) return memoryFullError;
  PixelMap& record = **map;
  record.base = static_cast<std::uint8_t*>(framebuffer);
  record.rowBytes = screenRowBytes | pixelMapFlag;
  record.bounds = {0, 0, screenHeight, screenWidth};
  record.storage = plainStorage;
  record.packType = 1;
  record.packSize = 0;
  record.horizontalResolution = record.verticalResolution = screenResolution;
  setPixelLayout(record, pixelFormat::bgra, screenBits);
  (*record.colorTable)->seed = directColorSeed(screenBits);
  (*record.colorTable)->flags = entriesInIndexOrder;
  (*record.colorTable)->lastIndex = 0;
  (*access)->flags = (*record.link)->flags = accessFlag::chosen;
  return noError;
}

void closeFramebuffer() {
  std::free(framebuffer);
  framebuffer = nullptr;
}

ErrorCode attachPlainMemory(GraphicsDevice** device, const OffscreenPixelSource& source) {
  if (source.nativeBitmap)
    return parameterError;  // there is no window system to ask for its pixels
  void* pixels = source.pixels;
  if (!pixels) pixels = AllocateClearedPointer(source.rowBytes * source.height);
  if (!pixels) return memoryFullError;
  (*(*device)->access)->flags = source.pixels ? accessFlag::clientOwned : 0;
  mapOf(device).base = static_cast<std::uint8_t*>(pixels);
  mapOf(device).storage = reachableStorage;
  return noError;
}

void detachPlainMemory(GraphicsDevice** device) {
  std::uint8_t*& base = mapOf(device).base;
  if (base && !((*(*device)->access)->flags & accessFlag::clientOwned)) DisposePointerBlock(base);
  base = nullptr;
}

ErrorCode knowNoNativeBitmap(void*, void*, NativeBitmapInfo* out) {
  *out = {};
  return noError;
}

}  // namespace

ScreenHooks screenHooks{
    .describeScreen = describeFramebuffer,
    .closeScreen = closeFramebuffer,
    .attachPixels = attachPlainMemory,
    .detachPixels = detachPlainMemory,
    .describeNativeBitmap = knowNoNativeBitmap,
    .showColors = nullptr,
    .restorePalette = nullptr,
};

}  // namespace lumenfold
