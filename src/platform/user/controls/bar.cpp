/*
 * Lays out, draws and tracks a scroll bar that keeps no state between calls. A Layout turns a
 * Bar's range and position into pixels along its length, and drawing and hit testing both read it,
 * so they agree on where the parts lie. While the button is down, trackBar reports through scroll
 * and asks bar for the outcome, because the owner holds the real position.
 */
#include "platform/user/controls/bar.h"

namespace lumenfold::platform {
namespace {

// SB_LINEUP is 0, so "nothing" needs a value outside the codes.
constexpr int noPart = -1;

/// Distances along the bar.
struct Layout {
  explicit Layout(const Bar& given) : bar(given) {
    length = bar.vertical ? heightOf(bar.area) : widthOf(bar.area);
    // On a very short bar the arrows share the length and leave no track to speak of.
    arrow = std::min(metric::scrollBar, length / 2);
    const int track = length - 2 * arrow;
    // The page's part of the whole: a track of 200 with a range of 50 and a page of 50 gives 200 *
    // 50 / 100 = 100. The 64-bit product can't overflow.
    const int share =
        bar.page > 0 ? static_cast<int>(std::int64_t{track} * bar.page / (range() + bar.page)) : 0;
    thumbSize = std::max(share, metric::scrollBar);
    travel = track - thumbSize;
    // Without room to move there is no thumb, and partAt then finds just the arrows.
    if (!bar.scrolls() || travel <= 0) thumbSize = travel = 0;
    thumb = arrow +
            (travel ? static_cast<int>((std::int64_t{bar.position} - bar.least) * travel / range())
                    : 0);
  }

  std::int64_t range() const {
    // At least 1, because it is a divisor even when most equals least.
    return std::max<std::int64_t>(std::int64_t{bar.most} - bar.least, 1);
  }
  int along(POINT p) const { return bar.vertical ? p.y - bar.area.top : p.x - bar.area.left; }

  RECT stretch(int from, int to) const {
    const RECT& a = bar.area;
    return bar.vertical ? RECT{a.left, a.top + from, a.right, a.top + to}
                        : RECT{a.left + from, a.top, a.left + to, a.bottom};
  }

  /// The code that a press there sends.
  int partAt(POINT point) const {
    if (!bar.scrolls() || !contains(bar.area, point)) return noPart;
    const int at = along(point);
    if (at < arrow) return SB_LINEUP;
    if (at >= length - arrow) return SB_LINEDOWN;
    if (thumbSize == 0) return noPart;
    return at < thumb ? SB_PAGEUP : at >= thumb + thumbSize ? SB_PAGEDOWN : SB_THUMBTRACK;
  }

  int positionOfThumbAt(int at) const {
    const std::int64_t way = std::clamp(at - arrow, 0, travel);
    // The reverse of the thumb's formula, rounded to the nearest: with least 0, a range of 50 and
    // a travel of 100, 51 pixels give (51 * 50 + 50) / 100 = 26.
    return static_cast<int>(bar.least + (way * range() + travel / 2) / std::max(travel, 1));
  }

  Bar bar;
  int length, arrow, thumb, thumbSize, travel;
};

void draw(HWND window, const Layout& at, int pressed) {
  using look::Glyph;
  const WindowContext context(GetWindowDC(window));
  const bool vertical = at.bar.vertical, enabled = at.bar.scrolls();
  const int thumbEnd = at.thumb + at.thumbSize, trackEnd = at.length - at.arrow;
  const auto trackColor = [pressed](int part) {
    return part == pressed ? COLOR_BTNSHADOW : COLOR_SCROLLBAR;
  };
  look::fill(context, at.stretch(at.arrow, at.thumb), trackColor(SB_PAGEUP));
  // Without a thumb, this fill covers the whole track and the one before it is empty.
  look::fill(context, at.stretch(thumbEnd, trackEnd), trackColor(SB_PAGEDOWN));
  drawArrowButton(context, at.stretch(0, at.arrow), vertical ? Glyph::up : Glyph::left,
                  pressed == SB_LINEUP, enabled);
  drawArrowButton(context, at.stretch(trackEnd, at.length), vertical ? Glyph::down : Glyph::right,
                  pressed == SB_LINEDOWN, enabled);
  if (at.thumbSize == 0) return;
  const RECT thumb = at.stretch(at.thumb, thumbEnd);
  look::fill(context, thumb, COLOR_SCROLLBAR);
  look::fill(context, inset(thumb, 2),
             pressed == SB_THUMBTRACK ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW);
}

POINT inFrame(HWND window, POINT point) {
  RECT frame{};
  GetWindowRect(window, &frame);
  return {point.x - frame.left, point.y - frame.top};
}

}  // namespace

void drawArrowButton(HDC context, const RECT& area, look::Glyph arrow, bool pressed, bool enabled) {
  look::fill(context, area, pressed ? COLOR_HIGHLIGHT : COLOR_BTNFACE);
  look::outline(context, area, COLOR_BTNSHADOW);
  look::drawGlyph(context, area, arrow,
                  pressed   ? COLOR_HIGHLIGHTTEXT
                  : enabled ? COLOR_BTNTEXT
                            : COLOR_BTNSHADOW);
}

void drawBar(HWND window, const Bar& bar) {
  if (widthOf(bar.area) > 0 && heightOf(bar.area) > 0) draw(window, Layout(bar), noPart);
}

void trackBar(HWND window, POINT start, const std::function<Bar()>& bar,
              const std::function<void(std::uint16_t, int)>& scroll) {
  const Layout first(bar());
  const int part = first.partAt(inFrame(window, start));
  if (part == noPart) return;
  // Where on the thumb the mouse took hold; keeping it stops the thumb from jumping to the
  // pointer.
  const int grip = first.along(inFrame(window, start)) - first.thumb;
  int position = first.bar.position;

  const auto dragThumb = [&](POINT mouse, bool) {
    Layout now = first;
    now.thumb =
        std::clamp(now.along(inFrame(window, mouse)) - grip, now.arrow, now.arrow + now.travel);
    // Several positions can share one pixel, so a thumb back at its start gives the first position
    // exactly instead of a rounded one.
    const int reached =
        now.thumb == first.thumb ? first.bar.position : now.positionOfThumbAt(now.thumb);
    if (std::exchange(position, reached) != reached) scroll(SB_THUMBTRACK, reached);
    // Drawn where the mouse has it, even between two positions.
    draw(window, now, part);
  };
  const auto step = [&](POINT mouse, bool repeat) {
    // Asks anew each time: paging stops once the thumb has come under the mouse.
    const bool isOver = Layout(bar()).partAt(inFrame(window, mouse)) == part;
    if (isOver && repeat) scroll(static_cast<std::uint16_t>(part), 0);
    draw(window, Layout(bar()), isOver ? part : noPart);
  };
  if (part == SB_THUMBTRACK) {
    dragThumb(start, false);
    followMouse(window, start, dragThumb);
    scroll(SB_THUMBPOSITION, position);
  } else {
    // Passes true so that the press itself scrolls once, before any repeat.
    step(start, true);
    followMouse(window, start, step);
  }
  scroll(SB_ENDSCROLL, 0);
  drawBar(window, bar());
}

}  // namespace lumenfold::platform
