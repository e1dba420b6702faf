// Counts the alert sounds while it lives.
#pragma once

#include "platform/system/shell.h"

struct Beeps {
  Beeps() {
    lumenfold::platform::userShell().beep = [this](std::uint32_t) { ++count; };
  }
  ~Beeps() { lumenfold::platform::userShell().beep = nullptr; }
  Beeps(const Beeps&) = delete;

  int count = 0;
};
