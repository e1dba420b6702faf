#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

/// Makes the thread's port and device current again at its end. If one has gone away by then, its
/// replacement takes its place.
class CurrentPortScope {
 public:
  CurrentPortScope();
  ~CurrentPortScope();
  CurrentPortScope(const CurrentPortScope&) = delete;

 private:
  friend struct ThreadEntry;
  DrawingPort* port_ = nullptr;
  GraphicsDevice** device_ = nullptr;
  CurrentPortScope* outer_ = nullptr;
};

}  // namespace lumenfold
