// Every loop against a calculation pixel by pixel.

#include "codecs/run_length/line_drawers.h"

#include <gtest/gtest.h>
#include <lumenfold/platform/processor.h>

#include "codecs/run_length/plain_reader.h"
#include "codecs/run_length/random_lines.h"
#include "drawing/ports/pixel_formats.h"
#include "support/plain_pixels.h"
#include "support/test_images.h"

using namespace lumenfold;
using namespace lumenfold::run_length;

namespace {

// Draws random coded lines with the drawer chosen for a style and compares the result with pixels
// calculated one at a time from the same bytes. expectPlainPixels does this for most tests:
// PlainRunLength tells which pixels are coded and with what value, then blended or converted works
// out what should be shown, with candidateAt choosing among the table's dither entries. Pixels
// that are not drawn must keep the noise they had before. Two tests run a drawer on a short fixed
// line instead and compare bytes.
constexpr int width = 43, height = 5;
// Spans are half open, in order and apart from each other. They include single pixels and one that
// ends at the row's last pixel.
constexpr MaskSpan maskSpans[] = {{1, 2}, {3, 20}, {22, 23}, {40, 43}};
// Four bytes for each of 1 << 14 colours. The largest index in converted is 0x7FFF / 2 * 4 + 3 =
// 65535, the last byte.
const Bytes table = randomBytes(4 << 14);

bool isInMask(int x) {
  return std::any_of(std::begin(maskSpans), std::end(maskSpans),
                     [=](MaskSpan span) { return x >= span.left && x < span.right; });
}

// Drops the low three bits of each part: 200, 100, 50 become 25, 12, 6, which is 0x6586.
std::uint32_t to555(std::uint32_t rgb) {
  return redOf(rgb) / 8 << 10 | greenOf(rgb) / 8 << 5 | blueOf(rgb) / 8;
}

std::uint32_t blended(int mode, std::uint32_t argb, std::uint32_t under, bool fiveBits) {
  const int alpha = argb >> 24, rest = 255 - alpha;
  // A full alpha replaces the pixel and clears its top byte, while an alpha of 0 leaves even the
  // top byte as it was.
  if (alpha == 255) return fiveBits ? to555(argb) : argb & 0xFFFFFF;
  if (alpha == 0) return under;
  std::uint32_t result = 0;
  for (int i = 0; i < 3; ++i) {
    const int s = argb >> 8 * i & 255, d = under >> 8 * i & 255;
    // Mode 0x100 weights the colour by alpha. The other two take it as already weighted, and 0x101
    // first subtracts 255 - alpha, stopping at 0. With s = 200 and alpha = 204 the sums get 200 *
    // 204, 149 * 255 or 200 * 255.
    const int added = mode == 0x100   ? s * alpha
                      : mode == 0x101 ? std::max(s - rest, 0) * 255
                                      : s * 255;
    // Five-bit results are not limited because they are used with mode 0x100 alone, where the sum
    // is at most 65025 and 65025 >> 11 is 31. With 8 bits, an already weighted colour can pass 255
    // and has to be cut.
    result |= fiveBits ? (8 * (under >> 5 * i & 31) * rest + added) >> 11 << 5 * i
                       : std::min((d * rest + added) / 255, 255) << 8 * i;
  }
  return result;
}

/// Which of an inverse table's four indices a destination pixel takes.
int candidateAt(const DrawingStyle& style, int x, int y, Word address, int drawnBefore) {
  if (!style.dithered) return 0;
  if (style.depth == 24) return y % 2 * 2 + (style.doubled ? x : address) % 2;
  // Four digits for each of four rows. The column comes from the address, not from x, so the
  // pattern depends on where the row lies in memory. Row 1 with address % 4 == 2 reads digit 6, a
  // 1.
  if (!style.doubled) return "0123301212302301"[y % 4 * 4 + address % 4] - '0';
  // Here the column follows the number of coded pixels drawn so far in the row, so skipped pixels
  // don't move the pattern on.
  return "0123123030122301"[y % 4 * 4 + drawnBefore % 2 * 2 + x % 2] - '0';
}

std::uint32_t converted(const DrawingStyle& style, std::uint32_t value, int x, int candidate) {
  const int bits = bitsPerPixel(style.format);
  if (style.depth == 8 && style.translated) {
    const auto entry = loadPixel<std::uint32_t>(&table[4 * value]);
    // An entry has four bytes. A 16-bit destination takes the low half at even x and the high half
    // at odd x.
    return bits == 8    ? table[4 * value]
           : bits == 16 ? entry >> x % 2 * 16 & 0x7FFF
                        : entry & 0xFFFFFF;
  }
  if (style.depth <= 8) return value;
  const std::uint32_t small = style.depth == 16 ? value & 0x7FFF : to555(value);
  // Halving drops the lowest blue bit, which leaves 14 bits to choose the group of four
  // candidates.
  if (bits == 8) return table[small / 2 * 4 + candidate];
  if (bits == 16) return small;
  // Stretches 5 bits to 8 so that both ends are reached: 31 * 33 / 4 = 255, 16 gives 132 and 0
  // stays 0.
  const auto wide = [=](int shift) { return (small >> shift & 31) * 33 / 4; };
  return style.depth == 16 ? rgbOf(wide(10), wide(5), wide(0)) : value & 0xFFFFFF;
}

void expectPlainPixels(const DrawingStyle& style) {
  SCOPED_TRACE(testing::Message() << style.depth << " into " << std::hex << style.format
                                  << ", mode " << style.mode << ", " << style.dithered
                                  << style.doubled << style.masked);
  const int scale = style.doubled ? 2 : 1, bits = bitsPerPixel(style.format);
  // Nine pixels beyond the drawn width reveal a drawer that writes past the end of its row.
  const Rectangle bounds = TestImage(scale * width + 9, scale * height).bounds();
  plain::Image shown(bounds, style.format, bits, nullptr),
      before(bounds, style.format, bits, nullptr);
  const Bytes noise = randomBytes(shown.memory().size());
  for (plain::Image* image : {&shown, &before})
    std::copy(noise.begin(), noise.end(), image->memory().begin());

  const Bytes frame = frameOfLines(0, height, randomLines(height, width, style.depth), style.depth);
  // The lines start behind the 14 bytes of size and header. One reader serves all rows, so a
  // drawer must leave it at the start of the next line.
  CodedBytes bytes{&frame[14], frame.data() + frame.size()};
  const LineDrawer draw = chooseLineDrawer(style, {table});
  ASSERT_TRUE(draw);
  for (int y = 0; y < height; ++y)
    ASSERT_EQ(draw(bytes, {shown.pixels().at(0, scale * y),
                           shown.pixels().rowBytes,
                           {style.depth, width},
                           y,
                           {table},
                           maskSpans}),
              LineEnd::read);

  PlainRunLength plain(width, height, style.depth);
  plain.read(frame);
  for (int y = 0; y < bounds.bottom; ++y) {
    for (int x = 0, drawnBefore = 0; x < bounds.right; ++x) {
      std::uint32_t expected = before.pixels().get(x, y);
      if (x < scale * width && plain.wasDrawn(x / scale, y / scale) &&
          (!style.masked || isInMask(x))) {
        const std::uint32_t value = plain.pixel(x / scale, y / scale);
        // drawnBefore counts destination pixels and starts again in each row. Halved, it counts
        // coded pixels when the image is doubled.
        const int candidate =
            candidateAt(style, x, y, toWord(shown.pixels().at(x, y)), drawnBefore++ / 2);
        expected = style.mode ? blended(style.mode, value, expected, bits == 16)
                              : converted(style, value, x, candidate);
      }
      ASSERT_EQ(shown.pixels().get(x, y), expected) << x << ", " << y;
    }
  }
}

using namespace pixelFormat;

TEST(RunLengthLines, CopyAndTranslateGroupsUpToTheRowsLastPixel) {
  // 43 pixels never fill whole groups. At depth 8 they need 11 groups of four, and the 44th pixel
  // must not be written.
  for (const int depth : {1, 2, 4, 8}) expectPlainPixels({depth, FourCharacterCode(depth)});
  for (const FourCharacterCode format : {8u, 16u, little555, little565, 32u, bgra, abgr, rgba})
    expectPlainPixels({.depth = 8, .format = format, .translated = true});
}

TEST(RunLengthLines, ConvertPixelsPlainDoubledMaskedAndDithered) {
  for (const int depth : {16, 24, 32}) {
    for (const FourCharacterCode format : {8u, 16u, little555, little565, 32u, bgra, abgr, rgba}) {
      if (depth == 32 && bitsPerPixel(format) != 32) continue;
      // The comparison is 1 for an 8-bit destination and 0 otherwise, so dithering is tried just
      // there.
      for (int dithered = 0; dithered <= (format == 8); ++dithered) {
        expectPlainPixels({depth, format, 0, dithered != 0});
        expectPlainPixels({depth, format, 0, dithered != 0, true});
        if (depth == 16) expectPlainPixels({depth, format, 0, dithered != 0, false, true});
      }
    }
  }
}

TEST(RunLengthLines, ReorderBytesWithEveryKindOfVectorCode) {
  // The 2 skips one unit, so the first four bytes of the row must stay 0. 21 units leave a
  // remainder in blocks of 2, 4, 8 or 16.
  const Bytes units = randomBytes(4 * 21), line = Bytes{2, 21} + units + Bytes{0xFF};
  Bytes expected(4, 0);
  // Each unit is turned by one byte: the first moves to the end, as from ARGB to RGBA.
  for (std::size_t i = 0; i < units.size(); ++i) expected.push_back(units[i / 4 * 4 + (i + 1) % 4]);
  for (const platform::Vectors vectors : platform::allVectors) {
    const platform::VectorLimit limit(vectors);
    Bytes row(4 * 22);
    CodedBytes bytes{line.data(), line.data() + line.size()};
    chooseLineDrawer({32, rgba}, {})(bytes, {row.data(), 0, {32, 22}});
    EXPECT_EQ(row, expected);
  }
}

TEST(RunLengthLines, BlendByAlpha) {
  for (const FourCharacterCode format : {32u, bgra, abgr, rgba})
    for (const int mode : {0x100, 0x101, 0x102}) expectPlainPixels({32, format, mode});
  for (const FourCharacterCode format : {16u, little555, little565})
    expectPlainPixels({32, format, 0x100});
}

TEST(RunLengthLines, KeepAlphaOnlyWhenTheyCopyIt) {
  const Bytes line = {1, 3, 255, 1, 2, 3, 0, 4, 5, 6, 51, 255, 0, 0, 0xFF};
  const auto drawn = [&](int mode) {
    Bytes row(12, 100);
    CodedBytes bytes{line.data(), line.data() + line.size()};
    chooseLineDrawer({32, bgra, mode}, {})(bytes, {row.data(), 0, {32, 3}});
    return row;
  };
  EXPECT_EQ(drawn(0), (Bytes{3, 2, 1, 255, 6, 5, 4, 0, 0, 0, 255, 51}));
  // The third pixel has alpha 51 over 100. Red is (100 * 204 + 255 * 51) / 255 = 131, blue and
  // green are 20400 / 255 = 80.
  EXPECT_EQ(drawn(0x100), (Bytes{3, 2, 1, 0, 100, 100, 100, 100, 80, 80, 131, 0}));
}

}  // namespace
