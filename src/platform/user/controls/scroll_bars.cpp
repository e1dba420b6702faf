// The scroll bar as a control, and the up-down control.

#include "platform/user/controls/bar.h"

namespace lumenfold::platform {
namespace {

// The mouse and the keys never move the bar themselves: they only send a code to the parent, and
// the position changes when somebody calls SetScrollPos or SetScrollRange.
class ScrollBar final : public Control {
 public:
  using Control::Control;

  LRESULT answer(const Message& message) override {
    // SBS_LEFTALIGN has the same value, so this serves vertical bars too. The thickness becomes
    // metric::scrollBar, and the length stays.
    if (message.number == WM_CREATE && (style() & SBS_TOPALIGN)) {
      const bool vertical = style() & SBS_VERT;
      SetWindowPos(window(), nullptr, 0, 0, vertical ? metric::scrollBar : client().right,
                   vertical ? client().bottom : metric::scrollBar,
                   SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    } else if (message.number == WM_GETDLGCODE) {
      return DLGC_WANTARROWS;
    } else if (message.number == WM_LBUTTONDOWN) {
      trackBar(
          window(), onScreen(window(), unpackPoint(message.lParam)), [this] { return shown(); },
          [this](std::uint16_t code, int position) { tell(code, position); });
    } else if (message.number == WM_KEYDOWN && shown().scrolls()) {
      // Either pair of arrows works whichever way the bar lies. A key carries no position, hence
      // the 0.
      for (const auto& [key, code] : keys)
        if (message.index() == key) tell(code, 0);
    }
    return Control::answer(message);
  }

  void changed(bool redraw) {
    // Not std::clamp, which is undefined for a range upside down: with least 5 and most 2, a
    // position of 9 becomes 2 and then 5, so the least wins.
    bar.position = std::max(bar.least, std::min(bar.position, bar.most));
    if (redraw) repaint();
  }

  Bar bar;

 private:
  static constexpr std::pair<int, std::uint16_t> keys[] = {
      {VK_UP, SB_LINEUP},      {VK_LEFT, SB_LINEUP},  {VK_DOWN, SB_LINEDOWN},
      {VK_RIGHT, SB_LINEDOWN}, {VK_PRIOR, SB_PAGEUP}, {VK_NEXT, SB_PAGEDOWN},
      {VK_HOME, SB_TOP},       {VK_END, SB_BOTTOM}};

  // Area and direction are read from the window each time, so a new size needs no update of the
  // stored bar. The result is enabled only if both the stored bar and the window are.
  Bar shown() const {
    Bar now = bar;
    now.area = client();
    now.vertical = style() & SBS_VERT;
    now.enabled &= isEnabled();
    return now;
  }
  void paint(HDC) override { drawBar(window(), shown()); }
  void tell(std::uint16_t code, int position) const {
    // MAKELONG keeps the low 16 bits of a position: 70000 arrives as 4464.
    SendMessageA(GetParent(window()), style() & SBS_VERT ? WM_VSCROLL : WM_HSCROLL,
                 MAKELONG(code, position), reinterpret_cast<LPARAM>(window()));
  }
};

class UpDown final : public Control {
 public:
  using Control::Control;

  LRESULT answer(const Message& message) override {
    const POINT words = unpackPoint(message.lParam);
    switch (message.number) {
      case WM_CREATE:
        removeStyles(WS_BORDER);  // the arrows have their own
        return 0;
      case WM_GETDLGCODE:
        return DLGC_WANTARROWS;
      case UDM_SETRANGE:
        least_ = std::min(words.x, words.y);
        most_ = std::max(words.x, words.y);
        return 0;
      case UDM_SETPOS:
        return std::exchange(position_, std::clamp(words.x, least_, most_));
      case UDM_GETPOS:
        // Without the mask, a position of -1 would fill the high word, which UDM_GETPOS keeps for
        // an error.
        return position_ & 0xFFFF;
      case WM_LBUTTONDOWN:
        followPress(onScreen(window(), words));
        return 0;
      case WM_KEYDOWN:
        if ((style() & UDS_ARROWKEYS) && (message.wParam == VK_UP || message.wParam == VK_DOWN))
          step(message.wParam == VK_UP ? upper : lower);
        return 0;
    }
    return Control::answer(message);
  }

 private:
  // A pressed_ of 0 means neither arrow, so both values must differ from 0.
  static constexpr int upper = -1, lower = 1;  // the arrows, by what they propose

  // The halves share one row of pixels: at a height of 21 the upper takes rows 0 to 10 and the
  // lower 10 to 20. A press on row 10 counts as lower, which followPress tests first.
  RECT areaOf(int arrow) const {
    const RECT all = client();
    return arrow == upper ? RECT{0, 0, all.right, all.bottom / 2 + 1}
                          : RECT{0, all.bottom / 2, all.right, all.bottom};
  }

  void paint(HDC context) override {
    drawArrowButton(context, areaOf(upper), look::Glyph::up, pressed_ == upper, isEnabled());
    drawArrowButton(context, areaOf(lower), look::Glyph::down, pressed_ == lower, isEnabled());
  }

  void tell(std::uint16_t code) const {
    SendMessageA(GetParent(window()), WM_VSCROLL, MAKELONG(code, position_),
                 reinterpret_cast<LPARAM>(window()));
  }

  void step(int arrow) {
    // The parent hears of the step before it happens: it may refuse with an answer other than 0,
    // or change iDelta, which is read back afterwards.
    NMUPDOWN proposal{{window(), id(), UDN_DELTAPOS}, position_, arrow};
    if (SendMessageA(GetParent(window()), WM_NOTIFY, id(), reinterpret_cast<LPARAM>(&proposal)))
      return;
    // Added in 64 bits, since an iDelta set by the parent could overflow an int.
    position_ = static_cast<int>(
        std::clamp<std::int64_t>(std::int64_t{position_} + proposal.iDelta, least_, most_));
    tell(SB_THUMBPOSITION);
  }

  // The arrow is chosen once, by where the press began. Sliding off it releases the picture and
  // pauses the steps, coming back resumes them, and the other arrow never joins in. The first step
  // comes at once, before followMouse takes over.
  void followPress(POINT start) {
    const int arrow = contains(areaOf(lower), inClient(window(), start)) ? lower : upper;
    const auto follow = [&](POINT mouse, bool repeat) {
      pressed_ = contains(areaOf(arrow), inClient(window(), mouse)) ? arrow : 0;
      repaint();
      if (pressed_ && repeat) step(arrow);
    };
    follow(start, true);
    followMouse(window(), start, follow);
    pressed_ = 0;
    repaint();
    tell(SB_ENDSCROLL);
  }

  int least_ = 0, most_ = 100, position_ = 0;
  int pressed_ = 0;
};

constexpr char upDownClass[] = "UpDown";
const PredefinedClass scrollBars(describeControl<ScrollBar>("ScrollBar"));
const PredefinedClass upDowns(describeControl<UpDown>(upDownClass));

/// False for another window.
template <typename Work>
bool withBar(HWND window, std::int32_t which, Work work) {
  // SB_VERT and SB_HORZ, a window's own bars, find nothing here. The shared pointer keeps the
  // control alive until the work is done.
  const std::shared_ptr<ScrollBar> control =
      which == SB_CTL ? controlOf<ScrollBar>(window) : nullptr;
  if (control) work(*control);
  return control != nullptr;
}

}  // namespace

bool SetScrollRange(HWND window, std::int32_t which, std::int32_t least, std::int32_t most,
                    bool redraw) {
  // Both ends are set before the position is fitted: 80 in a range that shrinks to 0 to 50 becomes
  // 50.
  return withBar(window, which, [&](ScrollBar& control) {
    control.bar.least = least;
    control.bar.most = most;
    control.changed(redraw);
  });
}

bool GetScrollRange(HWND window, std::int32_t which, std::int32_t* least, std::int32_t* most) {
  *least = *most = 0;
  return withBar(window, which, [&](ScrollBar& control) {
    *least = control.bar.least;
    *most = control.bar.most;
  });
}

std::int32_t SetScrollPos(HWND window, std::int32_t which, std::int32_t position, bool redraw) {
  std::int32_t before = 0;
  withBar(window, which, [&](ScrollBar& control) {
    before = std::exchange(control.bar.position, position);
    control.changed(redraw);
  });
  return before;
}

std::int32_t GetScrollPos(HWND window, std::int32_t which) {
  std::int32_t position = 0;
  withBar(window, which, [&](ScrollBar& control) { position = control.bar.position; });
  return position;
}

bool EnableScrollBar(HWND window, std::int32_t which, std::uint32_t arrows) {
  return withBar(window, which, [&](ScrollBar& control) {
    control.bar.enabled = arrows != ESB_DISABLE_BOTH;
    control.changed(true);
  });
}

HWND CreateUpDownControl(std::uint32_t style, std::int32_t x, std::int32_t y, std::int32_t width,
                         std::int32_t height, HWND parent, std::int32_t id, HINSTANCE module, HWND,
                         std::int32_t upper, std::int32_t lower, std::int32_t position) {
  const HWND window = CreateWindowExA(0, upDownClass, nullptr, style, x, y, width, height, parent,
                                      reinterpret_cast<HMENU>(std::intptr_t{id}), module, nullptr);
  // The range goes first, because UDM_SETPOS clamps to it: with the initial 0 to 100, a position
  // of 150 would be cut to 100.
  SendMessageA(window, UDM_SETRANGE, 0, MAKELONG(upper, lower));
  SendMessageA(window, UDM_SETPOS, 0, MAKELONG(position, 0));
  return window;
}

}  // namespace lumenfold::platform
