/*
 * Gives the kinds of control their common ground: a delegate component that holds the native
 * window and the click filter, and the steps for making a window. The delegate has to be open
 * before the rest can work. A kind's create then calls makeWindow, and finishWindow hands the
 * result to the delegate, where window() finds it later.
 */
#include "toolbox/controls/kinds/kind.h"

#include "toolbox/events/events.h"

namespace lumenfold {

using namespace platform;

std::int32_t ControlKind::openDelegate(InstanceReference self, FourCharacterCode kind) {
  delegate = OwnedInstance(OpenFirstMatchingInstance(controlComponentType, kind));
  return delegate == 0 ? componentNotCapturedError : TargetRequest(delegate, self);
}

std::int32_t ControlKind::disposeWindow(ControlHandle control) {
  // Detached first, so that the kind no longer gets the messages of a window that is being
  // destroyed.
  hook_.detach();
  return kCtrlDisposeWindow(delegate, control);
}

HWND ControlKind::window() const {
  HWND found = nullptr;
  kCtrlGetWindow(delegate, &found);
  return found;
}

HWND ControlKind::makeWindow(const char* className, const std::string& title, std::uint32_t style,
                             std::uint32_t extendedStyle) const {
  const Rectangle place = record().rectangle;
  return createChild(ownerWindow(), className, title.c_str(), style, place, extendedStyle);
}

std::int32_t ControlKind::finishWindow(HWND made) {
  if (record().visible) ShowWindow(made, SW_SHOW);
  return kCtrlSetWindow(delegate, made);
}

// Keeps the middle in place and writes to the record itself: a height of 15 from top 100 grown to
// 25 reaches from 95 to 120.
void ControlKind::growTo(int height) {
  Rectangle& place = record().rectangle;
  if (heightOf(place) >= height) return;
  const int top = place.top + (heightOf(place) - height) / 2;
  place = rectangleOf(top, place.left, top + height, place.right);
}

bool ControlKind::offerToFilter(EventKind what, Word message, PointVH where) const {
  ControlClickFilter filter = nullptr;
  kCtrlGetClickFilter(delegate, &filter);
  if (!filter) return true;
  // Fetched before the filter runs, because the filter may end the control and the delegate with
  // it.
  const HWND own = window();
  ToolboxEvent event{what, message, 0, where, currentModifierKeys()};
  // The click goes on only if the filter agrees, has left the kind of event unchanged and the
  // window still exists.
  return callInWaitScope(filter, control_, &event) && event.what == what && IsWindow(own);
}

bool ControlKind::offerClick(const ChildMessage& click) const {
  const WindowPortScope port(record().owner);
  return offerToFilter(mouseDownEvent, 0, click.pointOnScreen());
}

// Looks to the parent like a button's click, whose notification code is 0, with the child's handle
// as the last parameter.
void reportClickToParent(HWND window) {
  callInWaitScope(SendMessageA, GetParent(window), WM_COMMAND, 0, toWord(window));
}

}  // namespace lumenfold
