// Random numbers, hex text, points between rectangles, and angles: degrees clockwise from twelve
// o'clock.

#include <lumenfold/drawing_utilities.h>
#include <lumenfold/fixed_math.h>
#include <lumenfold/geometry.h>

#include <algorithm>
#include <cstdlib>

#include "drawing/geometry/mapping.h"
#include "drawing/ports/drawing_state.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Steps the seed to 16807 times itself modulo 2^31 - 1 and answers the low 16 bits: a seed of 1
// gives 16807, then 15089.
std::int16_t randomWord() {
  constexpr std::uint64_t modulus = 0x7FFFFFFF, factor = 16807;
  std::int32_t& seed = drawingGlobals().randomSeed;
  const std::uint64_t product = static_cast<std::uint32_t>(seed) * factor;
  // 2^31 leaves the remainder 1 here, so the bits above it are added to those below instead of
  // dividing. The sum is less than twice the modulus, which is why one subtraction is enough.
  std::uint64_t next = (product & modulus) + (product >> 31);
  if (next >= modulus) next -= modulus;
  seed = static_cast<std::int32_t>(next);
  const auto word = static_cast<std::int16_t>(next);
  // -32768 becomes 0, so that the results run from -32767 to 32767 and negating one cannot
  // overflow.
  return word == INT16_MIN ? 0 : word;
}

std::uint8_t* hexTextToBytes(void* destination, ConstCountedText text) {
  // Letters of either case have 1 to 6 in their low four bits, so adding 9 makes 'A', 0x41, into
  // 0x4A and the mask leaves 10.
  const auto digit = [](std::uint8_t c) { return (c > '9' ? c + 9 : c) & 0xF; };
  auto* out = static_cast<std::uint8_t*>(destination);
  for (int i = 1; i < text[0]; i += 2)
    *out++ = static_cast<std::uint8_t>(digit(text[i]) << 4 | digit(text[i + 1]));
  return out;
}

// ---- Points ------------------------------------------------------------------------------------

std::int16_t scaledSize(std::int16_t size, int from, int to) {
  if (from == 0 || from == to) return size;
  if (size <= 0) return 0;
  // A positive size does not vanish: 1 scaled from 100 to 10 is held at 1, and the top is what 16
  // bits can hold.
  return static_cast<std::int16_t>(
      std::clamp<std::int64_t>(scaleDistance(size, from, to), 1, INT16_MAX));
}

void scalePoint(PointVH* size, const Rectangle* from, const Rectangle* to) {
  if (heightOf(*from) == 0) return;
  size->v = scaledSize(size->v, heightOf(*from), heightOf(*to));
  size->h = scaledSize(size->h, widthOf(*from), widthOf(*to));
}

void mapPointBetweenRects(PointVH* point, const Rectangle* from, const Rectangle* to) {
  *point = mapPoint(*point, *from, *to);
}

void mapRectBetweenRects(Rectangle* rect, const Rectangle* from, const Rectangle* to) {
  *rect = mapRectangle(*rect, *from, *to);
}

// ---- Angles ------------------------------------------------------------------------------------

/// tan(d) for d from 0 to 89.
constexpr FixedPoint tangents[90] = {
    0,      1144,   2289,   3435,   4583,   5734,   6888,   8047,    9210,    10380,
    11556,  12739,  13930,  15130,  16340,  17560,  18792,  20036,   21294,   22566,
    23853,  25157,  26478,  27818,  29179,  30560,  31964,  33392,   34846,   36327,
    37837,  39378,  40951,  42560,  44205,  45889,  47615,  49385,   51202,   53070,
    54991,  56970,  59009,  61113,  63287,  65536,  67865,  70279,   72785,   75391,
    78103,  80930,  83882,  86969,  90203,  93595,  97161,  100917,  104880,  109070,
    113512, 118230, 123255, 128622, 134369, 140542, 147196, 154393,  162207,  170727,
    180059, 190330, 201699, 214359, 228551, 244584, 262851, 283868,  308323,  337153,
    371673, 413778, 466313, 533748, 623533, 749080, 937205, 1250493, 1876695, 3754544};

/// Of the line that an angle's ray lies on: h against v.
FixedPoint angleToSlope(std::int16_t angle) {
  // Brings any angle into 0 to 179, as both rays of a line share its slope: -45 becomes 135, whose
  // slope is 1.
  const int a = (angle % 180 + 180) % 180;
  if (a == 90) return largestFixed;
  return a < 90 ? -tangents[a] : tangents[180 - a];
}

std::int16_t slopeToAngle(FixedPoint slope) {
  constexpr std::int64_t tolerance = 500;
  // The tolerance keeps a slope just above a table value on that degree: 65700 still gives 135,
  // where the table has 65536. The search runs from 180 down, and a negative slope mirrors the
  // result.
  const std::int64_t steepness = std::abs(std::int64_t{slope}) - tolerance;
  std::int16_t angle = 180;
  while (angle > 90 && angleToSlope(angle) < steepness) --angle;
  return static_cast<std::int16_t>(slope < 0 ? 180 - angle : angle);
}

std::int16_t pointToAngle(const Rectangle* rect, PointVH point, std::int16_t* out) {
  const auto dv = static_cast<std::int16_t>(point.v - (rect->top + rect->bottom) / 2);
  const auto dh = static_cast<std::int16_t>(point.h - (rect->left + rect->right) / 2);
  std::int16_t angle = dv > 0 ? 180 : 0;
  if (dh != 0) {
    // As if the rectangle were a square
    const FixedPoint ratio = FixedRatioOfShorts(static_cast<std::int16_t>(heightOf(*rect)),
                                                static_cast<std::int16_t>(widthOf(*rect)));
    // In a rectangle 200 wide and 100 high, the upper right corner is 100 and -50 from the centre:
    // -2 times 0.5 is a slope of -1, so 45 degrees.
    angle = slopeToAngle(MultiplyFixed(FixedRatioOfShorts(dh, dv), ratio));
    // The slope is the same on both sides of the centre, so points to the left get the opposite
    // ray.
    if (dh < 0) angle = static_cast<std::int16_t>((angle + 180) % 360);
  }
  if (out) *out = angle;
  return angle;
}

constexpr Implementation operations[] = {
    implements<RandomWord, randomWord>(),
    implements<HexTextToBytes, hexTextToBytes>(),
    implements<ScalePoint, scalePoint>(),
    implements<MapPoint, mapPointBetweenRects>(),
    implements<MapRectBetweenRects, mapRectBetweenRects>(),
    implements<AngleToSlope, clearing<angleToSlope>>(),
    implements<SlopeToAngle, clearing<slopeToAngle>>(),
    implements<PointToAngle, pointToAngle>(),
};
const OperationList drawingUtilityOperations{operations};

}  // namespace
}  // namespace lumenfold
