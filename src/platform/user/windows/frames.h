// A window's frame. From the outside in: the border, then the caption with its boxes and the menu
// bar at the top, the client edge, scroll bars, the client area.
#pragma once

#include "platform/user/windows/window_state.h"

namespace lumenfold::platform {

/// Flags of SetWindowPos.
inline constexpr std::uint32_t keepsItsPlace =
    SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE;

// ---- Under the lock

/// All from the frame's top left; empty when the window has no such part.
struct FrameParts {
  RECT whole{}, caption{}, closeBox{}, maximizeBox{}, minimizeBox{}, menuBar{}, edge{};
  RECT verticalBar{}, horizontalBar{}, client{};
};
FrameParts partsOf(const WindowObject& window);

/// Finds the places of the bar's items and of the client area.
void layOutFrame(WindowObject& window);

/// The smallest frame that still shows its caption.
SIZE smallestFrame(const WindowObject& window);

std::int32_t hitTestFrame(const WindowObject& window, POINT onScreen);

/// Without scroll bars and owner-drawn items: those come with WM_NCPAINT.
void drawFrame(const WindowObject& window);
/// Draws it now, and has WM_NCPAINT sent when exposures are settled.
void refreshFrame(WindowObject& window);

/// Puts a window above all of its siblings, below all, or right below one of them. It stays above
/// its owner and below topmost windows.
void reorder(WindowObject& window, HWND after);

// ---- Without the lock

/// WM_MOVE and WM_SIZE, unless the flags of SetWindowPos rule them out.
void announcePlace(HWND window, std::uint32_t flags);

/// The button has gone down on a part of the frame: drags, sizes or presses a box until it goes up.
void trackFrame(HWND window, std::int32_t part, POINT start);

}  // namespace lumenfold::platform
