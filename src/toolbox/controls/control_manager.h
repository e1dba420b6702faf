// What the toolbox's other folders need of controls beyond the public operations.
#pragma once

#include <lumenfold/controls.h>

#include <string>
#include <vector>

namespace lumenfold {

void startControlManager();
void stopControlManager();

/// In the order of their making; none for a record that is no window.
std::vector<ControlHandle> controlsOf(const ToolboxWindow* window);

/// Whether it is still there, after the client has had a chance to dispose of it.
bool isControl(ControlHandle control);

/// The client has drawn an area of its window anew, and user items lie on top of that.
void drawUserItemsSoon(const ToolboxWindow* window, const Rectangle& area);

inline std::string titleOf(ControlHandle control) { return std::string(textOf((*control)->title)); }

}  // namespace lumenfold
