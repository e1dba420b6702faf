// The base component: what is the same for every native window.

#include "toolbox/controls/kinds/kind.h"

namespace lumenfold {

using namespace platform;

namespace {

// Serves as the delegate of a kind: it owns the native window and remembers the click filter. The
// window comes in through setWindow and is destroyed by disposeWindow or, at the latest, by the
// destructor.
class BaseControl {
 public:
  ~BaseControl() { disposeWindow(nullptr); }

  std::int32_t getWindow(HWND* out) const { return store(out, window_); }
  std::int32_t getFlags(std::uint32_t* out) const { return store(out, kCtrlFlagNativeDraw); }
  std::int32_t getFilter(ControlClickFilter* out) const { return store(out, filter_); }
  std::int32_t setFilter(ControlClickFilter filter) { return store(&filter_, filter); }
  // The first test is needed because GetFocus gives null when no window of the thread has the
  // focus, which would equal a missing window.
  std::int32_t isFocused(std::uint16_t* out) const {
    return store<std::uint16_t>(out, window_ && GetFocus() == window_);
  }
  std::int32_t test(ControlHandle, PointVH) const { return buttonPart; }

  std::int32_t setWindow(HWND window) {
    window_ = window;
    // A new native control writes in the old system font until it is given another. The stock font
    // need not be deleted.
    SendMessageA(window, WM_SETFONT, toWord(GetStockObject(DEFAULT_GUI_FONT)), true);
    return noError;
  }
  std::int32_t disposeWindow(ControlHandle) {
    // The field is cleared before the window is destroyed, so messages that arrive during the
    // destruction find none, and a second call does nothing.
    if (window_) DestroyWindow(std::exchange(window_, nullptr));
    return noError;
  }
  std::int32_t showTitle(ControlHandle control) const {
    SetWindowTextA(window_, titleOf(control).c_str());
    return noError;
  }
  // The show command is a template argument, so one method can stand in the table for both hiding
  // and showing.
  template <std::int32_t How>
  std::int32_t show(ControlHandle) const {
    ShowWindow(window_, How);
    return noError;
  }
  std::int32_t draw(ControlHandle) const {
    redrawChild(window_);
    return noError;
  }
  // Only activeHilite enables the window, and values from one below inactiveHilite upwards disable
  // it. Those between leave it as it is.
  std::int32_t showHilite(ControlHandle control) const {
    const std::uint8_t hilite = (*control)->hilite;
    if (hilite == activeHilite || hilite >= inactiveHilite - 1)
      EnableWindow(window_, hilite == activeHilite);
    return noError;
  }
  // The new place is read from the record, which the control manager changes before it sends the
  // request.
  std::int32_t move(ControlHandle control) const {
    moveChild(window_, (*control)->rectangle.left, (*control)->rectangle.top);
    return noError;
  }
  std::int32_t resize(ControlHandle control) const {
    sizeChild(window_, widthOf((*control)->rectangle), heightOf((*control)->rectangle));
    return noError;
  }
  std::int32_t focus() const {
    if (window_) SetFocus(window_);
    return noError;
  }

 private:
  // A null target is passed over without an error. Both arguments must agree on the type, so
  // isFocused names it for its truth value.
  template <typename Value>
  static std::int32_t store(Value* out, Value value) {
    if (out) *out = value;
    return noError;
  }

  HWND window_ = nullptr;
  ControlClickFilter filter_ = nullptr;
};

}  // namespace

// There is no entry for a changed value: kinds that show one, such as check boxes, answer that
// themselves.
extern "C" [[gnu::visibility("default")]] Word CTRL_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using B = BaseControl;
  using Table = ComponentSelectorTable<
      B, controlComponentVersion, Accepts<TargetRequest>, Answers<kCtrlGetWindow, &B::getWindow>,
      Answers<kCtrlSetWindow, &B::setWindow>, Answers<kCtrlGetFlags, &B::getFlags>,
      Answers<kCtrlTitleChanged, &B::showTitle>, Answers<kCtrlDisposeWindow, &B::disposeWindow>,
      Answers<kCtrlHide, &B::show<SW_HIDE>>, Answers<kCtrlShow, &B::show<SW_SHOW>>,
      Answers<kCtrlDraw, &B::draw>, Answers<kCtrlHiliteChanged, &B::showHilite>,
      Answers<kCtrlMoved, &B::move>, Answers<kCtrlResized, &B::resize>,
      Answers<kCtrlIsFocused, &B::isFocused>, Answers<kCtrlSetClickFilter, &B::setFilter>,
      Answers<kCtrlGetClickFilter, &B::getFilter>, Accepts<kCtrlTrack>,
      Answers<kCtrlFocus, &B::focus>, Answers<kCtrlTest, &B::test>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
