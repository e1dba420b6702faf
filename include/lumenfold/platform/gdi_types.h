// Handles, records and numbers that all GDI drawing shares. A handle that no longer names an object
// is refused, not followed.
#pragma once

#include <cstddef>
#include <cstdint>

namespace lumenfold::platform {

using HGDIOBJ = void*;  // any of the objects below
using HBITMAP = struct NativeBitmap*;
using HBRUSH = struct NativeBrush*;
using HFONT = struct NativeFont*;
using HPALETTE = struct NativePalette*;
using HPEN = struct NativePen*;
using HRGN = struct NativeRegion*;
using HDC = struct NativeContext*;
using HWND = struct NativeWindow*;

struct POINT {
  std::int32_t x, y;
  friend bool operator==(const POINT&, const POINT&) = default;
};

struct SIZE {
  std::int32_t cx, cy;
  friend bool operator==(const SIZE&, const SIZE&) = default;
};

/// Half-open: right and bottom lie outside.
struct RECT {
  std::int32_t left, top, right, bottom;
  friend bool operator==(const RECT&, const RECT&) = default;
};

/// 0x00BBGGRR, or an index of the selected palette behind 0x01000000.
using COLORREF = std::uint32_t;

constexpr COLORREF RGB(unsigned red, unsigned green, unsigned blue) {
  return (red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16;
}
constexpr COLORREF PALETTEINDEX(unsigned index) { return 0x01000000 | (index & 0xFFFF); }
inline constexpr COLORREF CLR_INVALID = 0xFFFFFFFF;

struct RGBQUAD {
  std::uint8_t rgbBlue, rgbGreen, rgbRed, rgbReserved;
};

}  // namespace lumenfold::platform
