/*
 * Builds, combines, inverts and applies 3 × 3 matrices for row vectors: the last row holds the
 * translation, and the last column has 30 fraction bits where the others have 16. classifyMatrix
 * sorts a matrix by the entries that differ from the identity, and inverting, multiplying and
 * mapping choose their arithmetic by that kind. Perspective inverses, and products that have
 * perspective in the second factor or outgrow 32 bits, are formed in 64-bit entries, which
 * normalise brings back. It may do so with a common factor, because mapping divides by the third
 * coordinate, called w here.
 */
#include "frame/math/matrix.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <limits>

#include "frame/math/fixed_math.h"
#include "frame/math/wide_math.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Shifts as unsigned, so a number beyond 16 bits wraps: 32768 becomes 0x80000000.
constexpr FixedPoint asFixed(std::int32_t wholeNumber) {
  return static_cast<FixedPoint>(static_cast<std::uint32_t>(wholeNumber) << 16);
}

constexpr bool fits(std::int64_t value) { return value == static_cast<std::int32_t>(value); }

/// Sums of two or three 64-bit products can just miss 64 bits. The ends are as far from 0, so that
/// every result has a magnitude.
constexpr std::int64_t clampWide(Integer128 value) {
  constexpr Integer128 largest = std::numeric_limits<std::int64_t>::max();
  return static_cast<std::int64_t>(std::clamp(value, -largest, largest));
}
constexpr Integer128 product(std::int64_t a, std::int64_t b) { return Integer128{a} * b; }

void makeIdentityMatrix(TransformMatrix* matrix) { *matrix = identityMatrix; }

void copyMatrix(const TransformMatrix* source, TransformMatrix* to) {
  *to = source ? *source : identityMatrix;
}

bool matricesEqual(const TransformMatrix* a, const TransformMatrix* b) {
  // Null stands for the identity on either side, so two nulls are equal.
  return (a ? *a : identityMatrix) == (b ? *b : identityMatrix);
}

// ---- Steps that follow a matrix

void rotateMatrixAbout(TransformMatrix* matrix, FixedPoint degrees, FixedPoint aboutX,
                       FixedPoint aboutY) {
  if (!matrix) return;
  Fraction cosine;
  const Fraction sine = sineCosineOfDegrees(degrees, &cosine);
  // The rotation turns about the origin, so the chosen point is moved there first and back
  // afterwards.
  offsetMatrix(matrix, wrappingSubtract(0, aboutX), wrappingSubtract(0, aboutY));
  // Each row is rotated like a point, the translation included. A 16.16 number times a 2.30 one is
  // 16.16 again. Both old values are kept, because row[0] is replaced before row[1] is formed. At
  // 90 degrees the row (1, 0) becomes (0, 1).
  for (auto& row : matrix->m) {
    const FixedPoint x = row[0], y = row[1];
    row[0] = wrappingSubtract(multiplyFractions(x, cosine), multiplyFractions(y, sine));
    row[1] = wrappingAdd(multiplyFractions(x, sine), multiplyFractions(y, cosine));
  }
  offsetMatrix(matrix, aboutX, aboutY);
}

/// Works on a matrix whose translation is taken relative to a point.
template <typename Step>
void applyAbout(TransformMatrix* matrix, FixedPoint aboutX, FixedPoint aboutY, Step step) {
  if (!matrix) return;
  std::int32_t(&translation)[3] = matrix->m[2];
  // Taking the point off first makes the step leave it in place. A translation of 10, scaled by 2
  // about 4, goes to 6, then 12, then 16.
  translation[0] = wrappingSubtract(translation[0], aboutX);
  translation[1] = wrappingSubtract(translation[1], aboutY);
  for (auto& row : matrix->m) step(row);
  translation[0] = wrappingAdd(translation[0], aboutX);
  translation[1] = wrappingAdd(translation[1], aboutY);
}

void scaleMatrixAbout(TransformMatrix* matrix, FixedPoint scaleX, FixedPoint scaleY,
                      FixedPoint aboutX, FixedPoint aboutY) {
  applyAbout(matrix, aboutX, aboutY, [=](std::int32_t(&row)[3]) {
    // The scale takes effect after the matrix, so it applies to a whole column and not just to the
    // diagonal.
    row[0] = multiplyFixed(row[0], scaleX);
    row[1] = multiplyFixed(row[1], scaleY);
  });
}

void skewMatrixAbout(TransformMatrix* matrix, FixedPoint skewX, FixedPoint skewY, FixedPoint aboutX,
                     FixedPoint aboutY) {
  applyAbout(matrix, aboutX, aboutY, [=](std::int32_t(&row)[3]) {
    const FixedPoint x = row[0], y = row[1];
    row[0] = wrappingAdd(x, multiplyFixed(y, skewX));
    row[1] = wrappingAdd(y, multiplyFixed(x, skewY));
  });
}

// Moves the matrix so that the origin maps to the point. With perspective the point is overwritten
// with the distance moved, and when that distance can't be held, both stay as they are.
void setMatrixOrigin(TransformMatrix* matrix, FixedPointXY* point) {
  if (!matrix) return;
  std::int32_t(&last)[3] = matrix->m[2];
  if (classifyMatrix(matrix) != perspectiveKind) {
    last[0] = point->x;
    last[1] = point->y;
    return;
  }
  const auto fromOrigin = [&](FixedPoint to, FixedPoint translation) -> std::int64_t {
    // The origin's image is the translation divided by w. A quotient at an end of the range may
    // have been cut there, so it is turned into a distance that the check below rejects.
    const std::int32_t origin = multiplyDivideWide(translation, fractionOne, last[2]);
    const bool saturates = origin == largestFixed || origin == smallestFixed;
    return saturates ? std::numeric_limits<std::int64_t>::max() : std::int64_t{to} - origin;
  };
  const std::int64_t dx = fromOrigin(point->x, last[0]), dy = fromOrigin(point->y, last[1]);
  if (!fits(dx) || !fits(dy)) return;
  *point = {static_cast<FixedPoint>(dx), static_cast<FixedPoint>(dy)};
  offsetMatrix(matrix, point->x, point->y);
}

// Adds the mapping of one rectangle onto another behind what the matrix does already: corner to
// zero, scale, then to the target's corner. The divisions take whole numbers, whose ratio comes
// out as 16.16: a width of 100 going to 250 gives 163840, which is 2.5. A source side of length 0
// gets a saturated scale.
void matrixRectToRect(TransformMatrix* matrix, const Rectangle* source, const Rectangle* to) {
  offsetMatrix(matrix, asFixed(-source->left), asFixed(-source->top));
  scaleMatrixAbout(matrix, divideFixed(to->right - to->left, source->right - source->left),
                   divideFixed(to->bottom - to->top, source->bottom - source->top), 0, 0);
  offsetMatrix(matrix, asFixed(to->left), asFixed(to->top));
}

void setMatrixRectToRect(TransformMatrix* matrix, const Rectangle* source, const Rectangle* to) {
  if (!matrix) return;
  *matrix = identityMatrix;
  matrixRectToRect(matrix, source, to);
}

// ---- Products and inverses

/// A 3 × 3 result before it is brought back to 32 bits.
using WideMatrix = std::int64_t[3][3];

// A third entry other than 1 is enough, so a mere common factor counts as perspective too.
constexpr bool isPerspective(const WideMatrix& wide) {
  return wide[0][2] != 0 || wide[1][2] != 0 || wide[2][2] != fractionOne;
}

/// The highest set bit of all magnitudes; -1 when all are 0.
template <typename... Numbers>
int highestBit(Numbers... numbers) {
  return std::bit_width((static_cast<std::uint64_t>(std::llabs(numbers)) | ...)) - 1;
}

template <typename Change>
void changeEach(WideMatrix& wide, Change change) {
  for (auto& row : wide)
    for (std::int64_t& entry : row) entry = change(entry);
}

/// How many bits the entries are from filling a word; the last column must also leave room for
/// the sum of its first two rows.
int excessBits(const WideMatrix& wide) {
  // Bit 30 is the highest that a positive 32-bit number has. A positive result says how far to
  // shift right, a negative one how much room is left above.
  const int excess = highestBit(wide[0][0], wide[0][1], wide[0][2], wide[1][0], wide[1][1],
                                wide[1][2], wide[2][0], wide[2][1], wide[2][2]) -
                     30;
  // After the shift the sum may be at most 0x3FFF0000, just under 1 in 2.30. A sum of 0x40000000
  // needs one bit. 0x7FFF0000 needs two, since one would leave 0x3FFF8000.
  const std::int64_t sum = std::llabs(wide[0][2]) + std::llabs(wide[1][2]);
  if (sum == 0) return excess;
  const int high = highestBit(sum);
  const std::int64_t limit = high >= 29 ? std::int64_t{0x3FFF0000} << (high - 29)
                                        : std::int64_t{0x3FFF0000} >> (29 - high);
  return std::max(excess, sum > limit ? high - 28 : high - 29);
}

/// Whether w can become 1 by dividing the other two columns by it.
bool dividesByScale(const WideMatrix& wide) {
  // Zero can't divide, and a power of two is left to the shifts. The quotients get 30 fraction
  // bits, so each must stay below 2 to fit 32 bits.
  const std::int64_t w = std::llabs(wide[2][2]);
  if (wide[0][2] != 0 || wide[1][2] != 0 || (w & (w - 1)) == 0) return false;
  return std::all_of(std::begin(wide), std::end(wide), [w](const std::int64_t(&row)[3]) {
    return std::llabs(row[0]) < 2 * w && std::llabs(row[1]) < 2 * w;
  });
}

/// All entries share one factor, which a perspective matrix may choose freely: the largest that
/// keeps them in 32 bits.
void rescalePerspective(WideMatrix& wide) {
  // With w at 0.75, which is 805306368, an entry of 3.0 or 196608 becomes 262144, which is 4.0,
  // and w becomes 1.
  if (dividesByScale(wide)) {
    const auto w = static_cast<std::int32_t>(wide[2][2]);
    for (auto& row : wide)
      for (int column : {0, 1})
        row[column] = divideFractions(static_cast<std::int32_t>(row[column]), w);
    wide[2][2] = fractionOne;
    return;
  }
  const int excess = excessBits(wide);
  // To the right, half of the last remaining bit is added first, so that the cut rounds; to the
  // left no bits are lost.
  changeEach(wide, [excess](std::int64_t entry) {
    return excess > 0 ? (entry + (std::int64_t{1} << (excess - 1))) >> excess
                      : entry * (std::int64_t{1} << -excess);
  });
}

/// How many fraction bits each group of entries has too many.
struct ExtraBits {
  // Counted against the format of the result: a product of two 16.16 numbers has 32 fraction bits,
  // 16 too many for a 16.16 entry.
  int linear, perspective, translation, scale;
};

// Takes from each group its surplus fraction bits and from all entries one shared shift, set by
// the group that is worst off. A group with 16 extra bits and its highest bit at 50 needs 50 - 30
// - 16 = 4 more, so it is shifted by 20 and ends at bit 30. A negative shared shift keeps bits
// that would otherwise be lost.
TransformMatrix normalise(WideMatrix& wide, ExtraBits extra) {
  // A group of zeros answers -64, less than a group with a set bit can, so it never decides the
  // shared shift.
  const auto need = [](int highest, int bits) { return highest < 0 ? -64 : highest - 30 - bits; };
  const int shared =
      std::max({need(highestBit(wide[0][0], wide[0][1], wide[1][0], wide[1][1]), extra.linear),
                need(highestBit(wide[0][2], wide[1][2]), extra.perspective),
                need(highestBit(wide[2][0], wide[2][1]), extra.translation),
                need(highestBit(wide[2][2]), extra.scale)});
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      const int bits = row < 2 ? (column < 2 ? extra.linear : extra.perspective)
                               : (column < 2 ? extra.translation : extra.scale);
      wide[row][column] = shiftRounded(wide[row][column], bits + shared);
    }
  }
  // A shared shift other than 0 takes w away from 1, so a product without perspective terms can
  // get here too.
  if (isPerspective(wide)) rescalePerspective(wide);
  TransformMatrix result;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)  // rounding up may have reached one bit more
      result.m[row][column] = static_cast<std::int32_t>(
          std::clamp<std::int64_t>(wide[row][column], smallestFixed, largestFixed));
  return result;
}

/// b × a for an a without perspective, as long as everything fits 32 bits.
bool multiplyAffine(const TransformMatrix& a, MatrixKind kindOfA, TransformMatrix& b) {
  const bool perspective = classifyMatrix(&b) == perspectiveKind;
  // Starts from b because an a without perspective leaves b's last column alone. b is written only
  // at the end, so it is still whole when an entry doesn't fit and the caller turns to the wide
  // way.
  TransformMatrix result = b;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 2; ++column) {
      std::int64_t entry = b.m[row][column];
      if (kindOfA & linearKind) {
        const std::int64_t first = shiftRounded(std::int64_t{b.m[row][0]} * a.m[0][column], 16);
        const std::int64_t second = shiftRounded(std::int64_t{b.m[row][1]} * a.m[1][column], 16);
        if (!fits(first) || !fits(second)) return false;
        entry = first + second;
      } else if (kindOfA & scaleKind) {
        entry = shiftRounded(entry * a.m[column][column], 16);
      }
      if (!fits(entry)) return false;
      if (kindOfA & translateKind) {
        // The translation of a counts as much as the row's third entry says. Without perspective
        // these are 0, 0 and 1, so only the last row takes it; otherwise the 2.30 entry is
        // multiplied in and its 30 bits are dropped.
        if (perspective) {
          const std::int64_t moved = shiftRounded(std::int64_t{b.m[row][2]} * a.m[2][column], 30);
          if (!fits(moved)) return false;
          entry += moved;
        } else if (row == 2) {
          entry += a.m[2][column];
        }
      }
      if (!fits(entry)) return false;
      result.m[row][column] = static_cast<std::int32_t>(entry);
    }
  }
  b = result;
  return true;
}

// Leaves b × a in b, so a takes effect after b. A null or identity a changes nothing, and an
// identity b simply becomes a. The 64-bit entries serve for perspective in a and for products that
// multiplyAffine gives up on.
void multiplyMatrices(const TransformMatrix* a, TransformMatrix* b) {
  const MatrixKind kindOfA = classifyMatrix(a);
  if (!b || kindOfA == identityKind) return;
  if (classifyMatrix(b) == identityKind) {
    *b = *a;
    return;
  }
  if (kindOfA != perspectiveKind && multiplyAffine(*a, kindOfA, *b)) return;
  WideMatrix wide;
  for (int row = 0; row < 3; ++row) {
    const auto& from = b->m[row];
    for (int column = 0; column < 3; ++column) {
      // The last column has 14 fraction bits more than the others.
      const std::int64_t last = shiftRounded(std::int64_t{from[2]} * a->m[2][column], 14);
      // The first two columns get 32 fraction bits and the last one 46, in both cases 16 more than
      // the result has.
      wide[row][column] =
          clampWide(product(from[0], a->m[0][column]) + product(from[1], a->m[1][column]) + last);
    }
  }
  *b = normalise(wide, {16, 16, 16, 16});
}

// Solves x' = x × s + t for x, which gives the scale 1 / s and the translation -t / s: 2 and 10
// become 0.5 and -5. A scale of 0 gives saturated entries.
TransformMatrix invertScale(const TransformMatrix& source) {
  TransformMatrix inverse = source;
  for (int axis : {0, 1}) {
    const FixedPoint scale = source.m[axis][axis];
    inverse.m[axis][axis] = divideFixed(fixedOne, scale);
    inverse.m[2][axis] = divideFixed(wrappingSubtract(0, source.m[2][axis]), scale);
  }
  return inverse;
}

using MatrixRow = std::int32_t[3];

/// Of two 16.16 vectors, with 32 fraction bits.
Integer128 crossProduct(const MatrixRow& p, const MatrixRow& q) {
  return product(p[0], q[1]) - product(p[1], q[0]);
}

/// Whether 16.16 numbers can hold it and its two products.
bool crossProductFits(const MatrixRow& p, const MatrixRow& q) {
  // Of the 32 fraction bits 16 go, which leaves the 16.16 value that has to fit.
  const auto fitsFixed = [](Integer128 wide) {
    return fits(static_cast<std::int64_t>(wide >> 16));
  };
  return fitsFixed(product(p[0], q[1])) && fitsFixed(product(p[1], q[0])) &&
         fitsFixed(crossProduct(p, q));
}

/// For what invertLinear has no room: strong enlargements, whose products don't fit, and strong
/// reductions, of whose determinant a few bits are left.
bool needsExactInverse(const TransformMatrix& source) {
  // This is 1/1024 with 32 fraction bits. A determinant below it would keep only about 6 bits as a
  // 16.16 number.
  constexpr Integer128 smallest = product(fixedOne, fixedOne / 1024);
  const auto& [x, y, origin] = source.m;
  const Integer128 determinant = crossProduct(x, y);
  const bool fitsAll =
      crossProductFits(x, y) && crossProductFits(y, origin) && crossProductFits(origin, x);
  // A determinant of 0 stays with invertLinear, because the exact way would divide by it.
  return determinant != 0 && (!fitsAll || (determinant > -smallest && determinant < smallest));
}

TransformMatrix invertLinearExactly(const TransformMatrix& source) {
  const auto& [x, y, origin] = source.m;
  const Integer128 determinant = crossProduct(x, y);
  // Dividend and determinant both have 32 fraction bits, and the factor fixedOne gives the
  // quotient its 16. Doubling it and going one away from 0 before halving rounds halves outwards:
  // 1.5 units double to 3, become 4 and give 2.
  const auto quotient = [=](Integer128 dividend) {
    const Integer128 doubled = 2 * dividend * fixedOne / determinant;
    return static_cast<FixedPoint>(std::clamp<Integer128>((doubled + (doubled < 0 ? -1 : 1)) / 2,
                                                          smallestFixed, largestFixed));
  };
  TransformMatrix inverse = source;
  // The diagonal is swapped and the other two entries are negated. Multiplying by fixedOne lifts
  // an entry to the 32 fraction bits that the cross products have.
  inverse.m[0][0] = quotient(product(y[1], fixedOne));
  inverse.m[0][1] = quotient(-product(x[1], fixedOne));
  inverse.m[1][0] = quotient(-product(y[0], fixedOne));
  inverse.m[1][1] = quotient(product(x[0], fixedOne));
  inverse.m[2][0] = quotient(crossProduct(y, origin));
  inverse.m[2][1] = quotient(crossProduct(origin, x));
  return inverse;
}

TransformMatrix invertLinear(const TransformMatrix& source) {
  const auto& [firstRow, secondRow, lastRow] = source.m;
  const FixedPoint a = firstRow[0], b = firstRow[1], c = secondRow[0], d = secondRow[1];
  const FixedPoint tx = lastRow[0], ty = lastRow[1];
  const std::int64_t exact = std::int64_t{multiplyFixed(a, d)} - multiplyFixed(b, c);
  const auto determinant =
      static_cast<FixedPoint>(std::clamp<std::int64_t>(exact, smallestFixed, largestFixed));
  // Its reciprocal is a fraction unless it would reach 2.
  const bool small = determinant >= -32768 && determinant <= 32768;
  // k is 16.16 for a small determinant and 2.30 otherwise, which keeps more bits, and scaled
  // multiplies to match. A determinant of 0.25 gives 4 as 16.16; one of 4 gives 0.25 as 2.30. A
  // determinant of 0 gives the largest number.
  const std::int32_t k =
      small ? divideFixed(fixedOne, determinant) : divideFractions(fixedOne, determinant);
  const auto scaled = [=](FixedPoint x) {
    return small ? multiplyFixed(k, x) : multiplyFractions(k, x);
  };
  TransformMatrix inverse = source;
  inverse.m[0][0] = scaled(d);
  inverse.m[0][1] = wrappingSubtract(0, scaled(b));
  inverse.m[1][0] = wrappingSubtract(0, scaled(c));
  inverse.m[1][1] = scaled(a);
  // The new translation is the old one sent through the inverse and negated; the order of the
  // subtraction already holds that sign.
  inverse.m[2][0] = scaled(wrappingSubtract(multiplyFixed(c, ty), multiplyFixed(d, tx)));
  inverse.m[2][1] = scaled(wrappingSubtract(multiplyFixed(b, tx), multiplyFixed(a, ty)));
  return inverse;
}

TransformMatrix invertPerspective(const TransformMatrix& source) {
  // The adjugate is the inverse times the determinant. That factor is common to all entries, so
  // nothing is divided by it here.
  WideMatrix adjugate;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      // The cofactor at (column, row), with its sign by the cyclic choice of rows and columns.
      const int r1 = (column + 1) % 3, r2 = (column + 2) % 3;
      const int c1 = (row + 1) % 3, c2 = (row + 2) % 3;
      adjugate[row][column] = clampWide(product(source.m[r1][c1], source.m[r2][c2]) -
                                        product(source.m[r1][c2], source.m[r2][c1]));
    }
  }
  // The first two rows come from a 16.16 times a 2.30 number and have 46 fraction bits; the last
  // row comes from two 16.16 numbers and has 32. Less the 16 or 30 bits of the entry's own format,
  // these four surpluses remain.
  return normalise(adjugate, {30, 16, 16, 2});
}

bool invertMatrix(const TransformMatrix* source, TransformMatrix* inverse) {
  // Working from a copy lets source and inverse be the same matrix. A null source counts as the
  // identity.
  const TransformMatrix from = source ? *source : identityMatrix;
  const MatrixKind kind = classifyMatrix(&from);
  switch (kind) {
    case identityKind:
      *inverse = from;
      break;
    case translateKind:
      *inverse = from;
      for (int axis : {0, 1}) inverse->m[2][axis] = wrappingSubtract(0, from.m[2][axis]);
      break;
    case scaleKind:
    case scaleTranslateKind:
      *inverse = invertScale(from);
      break;
    case linearKind:
    case linearTranslateKind:
      *inverse = needsExactInverse(from) ? invertLinearExactly(from) : invertLinear(from);
      break;
    case perspectiveKind:
      *inverse = invertPerspective(from);
      break;
  }
  // False tells only that the source has perspective; the inverse has been written all the same.
  return kind != perspectiveKind;
}

// ---- Mapping

FixedPoint saturatingAdd(FixedPoint a, FixedPoint b) {
  return static_cast<FixedPoint>(
      std::clamp<std::int64_t>(std::int64_t{a} + b, smallestFixed, largestFixed));
}

/// False when the point lies behind the viewer; it stays as it is then.
bool mapPerspective(const std::int32_t (&m)[3][3], FixedPointXY& point) {
  // This is w in 16.16. A coordinate times a 2.30 entry has that format already, and the last
  // entry is rounded from 30 fraction bits to 16.
  const std::int64_t scale = std::int64_t{multiplyFractions(m[1][2], point.y)} +
                             multiplyFractions(m[0][2], point.x) +
                             ((std::int64_t{m[2][2]} + 8192) >> 14);
  if (scale <= 0) return false;
  const auto divisor = static_cast<std::int32_t>(std::min<std::int64_t>(scale, largestFixed));
  const auto coordinate = [&](int column) {
    // The sum has 32 fraction bits, the translation being lifted by fixedOne, so that dividing by
    // a 16.16 w leaves 16. With w at 2 a sum of 100 becomes 50.
    const std::int64_t sum =
        clampWide(product(point.x, m[0][column]) + product(point.y, m[1][column]) +
                  product(fixedOne, m[2][column]));
    return divideWide(sum, divisor, nullptr);
  };
  // Both coordinates are worked out before the point changes, since each of them reads the old x
  // and y.
  point = {coordinate(0), coordinate(1)};
  return true;
}

void mapAffine(const std::int32_t (&m)[3][3], MatrixKind kind, FixedPointXY& point) {
  if (kind & linearKind) {
    const auto coordinate = [&](int column) {
      // These sums wrap at the ends, whereas the translation without a linear part, further down,
      // saturates.
      const FixedPoint sum =
          wrappingAdd(multiplyFixed(point.y, m[1][column]), multiplyFixed(point.x, m[0][column]));
      return wrappingAdd(sum, m[2][column]);
    };
    point = {coordinate(0), coordinate(1)};
    return;
  }
  // A kind with both bits passes through both steps, the scale first, because the translation must
  // not be scaled.
  if (kind & scaleKind) point = {multiplyFixed(point.x, m[0][0]), multiplyFixed(point.y, m[1][1])};
  if (kind & translateKind)
    point = {saturatingAdd(m[2][0], point.x), saturatingAdd(m[2][1], point.y)};
}

/// An error does not keep the points behind it from being mapped; it is answered all the same.
ErrorCode mapShortPoints(const TransformMatrix* matrix, PointVH* points, std::int32_t count) {
  ErrorCode result = noError;
  for (std::int32_t i = 0; i < count; ++i) {
    FixedPointXY point{toFixed(points[i].h), toFixed(points[i].v)};
    // Points go one by one because mapFixedPoints stops at the first one behind the viewer. The
    // last error is the one answered.
    if (const ErrorCode error = mapFixedPoints(matrix, &point, 1)) result = error;
    points[i] = {fixedToShortRounded(point.y), fixedToShortRounded(point.x)};
  }
  return result;
}

// Replaces the rectangle by the upright box around its image and hands out the mapped corners,
// clockwise from the top left, when given room for four. True means that the box is the image
// itself. A linear kind gives false even for a quarter turn.
bool mapFixedRect(const TransformMatrix* matrix, FixedRectangle* rectangle, FixedPointXY* corners) {
  FixedPointXY own[4];
  if (!corners) corners = own;
  const auto [left, top, right, bottom] = *rectangle;
  corners[0] = {left, top};
  corners[1] = {right, top};
  corners[2] = {right, bottom};
  corners[3] = {left, bottom};
  const MatrixKind kind = classifyMatrix(matrix);
  if (kind == identityKind) return true;
  mapFixedPoints(matrix, corners, 4);
  if (kind == translateKind) {
    *rectangle = {corners[0].x, corners[0].y, corners[2].x, corners[2].y};
    return true;
  }
  // A negative scale or a rotation can swap sides, so the ends are sought among all corners: 0 to
  // 10 at a scale of -1 becomes -10 to 0.
  const auto [left1, right1] =
      std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
  const auto [top1, bottom1] =
      std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
  *rectangle = {left1, top1, right1, bottom1};
  return kind < linearKind;
}

bool mapShortRect(const TransformMatrix* matrix, Rectangle* rectangle, FixedPointXY* corners) {
  FixedRectangle fixed = toFixedRectangle(*rectangle);
  const bool exact = mapFixedRect(matrix, &fixed, corners);
  *rectangle = {fixedToShortRounded(fixed.top), fixedToShortRounded(fixed.left),
                fixedToShortRounded(fixed.bottom), fixedToShortRounded(fixed.right)};
  return exact;
}

void moveMatrixRectTo(TransformMatrix* matrix, const Rectangle* rectangle, FixedPoint x,
                      FixedPoint y) {
  FixedRectangle image = toFixedRectangle(*rectangle);
  mapFixedRect(matrix, &image, nullptr);
  // The offset takes effect after the matrix, so it is just the distance from the image's corner
  // to the wanted place.
  offsetMatrix(matrix, wrappingSubtract(x, image.left), wrappingSubtract(y, image.top));
}

}  // namespace

// Perspective is tested first, so the other kinds imply a last column of 0, 0 and 1. Entries off
// the diagonal outrank a scale, and a translation is added as a bit of its own, which callers test
// with &. Null counts as the identity.
MatrixKind classifyMatrix(const TransformMatrix* matrix) {
  if (!matrix) return identityKind;
  const auto& m = matrix->m;
  if (m[0][2] != 0 || m[1][2] != 0 || m[2][2] != fractionOne) return perspectiveKind;
  int kind = identityKind;
  if (m[0][1] != 0 || m[1][0] != 0) {
    kind = linearKind;
  } else if (m[0][0] != fixedOne || m[1][1] != fixedOne) {
    kind = scaleKind;
  }
  if (m[2][0] != 0 || m[2][1] != 0) kind |= translateKind;
  return static_cast<MatrixKind>(kind);
}

// Adds a move after all that the matrix does. With perspective the result is still to be divided
// by w, so each row takes the distance multiplied by its own third entry.
void offsetMatrix(TransformMatrix* matrix, FixedPoint dx, FixedPoint dy) {
  if (!matrix) return;
  const FixedPoint offset[2] = {dx, dy};
  if (classifyMatrix(matrix) != perspectiveKind) {
    for (int axis : {0, 1}) matrix->m[2][axis] = wrappingAdd(matrix->m[2][axis], offset[axis]);
    return;
  }
  for (auto& row : matrix->m) {
    for (int axis : {0, 1}) {
      const std::int64_t sum = row[axis] + shiftRounded(std::int64_t{row[2]} * offset[axis], 30);
      if (!fits(sum)) return;
      row[axis] = static_cast<std::int32_t>(sum);
    }
  }
}

// Maps in place and stops at the first point behind the viewer: the points before it are mapped,
// it and those after it are not.
ErrorCode mapFixedPoints(const TransformMatrix* matrix, FixedPointXY* points, std::int32_t count) {
  const MatrixKind kind = classifyMatrix(matrix);
  if (kind == identityKind) return noError;
  for (std::int32_t i = 0; i < count; ++i) {
    if (kind != perspectiveKind) {
      mapAffine(matrix->m, kind, points[i]);
    } else if (!mapPerspective(matrix->m, points[i])) {
      return behindViewerError;
    }
  }
  return noError;
}

// Looks at the products that carry the point through the inverse, and at its translation, for the
// two ends of the range, where results too large are held. A value that happens to equal an end
// counts as cut too.
bool reachesBack(const TransformMatrix& inverse, const FixedPointXY& from) {
  const auto isSaturated = [](FixedPoint x) { return x == largestFixed || x == smallestFixed; };
  const auto& [across, down, origin] = inverse.m;
  for (const int axis : {0, 1})
    if (isSaturated(multiplyFixed(across[axis], from.x)) ||
        isSaturated(multiplyFixed(down[axis], from.y)) || isSaturated(origin[axis]))
      return false;
  return true;
}

namespace {

constexpr Implementation operations[] = {
    implements<ClassifyMatrix, classifyMatrix>(),
    implements<MakeIdentityMatrix, makeIdentityMatrix>(),
    implements<RotateMatrixAbout, rotateMatrixAbout>(),
    implements<ScaleMatrixAbout, scaleMatrixAbout>(),
    implements<SkewMatrixAbout, skewMatrixAbout>(),
    implements<OffsetMatrix, offsetMatrix>(),
    implements<SetMatrixOrigin, setMatrixOrigin>(),
    implements<MultiplyMatrices, multiplyMatrices>(),
    implements<InvertMatrix, invertMatrix>(),
    implements<MatrixRectToRect, matrixRectToRect>(),
    implements<SetMatrixRectToRect, setMatrixRectToRect>(),
    implements<MoveMatrixRectTo, moveMatrixRectTo>(),
    implements<CopyMatrix, copyMatrix>(),
    implements<MatricesEqual, matricesEqual>(),
    implements<MapFixedPoints, mapFixedPoints>(),
    implements<MapShortPoints, mapShortPoints>(),
    implements<MapFixedRect, mapFixedRect>(),
    implements<MapShortRect, mapShortRect>(),
};
const OperationList matrixOperations{operations};

}  // namespace
}  // namespace lumenfold
