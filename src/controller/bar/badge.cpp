// The badge that stands for a hidden bar, and the outline that flies between the two.

#include <lumenfold/transfers.h>

#include "controller/bar/bar.h"
#include "controller/placing.h"
#include "frame/memory.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold::controller {

void updateBadge(Controller& c) {
  Display& display = c.display;
  const bool shown = display.usesBadge && !c.bar.visible && c.playback.rate == 0;
  // The new state is stored even when nothing changes, but only a real change invalidates the
  // badge's place and renews the clips.
  if (std::exchange(display.badgeShown, shown) == shown) return;
  invalidateIn(c, display.window, Region::of(c.part(badge)));
  applyClips(c);
}

// The result is null when no region could be made, and empty when there is no icon. The mask is a
// local copy of the icon's record that points into the handle, so the lock must last until
// BitmapToRegion has read the bits.
Region badgeRegion(const Controller& c, const Rectangle& place) {
  Region region = Region::empty();
  ColorIconRecord** icon = c.artwork->badge.get();
  if (!region || !icon) return region;
  const LockedHandle locked(asHandle(icon));
  BitmapRecord mask = (*icon)->mask;
  mask.base = (*icon)->bits;
  mask.bounds = movedTo(mask.bounds, place.left, place.top);
  BitmapToRegion(region, &mask);
  return Region::clipped(region, c.display.controllerClip);
}

void drawBadgeIn(const Controller& c, DrawingPort* port, const Rectangle& place) {
  const Painting painting(port, c.display.controllerClip);
  DrawColorIcon(&place, c.artwork->badge.get());
}

std::int32_t drawBadge(Controller& c, ScanRegion** display, ScanRegion*** out) {
  const Rectangle place = badgeIn(lumenfold::boxOf(display));
  drawBadgeIn(c, currentPort(), place);
  // The caller owns the region it is handed.
  if (out) *out = badgeRegion(c, place).release();
  return noError;
}

void zoomOutline(const Controller& c, const Rectangle& from, const Rectangle& to) {
  constexpr int lastFrame = 7;
  const ToolboxWindow* window = listedWindow(c.bar.window);
  if (!window || !window->visible) return;
  const Region clip = Region::clipped(Region::of(united(from, to)), c.display.controllerClip);
  if (!hasArea(clip)) return;
  // The outline is drawn in the desktop's port, so the clip has to move from window to screen
  // coordinates, as onScreen does for each outline.
  const PointVH corner = screenOffsetOf(window);
  OffsetRegion(clip, corner.h, corner.v);
  const Painting painting(GetDesktopPort(nullptr), clip);
  SetPenMode(patternXor);
  SetForeColorConstant(redColor);
  // With the exclusive-or pen, drawing an outline a second time removes it. An edge going from 100
  // to 30 stands at 70 in frame 3.
  const auto toggle = [&](int frame) {
    Rectangle outline = from;
    for (const auto edge :
         {&Rectangle::top, &Rectangle::left, &Rectangle::bottom, &Rectangle::right})
      outline.*edge = coordinateOf(from.*edge + (to.*edge - from.*edge) * frame / lastFrame);
    outline = onScreen(outline, window);
    FrameRectangle(&outline);
  };
  // Each outline appears before the one before it is erased, so there is no moment without one.
  // Every frame must be toggled exactly twice; the call after the loop is the second for the last
  // frame.
  for (int frame = 0; frame <= lastFrame; ++frame) {
    toggle(frame);
    DelayTicks(1, nullptr);
    if (frame > 0) toggle(frame - 1);
  }
  toggle(lastFrame);
}

}  // namespace lumenfold::controller
