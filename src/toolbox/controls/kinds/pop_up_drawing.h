// How the two forms of a pop-up menu look.
#pragma once

#include <lumenfold/platform/messages.h>

#include "toolbox/menus/menus.h"

namespace lumenfold {

inline bool canBePicked(const MenuEntry& item) { return item.enabled && !item.isSeparator(); }

/// A row of the drop-down list, or its field. The font may be null.
void drawPopUpItem(const platform::DRAWITEMSTRUCT& row, const MenuEntry& item,
                   platform::HFONT font);

void drawTriangleButton(platform::HDC context, const platform::RECT& area, bool pressed);

}  // namespace lumenfold
