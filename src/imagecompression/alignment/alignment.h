// What aligning and dragging a window share.
#pragma once

#include <lumenfold/windows.h>

namespace lumenfold {

/// Null: all of its content.
Rectangle globalRectOf(ToolboxWindow& window, const Rectangle* part);
void moveWindowBy(ToolboxWindow& window, int dh, int dv, bool toFront);

}  // namespace lumenfold
