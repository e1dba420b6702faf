// The mouse cursor. Over a window's contents it is the arrow until the program sets another. That
// one goes when the mouse gets to a frame, a control or the bare desktop, but stays over another
// window's contents: set the right one on the next event that finds the mouse in a window.
#pragma once

#include <lumenfold/pixel_maps.h>

namespace lumenfold {

inline constexpr Operation<0x1e, 17, void(const CursorImage*)> SetCursorImage;
/// Shows its one-bit form.
inline constexpr Operation<0x1e, 170, void(ColorCursor**)> SetColorCursor;

/// Hidden as often as it was hidden more than shown.
inline constexpr Operation<0x1e, 18, void()> HideMouseCursor;
inline constexpr Operation<0x1e, 19, void()> ShowMouseCursor;

/// Does nothing: the system keeps drawing and the cursor apart.
inline constexpr Operation<0x1e, 214, void(const Rectangle*, PointVH offset)> HideCursorInRect;

}  // namespace lumenfold
