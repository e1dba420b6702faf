#pragma once

#include <string_view>

#include "platform/host/sdl.h"

namespace lumenfold::platform::host {

/// Passes the host's keys on to the desktop, each with the character that the host's own layout
/// gives it. That comes in an event of its own behind the key's, so a key waits for it.
class Keyboard {
 public:
  void change(const SDL_KeyboardEvent& event);
  void type(std::string_view utf8);
  /// No text has followed: the key that waits makes none.
  void flush();

 private:
  int waitingKey_ = 0;
  bool commandKeyIsHeld_ = false;  // control or alt
};

}  // namespace lumenfold::platform::host
