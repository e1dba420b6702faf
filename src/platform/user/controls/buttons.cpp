// Buttons of all kinds, and static text.

#include "platform/user/controls/control.h"
#include "platform/user/windows/arrangement.h"

namespace lumenfold::platform {
namespace {

constexpr int markSize = 13, markGap = 5;

/// The edge is o, what it holds a dot.
constexpr std::string_view radioImage =
    "    ooooo    "
    "  oo.....oo  "
    " o.........o "
    " o.........o "
    "o...........o"
    "o...........o"
    "o...........o"
    "o...........o"
    "o...........o"
    " o.........o "
    " o.........o "
    "  oo.....oo  "
    "    ooooo    ";

// Blanks in the image stay untouched, so the ground has to be erased first.
void drawRadioMark(HDC context, const RECT& mark, SystemColor edge, SystemColor inside) {
  for (int i = 0; i < markSize * markSize; ++i)
    if (radioImage[i] != ' ')
      SetPixel(context, mark.left + i % markSize, mark.top + i / markSize,
               GetSysColor(radioImage[i] == 'o' ? edge : inside));
}

// A press, by mouse or Space, sets pressed_, and release turns it into BN_CLICKED. A click leaves
// checked_ alone, even for check boxes and radio buttons: whoever gets the notification must
// answer with BM_SETCHECK.
class Button final : public Control {
 public:
  using Control::Control;

  LRESULT answer(const Message& message) override {
    switch (message.number) {
      case WM_GETDLGCODE:
        return dialogCode();
      case WM_NCHITTEST:
        // Lets the mouse through to the controls that lie within the group.
        if (kind() == BS_GROUPBOX) return HTTRANSPARENT;
        break;
      case BM_GETCHECK:
        return checked_;
      case BM_SETCHECK:
        change(checked_, message.wParam != 0);
        return 0;
      case WM_LBUTTONDOWN:
        followPress(onScreen(window(), unpackPoint(message.lParam)));
        return 0;
      case WM_KEYDOWN:
        // Key repeats change nothing, as pressed_ is set already; the click waits for the key to
        // come up.
        if (message.wParam == VK_SPACE) change(pressed_, true);
        return 0;
      case WM_KEYUP:
        if (message.wParam == VK_SPACE) release();
        return 0;
      case WM_KILLFOCUS:
        // Cancels a press by Space: the key may come up elsewhere, and release does nothing
        // without pressed_.
        pressed_ = false;
        break;
      case WM_SIZE:
      case WM_SETTEXT:
      case WM_SETFONT: {
        // The base class goes first, since what the group hides is worked out from the new size,
        // title and font.
        const LRESULT result = Control::answer(message);
        if (kind() == BS_GROUPBOX) tellWhatGroupHides();
        return result;
      }
    }
    return Control::answer(message);
  }

 private:
  std::uint32_t kind() const { return style() & 0xF; }

  LRESULT dialogCode() const {
    if (kind() == BS_GROUPBOX) return DLGC_STATIC;
    if (kind() == BS_CHECKBOX) return DLGC_BUTTON;
    if (kind() == BS_RADIOBUTTON) return DLGC_BUTTON | DLGC_RADIOBUTTON;
    return DLGC_BUTTON | (kind() == BS_DEFPUSHBUTTON ? DLGC_DEFPUSHBUTTON : DLGC_UNDEFPUSHBUTTON);
  }

  void change(bool& state, bool value) {
    // Repaints just on a real change, so mouse moves during a press don't redraw the button again
    // and again.
    if (std::exchange(state, value) != value) repaint();
  }

  void followPress(POINT start) {
    takeFocus();
    change(pressed_, true);
    // The button looks pressed while the mouse is over it. Letting go outside finds pressed_
    // false, so there is no click; if following ends without a release, the press is dropped.
    const bool released = followMouse(window(), start, [this](POINT mouse, bool) {
      change(pressed_, contains(client(), inClient(window(), mouse)));
    });
    released ? release() : change(pressed_, false);
  }

  void release() {
    if (!pressed_) return;
    // Cleared before the notification, so the button is up again by the time its handler runs.
    change(pressed_, false);
    notify(BN_CLICKED);
  }

  void paint(HDC context) override {
    if (kind() == BS_GROUPBOX)
      paintGroup(context);
    else if (kind() == BS_CHECKBOX || kind() == BS_RADIOBUTTON)
      paintChoice(context);
    else
      paintPushButton(context);
  }

  void paintPushButton(HDC context) const {
    RECT face = client();
    const bool isDefault = kind() == BS_DEFPUSHBUTTON && isEnabled();
    look::fill(context, face, pressed_ ? COLOR_3DLIGHT : COLOR_BTNFACE);
    look::drawBevel(context, face, pressed_ ? look::Bevel::pressed : look::Bevel::raised);
    if (!isEnabled()) look::outline(context, face, COLOR_BTNSHADOW);
    // Two rings, one pixel apart, mark the default button, but not while it is disabled.
    for (int ring = 0; isDefault && ring < 2; ++ring)
      look::outline(context, inset(face, ring), COLOR_HIGHLIGHT);
    // A pressed button moves its label one pixel right and down, as true counts as 1.
    look::drawLabel(context, moved(face, pressed_, pressed_), title(), textColor(COLOR_BTNTEXT),
                    DT_CENTER, font());
    face = inset(face, 4);
    if (hasFocus()) DrawFocusRect(context, &face);
  }

  void paintChoice(HDC context) const {
    const RECT all = client();
    // Centres the mark: in a height of 20 it runs from (20 - 13) / 2 = 3 to 16.
    const int top = (all.bottom - markSize) / 2;
    const RECT mark{0, top, markSize, top + markSize};
    const SystemColor edge = isEnabled() ? COLOR_3DDKSHADOW : COLOR_BTNSHADOW;
    const SystemColor inside = pressed_ || !isEnabled() ? COLOR_BTNFACE : COLOR_WINDOW;
    eraseGround(context, all);
    if (kind() == BS_RADIOBUTTON) {
      drawRadioMark(context, mark, edge, inside);
    } else {
      look::fill(context, mark, inside);
      look::outline(context, mark, edge);
    }
    if (checked_)
      look::drawGlyph(context, mark, kind() == BS_CHECKBOX ? look::Glyph::check : look::Glyph::dot,
                      textColor(COLOR_HIGHLIGHT));
    RECT label{markSize + markGap, 0, all.right, all.bottom};
    look::drawLabel(context, label, title(), textColor(COLOR_BTNTEXT), DT_LEFT, font());
    // After the label is drawn in the full width, the rectangle shrinks to the text with 2 pixels
    // on either side, for the focus frame.
    label.right = std::min(all.right, label.left + look::labelWidth(title(), DT_LEFT, font()) + 2);
    label.left -= 2;
    if (hasFocus()) DrawFocusRect(context, &label);
  }

  RECT groupEdge() const {
    RECT edge = client();
    // Half a line down, so that the upper edge runs through the middle of the label.
    edge.top = lineHeight() / 2;
    return edge;
  }
  RECT groupLabel() const {
    constexpr int indent = 7, margin = 3;
    if (title().empty()) return {};
    const int width = look::labelWidth(title(), DT_LEFT, font()) + 2 * margin;
    // Leaves the same indent on the right: a text 50 wide asks for 7 to 63, but in a client area
    // 60 wide it ends at 53.
    return {indent, 0, std::min(indent + width, client().right - indent), lineHeight()};
  }

  /// What lies within is left alone: other controls are there.
  void paintGroup(HDC context) {
    eraseGround(context, paintedLabel_);  // it may have been longer
    look::drawBevel(context, groupEdge(), look::Bevel::etched);
    paintedLabel_ = groupLabel();
    if (isEmpty(paintedLabel_)) return;
    // Comes after the bevel, to clear the stretch of edge behind the label.
    eraseGround(context, paintedLabel_);
    look::drawLabel(context, paintedLabel_, title(), textColor(COLOR_BTNTEXT), DT_CENTER, font());
  }
  void tellWhatGroupHides() const {
    // The outer rectangle less the one inside it leaves a thin frame; with the label added, that
    // is what the group covers. The area within stays out, as paintGroup doesn't touch it.
    const Region edge =
        Region::combine(Region(groupEdge()), Region(inset(groupEdge(), metric::edge)), RGN_DIFF);
    Region painted = Region::combine(edge, Region(groupLabel()), RGN_OR);
    withWindow(window(), [&painted](WindowObject& w) { w.painted = std::move(painted); });
    noteArrangementChange();
  }

  bool checked_ = false, pressed_ = false;
  // Where the label was last painted, so that paintGroup can erase a longer one.
  RECT paintedLabel_{};  // of a group
};

class StaticText final : public Control {
 public:
  using Control::Control;

  LRESULT answer(const Message& message) override {
    return message.number == WM_GETDLGCODE ? DLGC_STATIC : Control::answer(message);
  }

 private:
  void paint(HDC context) override {
    const std::uint32_t kind = style() & 0x1F;
    RECT area = client();
    // The SS_SIMPLE kind draws over whatever is there, on one line; the others erase the ground
    // and wrap their text.
    if (kind != SS_SIMPLE) eraseGround(context, area);
    SelectObject(context, font());
    SetBkMode(context, TRANSPARENT);
    SetTextColor(context, GetSysColor(textColor(COLOR_WINDOWTEXT)));
    DrawTextA(
        context, title().c_str(), -1, &area,
        kind == SS_SIMPLE ? DT_SINGLELINE : DT_WORDBREAK | (kind == SS_RIGHT ? DT_RIGHT : DT_LEFT));
  }
};

const PredefinedClass buttons(describeControl<Button>("Button"));
const PredefinedClass staticTexts(describeControl<StaticText>("Static"));

}  // namespace
}  // namespace lumenfold::platform
