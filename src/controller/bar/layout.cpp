/*
 * Divides a bar into its parts and converts between times and places in its slider. layOutBar
 * hands out cells from both ends inward, with left and right marking what is still free, and the
 * slider gets what remains. TimeLine then works on that slider with the Span it shows. Nothing
 * here keeps state, so a new size or time simply means calling again.
 */
#include "controller/bar/layout.h"

#include "controller/geometry.h"

namespace lumenfold::controller {

BarLayout layOutBar(const Rectangle& bounds, const BarWishes& wishes) {
  constexpr int smallestSlider = 2 * cellSize, smallestSliderBesideList = 80;
  BarLayout layout;
  layout.parts.fill(columns(bounds, bounds.left, bounds.left));
  const int width = widthOf(bounds);
  // A wide bar has a slider; a narrower one shares its whole width among buttons.
  const bool wide = width - smallestSlider >= (wishes.sizeBox ? 2 : 1) * cellSize;
  int cells = (width - (wide ? smallestSlider : 0)) / cellSize;
  if (cells <= 0) return layout;
  layout.bar = bounds;

  int left = bounds.left, right = bounds.right;
  const auto putLeft = [&](Part part, int size) {
    layout.parts[part] = columns(bounds, left, left + size);
    left += size - 1;
    --cells;
  };
  const auto putRight = [&](Part part, int size) {
    layout.parts[part] = columns(bounds, right - size, right);
    right -= size - 1;
    --cells;
  };
  // Two halves share a pixel, so the size is rounded up to leave no gap: 25 free columns give two
  // parts of 13, at 0 to 13 and 12 to 25.
  const auto half = [&] { return (right - left + 2) / 2; };

  if (wishes.sizeBox) putRight(sizeBox, cells == 1 && !wide ? width : cellSize);
  if (cells > 0) {
    const bool withVolume = wishes.volumeButton && (wide || cells >= 2);
    const int size = wide ? cellSize : withVolume ? half() : right - left + 1;
    if (wishes.customButton) putRight(customButton, size);
    if (withVolume) putLeft(volumeButton, size);
    putLeft(playButton, size);
  }
  if (cells >= 2 && wishes.stepButtons) {
    const int size = cells == 2 && !wide ? half() : cellSize;
    putRight(forwardButton, size);
    putRight(backButton, size);
  }
  if (!wide) return layout;
  const int list = wishes.chapterListWidth;
  // With 260 columns free, a list of 120 leaves 140 and is shown; one of 180 leaves exactly 80 and
  // is dropped.
  if (list != 0 && right - left - list > smallestSliderBesideList) {
    layout.parts[chapterList] = columns(bounds, right - list, right);
    right -= list;
  }
  layout.parts[slider] = columns(bounds, left, right);
  return layout;
}

TimeValue Span::end() const {
  return static_cast<TimeValue>(
      std::clamp<std::int64_t>(std::int64_t{start} + duration, INT32_MIN, INT32_MAX));
}

int TimeLine::placeOf(std::int64_t time, int margin) const {
  const int travel = widthOf(slider) - thumbWidth - 2 * margin;
  if (shown.duration <= 0 || travel <= 0) return slider.left + margin;
  // Times outside the span stop at its ends. In a slider 100 wide with a margin of 1 the travel is
  // 88, so half the duration lies 45 from the left.
  const std::int64_t passed = std::clamp<std::int64_t>(time - shown.start, 0, shown.duration);
  return slider.left + margin + static_cast<int>(passed * travel / shown.duration);
}

Rectangle TimeLine::thumbAt(TimeValue time) const {
  const int left = placeOf(time, 1);
  return columns(slider, left, left + thumbWidth);
}

TimeValue TimeLine::timeAt(int place) const {
  const int travel = widthOf(slider) - thumbWidth;
  if (travel <= 0 || shown.duration <= 0) return shown.start;
  // The multiplication is done in 64 bits, as a long duration times the way would overflow 32.
  const std::int64_t way = std::clamp(place - slider.left, 0, travel);
  return Span{shown.start, static_cast<TimeValue>(way * shown.duration / travel)}.end();
}

Rectangle badgeIn(const Rectangle& display) {
  constexpr int size = 32, margin = 6;
  return movedTo(rectangleOf(0, 0, size, size), display.left + margin,
                 display.bottom - margin - size);
}

}  // namespace lumenfold::controller
