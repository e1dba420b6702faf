/*
 * Checks rectangle sums, recordings of regions and polygons, the port's drawing procedures and the
 * area fills against values written out or calculated in the tests. The fixture makes a one-bit
 * port over its own bytes current, and the frames and lines drawn there between a start and a stop
 * call become a region or a polygon. The fills run on a ring, first as plain bits and then in
 * offscreen worlds of four depths, where a matching procedure can let them through.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <cmath>
#include <cstring>
#include <string>
#include <vector>

using namespace lumenfold;

namespace {

/// A one-bit port of its own over 32 x 16 pixels, white at first.
class Shapes : public testing::Test {
 protected:
  // The old port is asked for before InitializeDrawingPort, which makes port_ the current one that
  // SetPortBitmap then works on.
  Shapes() {
    GetCurrentPort(&before_);
    InitializeDrawingPort(&port_);
    bitmap_ = {pixels_, 4, {0, 0, 16, 32}};
    SetPortBitmap(&bitmap_);
    SetRegionToRect(port_.visibleRegion, &bitmap_.bounds);
  }
  ~Shapes() override {
    ReleaseDrawingPort(&port_);
    SetCurrentPort(before_);
  }

  bool has(int h, int v) const { return pixels_[v * 4 + h / 8] & 0x80 >> h % 8; }

  DrawingPort port_{};
  std::uint8_t pixels_[64] = {};
  BitmapRecord bitmap_;

 private:
  DrawingPort* before_;
};

// Ties a region handle to a scope. A copy would dispose of the same handle again, so hand it on by
// reference or as the handle it converts to.
struct Region {
  ScanRegion** handle = NewEmptyRegion();
  ~Region() { DisposeRegionHandle(handle); }
  operator ScanRegion**() const { return handle; }
};

/// Which rows of a region have which columns, as text: "0:[2,4) 1:[0,6)".
std::string spansOf(ScanRegion** region) {
  std::string text;
  const Rectangle box = (*region)->box;
  for (std::int16_t v = box.top; v < box.bottom; ++v) {
    text += std::to_string(v) + ":";
    bool was = false;
    // Runs up to box.right itself, which is outside the region, so a span that ends at the edge is
    // closed too.
    for (std::int16_t h = box.left; h <= box.right; ++h) {
      const bool is = PointInRegion({v, h}, region);
      if (is != was) text += (is ? "[" : ",") + std::to_string(h) + (is ? "" : ")");
      was = is;
    }
    text += " ";
  }
  return text;
}

}  // namespace

TEST(Rectangles, HaveTheirArithmetic) {
  const Rectangle a{0, 0, 10, 10};
  // Rectangles are written top, left, bottom, right and points v before h. In the first case the
  // common part takes the larger of the tops and lefts and the smaller of the bottoms and rights:
  // 5, 5, 10, 8.
  const struct {
    Rectangle b, common, united;
  } cases[] = {
      {{5, 5, 20, 8}, {5, 5, 10, 8}, {0, 0, 20, 10}},
      {{0, 10, 10, 20}, {}, {0, 0, 10, 20}},    // they only touch
      {{-5, 30, -5, 40}, {}, {-5, 0, 10, 40}},  // an empty one has a place all the same
  };
  for (const auto& [b, common, united] : cases) {
    Rectangle out{1, 1, 1, 1};
    EXPECT_EQ(IntersectRectangles(&a, &b, &out), !RectangleIsEmpty(&common));
    EXPECT_EQ(out, common);
    UnionRectangles(&a, &b, &out);
    EXPECT_EQ(out, united);
  }
  EXPECT_TRUE(PointInRectangle({9, 0}, &a));
  EXPECT_FALSE(PointInRectangle({10, 0}, &a));
  EXPECT_FALSE(PointInRectangle({0, 10}, &a));
  Rectangle r;
  SetRectangle(&r, 1, 2, 3, 4);
  OffsetRectangle(&r, 10, 20);
  InsetRectangle(&r, -1, -2);
  // Left, top, right, bottom go from 1, 2, 3, 4 to 11, 22, 13, 24 by the offset; the negative
  // inset then widens them to 10, 20, 14, 26.
  EXPECT_EQ(r, (Rectangle{20, 10, 26, 14}));
  PointsToRectangle({5, 1}, {2, 9}, &r);
  EXPECT_EQ(r, (Rectangle{2, 1, 5, 9}));
  PointVH p{1, 2};
  AddPoint({10, 20}, &p);
  SubtractPoint({1, 1}, &p);
  EXPECT_TRUE(PointsEqual(p, {10, 21}));
}

// ---- Recordings --------------------------------------------------------------------------------

TEST_F(Shapes, BecomeARegion) {
  const Region region;
  const Rectangle oval{0, 0, 4, 4}, rounded{0, 0, 6, 10}, rect{2, 2, 5, 5};

  StartRegionRecording();
  EXPECT_EQ(port_.penVisibility, -1);
  FrameOvalShape(&oval);
  StopRegionRecording(region);
  EXPECT_EQ(port_.penVisibility, 0);
  EXPECT_EQ(spansOf(region), "0:[1,3) 1:[0,4) 2:[0,4) 3:[1,3) ");

  StartRegionRecording();
  FrameRoundRectangle(&rounded, 4, 4);
  PaintRectangle(&rect);  // only frames count
  StopRegionRecording(region);
  EXPECT_EQ(spansOf(region), "0:[1,9) 1:[0,10) 2:[0,10) 3:[0,10) 4:[0,10) 5:[1,9) ");

  StartRegionRecording();  // a rectangle and a triangle that cuts into it
  FrameRectangle(&rect);
  MovePenTo(0, 0);
  DrawLineTo(4, 4);
  DrawLineTo(0, 4);
  DrawLineTo(0, 0);
  StopRegionRecording(region);
  // Points inside both outlines drop out: row 2 has [0,3) from the triangle and [2,5) from the
  // rectangle, so column 2 is missing.
  EXPECT_EQ(spansOf(region), "0:[0,1) 1:[0,2) 2:[0,2)[3,5) 3:[0,2)[4,5) 4:[2,5) ");

  StartRegionRecording();
  FrameRectangle(&rect);
  FrameRectangle(&rect);
  StopRegionRecording(region);
  // The second frame undoes the first by the same rule.
  EXPECT_TRUE(RegionIsEmpty(region));

  StartRegionRecording();  // an outline with an open end is closed on its last row
  MovePenTo(0, 0);
  DrawLineTo(6, 3);
  DrawLineTo(6, 9);
  StopRegionRecording(region);
  UnionRegions(region, region, region);
  EXPECT_FALSE(PointInRegion({9, 3}, region));
}

TEST_F(Shapes, StopRecordingARegionThatGrowsTooLarge) {
  const Region region;
  StartRegionRecording();
  // Squares along a diagonal share no pixel, so each one adds to the recording until it is too
  // large.
  for (std::int16_t i = 0; i < 2100; ++i) {
    const Rectangle rect{i, i, static_cast<std::int16_t>(i + 1), static_cast<std::int16_t>(i + 1)};
    FrameRectangle(&rect);
  }
  EXPECT_EQ(GetDrawingError(), regionRecordingError);
  StopRegionRecording(region);
  EXPECT_EQ(GetDrawingError(), regionRecordingError);
  EXPECT_TRUE(RegionIsEmpty(region));
  EXPECT_EQ(port_.penVisibility, 0);
}

TEST_F(Shapes, BecomeAPolygon) {
  Polygon** const polygon = OpenPolygon();
  MovePenTo(3, 1);
  for (std::int16_t i = 0; i < 100; ++i) DrawLineTo(i, static_cast<std::int16_t>(50 - i));
  ClosePolygon();
  EXPECT_EQ((*polygon)->size, 10 + 4 * 101);
  EXPECT_EQ(GetHandleLength(asHandle(polygon)), (*polygon)->size);
  // The lines run from (0, 50) to (99, -49), h first, and the box reaches exactly to the outermost
  // points.
  EXPECT_EQ((*polygon)->box, (Rectangle{-49, 0, 50, 99}));
  EXPECT_EQ((*polygon)->points[0], (PointVH{1, 3}));
  EXPECT_EQ((*polygon)->points[100], (PointVH{-49, 99}));
  EXPECT_EQ(port_.penLocation, (PointVH{-49, 99}));

  OffsetPolygon(polygon, 1, 49);
  const Rectangle from{0, 0, 99, 100}, to{0, 0, 198, 50};
  // After the offset the last point is v 0, h 100. Mapping doubles v and halves h, which puts it
  // at h 50; the box's left edge goes from 1 to 0.5 and is rounded up to 1.
  MapPolygonBetweenRects(polygon, &from, &to);
  EXPECT_EQ((*polygon)->box, (Rectangle{0, 1, 198, 50}));
  EXPECT_EQ((*polygon)->points[100], (PointVH{0, 50}));
  DisposePolygon(polygon);
  OffsetPolygon(nullptr, 1, 1);
  EXPECT_EQ(GetDrawingError(), nullPolygonError);
}

// ---- Procedures --------------------------------------------------------------------------------

TEST_F(Shapes, GoThroughThePortsProcedures) {
  static std::vector<int> seen;
  DrawingProcRecord own{};  // what it leaves empty is drawn by the standard procedures
  own.arc = [](std::uint8_t verb, const Rectangle* rect, std::int16_t start, std::int16_t arc) {
    seen = {verb, rect->right, start, arc};
  };
  port_.procedures = &own;
  const Rectangle rect{0, 0, 8, 8};
  const BitPattern8 grey{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}};
  FillArcShape(&rect, 10, -20, &grey);
  // The verb and both angles arrive as the caller meant them, the negative one too.
  EXPECT_EQ(seen, (std::vector<int>{fillShape, 8, 10, -20}));
  EXPECT_EQ(port_.fillPattern, grey);
  InvertArcShape(&rect, 1, 2);
  EXPECT_EQ(seen, (std::vector<int>{invertShape, 8, 1, 2}));
  DrawLineTo(5, 6);
  EXPECT_EQ(port_.penLocation, (PointVH{6, 5}));
}

// ---- Areas -------------------------------------------------------------------------------------

namespace {

/// A ring with a gap of one diagonal step, which nothing passes.
std::vector<std::uint8_t> ring() {
  // A pixel belongs to the ring if its distance from (14, 7) is within 0.8 of 5: (17, 11) is at 5
  // and set, the centre is not.
  std::vector<std::uint8_t> bits(16 * 4);
  for (int v = 0; v < 16; ++v)
    for (int h = 0; h < 32; ++h)
      if (std::abs(std::hypot(h - 14, v - 7) - 5) < 0.8) bits[v * 4 + h / 8] |= 0x80 >> h % 8;
  return bits;
}
bool isSet(const std::vector<std::uint8_t>& bits, int h, int v) {
  return bits[v * 4 + h / 8] & 0x80 >> h % 8;
}

}  // namespace

TEST(AreaFills, StayWithinTheirOutline) {
  const std::vector<std::uint8_t> image = ring();
  std::vector<std::uint8_t> disc(image.size()), inside(image.size()), nothing(image.size(), 0xFF);
  ComputeMaskBits(image.data(), disc.data(), 4, 4, 16, 2);
  SeedFillBits(image.data(), inside.data(), 4, 4, 16, 2, 14, 7);
  // The seed is one column past the last, so nothing may be filled and the 0xFF bytes must be
  // cleared.
  SeedFillBits(image.data(), nothing.data(), 4, 4, 16, 2, 32, 7);
  for (int v = 0; v < 16; ++v) {
    for (int h = 0; h < 32; ++h) {
      // A distance below 5 takes in the ring's inner pixels too, which is why the check of the
      // fill leaves out the image.
      const bool within = std::hypot(h - 14, v - 7) < 5;
      EXPECT_EQ(isSet(disc, h, v), within || isSet(image, h, v));
      EXPECT_EQ(isSet(inside, h, v), within && !isSet(image, h, v));
    }
  }
  EXPECT_EQ(nothing, std::vector<std::uint8_t>(image.size()));
}

class AreaFillsByColour : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Depths, AreaFillsByColour, testing::Values(1, 8, 16, 32));

TEST_P(AreaFillsByColour, StayWithinTheirOutline) {
  const FourCharacterCode depth = GetParam();
  DrawingPort *before, *world = nullptr;
  GetCurrentPort(&before);
  const Rectangle bounds{0, 0, 16, 32};
  // On failure the test ends here, before the current port has changed.
  ASSERT_EQ(NewOffscreenWorld(&world, depth, &bounds, nullptr, nullptr, 0), noError);
  SetCurrentPort(world);
  const std::vector<std::uint8_t> image = ring();
  const RGBTriple black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};
  for (std::int16_t v = 0; v < 16; ++v)
    for (std::int16_t h = 0; h < 32; ++h) SetPixelColor(h, v, isSet(image, h, v) ? &black : &white);

  std::vector<std::uint8_t> disc(image.size()), inside(image.size());
  const BitmapRecord discMap{disc.data(), 4, bounds}, insideMap{inside.data(), 4, bounds};
  ComputeMaskColorBits(&world->bitmap, &discMap, &bounds, &bounds, &black, nullptr, 0);
  SeedFillColorBits(&world->bitmap, &insideMap, &bounds, &bounds, 14, 7, nullptr, 0);
  for (int v = 0; v < 16; ++v) {
    for (int h = 0; h < 32; ++h) {
      const bool within = std::hypot(h - 14, v - 7) < 5;
      EXPECT_EQ(isSet(disc, h, v), within || isSet(image, h, v)) << h << ' ' << v;
      EXPECT_EQ(isSet(inside, h, v), within && !isSet(image, h, v)) << h << ' ' << v;
    }
  }

  // A client that sees no colours but how bright they are lets the fill through.
  static Word given;
  // The static lives on through the runs for all four depths, so it is cleared each time.
  given = 0;
  const auto nothingStops = [](RGBTriple*, std::uint32_t* value) -> std::uint8_t {
    // The caller's 77 comes by way of the current device, whose referenceValue points to a
    // ColorMatchTarget during the fill.
    given = reinterpret_cast<ColorMatchTarget*>((*GetCurrentDevice())->referenceValue)->reference;
    *value = 0;
    return 1;
  };
  SeedFillColorBits(&world->bitmap, &insideMap, &bounds, &bounds, 14, 7, nothingStops, 77);
  EXPECT_EQ(inside, std::vector<std::uint8_t>(image.size(), 0xFF));
  EXPECT_EQ(given, 77);
  // The world must no longer be the current port when it is disposed of.
  SetCurrentPort(before);
  DisposeOffscreenWorld(world);
}
