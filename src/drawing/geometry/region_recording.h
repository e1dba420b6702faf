// Drawing turned into a region: while a port records one, frames and lines add their outlines.
#pragma once

#include <lumenfold/shapes.h>

namespace lumenfold {

void recordLineInRegion(PointVH from, PointVH to);
void recordRectInRegion(const Rectangle& rect);
void recordRegionInRegion(ScanRegion** region);
void recordPolygonInRegion(Polygon** polygon);
/// An oval's own size is the rectangle's; a rounded rectangle's is that of its corners.
void recordOvalOutlineInRegion(const Rectangle& rect, int ovalWidth, int ovalHeight);

}  // namespace lumenfold
