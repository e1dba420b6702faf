/*
 * Draws shapes into small ports and compares the pixels with regions, with other ways of drawing
 * the same shape, or with sums done in the test. The fixture makes a one-bit port over its own
 * bytes current, so painted pixels can be read straight from memory, while frames and lines drawn
 * during a recording become a region or a polygon. Further tests follow lines across two screens,
 * colours while another device is current, and area fills inside a ring, both on plain bits and in
 * worlds of several depths.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "blit/family_table.h"
#include "support/plain_pixels.h"

using namespace lumenfold;

namespace {

/// A one-bit port of its own over 32 x 16 pixels, white at first.
class Shapes : public testing::Test {
 protected:
  // InitializeDrawingPort leaves port_ current, which SetPortBitmap relies on as it takes no port;
  // the old port must therefore be asked for first. Four bytes a row hold 32 pixels, and 16 rows
  // fill the 64 bytes. The visible region is cut to the bitmap, so nothing is drawn beyond them.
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

  // The shift binds before the &, and the leftmost pixel is the highest bit: (10, 3) is byte 13
  // under the mask 0x20.
  bool has(int h, int v) const { return pixels_[v * 4 + h / 8] & 0x80 >> h % 8; }

  DrawingPort port_{};
  std::uint8_t pixels_[64] = {};
  BitmapRecord bitmap_;

 private:
  DrawingPort* before_;
};

// Owns one region handle and disposes of it at the end of its scope. It must not be copied, as
// both copies would dispose of the same handle; the conversion lets it stand where a ScanRegion**
// is wanted.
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
    // Goes one column past the last, where no point is in the region, so that a span reaching the
    // right edge still gets its closing bracket.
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
  const struct {
    Rectangle b, common, united;
  } cases[] = {
      {{5, 5, 20, 8}, {5, 5, 10, 8}, {0, 0, 20, 10}},
      {{0, 10, 10, 20}, {}, {0, 0, 10, 20}},    // they only touch
      {{-5, 30, -5, 40}, {}, {-5, 0, 10, 40}},  // an empty one has a place all the same
  };
  for (const auto& [b, common, united] : cases) {
    // Starts with other values, so an empty intersection must really write zeros.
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
  // The pen is hidden while a recording runs, so frames are collected without marking the bitmap.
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

  const Rectangle swapped{0, 10, 6, 0};
  StartRegionRecording();
  FrameRoundRectangle(&swapped, 0, 0);
  StopRegionRecording(region);
  EXPECT_TRUE(RegionIsEmpty(region));

  StartRegionRecording();  // a rectangle and a triangle that cuts into it
  FrameRectangle(&rect);
  MovePenTo(0, 0);
  DrawLineTo(4, 4);
  DrawLineTo(0, 4);
  DrawLineTo(0, 0);
  StopRegionRecording(region);
  // Where two outlines overlap they cancel: in row 3 the triangle has [0,4) and the rectangle
  // [2,5), which leaves [0,2) and [4,5).
  EXPECT_EQ(spansOf(region), "0:[0,1) 1:[0,2) 2:[0,2)[3,5) 3:[0,2)[4,5) 4:[2,5) ");

  StartRegionRecording();
  FrameRectangle(&rect);
  FrameRectangle(&rect);
  StopRegionRecording(region);
  EXPECT_TRUE(RegionIsEmpty(region));

  StartRegionRecording();  // an outline with an open end is closed on its last row
  MovePenTo(0, 0);
  DrawLineTo(6, 3);
  DrawLineTo(6, 9);
  StopRegionRecording(region);
  // The region is both operands and the result here. Row 9 is the first one below the outline,
  // whose lowest point is at v 9, so a span left open would show there.
  UnionRegions(region, region, region);
  EXPECT_FALSE(PointInRegion({9, 3}, region));
}

TEST_F(Shapes, StopRecordingARegionThatGrowsTooLarge) {
  const Region region;
  StartRegionRecording();
  // The squares touch only at their corners, so none cancels another and the recording grows with
  // each one.
  for (std::int16_t i = 0; i < 2100; ++i) {
    const Rectangle rect{i, i, static_cast<std::int16_t>(i + 1), static_cast<std::int16_t>(i + 1)};
    FrameRectangle(&rect);
  }
  EXPECT_EQ(GetDrawingError(), regionRecordingError);
  StopRegionRecording(region);
  EXPECT_EQ(GetDrawingError(), regionRecordingError);
  // A recording that failed gives an empty region, not the part collected so far, and stopping it
  // still brings the pen back.
  EXPECT_TRUE(RegionIsEmpty(region));
  EXPECT_EQ(port_.penVisibility, 0);
}

TEST_F(Shapes, MayBeAsLargeAsThePlane) {
  const Region region;
  // The sides are 65535 long, more than a std::int16_t can hold. The oval is too much to record
  // yet can be painted, and the small port lies wholly inside it.
  const Rectangle plane{INT16_MIN, INT16_MIN, INT16_MAX, INT16_MAX};
  StartRegionRecording();
  FrameOvalShape(&plane);
  StopRegionRecording(region);
  EXPECT_EQ(GetDrawingError(), regionRecordingError);
  PaintOvalShape(&plane);
  EXPECT_EQ(std::ranges::count(pixels_, 0xFF), std::ssize(pixels_));
}

TEST_F(Shapes, BecomeAPolygon) {
  Polygon** const polygon = OpenPolygon();
  MovePenTo(3, 1);
  for (std::int16_t i = 0; i < 100; ++i) DrawLineTo(i, static_cast<std::int16_t>(50 - i));
  ClosePolygon();
  // Ten bytes come before the points and each point takes four: the start and 100 line ends make
  // 414.
  EXPECT_EQ((*polygon)->size, 10 + 4 * 101);
  EXPECT_EQ(GetHandleLength(asHandle(polygon)), (*polygon)->size);
  EXPECT_EQ((*polygon)->box, (Rectangle{-49, 0, 50, 99}));
  EXPECT_EQ((*polygon)->points[0], (PointVH{1, 3}));
  EXPECT_EQ((*polygon)->points[100], (PointVH{-49, 99}));
  EXPECT_EQ(port_.penLocation, (PointVH{-49, 99}));

  OffsetPolygon(polygon, 1, 49);
  const Rectangle from{0, 0, 99, 100}, to{0, 0, 198, 50};
  // The offset makes the box {0, 1, 99, 100}. Mapping doubles v and halves h: 99 becomes 198, 100
  // becomes 50, and the left edge's 0.5 is rounded up to 1.
  MapPolygonBetweenRects(polygon, &from, &to);
  EXPECT_EQ((*polygon)->box, (Rectangle{0, 1, 198, 50}));
  EXPECT_EQ((*polygon)->points[100], (PointVH{0, 50}));
  DisposePolygon(polygon);
  OffsetPolygon(nullptr, 1, 1);
  EXPECT_EQ(GetDrawingError(), nullPolygonError);
}

// Recordings belong to the port and not to the thread: a second thread first records in a world of
// its own, then adds a line to port_. The first thread waits in join meanwhile, so the two do not
// use port_ at once.
TEST_F(Shapes, AreRecordedForTheirOwnPortOnAnyThread) {
  const auto points = [](Polygon** polygon) {
    return std::vector<PointVH>((*polygon)->points,
                                (*polygon)->points + ((*polygon)->size - 10) / 4);
  };
  const Rectangle ours{0, 0, 4, 4}, theirs{2, 2, 9, 9};
  const Region region;
  StartRegionRecording();
  FrameRectangle(&ours);
  Polygon** const polygon = OpenPolygon();
  DrawLineTo(1, 1);
  std::thread([&] {
    {
      const plain::World world(1);
      const Region other;
      StartRegionRecording();
      Polygon** const line = OpenPolygon();
      DrawLineTo(5, 5);
      FrameRectangle(&theirs);
      ClosePolygon();
      StopRegionRecording(other);
      EXPECT_EQ(points(line), (std::vector<PointVH>{{0, 0}, {5, 5}}));
      EXPECT_EQ((*other)->box, theirs);
      DisposePolygon(line);
    }
    SetCurrentPort(&port_);
    // The pen of port_ is still at (1, 1), where the first thread left it, so this becomes the
    // polygon's third point.
    DrawLineTo(2, 2);
  }).join();
  ClosePolygon();
  StopRegionRecording(region);
  EXPECT_EQ(points(polygon), (std::vector<PointVH>{{0, 0}, {1, 1}, {2, 2}}));
  EXPECT_EQ((*region)->box, ours);
  DisposePolygon(polygon);
}

// ---- Procedures --------------------------------------------------------------------------------

TEST_F(Shapes, GoThroughThePortsProcedures) {
  // Static, since a lambda used as a plain function pointer cannot capture.
  static std::vector<int> seen;
  DrawingProcRecord own{};  // what it leaves empty is drawn by the standard procedures
  own.arc = [](std::uint8_t verb, const Rectangle* rect, std::int16_t start, std::int16_t arc) {
    seen = {verb, rect->right, start, arc};
  };
  port_.procedures = &own;
  const Rectangle rect{0, 0, 8, 8};
  const BitPattern8 grey{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}};
  FillArcShape(&rect, 10, -20, &grey);
  EXPECT_EQ(seen, (std::vector<int>{fillShape, 8, 10, -20}));
  EXPECT_EQ(port_.fillPattern, grey);
  InvertArcShape(&rect, 1, 2);
  EXPECT_EQ(seen, (std::vector<int>{invertShape, 8, 1, 2}));
  // own has no line procedure, so the standard one runs, and the pen still ends at h 5, v 6.
  DrawLineTo(5, 6);
  EXPECT_EQ(port_.penLocation, (PointVH{6, 5}));
}

// ---- Pixels ------------------------------------------------------------------------------------

namespace {

// Calls one of the four functions it is given, so a kind yields the same shape whether framed or
// painted. Kind 2 has a corner size of 40, more than either side of the 14 by 27 rectangle; kinds
// 4 and 5 pass 0 and 1.
void drawShape(int kind, void (*rectangle)(const Rectangle*), void (*oval)(const Rectangle*),
               void (*rounded)(const Rectangle*, std::int16_t, std::int16_t),
               void (*polygon)(Polygon**), Polygon** star) {
  const Rectangle rect{1, 3, 15, 30};
  if (kind == 0) rectangle(&rect);
  if (kind == 1) oval(&rect);
  if (kind == 2) rounded(&rect, 9, 40);
  if (kind == 3) polygon(star);
  if (kind >= 4) rounded(&rect, 9, static_cast<std::int16_t>(kind - 4));  // corners hardly round
}

}  // namespace

TEST_F(Shapes, PaintThePixelsOfTheirRecordedRegions) {
  // The star's sides cross, so its middle is enclosed twice over, and painting has to treat it
  // just as the recording does.
  Polygon** const star = OpenPolygon();
  MovePenTo(15, 1);
  for (const auto& [h, v] : {std::pair{25, 14}, {2, 5}, {29, 6}, {4, 15}, {15, 1}})
    DrawLineTo(static_cast<std::int16_t>(h), static_cast<std::int16_t>(v));
  ClosePolygon();
  const Region region;
  for (int kind = 0; kind < 6; ++kind) {
    StartRegionRecording();
    drawShape(kind, FrameRectangle, FrameOvalShape, FrameRoundRectangle, FramePolygon, star);
    StopRegionRecording(region);
    EraseRectangle(&bitmap_.bounds);
    drawShape(kind, PaintRectangle, PaintOvalShape, PaintRoundRectangle, PaintPolygon, star);
    const std::vector<std::uint8_t> painted(std::begin(pixels_), std::end(pixels_));
    int count = 0;
    for (std::int16_t v = 0; v < 16; ++v) {
      for (std::int16_t h = 0; h < 32; ++h) {
        EXPECT_EQ(has(h, v), PointInRegion({v, h}, region) != 0) << kind << ": " << h << ' ' << v;
        count += has(h, v);
      }
    }
    // Keeps the comparison from passing when both shapes are empty.
    EXPECT_GT(count, 60);
    EraseRectangle(&bitmap_.bounds);
    PaintRegion(region);
    EXPECT_TRUE(std::equal(painted.begin(), painted.end(), pixels_));
    InvertRegion(region);
    EXPECT_EQ(std::count(std::begin(pixels_), std::end(pixels_), 0), 64);
  }
  DisposePolygon(star);
}

TEST_F(Shapes, HaveFramesAsWideAsThePen) {
  const Rectangle rect{2, 3, 14, 29};
  const Region region;
  SetRegionToRect(region, &rect);
  // Written v first. The rectangle is 12 rows high, so a pen of 6 just fills it and one of 9 makes
  // opposite edges overlap; under patternXor a pixel drawn twice would turn white again.
  for (const PointVH pen : {PointVH{1, 1}, {1, 4}, {3, 2}, {6, 1}, {9, 9}}) {
    SetPenSize(pen.h, pen.v);
    // For a pen 3 high and 2 wide, the frame is rows 2 to 4 and 11 to 13, and columns 3, 4, 27 and
    // 28 between them.
    const auto expectFrame = [&] {
      for (int v = 0; v < 16; ++v)
        for (int h = 0; h < 32; ++h)
          EXPECT_EQ(has(h, v),
                    v >= 2 && v < 14 && h >= 3 && h < 29 &&
                        (v < 2 + pen.v || v >= 14 - pen.v || h < 3 + pen.h || h >= 29 - pen.h));
    };
    EraseRectangle(&bitmap_.bounds);
    SetPenMode(patternXor);  // shows what is drawn twice
    FrameRectangle(&rect);
    expectFrame();
    EraseRectangle(&bitmap_.bounds);
    FrameRegion(region);
    expectFrame();
  }
}

TEST_F(Shapes, DrawRectangularPolygonsAsRectangles) {
  const Rectangle rect{2, 3, 9, 20};
  Polygon** const polygon = OpenPolygon();
  MovePenTo(3, 2);
  for (const auto& [h, v] : {std::pair{20, 2}, {20, 9}, {3, 9}, {3, 2}})
    DrawLineTo(static_cast<std::int16_t>(h), static_cast<std::int16_t>(v));
  ClosePolygon();
  PaintRectangle(&rect);
  SetPenMode(patternXor);
  PaintPolygon(polygon);
  EXPECT_EQ(std::count(std::begin(pixels_), std::end(pixels_), 0), 64);
  DisposePolygon(polygon);
}

TEST_F(Shapes, Scroll) {
  for (std::size_t i = 0; i < sizeof pixels_; ++i)
    pixels_[i] = static_cast<std::uint8_t>(i * 73 + i / 5);
  const std::vector<std::uint8_t> before(std::begin(pixels_), std::end(pixels_));
  const auto had = [&before](int h, int v) { return (before[v * 4 + h / 8] & 0x80 >> h % 8) != 0; };
  // Columns 25 to 29 lie in the scrolled rectangle but not in the visible region, so they must
  // stay as they were.
  const Rectangle rect{1, 2, 15, 30}, visible{0, 0, 16, 25};
  SetRegionToRect(port_.visibleRegion, &visible);
  const Region update;
  ScrollRectangle(&rect, 0, 0, update);
  EXPECT_TRUE(RegionIsEmpty(update));
  ScrollRectangle(&rect, 5, -3, update);
  for (std::int16_t v = 0; v < 16; ++v) {
    for (std::int16_t h = 0; h < 32; ++h) {
      const bool inside = v >= 1 && v < 15 && h >= 2 && h < 25;
      // Moving 5 right and 3 up leaves rows 12 to 14 and columns 2 to 6 without a source. Those
      // turn white and make up the update region; the pixel at (7, 11) comes from (2, 14).
      const bool uncovered = inside && (v >= 12 || h < 7);
      EXPECT_EQ(PointInRegion({v, h}, update) != 0, uncovered);
      EXPECT_EQ(has(h, v), !uncovered && (inside ? had(h - 5, v + 3) : had(h, v))) << h << ' ' << v;
    }
  }
}

TEST(ScreenShapes, AreDrawnOnceForEachScreenThatTheyTouch) {
  using Seen = std::vector<std::pair<GraphicsDevice**, PointVH>>;
  static Seen seen;
  seen.clear();
  // A second screen that shows the right end of the first
  GraphicsDevice** const main = GetMainScreenDevice();
  GraphicsDevice** const second = NewGraphicsDevice(0, -1);
  // The second map takes over the first screen's pixels but gets its own colour table and link
  // back, so the two devices do not share those.
  PixelMap &screen = **(*main)->map, &other = **(*second)->map;
  const PixelMap own = other;
  other = screen;
  other.colorTable = own.colorTable;
  other.link = own.link;
  const auto right = static_cast<std::int16_t>((*main)->rect.right - 100);
  (*second)->rect = (*main)->rect;
  (*second)->rect.left = right;
  SetDeviceFlag(second, deviceFlag::screen, 1);
  (*main)->next = second;

  DrawingPort* before;
  GetCurrentPort(&before);
  DrawingPort port{};
  InitializeColorDrawingPort(&port);
  // Runs before the pen moves, so the location it notes is the start of the line being drawn.
  const EngineChooser watch = [](EngineContext& context) {
    seen.push_back({GetCurrentDevice(), context.port->penLocation});
    return false;
  };
  EngineControlBlock block{{reinterpret_cast<Word>(watch), 0, lineFamily}};
  engineFamilyControl(EngineControl::installChooser, &block);
  MovePenTo(5, 5);
  DrawLineTo(static_cast<std::int16_t>(right - 10), 20);
  DrawLineTo(static_cast<std::int16_t>(right + 10), 30);
  const PointVH start{20, static_cast<std::int16_t>(right - 10)};
  // The first line ends 10 columns short of the second screen's left edge and is seen on main
  // alone; the other crosses that edge and is seen once on each.
  EXPECT_EQ(seen, (Seen{{main, {5, 5}}, {main, start}, {second, start}}));
  block = {{reinterpret_cast<Word>(watch), 0, lineFamily}};
  engineFamilyControl(EngineControl::removeChooser, &block);

  (*main)->next = nullptr;
  // The list of devices must have let go of the second one before it is disposed of.
  DisposeGraphicsDevice(second);
  ReleaseColorDrawingPort(&port);
  SetCurrentPort(before);
}

TEST(ScreenShapes, HaveThePortsColorsWhileTheDeviceIsThatOfAWorld) {
  DrawingPort *before, *world = nullptr;
  GetCurrentPort(&before);
  DrawingPort port{};
  InitializeColorDrawingPort(&port);
  const Rectangle rect{0, 0, 8, 8};
  ASSERT_EQ(NewOffscreenWorld(&world, 8, &rect, nullptr, nullptr, 0), noError);
  SetCurrentPortAndDevice(world, nullptr);
  // Changes the port only: the 8-bit world's device stays current while the port draws on the
  // screen, so the colours must be worked out for the screen's pixels and not for that device.
  SetCurrentPort(&port);
  const RGBTriple ink{0x1010, 0x4040, 0x9090}, paper{0xF0F0, 0xE0E0, 0xD0D0};
  SetForegroundRGB(&ink);
  SetBackgroundRGB(&paper);
  RGBTriple painted, erased;
  PaintRectangle(&rect);
  GetPixelColor(2, 2, &painted);
  EraseRectangle(&rect);
  GetPixelColor(2, 2, &erased);
  EXPECT_EQ(painted, ink);
  EXPECT_EQ(erased, paper);
  EXPECT_EQ(GetCurrentDevice(), GetOffscreenDevice(world));

  ReleaseColorDrawingPort(&port);
  SetCurrentPortAndDevice(before, nullptr);
  DisposeOffscreenWorld(world);
}

// ---- Areas -------------------------------------------------------------------------------------

namespace {

/// A ring with a gap of one diagonal step, which nothing passes.
std::vector<std::uint8_t> ring() {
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
  // Four bytes a row on both sides, 16 rows, 2 words of 16 pixels across. The mask is the ring
  // with all that it encloses.
  ComputeMaskBits(image.data(), disc.data(), 4, 4, 16, 2);
  SeedFillBits(image.data(), inside.data(), 4, 4, 16, 2, 14, 7);
  // Column 32 is outside the bitmap; the fill then has to clear the 0xFF it finds.
  SeedFillBits(image.data(), nothing.data(), 4, 4, 16, 2, 32, 7);
  for (int v = 0; v < 16; ++v) {
    for (int h = 0; h < 32; ++h) {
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
  const Rectangle bounds{0, 0, 16, 32};
  const plain::World world(static_cast<FourCharacterCode>(GetParam()), bounds);
  const BitmapRecord* const pixels = &world.port()->bitmap;
  const std::vector<std::uint8_t> image = ring();
  const RGBTriple black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};
  for (std::int16_t v = 0; v < 16; ++v)
    for (std::int16_t h = 0; h < 32; ++h) SetPixelColor(h, v, isSet(image, h, v) ? &black : &white);

  std::vector<std::uint8_t> disc(image.size()), inside(image.size());
  const BitmapRecord discMap{disc.data(), 4, bounds}, insideMap{inside.data(), 4, bounds};
  ComputeMaskColorBits(pixels, &discMap, &bounds, &bounds, &black, nullptr, 0);
  SeedFillColorBits(pixels, &insideMap, &bounds, &bounds, 14, 7, nullptr, 0);
  for (int v = 0; v < 16; ++v) {
    for (int h = 0; h < 32; ++h) {
      const bool within = std::hypot(h - 14, v - 7) < 5;
      EXPECT_EQ(isSet(disc, h, v), within || isSet(image, h, v)) << h << ' ' << v;
      EXPECT_EQ(isSet(inside, h, v), within && !isSet(image, h, v)) << h << ' ' << v;
    }
  }

  // A client that sees no colours but how bright they are lets the fill through.
  static Word given;
  given = 0;
  // Gives every colour the value 0 and accepts it, so the ring stops nothing and all 64 bytes
  // fill. The 77 reaches it through the current device's referenceValue.
  const auto nothingStops = [](RGBTriple*, std::uint32_t* value) -> std::uint8_t {
    given = reinterpret_cast<ColorMatchTarget*>((*GetCurrentDevice())->referenceValue)->reference;
    *value = 0;
    return 1;
  };
  SeedFillColorBits(pixels, &insideMap, &bounds, &bounds, 14, 7, nothingStops, 77);
  EXPECT_EQ(inside, std::vector<std::uint8_t>(image.size(), 0xFF));
  EXPECT_EQ(given, 77);
}
