// SDL, through which the desktop and the loudspeaker reach the machine's own screen and sound card.
// It is loaded when it is first wanted, so that a client that shows and plays nothing never pays
// for it and for the dozens of libraries behind it.
//
// A client may use SDL too, but two can't share one: it has a single queue of events, for a single
// thread. So the platform loads a copy of its own.
#pragma once

#define SDL_MAIN_HANDLED
#include <SDL.h>

namespace lumenfold::platform::host {

#define LUMENFOLD_SDL_ROUTINES(each)                                                      \
  each(SetHint) each(InitSubSystem) each(QuitSubSystem) each(GetCurrentVideoDriver)       \
      each(CreateWindow) each(DestroyWindow) each(SetWindowSize) each(GetWindowSurface)   \
          each(UpdateWindowSurfaceRects) each(ConvertPixels) each(ShowCursor)             \
              each(GetGlobalMouseState) each(GetWindowPosition) each(WaitEventTimeout)    \
                  each(PollEvent) each(free) each(GetKeyFromScancode) each(GetError)      \
                      each(OpenAudioDevice) each(PauseAudioDevice) each(CloseAudioDevice) \
                          each(TLSCleanup)

struct Sdl {
#define LUMENFOLD_DECLARE(name) decltype(&SDL_##name) name;
  LUMENFOLD_SDL_ROUTINES(LUMENFOLD_DECLARE)
#undef LUMENFOLD_DECLARE
};

/// False with LUMENFOLD_DESKTOP=memory: nothing is to be seen or heard.
bool isWanted();

/// Null when it isn't wanted or isn't on the machine.
const Sdl* sdl();

}  // namespace lumenfold::platform::host
