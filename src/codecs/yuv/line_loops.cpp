/*
 * Converts single rows between stored component video and pixels. Three loops draw, each for one
 * kind of destination, and give both pixels of a pair the same U and V. YuvEncodeRow goes the
 * other way and averages the chroma of two neighbours. The arithmetic is in integers with fraction
 * bits, rounded at the end.
 */
#include "codecs/yuv/line_loops.h"

#include "codecs/destination.h"

namespace lumenfold::yuv {
namespace {

// The colour relation in 16.16.
constexpr int redPerV = 91881, bluePerU = 115999, greenPerV = 46812, greenPerU = 22525;

// Rounds to the nearest, halves upwards, for negative values too: -1.5 becomes -1.
constexpr int rounded(int fixed) { return (fixed + 0x8000) >> 16; }

/// A source pixel's shares in Y, U and V, with eight bits of fraction.
struct Shares {
  int y, u, v;
};

// Byte 0 of the pixel isn't read. The weights of U and of V nearly cancel out, so greys have no
// chroma: white gives -6 and -1, which chromaOf rounds to 0.
Shares sharesOf(const std::uint8_t* pixel) {
  const int red = pixel[1], green = pixel[2], blue = pixel[3];
  return {(lumaPerRed * red >> 8) + (lumaPerGreen * green >> 8) + (lumaPerBlue * blue >> 8),
          (-11061 * red >> 8) + (-21712 * green >> 8) + 128 * blue,
          128 * red + (-27440 * green >> 8) + (-5328 * blue >> 8)};
}

std::uint8_t lumaOf(const Shares& shares) {
  return static_cast<std::uint8_t>((shares.y + 128) >> 8);
}
// One shift halves the sum and drops the eight fraction bits. The clamp is needed: two pure blue
// pixels sum to 65280, which comes to 128, one more than a signed byte holds.
std::uint8_t chromaOf(int sumOfTwo) {
  return static_cast<std::uint8_t>(std::clamp((sumOfTwo + 256) >> 9, -128, 127));
}

}  // namespace

void YuvLine32(const std::uint8_t* row, Span columns, std::uint8_t* to, const LineTables&) {
  for (int x = columns.first; x < columns.end; ++x) {
    const int y = lumaAt(row, x), u = uAt(row, x), v = vAt(row, x);
    storePixel(to + 4 * x, LayoutArgb::fromRgb(
                               limitedToByte(y + rounded(redPerV * v)),
                               limitedToByte(y - rounded(greenPerU * u) - rounded(greenPerV * v)),
                               limitedToByte(y + rounded(bluePerU * u))));
  }
}

void YuvLineGrey8(const std::uint8_t* row, Span columns, std::uint8_t* to,
                  const LineTables& tables) {
  for (int x = columns.first; x < columns.end; ++x) to[x] = 255 - tables.gamma[lumaAt(row, x)];
}

void YuvLineDither8(const std::uint8_t* row, Span columns, std::uint8_t* to,
                    const LineTables& tables) {
  for (int x = columns.first; x < columns.end; ++x) {
    const int y = tables.gamma[lumaAt(row, x)], u = uAt(row, x), v = vAt(row, x);
    const unsigned color = cutTo555(limitedToByte(y + rounded(redPerV * v)),
                                    limitedToByte(y + rounded(-greenPerU * u - greenPerV * v)),
                                    limitedToByte(y + rounded(bluePerU * u)));
    // Of the colour's four indices, the second and the fourth take turns.
    to[x] = static_cast<std::uint8_t>(tables.inverse[color >> 1] >> (x & 1 ? 24 : 8));
  }
}

// sourceWidth has to be at least 1. With both widths 5, the last pair reads pixel 4 twice.
void YuvEncodeRow(const std::uint8_t* source, int sourceWidth, std::uint8_t* row, int width) {
  for (int x = 0; x < width; x += 2, row += 4) {
    const Shares left = sharesOf(source + 4 * std::min(x, sourceWidth - 1));
    const Shares right = sharesOf(source + 4 * std::min(x + 1, sourceWidth - 1));
    row[0] = lumaOf(left);
    row[1] = chromaOf(left.u + right.u);
    row[2] = lumaOf(right);
    row[3] = chromaOf(left.v + right.v);
  }
}

}  // namespace lumenfold::yuv
