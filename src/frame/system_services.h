// Services of the desktop for the library itself.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

/// Opens a web address in the user's browser. False, and nothing started, when there is none or the
/// address could be read as more than one argument.
bool openWebAddress(const char* address);

/// Whether shift (56), control and alt (58) or another changing key is down.
bool isKeyCodeDown(int keyCode);

/// Where a window stands in the middle of a screen: half of the free width at its left, a third of
/// the free height above.
constexpr PointVH centredPlace(const Rectangle& screen, const Rectangle& window) {
  const int width = window.right - window.left, height = window.bottom - window.top;
  return {static_cast<std::int16_t>(screen.top + (screen.bottom - height - screen.top) / 3),
          static_cast<std::int16_t>((screen.left + screen.right - width) >> 1)};
}

}  // namespace lumenfold
