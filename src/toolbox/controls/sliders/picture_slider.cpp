// The slider that is made of the client's pictures:
//
//     (====[ 42 ]==================)     end caps and pattern, thumb with its number
//       |      |      |      |      |    ticks, at every other one of nine marks
//     least   low   medium  high   most  labels

#include <lumenfold/errors.h>
#include <lumenfold/text_utilities.h>

#include "drawing/text/fonts.h"
#include "toolbox/controls/picture_resource.h"
#include "toolbox/controls/sliders/slider_support.h"

namespace lumenfold {
namespace {

constexpr int trackHeight = 8, endWidth = 8, sideMargin = 4, roomForTicks = 4, slop = 32;
// Tick i lies at mark 2 * i, so the marks must stay one fewer than twice the ticks.
constexpr int markCount = 9, tickCount = 5, tickLength = 5;
constexpr std::int16_t numberFont = 1, numberSize = 9;

// Indexes into one string list: the font's name, its size as text, then a label for each tick from
// the third on.
enum LabelString { fontName = 1, fontSize, firstLabel };

CountedString labelString(int index) {
  CountedString text;
  GetIndexedStringResource(text, sliderResource::labels, index);
  return text;
}

std::int16_t labelSize() {
  std::int32_t size = 0;
  StringToNumber(labelString(fontSize), &size);
  return static_cast<std::int16_t>(size);
}

/// Null when it can't be made.
DrawingPort* newErasedWorld(FourCharacterCode format, const Rectangle& size) {
  DrawingPort* world = nullptr;
  const Rectangle bounds = movedToOrigin(size);
  if (NewOffscreenWorld(&world, format, &bounds, nullptr, nullptr, 0) != noError) return nullptr;
  // Erased so that whatever the later drawing leaves out is plain ground.
  drawInWorld(world, [&] { EraseRectangle(&bounds); });
  return world;
}

/// Lies in the control's data handle, which stays locked.
class PictureSlider {
 public:
  PictureSlider(ControlHandle control, std::int16_t variation)
      : control_(control), variation_(variation), ground_((*control)->owner->backgroundColor) {
    const PictureResource mask(sliderResource::thumbMask);
    // The thumb gets a size only if its mask is there too. Without either picture thumbSize_ stays
    // empty, exists() is false, and no images are made.
    if (mask) thumbSize_ = PictureResource(sliderResource::thumb).bounds();
    if (!exists()) return;
    makeThumbImage();
    makeThumbMask(mask);
    layOut();
  }
  ~PictureSlider() {
    for (DrawingPort** world : {&wholeImage_, &trackImage_, &thumbImage_}) disposeWorld(*world);
  }

  /// Without its thumb's pictures it has no size, and does nothing.
  std::int32_t answer(std::int16_t message, Word parameter) {
    // The control's rectangle can change between messages, so each message compares it with the
    // one the layout was made for.
    if (exists() && (*control_)->rectangle != laidOutFor_) layOut();
    switch (message) {
      case controlMessage::draw:
        if (exists() && (*control_)->visible) draw();
        return 0;
      case controlMessage::hitTest:
        return isHit(pointOfHitTest(parameter)) ? sliderPart : 0;
      case controlMessage::region:
      case controlMessage::bodyRegion:
      case controlMessage::thumbRegion: {
        const bool ofThumb =
            message == controlMessage::thumbRegion || (parameter & thumbRegionFlag);
        const Rectangle area = ofThumb ? thumb() : body_;
        SetRegionToRect(regionOf(parameter), &area);
        return 0;
      }
      case controlMessage::dragLimits:
        *fromWord<ControlDragLimits*>(parameter) = {limit(), slopArea(), 1};
        return 0;
      case controlMessage::drag:
        // The slider runs the whole drag itself and answers 1 for it; 0 says that it did nothing.
        if (parameter == 0 || !exists()) return 0;
        drag();
        return 1;
    }
    return 0;
  }

  std::int64_t value() const { return (*control_)->value; }
  /// Not where the client has taken the slider away, or given it a shorter film's range.
  void keep(std::int64_t chosen) const {
    const ToolboxControl& record = **control_;
    // Takes the bounds in either order, so a range whose minimum is above its maximum still
    // accepts the values between.
    const auto [low, high] = std::minmax<std::int64_t>({record.minimum, record.maximum});
    if (record.visible && record.hilite != inactiveHilite && low <= chosen && chosen <= high)
      show(chosen);
  }

 private:
  // ---- Places

  bool exists() const { return !isEmpty(thumbSize_) && mask_; }
  bool showsTicks() const { return !(variation_ & sliderWithoutTicks); }
  bool showsLabels() const { return !(variation_ & sliderWithoutLabels); }
  int thumbWidth() const { return widthOf(thumbSize_); }
  int travel() const { return widthOf(track_) - thumbWidth(); }
  std::int64_t range() const { return (*control_)->maximum - (*control_)->minimum; }
  // The body already reaches 4 beyond the track, so 28 more at each side makes 32 from the track's
  // ends. Above and below it is 32 from the body.
  Rectangle slopArea() const { return inset(body_, sideMargin - slop, -slop); }
  // The 4 rounds to the nearest pixel, being half of the 8 gaps. With a travel of 100, mark 1 is
  // 104 / 8 = 13 from the track's left, and mark 8 exactly 100.
  int mark(int k) const { return track_.left + (travel() * k + 4) / (markCount - 1); }
  // Marks are places of the thumb's left edge, so half its width leads to the middle, where the
  // tick is drawn.
  int tick(int i) const { return mark(2 * i) + thumbWidth() / 2; }

  /// Where the thumb's left edge can be.
  Rectangle limit() const {
    return rectangleOf(body_.top, track_.left, body_.bottom, track_.left + travel());
  }

  Rectangle thumb() const {
    if (!exists()) return {};
    const std::int64_t above = (*control_)->value - (*control_)->minimum;
    // Half the range rounds to the nearest pixel: 50 above the minimum, in a range of 200 with a
    // travel of 100, gives 5100 / 200 = 25. A range of 0 keeps the thumb at the left.
    const std::int64_t way = range() != 0 ? (range() / 2 + above * travel()) / range() : 0;
    return offset(thumbSize_, track_.left + std::clamp<int>(way, 0, std::max(travel(), 0)),
                  track_.top - (heightOf(thumbSize_) - trackHeight) / 2);
  }

  bool isHit(PointVH point) const {
    return (*control_)->hilite != inactiveHilite &&
           (isInside(point, thumb()) || isInside(point, track_));
  }

  void layOut() {
    laidOutFor_ = (*control_)->rectangle;
    const int height = heightOf(thumbSize_) + (showsTicks() ? roomForTicks : 0);
    // Moved up by half the label size to leave room below. In a rectangle 40 high, a thumb of 16
    // with ticks takes 20, so with labels of size 9 the body starts 10 - 4 = 6 down.
    const int top = laidOutFor_.top - (showsLabels() ? labelSize() / 2 : 0) +
                    (heightOf(laidOutFor_) - height) / 2;
    body_ = rectangleOf(top, laidOutFor_.left, top + height, laidOutFor_.right);
    const int trackTop = top + (height - trackHeight) / 2;
    track_ = rectangleOf(trackTop, body_.left + sideMargin, trackTop + trackHeight,
                         body_.right - sideMargin);

    place_ = placeWithGround(control_, body_);
    disposeWorld(wholeImage_);
    disposeWorld(trackImage_);
    // Tries fewer bits per pixel when memory is short. The loop ends with the first whole image it
    // gets, even if the track image then fails, and drawAll falls back to a plain track.
    for (const FourCharacterCode depth : {32, 8, 2}) {
      if (!(wholeImage_ = newErasedWorld(depth, place_))) continue;
      if ((trackImage_ = newErasedWorld(depth, track_))) drawInWorld(trackImage_, paintTrackImage);
      break;
    }
  }

  // ---- Images

  static void paintTrackImage() {
    // Runs with the track's world as the current port, so its portRect is the whole image: a track
    // 200 wide has a middle of 184 between two ends of 8.
    const Rectangle all = currentPort()->portRect, middle = inset(all, endWidth, 0);
    const PictureResource left(sliderResource::leftEnd), right(sliderResource::rightEnd);
    PixelPattern** const pattern = GetPixelPatternResource(sliderResource::trackPattern);
    if (!pattern) return;
    if (left && right) {
      left.draw({all.top, all.left, all.bottom, middle.left});
      right.draw({all.top, middle.right, all.bottom, all.right});
      FillRectangleColorPattern(&middle, pattern);
    }
    DisposePixelPattern(pattern);
  }

  void makeThumbImage() {
    // The second format is tried only if the first gave no world. With neither, drawThumb plays
    // the picture itself.
    for (const FourCharacterCode format : {pixelFormat::grey4, pixelFormat::grey1})
      if (!thumbImage_) thumbImage_ = newErasedWorld(format, thumbSize_);
    if (thumbImage_)
      drawInWorld(thumbImage_, [this] { PictureResource(sliderResource::thumb).draw(thumbSize_); });
  }

  void makeThumbMask(const PictureResource& picture) {
    // The full rectangle stands in as the mask if the one-bit world can't be made.
    SetRegionToRect(mask_, &thumbSize_);
    DrawingPort* world = newErasedWorld(1, thumbSize_);
    if (!world) return;
    drawInWorld(world, [&] {
      picture.draw(thumbSize_);
      // Needs the picture drawn first: its black pixels in the one-bit world become the region.
      BitmapToRegion(mask_, &world->bitmap);
    });
    disposeWorld(world);
  }

  // ---- Drawing

  /// Ticks and labels reach out of their place, so they go into the window too.
  void draw() const {
    const WindowPortScope port((*control_)->owner);
    const ControlLookScope look((*control_)->owner, ground_);
    drawScale();
    drawAll();
    if ((*control_)->hilite != inactiveHilite) return;
    // Drawn over the finished slider, the grey pattern clears part of its pixels and so dims it,
    // labels included as far as they lie in the control's rectangle.
    SetPenPattern(&greyPattern);
    SetPenMode(patternClear);
    PaintRectangle(&laidOutFor_);
  }

  void drawAll() const {
    redrawThrough(wholeImage_, place_, [this] {
      // The order matters from here on: the track covers what was there, the thumb covers the
      // track, and the number goes on the thumb.
      trackImage_ ? copyWorld(trackImage_, track_) : drawPlainTrack();
      drawScale();
      drawThumb();
      drawNumber();
    });
  }

  void drawPlainTrack() const {
    const Rectangle inside = inset(track_, 2, 2);
    FrameRoundRectangle(&track_, 8, 8);
    FillRoundRectangle(&inside, 4, 4, &greyPattern);
    FrameRoundRectangle(&inside, 4, 4);
  }

  void drawScale() const {
    for (int i = 0; i < tickCount && showsTicks(); ++i) {
      MovePenTo(tick(i), track_.bottom + 1);
      DrawLineBy(0, tickLength - 1);
    }
    if (!showsLabels()) return;
    const TextScope text(findFontNumber(labelString(fontName).view()), labelSize());
    const FontInfo font = currentFontInfo();
    for (int i = 0; i < tickCount; ++i) {
      const CountedString label = labelString(firstLabel + i);
      // Each label is centred under its tick, and so under the thumb's middle when the thumb rests
      // there.
      drawTextAt(tick(i) - measure(label.view()) / 2,
                 track_.bottom + 4 + font.ascent + font.leading, label.view());
    }
  }

  void drawThumb() const {
    const Rectangle place = thumb();
    const ClipScope clip;
    // The mask is shared by all draws and has to rest at 0, 0, so it is moved to the thumb only
    // while the clip is set, and back by the same distance.
    OffsetRegion(mask_, place.left, place.top);
    SetPortClipRegion(mask_);
    OffsetRegion(mask_, -place.left, -place.top);
    thumbImage_ ? copyWorld(thumbImage_, place)
                : PictureResource(sliderResource::thumb).draw(place);
  }

  /// 0 and 100 only at the very ends.
  int percent() const {
    const int way = thumb().left - track_.left;
    // Also keeps a slider without travel from dividing by zero, as its thumb is always 0 along.
    if (way == 0 || way == travel()) return way == 0 ? 0 : 100;
    // With a travel of 300, one pixel from the left rounds to 0 and is raised to 1, and one pixel
    // from the right rounds to 100 and is lowered to 99.
    return std::clamp((100 * way + travel() / 2) / travel(), 1, 99);
  }

  void drawNumber() const {
    const std::string number = std::to_string(percent());
    // Five ticks make steps of 25, so the number is bold at 0, 25, 50, 75 and 100.
    const bool atTick = showsTicks() && percent() % (100 / (tickCount - 1)) == 0;
    const TextScope text(numberFont, numberSize, atTick ? boldFace : 0);
    const FontInfo font = currentFontInfo();
    const Rectangle place = thumb();
    drawTextAt(place.left + (thumbWidth() - measure(number) + 1) / 2 - 1,
               place.top + (heightOf(place) + font.ascent - font.descent) / 2 - 1, number);
  }

  // ---- Dragging

  /// The tick that draws the thumb to it, unless the mouse has jumped over marks since `last`.
  std::optional<int> snap(int wanted, std::optional<int>& last) const {
    if (variation_ & sliderWithoutSnapping) return {};
    int next = 0;
    while (next < markCount && mark(next) < wanted) ++next;
    // The loop stops at the first mark not left of the wanted place. Exactly on the last mark that
    // is 8, and this makes it 9, the same as for places beyond.
    next += wanted == mark(markCount - 1);
    // Clearing the lowest bit picks the tick beside the gap the mouse is in. With marks 20 apart,
    // 25 gives 2 and 45 gives 3, and both lead to mark 2 at 40.
    const int nearTick = mark(next & ~1);
    // With marks 20 apart, a drag from 25 to 32 doesn't snap, as it stays in one gap. Going on to
    // 41 crosses the tick and snaps to 40. The thumb is held there while the mouse is less than 10
    // away, since `last` is then empty.
    const bool snaps = (!last || std::abs(next - *last) == 1) &&
                       std::abs(wanted - nearTick) < (mark(1) - mark(0)) >> 1;
    last = snaps ? std::nullopt : std::optional(next);
    return snaps ? std::optional(nearTick) : std::nullopt;
  }

  void show(std::int64_t value) const {
    (*control_)->value = static_cast<std::int16_t>(value);
    const ChildPlaceScope place((*control_)->owner, windowOfControl(control_));
    const ClipScope clip;
    // Ticks and labels beyond the body are the same for each value, so only the body is redrawn.
    ClipPortToRect(&body_);
    drawAll();
  }

  void moveThumbTo(int left) const {
    // The reverse of thumb(), rounded to the nearest value: 25 pixels along a travel of 100 in a
    // range of 200 gives 5050 / 100 = 50. Without travel the value stays as it is.
    if (travel() > 0)
      show((*control_)->minimum + (travel() / 2 + range() * (left - track_.left)) / travel());
  }

  void drag() const {
    const ControlHandle control = control_;  // this object goes with it
    const WindowPortScope port((*control)->owner);
    ControlLookScope look((*control)->owner, ground_);
    const std::int16_t start = (*control)->value;
    const PointVH press = pressInPort();
    // A press on the thumb keeps its distance from the left edge: with the thumb at 50 and the
    // press at 57, a mouse at 60 asks for 53. A press elsewhere brings the thumb's middle to the
    // mouse.
    const int grip = isInside(press, thumb()) ? press.h - thumb().left : thumbWidth() / 2;
    int left = thumb().left;
    std::optional<int> lastMark;
    // The object may be gone when this returns, so nothing after it may read a member.
    followMouse(*this, control, look, press, [&](PointVH mouse) {
      if (isInside(mouse, slopArea())) {
        const int wanted = mouse.h - grip;
        int reached = std::max<int>(track_.left, std::min<int>(wanted, limit().right));
        // Snapping looks at the wanted place before it was limited to the track, so a mouse far
        // beyond an end isn't taken to be near the last tick.
        if (reached != left) reached = snap(wanted, lastMark).value_or(reached);
        // Snapping can lead back to where the thumb already is, and then nothing is redrawn.
        if (std::exchange(left, reached) != reached) moveThumbTo(reached);
      } else {
        // Outside the slop area the value goes back to the start. Once it is there the callback
        // ends early, so the client's action isn't called again and again.
        if ((*control)->value == start) return;
        show(start);
        left = thumb().left;
      }
      const ControlActionProc action = (*control)->action;
      if (!action || toWord(action) == -1) return;
      // The action comes last in the callback, because the client may dispose of the control in
      // it.
      const ControlLookScope::Lent clients(look);
      const CurrentPortScope loopsPort;
      callInWaitScope(action, control, variation_);
    });
  }

  ControlHandle control_;
  std::int16_t variation_;
  RGBTriple ground_;  // the port's when the slider was made; later ones may be for something else
  Rectangle thumbSize_{}, laidOutFor_{}, body_{}, track_{}, place_{};
  DrawingPort *wholeImage_ = nullptr, *trackImage_ = nullptr, *thumbImage_ = nullptr;
  WorkRegion mask_;  // of the thumb, at 0, 0
};

}  // namespace

std::int32_t pictureSliderDefinition(std::int16_t variation, ControlHandle control,
                                     std::int16_t message, Word parameter) {
  if (message == controlMessage::initialize) {
    const Handle data = AllocateClearedHandle(sizeof(PictureSlider));
    if (!data) return 0;
    // The object is built inside the block and used by its address, so the block must not move
    // while it lives.
    LockHandle(data);
    new (*data) PictureSlider(control, variation);
    (*control)->data = data;
    return 0;
  }
  if (!(*control)->data) return 0;
  auto* slider = static_cast<PictureSlider*>(*(*control)->data);
  if (message != controlMessage::dispose) return slider->answer(message, parameter);
  // Called by hand, because the object was placed in the block and destroying the handle doesn't
  // run its destructor. Its worlds have to go before the memory that points to them.
  slider->~PictureSlider();
  DestroyHandle(std::exchange((*control)->data, nullptr));
  return 0;
}

}  // namespace lumenfold
