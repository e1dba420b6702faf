/*
 * Checks how the library places windows at aligned positions and what it answers about device
 * scales, on a 640 × 480 desktop with 8 bits per pixel. The fixture restarts the library under
 * that mode, since the expected numbers depend on the screen's edges. Rectangles are aligned
 * directly first, then a real window is moved and dragged through the same rules.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include "support/test_windows.h"

namespace lumenfold {
namespace {

class Alignment : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    LibraryTerminate();
    platform::desktop::setMode({640, 480, 8});
    LibraryInitialize(0);
  }
};

TEST_F(Alignment, TakesTheNearerPlaceThatStaysOnTheScreen) {
  const struct {
    // Places lie 4 apart: 13 goes to 12 and 15 to 16, while 14, halfway, takes 12. With its right
    // edge at 640, a move from 15 to 16 would end at 641, so 12 is taken. A top of 500 is below
    // the 480 lines, and left stays 13.
    std::int16_t top, left, right, aligned;
  } cases[] = {{0, 13, 50, 12},  {0, 14, 50, 12}, {0, 15, 50, 16},
               {0, 15, 640, 12}, {0, -3, 50, -4}, {500, 13, 50, 13}};
  // Adds its refcon, 1, to the bottom, so 601 instead of 600 shows that it ran exactly once, even
  // where left didn't change.
  const AlignmentProcRecord lower{
      [](Rectangle* rect, Word by) { rect->bottom += static_cast<std::int16_t>(by); }, 1};
  for (const auto& each : cases) {
    Rectangle rect{each.top, each.left, 600, each.right};
    AlignScreenRect(&rect, &lower);
    EXPECT_EQ(rect, (Rectangle{each.top, each.aligned, 601,
                               static_cast<std::int16_t>(each.right + each.aligned - each.left)}));
  }
}

TEST_F(Alignment, KnowsOneScaleAndOnlyOfDevicesWithADriver) {
  GraphicsDevice** screen = nullptr;
  Rectangle rect{};
  EXPECT_EQ(GetCurrentDeviceRect(&screen, &rect), noError);
  EXPECT_EQ(rect, (Rectangle{0, 0, 480, 640}));
  EXPECT_EQ(SetDeviceScale(screen, fixedOne, 0), notIndexedDeviceError);

  (*screen)->reference = 1;
  FixedPoint scale = 0;
  EXPECT_EQ(SetDeviceScale(screen, 2 * fixedOne, 0), parameterError);
  EXPECT_EQ(GetDeviceScale(screen, &scale, nullptr), noError);
  EXPECT_EQ(scale, fixedOne);
  scale = 2 * fixedOne;
  EXPECT_EQ(DeviceHasScale(screen, 16, &scale), noError);
  EXPECT_EQ(scale, fixedOne);
  (*screen)->reference = 0;
}

TEST_F(Alignment, MovesAndDragsWindows) {
  DesktopUser user;
  const TestWindow window({100, 101, 200, 300});
  MoveWindowTo(window, 101, 100, false);
  AlignWindow(window, false, nullptr, nullptr);
  EXPECT_EQ(window.client().left, 100);

  constexpr Rectangle screen{0, 0, 480, 640};
  // The client's procedure leaves another port current.
  const AlignmentProcRecord drawing{
      [](Rectangle*, Word port) { SetCurrentPort(fromWord<DrawingPort*>(port)); },
      toWord(static_cast<DrawingPort*>(window))};
  const auto dragTo = [&](platform::POINT to, const Rectangle& bounds) {
    user.drag({150, 150}, to);
    user.handleEvents([&](const ToolboxEvent& event) {
      if (event.what == mouseDownEvent)
        DragAlignedWindow(window, {150, 150}, &bounds, nullptr, &drawing);
    });
    return std::pair<int, int>(window.client().left, window.client().top);
  };
  EXPECT_EQ(dragTo({400, 400}, {0, 0, 300, 300}), std::pair(100, 100));
  // The pointer moves by 31 and 13, which takes the window from 100, 100 to 131, 113, and
  // alignment makes 131 into 132.
  EXPECT_EQ(dragTo({181, 163}, screen), std::pair(132, 113));
}

}  // namespace
}  // namespace lumenfold
