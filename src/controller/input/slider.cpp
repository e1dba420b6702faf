// Dragging in the slider, and the shuttle that the step buttons become with alt.

#include <lumenfold/media_handlers.h>

#include "controller/bar/bar.h"
#include "controller/input/input.h"
#include "controller/playback.h"

namespace lumenfold::controller {
namespace {

using namespace eventModifier;

void scrub(const Controller& c, bool on) {
  // The last argument is the mask: only this one flag is changed, the movie's others stay.
  if (c.movie) MovieSetMediaFlags(c.movie, on ? hintKeyFramesOnly : 0, hintKeyFramesOnly);
}

/// The pointer pushes the thumb with its rim; from afar it takes the thumb nearly to its middle.
TimeValue timeUnderPointer(Controller& c, PointVH point) {
  constexpr int rim = 2;
  const Rectangle knob = c.part(thumb);
  // way is how far the thumb must move. For a knob from 100 to 116, a pointer at 95 gives -7, one
  // at 108 gives 0 and one at 120 gives 6.
  int way = point.h - (knob.left + rim);
  if (way >= 0) way = std::max(point.h - (knob.right - rim), 0);
  // With a thumb width of 16, a pointer at 150 gives 36, which becomes 44: the knob then starts at
  // 144, with the pointer 6 inside.
  if (std::abs(way) > thumbWidth) way += way > 0 ? thumbWidth / 2 : -thumbWidth / 2;
  return timeLineOf(c).timeAt(knob.left + way);
}

/// The end of the selection that stays where it is.
TimeValue anchorFor(Controller& c, Span selection, PointVH point) {
  if (selection.duration == 0) return currentTime(c);
  const int middle = timeLineOf(c).placeOf(selection.start + selection.duration / 2, 0);
  // The end further from the press stays: near the start of a selection from 100 to 300, that is
  // 300. Half a thumb is added because places on the time line are those of the thumb's left edge.
  return point.h < middle + thumbWidth / 2 ? selection.end() : selection.start;
}

void followPointer(Controller& c, PointVH point, std::uint16_t modifiers, bool onThumb) {
  constexpr int reach = 24;
  // Leaving this zone takes the drag back: time and selection return to those at the press, and
  // coming in again resumes it.
  const Rectangle zone = inset(c.bar.bounds, -reach, -reach);
  const TimeValue timeAtPress = currentTime(c);
  const Span selection = selectionOf(c);
  TimeValue anchor = anchorFor(c, selection, point);
  // The selection is dropped only from the movie. The local copy remains, to be put back when the
  // pointer leaves the zone.
  if (c.editing.enabled && !(modifiers & shift) && !onThumb && selection.duration != 0) {
    deselect(c);
    openSegment(c);
  }
  // A press on the thumb isn't a movement yet, so a click there leaves the time alone; beside the
  // thumb the movie goes there at once.
  bool moved = !onThumb;
  std::uint16_t lastModifiers = modifiers;
  while (true) {
    if (moved || modifiers != lastModifiers) {
      const bool inside = isInside(point, zone);
      const TimeValue time = inside ? timeUnderPointer(c, point) : timeAtPress;
      if (c.editing.enabled && !inside) selectBetween(c, selection.start, selection.end());
      if (c.editing.enabled && inside && modifiers & shift) {
        // Shift pressed during the drag starts a new selection here, while shift held from the
        // press on keeps the anchor already found. With controlWithAlt the anchor moves along, so
        // the selection stays empty.
        if (modifiers & controlWithAlt || !(lastModifiers & shift)) anchor = time;
        selectBetween(c, anchor, time);
      }
      if (moved) goTo(c, time);
    }
    onIdle(c);
    // Also turns it on where the movie stood still at the press, as trackSlider does so beforehand
    // only for a playing one.
    scrub(c, true);
    // Tested after the work, so even a click that is over at once is followed for one pass.
    if (!isHeld(c)) return;
    const PointVH lastPoint = std::exchange(point, mouseIn(c.bar.window));
    moved = point != lastPoint;
    lastModifiers = std::exchange(modifiers, heldModifiers(modifiers));
  }
}

/// Left of its middle it plays backward, and the faster the further out.
class Shuttle {
 public:
  explicit Shuttle(Controller& c)
      : area_(inset(united(c.part(backButton), c.part(forwardButton)), 1, 1)),
        middle_((area_.left + area_.right + 1) / 2) {}

  bool reaches(PointVH point) const { return isInside(point, inset(area_, -reach, -reach)); }

  /// In multiples of the preferred rate.
  FixedPoint speedAt(int h) const {
    // Within 2 pixels of the middle way is 0, and so is the speed: the movie can be held still
    // there.
    const int way = h - std::clamp(h, middle_ - gap, middle_ + gap);
    // With a travel of 20, 10 pixels past the gap give 1.25, and 20 or more give the fastest, 2.5.
    return static_cast<FixedPoint>(
        std::clamp<std::int64_t>(way * fastest / travel(way), -fastest, fastest));
  }

  void draw(Controller& c, std::int64_t speed) const {
    constexpr int trackInset = 4, knobCorner = 10;
    constexpr BitPattern8 white = {};
    speed = std::clamp(speed, -fastest, fastest);
    const int side = (speed > 0) - (speed < 0);
    // The reverse of speedAt, so the knob is under the pointer as long as that is within the
    // travel.
    const int h = middle_ + side * gap + static_cast<int>(speed * travel(side) / fastest);
    const Rectangle track = inset(area_, -1, trackInset), inside = inset(track, 1, 1);
    const Rectangle knob = inset(columns(area_, h - gap, h + gap), 0, 2);
    paintInBar(c, area_, [&] {
      FillRectangle(&area_, &white);
      FrameRectangle(&track);
      c.bar.track.fill(columns(inside, inside.left, middle_ - gap), c.bar.bounds.top);
      c.bar.track.fill(columns(inside, middle_ + gap, inside.right), c.bar.bounds.top);
      PaintRoundRectangle(&knob, knobCorner, knobCorner);
      FrameRoundRectangle(&knob, knobCorner, knobCorner);
    });
  }

 private:
  static constexpr int gap = 2, reach = 8;
  static constexpr std::int64_t fastest = fixedOne * 5 / 2;

  int travel(int side) const {
    // Only the sign of side counts. At least 1, as speedAt divides by it.
    return std::max((side < 0 ? middle_ - area_.left : area_.right - middle_) - 2 * gap, 1);
  }

  Rectangle area_;
  int middle_;
};

}  // namespace

void trackSlider(Controller& c, PointVH point, std::uint16_t modifiers) {
  const bool onThumb = isInside(point, c.part(thumb));
  // 0 stands for a movie that wasn't playing, and the last request below then leaves it stopped.
  const FixedPoint rate = isPlaying(c) ? c.playback.rate : 0;
  if (rate != 0) scrub(c, true);
  c.bar.heldDirection = c.playback.direction;
  drawPressed(c, thumb, true);
  perform(c, action::prerollAndPlay, 0);
  openSegment(c);
  // Off during the drag only; the old value is put back before playing resumes.
  const bool everyFrame = std::exchange(c.playback.everyFrame, false);

  followPointer(c, point, modifiers, onThumb);

  // Comes before the restart, so that playing isn't left with key frames only.
  scrub(c, false);
  c.playback.everyFrame = everyFrame;
  c.playback.staysAtEnds = true;
  perform(c, action::prerollAndPlay, rate);
  c.playback.staysAtEnds = false;
  c.bar.heldDirection.reset();
  drawPressed(c, thumb, false);
  drawPart(c, playButton);
}

void trackShuttle(Controller& c, PointVH point) {
  const Shuttle shuttle(c);
  const std::int64_t rateAtPress = c.playback.rate, preferred = preferredRate(c);
  std::uint16_t modifiers = currentModifiers();
  std::optional<std::int64_t> lastRate;
  c.playback.staysAtEnds = true;
  for (;; point = mouseIn(c.bar.window), modifiers = heldModifiers(modifiers)) {
    // Speeds are multiples of the preferred rate: 1.25 at a preferred rate of 2 plays at 2.5. Out
    // of reach, the rate from the press applies again.
    const std::int64_t rate =
        shuttle.reaches(point) ? shuttle.speedAt(point.h) * preferred / fixedOne : rateAtPress;
    // lastRate is empty at first, so the first pass always draws the shuttle and sets a rate.
    if (std::exchange(lastRate, rate) != rate) {
      shuttle.draw(c, preferred != 0 ? rate * fixedOne / preferred : 0);
      // The anchor is set before the rate changes, so the selection begins where the movie is
      // then. One that is already there is kept.
      if (modifiers & shift && !c.selecting.anchor) anchorSelection(c);
      // Prerolling is asked for only when starting from a standstill; a movie that is running just
      // changes its rate.
      perform(c, rate != 0 && c.playback.rate == 0 ? action::prerollAndPlay : action::play,
              std::clamp<std::int64_t>(rate, -INT32_MAX, INT32_MAX));
    }
    c.bar.nextRefreshTick.reset();
    perform(c, action::idle);
    if (!isHeld(c)) break;
  }
  c.playback.staysAtEnds = false;
  // The shuttle was painted over the step buttons, which have to be drawn again.
  drawBar(c);
}

}  // namespace lumenfold::controller
