// What the person at the machine does, and the cursor that follows the mouse. Under the GDI lock.
#pragma once

#include <lumenfold/platform/input.h>

#include <bitset>
#include <deque>
#include <functional>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {

struct CursorObject : ObjectOf<Kind::cursor> {
  POINT hotSpot{};
  int width = 0, height = 0;
  std::vector<std::uint8_t> keep, flip;  // the two planes
  std::size_t rowBytes() const { return static_cast<std::size_t>((width + 15) / 16 * 2); }
};

/// A move of the mouse (key 0), or a key or the button going down or up.
struct UserDeed {
  std::uint64_t serial;
  int key;
  bool down, wasDown;
  std::uint16_t repeats;  // 2: the second press of a double click
  char character;
  std::uint32_t time;
  POINT point;
  std::bitset<256> keys;  // those that are down after it

  bool isMouse() const { return key <= VK_LBUTTON; }
};

struct Input {
  POINT mouse{};
  std::bitset<256> down;       // keys and the mouse button
  std::deque<UserDeed> deeds;  // that no thread has taken yet
  std::uint64_t deedCount = 0;
  UserDeed lastPress{};
  std::optional<bool> focused;  // since the person turned to another program, or came back
  std::shared_ptr<CursorObject> cursor;
  std::int32_t cursorLevel = 0;
  std::atomic<bool> cursorIsSet = false;  // since a window was asked for one; needs no lock
  std::shared_ptr<std::function<void()>> script;
};
Input& input();

/// On the desktop's keyboard; 0 when the key has none.
char characterOfKey(int key, const std::bitset<256>& down);

/// Without the lock: the script moves the mouse itself.
void runInputScript();
bool hasInputScript();

/// Stands for a character that no key has.
inline constexpr int otherCharacterKey = 0xE7;

}  // namespace lumenfold::platform
