#include <lumenfold/platform/input.h>

#include <string_view>

#include "platform/gdi/screen.h"
#include "platform/user/input_state.h"

namespace lumenfold::platform {

Input& input() {
  static auto& only = *new Input;
  return only;
}

// ---- The cursor

HCURSOR CreateCursor(void*, std::int32_t hotX, std::int32_t hotY, std::int32_t width,
                     std::int32_t height, const void* andPlane, const void* xorPlane) {
  constexpr std::int32_t largest = 256;
  if (width <= 0 || width > largest || height <= 0 || height > largest || !andPlane || !xorPlane)
    return nullptr;
  auto cursor = std::make_shared<CursorObject>();
  cursor->hotSpot = {hotX, hotY};
  cursor->width = width;
  cursor->height = height;
  const std::size_t size = cursor->rowBytes() * static_cast<std::size_t>(height);
  const auto *keep = static_cast<const std::uint8_t*>(andPlane),
             *flip = static_cast<const std::uint8_t*>(xorPlane);
  cursor->keep.assign(keep, keep + size);
  cursor->flip.assign(flip, flip + size);
  const auto lock = lockGdi();
  return addObject<HCURSOR>(std::move(cursor));
}

bool DestroyCursor(HCURSOR cursor) {
  const auto lock = lockGdi();
  const bool exists = find<CursorObject>(cursor) != nullptr;
  if (exists) handles().remove(cursor);
  return exists;
}

HCURSOR SetCursor(HCURSOR cursor) {
  const auto lock = lockGdi();
  const HCURSOR before = GetCursor();
  input().cursor = share<CursorObject>(cursor);
  return before;
}

HCURSOR GetCursor() {
  const auto lock = lockGdi();
  const auto& cursor = input().cursor;
  return cursor ? static_cast<HCURSOR>(cursor->handle) : nullptr;
}

std::int32_t ShowCursor(bool show) {
  const auto lock = lockGdi();
  return input().cursorLevel += show ? 1 : -1;
}

// ---- Mouse and keys

/// The script runs without the lock: it moves the mouse itself.
static void runScript() {
  std::function<void()> script;
  {
    const auto lock = lockGdi();
    script = input().script;
  }
  if (script) script();
}

bool GetCursorPos(POINT* position) {
  runScript();
  const auto lock = lockGdi();
  *position = input().mouse;
  return true;
}

std::int16_t GetAsyncKeyState(std::int32_t key) {
  runScript();
  const auto lock = lockGdi();
  return key >= 0 && key < 256 && input().down[static_cast<std::size_t>(key)] ? -0x8000 : 0;
}

std::int32_t GetSystemMetrics(std::int32_t which) {
  const auto lock = lockGdi();
  switch (which) {
    case SM_CXSCREEN:
      return screen().mode.width;
    case SM_CYSCREEN:
      return screen().mode.height;
    case SM_CXCURSOR:
    case SM_CYCURSOR:
      return 32;
    default:
      return 0;
  }
}

// ---- The screen saver's desktop

HDESK OpenDesktopA(const char* name, std::uint32_t, bool, std::uint32_t) {
  const auto lock = lockGdi();
  const bool runs = screen().screenSaver && name && std::string_view(name) == "screen-saver";
  return runs ? reinterpret_cast<HDESK>(&screen()) : nullptr;
}

bool CloseDesktop(HDESK desktop) { return desktop != nullptr; }

}  // namespace lumenfold::platform
