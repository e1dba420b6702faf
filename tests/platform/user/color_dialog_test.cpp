/*
 * Works PickColor as somebody at the mouse and keyboard would, and checks what it returns and
 * stores. A test first queues clicks, keys and checks on the fixture's user; pick() then opens the
 * dialog while that queue plays. Places in the dialog are found by their colour on the screen, so
 * they can be looked up only once it is open; that is why they are passed as functions or sought
 * inside then().
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "support/compiled_resources.h"
#include "support/desktop_user.h"
#include "support/test_windows.h"

using namespace lumenfold;

namespace {

constexpr RGBTriple orange{0xFFFF, 0x8000, 0}, untouched{1, 2, 3};

/// Where a colour, 0xRRGGBB, first shows on the screen: the grid is above the sample.
std::optional<platform::POINT> placeOf(std::uint32_t color) {
  const platform::desktop::Image screen = platform::desktop::picture();
  const auto found = std::ranges::find(screen.pixels, color);
  if (found == screen.pixels.end()) return {};
  // Pixels lie row by row: on a screen 1024 wide, index 5129 is column 9 of row 5. The 3 added to
  // both leads from the patch's corner to a point inside it.
  const auto at = static_cast<int>(found - screen.pixels.begin());
  return platform::POINT{at % screen.width + 3, at / screen.width + 3};
}

class ColorDialog : public testing::Test {
 protected:
  /// What is stored.
  RGBTriple pick(bool chooses = true) {
    RGBTriple out = untouched;
    EXPECT_EQ(user.during([&] { return PickColor({}, nullptr, &orange, &out); }), chooses);
    return out;
  }

  DesktopUser user;
};

TEST_F(ColorDialog, AColourIsPickedFromTheGrid) {
  const auto green = [] { return placeOf(0x00FF00).value(); };
  user.clickAt(green).key(platform::VK_RETURN);
  EXPECT_EQ(pick(), (RGBTriple{0, 0xFFFF, 0}));
  user.clickAt(green).key(platform::VK_UP).key(platform::VK_RETURN);
  EXPECT_EQ(pick(), (RGBTriple{0x4040, 0xFFFF, 0x4040})) << "a quarter of the way to white";
  user.then([&] { user.doubleClick(green()); });
  EXPECT_EQ(pick(), (RGBTriple{0, 0xFFFF, 0}));
  user.clickAt(green).key(platform::VK_ESCAPE);
  EXPECT_EQ(pick(false), untouched);
}

TEST_F(ColorDialog, AColourIsTypedAsNumbers) {
  // A typed number replaces the one in its field, and its 8 bits fill both bytes: 18 is 0x12 and
  // becomes 0x1212, while an accepted 0x8000 comes back as 0x8080. Above 255 counts as 255; a
  // negative number, a letter or an emptied field counts as 0.
  const std::pair<const char*, RGBTriple> cases[] = {
      {"\n", {0xFFFF, 0x8080, 0}},
      {"18\t52\t86\n", {0x1212, 0x3434, 0x5656}},
      {"999\t-5\tx\n", {0xFFFF, 0, 0}},
      {"\b\t0000000007\n", {0, 0x0707, 0}},
  };
  for (const auto& [typed, expected] : cases) {
    user.type(typed);
    EXPECT_EQ(pick(), expected) << typed;
  }
  user.type("18\t52\t86").then([] { EXPECT_TRUE(placeOf(0x123456)) << "the sample"; });
  user.type("\n");
  pick();
}

void askForFile(platform::HWND window, std::uint32_t, std::uintptr_t timer, std::uint32_t) {
  // A timer fires until it is killed, and the dialog handles messages while it is open; left
  // alive, the timer would open further dialogs from there.
  platform::KillTimer(window, timer);
  FileDialogReply reply;
  OpenFileDialog(nullptr, 0, nullptr, &reply);
}

TEST_F(ColorDialog, ItGoesOnAfterAnotherDialogThatTheClientOpensMeanwhile) {
  const TestWindow window({50, 50, 150, 250});
  const auto openSoon = [&] { platform::SetTimer(window.native(), 1, 1000, askForFile); };
  // The 1 and the 8 fall on either side of the file dialog and must still make 18, or 0x12, in the
  // red field.
  user.then(openSoon).type("1").wait(1000).key(platform::VK_ESCAPE).type("8\n");
  EXPECT_EQ(pick(), (RGBTriple{0x1212, 0x8080, 0})) << "typed before and after";
  user.then([&] { user.press(placeOf(0x00FF00).value()).then(openSoon).wait(1000).release(); });
  user.wait(100).key(platform::VK_ESCAPE).key(platform::VK_RETURN);
  EXPECT_EQ(pick(), (RGBTriple{0, 0xFFFF, 0})) << "while the mouse was held down on a colour";
}

TEST_F(ColorDialog, ItKeepsOthersOutBehindAllThatOpensAboveIt) {
  const CompiledResources alert(R"(alert 200 { bounds 400 300 490 600 }
                                   items 200 { button 56 220 80 290 "OK" })");
  const platform::TIMERPROC tell = [](platform::HWND window, std::uint32_t, std::uintptr_t timer,
                                      std::uint32_t) {
    platform::KillTimer(window, timer);
    AlertRunStopIcon(200, nullptr);
  };
  const TestWindow window({50, 50, 150, 250});
  // next is captured by value, since the step runs after this loop variable is gone. The file
  // dialog comes up first, then the alert above it.
  for (const platform::TIMERPROC next : {askForFile, tell})
    user.then([&, next] { platform::SetTimer(window.native(), 1, 50, next); }).wait(300);
  const auto isKeptOut = [&] { EXPECT_FALSE(platform::IsWindowEnabled(window.native())); };
  // They close from the top: Return ends the alert, the first Escape the file dialog, the last one
  // the colour dialog.
  user.key(platform::VK_RETURN).then(isKeptOut);
  user.key(platform::VK_ESCAPE).then(isKeptOut).key(platform::VK_ESCAPE);
  EXPECT_EQ(pick(false), untouched);
  EXPECT_EQ(platform::GetActiveWindow(), window.native());
}

TEST_F(ColorDialog, ADoubleClickThatOpensItDoesNotCloseIt) {
  const TestWindow window({100, 100, 600, 900});
  user.doubleClick({400, 260}).then([] { EXPECT_TRUE(placeOf(0x00FF00)); });
  user.key(platform::VK_ESCAPE);
  user.handleEvents([this](const ToolboxEvent& event) {
    if (event.what == mouseDownEvent) {
      EXPECT_EQ(pick(false), untouched);
    }
  });
}

TEST_F(ColorDialog, AReturnKeyThatIsStillDownDoesNotCloseIt) {
  // finish() plays the press before the dialog exists; the second hold then reaches the dialog
  // like the repeats of a key held down.
  user.hold(platform::VK_RETURN);
  user.finish();
  user.hold(platform::VK_RETURN).letGo(platform::VK_RETURN).key(platform::VK_ESCAPE);
  EXPECT_EQ(pick(false), untouched);
}

TEST_F(ColorDialog, ThePromptIsItsTitleAndItStandsAThirdDownTheScreen) {
  using namespace platform;
  user.then([] {
    char title[20] = {};
    GetWindowTextA(GetActiveWindow(), title, sizeof title);
    EXPECT_STREQ(title, "Border");
    RECT place{};
    GetWindowRect(GetActiveWindow(), &place);
    const desktop::Mode screen = desktop::mode();
    EXPECT_NEAR(place.left, screen.width - place.right, 1);
    // The space above is half that below: for a dialog 300 high on a screen of 768, 156 and 312.
    EXPECT_NEAR(place.top * 2, screen.height - place.bottom, 2);
  });
  user.key(VK_RETURN);
  RGBTriple color = orange;
  EXPECT_TRUE(user.during([&] { return PickColor({}, CountedString("Border"), &color, &color); }));
}

}  // namespace
