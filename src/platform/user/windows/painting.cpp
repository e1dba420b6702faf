// Update regions, and the way from an uncovered area to WM_PAINT.

#include <utility>

#include "platform/user/messages/queues.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {

// ---- Contexts

static HDC contextOf(HWND window, bool withFrame, bool overChildren = false) {
  const auto lock = lockGdi();
  screen();
  // A null window is let through, but a handle that no longer leads to a window gets no context.
  if (window && !find<WindowObject>(window)) return nullptr;
  auto context = makeContext();
  context->window = window;
  context->withFrame = withFrame;
  context->overChildren = overChildren;
  return addObject<HDC>(std::move(context));
}

HDC GetDC(HWND window) { return contextOf(window, false); }
HDC GetWindowDC(HWND window) { return contextOf(window, true); }
HDC getContextOverChildren(HWND window) { return contextOf(window, false, true); }

// The window doesn't matter. A context that draws into a bitmap is refused and stays as it is.
bool ReleaseDC(HWND, HDC context) {
  const auto lock = lockGdi();
  const auto* object = find<ContextObject>(context);
  return object && !object->bitmap && DeleteDC(context);
}

// Works from the window's present place and what shows of it, not from those at the time of GetDC.
// Once the window is gone the canvas is empty.
WindowCanvas canvasOfWindow(const ContextObject& context) {
  const auto* object = find<WindowObject>(context.window);
  if (!object) return {};
  const RECT place = context.withFrame ? frameOnScreen(*object) : clientOnScreen(*object);
  return {{place.left, place.top},
          context.withFrame ? visibleFrame(*object) : visibleClient(*object, context.overChildren)};
}

// ---- What is to be painted

std::vector<WindowObject*> paintOrder(WindowObject& window) {
  if (!isVisible(window)) return {};
  // A window comes before its children, so what they draw ends up on top. An invisible one drops
  // out with all that is in it.
  std::vector<WindowObject*> order{&window};
  const auto add = [&order](WindowObject* child, bool transparent) {
    if (((child->extendedStyle & WS_EX_TRANSPARENT) != 0) != transparent) return;
    const auto below = paintOrder(*child);
    order.insert(order.end(), below.begin(), below.end());
  };
  // Children are listed from the top down. Opaque ones go first; transparent ones follow from the
  // bottom up, since each shows what was painted beneath it. From A, T1, B, T2 with both T
  // transparent comes A, B, T2, T1.
  for (WindowObject* child : window.children) add(child, false);
  for (auto child = window.children.rbegin(); child != window.children.rend(); ++child)
    add(*child, true);
  return order;
}

namespace {

// In rising order of urgency, for invalidateChildren takes the greater of two.
enum class Erasing { none, whenPainted, atOnce };

void invalidateChildren(WindowObject& window, const Region& area, Erasing erasing);

/// The area is on the screen. A parent paints over its children, so they follow it.
void invalidate(WindowObject& window, const Region& area, Erasing erasing, bool withChildren) {
  const RECT client = clientOnScreen(window);
  const Region inside = Region::combine(area, Region(client), RGN_AND);
  if (!window.queue || inside.kind() == NULLREGION) return;
  // Kept from the client area's top left, so it stays right when the window moves: with the client
  // area at 100, 50 the screen point 110, 60 is stored as 10, 10.
  Region local = inside;
  local.offset(-client.left, -client.top);
  window.update = Region::combine(window.update, local, RGN_OR);
  // Without erasing, the area is added to the update region alone, and what was already waiting to
  // be erased stays so.
  if (erasing != Erasing::none) window.unerased = Region::combine(window.unerased, local, RGN_OR);
  window.exposed |= erasing == Erasing::atOnce;
  window.queue->noteExposure();
  if (withChildren) return invalidateChildren(window, inside, erasing);
  for (WindowObject* child : window.children)  // these lie on what it paints in any case
    if (child->has(WS_VISIBLE) && (child->extendedStyle & WS_EX_TRANSPARENT))
      invalidate(*child, inside, Erasing::none, false);
}

void invalidateChildren(WindowObject& window, const Region& area, Erasing erasing) {
  for (WindowObject* child : window.children) {
    // Measured against the whole frame, so a child that is touched only at its border gets its
    // messages too, though its update region may stay empty.
    const Region part = Region::combine(area, Region(frameOnScreen(*child)), RGN_AND);
    if (!child->has(WS_VISIBLE) || part.kind() == NULLREGION) continue;
    child->frameDue = child->paintDue = true;
    child->exposed |= erasing == Erasing::atOnce;
    child->queue->noteExposure();
    // The parent's painting has wiped out the child's ground, so at least whenPainted applies even
    // where the parent itself isn't erased.
    invalidate(*child, part, std::max(erasing, Erasing::whenPainted), true);
  }
}

// Writes straight into the screen's pixels, without a context or a message to anyone.
void paintGround(const Region& area, COLORREF color) {
  const Raster& raster = screen().bitmap->raster;
  fillPixels(raster, area.rectangles(), raster.bounds(), copyPattern,
             ColorCodec(raster).toPixel(swapColor(color)));
}

}  // namespace

void exposeInWindow(WindowObject& window, const Region& area) {
  if (area.kind() == NULLREGION) return;
  // Something of the area lies outside the client area, so the frame is hit as well.
  if (Region::combine(area, Region(clientOnScreen(window)), RGN_DIFF).kind() != NULLREGION)
    refreshFrame(window);
  invalidate(window, area, Erasing::atOnce, true);
}

void exposeOnDesktop(const Region& area, bool pixelsRestored) {
  Region rest = area;
  // From the top down: each visible window takes its part out of the rest, so those beneath get
  // only what it leaves.
  for (WindowObject* window : desktopWindow().children) {
    const Region part = Region::combine(rest, Region(window->frame), RGN_AND);
    if (!window->has(WS_VISIBLE) || part.kind() == NULLREGION) continue;
    rest = Region::combine(rest, part, RGN_DIFF);
    if (pixelsRestored) {  // but they lack what was drawn meanwhile
      refreshFrame(*window);
      invalidate(*window, part, Erasing::none, true);
      continue;
    }
    // The ground appears at once, even if the window's thread is busy; its own erasing and
    // painting follow when it handles messages.
    if (const auto color = brushColor(window->itsClass->description.hbrBackground))
      paintGround(part, *color);
    exposeInWindow(*window, part);
  }
  // No window covers what is left. Restored pixels already show the desktop there.
  if (!pixelsRestored) paintGround(rest, GetSysColor(COLOR_BACKGROUND));
}

static bool invalidateLocal(HWND window, std::optional<Region> area, bool erase) {
  return withWindow(window, [&](WindowObject& w) {
    if (!isVisible(w) || !w.queue) return true;
    const RECT client = clientOnScreen(w);
    if (area) {
      area->offset(client.left, client.top);
    } else {
      // No area means the whole client area. paintDue brings WM_PAINT even if that area is empty,
      // a case in which invalidate returns before it notifies the queue; hence the signal here.
      area = Region(client);
      w.paintDue = true;
      w.queue->wake.signal();
    }
    // Without WS_CLIPCHILDREN the window will draw across its children, so they have to paint
    // again after it.
    invalidate(w, *area, erase ? Erasing::whenPainted : Erasing::none, !w.has(WS_CLIPCHILDREN));
    return true;
  });
}

static bool validateLocal(HWND window, const std::optional<Region>& area) {
  return withWindow(window, [&](WindowObject& w) {
    w.update = area ? Region::combine(w.update, *area, RGN_DIFF) : Region();
    // What needn't be painted needn't be erased either, so the unerased part stays within the
    // update region. With 0 to 100 waiting, validating 0 to 60 leaves 60 to 100 in both.
    w.unerased = Region::combine(w.unerased, w.update, RGN_AND);
    if (w.update.kind() == NULLREGION) w.paintDue = false;
    return true;
  });
}

static std::optional<Region> areaOf(const RECT* rectangle) {
  return rectangle ? std::optional(Region(*rectangle)) : std::nullopt;
}

bool InvalidateRect(HWND window, const RECT* area, bool erase) {
  return invalidateLocal(window, areaOf(area), erase);
}
bool ValidateRect(HWND window, const RECT* area) { return validateLocal(window, areaOf(area)); }

// ---- Painting

namespace {

/// Draws only in the area, which is empty afterwards.
HDC contextTaking(const WindowObject& window, Region& area) {
  const HDC context = GetDC(window.hwnd());
  // The area moves into the clip and leaves an empty one behind. What becomes invalid during the
  // painting collects there and leads to another WM_PAINT instead of getting lost.
  if (auto* object = find<ContextObject>(context)) object->clip = std::exchange(area, {});
  return context;
}

/// Of a local area. Children that were made, erased or painted meanwhile are wiped out too.
void notePaintingOver(WindowObject& window, Region area) {
  // Drawing that is clipped around the children can't harm them.
  if (window.has(WS_CLIPCHILDREN) || window.children.empty()) return;
  const RECT client = clientOnScreen(window);
  area.offset(client.left, client.top);
  invalidateChildren(window, area, Erasing::whenPainted);
}

void sendFrameIfDue(HWND window) {
  // The mark is cleared before the message goes out, so a refresh during WM_NCPAINT sets it again
  // and isn't lost.
  if (withWindow(window, [](WindowObject& w) { return std::exchange(w.frameDue, false); }))
    SendMessageA(window, WM_NCPAINT, 1, 0);
}

/// False when the window has declined.
bool sendErase(HWND window, HDC context) {
  return SendMessageA(window, WM_ERASEBKGND, reinterpret_cast<WPARAM>(context), 0) != 0;
}

void eraseIfDue(HWND window) {
  const WindowContext context(withWindow(window, [](WindowObject& w) {
    // Has to come first, for contextTaking empties the region. With nothing to erase the context
    // is null and no message is sent.
    notePaintingOver(w, w.unerased);
    return w.unerased.kind() != NULLREGION ? contextTaking(w, w.unerased) : nullptr;
  }));
  if (context) sendErase(window, context);
}

}  // namespace

void settleExposures() {
  std::vector<HWND> exposed;
  {
    const auto lock = lockGdi();
    // Cleared before the windows are gathered, so an exposure that comes later can raise it again.
    if (!std::exchange(ownQueue()->mayHaveExposures, false)) return;
    // Parents come before their children, and only windows of this thread's own queue are taken.
    // Handles are collected rather than pointers, since the messages below are sent without the
    // lock and may destroy windows.
    for (WindowObject* each : paintOrder(desktopWindow()))
      if (each->queue == ownQueue() && std::exchange(each->exposed, false))
        exposed.push_back(each->hwnd());
  }
  for (const HWND each : exposed) {
    sendFrameIfDue(each);
    eraseIfDue(each);
  }
}

bool GetUpdateRect(HWND window, RECT* out, bool erase) {
  if (erase) eraseIfDue(window);
  const RECT box = withWindow(window, [](WindowObject& w) { return w.update.box(); });
  if (out) *out = box;
  return !isEmpty(box);
}

std::int32_t GetUpdateRgn(HWND window, HRGN out, bool erase) {
  if (erase) eraseIfDue(window);
  return withWindow(window, [out](WindowObject& w) {
    auto* region = find<RegionObject>(out);
    if (!region) return ERROR;
    region->region = w.update;
    return w.update.kind();
  });
}

bool UpdateWindow(HWND window) {
  // Frames and grounds come first, so that they can't cover what WM_PAINT draws.
  settleExposures();
  std::vector<HWND> family;
  withWindow(window, [&](WindowObject& w) {
    for (const WindowObject* each : paintOrder(w)) family.push_back(each->hwnd());
  });
  for (const HWND each : family) {
    // Asked only when the window's turn comes: a parent that has just painted may have made its
    // children due, or one of them may have been painted already.
    const bool due = withWindow(each, [](WindowObject& w) {
      return std::exchange(w.paintDue, false) || w.update.kind() != NULLREGION;
    });
    if (due) SendMessageA(each, WM_PAINT, 0, 0);
  }
  return !family.empty();
}

static HDC beginPaint(HWND window, PAINTSTRUCT* out, bool draws) {
  sendFrameIfDue(window);
  *out = withWindow(window, [draws](WindowObject& w) {
    const RECT box = w.update.box();
    w.paintDue = false;
    // Must see the update region before contextTaking empties it, as must the box above. A caller
    // that only wants the ground harms the children only if there is something to erase.
    if (draws || w.unerased.kind() != NULLREGION) notePaintingOver(w, w.update);
    return PAINTSTRUCT{contextTaking(w, w.update),
                       std::exchange(w.unerased, {}).kind() != NULLREGION, box};
  });
  // Stays true when the window has declined, which leaves the ground to the painter.
  if (out->fErase) out->fErase = !sendErase(window, out->hdc);
  return out->hdc;
}

HDC BeginPaint(HWND window, PAINTSTRUCT* out) { return beginPaint(window, out, true); }

// Taking the update region and erasing is all that happens; the context is given back without
// further drawing.
void paintGroundOnly(HWND window) {
  PAINTSTRUCT paint;
  beginPaint(window, &paint, false);
  EndPaint(window, &paint);
}

bool EndPaint(HWND window, const PAINTSTRUCT* paint) { return ReleaseDC(window, paint->hdc); }

}  // namespace lumenfold::platform
