/*
 * Writes single pixels and reads them back with SetPixelColor, GetPixelColor and TestPixelBlack,
 * in offscreen worlds of each listed format, on the screen and in a one-bit bitmap. A checkerboard
 * shows that neighbours stay apart, and the raw bytes of a red pixel show the order of its
 * channels. Points outside the pixels must neither be written nor read, and do not count as black.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "support/plain_pixels.h"

using namespace lumenfold;

namespace {

constexpr RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF}, black{0, 0, 0}, red{0xFFFF, 0, 0};

struct FormatCase {
  FourCharacterCode format;
  std::uint8_t bytes[4];  // of a red pixel at (2, 1); deeper formats only
};

const FormatCase formats[] = {
    {1, {}},
    {2, {}},
    {4, {}},
    {8, {}},
    {40, {}},
    {16, {0x7C, 0x00}},
    {pixelFormat::little555, {0x00, 0x7C}},
    {pixelFormat::little565, {0x00, 0xF8}},
    {24, {0xFF, 0, 0}},
    {pixelFormat::bgr24, {0, 0, 0xFF}},
    {32, {0, 0xFF, 0, 0}},
    {pixelFormat::bgra, {0, 0, 0xFF, 0}},
    {pixelFormat::abgr, {0, 0, 0, 0xFF}},
    {pixelFormat::rgba, {0xFF, 0, 0, 0}},
};

}  // namespace

TEST(SinglePixels, LieWhereTheFormatSays) {
  GraphicsDevice** const device = GetCurrentDevice();
  const Rectangle bounds{-1, -2, 3, 7};
  for (const FormatCase& each : formats) {
    SCOPED_TRACE(each.format);
    const plain::World world(each.format, bounds);
    for (std::int16_t v = bounds.top; v < bounds.bottom; ++v)
      for (std::int16_t h = bounds.left; h < bounds.right; ++h)
        SetPixelColor(h, v, (h + v) & 1 ? &black : &white);
    // One column past the right edge; had it landed on a pixel inside, the checkerboard read below
    // would show it.
    SetPixelColor(7, 0, &red);  // outside
    SetCurrentDevice(device);   // the pixels know their own colours
    for (std::int16_t v = bounds.top; v < bounds.bottom; ++v) {
      for (std::int16_t h = bounds.left; h < bounds.right; ++h) {
        RGBTriple color;
        GetPixelColor(h, v, &color);
        ASSERT_EQ(color, (h + v) & 1 ? black : white) << h << ' ' << v;
        ASSERT_EQ(TestPixelBlack(h, v), (h + v) & 1);
      }
    }
    RGBTriple untouched = red;
    // One column left of the bounds, so the colour passed in has to stay as it was.
    GetPixelColor(-3, 0, &untouched);
    EXPECT_EQ(untouched, red);
    EXPECT_FALSE(TestPixelBlack(0, 3));

    const PixelMap& map = **GetOffscreenPixelMap(world.port());
    if (map.pixelSize >= 16) {
      SetPixelColor(0, 0, &red);
      const int size = map.pixelSize / 8;
      // The bounds start at v -1 and h -2, so (0, 0) lies in the second row and third column: at
      // 32 bits, 8 bytes into that row.
      const std::uint8_t* pixel = map.base + map.bytesPerRow() + 2 * size;
      EXPECT_EQ(std::memcmp(pixel, each.bytes, static_cast<std::size_t>(size)), 0);
    }
  }
}

TEST(SinglePixels, OfTheScreenEndAtItsEdge) {
  DrawingPort port{};
  DrawingPort* before = GetCurrentPort(nullptr);
  InitializeColorDrawingPort(&port);
  // The port's top left becomes (100, 100), so (105, 103) is its sixth column and fourth row, and
  // (99, 100) is already outside.
  SetPortOrigin(100, 100);
  SetPixelColor(105, 103, &red);
  RGBTriple color{};
  GetPixelColor(105, 103, &color);
  EXPECT_EQ(color, red);
  SetPixelColor(100, 100, &black);
  EXPECT_TRUE(TestPixelBlack(100, 100));
  EXPECT_FALSE(TestPixelBlack(99, 100));
  ReleaseColorDrawingPort(&port);
  SetCurrentPort(before);
}

TEST(SinglePixels, OfABitmapAreBlackAndWhite) {
  std::uint8_t bits[8] = {};
  const BitmapRecord bitmap{bits, 2, {0, 0, 4, 16}};
  DrawingPort port{};
  DrawingPort* before = GetCurrentPort(nullptr);
  InitializeDrawingPort(&port);
  SetPortBitmap(&bitmap);
  SetPixelColor(10, 3, &black);
  // Row 3 starts at byte 6, column 10 is in the byte after it, and 0x80 shifted by 2 is 0x20.
  EXPECT_EQ(bits[7], 0x20);
  EXPECT_TRUE(TestPixelBlack(10, 3));
  RGBTriple color;
  GetPixelColor(9, 3, &color);
  EXPECT_EQ(color, white);
  ReleaseDrawingPort(&port);
  SetCurrentPort(before);
}
