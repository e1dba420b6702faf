// What the person at the machine does, and the cursor that follows the mouse. Under the GDI lock.
#pragma once

#include <lumenfold/platform/input.h>

#include <array>
#include <functional>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {

struct CursorObject : ObjectOf<Kind::cursor> {
  POINT hotSpot{};
  int width = 0, height = 0;
  std::vector<std::uint8_t> keep, flip;  // the two planes
  std::size_t rowBytes() const { return static_cast<std::size_t>((width + 15) / 16 * 2); }
};

struct Input {
  POINT mouse{};
  std::array<bool, 256> down{};  // keys and mouse buttons
  std::shared_ptr<CursorObject> cursor;
  std::int32_t cursorLevel = 0;
  std::function<void()> script;
};
Input& input();

}  // namespace lumenfold::platform
