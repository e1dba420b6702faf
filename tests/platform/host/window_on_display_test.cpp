// The desktop on a real X server, seen and worked from the outside.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/input.h>
#include <signal.h>

#include "support/real_display.h"
#include "support/test_windows.h"

using namespace lumenfold;
namespace desktop = platform::desktop;

namespace {

// Draws straight onto the screen through a colour port of its own, opened and released within the
// call. The rectangle reads top, left, bottom, right: {0, 0, 200, 320} fills a screen 320 wide and
// 200 high.
void paintScreen(RGBTriple color, Rectangle where) {
  DrawingPort screen;
  InitializeColorDrawingPort(&screen);
  SetForegroundRGB(&color);
  PaintRectangle(&where);
  ReleaseColorDrawingPort(&screen);
}

/// As a window manager may: the desktop keeps its size, and black lies beside it.
bool isBlackBesideDesktop(int width, int height) {
  // The root is turned white first, so black found beside the desktop can't be the root showing
  // through.
  const Window root = DefaultRootWindow(xServer());
  XSetWindowBackground(xServer(), root, WhitePixel(xServer(), 0));
  XClearWindow(xServer(), root);
  XResizeWindow(xServer(), std::stoul(hostWindow()), width, height);
  XFlush(xServer());
  return eventually([=] {
    const desktop::Image shot = windowScreenshot(), shown = desktop::picture(true);
    // The resize takes effect later, so a picture of another size means trying again, and at() is
    // not asked for points outside it.
    if (shot.width != width || shot.height != height) return false;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        if (shot.at(x, y) != (x < shown.width && y < shown.height ? shown.at(x, y) : 0))
          return false;
    return true;
  });
}

bool showsDesktop() { return windowScreenshot().pixels == desktop::picture(true).pixels; }

/// The characters that a window gets, up to an escape.
std::string charactersOfKeys(const std::string& keys) {
  using namespace platform;
  dispatchMessages();  // what the user did before
  const TestWindow window({50, 50, 100, 200});
  // Escape comes last and marks the end: once its character has arrived, the earlier ones have,
  // too.
  run("xdotool key " + keys + " Escape");
  std::string typed;
  // typed grows over repeated tries. TranslateMessage queues a WM_CHAR for a key press, which this
  // same loop then picks up. If time runs out, the text comes back without its \x1B and the
  // caller's comparison fails.
  eventually([&typed] {
    for (MSG message; PeekMessageA(&message, nullptr, 0, 0, PM_REMOVE);) {
      if (message.message == WM_CHAR) typed += static_cast<char>(message.wParam);
      TranslateMessage(&message);
      DispatchMessageA(&message);
    }
    return typed.ends_with('\x1B');
  });
  return typed;
}

TEST(HostWindow, ShowsTheDesktopAndTakesMouseAndKeys) {
  const std::string keypad4 = "83";  // the key's code
  ASSERT_TRUE(desktop::hasDisplay());
  EXPECT_EQ(hostWindow(), "") << "nothing has been shown yet";
  paintScreen({0xFFFF, 0x8000, 0}, {10, 20, 300, 400});
  ASSERT_TRUE(eventually(showsDesktop));

  static DrawingGlobals globals;
  InitializeDrawingGlobals(&globals.currentPort);
  SetCursorImage(&globals.arrow);
  run("xdotool windowfocus --sync " + hostWindow());
  run("xdotool mousemove --window " + hostWindow() + " 123 45 mousedown 1 keydown a");
  EXPECT_TRUE(eventually([] { return platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
  EXPECT_TRUE(eventually([] { return platform::GetAsyncKeyState('A'); }));
  platform::POINT mouse;
  platform::GetCursorPos(&mouse);
  EXPECT_EQ(std::pair(mouse.x, mouse.y), std::pair(123, 45));
  run("xdotool mouseup 1 keyup a");
  EXPECT_TRUE(eventually([] { return !platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
  EXPECT_TRUE(eventually(showsDesktop)) << "with the cursor";
  // Caps Lock is pressed again after the c, so it changes just that letter. Ctrl turns C, the
  // third letter, into character 3.
  EXPECT_EQ(charactersOfKeys("b B KP_Multiply Caps_Lock c Caps_Lock ctrl+c Return"),
            "bB*C\3\r\x1B");
  run("setxkbmap de");
  EXPECT_EQ(charactersOfKeys("odiaeresis slash at EuroSign"), "\xF6/@\x80\x1B");
  run("setxkbmap ru");
  // The Cyrillic letter sits on the key that is C on a Latin layout, so Ctrl with it must still
  // give 3.
  EXPECT_EQ(charactersOfKeys("ctrl+Cyrillic_es"), "\3\x1B");
  run("setxkbmap gr");
  EXPECT_EQ(charactersOfKeys("ctrl+semicolon"), "\x11\x1B") << "in the place of Q";
  // Num Lock is switched off again, because the same key must next count as the left arrow.
  EXPECT_EQ(charactersOfKeys("Num_Lock " + keypad4 + " Num_Lock"), "4\x1B");
  run("xdotool keydown " + keypad4);
  EXPECT_TRUE(eventually([] { return platform::GetAsyncKeyState(platform::VK_LEFT); }));
  run("xdotool keyup " + keypad4);

  run("xdotool mousedown 1");
  EXPECT_TRUE(eventually([] { return platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
  const std::string window = hostWindow();
  // The button goes up after the window has gone, so the window can't see the release; the state
  // must not stay down.
  run("xdotool windowunmap --sync " + window + " mouseup 1");
  EXPECT_TRUE(eventually([] { return !platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
  run("xdotool windowmap --sync " + window + " click 1");  // SDL passes its press over

  run("xdotool mousedown 1");
  EXPECT_TRUE(eventually([] { return platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
  LibraryTerminate();
  EXPECT_TRUE(eventually([] { return hostWindow().empty(); })) << "it goes with the library";
  EXPECT_FALSE(desktop::hasDisplay());
  run("xdotool mouseup 1");
  EXPECT_TRUE(eventually([] { return !platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
  desktop::setMode({.width = 320, .height = 200, .bitsPerPixel = 8});
  LibraryInitialize(0);
  paintScreen({0, 0, 0xFFFF}, {0, 0, 200, 320});
  EXPECT_TRUE(eventually(showsDesktop)) << "in another mode";
  EXPECT_TRUE(isBlackBesideDesktop(400, 260));

  // Passing null for the new action just reads the present one. The window must leave both signals
  // their usual effect; being ignored is accepted as well, since a process can inherit that.
  for (const int signal : {SIGINT, SIGTERM}) {
    struct sigaction action;
    sigaction(signal, nullptr, &action);
    EXPECT_TRUE(action.sa_handler == SIG_DFL || action.sa_handler == SIG_IGN);
  }
  EXPECT_FALSE(desktop::closeRequested());
  closeHostWindow();
  EXPECT_TRUE(eventually(desktop::closeRequested));
}

TEST(HostWindow, SaysWhenNoDisplayAnswers) {
  // The threadsafe style runs the test program anew for the child, which so starts without a
  // display that an earlier test has opened.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto look = [] {
    // Set inside the child, so this process keeps its own display. The exit code is hasDisplay()
    // itself: 0 stands for none.
    setenv("DISPLAY", ":4711", 1);
    std::exit(desktop::hasDisplay());
  };
  EXPECT_EXIT(look(), testing::ExitedWithCode(0), "can't open its window");
}

}  // namespace
