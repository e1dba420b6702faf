// The ways to the screen's pixels: DirectDraw, DCI, and GDI where neither leads there.
#pragma once

#include <lumenfold/display.h>
#include <lumenfold/errors.h>

#include <memory>

#include "drawing/screen/screen_layouts.h"

namespace lumenfold {

/// How a device's pixels are reached. The low byte is also in the flags of its PixelMapLink.
namespace accessFlag {
inline constexpr std::uint32_t windowSystemOnly = linkNeedsWindowSystem, bracketed = 0x02,
                               keepsVisibleRegion = 0x04, clientOwned = 0x08, directDraw = 0x10,
                               dci = 0x20, gdi = 0x40, chosen = 0x80;
}

/// The screen as one of the ways finds it.
class ScreenSurface {
 public:
  virtual ~ScreenSurface() = default;

  /// Around each access to the pixels. Both answer surfaceLostError when the screen has changed
  /// since the surface was opened.
  virtual ErrorCode lock() = 0;
  virtual ErrorCode unlock() = 0;

  std::uint8_t* base = nullptr;  // only GDI reaches the pixels: an address that nothing has
  std::int32_t rowBytes = 0, width = 0, height = 0;
  int depth = 0;
  FourCharacterCode format = 0;
  std::uint32_t flags = 0;  // accessFlag
};
using ScreenSurfacePointer = std::unique_ptr<ScreenSurface>;

// Null when the way is closed, or when drawing doesn't know what it found there.
ScreenSurfacePointer openDirectDrawScreen();
ScreenSurfacePointer openDciScreen();
/// Always there; without a format when drawing doesn't know the desktop's mode, which the user is
/// told.
ScreenSurfacePointer openGdiScreen();

/// Takes over a surface's size and pixel layout. False when drawing doesn't know the layout, or
/// when the rows are too long for a pixel map.
bool describeSurface(ScreenSurface& surface, std::uint32_t bits, std::uint32_t redMask,
                     std::uint32_t greenMask, std::uint32_t blueMask);

/// Whether the memory shows one part of the screen at a time: going back and forth is then many
/// times slower than staying.
bool isBankedMemory(const ScreenSurface& surface);

// ---- DirectDraw

/// False when there is none.
bool setDisplayMode(int width, int height, int bitsPerPixel);

/// The surface to open instead of one of the library's own; null: none.
void setClientSurface(platform::IDirectDrawSurface* surface, std::uint32_t flags);

void closeDirectDraw();

}  // namespace lumenfold
