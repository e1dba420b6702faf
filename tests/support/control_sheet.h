// A dialog's window without items, for a test's own controls and lists.
#pragma once

#include <lumenfold/control_components.h>
#include <lumenfold/platform/controls.h>
#include <lumenfold/platform/gdi.h>

#include "support/test_windows.h"

namespace lumenfold {

/// One at a time. Its controls go with it.
class ControlSheet : public TestWindow {
 public:
  ControlSheet() : TestWindow({60, 60, 400, 500}, windowFrame::movableDialog, asOwnerlessDialog) {
    // The list is static and outlives each sheet, so it is emptied here lest a test see the
    // messages of the sheet before.
    heard.clear();
    // The lambda captures nothing and so has no sheet to refer to, which is why `heard` is static.
    SetClientWindowProcedure(*this, [](platform::HWND window, std::uint32_t message,
                                       platform::WPARAM wParam, platform::LPARAM lParam) {
      using namespace platform;
      if (message == WM_COMMAND || message == WM_HSCROLL || message == WM_VSCROLL)
        heard.push_back({window, message, wParam, lParam});
      // Recorded messages go on to the default procedure as well; recording changes nothing in how
      // they are handled.
      return DefWindowProcA(window, message, wParam, lParam);
    });
  }
  // Runs before the base class's destructor, while the window that the controls belong to is still
  // there.
  ~ControlSheet() { ControlDisposeAll(*this); }

  ControlHandle add(int definition, const Rectangle& place, std::string_view title = "",
                    std::int16_t value = 0, std::int16_t minimum = 0,
                    std::int16_t maximum = 1) const {
    return ControlCreate(*this, &place, CountedString(title), true, value, minimum, maximum,
                         static_cast<std::int16_t>(definition), 0);
  }

  platform::POINT at(int h, int v) const {
    // Callers give across before down, but the toolbox point holds down first, so the two are
    // swapped here.
    return pointIn(*this, {static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)});
  }

  /// What shows in a rectangle now, and after all painting.
  std::vector<std::uint32_t> pixelsNow(const Rectangle& area) const {
    // One picture serves the whole rectangle, so its pixels all belong to the same moment.
    const platform::desktop::Image screen = platform::desktop::picture();
    const platform::POINT origin = at(0, 0);
    std::vector<std::uint32_t> found;
    // Row by row from the top left; bottom and right are excluded, so an area of 2 by 3 gives 6
    // values and an empty one gives none.
    for (int v = area.top; v < area.bottom; ++v)
      for (int h = area.left; h < area.right; ++h)
        found.push_back(screen.at(origin.x + h, origin.y + v));
    return found;
  }
  std::vector<std::uint32_t> pixels(const Rectangle& area) const {
    // Paint messages that still wait are handled first; without this the picture could show the
    // state before the last change.
    dispatchMessages();
    return pixelsNow(area);
  }
  /// 0xRRGGBB.
  std::uint32_t pixel(std::int16_t h, std::int16_t v) const {
    return pixels({v, h, static_cast<std::int16_t>(v + 1), static_cast<std::int16_t>(h + 1)})[0];
  }
  bool isBlank(const Rectangle& area) const {
    const std::vector<std::uint32_t> found = pixels(area);
    // Each pixel must have the dialog's face colour; an empty area counts as blank, since 0 equals
    // 0.
    return std::ranges::count(found, shown(platform::COLOR_BTNFACE)) == std::ssize(found);
  }

  static std::uint32_t shown(platform::SystemColor which) {
    // A system colour has red in its lowest byte: 0x332211 is swapped to 0x11223300, and the shift
    // leaves 0x112233, the order of `pixel`.
    return __builtin_bswap32(platform::GetSysColor(which)) >> 8;
  }

  /// The commands and scroll messages that the window got.
  static inline std::vector<platform::MSG> heard;
};

inline platform::HWND nativeWindowOfControl(ControlHandle control) {
  platform::HWND window = nullptr;
  kCtrlGetWindow(ControlGetComponent(control), &window);
  return window;
}

}  // namespace lumenfold
