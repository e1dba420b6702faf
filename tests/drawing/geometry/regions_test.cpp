/*
 * Checks region operations against a plain model, a bitset with one bit for each pixel of a small
 * field. Random sets go through a bitmap into a region, the operation runs on the region and the
 * same operation on the bits, and a reader that decodes the region's record by itself turns the
 * result back into bits. Further tests use fixed rectangles for the limits of the plane, for
 * errors and for shortened blocks. Region owns its handle, while Pixels is an ordinary value that
 * can be copied and compared.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <bitset>
#include <cmath>
#include <random>
#include <vector>

using namespace lumenfold;

namespace {

constexpr int side = 40;
// Starts above and left of the origin, so that negative coordinates are tried as well.
constexpr Rectangle field{-7, -13, side - 7, side - 13};

/// A set of the field's pixels, one bit each.
struct Pixels {
  std::bitset<side * side> bits;

  // Row by row from the field's corner: (0, 0) is at 7 * 40 + 13 = 293. The caller must know that
  // the pixel is inside, since (-7, 27) would give 40, the place of (-6, -13).
  static int place(int v, int h) { return (v - field.top) * side + h - field.left; }
  static bool isInside(int v, int h) {
    return v >= field.top && v < field.bottom && h >= field.left && h < field.right;
  }
  bool has(int v, int h) const { return isInside(v, h) && bits[place(v, h)]; }

  template <typename Condition>
  static Pixels where(Condition chooses) {
    Pixels result;
    for (int v = field.top; v < field.bottom; ++v)
      for (int h = field.left; h < field.right; ++h) result.bits[place(v, h)] = chooses(v, h);
    return result;
  }
  friend bool operator==(const Pixels&, const Pixels&) = default;
};

// Owns one region handle, created before the body of whichever constructor runs. Copying is
// deleted because two destructors would dispose of the same handle. A const Region still lets
// calls change the record, as just the handle itself is const.
struct Region {
  ScanRegion** handle = NewEmptyRegion();

  Region() = default;
  explicit Region(const Rectangle& rect) { SetRegionToRect(handle, &rect); }
  explicit Region(const Pixels& pixels) {
    // Forty pixels fill five bytes; the sixth pads the row.
    constexpr int rowBytes = 6;
    std::uint8_t bytes[side * rowBytes] = {};
    for (int v = 0; v < side; ++v)
      for (int h = 0; h < side; ++h)
        if (pixels.bits[v * side + h]) bytes[v * rowBytes + h / 8] |= 0x80 >> h % 8;
    const BitmapRecord bitmap{bytes, rowBytes, field};
    EXPECT_EQ(BitmapToRegion(handle, &bitmap), noError);
  }
  ~Region() { DisposeRegionHandle(handle); }
  Region(const Region&) = delete;
  operator ScanRegion**() const { return handle; }

  const Rectangle& box() const { return (*handle)->box; }
};

/// Reads the record itself: the parity of the changes above and left of each pixel.
Pixels pixelsOf(ScanRegion** region) {
  const Rectangle& box = (*region)->box;
  if ((*region)->size == rectangularRegionSize) {
    return Pixels::where([&box](int v, int h) {
      return v >= box.top && v < box.bottom && h >= box.left && h < box.right;
    });
  }
  // A line is a row number, the h places where something changes, and an end mark; one more end
  // mark closes the list. A change at (row, h) flips what lies below and to the right. With 2 and
  // 5 in rows 0 and 3, pixel (1, 3) is flipped once and is in, (1, 6) twice and is out, and (4, 3)
  // twice and is out.
  Pixels result;
  const std::int16_t* word = (*region)->lines;
  while (*word != endOfScanLine) {
    const int row = *word++;
    for (; *word != endOfScanLine; ++word)
      for (int v = row; v < field.bottom; ++v)
        for (int h = *word; h < field.right; ++h)
          if (Pixels::isInside(v, h)) result.bits.flip(Pixels::place(v, h));
    ++word;
  }
  ++word;
  // Ten bytes come before the words, and the closing mark counts, so a record with slack at its
  // end fails here.
  EXPECT_EQ((*region)->size, 10 + 2 * (word - (*region)->lines));
  return result;
}

/// Rectangles, and sets of every density.
class RandomPixels {
 public:
  Pixels operator()() {
    const auto from = [this](int count) { return static_cast<int>(random_() % count); };
    // Kind 0 is empty, 1 is the full field, and 2 and 3 are a rectangle cut off at the field's
    // edge. Kinds 4 and 5 flip a pixel of that rectangle with a chance of 4 or 5 in 40, which
    // gives ragged regions.
    const int kind = from(6);
    if (kind == 0) return {};
    const int top = field.top + from(side), left = field.left + from(side);
    const int height = 1 + from(side), width = 1 + from(side);
    if (kind == 1) return Pixels::where([](int, int) { return true; });
    return Pixels::where([&](int v, int h) {
      const bool inside = v >= top && v < top + height && h >= left && h < left + width;
      return kind < 4 ? inside : inside != (from(40) < kind);
    });
  }

 private:
  // The fixed seed gives each test the same sets in every run, so a failure can be repeated.
  std::mt19937 random_{1};
};

}  // namespace

TEST(Regions, HoldTheirBitmapsPixels) {
  RandomPixels random;
  for (int i = 0; i < 60; ++i) {
    const Pixels pixels = random();
    const Region region(pixels);
    EXPECT_EQ(pixelsOf(region), pixels);
    EXPECT_EQ(RegionIsEmpty(region), pixels.bits.none());
    EXPECT_EQ(Pixels::where([&](int v, int h) {
                return PointInRegion({static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)},
                                     region);
              }),
              pixels);
    // For i below 20 the top equals the bottom, and from 29 to 39 the bottom lies above the top.
    // Such rectangles must meet nothing, even where the region has pixels.
    const Rectangle rect{static_cast<std::int16_t>(i % 20), -5, static_cast<std::int16_t>(i % 29),
                         static_cast<std::int16_t>(i % 7)};
    const Pixels within = Pixels::where([&](int v, int h) {
      return pixels.has(v, h) && v >= rect.top && v < rect.bottom && h >= rect.left &&
             h < rect.right;
    });
    EXPECT_EQ(RectIntersectsRegion(&rect, region), within.bits.any());
  }
}

TEST(Regions, CombineLikeSetsOfPixels) {
  RandomPixels random;
  for (int i = 0; i < 400; ++i) {
    const Pixels a = random(), b = random();
    const Region regionA(a), regionB(b), result;
    const struct {
      void (*combine)(ScanRegion**, ScanRegion**, ScanRegion**);
      std::bitset<side * side> expected;
    } operations[] = {{IntersectRegions, a.bits & b.bits},
                      {UnionRegions, a.bits | b.bits},
                      {SubtractRegions, a.bits & ~b.bits},
                      {XorRegions, a.bits ^ b.bits}};
    for (const auto& [combine, expected] : operations) {
      combine(regionA, regionB, result);
      ASSERT_EQ(pixelsOf(result).bits, expected);
      // The same pixels have the same record, whatever they were made from.
      if (expected.any()) {
        EXPECT_TRUE(RegionsEqual(result, Region(Pixels{expected})));
      }
      // The result is also an operand here, so the operation must not overwrite what it has yet to
      // read. A fresh copy is made for each operation because the last one replaced it.
      const Region inPlace(b);
      combine(regionA, inPlace, inPlace);
      EXPECT_EQ(pixelsOf(inPlace).bits, expected);
    }
  }
}

TEST(Regions, MoveAndInsetOnAllSides) {
  RandomPixels random;
  for (int i = 0; i < 100; ++i) {
    const Pixels pixels = random();
    const Region moved(pixels);
    // The cycles of 9 and 5 have no common factor, so all 45 pairs from (-4, -2) to (4, 2) come up
    // within 100 rounds.
    const auto dh = static_cast<std::int16_t>(i % 9 - 4), dv = static_cast<std::int16_t>(i % 5 - 2);
    OffsetRegion(moved, dh, dv);
    EXPECT_EQ(pixelsOf(moved),
              Pixels::where([&](int v, int h) { return pixels.has(v - dv, h - dh); }));

    // Along rows first: a pixel stays when all others that near are there, or comes when one is.
    const auto along = [](int distance, auto has) {
      // Distance 2 asks for all five pixels from -2 to 2, distance -2 for at least one of them,
      // and 0 for the pixel itself.
      int found = 0;
      const int reach = std::abs(distance);
      for (int step = -reach; step <= reach; ++step) found += has(step);
      return distance > 0 ? found == 2 * reach + 1 : found > 0;
    };
    const Region inset(pixels);
    InsetRegion(inset, dh, dv);
    // The order matters when one direction grows and the other shrinks. Take pixels (0, 0), (1, 1)
    // and (2, 0) with dh = -1 and dv = 1: growing along rows first keeps (1, 0), while shrinking
    // down columns first would leave nothing.
    EXPECT_EQ(pixelsOf(inset), Pixels::where([&](int v, int h) {
                return along(dv, [&](int down) {
                  return along(dh, [&](int right) { return pixels.has(v + down, h + right); });
                });
              }));
  }
}

TEST(Regions, RectanglesStaySmall) {
  const Region region(Rectangle{10, 10, 20, 20});
  InsetRegion(region, -2, -2);
  EXPECT_EQ(region.box(), (Rectangle{8, 8, 22, 22}));
  // The box is 14 wide, so 7 from both sides leaves no width. An empty region has the zero box,
  // wherever it was before.
  InsetRegion(region, 7, 7);
  EXPECT_EQ(region.box(), Rectangle{});
  SetRegionToRectCoordinates(region, 5, 1, 5, 9);
  EXPECT_EQ(region.box(), Rectangle{});

  const Region upper(Rectangle{0, 0, 10, 10}), lower(Rectangle{10, 0, 20, 10}), both;
  UnionRegions(upper, lower, both);
  EXPECT_EQ((*both)->size, rectangularRegionSize);
  EXPECT_EQ(both.box(), (Rectangle{0, 0, 20, 10}));

  const Region wide(wideOpenRectangle);
  UnionRegions(both, wide, both);
  EXPECT_EQ(both.box(), wideOpenRectangle);
  SubtractRegions(wide, upper, both);
  // With a hole in it the region is no longer a plain rectangle, and then its right and bottom
  // edges go no further than 32766.
  EXPECT_EQ(both.box(), (Rectangle{-32767, -32767, 32766, 32766}));
  EXPECT_FALSE(PointInRegion({5, 5}, both));
}

TEST(Regions, EndWithThePlane) {
  const Region wide(wideOpenRectangle);
  OffsetRegion(wide, 100, -100);
  InsetRegion(wide, -1, -1);
  EXPECT_EQ(wide.box(), wideOpenRectangle);
  const Region rectangle(Rectangle{0, 0, 100, 32000});
  // The right edge would be at 64000 and is held at 32767; the left edge moves the full distance.
  OffsetRegion(rectangle, 32000, 0);
  EXPECT_EQ(rectangle.box(), (Rectangle{0, 32000, 100, 32767}));

  // An L whose foot leaves the plane
  const Region standing(Rectangle{0, 0, 30, 10}), foot(Rectangle{20, 0, 30, 30}), both;
  UnionRegions(standing, foot, both);
  OffsetRegion(both, 32750, 32740);
  EXPECT_EQ(both.box(), (Rectangle{32740, 32750, 32766, 32766}));
  // Moved back, the three points are (5, 5) in the upright, (5, 12) beside it and (22, 12) in the
  // foot. The shape has to survive the cut, not just its box.
  EXPECT_TRUE(PointInRegion({32745, 32755}, both));
  EXPECT_FALSE(PointInRegion({32745, 32762}, both));
  EXPECT_TRUE(PointInRegion({32762, 32762}, both));
  OffsetRegion(both, 100, 0);
  EXPECT_EQ(both.box(), Rectangle{});
}

TEST(Regions, MapBetweenRectangles) {
  const Pixels pixels = Pixels::where([](int v, int h) { return std::hypot(v - 9, h - 5) < 9; });
  const Region region(pixels);
  const Rectangle from{0, 0, 10, 10}, to{0, 0, 20, 30};
  MapRegionBetweenRects(region, &from, &to);
  for (std::int16_t v = -20; v < 60; ++v)
    for (std::int16_t h = -40; h < 90; ++h)
      ASSERT_EQ(
          PointInRegion({v, h}, region) != 0,
          pixels.has(static_cast<int>(std::floor(v / 2.0)), static_cast<int>(std::floor(h / 3.0))));
  MapRegionBetweenRects(region, &to, &from);
  EXPECT_EQ(pixelsOf(region), pixels);
}

TEST(Regions, RefuseWhatTheyCannotHold) {
  IntersectRegions(nullptr, nullptr, nullptr);
  EXPECT_EQ(GetDrawingError(), nullRegionError);
  EXPECT_TRUE(RegionIsEmpty(nullptr));
  EXPECT_FALSE(PointInRegion({0, 0}, nullptr));

  // Single pixels, 128 in every other row: each row changes everywhere against the one above.
  std::vector<std::uint8_t> dots(256 * 32), stripes(dots.size(), 0x55), bars(dots.size());
  for (std::size_t i = 0; i < dots.size(); ++i)
    if (i / 32 % 2) {
      dots[i] = 0x55;
      bars[i] = 0xFF;
    }
  const auto imageOf = [](std::vector<std::uint8_t>& bytes) {
    return BitmapRecord{bytes.data(), 32, {0, 0, 256, 256}};
  };
  const Region region(Rectangle{0, 0, 5, 5}), striped, barred;
  const BitmapRecord dotted = imageOf(dots), stripe = imageOf(stripes), bar = imageOf(bars);
  EXPECT_EQ(BitmapToRegion(region, &dotted), regionTooComplexError);
  // A failure empties the destination instead of leaving the old rectangle in it.
  EXPECT_EQ(region.box(), Rectangle{});
  EXPECT_EQ(BitmapToRegion(striped, &stripe), noError);
  EXPECT_EQ(BitmapToRegion(barred, &bar), noError);
  IntersectRegions(striped, barred, region);
  EXPECT_EQ(GetDrawingError(), regionTooComplexError);
  EXPECT_TRUE(RegionIsEmpty(region));
  EXPECT_FALSE(RegionIsEmpty(striped));

  PixelMap deep{};
  deep.rowBytes = pixelMapFlag | 8;
  deep.pixelSize = 8;
  EXPECT_EQ(BitmapToRegion(region, &deep), notOneBitError);
}

TEST(Regions, AreReadNoFurtherThanTheirBlocks) {
  const Region region(Pixels::where([](int v, int h) { return (v + h) % 3 == 0; })), result;
  const Region whole(Rectangle{0, 0, 9, 9});
  // Cuts the block to 60 bytes while the record inside still claims its former size. The copy has
  // to go by the block. The calls after it have no expected result: they are there to read no
  // further than the block, which a memory checker can confirm.
  ResizeHandle(asHandle(region.handle), 60);
  CopyRegion(region, result);
  EXPECT_EQ((*result)->size, 60);
  UnionRegions(region, whole, result);
  SubtractRegions(whole, region, result);
  InsetRegion(region, 1, 1);
  PointInRegion({20, 5}, region);
}
