/*
 * Paints the level slider in layers: title, track, ticks with their labels, thumb, and the balloon
 * on top. The layers go through an offscreen world that stays in the state record and is matched
 * to the screen again at each draw. Devices that tell the greys apart get a shaded look, and
 * others get patterns and plain outlines. The number of ticks that fit is found while drawing and
 * left in the state, where tracking takes it for snapping.
 */
#include <lumenfold/errors.h>

#include "drawing/ports/devices.h"
#include "toolbox/controls/sliders/level_slider.h"

namespace lumenfold {
namespace {

/// Sixteen greys from one level towards another.
struct Ramp {
  int from, to;

  RGBTriple operator()(int step) const {
    constexpr unsigned fifteenth = 4369;
    // Fifteen steps of 4369 make 65535, so for steps up to 15 the product fits in 32 unsigned
    // bits. Step 5 of faceGreys goes 21844 down from 0xFFFF, to 0xAAAB.
    const int way = static_cast<int>(std::abs(to - from) * (step * fifteenth) >> 16);
    const auto level = static_cast<std::uint16_t>(to < from ? from - way : from + way);
    return {level, level, level};
  }
};
constexpr Ramp faceGreys{0xFFFF, 0}, edgeGreys{0xDDDD, 0x3333};

void useColor(const RGBTriple& color) { SetForegroundRGB(&color); }

/// Whether the current device tells the greys apart; else patterns serve.
bool showsGreys() {
  const auto areDistinct = [](const Ramp& ramp, std::initializer_list<int> steps) {
    // Only neighbours in the list are compared, so the steps are listed in the order of their
    // levels.
    return std::adjacent_find(steps.begin(), steps.end(), [&](int a, int b) {
             const RGBTriple one = ramp(a), other = ramp(b);
             return ColorToPixelValue(&one) == ColorToPixelValue(&other);
           }) == steps.end();
  };
  return (*(*GetCurrentDevice())->map)->pixelSize >= 2 &&
         areDistinct(faceGreys, {0, 7, 8, 10, 13}) && areDistinct(faceGreys, {0, 1, 4}) &&
         areDistinct(edgeGreys, {0, 4, 15});
}

/// Three lines, two pixels apart.
void drawGrip(int left, int top, int length) {
  for (int line = 0; line < 3; ++line) {
    MovePenTo(left + 2 * line, top);
    DrawLineBy(0, length);
  }
}

void shadeThumb(int left, int top) {
  const auto stroke = [](const RGBTriple& color, std::initializer_list<std::pair<int, int>> steps) {
    useColor(color);
    drawSteps(steps);
  };
  MovePenTo(left + 1, top + 1);
  stroke(faceGreys(0), {{1, 0}});
  stroke(edgeGreys(0), {{11, 0}});
  stroke(edgeGreys(2), {{0, 0}});
  MovePenTo(left + 1, top + 2);
  stroke(edgeGreys(0), {{0, 7}});
  stroke(edgeGreys(2), {{0, 0}});
  MovePenTo(left + 13, top + 2);
  stroke(edgeGreys(7), {{0, 7}, {-5, 5}, {-2, 0}, {-4, -4}});
  useColor(faceGreys(0));
  drawGrip(left + 4, top + 3, 0);
  useColor(edgeGreys(0));
  drawGrip(left + 4, top + 4, 4);
  useColor(edgeGreys(11));
}

void drawThumbOnDevice(std::int16_t, std::int16_t, GraphicsDevice** device, Word data) {
  // Must come first: showsGreys asks the current device, and each screen the thumb touches may
  // answer differently.
  const CurrentDeviceScope current(device);
  ScanRegion** const thumb = fromWord<ScanRegion**>(data);
  const Rectangle box = (*thumb)->box;
  const bool greys = showsGreys();
  if (greys) useColor(faceGreys(5));
  greys ? PaintRegion(thumb) : EraseRegion(thumb);
  useColor(ColorsScope::black);
  FrameRegion(thumb);
  if (greys) shadeThumb(box.left, box.top);
  // One pixel right of and below the light grip of shadeThumb, so it has to be drawn after that.
  drawGrip(box.left + 5, box.top + 4, 5);
  useColor(ColorsScope::black);
}

}  // namespace

void LevelSlider::draw(bool withBalloon) const {
  constexpr int leastSize = 16;
  // A body this small gets nothing at all, not even its title.
  if (widthOf(body_) < leastSize || heightOf(body_) < leastSize) return;
  const Rectangle place = placeWithGround(control_, body_);
  drawTitle();  // its letters reach out below
  redrawThrough(world(place), place, [&] {
    drawTitle();
    // Set again because the current port in here can be the offscreen world, which has text
    // settings of its own.
    const TextScope labels(state().labelFont, state().labelSize, state().labelFace);
    drawTrack();
    drawTicks();
    drawThumb();
    if (withBalloon) drawBalloon();
  });
}

void LevelSlider::drawTitle() const {
  const TextScope text(state().titleFont, state().titleSize, state().titleFace);
  drawTextAt((*control_)->rectangle.left, (*control_)->rectangle.bottom, titleOf(control_));
}

/// Like the screen in that place, whatever its mode is by now. Null without memory.
DrawingPort* LevelSlider::world(const Rectangle& place) const {
  DrawingPort* kept = state().world;
  PointVH origin{};
  LocalToGlobalPoint(&origin);
  // Global coordinates tell the world which screen it has to match.
  const Rectangle global = offset(place, origin.h, origin.v);
  if (kept) {
    const std::uint32_t changes = UpdateOffscreenWorld(&kept, 0, &global, nullptr, nullptr, 0);
    // The top bit of the result reports failure, and is read here as the sign.
    if (static_cast<std::int32_t>(changes) < 0) disposeWorld(kept);
  } else {
    // The standard table lacks the dialog's grey.
    ColorLookupTable** const colors = (*(*GetMainScreenDevice())->map)->colorTable;
    // A failure is stored as null, so the next draw tries to make a world again.
    if (NewOffscreenWorld(&kept, 0, &global, colors, nullptr, 0) != noError) kept = nullptr;
  }
  return state().world = kept;
}

void LevelSlider::drawTrack() const {
  constexpr std::int16_t corner = 4;
  // The light copy lies one pixel higher, and the band painted over it leaves just its upper rim
  // to be seen.
  const Rectangle band = trackBand(), light = offset(band, 0, -1);
  if (showsGreys()) {
    useColor(faceGreys(2));
    PaintRoundRectangle(&light, corner, corner);
    useColor(faceGreys(5));
    PaintRoundRectangle(&band, corner, corner);
    useColor(ColorsScope::black);
  } else {
    FillRoundRectangle(&band, corner, corner, &greyPattern);
  }
  FrameRoundRectangle(&band, corner, corner);
}

bool LevelSlider::labelsFit(int count) const {
  // The count must be at least 2, or the division below is by zero. With a travel of 100, labels
  // 6, 12 and 18 wide leave 106 - 36 = 70, so they fit; the loop ends as soon as the room is used
  // up.
  int room = travel() + 6;
  for (int i = 0; i < count && room >= 0; ++i)
    room -= measure(textFor(minimum() + range() * i / (count - 1)));
  return room >= 0;
}

void LevelSlider::drawTicks() const {
  constexpr int tickTop = 17, tickLength = 4;
  // No more ticks than pixels, then one fewer at a time until the labels would fit, whether or not
  // they are shown. A count below 2 draws none.
  int count = std::min(state().ticksWanted, widthOf(body_));
  while (count >= 2 && !labelsFit(count)) --count;
  state().ticksShown = count;
  for (int i = 0; i < count && count >= 2; ++i) {
    // The last tick falls at the full travel, where placeOf puts the maximum.
    MovePenTo(body_.left + endRoom + travel() * i / (count - 1), body_.top + tickTop);
    DrawLineBy(0, tickLength - 1);
    if (state().showsLabels) drawLabel(minimum() + range() * i / (count - 1));
  }
}

/// A minus sign hangs to the left of the middle.
void LevelSlider::drawLabel(std::int64_t shown) const {
  constexpr int labelTop = 21;
  const std::string text = textFor(shown);
  const FontInfo font = currentFontInfo();
  const int width = measure(text);
  const int sign = text.starts_with('-') && !nameOf(shown) ? measure("-") : 0;
  // For -50, 15 wide with a sign of 3, the text starts 9 left of the place, so the 12 pixels of
  // digits are centred on it. A name that begins with a minus is centred whole.
  const int left = placeOf(shown) - (width - sign) / 2 - sign;
  drawTextAt(std::min(std::max<int>(left, body_.left), body_.right - width),
             body_.top + labelTop + font.ascent + font.leading, text);
}

void LevelSlider::drawThumb() const {
  const WorkRegion thumb;
  if (!thumb) return;
  findThumbRegion(thumb, false);
  // Each device gets the thumb in its own colours, even when it lies across two screens.
  ForEachDeviceInRegion(thumb, drawThumbOnDevice, toWord<ScanRegion**>(thumb), 0);
}

void LevelSlider::drawBalloon() const {
  const WorkRegion balloon;
  if (!balloon) return;
  addBalloon(balloon);
  // Erased first, so that the tick labels underneath don't show through the number.
  EraseRegion(balloon);
  FrameRegion(balloon);
  drawLabel(value());
}

}  // namespace lumenfold
