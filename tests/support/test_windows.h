// Windows of a test's own.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/shapes.h>
#include <lumenfold/windows.h>

#include "support/desktop_user.h"

namespace lumenfold {

/// Visible, with a close box, and closed at the end of its scope.
class TestWindow {
 public:
  explicit TestWindow(const Rectangle& bounds, std::int16_t frame = windowFrame::sizable,
                      Word behind = inFront)
      : window_(CreateNativeWindow(nullptr, &bounds, CountedString("Test"), true, frame, behind,
                                   true, 0)) {}
  ~TestWindow() { close(); }
  TestWindow(const TestWindow&) = delete;

  // The member is null before the window is destroyed, so the conversions give null from then on.
  // After an explicit close() the destructor hands DestroyNativeWindow null rather than the old
  // pointer.
  void close() { DestroyNativeWindow(std::exchange(window_, nullptr)); }

  operator ToolboxWindow*() const { return window_; }
  ToolboxWindow* operator->() const { return window_; }
  platform::HWND native() const { return GetNativeWindowHandle(window_); }

  /// Both on the screen.
  platform::RECT frame() const {
    platform::RECT area{};
    platform::GetWindowRect(native(), &area);
    return area;
  }
  platform::RECT client() const {
    platform::RECT area{};
    platform::GetClientRect(native(), &area);
    // GetClientRect measures from the client area's own corner, so area.right and area.bottom are
    // its width and height. With a corner at (50, 80), an area of 200 by 100 becomes {50, 80, 250,
    // 180}.
    const platform::POINT corner = pointIn(window_, {0, 0});
    return {corner.x, corner.y, corner.x + area.right, corner.y + area.bottom};
  }
  // Taken from the frame at each call, so it follows a window that was moved or resized.
  platform::POINT caption() const { return {frame().left + 30, frame().top + 10}; }
  platform::POINT closeBox() const { return {frame().right - 12, frame().top + 12}; }

  /// Its port is current afterwards.
  void paint(const RGBTriple& color) const {
    // Must come first: the colour and the rectangle go to whichever port is current.
    SetCurrentPort(window_);
    SetForegroundRGB(&color);
    PaintRectangle(&window_->portRect);
  }

 private:
  ToolboxWindow* window_;
};

}  // namespace lumenfold
