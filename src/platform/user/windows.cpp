/*
 * Keeps a tree of windows beneath one desktop window and works out from it which pixels each of
 * them shows. Siblings are listed from the topmost down, and a frame counts from its parent's
 * corner, so a place on the screen is a sum up the tree. Changes to a window that exists go
 * through `rearrange`, which compares what is visible before and after, moves the pixels that stay
 * and paints ground elsewhere. Services take the GDI lock and call each other while they hold it,
 * so it must let the same thread in again.
 */
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <algorithm>

#include "platform/gdi/screen.h"

namespace lumenfold::platform {

// Made at the first call. The handle table owns it, and `stock` makes DestroyWindow refuse it, so
// the bare pointer stays good. The test for null has no lock of its own: callers hold the GDI
// lock.
WindowObject& desktopWindow() {
  static WindowObject* only = nullptr;
  if (!only) {
    auto window = std::make_shared<WindowObject>();
    only = window.get();
    window->stock = true;
    window->style = WS_POPUP | WS_VISIBLE;
    addObject<HWND>(std::move(window));
  }
  return *only;
}

// A child at (10, 20) in a window at (100, 50) on a desktop at (0, 0) starts at (110, 70).
POINT originOnScreen(const WindowObject& window) {
  POINT origin{};
  for (const WindowObject* w = &window; w; w = w->parent) {
    origin.x += w->frame.left;
    origin.y += w->frame.top;
  }
  return origin;
}

static RECT onScreen(const WindowObject& window) {
  const POINT origin = originOnScreen(window);
  const RECT& frame = window.frame;
  return {origin.x, origin.y, origin.x + frame.right - frame.left,
          origin.y + frame.bottom - frame.top};
}

// One hidden ancestor is enough to hide a window; the walk reaches null only if all of them are
// visible.
static bool isVisible(const WindowObject* window) {
  while (window && (window->style & WS_VISIBLE)) window = window->parent;
  return !window;
}

Region visibleRegion(const WindowObject& window) {
  if (!isVisible(&window)) return {};
  Region area(onScreen(window));
  const auto subtract = [&area](const WindowObject& other) {
    if (other.style & WS_VISIBLE) area = Region::combine(area, Region(onScreen(other)), RGN_DIFF);
  };
  if (window.style & WS_CLIPCHILDREN)
    for (const WindowObject* child : window.children) subtract(*child);
  // Ancestors count too: at each level the area is cut to the parent and loses what lies above
  // that ancestor.
  for (const WindowObject* w = &window; w->parent; w = w->parent) {
    area = Region::combine(area, Region(onScreen(*w->parent)), RGN_AND);
    for (const WindowObject* sibling : w->parent->children) {
      // The list starts with the topmost, so whatever follows lies beneath and covers nothing
      // here.
      if (sibling == w) break;
      subtract(*sibling);
    }
  }
  return area;
}

void paintGround(const Region& area) {
  const auto paint = [](const Region& part, COLORREF color) {
    const Raster& raster = screen().bitmap->raster;
    fillPixels(raster, part.rectangles(), raster.bounds(), copyPattern,
               ColorCodec(raster).toPixel(swapColor(color)));
  };
  Region rest = area;
  for (const WindowObject* window : desktopWindow().children) {
    const Region covered = Region::combine(rest, visibleRegion(*window), RGN_AND);
    paint(covered, GetSysColor(COLOR_WINDOW));
    // What a higher window has taken is gone from the rest, so no pixel is painted twice.
    rest = Region::combine(rest, covered, RGN_DIFF);
  }
  paint(rest, GetSysColor(COLOR_BACKGROUND));
}

/// Changes a window's place, size, order or visibility. What showed of it moves along; the rest of
/// what it uncovers or covers anew becomes empty ground.
template <typename Change>
static void rearrange(WindowObject& window, Change change) {
  // Both must be taken before the change, since they are computed from the very frames, styles and
  // order that it alters.
  const Region before = visibleRegion(window);
  const POINT from = originOnScreen(window);
  change();
  ++screen().arrangement;
  const Region after = visibleRegion(window);
  const POINT to = originOnScreen(window);
  const std::int32_t x = to.x - from.x, y = to.y - from.y;
  Region kept = before;
  kept.offset(x, y);
  // A free window moved from x 0..100 to 30..130 keeps 30..130, and 0..30 becomes ground. A part
  // that was covered before isn't in here even if it shows now, as the screen never had its
  // pixels.
  kept = Region::combine(kept, after, RGN_AND);
  if ((x != 0 || y != 0) && kept.kind() != NULLREGION) {
    const HDC context = GetDC(nullptr);
    // The copy below works on the whole bounding box; this clip keeps it from writing over other
    // windows in the gaps.
    find<ContextObject>(context)->clip = kept;
    const RECT box = kept.box();
    BitBlt(context, box.left, box.top, box.right - box.left, box.bottom - box.top, context,
           box.left - x, box.top - y, SRCCOPY);
    ReleaseDC(nullptr, context);
  }
  paintGround(Region::combine(Region::combine(before, after, RGN_OR), kept, RGN_DIFF));
}

// ---- Services

HWND GetDesktopWindow() {
  const auto lock = lockGdi();
  screen();
  return static_cast<HWND>(desktopWindow().handle);
}

HWND CreateWindowExA(std::uint32_t extendedStyle, const char* className, const char* title,
                     std::uint32_t style, std::int32_t x, std::int32_t y, std::int32_t width,
                     std::int32_t height, HWND parent, HMENU, HINSTANCE, void*) {
  const auto lock = lockGdi();
  screen();
  // Only a child needs a parent that exists. For others the parent given is ignored and the
  // desktop takes its place.
  WindowObject* above = style & WS_CHILD ? find<WindowObject>(parent) : &desktopWindow();
  if (!above) return nullptr;
  auto object = std::make_shared<WindowObject>();
  WindowObject& window = *object;
  window.parent = above;
  window.frame = {x, y, x + std::max(width, 0), y + std::max(height, 0)};
  // Created hidden, or ShowWindow below would find nothing to change and leave the ground
  // unpainted.
  window.style = style & ~WS_VISIBLE;
  window.extendedStyle = extendedStyle;
  window.className = className ? className : "";
  window.title = title ? title : "";
  const auto handle = addObject<HWND>(std::move(object));
  if (!handle) return nullptr;
  // New windows start on top. The list holds bare pointers and the handle table owns the objects,
  // so DestroyWindow has to take them out of both.
  above->children.insert(above->children.begin(), &window);
  if (style & WS_VISIBLE) ShowWindow(handle, SW_SHOW);
  return handle;
}

bool DestroyWindow(HWND window) {
  const auto lock = lockGdi();
  auto* object = find<WindowObject>(window);
  if (!object || object->stock) return false;
  // Hidden while still in the tree, as the ground can only be painted right with its place known.
  ShowWindow(window, SW_HIDE);
  // Each call takes the front child out of this list, which is what ends the loop.
  while (!object->children.empty())
    DestroyWindow(static_cast<HWND>(object->children.front()->handle));
  std::erase(object->parent->children, object);
  handles().remove(window);
  ++screen().arrangement;
  return true;
}

bool IsWindow(HWND window) {
  const auto lock = lockGdi();
  return find<WindowObject>(window) != nullptr;
}

bool ShowWindow(HWND window, std::int32_t how) {
  const auto lock = lockGdi();
  auto* object = find<WindowObject>(window);
  if (!object || object->stock) return false;
  // Looks at the window's own style only: a child can count as shown while its parent is hidden.
  // The answer is this former state, not success.
  const bool before = object->style & WS_VISIBLE, now = how != SW_HIDE;
  if (before != now) rearrange(*object, [object] { object->style ^= WS_VISIBLE; });
  return before;
}

bool IsWindowVisible(HWND window) {
  const auto lock = lockGdi();
  const auto* object = find<WindowObject>(window);
  return object && isVisible(object);
}

/// Puts a window above all of its siblings, below all, or right below one of them.
static void reorder(WindowObject& window, HWND after) {
  auto& siblings = window.parent->children;
  std::erase(siblings, &window);
  auto place = after == HWND_TOP ? siblings.begin() : siblings.end();
  const auto above = std::find(siblings.begin(), siblings.end(), find<WindowObject>(after));
  // With A, B, C, putting A after B first leaves B, C and then gives B, A, C. A handle that is no
  // sibling leaves the place at the top or the end.
  if (above != siblings.end()) place = above + 1;
  siblings.insert(place, &window);
}

bool SetWindowPos(HWND window, HWND after, std::int32_t x, std::int32_t y, std::int32_t width,
                  std::int32_t height, std::uint32_t flags) {
  const auto lock = lockGdi();
  auto* object = find<WindowObject>(window);
  if (!object || object->stock) return false;
  rearrange(*object, [&] {
    RECT& frame = object->frame;
    const SIZE size = flags & SWP_NOSIZE ? SIZE{frame.right - frame.left, frame.bottom - frame.top}
                                         : SIZE{std::max(width, 0), std::max(height, 0)};
    const POINT place = flags & SWP_NOMOVE ? POINT{frame.left, frame.top} : POINT{x, y};
    frame = {place.x, place.y, place.x + size.cx, place.y + size.cy};
    if (!(flags & SWP_NOZORDER)) reorder(*object, after);
    if (flags & SWP_SHOWWINDOW) object->style |= WS_VISIBLE;
    // Comes last, so hiding wins where both flags are set.
    if (flags & SWP_HIDEWINDOW) object->style &= ~WS_VISIBLE;
  });
  return true;
}

bool GetWindowRect(HWND window, RECT* rectangle) {
  const auto lock = lockGdi();
  const auto* object = find<WindowObject>(window);
  if (object) *rectangle = onScreen(*object);
  return object != nullptr;
}

bool GetClientRect(HWND window, RECT* rectangle) {
  // There is no border here: the client area is the whole frame, counted from its own corner.
  if (!GetWindowRect(window, rectangle)) return false;
  *rectangle = {0, 0, rectangle->right - rectangle->left, rectangle->bottom - rectangle->top};
  return true;
}

/// A null window is the desktop.
static bool movePoint(HWND window, POINT* point, int direction) {
  const auto lock = lockGdi();
  const auto* object = find<WindowObject>(window);
  // Null leaves the point as it is and succeeds; any other handle without a window fails.
  if (!object) return window == nullptr;
  const POINT origin = originOnScreen(*object);
  point->x += direction * origin.x;
  point->y += direction * origin.y;
  return true;
}

bool ClientToScreen(HWND window, POINT* point) { return movePoint(window, point, 1); }
bool ScreenToClient(HWND window, POINT* point) { return movePoint(window, point, -1); }

HWND GetParent(HWND window) {
  const auto lock = lockGdi();
  const auto* object = find<WindowObject>(window);
  // The desktop is the parent of top-level windows within the tree, but callers get null for them.
  if (!object || !(object->style & WS_CHILD)) return nullptr;
  return static_cast<HWND>(object->parent->handle);
}

HDC GetDC(HWND window) {
  const auto lock = lockGdi();
  screen();
  if (window && !find<WindowObject>(window)) return nullptr;
  auto context = makeContext();
  context->window = window;
  return addObject<HDC>(std::move(context));
}

bool ReleaseDC(HWND, HDC context) {
  const auto lock = lockGdi();
  const auto* object = find<ContextObject>(context);
  if (!object || object->bitmap) return false;
  return DeleteDC(context);
}

}  // namespace lumenfold::platform
