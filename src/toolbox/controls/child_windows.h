// The native child windows behind controls and lists.
#pragma once

#include <lumenfold/platform/controls.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/windows.h>

#include <functional>
#include <optional>
#include <utility>

#include "drawing/geometry/rectangles.h"
#include "frame/threads/library_lock.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_port_scope.h"

namespace lumenfold {

struct ChildMessage {
  platform::HWND window;
  std::uint32_t number;
  platform::WPARAM wParam;
  platform::LPARAM lParam;
  platform::WNDPROC previous;

  platform::LRESULT passOn() const {
    // A held button or scroll bar is followed in there.
    return callInWaitScope(platform::CallWindowProcA, previous, window, number, wParam, lParam);
  }
  /// Of a mouse message.
  PointVH pointOnScreen() const;
  template <typename Record>
  Record& record() const {
    return *reinterpret_cast<Record*>(lParam);
  }
};

/// None: the window's own procedure gets the message.
using Answer = std::optional<platform::LRESULT>;

/// Lets a member of a component see a window's messages first, under the library lock. Whatever
/// reaches the client may end component and window: ask IsWindow before going on.
class MessageHook {
 public:
  MessageHook() = default;
  ~MessageHook() { detach(); }
  MessageHook(const MessageHook&) = delete;

  template <typename Owner>
  void attach(platform::HWND window, Owner* owner, Answer (Owner::*handler)(const ChildMessage&)) {
    attach(window, [owner, handler](const ChildMessage& m) { return (owner->*handler)(m); });
  }
  void detach();

 private:
  using Handler = std::function<Answer(const ChildMessage&)>;
  void attach(platform::HWND window, Handler handler);
  static platform::LRESULT procedure(platform::HWND, std::uint32_t, platform::WPARAM,
                                     platform::LPARAM);

  platform::HWND window_ = nullptr;
  platform::WNDPROC previous_ = nullptr;
  Handler handler_;
};

/// Its id is the time.
platform::HWND createChild(platform::HWND parent, const char* className, const char* title,
                           std::uint32_t style, const Rectangle& place,
                           std::uint32_t extendedStyle = 0, std::optional<std::uint32_t> id = {});
/// Registers a class whose windows paint nothing by themselves, unless it is there; answers the
/// name.
const char* blankClass(const char* name);
/// A blank window around others, which gets what they tell their parent.
platform::HWND createFrame(platform::HWND parent, const char* className, std::uint32_t style,
                           const Rectangle& place, std::uint32_t extendedStyle = 0);
/// A frame's parent learns of the frame's children, for a dialog gives them its font.
void passOnChildCreation(const ChildMessage& message);

void moveChild(platform::HWND window, int left, int top);
void sizeChild(platform::HWND window, int width, int height);
void placeChild(platform::HWND window, const Rectangle& place);
void redrawChild(platform::HWND window);
/// With what its parent's class is erased with.
void eraseChild(platform::HWND window, platform::HDC context, const platform::RECT& area);
platform::RECT clientAreaOf(platform::HWND window);
platform::HFONT fontOf(platform::HWND window);

/// A window's device context for a scope, with a font unless that is null.
class ChildContext {
 public:
  explicit ChildContext(platform::HWND window, platform::HFONT font = nullptr,
                        bool overChildren = false);
  ~ChildContext() { platform::ReleaseDC(window_, context_); }
  ChildContext(const ChildContext&) = delete;
  operator platform::HDC() const { return context_; }

  platform::SIZE extentOf(std::string_view text) const;
  platform::TEXTMETRICA metrics() const;

 private:
  platform::HWND window_;
  platform::HDC context_;
};

/// From BeginPaint to EndPaint.
class PaintScope {
 public:
  explicit PaintScope(platform::HWND window) : window_(window) {
    platform::BeginPaint(window, &paint_);
  }
  ~PaintScope() { platform::EndPaint(window_, &paint_); }
  PaintScope(const PaintScope&) = delete;
  platform::HDC context() const { return paint_.hdc; }

 private:
  platform::HWND window_;
  platform::PAINTSTRUCT paint_{};
};

}  // namespace lumenfold
