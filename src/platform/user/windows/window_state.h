// What is behind a window's handle. All of it is under the GDI lock, and no window procedure is
// called under that lock: a service looks or changes in one scope, then sends, then looks anew, for
// any message may end any window.
#pragma once

#include <lumenfold/platform/windows.h>

#include <any>
#include <map>
#include <utility>

#include "platform/gdi/screen.h"
#include "platform/user/look.h"

namespace lumenfold::platform {

struct ThreadQueue;

struct WindowClass {
  WNDCLASSA description;
  std::string name;
  bool predefined = false;
};

struct WindowObject : ObjectOf<Kind::window> {
  std::shared_ptr<WindowClass> itsClass;
  WNDPROC procedure = DefWindowProcA;
  std::shared_ptr<ThreadQueue> queue;  // null: the desktop's own window
  bool ending = false;
  bool isToClose = false;    // with the whole desktop, when its turn comes
  int timesToldToClose = 0;  // since it has asked about that; the others wait only the first time

  WindowObject* parent = nullptr;       // null: the desktop's own window
  std::vector<WindowObject*> children;  // the topmost first
  HWND owner = nullptr;
  HWND formerFocus = nullptr;  // had the focus in it when another became active

  RECT frame{};        // in the parent's client area
  RECT client{};       // from the frame's top left
  RECT normalFrame{};  // while it is minimised or maximised
  std::uint32_t style = 0, extendedStyle = 0;
  std::string title;
  HMENU menu = nullptr;
  std::int32_t pressedBox = HTNOWHERE;

  std::map<std::int32_t, std::intptr_t> words;  // by their GWL_ indices
  std::map<std::string, void*> properties;
  std::any control;  // what the procedure of a predefined class keeps

  Region update, unerased;  // in the client area
  bool paintDue = false;    // also when there is no client area
  bool frameDue = false;
  bool exposed = false;  // frame and erasing don't wait for WM_PAINT
  /// What it paints, from the frame's top left. None: all of it.
  std::optional<Region> painted;

  std::shared_ptr<BitmapObject> covered;  // CS_SAVEBITS
  std::uint32_t coveredAt = 0;

  HWND hwnd() const { return static_cast<HWND>(handle); }
  bool isTopLevel() const { return parent && !parent->parent; }
  bool has(std::uint32_t styles) const { return (style & styles) == styles; }
};

/// Who gets the input.
struct Attention {
  HWND active = nullptr, focus = nullptr, capture = nullptr;
  HWND closing = nullptr;  // was told last to close with the whole desktop
  HWND grab = nullptr;     // of a menu or a drag: mouse and keys alike
  HWND pressed = nullptr;  // last: both presses of a double click meet it
  bool applicationActive = false;
  HWND left = nullptr;  // was active when the person turned to another program
  bool away = false;    // he is still there
};
Attention& attention();

/// Calls the function with the window under the lock; for one that is gone it answers 0 or empty.
template <typename Function>
auto withWindow(HWND window, Function function) {
  const auto lock = lockGdi();
  WindowObject* const object = find<WindowObject>(window);
  using Result = decltype(function(*object));
  return object ? function(*object) : Result();
}

// ---- Classes

/// A class that is always there. At file level: `static const PredefinedClass button({...});`
struct PredefinedClass {
  explicit PredefinedClass(const WNDCLASSA& description);
};
std::shared_ptr<WindowClass> findClass(const char* name);

/// How names are compared: classes, properties, registered messages and formats.
std::string withoutCase(std::string_view name);

/// As much as fits, and a zero byte; answers the length.
std::int32_t copyText(std::string_view text, char* out, std::int64_t size);

// ---- Under the lock: the tree

WindowObject& desktopWindow();
WindowObject& topLevelOf(WindowObject& window);
bool isWithin(const WindowObject* window, const WindowObject& ancestor);  // or the same
bool isVisible(const WindowObject& window);
bool takesInput(const WindowObject& window);  // neither it nor a parent is disabled

RECT frameOnScreen(const WindowObject& window);
RECT clientOnScreen(const WindowObject& window);

/// What no other window covers, in screen coordinates.
Region visibleClient(const WindowObject& window, bool withChildren = false);
Region visibleFrame(const WindowObject& window);

/// The visible ones of a window and all below it, each before those that paint over it.
std::vector<WindowObject*> paintOrder(WindowObject& window);

/// An area of the screen shows anew. Unless its old pixels are back, the empty ground is painted.
void exposeOnDesktop(const Region& area, bool pixelsRestored = false);
/// The same within a window, which is erased by its own thread.
void exposeInWindow(WindowObject& window, const Region& area);

// ---- Without the lock

/// The window itself, or the one that it lies in.
HWND topLevelWindow(HWND window);

/// Frames and erases what has been exposed of the calling thread's windows.
void settleExposures();
/// WM_PAINT of a window that draws nothing: its children stay as they are where it isn't erased.
void paintGroundOnly(HWND window);

void activate(HWND window, std::uint16_t how);
/// The topmost one that a user could choose.
void activateFront();
void deactivateApplication();
/// The same until `reactivateApplication`.
void leaveApplication();
void reactivateApplication();
/// Whether the focus that it gets only comes back with its window. A client that raises an alert
/// when it is told of the focus would do so for ever.
bool regainsFocus(HWND window);
/// The window is hidden now: activation, focus and capture go elsewhere.
void handInputOn(HWND window);

/// The window that the mouse belongs to at a point of the screen, and its part there.
struct MouseTarget {
  HWND window = nullptr;  // null over a disabled window
  std::int32_t part = HTNOWHERE;
};
MouseTarget targetAt(POINT point);

/// A context of GetDC or GetWindowDC for a scope.
class WindowContext {
 public:
  explicit WindowContext(HDC context) : context_(context) {}
  ~WindowContext() { ReleaseDC(nullptr, context_); }
  WindowContext(const WindowContext&) = delete;
  operator HDC() const { return context_; }

 private:
  HDC context_;
};

}  // namespace lumenfold::platform
