// The tree of windows: making and ending them, and where they lie.

#include <algorithm>

#include "platform/user/menus/menu_state.h"
#include "platform/user/messages/queues.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {

// The root is made on first use and kept by a plain pointer, while the handle table holds the
// object. Its stock mark makes beginToEnd refuse it, so DestroyWindow leaves it alone. It has no
// parent, and that is where the walks up the tree end.
WindowObject& desktopWindow() {
  static WindowObject* only = nullptr;
  if (!only) {
    auto window = std::make_shared<WindowObject>();
    only = window.get();
    window->stock = true;
    window->style = WS_POPUP | WS_VISIBLE;
    window->itsClass = std::make_shared<WindowClass>();
    window->itsClass->name = "Desktop";
    addObject<HWND>(std::move(window));
  }
  return *only;
}

// Climbs until the parent is the desktop. The desktop itself has no parent and is answered as it
// is.
WindowObject& topLevelOf(WindowObject& window) {
  return window.parent && !window.isTopLevel() ? topLevelOf(*window.parent) : window;
}

HWND topLevelWindow(HWND window) {
  return withWindow(window, [](WindowObject& w) { return topLevelOf(w).hwnd(); });
}

// Climbs towards the root. A null window, or one in another branch, runs out of parents and gives
// false.
bool isWithin(const WindowObject* window, const WindowObject& ancestor) {
  while (window && window != &ancestor) window = window->parent;
  return window != nullptr;
}

// One hidden ancestor hides what lies below it. The climb ends at the desktop, which is created
// with WS_VISIBLE.
bool isVisible(const WindowObject& window) {
  return window.has(WS_VISIBLE) && (!window.parent || isVisible(*window.parent));
}

// Climbs no further than the top-level window, so the desktop's own style has no say in it.
bool takesInput(const WindowObject& window) {
  return !window.has(WS_DISABLED) &&
         (window.isTopLevel() || !window.parent || takesInput(*window.parent));
}

// Takes turns with clientOnScreen up to the root, adding the corners of frame and client area at
// each level. With the desktop at (0, 0), a top-level frame at (100, 50) whose client area starts
// at (4, 23) puts a child's frame corner of (10, 10) at (114, 83).
RECT frameOnScreen(const WindowObject& window) {
  if (!window.parent) return window.frame;
  const RECT around = clientOnScreen(*window.parent);
  return moved(window.frame, around.left, around.top);
}

RECT clientOnScreen(const WindowObject& window) {
  const RECT frame = frameOnScreen(window);
  return moved(window.client, frame.left, frame.top);
}

HWND GetDesktopWindow() {
  const auto lock = lockGdi();
  screen();
  return desktopWindow().hwnd();
}

// ---- Making

namespace {

/// Each a step further down than the one before.
RECT defaultFrame(std::int32_t width, std::int32_t height) {
  constexpr int first = 44, step = 24, steps = 8;
  const auto& all = desktopWindow().children;
  const auto shown = std::ranges::count_if(all, [](auto* each) { return each->has(WS_VISIBLE); });
  // Goes by the number of visible top-level windows and starts over after eight: none gives 44,
  // three give 116, seven give 212, eight give 44 again.
  const int place = first + static_cast<int>(shown) % steps * step;
  return {place, place, place + width, place + height};
}

RECT firstFrame(const CREATESTRUCTA& wish) {
  // CW_USEDEFAULT in cx decides for both sizes, and cy isn't looked at then; x does the same for
  // the place. Negative sizes become 0.
  const bool sized = wish.cx != CW_USEDEFAULT;
  const std::int32_t width = sized ? std::max(wish.cx, 0) : screen().mode.width / 2;
  const std::int32_t height = sized ? std::max(wish.cy, 0) : screen().mode.height / 2;
  if (wish.x == CW_USEDEFAULT) return defaultFrame(width, height);
  return {wish.x, wish.y, wish.x + width, wish.y + height};
}

/// Hidden, and told nothing yet.
HWND addWindow(const CREATESTRUCTA& wish) {
  // No message is sent from here, for the lock is held to the end; CreateWindowExA sends them
  // afterwards.
  const auto lock = lockGdi();
  screen();
  const bool isChild = wish.style & WS_CHILD;
  WindowObject* const given = find<WindowObject>(wish.hwndParent);
  const auto window = std::make_shared<WindowObject>();
  window->itsClass = findClass(wish.lpszClass);
  window->parent = isChild ? given : &desktopWindow();
  // A child without a living parent fails here, as does an unknown class. A parent that is ending
  // takes no new children, so none is added after tellAndRemove has listed them.
  if (!window->itsClass || !window->parent || window->parent->ending) return nullptr;
  if (!addObject<HWND>(window)) return nullptr;
  window->procedure = window->itsClass->description.lpfnWndProc;
  window->queue = ownQueue();
  window->frame = firstFrame(wish);
  // WS_VISIBLE is left out until CreateWindowExA calls ShowWindow, so the window isn't seen before
  // WM_CREATE has been answered. A style with neither WS_CHILD nor WS_POPUP gets a caption.
  window->style =
      (wish.style & ~WS_VISIBLE) | (wish.style & (WS_CHILD | WS_POPUP) ? 0 : WS_CAPTION);
  window->extendedStyle = wish.dwExStyle;
  window->title = wish.lpszName;
  // The back of the list is the lowest place. A child starts there; a top-level window is brought
  // to the top once its owner is set.
  window->parent->children.push_back(window.get());
  if (isChild) {
    window->words[GWL_ID] = reinterpret_cast<std::intptr_t>(wish.hMenu);
  } else {
    window->menu = wish.hMenu;
    // The owner is a top-level window even when a child was named as the parent. The desktop has
    // no parent, so naming it gives no owner.
    if (given && given->parent) window->owner = topLevelOf(*given).hwnd();
    reorder(*window, HWND_TOP);
  }
  layOutFrame(*window);
  return window->hwnd();
}

void notifyParent(HWND window, std::uint32_t what) {
  const bool tells = GetWindowLongA(window, GWL_STYLE) & WS_CHILD &&
                     !(GetWindowLongA(window, GWL_EXSTYLE) & WS_EX_NOPARENTNOTIFY);
  if (!tells) return;
  const auto id = static_cast<std::int32_t>(GetWindowLongA(window, GWL_ID));
  // The event is in the low word and the child's number in the high one: WM_CREATE (1) from child
  // 5 arrives as 0x00050001. A number of more than 16 bits loses its upper part.
  SendMessageA(GetParent(window), WM_PARENTNOTIFY, MAKELONG(static_cast<std::int32_t>(what), id),
               reinterpret_cast<LPARAM>(window));
}

}  // namespace

HWND CreateWindowExA(std::uint32_t extendedStyle, const char* className, const char* title,
                     std::uint32_t style, std::int32_t x, std::int32_t y, std::int32_t width,
                     std::int32_t height, HWND parent, HMENU menu, HINSTANCE module,
                     void* parameter) {
  // CREATESTRUCTA has its fields in the reverse order of these parameters: height before width, y
  // before x. A null title becomes an empty one, since addWindow makes a std::string of it.
  CREATESTRUCTA wish{
      parameter,          module,    menu,         parent, height, width, y, x, style,
      title ? title : "", className, extendedStyle};
  const HWND window = addWindow(wish);
  const auto record = reinterpret_cast<LPARAM>(&wish);
  // WM_NCCREATE refuses with 0 and WM_CREATE with -1; after a refusal of the first, the second
  // isn't sent.
  if (!SendMessageA(window, WM_NCCREATE, 0, record) ||
      SendMessageA(window, WM_CREATE, 0, record) == -1) {
    DestroyWindow(window);
    return nullptr;
  }
  if (measureBarItems(window)) DrawMenuBar(window);
  announcePlace(window, 0);
  notifyParent(window, WM_CREATE);
  if (style & WS_VISIBLE) ShowWindow(window, SW_SHOW);
  // The handlers that ran above may have destroyed the window, so it is looked up once more before
  // its handle is given out.
  return IsWindow(window) ? window : nullptr;
}

// ---- Ending

namespace {

// A copy of the handles, topmost first, to be walked without the lock. Any of them may be gone
// when its turn comes, so the callers have to allow for that.
std::vector<HWND> childrenOf(HWND window) {
  return withWindow(window, [](WindowObject& w) {
    std::vector<HWND> all;
    for (const WindowObject* child : w.children) all.push_back(child->hwnd());
    return all;
  });
}

/// False when somebody is at it already.
bool beginToEnd(HWND window) {
  // The mark is read and set under one lock, so of several callers just one gets true. A window
  // that is gone gives false too.
  return withWindow(window,
                    [](WindowObject& w) { return !w.stock && !std::exchange(w.ending, true); });
}

// Needs the lock and sends nothing. Each call takes its window out of the parent's children, which
// is what ends the loop over them.
void removeWindow(WindowObject& window) {
  while (!window.children.empty()) removeWindow(*window.children.back());
  Attention& now = attention();
  for (HWND* each : {&now.active, &now.focus, &now.capture})
    if (*each == window.hwnd()) *each = nullptr;
  window.queue->forget(window.hwnd());
  DestroyMenu(window.menu);
  std::erase(window.parent->children, &window);
  ++screen().arrangement;
  // This comes last: the handle table holds the object, so the reference may be dead afterwards.
  handles().remove(window.handle);
}

// WM_DESTROY reaches a parent before its children, WM_NCDESTROY after them. The children are
// listed after WM_DESTROY, as its handler may have ended some. One that another call is ending is
// passed over, but if it is still there, removeWindow takes it out with its parent.
void tellAndRemove(HWND window) {
  SendMessageA(window, WM_DESTROY, 0, 0);
  for (const HWND child : childrenOf(window))
    if (beginToEnd(child)) tellAndRemove(child);
  SendMessageA(window, WM_NCDESTROY, 0, 0);
  withWindow(window, removeWindow);
}

}  // namespace

// The parent hears of it while the window is still whole; then the windows it owns end, it is
// hidden, gives up the input, and is removed. A handler that calls this again for the same window
// gets false.
bool DestroyWindow(HWND window) {
  if (!beginToEnd(window)) return false;
  notifyParent(window, WM_DESTROY);
  for (const HWND other : childrenOf(GetDesktopWindow()))
    if (GetWindow(other, GW_OWNER) == window) DestroyWindow(other);
  if (GetWindowLongA(window, GWL_STYLE) & WS_VISIBLE)
    SetWindowPos(window, nullptr, 0, 0, 0, 0, keepsItsPlace | SWP_HIDEWINDOW);
  // Has to follow the hiding, because handInputOn expects a window that is hidden already.
  handInputOn(window);
  tellAndRemove(window);
  return true;
}

bool IsWindow(HWND window) {
  return withWindow(window, [](WindowObject&) { return true; });
}

bool IsWindowVisible(HWND window) { return withWindow(window, isVisible); }

// ---- Relatives

HWND GetParent(HWND window) {
  // A child answers its parent and a popup its owner; another top-level window answers null even
  // when it has an owner.
  return withWindow(window, [](WindowObject& w) {
    if (w.has(WS_CHILD) && w.parent) return w.parent->hwnd();
    return w.has(WS_POPUP) ? w.owner : nullptr;
  });
}

// isWithin counts a window as within itself, so that case is taken out first.
bool IsChild(HWND parent, HWND window) {
  return parent != window && withWindow(parent, [window](WindowObject& w) {
           return isWithin(find<WindowObject>(window), w);
         });
}

HWND GetWindow(HWND window, std::uint32_t relation) {
  return withWindow(window, [relation](WindowObject& w) -> HWND {
    if (relation == GW_OWNER) return w.owner;
    const WindowObject* const around = relation == GW_CHILD ? &w : w.parent;
    if (!around) return nullptr;
    auto place = around->children.begin();
    // The next entry is the window just beneath. For the lowest one the step reaches the end of
    // the list, which gives null.
    if (relation == GW_HWNDNEXT) place = std::ranges::find(around->children, &w) + 1;
    return place == around->children.end() ? nullptr : (*place)->hwnd();
  });
}

bool EnumWindows(WNDENUMPROC procedure, LPARAM parameter) {
  // Walks a copy, as the procedure is called without the lock and may make or end windows. Ended
  // ones are left out, and new ones aren't visited.
  for (const HWND each : childrenOf(GetDesktopWindow()))
    if (IsWindow(each) && !procedure(each, parameter)) return false;
  return true;
}

bool EnumChildWindows(HWND parent, WNDENUMPROC procedure, LPARAM parameter) {
  // A window comes before its own children. False from the procedure ends the walk on the levels
  // above too; a window that it has just destroyed has no children left to visit.
  for (const HWND each : childrenOf(parent)) {
    if (IsWindow(each) && !procedure(each, parameter)) return false;
    if (!EnumChildWindows(each, procedure, parameter)) return false;
  }
  return true;
}

/// The deepest windows first. A disabled child leaves the mouse to what lies beneath it.
static void collectWindowsAt(const WindowObject& window, POINT point, std::vector<HWND>& found) {
  if (!window.has(WS_VISIBLE) || !contains(frameOnScreen(window), point)) return;
  // The null entry for a disabled top-level window makes targetAt stop without a window, so the
  // mouse doesn't reach what lies behind it.
  if (window.has(WS_DISABLED) && window.parent) {
    if (window.isTopLevel()) found.push_back(nullptr);
    return;
  }
  // Children are tried only inside the parent's client area, so what sticks out of it can't be
  // hit.
  if (contains(clientOnScreen(window), point))
    for (const WindowObject* child : window.children) collectWindowsAt(*child, point, found);
  found.push_back(window.hwnd());
}

MouseTarget targetAt(POINT point) {
  const HWND desktop = GetDesktopWindow();
  std::vector<HWND> candidates;
  // Collected under the lock but asked without it, since WM_NCHITTEST runs window procedures.
  // HTTRANSPARENT passes the question on to the next candidate.
  withWindow(desktop, [&](WindowObject& w) { collectWindowsAt(w, point, candidates); });
  for (const HWND each : candidates) {
    if (!each || each == desktop) return {each, HTCLIENT};
    const LRESULT part = SendMessageA(each, WM_NCHITTEST, 0, MAKELONG(point.x, point.y));
    if (part != HTTRANSPARENT) return {each, static_cast<std::int32_t>(part)};
  }
  return {};
}

HWND WindowFromPoint(POINT point) { return targetAt(point).window; }

// ---- Coordinates

bool GetWindowRect(HWND window, RECT* rectangle) {
  return withWindow(window, [rectangle](WindowObject& w) {
    *rectangle = frameOnScreen(w);
    return true;
  });
}

bool GetClientRect(HWND window, RECT* rectangle) {
  return withWindow(window, [rectangle](WindowObject& w) {
    *rectangle = {0, 0, widthOf(w.client), heightOf(w.client)};
    return true;
  });
}

/// A null window is the desktop.
static bool movePoint(HWND window, POINT* point, int direction) {
  // With the client area at (114, 83), (5, 5) becomes (119, 88) for direction 1, and -1 leads
  // back. A null window leaves the point as it is.
  return !window || withWindow(window, [&](WindowObject& w) {
    const RECT client = clientOnScreen(w);
    point->x += direction * client.left;
    point->y += direction * client.top;
    return true;
  });
}

bool ClientToScreen(HWND window, POINT* point) { return movePoint(window, point, 1); }
bool ScreenToClient(HWND window, POINT* point) { return movePoint(window, point, -1); }

bool IntersectRect(RECT* out, const RECT* one, const RECT* other) {
  // Worked out before anything is written, so out may be one of the inputs.
  const RECT common = intersect(*one, *other);
  *out = isEmpty(common) ? RECT{} : common;
  return !isEmpty(common);
}

bool PtInRect(const RECT* rectangle, POINT point) { return contains(*rectangle, point); }

}  // namespace lumenfold::platform
