// What drawing asks of the screen. The defaults know the desktop's memory and plain offscreen
// pixels; the screen device puts the platform's other services in their place.
#pragma once

#include <lumenfold/devices.h>

namespace lumenfold {

struct PixelMapDescriptor;
struct TransferRequest;

/// Where an offscreen device's pixels come from: the caller's memory, a native bitmap, or fresh.
struct OffscreenPixelSource {
  FourCharacterCode format;
  std::int32_t width, height;
  std::int32_t rowBytes;
  ColorLookupTable** colors;
  void* pixels;
  void* nativeBitmap;
  void* nativeContext;
};

struct NativeBitmapInfo {
  FourCharacterCode format;  // 0: a layout that drawing doesn't know
  std::int32_t rowBytes;
  Rectangle bounds;
  ColorLookupTable** colors;  // the caller's afterwards; null for direct colours
};

struct ScreenHooks {
  /// Fills the main screen's pixel map and colour table.
  ErrorCode (*describeScreen)(PixelMap** map, ScreenAccessRecord** access);
  void (*closeScreen)();

  /// Gives a device pixels: sets its map's base and storage.
  ErrorCode (*attachPixels)(GraphicsDevice** device, const OffscreenPixelSource& source);
  void (*detachPixels)(GraphicsDevice** device);
  ErrorCode (*describeNativeBitmap)(void* bitmap, void* context, NativeBitmapInfo* out);

  /// The two below may be null. Shows entries of the main screen's table; writes back what the
  /// screen made of them. The first place, or -1 when each entry's value names its place.
  void (*showColors)(std::int16_t start, std::int16_t last, ColorEntry* entries);
  /// A device was set up anew: its palette shows again.
  void (*restorePalette)(GraphicsDevice** device);

  // For transfers; each of these may be null.
  /// Direct access to the surface that a port draws into.
  void (*beginAccess)(DrawingPort* port);
  void (*endAccess)(DrawingPort* port);
  /// Answers whether the window system has done the copy.
  bool (*transferToWindow)(const TransferRequest& request);
  /// Answers whether the window system has scrolled the port's rectangle; the region is where moved
  /// pixels may go.
  bool (*scrollWindow)(DrawingPort& port, const Rectangle& rect, int dh, int dv,
                       ScanRegion** moved);
  /// Pixels that only the window system reaches, as canonical words; the row counts from the top of
  /// the map's bounds, words from the row's beginning. Writing changes the bits of the mask.
  void (*readWindowWords)(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                          std::uint32_t* words);
  void (*writeWindowWord)(const PixelMapDescriptor& map, int row, int word, std::uint32_t value,
                          std::uint32_t mask);
};
extern ScreenHooks screenHooks;

}  // namespace lumenfold
