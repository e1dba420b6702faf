// Push buttons, check boxes, radio buttons and group boxes.

#include "storage/native_text.h"
#include "toolbox/controls/kinds/kind.h"

namespace lumenfold {

using namespace platform;

namespace {

// Native buttons take an ampersand in their text as a mark for the next letter, so the title
// passes through literalLabel both when the button is made and when it changes.
class TitledButton : public ControlKind {
 public:
  std::int32_t showTitle(ControlHandle control) {
    SetWindowTextA(window(), literalLabel(titleOf(control)).c_str());
    return noError;
  }

 protected:
  HWND makeButton(ControlHandle control, std::uint32_t style) {
    // Set first, because makeWindow takes the place and the owner from the control's record.
    control_ = control;
    return makeWindow("BUTTON", literalLabel(titleOf(control)), style);
  }
};

class PushButton : public TitledButton {
 public:
  // The height is settled in the record before the window is made from it. The width needs the
  // window for measuring, and is settled before finishWindow shows it.
  std::int32_t create(ControlHandle control) {
    constexpr int leastHeight = 25;
    control_ = control;
    growTo(leastHeight);
    const HWND made = makeButton(control, WS_TABSTOP | BS_PUSHBUTTON);
    widenToTitle(made, titleOf(control));
    return finishWindow(made);
  }

  // Makes room before the new text appears. A shorter title does not make the button narrower
  // again.
  std::int32_t showTitle(ControlHandle control) {
    widenToTitle(window(), titleOf(control));
    return TitledButton::showTitle(control);
  }

  std::int32_t makeDefault() {
    // BS_PUSHBUTTON is zero, so adding this one bit is enough, and the other styles are kept.
    SetWindowLongA(window(), GWL_STYLE, GetWindowLongA(window(), GWL_STYLE) | BS_DEFPUSHBUTTON);
    return noError;
  }

 private:
  // Grows to both sides: a title 90 wide in a button from 100 to 170 lacks 20, so the button then
  // reaches from 90 to 180. Only the window changes; the record keeps the rectangle that was asked
  // for, unlike with growTo.
  static void widenToTitle(HWND button, const std::string& title) {
    const int width = ChildContext(button).extentOf(title).cx;
    const int lacking = width - clientAreaOf(button).right;
    if (lacking <= 0) return;
    const Rectangle frame = offset(nativeChildBounds(button), -lacking / 2, 0);
    placeChild(button, rectangleOf(frame.top, frame.left, frame.bottom, frame.left + width));
  }
};

// These styles are not the automatic ones, so a click does not change the mark by itself. It
// follows the control's value: 0 clears it and 1 sets it.
template <std::uint32_t Style>
class ChoiceButton : public TitledButton {
 public:
  std::int32_t create(ControlHandle control) {
    const HWND made = makeButton(control, WS_TABSTOP | Style);
    SendMessageA(made, BM_SETCHECK, record().value, 0);
    return finishWindow(made);
  }

  std::int32_t showValue(ControlHandle control) {
    SendMessageA(window(), BM_SETCHECK, (*control)->value, 0);
    return noError;
  }
};
using CheckBox = ChoiceButton<BS_CHECKBOX>;
using RadioButton = ChoiceButton<BS_RADIOBUTTON>;

class GroupBox : public TitledButton {
 public:
  std::int32_t create(ControlHandle control) {
    // Has no tab stop, as a frame takes no input.
    return finishWindow(makeButton(control, BS_GROUPBOX));
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word PushBtn_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  // The title is answered here because the base component would show it without literalLabel.
  return answerAsKind<PushButton, Answers<kCtrlTitleChanged, &PushButton::showTitle>,
                      Answers<kCtrlMakeDefault, &PushButton::makeDefault>>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word CheckBox_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<CheckBox, Answers<kCtrlTitleChanged, &CheckBox::showTitle>,
                      Answers<kCtrlValueChanged, &CheckBox::showValue>>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word RadioBtn_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<RadioButton, Answers<kCtrlTitleChanged, &RadioButton::showTitle>,
                      Answers<kCtrlValueChanged, &RadioButton::showValue>>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word GroupBox_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<GroupBox, Answers<kCtrlTitleChanged, &GroupBox::showTitle>>(request, storage);
}

}  // namespace lumenfold
