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

/// Null when it has none. Once the client has had a chance to dispose of the control, `IsWindow`
/// tells whether it is still there: another one may have got its handle.
platform::HWND windowOfControl(ControlHandle control);

/// An update begins. The letters that lie on what is to be drawn go first, and come back behind it:
/// the client may change them meanwhile. All that they cover is drawn.
void clearTextsThatStickOut(ToolboxWindow* window);
/// Adds all that they cover to a global region.
void addTextsThatStickOut(const ToolboxWindow* window, ScanRegion** region);
/// The client has painted its window by itself, and maybe more of it than was due.
void drawTextsThatStickOutSoon(const ToolboxWindow* window);
/// The client has drawn an area of its window anew, and user items lie on top of that.
void drawUserItemsSoon(const ToolboxWindow* window, const Rectangle& area);

inline std::string titleOf(ControlHandle control) { return std::string(textOf((*control)->title)); }

}  // namespace lumenfold
