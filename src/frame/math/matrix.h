// Matrices as plain functions, for loops inside the library.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/fixed_math.h>
#include <lumenfold/matrix.h>

namespace lumenfold {

MatrixKind classifyMatrix(const TransformMatrix* matrix);
void offsetMatrix(TransformMatrix* matrix, FixedPoint dx, FixedPoint dy);
ErrorCode mapFixedPoints(const TransformMatrix* matrix, FixedPointXY* points, std::int32_t count);

/// Whether 32 bits hold the way back from a point. From far away into a reduced image they don't.
bool reachesBack(const TransformMatrix& inverse, const FixedPointXY& from);

constexpr FixedRectangle toFixedRectangle(const Rectangle& r) {
  return {toFixed(r.left), toFixed(r.top), toFixed(r.right), toFixed(r.bottom)};
}

}  // namespace lumenfold
