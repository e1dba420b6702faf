// What the two sliders share.
#pragma once

#include <lumenfold/offscreen.h>
#include <lumenfold/shapes.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/transfers.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/work_region.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "toolbox/controls/child_windows.h"
#include "toolbox/controls/control_manager.h"
#include "toolbox/controls/port_scopes.h"
#include "toolbox/controls/sliders/sliders.h"
#include "toolbox/events/events.h"

namespace lumenfold {

constexpr PointVH pointOfHitTest(Word parameter) {
  return {static_cast<std::int16_t>(parameter >> 16), static_cast<std::int16_t>(parameter)};
}

inline ScanRegion** regionOf(Word parameter) {
  return fromWord<ScanRegion**>(parameter & ~thumbRegionFlag);
}

/// Calls `follow` with the press, which may be over by now, and then with the mouse for as long as
/// the button is held. False when the control has gone: both may run the client. `follow` takes the
/// control's place in the window's port only to draw: each time films beside it may lose a frame.
/// The value that it gives the slider stays: players set theirs to the film's time by a timer.
template <typename Slider, typename Follow>
bool followMouse(const Slider& slider, ControlHandle control, ControlLookScope& look, PointVH press,
                 Follow follow) {
  const platform::HWND window = windowOfControl(control);
  const auto isHeld = [&look, ownPress = platform::numberOfLastPress()] {
    const ControlLookScope::Lent clients(look);
    return isMouseStillHeld(ownPress);
  };
  const ChildPlaceScope clientsPlace((*control)->owner, nullptr);
  std::optional<std::int64_t> chosen;
  for (PointVH mouse = press;; mouse = mouseInPort()) {
    const std::int64_t before = slider.value();
    follow(mouse);
    if (!platform::IsWindow(window)) return false;
    if (slider.value() != before) chosen = slider.value();
    const bool goesOn = isHeld();
    if (!platform::IsWindow(window)) return false;
    if (chosen && slider.value() != *chosen) slider.keep(*chosen);
    if (chosen != slider.value()) chosen.reset();  // the slider has refused
    if (!goesOn) return true;
  }
}

/// What a slider gives its ground: all of the place that clients spare. In a dialog they don't, and
/// others may lie beside its body.
inline Rectangle placeWithGround(ControlHandle control, const Rectangle& body) {
  const ToolboxControl& record = **control;
  return isDialogWindow(nativeWindowOf(record.owner)) ? body : enclosing(body, record.rectangle);
}

inline void disposeWorld(DrawingPort*& world) {
  if (world) DisposeOffscreenWorld(std::exchange(world, nullptr));
}

inline constexpr BitPattern8 greyPattern{{0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA}};

/// All of a world into a rectangle of the current port.
inline void copyWorld(DrawingPort* world, Rectangle to) {
  const ColorsScope blackOnWhite;
  PixelMap** const pixels = GetOffscreenPixelMap(world);
  LockOffscreenPixels(pixels);
  TransferBits(&world->bitmap, &currentPort()->bitmap, &world->portRect, &to, sourceCopy, nullptr);
  UnlockOffscreenPixels(pixels);
}

template <typename Draw>
void drawInWorld(DrawingPort* world, Draw draw) {
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(world, nullptr);
  LockOffscreenPixels(GetOffscreenPixelMap(world));
  draw();
  UnlockOffscreenPixels(GetOffscreenPixelMap(world));
}

/// Erases an area of the current port and draws it anew: in one go through a world of its size, or
/// without one directly.
template <typename Draw>
void redrawThrough(DrawingPort* world, Rectangle area, Draw draw) {
  RGBTriple ground{};
  GetBackgroundRGB(&ground);
  const auto drawAll = [&] {
    const ColorsScope colors(ColorsScope::black, ground);
    EraseRectangle(&area);
    draw();
  };
  if (!world) return drawAll();
  drawInWorld(world, [&] {
    SetPortOrigin(area.left, area.top);
    ClipPortToRect(&area);
    drawAll();
  });
  copyWorld(world, area);
}

}  // namespace lumenfold
