// An offscreen world that goes away with its owner.
#pragma once

#include <lumenfold/offscreen.h>

#include <memory>

namespace lumenfold {

struct WorldDisposer {
  void operator()(DrawingPort* world) const { DisposeOffscreenWorld(world); }
};
using OwnedWorld = std::unique_ptr<DrawingPort, WorldDisposer>;

}  // namespace lumenfold
