#pragma once

#include "platform/host/sdl.h"

namespace lumenfold::platform::host {

/// The desktop's code of a key; 0 for one that it doesn't have.
int keyCodeOf(SDL_Keycode key);

}  // namespace lumenfold::platform::host
