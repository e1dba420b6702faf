// For the library, which works out by itself what shows of its windows.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

/// Never 0; another number whenever the screen, or the place, style or properties of a window
/// have changed.
std::uint32_t windowArrangement();
/// For changes that the platform can't see.
void noteArrangementChange();

/// Where a window hides what lies beneath it, in screen coordinates: a transparent one only where
/// its children do, a group box with its edge and its label.
void findWhatIsHiddenBy(HWND window, HRGN out);
/// From now on a window hides only this part, from its frame's top left.
void hideOnlyBeneath(HWND window, const RECT& part);

/// As GetDC; but it draws over the window's children whatever its style, for a child may be who
/// draws.
HDC getContextOverChildren(HWND window);

}  // namespace lumenfold::platform
