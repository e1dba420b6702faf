// Small helpers of the drawing layer: random numbers, single pixels, mapped points, angles,
// packing.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

inline constexpr Operation<0x1e, 109, std::int16_t()> RandomWord;
inline constexpr Operation<0x1e, 110, std::uint8_t*(void* destination, ConstCountedText)>
    HexTextToBytes;

inline constexpr Operation<0x1e, 111, std::uint8_t(std::int16_t h, std::int16_t v)> TestPixelBlack;
inline constexpr Operation<0x1e, 157, void(std::int16_t h, std::int16_t v, const RGBTriple*)>
    SetPixelColor;
inline constexpr Operation<0x1e, 159, void(std::int16_t h, std::int16_t v, RGBTriple* out)>
    GetPixelColor;

inline constexpr Operation<0x1e, 112, void(PointVH*, const Rectangle* from, const Rectangle* to)>
    ScalePoint;
inline constexpr Operation<0x1e, 113, void(PointVH*, const Rectangle* from, const Rectangle* to)>
    MapPoint;
inline constexpr Operation<0x1e, 114, void(Rectangle*, const Rectangle* from, const Rectangle* to)>
    MapRectBetweenRects;

inline constexpr Operation<0x1e, 132, std::int16_t(const Rectangle*, PointVH, std::int16_t* out)>
    PointToAngle;
inline constexpr Operation<0x1e, 219, FixedPoint(std::int16_t angle)> AngleToSlope;
inline constexpr Operation<0x1e, 220, std::int16_t(FixedPoint slope)> SlopeToAngle;

/// Both pointers move past what was read and written.
inline constexpr Operation<
    0x1e, 217, void(const std::uint8_t** source, std::uint8_t** destination, std::int16_t count)>
    PackRunLengthBytes;
inline constexpr Operation<
    0x1e, 218, void(const std::uint8_t** source, std::uint8_t** destination, std::int16_t count)>
    UnpackRunLengthBytes;

}  // namespace lumenfold
