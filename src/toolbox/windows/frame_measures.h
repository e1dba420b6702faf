// How much of a native window is not its client area.
#pragma once

#include <lumenfold/platform/menus.h>

#include "drawing/geometry/rectangles.h"
#include "toolbox/windows/native_geometry.h"

namespace lumenfold {

struct FrameMeasures {
  int caption;
  int border;  // both sides together, equal on both axes
  int menuBar;
};

inline FrameMeasures measureFrame(platform::HWND window) {
  const auto style = platform::GetWindowLongA(window, platform::GWL_STYLE);
  const bool hasCaption = (style & platform::WS_CAPTION) == platform::WS_CAPTION;
  const Rectangle frame = frameOnScreen(window), client = clientOnScreen(window);
  const int caption = hasCaption ? platform::GetSystemMetrics(platform::SM_CYCAPTION) : 0;
  const int border = widthOf(frame) - widthOf(client);
  const int rest = heightOf(frame) - caption - border - heightOf(client);
  return {caption, border, platform::GetMenu(window) ? rest : 0};
}

}  // namespace lumenfold
