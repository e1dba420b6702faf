// Points, rectangles and angles.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

inline constexpr Operation<0x1e, 37,
                           void(Rectangle*, std::int16_t left, std::int16_t top, std::int16_t right,
                                std::int16_t bottom)>
    SetRectangle;
inline constexpr Operation<0x1e, 38, void(Rectangle*, std::int16_t dh, std::int16_t dv)>
    OffsetRectangle;
inline constexpr Operation<0x1e, 39, void(Rectangle*, std::int16_t dh, std::int16_t dv)>
    InsetRectangle;
inline constexpr Operation<0x1e, 40,
                           std::uint8_t(const Rectangle* a, const Rectangle* b, Rectangle* out)>
    IntersectRectangles;
/// An empty one counts too, with its coordinates.
inline constexpr Operation<0x1e, 41, void(const Rectangle* a, const Rectangle* b, Rectangle* out)>
    UnionRectangles;
inline constexpr Operation<0x1e, 42, std::uint8_t(const Rectangle*, const Rectangle*)>
    RectanglesEqual;
inline constexpr Operation<0x1e, 43, std::uint8_t(const Rectangle*)> RectangleIsEmpty;
inline constexpr Operation<0x1e, 130, std::uint8_t(PointVH, const Rectangle*)> PointInRectangle;
inline constexpr Operation<0x1e, 131, void(PointVH a, PointVH b, Rectangle* out)> PointsToRectangle;
inline constexpr Operation<0x1e, 106, void(PointVH*, std::int16_t h, std::int16_t v)> SetPoint;
/// The first point is added to what the second holds, or taken from it.
inline constexpr Operation<0x1e, 128, void(PointVH, PointVH* sum)> AddPoint;
inline constexpr Operation<0x1e, 133, void(PointVH, PointVH* difference)> SubtractPoint;
inline constexpr Operation<0x1e, 129, std::uint8_t(PointVH, PointVH)> PointsEqual;

// From one rectangle's place and size to another's
/// The point is a size: v the height, h the width.
inline constexpr Operation<0x1e, 112, void(PointVH*, const Rectangle* from, const Rectangle* to)>
    ScalePoint;
inline constexpr Operation<0x1e, 113, void(PointVH*, const Rectangle* from, const Rectangle* to)>
    MapPoint;
inline constexpr Operation<0x1e, 114, void(Rectangle*, const Rectangle* from, const Rectangle* to)>
    MapRectBetweenRects;

// Angles in whole degrees, clockwise from twelve o'clock; slopes are h against v
/// Where the point lies, seen from the rectangle's middle as if it were a square.
inline constexpr Operation<0x1e, 132, std::int16_t(const Rectangle*, PointVH, std::int16_t* out)>
    PointToAngle;
inline constexpr Operation<0x1e, 219, FixedPoint(std::int16_t angle)> AngleToSlope;
inline constexpr Operation<0x1e, 220, std::int16_t(FixedPoint slope)> SlopeToAngle;

}  // namespace lumenfold
