// Polygons, and the one that is being recorded.
#pragma once

#include <lumenfold/shapes.h>

#include <span>

namespace lumenfold {

/// Its points, as many as its block holds. They move when the block does.
std::span<PointVH> pointsOf(Polygon** polygon);

/// Adds the end of a line from the pen to the open polygon.
void recordPolygonPoint(PointVH point);

}  // namespace lumenfold
