// A scroll bar, wherever it lies: a control of its own, or in the frame of a list.
#pragma once

#include "platform/user/controls/control.h"

namespace lumenfold::platform {

struct Bar {
  RECT area{};  // from the top left of the window's frame
  bool vertical = false;
  int least = 0, most = 0, position = 0;
  int page = 0;  // how many positions show at once; 0: the thumb is a square
  bool enabled = true;

  bool scrolls() const { return enabled && most > least; }
};

void drawBar(HWND window, const Bar& bar);

/// The button has gone down on the bar, at a point of the screen. Until it goes up, `scroll` gets
/// the SB_ codes with the thumb's position, and `bar` is asked what has become of them.
void trackBar(HWND window, POINT start, const std::function<Bar()>& bar,
              const std::function<void(std::uint16_t code, int position)>& scroll);

/// A button with an arrow, as bars have them at their ends.
void drawArrowButton(HDC context, const RECT& area, look::Glyph arrow, bool pressed, bool enabled);

}  // namespace lumenfold::platform
