// Mouse and keys. A click in the bar is followed by a loop that keeps the movie going.
#pragma once

#include <lumenfold/windows.h>

#include "controller/state.h"

namespace lumenfold::controller {

// The requests that bring events
bool handleEvent(Controller& c, const ToolboxEvent* event);
std::int32_t onDraw(Controller& c, DrawingPort* window);
std::int32_t onActivate(Controller& c, DrawingPort* window, bool activating);
std::int32_t onIdle(Controller& c);
bool onKey(Controller& c, std::uint8_t character, std::uint32_t modifiers);
bool onClick(Controller& c, DrawingPort* window, PointVH where, std::uint32_t when,
             std::uint32_t modifiers);

// The actions that they become
bool handleMouseDown(Controller& c, const ToolboxEvent& event);
bool handleKey(Controller& c, const ToolboxEvent& event);

std::uint16_t currentModifiers();
/// For loops that follow the mouse: whether to look at it again. Not once a procedure has closed
/// the controller.
bool isHeld(const Controller& c);
/// Where it is then, and which keys are held: once the button is up, those from before, as they may
/// be let go with it.
PointVH mouseIn(DrawingPort* window);
std::uint16_t heldModifiers(std::uint16_t before);

/// The loudest that the user can choose: more with shift.
constexpr int loudestVolume(std::uint16_t modifiers) {
  return modifiers & eventModifier::shift ? 768 : 256;
}

/// What a button does.
struct ButtonActions {
  struct Deed {
    action::Number number;
    Word parameter;
  };
  Deed onEntering;
  std::optional<Deed> onLeaving;
  enum class Repeat { never, steadily, everFaster } repeat = Repeat::never;
};
/// True when the mouse was released inside.
bool trackButton(Controller& c, Part part, PointVH point, const ButtonActions& actions);

bool clickInBar(Controller& c, const ToolboxEvent& event);
void trackSlider(Controller& c, PointVH point, std::uint16_t modifiers);
void trackShuttle(Controller& c, PointVH point);
void trackVolume(Controller& c, PointVH point, std::uint16_t modifiers);
void trackSizeBox(Controller& c, PointVH point, std::uint16_t modifiers);
void trackChapterMenu(Controller& c);

void showHelpTip(Controller& c);
void removeHelpTip(Controller& c);

/// A plain window that is there while the mouse is down. It leaves the active window active.
class PopUp {
 public:
  /// Both are global. It stays on the screen that has the point.
  PopUp(Rectangle place, PointVH point);
  ~PopUp();
  PopUp(const PopUp&) = delete;
  operator ToolboxWindow*() const { return window_; }

 private:
  CurrentPortScope port_;
  ToolboxWindow* window_;
};

}  // namespace lumenfold::controller
