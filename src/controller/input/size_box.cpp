// Dragging the size box.

#include <lumenfold/movie_display.h>
#include <lumenfold/transfers.h>

#include "controller/input/input.h"
#include "controller/placing.h"

namespace lumenfold::controller {
namespace {

using namespace eventModifier;

/// Quarters below the natural size, whole multiples above.
std::int64_t steppedScale(std::int64_t scale) {
  constexpr std::int64_t quarter = fixedOne / 4;
  const std::int64_t step = scale < fixedOne ? quarter : fixedOne;
  // The division rounds down to whole steps: 2.7 becomes 2, 0.6 becomes 0.5, and 0.1 is raised to
  // a quarter.
  return std::max(scale / step * step, quarter);
}

/// v is the height, h the width.
PointVH sizeFor(PointVH wanted, const Rectangle& natural, const Rectangle& limits,
                std::uint16_t modifiers) {
  // Lengths are fixed-point with 16 bits of fraction, held in 64 bits so that the products don't
  // overflow.
  std::int64_t width = std::int64_t{wanted.h} * fixedOne,
               height = std::int64_t{wanted.v} * fixedOne;
  // An empty natural box could make the divisions below divide by zero.
  if (modifiers & (shift | controlWithAlt) && !isEmpty(natural)) {
    // The larger ratio wins. For a natural 320 by 240 and a wanted 480 by 300 it is 1.5, so 480 by
    // 360; stepped it is 1, so 320 by 240.
    std::int64_t scale = std::max(width / widthOf(natural), height / heightOf(natural));
    if (modifiers & controlWithAlt) scale = steppedScale(scale);
    width = widthOf(natural) * scale;
    height = heightOf(natural) * scale;
  }
  const auto within = [](std::int64_t length, std::int16_t least, std::int16_t most) {
    // Rounds to the nearest pixel. Each side is limited on its own, so at a limit the proportions
    // can be lost.
    return std::max(least, std::min(coordinateOf((length + fixedOne / 2) >> 16), most));
  };
  return {within(height, limits.top, limits.bottom), within(width, limits.left, limits.right)};
}

void flashOutline(const Controller& c, Rectangle box, bool isNatural) {
  constexpr std::int16_t boldPen = 3, ticks = 3;
  box.bottom = coordinateOf(box.bottom + controllerBarHeight);
  const Painting painting(c.bar.window, c.display.controllerClip);
  // With this mode the second frame removes the first, as long as nothing else draws there during
  // the delay.
  SetPenMode(patternXor);
  if (isNatural) SetPenSize(boldPen, boldPen);
  FrameRectangle(&box);
  DelayTicks(ticks, nullptr);
  FrameRectangle(&box);
}

void resize(Controller& c, PointVH point, std::uint16_t modifiers) {
  const Rectangle before = boxOf(c.movie);
  Rectangle natural = {};
  MovieGetNaturalBox(c.movie, &natural);
  // A movie without a natural size has no height to change: only the bar's width is kept, and the
  // movie's box is left alone.
  const bool sizeless = isEmpty(natural);
  const PointVH wanted{coordinateOf(point.v - before.top), coordinateOf(point.h - before.left)};
  const PointVH size = sizeFor(wanted, natural, c.bar.sizeLimits, modifiers);
  const Rectangle box =
      movedTo(rectangleOf(0, 0, sizeless ? 0 : size.v, size.h), before.left, before.top);
  // Stepped sizes often stay the same while the mouse moves; there is then no flash and no notice
  // of a change.
  if (sizeless ? size.h == c.bar.sizelessWidth : box == before) return;
  flashOutline(c, box, movedTo(natural, box.left, box.top) == box);
  if (sizeless) {
    c.bar.sizelessWidth = size.h;
    c.display.resizePending = true;
  } else {
    MovieSetBox(c.movie, &box);
  }
  MovieControllerMovieChanged(c.target, c.movie);
  updateWindow(c, c.bar.window);
}

}  // namespace

void trackSizeBox(Controller& c, PointVH point, std::uint16_t modifiers) {
  // The movie is looked at on each pass, because onIdle and the calls in resize may have taken it
  // away.
  while (isHeld(c) && c.movie) {
    const PointVH lastPoint = std::exchange(point, mouseIn(c.bar.window));
    const std::uint16_t lastModifiers = std::exchange(modifiers, heldModifiers(modifiers));
    // A changed key is enough, so pressing shift with the mouse at rest restores the proportions.
    // A click without movement leaves the size as it is.
    if (point != lastPoint || modifiers != lastModifiers) resize(c, point, modifiers);
    onIdle(c);
  }
}

}  // namespace lumenfold::controller
