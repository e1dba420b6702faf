// The desktop in a window of the machine's own screen: a pane of glass that draws nothing itself.
#pragma once

namespace lumenfold::platform::host {

/// From now on a thread watches the desktop, and opens the window when something shows there.
/// Nothing happens on a machine without a display.
void watchDesktop();

/// Without it the window closes; it opens again with the next picture.
void allowWindow(bool allowed);

/// Whether a dialog can be answered: somebody sits before a display, a script works the desktop, or
/// the client has asked for one in memory, and works that itself. Whoever opens a dialog that a
/// client hasn't made looks here, or it would wait for good.
bool somebodyCanAnswer();

}  // namespace lumenfold::platform::host
