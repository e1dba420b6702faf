// The desktop in a window of the machine's own screen: a pane of glass that draws nothing itself.
#pragma once

namespace lumenfold::platform::host {

/// From now on a thread watches the desktop, and opens the window when something shows there.
/// Nothing happens on a machine without a display.
void watchDesktop();

}  // namespace lumenfold::platform::host
