// Making room among the native children of a dialog's window. Scroll bars stay where they are.
#pragma once

#include <lumenfold/dialogs.h>

namespace lumenfold {

/// On which sides a window grows.
namespace grownAt {
inline constexpr int bottom = 1, right = 2, left = bottom | right, top = 4;
}

/// The client area becomes as large as the frame was, and so much more; answers that size. The
/// children move along by dh unless only the top has grown, and by dv when the top has.
PointVH DialogGrowNativeWindow(ToolboxDialog* dialog, int dh, int dv, int sides);

/// Moves the children left by h and up by v; a 0 undoes the last shift on its axis.
void ShiftNativeChildWindows(ToolboxDialog* dialog, std::int16_t h, std::int16_t v);
/// Properties of the window: the last shift, and whether it is hidden during the next.
inline constexpr const char *lastShiftProperty = "OriginPoint", *laidOutProperty = "pNotSized";

/// Both set the current port's background; the first one stores the colour before.
void SetDialogBackgroundToMenuColor(RGBTriple* before);
void SetDialogBackgroundColor(const RGBTriple& color);

}  // namespace lumenfold
