// How an example shows its result: on the desktop for somebody who watches, else in a file.
#pragma once

#include <string>

namespace examples {

/// Saves the desktop as NAME.png in the current folder and says so. Ends the program if it can't.
void savePicture(const std::string& name);

/// With a display, waits until the window is closed or escape is pressed; else saves the picture.
void showPicture(const std::string& name);

}  // namespace examples
