// Arithmetic on rectangles and points. Sums of coordinates wrap in 16 bits.

#include "drawing/geometry/rectangles.h"

#include <lumenfold/geometry.h>

#include <algorithm>

#include "drawing/ports/drawing_state.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// The arguments come as left, top, right, bottom, but the fields are in the order top, left,
// bottom, right.
void setRectangle(Rectangle* rect, std::int16_t left, std::int16_t top, std::int16_t right,
                  std::int16_t bottom) {
  *rect = {top, left, bottom, right};
}

void offsetRectangle(Rectangle* rect, std::int16_t dh, std::int16_t dv) {
  *rect = offset(*rect, dh, dv);
}

void insetRectangle(Rectangle* rect, std::int16_t dh, std::int16_t dv) {
  // Both shifted copies are taken before the original is overwritten. {0, 0, 10, 10} with dh 2 and
  // dv 3 takes top 3 and left 2 from the first, bottom 7 and right 8 from the second. Negative
  // distances enlarge. Unlike inset(), this wraps.
  const Rectangle topLeft = offset(*rect, dh, dv), bottomRight = offset(*rect, -dh, -dv);
  *rect = {topLeft.top, topLeft.left, bottomRight.bottom, bottomRight.right};
}

// The result is complete before it is stored, so out may be one of the inputs. When nothing is
// shared, out is all zeros and the result is 0.
std::uint8_t intersectRectangles(const Rectangle* a, const Rectangle* b, Rectangle* out) {
  *out = intersection(*a, *b);
  return !isEmpty(*out);
}

/// Empty rectangles count with their coordinates.
void unionRectangles(const Rectangle* a, const Rectangle* b, Rectangle* out) {
  *out = {std::min(a->top, b->top), std::min(a->left, b->left), std::max(a->bottom, b->bottom),
          std::max(a->right, b->right)};
}

std::uint8_t rectanglesEqual(const Rectangle* a, const Rectangle* b) { return *a == *b; }
std::uint8_t rectangleIsEmpty(const Rectangle* rect) { return isEmpty(*rect); }

// Points on the top and left edges are inside, those on the bottom and right edges are not.
std::uint8_t pointInRectangle(PointVH point, const Rectangle* rect) {
  return isInside(point, *rect);
}

// The corners may come in any order: v 5, h 1 and v 2, h 8 give {2, 1, 5, 8}. The lower right
// corner itself lies outside the result.
void pointsToRectangle(PointVH a, PointVH b, Rectangle* out) {
  *out = {std::min(a.v, b.v), std::min(a.h, b.h), std::max(a.v, b.v), std::max(a.h, b.h)};
}

// Takes h first, though the point stores v first.
void setPoint(PointVH* point, std::int16_t h, std::int16_t v) { *point = {v, h}; }

// Added as int and cut back to 16 bits: 32767 + 1 becomes -32768.
void addPoint(PointVH point, PointVH* sum) {
  *sum = {static_cast<std::int16_t>(sum->v + point.v), static_cast<std::int16_t>(sum->h + point.h)};
}

// The first argument is taken away from the second, which receives the result.
void subtractPoint(PointVH point, PointVH* difference) {
  *difference = {static_cast<std::int16_t>(difference->v - point.v),
                 static_cast<std::int16_t>(difference->h - point.h)};
}

std::uint8_t pointsEqual(PointVH a, PointVH b) { return a == b; }

constexpr Implementation operations[] = {
    implements<SetRectangle, clearing<setRectangle>>(),
    implements<OffsetRectangle, clearing<offsetRectangle>>(),
    implements<InsetRectangle, clearing<insetRectangle>>(),
    implements<IntersectRectangles, clearing<intersectRectangles>>(),
    implements<UnionRectangles, clearing<unionRectangles>>(),
    implements<RectanglesEqual, clearing<rectanglesEqual>>(),
    implements<RectangleIsEmpty, clearing<rectangleIsEmpty>>(),
    implements<PointInRectangle, clearing<pointInRectangle>>(),
    implements<PointsToRectangle, clearing<pointsToRectangle>>(),
    implements<SetPoint, clearing<setPoint>>(),
    implements<AddPoint, clearing<addPoint>>(),
    implements<SubtractPoint, clearing<subtractPoint>>(),
    implements<PointsEqual, clearing<pointsEqual>>(),
};
const OperationList rectangleOperations{operations};

}  // namespace
}  // namespace lumenfold
