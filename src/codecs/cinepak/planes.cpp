/*
 * Turns ARGB pixels into planes and measures their blocks. planesOf() gives luminance at full size
 * and chroma at half, and halved() halves each once more. A block of 4 x 4 pixels thus shrinks to
 * a single vector in the halved planes, which is what V1 stores for it. The measures compare
 * planes with those of another frame or with their own halves.
 */
#include "codecs/cinepak/planes.h"

#include <algorithm>

#include "codecs/cinepak/format.h"

namespace lumenfold::cinepak {
namespace {

// The weights 1, 3, 3, 1 add up to 8. Adding 3 instead of 4 rounds halves down, and 255 stays 255.
std::uint8_t filtered(int before, int first, int second, int after) {
  return static_cast<std::uint8_t>((before + 3 * (first + second) + after + 3) >> 3);
}

/// Columns first, then rows; the edges are repeated outwards.
Plane halvedPlane(const Plane& plane) {
  const int width = plane.width / 2, height = plane.height / 2;
  Plane narrow(width, plane.height), half(width, height);
  for (int y = 0; y < plane.height; ++y) {
    const std::uint8_t* pair = plane.at(0, y);
    std::uint8_t* to = narrow.at(0, y);
    for (int x = 0; x < width; ++x, pair += 2)
      to[x] = filtered(pair[x > 0 ? -1 : 0], pair[0], pair[1], pair[x + 1 < width ? 2 : 1]);
  }
  for (int y = 0; y < height; ++y) {
    // Rows lie next to each other without padding; the pointers to the neighbouring rows rely on
    // it.
    const std::uint8_t *first = narrow.at(0, 2 * y), *second = first + width;
    const std::uint8_t* before = y > 0 ? first - width : first;
    const std::uint8_t* after = y + 1 < height ? second + width : second;
    std::uint8_t* to = half.at(0, y);
    for (int x = 0; x < width; ++x) to[x] = filtered(before[x], first[x], second[x], after[x]);
  }
  return half;
}

template <int Side>
int squaredDifferences(const Plane& a, const Plane& b, int column, int row,
                       const int (&weights)[Side][Side]) {
  int sum = 0;
  for (int y = 0; y < Side; ++y) {
    const std::uint8_t* first = a.at(column * Side, row * Side + y);
    const std::uint8_t* second = b.at(column * Side, row * Side + y);
    for (int x = 0; x < Side; ++x)
      sum += weights[y][x] * (first[x] - second[x]) * (first[x] - second[x]);
  }
  return sum;
}

void copySquare(const Plane& from, Plane& to, int column, int row, int side) {
  for (int y = row * side; y < (row + 1) * side; ++y)
    std::copy_n(from.at(column * side, y), side, to.at(column * side, y));
}

}  // namespace

// Column and row count squares of 2 x 2 luminances: a quarter of a block at full size, a whole
// block in halved planes.
Vector YuvPlanes::vectorAt(int column, int row) const {
  const std::uint8_t *top = y.at(2 * column, 2 * row), *bottom = top + y.width;
  return {top[0], top[1], bottom[0], bottom[1], *u.at(column, row), *v.at(column, row)};
}

YuvPlanes YuvPlanes::halved() const { return {halvedPlane(y), halvedPlane(u), halvedPlane(v)}; }

YuvPlanes planesOf(const ArgbPixels& source, int top, int width, int height) {
  Plane luminances(width, height), us(width, height), vs(width, height);
  for (int row = 0; row < height; ++row) {
    // Rows past the source repeat its last one, as its last pixel is repeated to the right: with
    // 238 rows, rows 238 and 239 read row 237.
    const std::uint8_t* pixel =
        source.base + std::max(std::min(top + row, source.height - 1), 0) * source.rowBytes;
    std::uint8_t *y = luminances.at(0, row), *u = us.at(0, row), *v = vs.at(0, row);
    for (int x = 0; x < width; ++x) {
      const int red = pixel[1], green = pixel[2], blue = pixel[3];
      // The weights add up to 7, and blue >> 6 adds at most 3, so white stays 255. Pure red gives
      // 510 / 7 = 72, with v = (183 >> 1) + 128 = 219 and u = (-72 >> 1) + 128 = 92. Halving the
      // differences keeps them within a byte.
      const int luminance = (2 * red + 4 * green + blue + (blue >> 6)) / 7;
      y[x] = static_cast<std::uint8_t>(luminance);
      u[x] = static_cast<std::uint8_t>(((blue - luminance) >> 1) + 128);
      v[x] = static_cast<std::uint8_t>(((red - luminance) >> 1) + 128);
      if (x + 1 < source.width) pixel += 4;
    }
  }
  return {std::move(luminances), halvedPlane(us), halvedPlane(vs)};
}

int temporalDifference(const YuvPlanes& now, const YuvPlanes& before, int column, int row,
                       bool withChroma) {
  static constexpr int towardsEdges[4][4] = {
      {3, 2, 2, 3}, {2, 1, 1, 2}, {2, 1, 1, 2}, {3, 2, 2, 3}};
  static constexpr int even[2][2] = {{1, 1}, {1, 1}};
  const int luminance = squaredDifferences(now.y, before.y, column, row, towardsEdges);
  // The weights are 2 on average, and the shifts keep both cases on one scale: if all samples
  // differ by 2, 128 >> 3 gives 16, and with chroma 8 + 8 gives 16 too.
  if (!withChroma) return std::min(luminance >> 3, largestError);
  const int chroma = squaredDifferences(now.u, before.u, column, row, even) +
                     squaredDifferences(now.v, before.v, column, row, even);
  return std::min((luminance >> 4) + (chroma >> 2), largestError);
}

int v1Error(const YuvPlanes& planes, const YuvPlanes& halved, int column, int row) {
  const int blockU = *halved.u.at(column, row), blockV = *halved.v.at(column, row);
  int worst = 0;
  for (int quarter = 0; quarter < 4; ++quarter) {
    const Vector vector = planes.vectorAt(2 * column + quarter % 2, 2 * row + quarter / 2);
    const int u = vector.u - blockU, v = vector.v - blockV;
    // V1 keeps one chroma for the whole block and one luminance for each quarter, so both losses
    // count. The worst quarter decides, so that a single detailed one is not averaged away. With u
    // off by 3 and v by 1, chroma adds 4 * 10 = 40.
    worst = std::max(worst, textureOf(vector) + 4 * (u * u + v * v));
  }
  return std::min(worst, largestError);
}

int blurring(const YuvPlanes& planes, const YuvPlanes& halved, int column, int row) {
  int sum = 0;
  for (int y = 0; y < blockSide; ++y) {
    const std::uint8_t* sharp = planes.y.at(column * blockSide, row * blockSide + y);
    // Each halved luminance is held against the 2 x 2 pixels it would be enlarged to. The sum is
    // not capped at largestError.
    const std::uint8_t* blurred = halved.y.at(2 * column, 2 * row + y / 2);
    for (int x = 0; x < blockSide; ++x) {
      const int difference = sharp[x] - blurred[x / 2];
      sum += difference * difference;
    }
  }
  return sum;
}

void copyBlock(const YuvPlanes& from, YuvPlanes& to, int column, int row) {
  copySquare(from.y, to.y, column, row, blockSide);
  copySquare(from.u, to.u, column, row, blockSide / 2);
  copySquare(from.v, to.v, column, row, blockSide / 2);
}

}  // namespace lumenfold::cinepak
