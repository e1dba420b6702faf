// Which window shows where. `rearrange` is the one place where that changes.

#include "platform/user/windows/arrangement.h"

#include <algorithm>

#include "platform/gdi/surface_lock.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {
namespace {

Region operator&(const Region& a, const Region& b) { return Region::combine(a, b, RGN_AND); }
Region operator|(const Region& a, const Region& b) { return Region::combine(a, b, RGN_OR); }
// The usual precedence holds for regions too: - binds before &, and & before |.
Region operator-(const Region& a, const Region& b) { return Region::combine(a, b, RGN_DIFF); }

/// Counts what makes the pixels stale that a CS_SAVEBITS window has kept.
std::uint32_t lastingChanges = 0;

// Climbs to the desktop, cutting the area to each ancestor's client area and taking away the
// visible siblings above.
Region uncovered(const WindowObject& window, Region area) {
  for (const WindowObject* w = &window; w->parent; w = w->parent) {
    area = area & Region(clientOnScreen(*w->parent));
    // A child without WS_CLIPSIBLINGS may draw over its siblings, so they take nothing from it.
    // Top-level windows are clipped whatever their style says.
    if (!w->isTopLevel() && !w->has(WS_CLIPSIBLINGS)) continue;
    for (const WindowObject* sibling : w->parent->children) {
      if (sibling == w) break;
      if (sibling->has(WS_VISIBLE)) area = area - Region(frameOnScreen(*sibling));
    }
  }
  return area;
}

}  // namespace

Region visibleFrame(const WindowObject& window) {
  return isVisible(window) ? uncovered(window, Region(frameOnScreen(window))) : Region();
}

// With children, the area they cover stays in even under WS_CLIPCHILDREN.
Region visibleClient(const WindowObject& window, bool withChildren) {
  if (!isVisible(window)) return {};
  Region area(clientOnScreen(window));
  if (window.has(WS_CLIPCHILDREN) && !withChildren)
    for (const WindowObject* child : window.children)
      if (child->has(WS_VISIBLE)) area = area - Region(frameOnScreen(*child));
  return uncovered(window, area);
}

static Region hiddenBy(const WindowObject& window) {
  if (!window.has(WS_VISIBLE)) return {};
  const RECT frame = frameOnScreen(window);
  // Without a painted part on record, an ordinary window hides all of its frame, while a
  // transparent one hides only what its children do.
  if (!window.painted && !(window.extendedStyle & WS_EX_TRANSPARENT)) return Region(frame);
  Region parts = window.painted.value_or(Region());
  // Painted parts count from the frame's corner: (0, 0, 10, 10) in a window at (100, 50) becomes
  // (100, 50, 110, 60).
  parts.offset(frame.left, frame.top);
  for (const WindowObject* child : window.children) parts = parts | hiddenBy(*child);
  return parts & Region(frame);
}

void findWhatIsHiddenBy(HWND window, HRGN out) {
  withWindow(window, [out](WindowObject& w) {
    if (auto* region = find<RegionObject>(out)) region->region = hiddenBy(w);
  });
}

void hideOnlyBeneath(HWND window, const RECT& part) {
  withWindow(window, [&part](WindowObject& w) { w.painted = Region(part); });
  // Nothing has moved, but what shows through this window has changed, so it counts as a new
  // arrangement.
  noteArrangementChange();
}

std::uint32_t windowArrangement() {
  const auto lock = lockGdi();
  return screen().arrangement;
}

void noteArrangementChange() {
  const auto lock = lockGdi();
  ++screen().arrangement;
}

void fitDesktopToScreen() {
  WindowObject& desktop = desktopWindow();
  desktop.frame = desktop.client = screen().bitmap->raster.bounds();
  // Pixels kept under the former mode must not be put back.
  ++lastingChanges;
  exposeOnDesktop(Region(desktop.frame));
  // Posted rather than sent, so the window's procedure doesn't run in the middle of this change.
  if (const HWND active = attention().active; active && screen().mode.bitsPerPixel == 8)
    PostMessageA(active, WM_QUERYNEWPALETTE, 0, 0);
}

void fitDesktopToPalette(std::uint32_t groundBefore) {
  ++lastingChanges;
  Region ground(desktopWindow().frame);
  for (WindowObject* each : desktopWindow().children) {
    // What is left after the visible top-level windows is the bare ground. The loop also has
    // frames and the visible children right beneath them painted anew in the new colours.
    if (each->has(WS_VISIBLE)) ground = ground - Region(each->frame);
    refreshFrame(*each);
    for (WindowObject* child : each->children)
      if (isVisible(*child)) exposeInWindow(*child, Region(frameOnScreen(*child)));
  }
  // Others may have drawn there, so only the ground's own pixels change.
  const Raster& raster = screen().bitmap->raster;
  // With a palette a pixel is one byte, so the row can be searched bytewise for the old index.
  const auto before = static_cast<std::uint8_t>(groundBefore);
  const auto now = static_cast<std::uint8_t>(groundPixel());
  for (const RECT& part : ground.rectangles())
    for (int y = part.top; y < part.bottom; ++y)
      std::replace(raster.row(y) + part.left, raster.row(y) + part.right, before, now);
}

// ---- Order

/// Takes the windows that a window owns along, directly or through others.
static void liftOwnedAbove(WindowObject& owner) {
  auto& all = owner.parent->children;
  // A copy, because the loop changes the list it would otherwise walk through.
  const std::vector<WindowObject*> beneath(std::ranges::find(all, &owner) + 1, all.end());
  for (WindowObject* each : beneath) {
    if (each->owner != owner.hwnd()) continue;
    std::erase(all, each);
    // Right above the owner: with A and B owned by O, the order O, A, B becomes A, O, B and then
    // A, B, O, so the two keep their order.
    all.insert(std::ranges::find(all, &owner), each);
    liftOwnedAbove(*each);
  }
}

void reorder(WindowObject& window, HWND after) {
  // Below itself means no change; further down the window would be gone from the list and end up
  // at the bottom.
  if (after == window.hwnd()) return;
  auto& siblings = window.parent->children;
  std::erase(siblings, &window);
  auto place = after == HWND_TOP ? siblings.begin() : siblings.end();
  const auto above = std::ranges::find(siblings, find<WindowObject>(after));
  if (above != siblings.end()) place = above + 1;
  // A window never goes beneath its owner. Sending W to the bottom of X, O, Y, where O owns it,
  // gives place 3, but O is at 1, so the result is X, W, O, Y. Without an owner among the siblings
  // the place stands.
  place = std::min(place, std::ranges::find(siblings, find<WindowObject>(window.owner)));
  siblings.insert(place, &window);
  if (!window.isTopLevel()) return;
  liftOwnedAbove(window);
  // Brings topmost windows to the front and keeps the order within both groups, so HWND_TOP puts
  // an ordinary window right beneath them.
  std::stable_partition(siblings.begin(), siblings.end(),
                        [](auto* w) { return w->extendedStyle & WS_EX_TOPMOST; });
}

// ---- Changes

namespace {

/// A window before or after a change, on the screen.
struct Placing {
  // Computes everything at once and keeps it by value, so one taken before a change still tells
  // the old state after it.
  explicit Placing(const WindowObject& window)
      : frame(frameOnScreen(window)), client(clientOnScreen(window)), shown(visibleFrame(window)) {}
  friend bool operator==(const Placing&, const Placing&) = default;
  RECT frame, client;
  Region shown;
};

// The raster's upper left corner lands at (x, y), and only pixels within the area are written.
void copyToScreen(const Region& area, const Raster& from, int x, int y) {
  const Raster& to = screen().bitmap->raster;
  copyPixels(to, area.rectangles(), Axis(x, from.width, to.width, 0, from.width, from.width),
             Axis(y, from.height, to.height, 0, from.height, from.height), from, copySource, 0);
}

std::shared_ptr<BitmapObject> copyOfScreen(const RECT& area) {
  const Raster& from = screen().bitmap->raster;
  const int width = widthOf(area), height = heightOf(area);
  // Same layout and colours as the screen, so pixels go there and back without conversion.
  auto copy = std::make_shared<BitmapObject>(width, height, from.layout, false);
  copy->raster.colors = from.colors;
  const RECT all = copy->raster.bounds();
  copyPixels(copy->raster, {&all, 1}, Axis(0, width, width, area.left, width, from.width),
             Axis(0, height, height, area.top, height, from.height), from, copySource, 0);
  return copy;
}

/// Moves what showed of a window along, and answers where that is now.
Region carryPixels(const WindowObject& window, const Placing& before, const Placing& after) {
  // Measured at the client area's corner, since the contents hang on that and not on the frame.
  const int x = after.client.left - before.client.left, y = after.client.top - before.client.top;
  const std::uint32_t classStyle = window.itsClass->description.style;
  // Such a class draws differently at another size, so none of its pixels are kept and all of it
  // gets painted.
  if ((classStyle & CS_HREDRAW && widthOf(before.client) != widthOf(after.client)) ||
      (classStyle & CS_VREDRAW && heightOf(before.client) != heightOf(after.client)))
    return {};
  const bool sameShape =
      moved(before.frame, x, y) == after.frame && moved(before.client, x, y) == after.client;
  // If the window only moved, its frame moves along with the rest. If its shape changed, only
  // client pixels can stay: a window widened from 200 to 250 keeps its old contents, while the
  // frame and the new strip are painted.
  Region kept = sameShape ? before.shown : before.shown & Region(before.client);
  kept.offset(x, y);
  kept = kept & (sameShape ? after.shown : after.shown & Region(after.client));
  if ((x != 0 || y != 0) && kept.kind() != NULLREGION) {
    const RECT box = kept.box();
    // Goes through a copy because source and target lie on the same screen and may overlap.
    copyToScreen(kept, copyOfScreen(moved(box, -x, -y))->raster, box.left, box.top);
  }
  return kept;
}

/// Keeps what a CS_SAVEBITS window is about to cover, or puts it back: then it answers true.
bool keepOrRestoreCovered(WindowObject& window, const Placing& before, const Placing& after) {
  const bool showed = before.shown.kind() != NULLREGION, shows = after.shown.kind() != NULLREGION;
  if (!(window.itsClass->description.style & CS_SAVEBITS)) {
    // An ordinary window that was or is visible may have changed what lies beneath a window with
    // CS_SAVEBITS, so this makes all pixels kept so far stale.
    if (showed || shows) ++lastingChanges;
    return false;
  }
  if (before == after) return false;
  // Taken out at any change, so kept pixels serve once at most; a window that moves while shown
  // loses them.
  const auto covered = std::exchange(window.covered, nullptr);
  if (!showed && shows) {
    // The window's data says it is visible, but nothing of it has been drawn yet, so the screen
    // still holds what it is about to cover.
    window.covered = copyOfScreen(after.frame);
    window.coveredAt = lastingChanges;
  }
  // A menu that appeared when the count was 7 is put back if it is still 7 on hiding. If an
  // ordinary window has moved meanwhile, the count is higher and the usual painting has to do it.
  if (!covered || shows || window.coveredAt != lastingChanges) return false;
  copyToScreen(before.shown, covered->raster, before.frame.left, before.frame.top);
  return true;
}

using ShownParts = std::map<const WindowObject*, Region>;

/// Within an area of the screen.
ShownParts shownParts(const Region& area) {
  ShownParts parts;
  const RECT box = area.box();
  Region rest = area & Region(desktopWindow().frame);
  for (const WindowObject* each : desktopWindow().children) {
    if (!each->has(WS_VISIBLE) || isEmpty(intersect(each->frame, box))) continue;
    // Going from the topmost down, each window takes its part out of the rest, and what nobody
    // took belongs to the desktop. Windows that don't touch the area get no entry.
    parts[each] = rest & Region(each->frame);
    rest = rest - parts[each];
  }
  parts[&desktopWindow()] = rest;
  return parts;
}

std::ptrdiff_t placeAmongSiblings(const WindowObject& window) {
  const auto& siblings = window.parent->children;
  return std::ranges::find(siblings, &window) - siblings.begin();
}

/// Of all windows that change their order with this one.
Region framesOfFamily(const WindowObject& owner) {
  // Owned windows are lifted along with their owner, so their frames may show differently after
  // the change as well.
  Region frames(owner.frame);
  for (const WindowObject* each : owner.parent->children)
    if (each->owner == owner.hwnd()) frames = frames | framesOfFamily(*each);
  return frames;
}

/// Changes a window's place, size, order, frame or visibility. What showed of a top-level window
/// moves along; children lie over each other, so they are painted anew.
template <typename Change>
void rearrange(WindowObject& window, const RECT& newFrame, Change change) {
  const Placing before(window);
  const std::ptrdiff_t placeBefore = placeAmongSiblings(window);
  // Has to cover the state before and after, but is needed before the change happens; that is why
  // the new frame is passed in. Children need none, as they are painted by another path.
  const Region affected =
      window.isTopLevel() ? framesOfFamily(window) | Region(newFrame) : Region();
  ShownParts showed = shownParts(affected);
  change();
  // Client areas follow from the new frame, so this comes before anything below measures them.
  layOutFrame(window);
  ++screen().arrangement;
  // What still waits to be painted is cut to the new client size, or painting could be due outside
  // of it.
  window.update = window.update & Region({0, 0, widthOf(window.client), heightOf(window.client)});
  const Placing after(window);
  if (!window.isTopLevel()) {
    // Neither place, visible part nor order has changed, so nothing is painted.
    if (before == after && placeBefore == placeAmongSiblings(window)) return;
    // A child that newly shows needs only itself painted. One that moves or goes also uncovers its
    // parent, so the parent is exposed there.
    const bool appears = before.shown.kind() == NULLREGION;
    return exposeInWindow(appears ? window : *window.parent, before.shown | after.shown);
  }
  const bool restored = keepOrRestoreCovered(window, before, after);
  // Counts the carried pixels as already shown in the new place, so they are not painted again.
  showed[&window] = carryPixels(window, before, after);
  Region exposed;
  // Whatever a window shows now but didn't before is due. If W moves from x 0..100 to 30..130, its
  // own pixels came along and the window beneath it is due only at 0..30.
  for (const auto& [each, shows] : shownParts(affected)) exposed = exposed | (shows - showed[each]);
  exposeOnDesktop(exposed, restored);
}

/// What the flags leave as it is gets its present value.
void complete(WINDOWPOS& wish, const RECT& frame) {
  if (wish.flags & SWP_NOMOVE) {
    wish.x = frame.left;
    wish.y = frame.top;
  }
  if (wish.flags & SWP_NOSIZE) {
    wish.cx = widthOf(frame);
    wish.cy = heightOf(frame);
  }
}

void carryOut(WindowObject& window, WINDOWPOS& wish) {
  // Once more, because the window's procedure may have changed the flags, and the frame may be
  // another by now.
  complete(wish, window.frame);
  const SIZE clientBefore{widthOf(window.client), heightOf(window.client)};
  const RECT frame{wish.x, wish.y, wish.x + std::max(wish.cx, 0), wish.y + std::max(wish.cy, 0)};
  rearrange(window, frame, [&] {
    window.frame = frame;
    if (!(wish.flags & SWP_NOZORDER)) reorder(window, wish.hwndInsertAfter);
    // A window that is being destroyed can't be shown again.
    if (wish.flags & SWP_SHOWWINDOW && !window.ending) window.style |= WS_VISIBLE;
    if (wish.flags & SWP_HIDEWINDOW) window.style &= ~WS_VISIBLE;
  });
  if (wish.flags & SWP_FRAMECHANGED) refreshFrame(window);
  // The client area can change without a new size being asked for, as when the frame's style
  // changes. Clearing the flag lets WM_WINDOWPOSCHANGED tell of it.
  if (clientBefore != SIZE{widthOf(window.client), heightOf(window.client)})
    wish.flags &= ~SWP_NOSIZE;
}

}  // namespace

bool SetWindowPos(HWND window, HWND after, std::int32_t x, std::int32_t y, std::int32_t width,
                  std::int32_t height, std::uint32_t flags) {
  WINDOWPOS wish{window, after, x, y, width, height, flags};
  const bool movable = withWindow(window, [&](WindowObject& w) {
    // The window's procedure gets real numbers in WM_WINDOWPOSCHANGING even for what stays as it
    // is, and may alter them in place.
    complete(wish, w.frame);
    return !w.stock;
  });
  if (!movable) return false;
  SendMessageA(window, WM_WINDOWPOSCHANGING, 0, reinterpret_cast<LPARAM>(&wish));
  bool activates = false;
  {
    // Held only for the change itself. The messages before and after run foreign procedures, which
    // may draw and must not find the screen locked by this call.
    const auto nobodyDraws = lockStillScreen();
    activates = withWindow(window, [&](WindowObject& w) {
      carryOut(w, wish);
      return w.has(WS_VISIBLE) && !w.has(WS_CHILD) && !(wish.flags & SWP_NOACTIVATE);
    });
  }
  settleExposures();
  SendMessageA(window, WM_WINDOWPOSCHANGED, 0, reinterpret_cast<LPARAM>(&wish));
  // Only now that the window is hidden can another one take over its input.
  if (wish.flags & SWP_HIDEWINDOW) handInputOn(window);
  if (activates) activate(window, WA_ACTIVE);
  return true;
}

void announcePlace(HWND window, std::uint32_t flags) {
  const RECT client = withWindow(
      window, [](WindowObject& w) { return moved(w.client, w.frame.left, w.frame.top); });
  if (!(flags & SWP_NOMOVE)) SendMessageA(window, WM_MOVE, 0, MAKELONG(client.left, client.top));
  if (!(flags & SWP_NOSIZE))
    SendMessageA(window, WM_SIZE, 0, MAKELONG(widthOf(client), heightOf(client)));
}

// ---- Showing

constexpr std::uint32_t unusualSize = WS_MINIMIZE | WS_MAXIMIZE;

/// WS_MINIMIZE, WS_MAXIMIZE or 0. There is no task bar: a minimised window is its caption.
static void changeSizeState(HWND window, std::uint32_t state) {
  const auto frame = withWindow(window, [state](WindowObject& w) -> std::optional<RECT> {
    if ((w.style & unusualSize) == state) return std::nullopt;
    // Noted only when leaving the normal state, so going from minimised to maximised doesn't
    // overwrite the frame to come back to.
    if (!(w.style & unusualSize)) w.normalFrame = w.frame;
    w.style = (w.style & ~unusualSize) | state;
    RECT wanted = w.normalFrame;
    // Keeps the normal place and width; only the height shrinks.
    if (state == WS_MINIMIZE) wanted.bottom = wanted.top + smallestFrame(w).cy;
    if (state == WS_MAXIMIZE)
      wanted = {0, 0, widthOf(w.parent->client), heightOf(w.parent->client)};
    return wanted;
  });
  // Left out if the state was already the one asked for. It sends messages, so it waits until the
  // window's data is no longer being worked on.
  if (frame)
    SetWindowPos(window, nullptr, frame->left, frame->top, widthOf(*frame), heightOf(*frame),
                 SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
}

bool ShowWindow(HWND window, std::int32_t how) {
  if (!IsWindow(window) || window == GetDesktopWindow()) return false;
  // The size comes first, so a hidden window already has its new frame when it appears.
  if (how == SW_SHOWNORMAL || how == SW_RESTORE) changeSizeState(window, 0);
  if (how == SW_SHOWMINIMIZED || how == SW_MINIMIZE) changeSizeState(window, WS_MINIMIZE);
  if (how == SW_SHOWMAXIMIZED) changeSizeState(window, WS_MAXIMIZE);
  const bool before = GetWindowLongA(window, GWL_STYLE) & WS_VISIBLE, now = how != SW_HIDE;
  if (before == now) return before;
  SendMessageA(window, WM_SHOWWINDOW, now, 0);
  std::uint32_t flags = keepsItsPlace | (now ? SWP_SHOWWINDOW : SWP_HIDEWINDOW);
  const bool activates = now && how != SW_SHOWNOACTIVATE && how != SW_SHOWNA &&
                         how != SW_MINIMIZE && !(GetWindowLongA(window, GWL_STYLE) & WS_CHILD);
  // Showing a window this way also brings it to the top; the other ways leave order and activation
  // alone.
  if (activates) flags &= ~(SWP_NOACTIVATE | SWP_NOZORDER);
  SetWindowPos(window, HWND_TOP, 0, 0, 0, 0, flags);
  return before;
}

bool GetWindowPlacement(HWND window, WINDOWPLACEMENT* out) {
  return withWindow(window, [out](WindowObject& w) {
    out->showCmd = w.has(WS_MINIMIZE)   ? SW_SHOWMINIMIZED
                   : w.has(WS_MAXIMIZE) ? SW_SHOWMAXIMIZED
                                        : SW_SHOWNORMAL;
    // `normalFrame` is set on leaving the normal state, so in that state the present frame is the
    // right answer.
    out->rcNormalPosition = w.style & unusualSize ? w.normalFrame : w.frame;
    return true;
  });
}

}  // namespace lumenfold::platform
