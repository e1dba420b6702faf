// Pixels, lines, fills and blits on a device context. Colours are converted where formats differ.
#pragma once

#include <lumenfold/platform/gdi_objects.h>

namespace lumenfold::platform {

/// Raster operations. Bits 16 to 23 are the truth table over pattern, source and destination.
inline constexpr std::uint32_t SRCCOPY = 0x00CC0020;
inline constexpr std::uint32_t SRCPAINT = 0x00EE0086;
inline constexpr std::uint32_t SRCAND = 0x008800C6;
inline constexpr std::uint32_t SRCINVERT = 0x00660046;
inline constexpr std::uint32_t NOTSRCCOPY = 0x00330008;
inline constexpr std::uint32_t PATCOPY = 0x00F00021;
inline constexpr std::uint32_t PATINVERT = 0x005A0049;
inline constexpr std::uint32_t DSTINVERT = 0x00550009;
inline constexpr std::uint32_t BLACKNESS = 0x00000042;
inline constexpr std::uint32_t WHITENESS = 0x00FF0062;

bool BitBlt(HDC destination, std::int32_t x, std::int32_t y, std::int32_t width,
            std::int32_t height, HDC source, std::int32_t sourceX, std::int32_t sourceY,
            std::uint32_t operation);

/// Rows and columns are repeated or left out. Negative sizes mirror.
bool StretchBlt(HDC destination, std::int32_t x, std::int32_t y, std::int32_t width,
                std::int32_t height, HDC source, std::int32_t sourceX, std::int32_t sourceY,
                std::int32_t sourceWidth, std::int32_t sourceHeight, std::uint32_t operation);

/// Answers the number of rows, 0 when refused. Source coordinates count from the picture's corner
/// that the header's height names: the bottom left one when it is positive.
std::int32_t StretchDIBits(HDC destination, std::int32_t x, std::int32_t y, std::int32_t width,
                           std::int32_t height, std::int32_t sourceX, std::int32_t sourceY,
                           std::int32_t sourceWidth, std::int32_t sourceHeight, const void* bits,
                           const BITMAPINFO* info, std::uint32_t usage, std::uint32_t operation);

/// The rows given are rows `firstRow` and following of the picture.
std::int32_t SetDIBitsToDevice(HDC destination, std::int32_t x, std::int32_t y, std::uint32_t width,
                               std::uint32_t height, std::int32_t sourceX, std::int32_t sourceY,
                               std::uint32_t firstRow, std::uint32_t rows, const void* bits,
                               const BITMAPINFO* info, std::uint32_t usage);

/// An operation over the selected brush and the destination.
bool PatBlt(HDC context, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height,
            std::uint32_t operation);

/// A system colour index + 1 serves as a brush too.
std::int32_t FillRect(HDC context, const RECT* rectangle, HBRUSH brush);

/// A frame one pixel wide.
std::int32_t FrameRect(HDC context, const RECT* rectangle, HBRUSH brush);

/// Inverts a dotted frame: drawn twice, it leaves no trace.
bool DrawFocusRect(HDC context, const RECT* rectangle);

/// Moves a rectangle's pixels, inside the clip rectangle (null: everywhere).
bool ScrollDC(HDC context, std::int32_t x, std::int32_t y, const RECT* scroll, const RECT* clip,
              HRGN update, RECT* updateBox);

COLORREF GetPixel(HDC context, std::int32_t x, std::int32_t y);
COLORREF SetPixel(HDC context, std::int32_t x, std::int32_t y, COLORREF color);

bool MoveToEx(HDC context, std::int32_t x, std::int32_t y, POINT* previous);

/// Draws with the selected pen, without the end point.
bool LineTo(HDC context, std::int32_t x, std::int32_t y);

// ---- How drawing mixes; each answers the value before

inline constexpr std::int32_t R2_XORPEN = 7;
inline constexpr std::int32_t R2_COPYPEN = 13;
std::int32_t SetROP2(HDC context, std::int32_t mode);

inline constexpr std::int32_t BLACKONWHITE = 1;
inline constexpr std::int32_t COLORONCOLOR = 3;
std::int32_t SetStretchBltMode(HDC context, std::int32_t mode);

inline constexpr std::int32_t TRANSPARENT = 1;
inline constexpr std::int32_t OPAQUE = 2;
std::int32_t SetBkMode(HDC context, std::int32_t mode);
COLORREF SetBkColor(HDC context, COLORREF color);
COLORREF GetBkColor(HDC context);
COLORREF SetTextColor(HDC context, COLORREF color);

}  // namespace lumenfold::platform
