/*
 * Moves the native children of a dialog's window to make room, and can move them back because the
 * last shift stays with the window as a property. ShiftNativeChildWindows first lists the
 * children, then moves them in one pass and records the shift at the end. The rest sets the
 * background of the current port, to the system's menu colour or to a given one.
 */
#include "toolbox/file_dialogs/native_layout.h"

#include <lumenfold/colors.h>
#include <lumenfold/platform/gdi.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "frame/text.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

using platform::HWND;

std::vector<HWND> nativeChildrenOf(HWND window) {
  using namespace platform;
  std::vector<HWND> children;
  for (HWND each = GetWindow(window, GW_CHILD); each; each = GetWindow(each, GW_HWNDNEXT))
    children.push_back(each);
  return children;
}

void moveNativeChildren(std::span<const HWND> children, int dh, int dv) {
  using namespace platform;
  for (const HWND child : children) {
    if (equalsIgnoringCase(classNameOf(child), "ScrollBar")) continue;
    const auto bounds = nativeChildBounds(child);
    SetWindowPos(child, nullptr, bounds.left + dh, bounds.top + dv, 0, 0,
                 SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
  }
}

void ShiftNativeChildWindows(ToolboxDialog* dialog, std::int16_t h, std::int16_t v) {
  using namespace platform;
  const HWND window = nativeWindowOf(dialog);
  if (!window) return;
  // The first call finds no mark and moves the children in view; later calls hide a visible window
  // meanwhile.
  const bool hides = GetPropA(window, laidOutProperty) && IsWindowVisible(window);
  SetPropA(window, laidOutProperty, fromWord<void*>(1));
  const auto last = fromWord<PointVH>(toWord(GetPropA(window, lastShiftProperty)));
  if (hides) ShowWindow(window, SW_HIDE);
  // With h 10 the children move by -10 and 10 is stored. A following h of 0 moves them by +10 and
  // stores 0, so another 0 moves nothing.
  moveNativeChildren(nativeChildrenOf(window), h ? -h : last.h, v ? -v : last.v);
  if (hides) ShowWindow(window, SW_SHOW);
  SetPropA(window, lastShiftProperty, fromWord<void*>(toWord(PointVH{v, h})));
}

void SetDialogBackgroundToMenuColor(RGBTriple* before) {
  GetBackgroundRGB(before);
  SetDialogBackgroundColor(colorOfNative(platform::GetSysColor(platform::COLOR_MENU)));
}

void SetDialogBackgroundColor(const RGBTriple& color) { SetBackgroundRGB(&color); }

}  // namespace lumenfold
