/*
 * Checks how drawing in a region is divided among screens, what happens to global device
 * references when a device goes away, and that the main screen follows the desktop's mode. The
 * Devices fixture opens a port that spans two screens; its walk() hands noteCall the address of a
 * vector, in which each callback leaves what it saw. SecondScreen joins the device list only for
 * its own lifetime. The last test restarts the library for each mode and must put the earlier mode
 * back.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <vector>

#include "frame/globals.h"

using namespace lumenfold;
namespace desktop = platform::desktop;

namespace {

struct Call {
  GraphicsDevice** device;
  int pixelSize;
  std::vector<bool> visible;  // of the probes
};
// Points are vertical first. The first two lie in the wanted region, on the first and the second
// screen (which starts at column 1024); the third is visible in the port but below the region's 10
// rows.
constexpr PointVH probes[] = {{5, 5}, {5, 1030}, {50, 50}};

// The visible region has to be read during the call, since the walk narrows it per call and
// restores it afterwards, as walk() checks.
void noteCall(std::int16_t pixelSize, std::int16_t, GraphicsDevice** device, Word calls) {
  Call call{device, pixelSize, {}};
  for (const PointVH probe : probes)
    call.visible.push_back(PointInRegion(probe, GetCurrentPort(nullptr)->visibleRegion));
  reinterpret_cast<std::vector<Call>*>(calls)->push_back(call);
}

/// A second screen right of the first, with pixels of its own.
class SecondScreen {
 public:
  // Depth, format and colour table seed are taken from the main screen so that the two count as
  // alike and can be walked together.
  SecondScreen() : device(NewGraphicsDevice(0, -1)) {
    const PixelMap& first = **(*GetMainScreenDevice())->map;
    PixelMap& map = **(*device)->map;
    map.pixelSize = first.pixelSize;
    map.format = first.format;
    (*map.colorTable)->seed = (*first.colorTable)->seed;
    (*device)->rect = {0, 1024, 768, 2048};
    (*device)->flags = (*GetMainScreenDevice())->flags;
    (*GetMainScreenDevice())->next = device;
  }
  // The device leaves the list before it is disposed, or the main screen would point to a dead
  // one.
  ~SecondScreen() {
    (*GetMainScreenDevice())->next = nullptr;
    DisposeGraphicsDevice(device);
  }
  GraphicsDevice** device;
};

class Devices : public testing::Test {
 protected:
  Devices() : before_(GetCurrentPort(nullptr)), region_(NewEmptyRegion()) {
    InitializeColorDrawingPort(&port_);
    const Rectangle both{0, 0, 100, 2000}, wanted{0, 0, 10, 2000};
    SetRegionToRect(port_.visibleRegion, &both);
    SetRegionToRect(region_, &wanted);
  }
  ~Devices() override {
    SetCurrentPort(before_);
    ReleaseColorDrawingPort(&port_);
    DisposeRegionHandle(region_);
  }
  std::vector<Call> walk(std::uint32_t options) {
    std::vector<Call> calls;
    ForEachDeviceInRegion(region_, noteCall, reinterpret_cast<Word>(&calls), options);
    EXPECT_EQ((*port_.visibleRegion)->box, (Rectangle{0, 0, 100, 2000}));
    return calls;
  }

 private:
  DrawingPort port_, *before_;
  ScanRegion** region_;
};

using Seen = std::vector<bool>;

}  // namespace

TEST_F(Devices, AreWalkedOnceEachOrTogether) {
  std::vector<Call> calls = walk(0);
  ASSERT_EQ(calls.size(), 1u);
  EXPECT_EQ(calls[0].device, GetMainScreenDevice());
  EXPECT_EQ(calls[0].visible, (Seen{true, true, true}));  // the port's own region

  const SecondScreen second;
  calls = walk(0);  // alike: together
  ASSERT_EQ(calls.size(), 1u);
  EXPECT_EQ(calls[0].visible, (Seen{true, true, false}));

  calls = walk(1);
  ASSERT_EQ(calls.size(), 2u);
  EXPECT_EQ(calls[0].visible, (Seen{true, false, false}));
  EXPECT_EQ(calls[1].device, second.device);
  EXPECT_EQ(calls[1].visible, (Seen{false, true, false}));

  (*(*second.device)->map)->pixelSize = 16;
  EXPECT_EQ(walk(0).size(), 2u);
  const Rectangle right{0, 1500, 10, 1600}, both{0, 0, 10, 1600}, nowhere{-9, -9, -1, -1};
  EXPECT_EQ(GetDeepestDeviceInRect(&right), second.device);
  // This needs a main screen deeper than the 16 bits just given to the second.
  EXPECT_EQ(GetDeepestDeviceInRect(&both), GetMainScreenDevice());
  EXPECT_EQ(GetDeepestDeviceInRect(&nowhere), nullptr);
}

TEST_F(Devices, GiveTheEnginesColorsBackToTheScreen) {
  GraphicsDevice** device = NewGraphicsDevice(0, -1);
  globals().blitColorDevice = device;
  SetCurrentDevice(device);
  DrawingPort port{};
  InitializeDrawingPort(&port);  // there are no pixels yet
  EXPECT_EQ(port.bitmap.base, nullptr);
  ReleaseDrawingPort(&port);
  DisposeGraphicsDevice(device);
  // Both globals named the disposed device, so disposal must redirect them or they would dangle.
  EXPECT_EQ(globals().blitColorDevice, GetMainScreenDevice());
  EXPECT_EQ(GetCurrentDevice(), GetMainScreenDevice());
}

TEST(MainScreen, IsTheDesktopInEveryMode) {
  const desktop::Mode before = desktop::mode();
  const RGBTriple red{0xFFFF, 0, 0};
  // 2 comes last because the library refuses it and stays down until the final initialization.
  for (const int bits : {4, 8, 16, 24, 32, 2}) {
    SCOPED_TRACE(bits);
    LibraryTerminate();
    desktop::setMode({.width = 640, .height = 480, .bitsPerPixel = bits});
    if (bits == 2) {
      desktop::takeMessageBoxes();
      EXPECT_EQ(LibraryInitialize(0), depthError);
      ASSERT_EQ(desktop::takeMessageBoxes().size(), 1u);
      break;
    }
    ASSERT_EQ(LibraryInitialize(0), 0);
    EXPECT_EQ((*GetMainScreenDevice())->rect, (Rectangle{0, 0, 480, 640}));
    SetPixelColor(30, 20, &red);
    const std::uint32_t shown = desktop::picture().at(30, 20);
    // The mask keeps the top two bits of each component, so a palette's nearest red passes too:
    // 0xDD0806 becomes 0xC00000.
    EXPECT_EQ(shown & 0xC0C0C0, 0xC00000u);
  }
  desktop::setMode(before);
  EXPECT_EQ(LibraryInitialize(0), 0);
}
