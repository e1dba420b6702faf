// Regions, and the clip region of a device context. A region that takes a result exists already,
// and may be one of the operands.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

/// What a region has become.
inline constexpr std::int32_t ERROR = 0;
inline constexpr std::int32_t NULLREGION = 1;
inline constexpr std::int32_t SIMPLEREGION = 2;
inline constexpr std::int32_t COMPLEXREGION = 3;

inline constexpr std::int32_t RGN_AND = 1;
inline constexpr std::int32_t RGN_OR = 2;
inline constexpr std::int32_t RGN_XOR = 3;
inline constexpr std::int32_t RGN_DIFF = 4;
inline constexpr std::int32_t RGN_COPY = 5;

HRGN CreateRectRgn(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom);
bool SetRectRgn(HRGN region, std::int32_t left, std::int32_t top, std::int32_t right,
                std::int32_t bottom);
std::int32_t CombineRgn(HRGN result, HRGN first, HRGN second, std::int32_t how);
std::int32_t OffsetRgn(HRGN region, std::int32_t x, std::int32_t y);
bool EqualRgn(HRGN first, HRGN second);

struct RGNDATAHEADER {
  std::uint32_t dwSize;
  std::uint32_t iType;  // 1: rectangles
  std::uint32_t nCount;
  std::uint32_t nRgnSize;  // bytes of the rectangles
  RECT rcBound;
};

/// The rectangles follow the header, in bands from top to bottom, each from left to right.
struct RGNDATA {
  RGNDATAHEADER rdh;
  RECT* rectangles() { return reinterpret_cast<RECT*>(this + 1); }
};

/// Answers the bytes needed; fills them in when there is room.
std::uint32_t GetRegionData(HRGN region, std::uint32_t size, RGNDATA* data);

/// The context takes a copy; null removes the clipping.
std::int32_t SelectClipRgn(HDC context, HRGN region);
std::int32_t ExtSelectClipRgn(HDC context, HRGN region, std::int32_t how);

/// Copies the clip region: 1, or 0 when there is none, -1 when refused.
std::int32_t GetClipRgn(HDC context, HRGN region);

}  // namespace lumenfold::platform
