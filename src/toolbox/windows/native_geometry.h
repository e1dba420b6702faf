// Points and rectangles between the toolbox's form and the platform's.
#pragma once

#include <lumenfold/platform/input.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/types.h>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {

constexpr PointVH toPoint(platform::POINT p) {
  return {static_cast<std::int16_t>(p.y), static_cast<std::int16_t>(p.x)};
}
constexpr platform::POINT toNative(PointVH p) { return {p.h, p.v}; }

constexpr Rectangle toRectangle(const platform::RECT& r) {
  return {static_cast<std::int16_t>(r.top), static_cast<std::int16_t>(r.left),
          static_cast<std::int16_t>(r.bottom), static_cast<std::int16_t>(r.right)};
}
constexpr platform::RECT toNative(const Rectangle& r) { return {r.left, r.top, r.right, r.bottom}; }

/// Both are global, and empty for a window that is gone.
inline Rectangle frameOnScreen(platform::HWND window) {
  platform::RECT frame{};
  platform::GetWindowRect(window, &frame);
  return toRectangle(frame);
}
inline Rectangle clientOnScreen(platform::HWND window) {
  platform::RECT client{};
  platform::POINT origin{};
  platform::GetClientRect(window, &client);
  platform::ClientToScreen(window, &origin);
  return toRectangle({origin.x, origin.y, origin.x + client.right, origin.y + client.bottom});
}

/// In its parent's client area.
inline Rectangle nativeChildBounds(platform::HWND child) {
  const Rectangle parent = clientOnScreen(platform::GetParent(child));
  return offset(frameOnScreen(child), -parent.left, -parent.top);
}

inline PointVH mouseOnScreen() {
  platform::POINT mouse{};
  platform::GetCursorPos(&mouse);
  return toPoint(mouse);
}

}  // namespace lumenfold
