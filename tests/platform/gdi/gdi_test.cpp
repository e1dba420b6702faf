// Blits, fills and palettes, against plain calculations on the pixels.

#include <gtest/gtest.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <numeric>
#include <random>

using namespace lumenfold::platform;

namespace {

/// A memory context with a DIB section in it.
struct Picture {
  HDC context = CreateCompatibleDC(nullptr);
  HBITMAP bitmap = nullptr;
  HGDIOBJ before = nullptr;
  void* bits = nullptr;

  explicit Picture(const BITMAPINFO& info) {
    // The call fills in bits, through which the tests read and write pixels without GDI.
    bitmap = CreateDIBSection(context, &info, DIB_RGB_COLORS, &bits, nullptr, 0);
    before = SelectObject(context, bitmap);
  }
  // The negative height puts the upper row first in memory, so pixels()[y * width + x] is the
  // pixel at x, y.
  Picture(int width, int height, int bitsPerPixel) : Picture(info(width, -height, bitsPerPixel)) {}
  ~Picture() {
    // The bitmap has to leave the context before it is deleted. Getting it back here also shows
    // that a test has left it selected.
    EXPECT_EQ(SelectObject(context, before), bitmap);
    EXPECT_TRUE(DeleteObject(bitmap));
    EXPECT_TRUE(DeleteDC(context));
  }
  static BITMAPINFO info(int width, int height, int bitsPerPixel) {
    BITMAPINFO result{};
    result.bmiHeader.biWidth = width;
    result.bmiHeader.biHeight = height;
    result.bmiHeader.biBitCount = static_cast<std::uint16_t>(bitsPerPixel);
    return result;
  }
  // Only meaningful for 32 bits a pixel. Tests with 8 bits go through bits instead.
  std::uint32_t* pixels() { return static_cast<std::uint32_t*>(bits); }
};

struct ScreenContext {
  HDC context = GetDC(nullptr);
  ~ScreenContext() { ReleaseDC(nullptr, context); }
  operator HDC() const { return context; }
};

// Turns a COLORREF, with red in its lowest byte, into 0xRRGGBB as the desktop's picture gives it:
// RGB(128, 0, 0) is 0x000080 and becomes 0x800000. The top byte has to be 0, or it would end up in
// the green.
std::uint32_t seen(COLORREF color) { return (color & 0xFF) << 16 | (color & 0xFF00) | color >> 16; }

}  // namespace

TEST(Gdi, EveryFormatReachesEveryDesktopInItsColors) {
  struct Format {
    int bits;
    std::uint32_t masks[3];
  };
  const Format formats[] = {{4, {}},
                            {8, {}},
                            {16, {}},
                            {16, {0xF800, 0x07E0, 0x001F}},
                            {16, {0x007C, 0xE003, 0x1F00}},  // bytes the other way round
                            {24, {}},
                            {32, {}},
                            {32, {0xFF00, 0xFF0000, 0xFF000000}},
                            {32, {0xFF, 0xFF00, 0xFF0000}}};
  // These belong to the fixed system colours of Windows, so a desktop of 8 bits can show them
  // without loss as well.
  const COLORREF colors[] = {0, RGB(128, 0, 0), RGB(0, 255, 0), RGB(255, 255, 255), RGB(0, 0, 128)};
  for (const int depth : {8, 16, 24, 32}) {
    desktop::setMode({64, 16, depth});
    for (const Format& format : formats) {
      BITMAPINFO info = Picture::info(5, -3, format.bits);
      if (format.masks[0]) {
        info.bmiHeader.biCompression = BI_BITFIELDS;
        std::copy_n(format.masks, 3, info.bmiMasks);
      } else if (format.bits <= 8) {
        for (int i = 0; i < 5; ++i) {
          const std::uint32_t color = seen(colors[i]);
          // The table is filled from its end, so that a colour's index differs from its place in
          // the list and a mixed-up index would show. The bytes go in as blue, green, red.
          info.bmiColors[15 - i] = {std::uint8_t(color), std::uint8_t(color >> 8),
                                    std::uint8_t(color >> 16), 0};
        }
      }
      Picture source(info);
      const ScreenContext shown;
      for (int i = 0; i < 5; ++i) SetPixel(source.context, i, 1, colors[i]);
      // Row 1 of the source lands on row 2 + 1 = 3 of the desktop, the row compared below.
      ASSERT_TRUE(BitBlt(shown, 7, 2, 5, 3, source.context, 0, 0, SRCCOPY));
      const desktop::Image image = desktop::picture();
      // With 16 bits on either side only the upper five bits of a channel are sure to survive, so
      // only these are compared.
      const std::uint32_t kept = depth == 16 || format.bits == 16 ? 0xF8F8F8 : 0xFFFFFF;
      for (int i = 0; i < 5; ++i)
        EXPECT_EQ(image.at(7 + i, 3) & kept, seen(colors[i]) & kept)
            << depth << " bits from " << format.bits << ", masks " << std::hex << format.masks[0];
    }
  }
  // Back to the default mode, for the desktop is shared with the tests that follow.
  desktop::setMode({});
}

TEST(Gdi, AllRasterOperationsFollowTheirTruthTables) {
  // Between them these values hold all eight combinations of pattern, source and destination bits;
  // the byte CC, AA, F0 alone has each of them once. The pattern's top byte is 0 because a brush
  // colour has none.
  const std::uint32_t pattern = 0x00F0CC55, source = 0x0F33AA0F, destination = 0x3355F0FF;
  Picture from(1, 1, 32), to(1, 1, 32);
  from.pixels()[0] = source;
  const HBRUSH brush = CreateSolidBrush(RGB(0xF0, 0xCC, 0x55));
  const HGDIOBJ before = SelectObject(to.context, brush);
  for (std::uint32_t code = 0; code < 256; ++code) {
    std::uint32_t expected = 0;
    for (int bit = 0; bit < 32; ++bit) {
      // The three bits form the number of a row in the truth table, and bit row of code is the
      // result. For 0xCC the rows 2, 3, 6 and 7 give 1, exactly those with the source bit set,
      // which makes it a plain copy.
      const unsigned row =
          (pattern >> bit & 1) << 2 | (source >> bit & 1) << 1 | (destination >> bit & 1);
      expected |= (code >> row & 1) << bit;
    }
    to.pixels()[0] = destination;
    // The table's number sits in bits 16 to 23 of a raster operation.
    ASSERT_TRUE(BitBlt(to.context, 0, 0, 1, 1, from.context, 0, 0, code << 16));
    EXPECT_EQ(to.pixels()[0], expected) << std::hex << code;
  }
  SelectObject(to.context, before);
  DeleteObject(brush);
}

TEST(Gdi, OverlappingCopiesReadBeforeTheyWrite) {
  constexpr int side = 8;
  for (const int bits : {8, 32})
    for (const POINT by : {POINT{2, 0}, {-2, 0}, {0, 3}, {0, -3}, {1, 1}, {-1, -1}}) {
      Picture picture(side, side, bits);
      // Values from 1 to 64, each different and small enough for a byte, so a pixel tells where it
      // came from. Rows of 8 bytes need no padding, so the same index serves both depths.
      const auto value = [](int x, int y) { return static_cast<std::uint32_t>(y * side + x + 1); };
      for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
          const int place = y * side + x;
          if (bits == 8)
            static_cast<std::uint8_t*>(picture.bits)[place] = std::uint8_t(value(x, y));
          else
            picture.pixels()[place] = value(x, y);
        }
      const RECT clip{1, 1, side, side};
      ASSERT_TRUE(ScrollDC(picture.context, by.x, by.y, nullptr, &clip, nullptr, nullptr));
      for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
          const int fromX = x - by.x, fromY = y - by.y, place = y * side + x;
          // A pixel changes only if both it and its origin lie inside the clip, which leaves out
          // row 0 and column 0. Moved by 2 to the right, x = 3 takes the value of x = 1, while x =
          // 2 would need x = 0 and keeps its own.
          const bool moved =
              x > 0 && y > 0 && fromX > 0 && fromX < side && fromY > 0 && fromY < side;
          const std::uint32_t now =
              bits == 8 ? static_cast<std::uint8_t*>(picture.bits)[place] : picture.pixels()[place];
          EXPECT_EQ(now, moved ? value(fromX, fromY) : value(x, y)) << x << " " << y;
        }
    }
}

TEST(Gdi, StretchingRepeatsLeavesOutAndMirrors) {
  Picture from(4, 1, 32), to(8, 1, 32);
  std::iota(from.pixels(), from.pixels() + 4, 1);
  const auto stretch = [&](int x, int width, int sourceX, int sourceWidth) {
    // Zeros mark the pixels that a stretch has not touched, as the source holds 1 to 4.
    std::fill_n(to.pixels(), 8, 0);
    StretchBlt(to.context, x, 0, width, 1, from.context, sourceX, 0, sourceWidth, 1, SRCCOPY);
    return std::vector<int>(to.pixels(), to.pixels() + 8);
  };
  using Row = std::vector<int>;
  EXPECT_EQ(stretch(0, 8, 0, 4), (Row{1, 1, 2, 2, 3, 3, 4, 4}));
  // Shrinking to half keeps the second pixel of each pair.
  EXPECT_EQ(stretch(1, 2, 0, 4), (Row{0, 2, 4, 0, 0, 0, 0, 0}));
  // A negative width runs to the left from x = 3 and so mirrors the row.
  EXPECT_EQ(stretch(3, -4, 0, 4), (Row{4, 3, 2, 1, 0, 0, 0, 0}));
  EXPECT_EQ(stretch(-4, 8, 0, 4), (Row{3, 3, 4, 4, 0, 0, 0, 0}));  // cut at the edge
  EXPECT_EQ(stretch(0, 8, 2, 4), (Row{3, 3, 4, 4, 0, 0, 0, 0}));   // where the source ends
}

TEST(Gdi, BottomUpPicturesShowTheRightWayUp) {
  BITMAPINFO info = Picture::info(1, 4, 32);
  const std::uint32_t rows[] = {4, 3, 2, 1};  // in memory, the lowest row first
  Picture to(1, 6, 32);
  // The positive height in info makes the first value in memory the lowest row. Drawn from y = 1
  // the rows read 1, 2, 3, 4, and the result counts the lines.
  EXPECT_EQ(StretchDIBits(to.context, 0, 1, 1, 4, 0, 0, 1, 4, rows, &info, 0, SRCCOPY), 4);
  EXPECT_EQ(std::vector<int>(to.pixels(), to.pixels() + 6), (std::vector<int>{0, 1, 2, 3, 4, 0}));
  std::fill_n(to.pixels(), 6, 0);
  EXPECT_EQ(SetDIBitsToDevice(to.context, 0, 0, 1, 4, 0, 0, 2, 2, rows + 2, &info, 0), 2);
  EXPECT_EQ(std::vector<int>(to.pixels(), to.pixels() + 6), (std::vector<int>{1, 2, 0, 0, 0, 0}));
}

TEST(Gdi, HeadersThatMakeNoSenseAreRefused) {
  // Starts out non-null, so that the first refusal has to clear it.
  void* bits = &bits;
  // In turn: no width, no height, an unknown depth, a size that overflows when multiplied out, and
  // a negative width, which has no meaning as a negative height does.
  for (const BITMAPINFO& info :
       {Picture::info(0, 4, 32), Picture::info(4, 0, 32), Picture::info(4, 4, 7),
        Picture::info(0x7FFFFFFF, 0x7FFFFFFF, 32), Picture::info(-4, 4, 32)}) {
    EXPECT_EQ(CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &bits, nullptr, 0), nullptr);
    EXPECT_EQ(bits, nullptr);
  }
}

TEST(Gdi, StaleAndStockHandlesAreSafe) {
  const HGDIOBJ white = GetStockObject(WHITE_BRUSH);
  // Deleting a stock object reports success but leaves it usable, as the selections below show. An
  // ordinary brush can be deleted only once.
  EXPECT_TRUE(DeleteObject(white));
  const HBRUSH brush = CreateSolidBrush(0);
  EXPECT_TRUE(DeleteObject(brush));
  EXPECT_FALSE(DeleteObject(brush));
  const ScreenContext shown;
  EXPECT_EQ(SelectObject(shown, brush), nullptr);
  // A fresh context already holds the white brush, so selecting it returns the same handle. The
  // refused selection before has not changed that.
  EXPECT_EQ(SelectObject(shown, white), white);
  EXPECT_EQ(SelectObject(shown, GetStockObject(BLACK_BRUSH)), white);
}

TEST(Gdi, LinesLeaveOutTheirEndAndInvertTwiceToNothing) {
  Picture picture(9, 9, 32);
  SetROP2(picture.context, R2_XORPEN);
  const HPEN pen = CreatePen(PS_SOLID, 1, RGB(255, 255, 255));
  const HGDIOBJ before = SelectObject(picture.context, pen);
  // Ends in several directions, both straight and slanted. The line to (0, 1) goes 4 across and 3
  // up and so has 4 pixels, the longer of the two distances.
  for (const POINT end : {POINT{8, 4}, {0, 4}, {4, 0}, {4, 8}, {8, 8}, {0, 1}, {7, 0}}) {
    const auto draw = [&] {
      MoveToEx(picture.context, 4, 4, nullptr);
      LineTo(picture.context, end.x, end.y);
      return std::count(picture.pixels(), picture.pixels() + 81, 0xFFFFFFu);
    };
    EXPECT_EQ(draw(), std::max(std::abs(end.x - 4), std::abs(end.y - 4)));
    EXPECT_EQ(picture.pixels()[4 * 9 + 4], 0xFFFFFFu);
    EXPECT_EQ(picture.pixels()[end.y * 9 + end.x], 0u);
    // The same line drawn again with the XOR pen turns each of its pixels back, which also leaves
    // the picture black for the next end.
    EXPECT_EQ(draw(), 0);
  }
  SelectObject(picture.context, before);
  DeleteObject(pen);
}

TEST(Gdi, RealisedColorsShowOnAnEightBitDesktopOnly) {
  LOGPALETTE wanted{0x300, 256, {}};
  // Entry i has red i, green 7 and blue 255 - i, so each colour gives away its index: entry 100 is
  // 0x64, 0x07, 0x9B.
  for (unsigned i = 0; i < 256; ++i)
    wanted.palPalEntry[i] = {std::uint8_t(i), 7, std::uint8_t(255 - i), PC_NOCOLLAPSE};
  const HPALETTE palette = CreatePalette(&wanted);
  for (const int depth : {8, 32}) {
    desktop::setMode({32, 4, depth});
    const ScreenContext shown;
    const HPALETTE before = SelectPalette(shown, palette, false);
    RealizePalette(shown);
    PALETTEENTRY entries[256]{};
    // Only a desktop of 8 bits has a system palette to report; with 32 bits the call yields 0
    // entries.
    EXPECT_EQ(GetSystemPaletteEntries(shown, 0, 256, entries), depth == 8 ? 256u : 0u);
    const RECT all{0, 0, 32, 4};
    const HBRUSH brush = CreateSolidBrush(PALETTEINDEX(100));
    FillRect(shown, &all, brush);
    EXPECT_EQ(desktop::picture().at(3, 3), 0x64079Bu);
    if (depth == 8) {
      // The desktop's memory holds the index itself here, while picture() has looked up its
      // colour.
      EXPECT_EQ(desktop::memory()[0], 100);
      EXPECT_EQ(entries[100].peRed, 100);
      EXPECT_EQ(entries[255].peRed, 255);  // the system's own colours stay
      // The wanted entry 255 would have green 7, so this tells it from the system's white. Red is
      // 255 in both.
      EXPECT_EQ(entries[255].peGreen, 255);
    }
    DeleteObject(brush);
    // The palette has to leave the context before it is deleted after the loop.
    EXPECT_EQ(SelectPalette(shown, before, true), palette);
  }
  DeleteObject(palette);
  desktop::setMode({});
}
