// Regions: any set of pixels, kept as scan lines of inversion points. Operations on a null one do
// nothing, and nullRegionError is the drawing error.
#pragma once

#include <lumenfold/pixel_maps.h>

namespace lumenfold {

/// A region of size 10 is its box. A longer one lists rows after it: v, an even number of h where
/// membership changes against the row above, 0x7FFF; one more 0x7FFF ends the list.
struct ScanRegion {
  std::uint16_t size;
  Rectangle box;
  std::int16_t lines[];
};

inline constexpr std::uint16_t rectangularRegionSize = 10;
inline constexpr std::int16_t endOfScanLine = 0x7FFF;
inline constexpr Rectangle wideOpenRectangle{-32767, -32767, 32767, 32767};

/// The caller disposes of it. Null without memory.
inline constexpr Operation<0x1e, 64, ScanRegion**()> NewEmptyRegion;
/// The frames and lines that the current port draws in between, none of which shows, become the
/// outline of the region given at the end. Only frames of arcs are left out. An outline of more
/// than 8,190 points is refused with regionRecordingError.
inline constexpr Operation<0x1e, 65, void()> StartRegionRecording;
inline constexpr Operation<0x1e, 66, void(ScanRegion**)> StopRegionRecording;
/// The set pixels of an image of one bit; any other leaves the region empty, with notOneBitError.
inline constexpr Operation<0x1e, 67, ErrorCode(ScanRegion**, const BitmapRecord*)> BitmapToRegion;
inline constexpr Operation<0x1e, 68, void(ScanRegion**)> DisposeRegionHandle;
inline constexpr Operation<0x1e, 69, void(ScanRegion** source, ScanRegion** destination)>
    CopyRegion;
inline constexpr Operation<0x1e, 70, void(ScanRegion**)> SetRegionEmpty;
inline constexpr Operation<0x1e, 71,
                           void(ScanRegion**, std::int16_t left, std::int16_t top,
                                std::int16_t right, std::int16_t bottom)>
    SetRegionToRectCoordinates;
inline constexpr Operation<0x1e, 72, void(ScanRegion**, const Rectangle*)> SetRegionToRect;
inline constexpr Operation<0x1e, 73, void(ScanRegion**, std::int16_t dh, std::int16_t dv)>
    OffsetRegion;
inline constexpr Operation<0x1e, 74, void(ScanRegion**, std::int16_t dh, std::int16_t dv)>
    InsetRegion;
/// The result is a region that exists, and may be one of the two. What takes more than 65,534
/// bytes leaves it empty, with regionTooComplexError.
inline constexpr Operation<0x1e, 75, void(ScanRegion** a, ScanRegion** b, ScanRegion** result)>
    IntersectRegions;
inline constexpr Operation<0x1e, 76, void(ScanRegion** a, ScanRegion** b, ScanRegion** result)>
    UnionRegions;
inline constexpr Operation<0x1e, 77, void(ScanRegion** a, ScanRegion** b, ScanRegion** result)>
    SubtractRegions;
inline constexpr Operation<0x1e, 78, void(ScanRegion** a, ScanRegion** b, ScanRegion** result)>
    XorRegions;
inline constexpr Operation<0x1e, 79, std::uint8_t(const Rectangle*, ScanRegion**)>
    RectIntersectsRegion;
inline constexpr Operation<0x1e, 80, std::uint8_t(ScanRegion** a, ScanRegion** b)> RegionsEqual;
inline constexpr Operation<0x1e, 81, std::uint8_t(ScanRegion**)> RegionIsEmpty;
inline constexpr Operation<0x1e, 115,
                           void(ScanRegion**, const Rectangle* from, const Rectangle* to)>
    MapRegionBetweenRects;
inline constexpr Operation<0x1e, 134, std::uint8_t(PointVH, ScanRegion**)> PointInRegion;

}  // namespace lumenfold
