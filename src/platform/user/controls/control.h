// What the predefined controls share. A kind is a class with one object for each window:
//
//   class Button : public Control { ... };
//   const PredefinedClass buttons(describeControl<Button>("Button"));
//
// Only the window's thread touches the object. It outlives its window until the message at hand is
// answered, so a parent may destroy a control while it is told something.
#pragma once

#include <lumenfold/platform/controls.h>

#include <functional>

#include "platform/user/windows/window_state.h"

namespace lumenfold::platform {

struct Message {
  std::uint32_t number;
  WPARAM wParam;
  LPARAM lParam;

  int index() const { return static_cast<std::int32_t>(wParam); }
  template <typename T>
  T* pointer() const {
    return reinterpret_cast<T*>(lParam);
  }
};

class Control {
 public:
  explicit Control(HWND window) : window_(window) {}
  virtual ~Control() = default;
  Control(const Control&) = delete;

  /// A kind answers what is its own, and leaves the rest to this.
  virtual LRESULT answer(const Message& message);
  HWND window() const { return window_; }

 protected:
  /// All of the client area: nothing erases it before.
  virtual void paint(HDC context) = 0;
  /// Meanwhile: whether the context can draw any of the area.
  bool isDue(RECT area) const { return IntersectRect(&area, &area, &areaDue_); }

  std::uint32_t style() const {
    return static_cast<std::uint32_t>(GetWindowLongA(window_, GWL_STYLE));
  }
  void removeStyles(std::uint32_t styles) const;
  std::uint32_t id() const { return static_cast<std::uint32_t>(GetWindowLongA(window_, GWL_ID)); }
  std::string title() const;
  RECT client() const;
  bool isEnabled() const { return IsWindowEnabled(window_); }
  bool hasFocus() const { return GetFocus() == window_; }
  /// At a click. A top-level window that has it and wants characters keeps it.
  void takeFocus() const;
  HFONT font() const { return font_ ? font_ : look::plainFont(); }
  int lineHeight() const;
  /// With what the window around it is erased with.
  void eraseGround(HDC context, const RECT& area) const;
  SystemColor textColor(SystemColor usual) const { return isEnabled() ? usual : COLOR_GRAYTEXT; }

  /// Paints at once, unless that is going on. Null: all of it.
  void repaint(const RECT* area = nullptr) const;
  void notify(std::uint16_t code) const;

 private:
  HWND window_;
  HFONT font_ = nullptr;
  bool painting_ = false;
  RECT areaDue_{};
};

/// Null for a window of another kind.
template <typename Kind>
std::shared_ptr<Kind> controlOf(HWND window) {
  return withWindow(window, [](WindowObject& w) {
    const auto* control = std::any_cast<std::shared_ptr<Control>>(&w.control);
    return control ? std::dynamic_pointer_cast<Kind>(*control) : nullptr;
  });
}

template <typename Kind>
LRESULT controlProcedure(HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam) {
  withWindow(window, [window](WindowObject& w) {
    if (!w.control.has_value())
      w.control = std::shared_ptr<Control>(std::make_shared<Kind>(window));
  });
  const std::shared_ptr<Control> control = controlOf<Kind>(window);
  return control ? control->answer({number, wParam, lParam})
                 : DefWindowProcA(window, number, wParam, lParam);
}

template <typename Kind>
WNDCLASSA describeControl(const char* name, std::uint32_t style = 0) {
  return {.style = CS_HREDRAW | CS_VREDRAW | style,
          .lpfnWndProc = controlProcedure<Kind>,
          .lpszClassName = name};
}

/// Until the button goes up: tells where on the screen the mouse is whenever it has moved, and, as
/// a key repeats, when it is time to do a step again. False when something has come in between,
/// such as an alert of the client's, and the button went up elsewhere.
bool followMouse(HWND window, POINT start, const std::function<void(POINT, bool repeat)>& follow);

POINT onScreen(HWND window, POINT inClient);
POINT inClient(HWND window, POINT onScreen);
inline bool isHeld(std::int32_t key) { return GetKeyState(key) < 0; }

}  // namespace lumenfold::platform
