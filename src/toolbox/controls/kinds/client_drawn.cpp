// The kinds that somebody else draws: user items, and controls with a definition procedure.

#include "drawing/geometry/work_region.h"
#include "toolbox/controls/kinds/kind.h"

namespace lumenfold {

using namespace platform;

namespace {

// A transparent child window whose content comes from the client's procedure. The hook is attached
// before the window is shown, so the first paint message already gets here.
class UserItem : public ControlKind {
 public:
  static constexpr bool takesClickFilter = true;

  std::int32_t create(ControlHandle control) {
    control_ = control;
    const HWND made = makeWindow(blankClass("USERITEM"), "", 0, WS_EX_TRANSPARENT);
    hook_.attach(made, this, &UserItem::answer);
    return finishWindow(made);
  }

  // Without the native flag, the control manager treats the record's rectangle as the client's to
  // draw: it invalidates it on hiding and includes it in updates.
  std::int32_t getFlags(std::uint32_t* out) {
    if (out) *out = 0;
    return noError;
  }
  // The item number is only handed back to the procedure when it draws. Setting them draws nothing
  // by itself.
  std::int32_t setProcedure(std::int16_t item, UserItemProc draw) {
    item_ = item;
    draw_ = draw;
    return noError;
  }

 private:
  Answer answer(const ChildMessage& m) {
    if (m.number == WM_PAINT) {
      // Opened even when there is no procedure, since a window that is not validated would get the
      // paint message over and over.
      const PaintScope paint(m.window);
      const ChildDrawingScope port(record().owner, m.window);
      if (draw_) draw_(record().owner, item_);
      return 0;
    }
    if (m.number == WM_LBUTTONDOWN) {
      const WindowPortScope port(record().owner);
      // The filter may have kept the click or ended the control, so the parent hears nothing and
      // no member is read any more.
      if (!offerClick(m)) return 0;
      reportClickToParent(m.window);
    }
    return {};
  }

  UserItemProc draw_ = nullptr;
  std::int16_t item_ = 0;
};

// Turns requests and window messages into calls of the definition procedure, with the variation
// and the control's handle in each.
class CustomControl : public ControlKind {
 public:
  static constexpr bool takesClickFilter = true;

  std::int32_t create(ControlHandle control) {
    control_ = control;
    definition_ = record().definition;
    // The low four bits of the id: 35 gives variation 3.
    variation_ = record().definitionId & 15;
    const HWND made = makeWindow(blankClass("CDEF"), "", 0);
    hook_.attach(made, this, &CustomControl::answer);
    // Sent once the window exists but before it is shown, so the procedure can prepare before it
    // has to draw.
    send(controlMessage::initialize, 0);
    return finishWindow(made);
  }
  // The procedure hears of the end while the window is still there. Clearing it afterwards keeps
  // later messages, and a second disposal, from calling it again.
  std::int32_t disposeWindow(ControlHandle control) {
    send(controlMessage::dispose, 0);
    definition_ = nullptr;
    return ControlKind::disposeWindow(control);
  }

  std::int32_t showHilite(ControlHandle control) {
    // The base component enables or disables the window first; the drawing then shows the new
    // state.
    kCtrlHiliteChanged(delegate, control);
    return showValue(control);
  }
  std::int32_t showValue(ControlHandle) {
    // Only the thumb part is asked for, while a paint message passes 0.
    if (IsWindowVisible(window())) draw(thumbPart);
    return noError;
  }

  // The point is in the coordinates of the owner's client area. The procedure fills both regions,
  // and a drag starts only if the point lies in one of them.
  std::int32_t track(ControlHandle, PointVH point, ControlActionProc) {
    const WorkRegion body, thumb;
    if (!body || !thumb) return noError;
    send(controlMessage::bodyRegion, toWord<ScanRegion**>(body));
    send(controlMessage::thumbRegion, toWord<ScanRegion**>(thumb));
    // The procedure is tested here because the drag calls it directly, without the test that send
    // makes.
    if (!definition_ || !(PointInRegion(point, body) || PointInRegion(point, thumb)))
      return noError;
    drawInOwner(
        [this] { callInWaitScope(definition_, variation_, control_, controlMessage::drag, 1); });
    return noError;
  }

 private:
  void send(std::int16_t message, Word parameter) const {
    if (definition_) definition_(variation_, control_, message, parameter);
  }
  /// The definition may end the control.
  template <typename Draw>
  void drawInOwner(Draw draw) const {
    // Fetched before the drawing, as the record may be gone after it. The inner block closes the
    // port before the texts are invalidated.
    ToolboxWindow* const owner = record().owner;
    {
      const ChildDrawingScope port(owner, window());
      draw();
    }
    drawTextsThatStickOutSoon(owner);
  }
  void draw(Word parameter) const {
    drawInOwner([&] { send(controlMessage::draw, parameter); });
  }

  Answer answer(const ChildMessage& m) {
    if (m.number == WM_PAINT) {
      const PaintScope paint(m.window);
      draw(0);
      return 0;
    }
    if (m.number == WM_LBUTTONDOWN && offerClick(m)) {
      trackFrom(m.pointOnScreen());
      // The tracking may have ended the control, so only the message's window is used from here
      // on.
      if (IsWindow(m.window)) reportClickToParent(m.window);
    }
    return {};
  }

  void trackFrom(PointVH point) {
    const WindowPortScope port(record().owner);
    const Rectangle client = clientOnScreen(ownerWindow());
    // From screen to client coordinates: a click at 260 in an owner whose client area begins at
    // 200 becomes 60.
    point.v = static_cast<std::int16_t>(point.v - client.top);
    point.h = static_cast<std::int16_t>(point.h - client.left);
    track(control_, point, nullptr);
  }

  ControlDefinitionProc definition_ = nullptr;
  std::int16_t variation_ = 0;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word UserItem_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<UserItem, Answers<kCtrlGetFlags, &UserItem::getFlags>,
                      Answers<kCtrlSetUserProc, &UserItem::setProcedure>>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word CDEF_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<CustomControl, Answers<kCtrlHiliteChanged, &CustomControl::showHilite>,
                      Answers<kCtrlValueChanged, &CustomControl::showValue>,
                      Answers<kCtrlTrack, &CustomControl::track>>(request, storage);
}

}  // namespace lumenfold
