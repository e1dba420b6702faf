// Device contexts and what is selected into them: bitmaps, pens, brushes; stock objects.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

// ---- Device contexts

/// A memory context holds a bitmap of one black pixel until another is selected. Its screen is the
/// desktop, whatever context is given.
HDC CreateCompatibleDC(HDC context);
bool DeleteDC(HDC context);

enum DeviceCapability : std::int32_t {
  HORZRES = 8,
  VERTRES = 10,
  BITSPIXEL = 12,
  PLANES = 14,
  RASTERCAPS = 38,  // RC_PALETTE on an 8-bit desktop
  ASPECTX = 40,
  ASPECTY = 42,
  LOGPIXELSX = 88,
  LOGPIXELSY = 90,
  SIZEPALETTE = 104,
};
inline constexpr std::int32_t RC_PALETTE = 0x100;
std::int32_t GetDeviceCaps(HDC context, std::int32_t capability);

/// Answers the object of the same kind that was selected before, or null when refused.
HGDIOBJ SelectObject(HDC context, HGDIOBJ object);

/// Does nothing to stock objects. An object that is still selected lives on until it is deselected.
bool DeleteObject(HGDIOBJ object);

/// All drawing is in the pixels as soon as its call returns.
bool GdiFlush();

enum StockObject : std::int32_t {
  WHITE_BRUSH = 0,
  LTGRAY_BRUSH = 1,
  GRAY_BRUSH = 2,
  DKGRAY_BRUSH = 3,
  BLACK_BRUSH = 4,
  NULL_BRUSH = 5,
  WHITE_PEN = 6,
  BLACK_PEN = 7,
  NULL_PEN = 8,
  SYSTEM_FONT = 13,
  DEFAULT_PALETTE = 15,
  DEFAULT_GUI_FONT = 17,
};
HGDIOBJ GetStockObject(std::int32_t which);

/// Fills in a BITMAP or DIBSECTION, LOGFONTA, LOGPEN or LOGBRUSH, as far as the size given allows,
/// and answers the bytes filled: a BITMAP only, for a bitmap that is no DIB section.
std::int32_t GetObjectA(HGDIOBJ object, std::int32_t size, void* record);

// ---- Bitmaps

struct BITMAPINFOHEADER {
  std::uint32_t biSize = 40;
  std::int32_t biWidth = 0;
  std::int32_t biHeight = 0;  // negative: the first row in memory is the top one
  std::uint16_t biPlanes = 1;
  std::uint16_t biBitCount = 0;
  std::uint32_t biCompression = 0;
  std::uint32_t biSizeImage = 0;
  std::int32_t biXPelsPerMeter = 0;
  std::int32_t biYPelsPerMeter = 0;
  std::uint32_t biClrUsed = 0;  // 0: as many as the bits can tell apart
  std::uint32_t biClrImportant = 0;
};
static_assert(sizeof(BITMAPINFOHEADER) == 40);

inline constexpr std::uint32_t BI_RGB = 0;
inline constexpr std::uint32_t BI_BITFIELDS = 3;

struct BITMAPINFO {
  BITMAPINFOHEADER bmiHeader;
  union {
    RGBQUAD bmiColors[256] = {};
    std::uint32_t bmiMasks[3];  // BI_BITFIELDS: red, green, blue
  };
};

struct BITMAP {
  std::int32_t bmType;
  std::int32_t bmWidth;
  std::int32_t bmHeight;
  std::int32_t bmWidthBytes;
  std::uint16_t bmPlanes;
  std::uint16_t bmBitsPixel;
  void* bmBits;  // null when the bitmap is no DIB section
};

struct DIBSECTION {
  BITMAP dsBm;
  BITMAPINFOHEADER dsBmih;
  std::uint32_t dsBitfields[3];
};

inline constexpr std::uint32_t DIB_RGB_COLORS = 0;

/// Bitmaps of 1, 4, 8, 16, 24 and 32 bits whose memory the caller shares. Rows take a multiple of
/// 4 bytes. The section and offset arguments of a mapped file are not supported and must be 0.
HBITMAP CreateDIBSection(HDC context, const BITMAPINFO* info, std::uint32_t usage, void** bits,
                         void* section, std::uint32_t offset);

/// A bitmap in the desktop's format whose memory stays out of reach.
HBITMAP CreateCompatibleBitmap(HDC context, std::int32_t width, std::int32_t height);

/// Colours of the DIB section selected into the context; answers how many were given.
std::uint32_t GetDIBColorTable(HDC context, std::uint32_t first, std::uint32_t count,
                               RGBQUAD* colors);
std::uint32_t SetDIBColorTable(HDC context, std::uint32_t first, std::uint32_t count,
                               const RGBQUAD* colors);

// ---- Pens and brushes

inline constexpr std::int32_t PS_SOLID = 0;
inline constexpr std::int32_t PS_DOT = 2;
inline constexpr std::int32_t PS_NULL = 5;

struct LOGPEN {
  std::int32_t lopnStyle;
  POINT lopnWidth;
  COLORREF lopnColor;
};

/// Pens are one pixel wide.
HPEN CreatePen(std::int32_t style, std::int32_t width, COLORREF color);

inline constexpr std::uint32_t BS_SOLID = 0;
inline constexpr std::uint32_t BS_NULL = 1;

struct LOGBRUSH {
  std::uint32_t lbStyle;
  COLORREF lbColor;
  std::uintptr_t lbHatch;
};

HBRUSH CreateSolidBrush(COLORREF color);

enum SystemColor : std::int32_t {
  COLOR_SCROLLBAR = 0,
  COLOR_BACKGROUND = 1,
  COLOR_ACTIVECAPTION = 2,
  COLOR_INACTIVECAPTION = 3,
  COLOR_MENU = 4,
  COLOR_WINDOW = 5,
  COLOR_WINDOWFRAME = 6,
  COLOR_MENUTEXT = 7,
  COLOR_WINDOWTEXT = 8,
  COLOR_CAPTIONTEXT = 9,
  COLOR_HIGHLIGHT = 13,
  COLOR_HIGHLIGHTTEXT = 14,
  COLOR_BTNFACE = 15,
  COLOR_BTNSHADOW = 16,
  COLOR_GRAYTEXT = 17,
  COLOR_BTNTEXT = 18,
  COLOR_INACTIVECAPTIONTEXT = 19,
  COLOR_BTNHIGHLIGHT = 20,
  COLOR_3DDKSHADOW = 21,
  COLOR_3DLIGHT = 22,
};
COLORREF GetSysColor(std::int32_t which);

/// A stock brush: never deleted.
HBRUSH GetSysColorBrush(std::int32_t which);

}  // namespace lumenfold::platform
