// Offscreen worlds for fuzzers to draw into. They live as long as the program.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/offscreen.h>

#include <cstdlib>

inline lumenfold::DrawingPort* newWorld(lumenfold::FourCharacterCode format,
                                        const lumenfold::Rectangle& bounds) {
  lumenfold::DrawingPort* world = nullptr;
  if (lumenfold::NewOffscreenWorld(&world, format, &bounds, nullptr, nullptr, 0) !=
      lumenfold::noError)
    std::abort();
  return world;
}
