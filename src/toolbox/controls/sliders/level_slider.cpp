/*
 * Answers the messages of a slider control whose values may be wider than the control's own
 * fields, and tracks the mouse for it. The definition procedure allocates the state record at
 * initialize; each message that finds a record gets a short-lived slider object, whose constructor
 * sets up the port and works out the body. Tracking turns mouse places into values, and setValue
 * clamps them, stores them and redraws through a clip of the old and new thumb. The record has to
 * exist before such an object is made, so without one a message returns 0.
 */
#include "toolbox/controls/sliders/level_slider.h"

#include "frame/system_services.h"
#include "frame/ticks.h"
#include "toolbox/controls/sliders/number_text.h"
#include "toolbox/loaded_reader.h"

namespace lumenfold {
namespace {

struct KeptState : LevelSliderState {
  RGBTriple ground;  // the port's when the slider was made; later ones may be for something else
};

RGBTriple groundOf(ControlHandle control) {
  // The cast holds because initialize allocates a KeptState, of which the accessor shows only the
  // base.
  return static_cast<KeptState&>(**levelSliderStateOf(control)).ground;
}

Rectangle bodyOf(ControlHandle control) {
  // A copy, as a reference into the record is good only until memory moves.
  const LevelSliderState state = **levelSliderStateOf(control);
  const TextScope titleText(state.titleFont, state.titleSize, state.titleFace);
  const std::string title = titleOf(control);
  const Rectangle all = (*control)->rectangle;
  // Puts the track, which starts 4 below the body's top, at half the title's ascent: with an
  // ascent of 12 the body starts 2 below the control's top and the track 6 below. The body begins
  // one space after the title, or at the left edge without one.
  return rectangleOf(all.top + currentFontInfo().ascent / 2 - 4,
                     all.left + (title.empty() ? 0 : measure(title) + measure(" ")), all.bottom,
                     all.right);
}

}  // namespace

// The members are made in the order of their declaration: the port must be current before the look
// sets its label font, and both must stand before bodyOf measures the title.
LevelSlider::LevelSlider(ControlHandle control)
    : control_(control),
      port_((*control)->owner),
      look_((*control)->owner, groundOf(control),
            {state().labelFont, state().labelSize, state().labelFace}),
      body_(bodyOf(control)) {
  state().body = body_;
}

// ---- Values

std::int64_t LevelSlider::minimum() const {
  return state().hasLongValues ? state().minimum : (*control_)->minimum;
}
std::int64_t LevelSlider::maximum() const {
  return state().hasLongValues ? state().maximum : (*control_)->maximum;
}
std::int64_t LevelSlider::value() const {
  return state().hasLongValues ? state().value : (*control_)->value;
}

/// Draws only where thumb and balloon were and are. Forced, it also takes a balloon away.
void LevelSlider::setValue(std::int64_t wanted, bool withBalloon, bool forced) const {
  // With the bounds the wrong way round the minimum wins, where std::clamp would be undefined.
  const std::int64_t held = std::max(minimum(), std::min(wanted, maximum()));
  const bool changes = range() != 0 && held != value();
  const WorkRegion before, after;
  if ((!changes && !forced) || !before || !after) return;
  withBalloon = (withBalloon && state().showsBalloonWhileTracking) || state().alwaysShowsBalloon;

  // Has to come before the value changes, since the region is found from the value held now.
  findThumbRegion(before, withBalloon);
  if (changes && state().hasLongValues) {
    state().value = static_cast<std::int32_t>(held);
    // With long values the control's own field doesn't carry the value; it goes up by one, so that
    // it differs after each change.
    ++(*control_)->value;
  } else if (changes) {
    (*control_)->value = static_cast<std::int16_t>(held);
  }
  // When forced, the region covers a balloon even if none is drawn again, so the redraw wipes out
  // the old one.
  findThumbRegion(after, withBalloon || forced);
  UnionRegions(before, after, after);
  const ChildPlaceScope place((*control_)->owner, windowOfControl(control_));
  const ClipScope clip;
  SetPortClipRegion(after);
  draw(withBalloon);
}

std::optional<std::string> LevelSlider::nameOf(std::int64_t wanted) const {
  // The list is a count, then for each entry a 32-bit value, a length byte and the characters. An
  // entry that is cut short ends the search before its value or name is used.
  LoadedReader in(state().valueTexts);
  for (int count = in.word(); count > 0; --count) {
    const auto named = in.field<std::int32_t>();
    const std::string_view name = charactersOf(in.take(in.field<std::uint8_t>()));
    if (in.failed()) break;
    if (named == wanted) return std::string(name);
  }
  return {};
}

std::string LevelSlider::textFor(std::int64_t shown) const {
  if (const std::optional<std::string> name = nameOf(shown)) return *name;
  if (!state().showsFixedPoint) return std::to_string(shown);
  CountedString text;
  // The value counts in units of fixedOne: fixedOne itself, with two decimals, reads 1, as zeros
  // at the end are dropped.
  AtomDialogFormatNumber(static_cast<double>(shown) / fixedOne,
                         static_cast<std::int16_t>(state().decimals), text);
  return std::string(text.view());
}

// ---- Places

int LevelSlider::placeOf(std::int64_t shown) const {
  // The product is taken in 64 bits. In a body 121 wide travel is 100, so 50 in a range from 0 to
  // 200 gives a way of 25 and a place 35 from the body's left. A range of 0 leaves the thumb at
  // the left end, and values outside the range stop at the ends.
  const std::int64_t way = range() != 0 ? travel() * (shown - minimum()) / range() : 0;
  return body_.left + endRoom +
         static_cast<int>(std::clamp<std::int64_t>(way, 0, std::max(travel(), 0)));
}

Rectangle LevelSlider::thumbBox() const {
  const int middle = placeOf(value());
  return rectangleOf(body_.top, middle - 7, body_.top + thumbHeight, middle + 7);
}

Rectangle LevelSlider::trackBand() const {
  return rectangleOf(body_.top + 4, body_.left, body_.top + 9, body_.right);
}

int LevelSlider::neededHeight() const {
  const FontInfo font = currentFontInfo();
  const bool hasText =
      state().showsLabels || state().showsBalloonWhileTracking || state().alwaysShowsBalloon;
  // With the body 2 below the control's top and a font of ascent 9, descent 2 and leading 1, this
  // is 2 + 15 + 12 + 7 = 36. The label font must be current.
  return body_.top - (*control_)->rectangle.top + thumbHeight +
         (hasText ? font.ascent + font.descent + font.leading + 7 : 0);
}

void LevelSlider::findThumbRegion(ScanRegion** out, bool withBalloon) const {
  StartRegionRecording();
  MovePenTo(placeOf(value()) - 6, body_.top);
  // The steps add up to 0 across and 0 down, which closes the outline; a change to one needs
  // another to balance it.
  drawSteps({{13, 0}, {0, 1}, {1, 1}, {0, 7}, {-7, 7}, {-2, 0}, {-6, -6}, {0, -9}, {1, -1}});
  StopRegionRecording(out);
  // Follows the end of the recording, as addBalloon records an outline of its own.
  if (withBalloon) addBalloon(out);
}

void LevelSlider::addBalloon(ScanRegion** region) const {
  const WorkRegion balloon;
  if (!balloon) return;
  const FontInfo font = currentFontInfo();
  const int tip = placeOf(value()), slant = font.descent;
  // Comes out even and leaves room for the pointer: with a slant of 3, a text 21 wide gives 2 * 12
  // + 6 = 30, and a very short one 2 * 7 + 6 = 20.
  const int width = 2 * std::max((measure(textFor(value())) + slant) / 2, slant + 4) + 6;
  const int height = 2 * slant + font.leading + font.ascent;
  // Centred on the tip but kept within the body. If the balloon is wider than the body, the right
  // edge is the one that holds.
  const int left = std::min(std::max<int>(tip - width / 2, body_.left), body_.right - width);
  StartRegionRecording();
  MovePenTo(tip, body_.top + 22 - 2 * slant);
  drawSteps({{slant, slant},
             {left + width - tip - slant, 0},
             {0, height},
             {-width, 0},
             {0, -height},
             {tip - slant - left, 0},
             {slant, -slant}});
  StopRegionRecording(balloon);
  UnionRegions(region, balloon, region);
}

std::int16_t LevelSlider::partAt(PointVH point) const {
  if ((*control_)->hilite == inactiveHilite || !isInside(point, body_)) return 0;
  // The thumb is asked before the track it lies on, with two pixels more at each side.
  if (isInside(point, inset(thumbBox(), -2, 0))) return thumbPart;
  if (isInside(point, trackBand())) return trackPart;
  return point.h < placeOf(value()) ? leftOfThumbPart : rightOfThumbPart;
}

// ---- Tracking

std::int64_t LevelSlider::valueAt(int h, int steps) const {
  if (travel() <= 0) return value();
  // Half the travel rounds to the nearest value: 25 pixels along a travel of 100 in a range of 200
  // gives 5050 / 100 = 50. Places beyond the ends give values outside the range, which setValue
  // clamps.
  std::int64_t above = (travel() / 2 + (h - body_.left - endRoom) * range()) / travel();
  // With 5 steps in a range of 200 the stride is 50, so 70 goes to 50 and 80 to 100. It is 0, and
  // nothing snaps, with fewer than two steps or a range smaller than the gaps.
  if (const std::int64_t stride = steps >= 2 ? range() / (steps - 1) : 0)
    above = (stride / 2 + above) / stride * stride;
  return minimum() + above;
}

/// Both: false when the control has gone meanwhile.
bool LevelSlider::drag(std::int16_t part, PointVH press) const {
  const int steps = part == trackPart && state().snapsTrackClicks ? state().ticksShown : 0;
  const std::int64_t start = value();
  // Forced, so that the balloon appears at the press although the value is the same.
  setValue(start, true, true);
  KeyMap keys;
  GetModifierKeyMap(&keys);
  // A press on the thumb leaves the value alone until the mouse first leaves the thumb's box, as
  // the place under the mouse may stand for another value.
  bool rests = isInside(press, thumbBox()) && !keys.isDown(keyCode::controlWithAlt);
  return followMouse(*this, control_, look_, press, [&](PointVH mouse) {
    if (PollMouseButton()) GetModifierKeyMap(&keys);  // they count to the release
    if ((rests = rests && isInside(mouse, thumbBox()))) return;
    // Each pixel from the press counts as one step: 3 pixels with a step of 10 give the start plus
    // 30. It is tested before the tracking area, so it works outside that too.
    if (keys.isDown(keyCode::alt))
      setValue(start + std::int64_t{mouse.h - press.h} * state().step, true);
    else if (!isInside(mouse, trackingArea()))
      setValue(start, true);
    else if (keys.isDown(keyCode::control) && state().controlKeySetsDefault)
      setValue(state().defaultValue, true);
    else
      setValue(valueAt(mouse.h, steps), true);
  });
}

bool LevelSlider::repeatSteps(int direction, PointVH press) const {
  constexpr int firstDelay = 10;
  int delay = firstDelay;
  std::uint32_t due = GetTickCount60();
  bool isFirst = true;
  return followMouse(*this, control_, look_, press, [&](PointVH mouse) {
    // The first call goes on even if the button is up by then, so a quick click still makes its
    // step.
    if (!std::exchange(isFirst, false) && !PollMouseButton()) return;  // let go: no step more
    if (!isInside(mouse, trackingArea())) {
      delay = firstDelay;
    } else if (isKeyCodeDown(keyCode::control) && state().controlKeySetsDefault) {
      setValue(state().defaultValue, true);
    } else if (hasCome(due) && (mouse.h - placeOf(value())) * direction > 0) {
      setValue(value() + std::int64_t{direction} * state().step, true);
      due = GetTickCount60() + delay;
      // The waits shrink from 10 ticks by one at each step, down to 1, or to 0 with alt held.
      delay = std::max(delay - 1, isKeyCodeDown(keyCode::alt) || delay == 0 ? 0 : 1);
    }
  });
}

/// The balloon stays for a moment. Others work meanwhile, and may dispose of the control.
static void linger(ControlLookScope& look) {
  constexpr std::int32_t ticks = 10;
  // The scopes end in reverse order, so the slider's own look returns last, after the port is
  // current again.
  const ControlLookScope::Lent clients(look);
  const CurrentPortScope ownPort;
  const WaitScope waits;
  DelayTicks(ticks, nullptr);
}

std::int16_t LevelSlider::track() const {
  const PointVH press = pressInPort();
  const std::int16_t part = partAt(press);
  if (part == 0) return 0;
  const bool remains = part == thumbPart || part == trackPart
                           ? drag(part, press)
                           : repeatSteps(part == leftOfThumbPart ? -1 : 1, press);
  if (!remains) return part;
  // Asked for before the wait, because afterwards the control may be gone and only its window can
  // tell.
  const platform::HWND window = windowOfControl(control_);
  linger(look_);
  if (platform::IsWindow(window)) setValue(value(), false, true);
  return part;
}

// ---- Messages

static void initialize(ControlHandle control) {
  KeptState** const state = newClearedRecord<KeptState>();
  if (!state) return;
  ToolboxControl& record = **control;
  **state = {{}, record.owner->backgroundColor};
  (*state)->titleFont = static_cast<std::int16_t>(record.owner->font);
  (*state)->titleSize = static_cast<std::int16_t>(record.owner->textSize);
  (*state)->titleFace = record.owner->face;
  (*state)->hasLongValues = record.value == 0 && record.minimum == 0 && record.maximum == 0;
  // LevelSlider reads the state through the control, so this has to be set before the height is
  // measured.
  record.data = asHandle(state);
  if (record.reference == 0) record.reference = toWord(state);
  const int height = LevelSlider(control).neededHeight();
  (*state)->layoutHeight = height;
}

static void dispose(ControlHandle control) {
  LevelSliderState** const state = levelSliderStateOf(control);
  // The world is reached through the record and so goes first. Clearing data makes the definition
  // return 0 before it builds a slider on the destroyed record.
  disposeWorld((*state)->world);
  (*control)->data = nullptr;
  destroyRecord(state);
}

std::int32_t levelSliderDefinition(std::int16_t, ControlHandle control, std::int16_t message,
                                   Word parameter) {
  if (message == controlMessage::initialize) initialize(control);
  if (message == controlMessage::dispose && (*control)->data) dispose(control);
  if (!(*control)->data) return 0;
  const LevelSlider slider(control);
  switch (message) {
    case controlMessage::draw:
      slider.draw(parameter == 1 || slider.state().alwaysShowsBalloon);
      return 0;
    case controlMessage::hitTest:
      slider.state().lastHitPart = slider.partAt(pointOfHitTest(parameter));
      // The caller learns only of a hit on the thumb, whichever part it was; the exact part stays
      // in lastHitPart.
      return slider.state().lastHitPart != 0 ? thumbPart : 0;
    case controlMessage::drag:
      return slider.track();
    case controlMessage::region:
    case controlMessage::bodyRegion:
    case controlMessage::thumbRegion:
      if (message == controlMessage::thumbRegion || (parameter & thumbRegionFlag))
        slider.findThumbRegion(regionOf(parameter), slider.state().alwaysShowsBalloon);
      else
        SetRegionToRect(regionOf(parameter), &slider.body());
      return 1;
  }
  return 0;
}

}  // namespace lumenfold
