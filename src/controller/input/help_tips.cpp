// Help tips, on a system that has them.

#include <lumenfold/absent_services.h>

#include "controller/bar/bar.h"
#include "controller/input/input.h"
#include "controller/placing.h"
#include "controller/playback.h"
#include "toolbox/windows/native_geometry.h"

namespace lumenfold::controller {
namespace {

constexpr std::int16_t helpTexts = -19182;

// The values are indexes into the helpTexts list, handed as they are to GetComponentIndexedString.
// Counting runs on from volumeTip, so chapterTip is 13; a tip inserted in the middle would shift
// the texts of those after it.
enum Tip : std::int16_t {
  volumeTip = 2,
  noSoundTip,
  playTip,
  sliderTip,
  selectingTip,
  losingSelectionTip,
  keepingSelectionTip,
  stepTip,
  sizeBoxTip,
  badgeTip,
  movieTip,
  chapterTip,
};

std::optional<Tip> tipFor(const Controller& c, Part part) {
  switch (part) {
    case volumeButton:
      return c.hasSound ? volumeTip : noSoundTip;
    case playButton:
      return playTip;
    case thumb:
    case slider:
      if (!c.editing.enabled) return sliderTip;
      // Only with editing on and a selection that isn't empty do thumb and slider get different
      // tips, as a press on the slider drops the selection and one on the thumb keeps it.
      if (selectionOf(c).duration == 0) return selectingTip;
      return part == thumb ? keepingSelectionTip : losingSelectionTip;
    case backButton:
    case forwardButton:
      return stepTip;
    case sizeBox:
      return sizeBoxTip;
    case chapterList:
      return chapterTip;
    case badge:
      return badgeTip;
    case movieArea:
      return movieTip;
    default:
      return std::nullopt;
  }
}

}  // namespace

void showHelpTip(Controller& c) {
  if (!AreHelpTipsOn() || !c.bar.window || IsMouseButtonDown()) return;
  const PointVH point = localIn(c.bar.window, mouseOnScreen());
  const Part part = partAt(c, point);
  const std::optional<Tip> tip = tipFor(c, part);
  // The exchange comes first, so the part is remembered even where it has no tip or the tip isn't
  // allowed. A pointer that rests on one part gets past this line at most once until another part
  // has been noted.
  if (std::exchange(c.bar.helpedPart, part) == part || !tip || !isAllowed(c, action::showHelp))
    return;
  CountedString text;
  GetComponentIndexedString(c.self, text, helpTexts, *tip);
  // The step buttons share one text, so the tip belongs to the area of both.
  const Rectangle area =
      *tip == stepTip ? united(c.part(backButton), c.part(forwardButton)) : c.part(part);
  ShowHelpTip(toWord(&text), toWord(point), toWord(&area), 0, 0, 0, 0);
}

void removeHelpTip(Controller& c) {
  if (!AreHelpTipsOn() || !IsHelpTipShown() || !isAllowed(c, action::showHelp)) return;
  RemoveHelpTip();
  updateWindow(c, c.display.window);
}

}  // namespace lumenfold::controller
