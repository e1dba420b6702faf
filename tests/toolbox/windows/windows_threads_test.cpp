// The user, a drawing thread and the client's loop all at once.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <atomic>
#include <future>
#include <thread>

#include "platform/system/system.h"
#include "support/native_windows.h"
#include "support/test_windows.h"

using namespace lumenfold;
using namespace lumenfold::platform;

TEST(WindowThreads, ABlockedLoopWakesForInputAndPostedMessagesOfOtherThreads) {
  const TestWindow window({40, 40, 200, 300});
  // Types 200 letters and moves the mouse in between, while the loop below sleeps and wakes. The
  // last letter and the posted message mark the end.
  std::thread user([native = window.native()] {
    for (int i = 0; i < 200; ++i) {
      desktop::moveMouse(60 + i, 100);
      desktop::typeText("k");
    }
    desktop::typeText("!");
    PostMessageA(native, WM_USER, 0, 0);
  });
  std::string typed;
  bool posted = false;
  // Waits for both marks, in whichever order they come. Characters appear as messages of their own
  // after TranslateMessage, so they are gathered in a later pass than their keys.
  for (MSG message; !(posted && typed.ends_with('!')) && GetMessageA(&message, nullptr, 0, 0);) {
    if (message.message == WM_CHAR) typed += static_cast<char>(message.wParam);
    posted |= message.message == WM_USER;
    TranslateMessage(&message);
    DispatchMessageA(&message);
  }
  user.join();
  EXPECT_EQ(typed, std::string(200, 'k') + '!');
}

TEST(WindowThreads, TheDesktopsClosingGoesOnWhenAThreadEndsWithItsWindow) {
  const auto open = [](int left) {
    return CreateWindowExA(0, paperClass(), "", WS_OVERLAPPEDWINDOW | WS_VISIBLE, left, 40, 200,
                           200, nullptr, nullptr, nullptr, nullptr);
  };
  const auto dispatchUntilClosed = [](HWND window) {
    for (MSG message; IsWindow(window) && GetMessageA(&message, nullptr, 0, 0);)
      DispatchMessageA(&message);
  };
  for (int i = 0; i < 10; ++i) {
    // Declared before the future, whose destructor waits for the thread, so it outlives the thread
    // that writes to it.
    std::atomic<HWND> behind = nullptr;
    const std::future<void> other = std::async(std::launch::async, [&] {
      behind = open(40);
      behind.notify_one();
      dispatchUntilClosed(behind);
    });
    // The front window may open only after the other one, or it would not lie above it. One
    // request has to close both, passing from this thread's window to the other's.
    behind.wait(nullptr);
    const HWND front = open(400);
    desktop::requestClose();
    dispatchUntilClosed(front);
    ASSERT_EQ(other.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  }
}

TEST(WindowThreads, AThreadAtInterruptLevelHearsOfChangesWhileWindowsComeAndGo) {
  const StoppedClock clock;  // on a slow machine the thread would give up waiting for the screen
  const TestWindow window({40, 40, 200, 300});
  std::atomic<bool> done = false;
  std::thread painter([&done, port = static_cast<ToolboxWindow*>(window)] {
    // Done on the painting thread itself, since it registers its own id, and undone there before
    // it ends.
    RegisterInterruptThread(GetCurrentThreadId(), nullptr);
    while (!done) {
      const ErrorCode notice = BeginScreenAccess(port);
      // The window stays in place and is just covered and uncovered, so a notice of a move would
      // be wrong.
      EXPECT_TRUE(notice == noError || notice == windowUncoveredNotice) << notice;
      EndScreenAccess(port);
      std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
    UnregisterInterruptThread(GetCurrentThreadId());
  });
  for (int i = 0; i < 20; ++i) {
    const TestWindow cover({100, 100, 300, 300});
    CycleScreenAccess(window);
    BringWindowToFront(window);
  }
  // The thread uses the window's port, so it has to be finished before the window goes.
  done = true;
  painter.join();
}
