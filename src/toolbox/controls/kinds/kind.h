// What the kinds of control share. A kind derives from ControlKind, and has a `create`:
//
//   extern "C" [[gnu::visibility("default")]]
//   Word Dial_ComponentDispatch(const ComponentParamBlock* request, Word storage) {
//     return answerAsKind<Dial, Answers<kCtrlValueChanged, &Dial::showValue>>(request, storage);
//   }
#pragma once

#include <lumenfold/component_tables.h>
#include <lumenfold/control_components.h>
#include <lumenfold/events.h>

#include "drawing/geometry/rectangles.h"
#include "toolbox/controls/child_windows.h"
#include "toolbox/controls/control_manager.h"

namespace lumenfold {

inline constexpr std::int32_t controlComponentVersion = 0x10000;

class ControlKind {
 public:
  // A kind that differs declares its own.
  static constexpr bool takesClickFilter = false;
  static constexpr bool servesAsDelegate = false;

  std::int32_t open(InstanceReference self) { return openDelegate(self, controlKind::base); }
  /// Takes the hook off before the delegate destroys the window.
  std::int32_t disposeWindow(ControlHandle control);

  OwnedInstance delegate;

 protected:
  std::int32_t openDelegate(InstanceReference self, FourCharacterCode kind);

  /// Until memory moves.
  ToolboxControl& record() const { return **control_; }
  platform::HWND ownerWindow() const { return GetNativeWindowHandle(record().owner); }
  platform::HWND window() const;

  /// Hidden, at the control's rectangle.
  platform::HWND makeWindow(const char* className, const std::string& title, std::uint32_t style,
                            std::uint32_t extendedStyle = 0) const;
  /// Shows the window of a visible control, and hands it to the delegate.
  std::int32_t finishWindow(platform::HWND window);
  /// Makes the control's rectangle at least so high, around its middle.
  void growTo(int height);

  /// Both: whether the control is to go on with it, and is still there to do so.
  bool offerToFilter(EventKind what, Word message, PointVH where) const;
  bool offerClick(const ChildMessage& click) const;

  ControlHandle control_ = nullptr;
  MessageHook hook_;
};

/// Tells the dialog of a click in a window that doesn't do so by itself.
void reportClickToParent(platform::HWND window);

/// A refused request is the delegate's alone, which still answers can-do for it.
template <typename Kind, typename... Lines>
Word answerAsKind(const ComponentParamBlock* request, Word storage) {
  const std::int16_t selector = request->selector;
  const bool forDelegates =
      selector == TargetRequest.selector || selector == kCtrlSetWindow.selector;
  const bool aboutFilter =
      selector == kCtrlSetClickFilter.selector || selector == kCtrlGetClickFilter.selector;
  if ((forDelegates && !Kind::servesAsDelegate) || (aboutFilter && !Kind::takesClickFilter))
    return badSelectorResult;
  using Table = ComponentSelectorTable<Kind, controlComponentVersion,
                                       Answers<kCtrlCreateWindow, &Kind::create>,
                                       Answers<kCtrlDisposeWindow, &Kind::disposeWindow>, Lines...>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
