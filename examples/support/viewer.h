// Whoever sits in front of the player. Without a display that is a script, which works mouse and
// keys on a stopped clock and leaves screenshots and what it has heard in the current folder.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/platform/clock.h>

#include <functional>
#include <optional>

namespace examples {

class Viewer {
 public:
  /// Before the library starts.
  Viewer();

  bool isReal() const { return !stopped_; }
  /// Runs the player's loop. The script ends the program with a sentence if it isn't obeyed.
  void watch(lumenfold::InstanceReference controller, const std::function<void()>& loop) const;

 private:
  std::optional<lumenfold::platform::StoppedClock> stopped_;
};

}  // namespace examples
