/*
 * Cuts a window's frame into strips and uses this one division both to find what lies under a
 * point and to draw. layOutFrame has to run after a change of size, style or menu: it lays out the
 * menu bar first, whose height enters the division, and then stores the client area. Hit tests and
 * drawing take that stored area or divide anew, so what is seen and what reacts to the mouse
 * agree. refreshFrame draws at once what needs no help from the window's thread and leaves the
 * rest to WM_NCPAINT.
 */
#include "platform/user/windows/frames.h"

#include <algorithm>

#include "platform/user/menus/menu_state.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

constexpr int boxWidth = 19, titleMargin = 5;

// The widest border is tested first, for the styles overlap: WS_CAPTION contains both WS_DLGFRAME
// and WS_BORDER, and a sizable window with a caption is still to get the sizing border.
int borderOf(std::uint32_t style) {
  if (style & WS_THICKFRAME) return metric::sizingFrame;
  if (style & WS_DLGFRAME) return metric::dialogFrame;
  return style & WS_BORDER ? metric::border : 0;
}

/// Each takes a strip off what is left, as far as there is any.
RECT takeTop(RECT& rest, int size) {
  // The edge moves and the strip is what it has passed over. With rest from 4 to 100, a size of 18
  // gives a strip from 4 to 22; with only 10 left the strip is 10 high and rest is empty, never
  // inverted.
  const int top = std::exchange(rest.top, std::min(rest.top + size, rest.bottom));
  return {rest.left, top, rest.right, rest.top};
}
RECT takeBottom(RECT& rest, int size) {
  const int bottom = std::exchange(rest.bottom, std::max(rest.bottom - size, rest.top));
  return {rest.left, rest.bottom, rest.right, bottom};
}
RECT takeRight(RECT& rest, int size) {
  const int right = std::exchange(rest.right, std::max(rest.right - size, rest.left));
  return {rest.right, rest.top, right, rest.bottom};
}
RECT within(const RECT& outer, int border) {
  const RECT inner = inset(outer, border);
  // A border wider than half of the frame makes the edges cross: 6 wide with a border of 4 runs
  // from 4 to 2. The right edge is then put on the left one, which gives an empty area.
  return {inner.left, inner.top, std::max(inner.left, inner.right),
          std::max(inner.top, inner.bottom)};
}

}  // namespace

// The order of the steps is the order of the parts from the outside in: each cuts from what the
// former ones have left, and the client area is the remainder.
FrameParts partsOf(const WindowObject& window) {
  FrameParts parts{.whole = {0, 0, widthOf(window.frame), heightOf(window.frame)}};
  RECT rest = within(parts.whole, borderOf(window.style));
  if (window.has(WS_CAPTION)) parts.caption = takeTop(rest, metric::caption);
  // The boxes come off the caption from the right, the close box outermost. What stays in caption
  // is room for the title: 200 wide with three boxes of 19 leaves 143.
  if (window.has(WS_CAPTION | WS_SYSMENU)) {
    parts.closeBox = takeRight(parts.caption, boxWidth);
    if (window.has(WS_MAXIMIZEBOX)) parts.maximizeBox = takeRight(parts.caption, boxWidth);
    if (window.has(WS_MINIMIZEBOX)) parts.minimizeBox = takeRight(parts.caption, boxWidth);
  }
  // The height is the one that layOutBar found last, so the bar must have been laid out before.
  if (const auto* bar = find<MenuObject>(window.menu)) parts.menuBar = takeTop(rest, bar->size.cy);
  if (window.extendedStyle & WS_EX_CLIENTEDGE) {
    parts.edge = rest;
    rest = within(rest, metric::edge);
  }
  if (window.has(WS_HSCROLL)) parts.horizontalBar = takeBottom(rest, metric::scrollBar);
  if (window.has(WS_VSCROLL)) parts.verticalBar = takeRight(rest, metric::scrollBar);
  // The horizontal bar was cut over the full width. It now ends where the vertical one begins, and
  // the corner between them belongs to neither.
  if (window.has(WS_HSCROLL)) parts.horizontalBar.right = rest.right;
  parts.client = rest;
  return parts;
}

void layOutFrame(WindowObject& window) {
  // Comes before partsOf, which needs the bar's height. The bar has the width between the borders.
  if (auto* bar = find<MenuObject>(window.menu))
    layOutBar(*bar, widthOf(window.frame) - 2 * borderOf(window.style));
  window.client = partsOf(window).client;
}

SIZE smallestFrame(const WindowObject& window) {
  constexpr int narrowest = 120;
  return {narrowest, 2 * borderOf(window.style) + (window.has(WS_CAPTION) ? metric::caption : 0)};
}

// The way back from a client area to its frame. A menu counts as one row, whatever height a real
// bar has, and scroll bars aren't added.
bool AdjustWindowRectEx(RECT* rectangle, std::uint32_t style, bool menu,
                        std::uint32_t extendedStyle) {
  const int edge = extendedStyle & WS_EX_CLIENTEDGE ? metric::edge : 0;
  *rectangle = inset(*rectangle, -borderOf(style) - edge);
  // Both bits are needed, for WS_BORDER is one of them and would otherwise add a caption to a
  // plain border.
  if ((style & WS_CAPTION) == WS_CAPTION) rectangle->top -= metric::caption;
  if (menu) rectangle->top -= metric::menuRow;
  return true;
}

// ---- What lies where

/// The corners reach some way along the sides.
static std::int32_t hitTestSizingFrame(const RECT& whole, POINT point) {
  constexpr std::int32_t parts[3][3] = {{HTTOPLEFT, HTTOP, HTTOPRIGHT},
                                        {HTLEFT, HTBORDER, HTRIGHT},
                                        {HTBOTTOMLEFT, HTBOTTOM, HTBOTTOMRIGHT}};
  // A length of 60 gives corners of 16, so 0 to 15, 16 to 43 and 44 to 59. At 30 the corners
  // shrink to 10, so that a middle remains. The frame starts at 0, so its right and bottom are the
  // lengths.
  const auto zone = [](int place, int length) {
    const int corner = std::min(16, length / 3);
    return place < corner ? 0 : place < length - corner ? 1 : 2;
  };
  return parts[zone(point.y, whole.bottom)][zone(point.x, whole.right)];
}

std::int32_t hitTestFrame(const WindowObject& window, POINT onScreen) {
  const RECT frame = frameOnScreen(window);
  if (!contains(frame, onScreen)) return HTNOWHERE;
  const POINT point{onScreen.x - frame.left, onScreen.y - frame.top};
  const FrameParts parts = partsOf(window);
  const std::pair<RECT, std::int32_t> places[] = {
      {window.client, HTCLIENT},        {parts.caption, HTCAPTION},       {parts.closeBox, HTCLOSE},
      {parts.maximizeBox, HTMAXBUTTON}, {parts.minimizeBox, HTMINBUTTON}, {parts.menuBar, HTMENU},
      {parts.verticalBar, HTVSCROLL},   {parts.horizontalBar, HTHSCROLL}};
  for (const auto& [area, part] : places)
    if (contains(area, point)) return part;
  // Only the outermost ring sizes, and not while the window is minimized or maximized. Whatever no
  // part has claimed, such as the client edge or the corner between scroll bars, is HTBORDER.
  const bool sizes = window.has(WS_THICKFRAME) && !(window.style & (WS_MINIMIZE | WS_MAXIMIZE)) &&
                     !contains(inset(parts.whole, metric::sizingFrame), point);
  return sizes ? hitTestSizingFrame(parts.whole, point) : HTBORDER;
}

// ---- Drawing

static void drawCaption(HDC context, const WindowObject& window, const FrameParts& parts,
                        SystemColor ground, SystemColor ink) {
  using look::Glyph;
  look::fill(context, parts.caption, ground);
  RECT title = moved(parts.caption, 0, -1);  // the border above counts as part of it
  title.left += titleMargin;
  look::drawLabel(context, title, window.title, ink, DT_NOPREFIX,
                  window.extendedStyle & WS_EX_TOOLWINDOW ? look::plainFont() : look::boldFont());
  const auto drawBox = [&](const RECT& box, std::int32_t part, Glyph glyph) {
    // A box that the caption had no full room for gets the ground only, for its glyph wouldn't
    // fit. A box that the window lacks is empty and also ends here.
    if (widthOf(box) < boxWidth || heightOf(box) < metric::caption) {
      look::fill(context, box, ground);
      return;
    }
    const bool pressed = window.pressedBox == part;
    const RECT face{box.left + 1, box.top, box.right, box.bottom - 3};
    look::fill(context, box, ground);
    if (pressed) look::fill(context, face, ink);
    // A pressed box swaps ground and ink.
    look::drawGlyph(context, face, glyph, pressed ? ground : ink);
  };
  drawBox(parts.closeBox, HTCLOSE, Glyph::close);
  drawBox(parts.maximizeBox, HTMAXBUTTON,
          window.has(WS_MAXIMIZE) ? Glyph::restore : Glyph::maximize);
  drawBox(parts.minimizeBox, HTMINBUTTON,
          window.has(WS_MINIMIZE) ? Glyph::restore : Glyph::minimize);
}

void drawFrame(const WindowObject& window) {
  const FrameParts parts = partsOf(window);
  // Without border, caption, bars or edge the client area fills the whole and there is nothing to
  // draw.
  if (parts.client == parts.whole || !isVisible(window)) return;
  const WindowContext context(GetWindowDC(window.hwnd()));
  const bool active = attention().active == window.hwnd();
  const SystemColor ground = active ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION;
  // One ring for each pixel of the border: the outermost in the frame color, the others in that of
  // the caption, so they show too whether the window is active.
  for (int ring = 0; ring < borderOf(window.style); ++ring)
    look::outline(context, inset(parts.whole, ring), ring == 0 ? COLOR_WINDOWFRAME : ground);
  if (window.has(WS_CAPTION))
    drawCaption(context, window, parts, ground,
                active ? COLOR_CAPTIONTEXT : COLOR_INACTIVECAPTIONTEXT);
  if (const auto* bar = find<MenuObject>(window.menu)) drawBar(context, *bar, parts.menuBar);
  if (!isEmpty(parts.edge)) look::drawBevel(context, parts.edge, look::Bevel::sunken);
  if (window.has(WS_HSCROLL | WS_VSCROLL)) {
    // The square at the bottom right that the two bars leave free; neither of them would paint it.
    const RECT corner{parts.verticalBar.left, parts.horizontalBar.top, parts.verticalBar.right,
                      parts.horizontalBar.bottom};
    look::fill(context, corner, COLOR_BTNFACE);
  }
}

void refreshFrame(WindowObject& window) {
  if (!window.queue || !isVisible(window)) return;
  drawFrame(window);
  // Here drawFrame has already done everything. A menu may have owner-drawn items, and scroll bars
  // aren't drawn by it, so with either of them a message has to follow.
  if (!window.menu && !(window.style & (WS_HSCROLL | WS_VSCROLL))) return;
  // Both marks are needed: exposed lets settleExposures pick the window, and frameDue lets it send
  // WM_NCPAINT.
  window.frameDue = window.exposed = true;
  window.queue->noteExposure();
}

}  // namespace lumenfold::platform
