// Scroll bars and little arrows.

#include <lumenfold/dialogs.h>
#include <lumenfold/platform/clock.h>

#include "toolbox/controls/kinds/kind.h"

namespace lumenfold {

using namespace platform;

namespace {

/// Its messages go to the owner's client procedure, which sets the value.
class ScrollBar : public ControlKind {
 public:
  std::int32_t create(ControlHandle control) {
    control_ = control;
    // The shape decides the direction: higher than wide is vertical, and a square one is
    // horizontal.
    const bool vertical = widthOf(record().rectangle) < heightOf(record().rectangle);
    const HWND made = makeWindow("SCROLLBAR", titleOf(control),
                                 vertical ? SBS_VERT | SBS_LEFTALIGN : SBS_HORZ | SBS_TOPALIGN);
    // The range goes first, because Windows keeps a position within the range that is set at the
    // time. Nothing is redrawn yet, as the window is still hidden.
    SetScrollRange(made, SB_CTL, record().minimum, record().maximum, false);
    SetScrollPos(made, SB_CTL, record().value, false);
    return finishWindow(made);
  }

  std::int32_t showHilite(ControlHandle control) {
    const std::uint8_t hilite = (*control)->hilite;
    // Hilite values other than these two leave both arrows as they are.
    if (hilite == activeHilite) EnableScrollBar(window(), SB_CTL, ESB_ENABLE_BOTH);
    if (hilite == inactiveHilite) EnableScrollBar(window(), SB_CTL, ESB_DISABLE_BOTH);
    return noError;
  }
  std::int32_t showValue(ControlHandle control) {
    SetScrollPos(window(), SB_CTL, (*control)->value, true);
    return noError;
  }
  std::int32_t showRange(ControlHandle control) {
    SetScrollRange(window(), SB_CTL, (*control)->minimum, (*control)->maximum, true);
    return noError;
  }
};

/// An up-down control that fills a frame. The frame is what moves, shows and hides.
class LittleArrows : public ControlKind {
 public:
  // After disposeWindow the frame is already null, and DestroyWindow then merely fails. Without
  // it, the hook has to come off before the frame goes, so that no message reaches an object on
  // its way out.
  ~LittleArrows() {
    hook_.detach();
    DestroyWindow(frame_);
    UnregisterClassA(frameClass, GetModuleHandleA(nullptr));  // refused while there are others
  }

  std::int32_t create(ControlHandle control) {
    control_ = control;
    // A copy, because the reference from record() holds only until memory moves, and making
    // windows comes in between.
    const ToolboxControl made = record();
    frame_ = createFrame(ownerWindow(), frameClass, made.visible ? WS_VISIBLE : 0, made.rectangle);
    // The frame is the parent of the arrows and so receives their notifications; the hook is there
    // before they are made.
    hook_.attach(frame_, this, &LittleArrows::answerForFrame);
    return finishWindow(CreateUpDownControl(
        WS_CHILD | WS_BORDER | UDS_ARROWKEYS, 0, 0, widthOf(made.rectangle),
        heightOf(made.rectangle), frame_, static_cast<std::int32_t>(timeGetTime()),
        GetModuleHandleA(nullptr), nullptr, made.maximum, made.minimum, made.value));
  }
  std::int32_t disposeWindow(ControlHandle control) {
    // The arrows go first. They are a child of the frame, and destroying that would take them
    // along before the delegate has dealt with its window.
    const std::int32_t result = ControlKind::disposeWindow(control);
    DestroyWindow(std::exchange(frame_, nullptr));
    return result;
  }

  template <std::int32_t How>
  std::int32_t show(ControlHandle) {
    for (const HWND each : {frame_, window()}) ShowWindow(each, How);
    return noError;
  }
  std::int32_t place(ControlHandle control) {
    placeChild(frame_, Rectangle((*control)->rectangle));
    return kCtrlResized(delegate, control);
  }
  std::int32_t showValue(ControlHandle control) {
    SendMessageA(window(), UDM_SETPOS, 0, MAKELONG((*control)->value, 0));
    return noError;
  }
  std::int32_t showRange(ControlHandle control) {
    // The message wants the upper bound in the low word and the lower one in the high word, hence
    // the maximum first.
    SendMessageA(window(), UDM_SETRANGE, 0, MAKELONG((*control)->maximum, (*control)->minimum));
    return noError;
  }

 private:
  static constexpr const char* frameClass = "LittleArrowShadow";

  Answer answerForFrame(const ChildMessage& m) {
    // This notification comes before the position changes, so the step can still be replaced;
    // returning 0 lets the change happen.
    if (m.number == WM_NOTIFY && m.record<NMHDR>().code == UDN_DELTAPOS) {
      std::int32_t& change = m.record<NMUPDOWN>().iDelta;
      // The size of the step is dropped along with its sign: a proposed 5 becomes -1, and -3
      // becomes 1. Holding an arrow down therefore doesn't make the steps larger.
      change = change > 0 ? -1 : 1;  // the upper arrow is to raise the value
      return 0;
    }
    if (m.number == WM_VSCROLL || m.number == WM_HSCROLL)
      reportStep(LOWORD(m.wParam), static_cast<std::int16_t>(HIWORD(m.wParam)));
    return {};
  }

  /// Only with an action procedure does the value follow.
  void reportStep(std::uint16_t code, std::int16_t position) {
    if (const ControlActionProc action = record().action) {
      // Other codes, such as the one that ends scrolling, bring no new position to store.
      if (code != SB_THUMBPOSITION) return;
      // Stored before the action procedure runs, so that it finds the new value in the control. An
      // action of -1 is not a procedure to call; the value still changes.
      record().value = position;
      redrawChild(frame_);
      if (toWord(action) != -1) callInWaitScope(action, control_, littleArrowsPart);
      return;
    }
    // Without an action procedure the click is reported with the record's value untouched,
    // whatever the scroll code was.
    ClickReporter reporter = nullptr;
    DialogGetClickReporter(&reporter);
    if (reporter) reporter(record().owner, control_, hitPart::click, nullptr);
  }

  HWND frame_ = nullptr;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word ScrollBar_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  // Minimum and maximum share a method because Windows sets both ends of a range in one call.
  return answerAsKind<ScrollBar, Answers<kCtrlHiliteChanged, &ScrollBar::showHilite>,
                      Answers<kCtrlValueChanged, &ScrollBar::showValue>,
                      Answers<kCtrlMinimumChanged, &ScrollBar::showRange>,
                      Answers<kCtrlMaximumChanged, &ScrollBar::showRange>>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word LittleArrow_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<LittleArrows, Answers<kCtrlHide, &LittleArrows::show<SW_HIDE>>,
                      Answers<kCtrlShow, &LittleArrows::show<SW_SHOW>>,
                      Answers<kCtrlMoved, &LittleArrows::place>,
                      Answers<kCtrlResized, &LittleArrows::place>,
                      Answers<kCtrlValueChanged, &LittleArrows::showValue>,
                      Answers<kCtrlMinimumChanged, &LittleArrows::showRange>,
                      Answers<kCtrlMaximumChanged, &LittleArrows::showRange>>(request, storage);
}

}  // namespace lumenfold
