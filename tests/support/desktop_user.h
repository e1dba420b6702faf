// The desktop's user in a test: a ScriptedUser on a stopped clock, and a client's event loop.
//
//   DesktopUser user;
//   user.click(pointIn(window, {10, 10})).key('A');
//   const std::vector<ToolboxEvent> events = user.events();
//
// A test that stops the clock itself does so before it makes the user.
#pragma once

#include <lumenfold/events.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/scripted_user.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include <optional>
#include <vector>

namespace lumenfold {

/// Dispatches all messages that wait now.
inline void dispatchMessages() {
  using namespace platform;
  for (MSG message; PeekMessageA(&message, nullptr, 0, 0, PM_REMOVE | peekPastQuit);) {
    TranslateMessage(&message);
    DispatchMessageA(&message);
  }
}

/// A point of a window's client area, on the screen.
inline platform::POINT pointIn(const DrawingPort* window, PointVH point) {
  platform::POINT place{point.h, point.v};
  platform::ClientToScreen(GetNativeWindowHandle(window), &place);
  return place;
}

class ClockStoppedOnce {
 protected:
  ClockStoppedOnce() {
    if (!platform::clockIsStopped()) stopped_.emplace();
  }

 private:
  std::optional<platform::StoppedClock> stopped_;
};

class DesktopUser : private ClockStoppedOnce, public platform::ScriptedUser {
 public:
  /// A click that is over, with the mouse gone, before the program looks.
  void tap(platform::POINT place) {
    then([place] {
      platform::desktop::moveMouse(place.x, place.y);
      platform::desktop::pressMouse();
      platform::desktop::releaseMouse();
      platform::desktop::moveMouse(0, 0);
    });
    wait(100);
  }

  /// A drag that is over, with the mouse gone and no key held, long before a timer of the program
  /// has done its work.
  void dragInTimer(platform::POINT from, platform::POINT to, platform::HWND window) {
    static platform::POINT end;
    end = to;
    press(from).then([window] {
      platform::SetTimer(window, 99, 1,
                         [](platform::HWND own, std::uint32_t, std::uintptr_t id, std::uint32_t) {
                           platform::KillTimer(own, id);
                           platform::desktop::moveMouse(end.x, end.y);
                           platform::desktop::releaseMouse();
                           platform::desktop::moveMouse(0, 0);
                           for (const int key : {platform::VK_SHIFT, platform::VK_MENU})
                             platform::desktop::releaseKey(key);
                           platform::letTimePass(600);
                         });
    });
    wait(100);
  }

  /// Takes the steps while messages are dispatched; events stay in their queues.
  void finish() { runUntilDone(PumpOneMessage.enter); }

  /// Takes the steps in an event loop. An update that the handler leaves undone is thrown away.
  void handleEvents(const std::function<void(const ToolboxEvent&)>& handler) {
    runUntilDone([&handler] {
      ToolboxEvent event;
      if (!EventGetNext(eventMask::all, &event)) return;
      handler(event);
      if (event.what != updateEvent) return;
      WindowBeginUpdate(event.window());
      WindowEndUpdate(event.window());
    });
  }

  /// The same, and answers those of the mask.
  std::vector<ToolboxEvent> events(std::uint16_t mask = eventMask::all) {
    std::vector<ToolboxEvent> found;
    handleEvents([&](const ToolboxEvent& event) {
      if (mask >> event.what & 1) found.push_back(event);
    });
    return found;
  }
};

}  // namespace lumenfold
