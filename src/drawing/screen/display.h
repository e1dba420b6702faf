// Which way leads to the main screen, and the screen as a pixel map.
#pragma once

#include <lumenfold/devices.h>

namespace lumenfold {

/// Finds the way to the screen and describes its pixels in the device's map. depthError, with the
/// map as it was, when the desktop's mode is none that drawing knows.
ErrorCode describeScreen(GraphicsDevice** device);

/// Offscreen pixels of formats that the window system can't copy lie in plain memory: the user's
/// preference, read whenever the way to the screen is chosen.
bool prefersPlainOffscreenPixels();

/// For full-screen movies. Answers with the mode that the screen has then; memoryFullError when it
/// can't be changed.
ErrorCode setFullScreenMode(std::int32_t* width, std::int32_t* height, FourCharacterCode* format);

}  // namespace lumenfold
