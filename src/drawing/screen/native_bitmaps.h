// Bitmaps of the window system whose pixels drawing shares, and the offscreen pixels made of them.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/devices.h>
#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {
struct BITMAPINFO;
}

namespace lumenfold {

/// A bitmap in a device context of its own, from which the window system copies.
class NativeBitmap {
 public:
  NativeBitmap() = default;
  ~NativeBitmap() { release(); }
  NativeBitmap(const NativeBitmap&) = delete;

  /// Answers the first pixel; null when there is no such bitmap: the context is there all the same.
  std::uint8_t* make(FourCharacterCode format, int width, int height, ColorLookupTable** colors);
  /// The caller's, which are deleted with this. Null when the pixels are out of reach.
  std::uint8_t* adopt(platform::HBITMAP bitmap, platform::HDC context);
  void openContext();
  /// The colours of indexed pixels have changed.
  void setColors(FourCharacterCode format, ColorLookupTable** colors);
  void release();

  platform::HDC context() const { return context_; }
  platform::HBITMAP bitmap() const { return bitmap_; }

 private:
  void select(platform::HBITMAP bitmap);

  platform::HDC context_ = nullptr;
  platform::HBITMAP bitmap_ = nullptr;
  platform::HGDIOBJ previous_ = nullptr;
};

/// Describes pixels whose first row is the top one.
platform::BITMAPINFO bitmapInfoFor(FourCharacterCode format, int width, int height,
                                   ColorLookupTable** colors);

struct NativeBitmapInfo {
  FourCharacterCode format;  // 0: a layout that drawing doesn't know
  std::int32_t rowBytes;
  Rectangle bounds;
  ColorLookupTable** colors;  // the caller's afterwards; null for direct colours
};
NativeBitmapInfo describeNativeBitmap(void* bitmap, void* context);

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
/// Sets the base and storage of the device's map.
ErrorCode attachOffscreenPixels(GraphicsDevice** device, const OffscreenPixelSource& source);
void detachOffscreenPixels(GraphicsDevice** device);

}  // namespace lumenfold
