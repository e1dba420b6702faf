// Making room among the native children of a dialog's window. Scroll bars stay where they are.
#pragma once

#include <lumenfold/dialogs.h>

#include <span>
#include <vector>

#include "toolbox/windows/native_geometry.h"

namespace lumenfold {

/// The direct children of a window, from the top one down.
std::vector<platform::HWND> nativeChildrenOf(platform::HWND window);
void moveNativeChildren(std::span<const platform::HWND> children, int dh, int dv);

/// Moves the children left by h and up by v; a 0 undoes the last shift on its axis.
void ShiftNativeChildWindows(ToolboxDialog* dialog, std::int16_t h, std::int16_t v);
/// Properties of the window: the last shift, and whether it is hidden during the next.
inline constexpr const char *lastShiftProperty = "OriginPoint", *laidOutProperty = "pNotSized";

/// Both set the current port's background; the first one stores the colour before.
void SetDialogBackgroundToMenuColor(RGBTriple* before);
void SetDialogBackgroundColor(const RGBTriple& color);

}  // namespace lumenfold
