/*
 * Exercises the current port, which is held per thread, together with the life of ports and
 * offscreen worlds. The fixture remembers the current port and sets it again after the test, while
 * initialising a port makes it current, so the tests draw right after declaring one. Several tests
 * release a port, world or pattern while something still refers to it and then check that no stale
 * reference comes back. The last test stops and restarts the library itself, so it does without
 * the fixture.
 */
#include "drawing/ports/ports.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <thread>

#include "drawing/ports/drawing_state.h"

using namespace lumenfold;

namespace {

class Ports : public testing::Test {
 protected:
  void SetUp() override { GetCurrentPort(&before_); }
  void TearDown() override { SetCurrentPort(before_); }

 private:
  DrawingPort* before_;
};

/// A colour port of the client's own.
struct ColorPort : DrawingPort {
  ColorPort() {
    std::memset(static_cast<void*>(this), 0xA5, sizeof *this);  // as it may come from a client
    InitializeColorDrawingPort(this);
  }
  ~ColorPort() { ReleaseColorDrawingPort(this); }
};

std::int64_t timesListed(const DrawingPort* port) {
  return std::count(drawingState().ports.begin(), drawingState().ports.end(), port);
}

}  // namespace

TEST_F(Ports, StartWithTheScreenAndPlainDefaults) {
  ColorPort port;
  EXPECT_EQ(GetCurrentPort(nullptr), &port);
  EXPECT_TRUE(port.isColor());
  EXPECT_FALSE(port.isOffscreenWorld());
  const PixelMap& screen = **(*GetMainScreenDevice())->map;
  EXPECT_EQ((*port.color.map)->base, screen.base);
  EXPECT_EQ((*port.color.map)->colorTable, screen.colorTable);
  EXPECT_NE((*port.color.map)->link, screen.link);
  EXPECT_EQ(port.portRect, screen.bounds);
  EXPECT_EQ((*port.clipRegion)->box, wideOpenRectangle);
  EXPECT_EQ(port.penMode, 8);
  EXPECT_EQ(port.foregroundValue, 0u);
  EXPECT_EQ(port.backgroundValue, 0xFFFFFFu);
  EXPECT_EQ((*port.penPixelPattern)->oneBitPattern, drawingGlobals().black);
  ResetColorDrawingPort(&port);
  EXPECT_EQ(timesListed(&port), 1);

  DrawingPort oneBit;
  std::memset(static_cast<void*>(&oneBit), 0xA5, sizeof oneBit);
  InitializeDrawingPort(&oneBit);
  EXPECT_FALSE(oneBit.isColor());
  // One bit per pixel: 4096 bytes per row at 32 bits, for example, make 4096 / 32 = 128 bytes,
  // enough for 1024 pixels.
  EXPECT_EQ(oneBit.bitmap.rowBytes, screen.bytesPerRow() / screen.pixelSize);
  const DrawingPort copy = oneBit;
  ResetColorDrawingPort(&oneBit);
  EXPECT_EQ(oneBit.bitmap.rowBytes, copy.bitmap.rowBytes);
  ReleaseDrawingPort(&oneBit);
  EXPECT_EQ(timesListed(&oneBit), 0);
}

TEST_F(Ports, LeaveEveryThreadWhenReleased) {
  // The constructor has made the port current in this thread and the new thread does so too, so
  // deleting it there must clear both. Afterwards the pointer serves only for comparison.
  auto* port = new ColorPort;
  std::thread([&] {
    SetCurrentPort(port);
    delete port;
    EXPECT_NE(GetCurrentPort(nullptr), port);
    EXPECT_NE(GetCurrentPort(nullptr), nullptr);
  }).join();
  EXPECT_NE(GetCurrentPort(nullptr), port);
  SetCurrentPort(nullptr);
  EXPECT_NE(GetCurrentPort(nullptr), nullptr);
}

TEST_F(Ports, DontReturnAtTheEndOfAScopeWhenReleased) {
  constexpr Rectangle bounds{0, 0, 4, 4};
  DrawingPort* world = nullptr;
  ASSERT_EQ(NewOffscreenWorld(&world, 32, &bounds, nullptr, nullptr, 0), noError);
  SetCurrentPortAndDevice(world, nullptr);
  {
    // Both scopes begin while the world is current, so both hold it as the port to return to, and
    // it is gone before either ends.
    const CurrentPortScope outer;
    {
      const CurrentPortScope inner;
      SetCurrentPortAndDevice(nullptr, nullptr);
      DisposeOffscreenWorld(world);
    }
    EXPECT_NE(GetCurrentPort(nullptr), world);
  }
  DrawingPort* port = nullptr;
  GraphicsDevice** device = nullptr;
  GetCurrentPortAndDevice(&port, &device);
  EXPECT_NE(port, world);
  EXPECT_EQ(device, GetMainScreenDevice());
}

TEST_F(Ports, LeaveNoDeviceBehindWhenAProcedureOfTheClientReleasesThem) {
  constexpr Rectangle bounds{0, 0, 4, 16};
  // Static, so that the lambda below needs no capture and can be passed as a plain procedure.
  static DrawingPort* world;
  DrawingPort* image = nullptr;
  for (DrawingPort** each : {&image, &world})
    ASSERT_EQ(NewOffscreenWorld(each, 32, &bounds, nullptr, nullptr, 0), noError);
  SetCurrentPortAndDevice(world, nullptr);
  // Changes the port alone: the current device is still that of the world which the procedure
  // disposes of in the middle of the fill.
  SetCurrentPort(image);
  const auto release = [](RGBTriple*, std::uint32_t* value) -> std::uint8_t {
    // The exchange empties the variable first, so a second call of the procedure disposes of
    // nothing.
    if (world) DisposeOffscreenWorld(std::exchange(world, nullptr));
    return *value = 1;
  };
  std::uint8_t mask[8];
  const BitmapRecord maskMap{mask, 2, bounds};
  SeedFillColorBits(&image->bitmap, &maskMap, &bounds, &bounds, 0, 0, release, 0);
  EXPECT_EQ(GetCurrentDevice(), GetMainScreenDevice());
  DisposeOffscreenWorld(image);
}

TEST_F(Ports, AreNotNeededByThreadsThatDraw) {
  std::thread([] {
    // A thread that has set no port has this marker as its current one. Drawing, measuring and
    // reading pixels have to work without a real port being set.
    DrawingPort* const unset = unsetForThread<DrawingPort>();
    EXPECT_EQ(GetCurrentPort(nullptr), unset);
    const RGBTriple red{0xFFFF, 0, 0};
    SetPixelColor(5, 5, &red);
    RGBTriple color{};
    GetPixelColor(5, 5, &color);
    EXPECT_EQ(color, red);
    EXPECT_GT(MeasureStringWidth(CountedString("text")), 0);
    EXPECT_EQ(CycleScreenAccess(unset), noError);
    SetCurrentPort(nullptr);
    EXPECT_NE(GetCurrentPort(nullptr), unset);
    SetCurrentPort(unset);  // as it was
    EXPECT_EQ(GetCurrentPort(nullptr), unset);
  }).join();
}

TEST_F(Ports, MoveTheirOriginWithoutTheClip) {
  ColorPort port;
  const Rectangle clip{1, 2, 3, 4};
  ClipPortToRect(&clip);
  SetPortSize(100, 50);
  SetPortOrigin(10, -20);
  // Top and left are the new origin; the size stays 50 by 100, so bottom is -20 + 50 = 30 and
  // right is 10 + 100 = 110.
  EXPECT_EQ(port.portRect, (Rectangle{-20, 10, 30, 110}));
  EXPECT_EQ((*port.color.map)->bounds.top, -20);
  EXPECT_EQ((*port.visibleRegion)->box.left, 10);
  EXPECT_EQ((*port.clipRegion)->box, clip);
  PointVH point{-20, 10};
  LocalToGlobalPoint(&point);
  EXPECT_EQ(point, (PointVH{0, 0}));
  MovePortToGlobal(300, 200);
  point = {-20, 10};
  LocalToGlobalPoint(&point);
  EXPECT_EQ(point, (PointVH{200, 300}));
  GlobalToLocalPoint(&point);
  EXPECT_EQ(point, (PointVH{-20, 10}));
}

TEST_F(Ports, KeepAClientsPatternThroughPenSettings) {
  ColorPort port;
  PixelPattern** pattern = NewPixelPattern();
  SetPenSize(4, 2);
  SetPenPixelPattern(pattern);
  PenSettings settings;
  CopyPenSettings(&settings);
  // Gives the pen a plain pattern but must keep the client's alive, as the settings still refer to
  // it.
  ResetPen();
  EXPECT_EQ(port.penSize, (PointVH{1, 1}));
  EXPECT_EQ((*port.penPixelPattern)->type, 0);
  RestorePenSettings(&settings);
  EXPECT_EQ(port.penPixelPattern, pattern);
  EXPECT_EQ(port.penSize, (PointVH{2, 4}));
  SetPenPixelPattern(pattern);  // the same once more

  ColorPort other;
  // The new port is current now, so these calls change it while the first port keeps the pattern
  // in its pen.
  SetBackPixelPattern(pattern);
  SetPenPixelPattern(pattern);
  // Disposal has to reach the ports that use the pattern, including one that isn't current.
  DisposePixelPattern(pattern);
  EXPECT_FALSE(port.penPixelPattern);
  EXPECT_FALSE(other.penPixelPattern);
  EXPECT_FALSE(other.backPixelPattern);

  const BitPattern8 bits{{1, 2, 3, 4, 5, 6, 7, 8}};
  SetPenPattern(&bits);
  CopyPenSettings(&settings);
  EXPECT_EQ(settings.pattern, bits);
}

TEST_F(Ports, ApproximateColorPatternsInOneBit) {
  DrawingPort port{};
  InitializeDrawingPort(&port);
  PixelPattern** pattern = NewPixelPattern();
  // A set bit is black. The mid grey becomes a checkerboard, 0x55 in even rows and 0xAA in odd
  // ones, which is why rows 0 and 5 are compared.
  const struct {
    RGBTriple color;
    std::uint8_t first, second;
  } cases[] = {{{0, 0, 0}, 0xFF, 0xFF},
               {{0x9000, 0x9000, 0x9000}, 0x55, 0xAA},
               {{0xFFFF, 0xFFFF, 0xFFFF}, 0, 0}};
  for (const auto& each : cases) {
    MakeRGBPattern(pattern, &each.color);
    SetBackPixelPattern(pattern);
    EXPECT_EQ(port.backPattern.rows[0], each.first);
    EXPECT_EQ(port.backPattern.rows[5], each.second);
  }
  DisposePixelPattern(pattern);
  ReleaseDrawingPort(&port);
}

TEST_F(Ports, ShareTheStandardProcedures) {
  DrawingProcRecord plain;
  GetDefaultDrawingProcs(&plain);
  EXPECT_EQ(plain.rectangle, static_cast<decltype(plain.rectangle)>(DefaultRectProc));
  EXPECT_EQ(plain.bits, static_cast<decltype(plain.bits)>(DefaultBitsProc));
}

TEST(DrawingGlobals, HoldTheArrowLeftmostPixelsFirst) {
  const DrawingGlobals& record = drawingGlobals();
  // The highest bit is the leftmost pixel and a row takes 2 bytes. Counting rows from 0, image[2]
  // = 0x40 sets the second pixel of row 1 and mask[27] = 0x80 the ninth of row 13.
  EXPECT_EQ(record.arrow.image[2], 0x40);
  EXPECT_EQ(record.arrow.mask[27], 0x80);
  EXPECT_EQ(record.darkGrey.rows[1], 0xDD);
  EXPECT_EQ((*record.wideOpenRegion)->box, wideOpenRectangle);
}

TEST(LibraryStart, WorksAgainAfterAPortAndAWorldWereLeftCurrent) {
  DrawingPort* world;
  const Rectangle bounds{0, 0, 4, 4};
  ASSERT_EQ(NewOffscreenWorld(&world, 8, &bounds, nullptr, nullptr, 0), noError);
  SetCurrentPortAndDevice(world, nullptr);
  LibraryTerminate();
  ASSERT_EQ(LibraryInitialize(0), 0);
  EXPECT_NE(GetCurrentPort(nullptr), world);
  EXPECT_EQ(GetCurrentDevice(), GetMainScreenDevice());
  SetPenSize(2, 2);
  EXPECT_EQ(GetCurrentPort(nullptr)->penSize, (PointVH{2, 2}));
}
