/*
 * Keeps what the mouse, the keys and the cursor are doing in one shared record, and answers
 * questions about it under the GDI lock. Cursors are handle objects with two bit planes; SetCursor
 * puts a shared reference to one into the record, and GetCursor reads its handle back.
 * GetCursorPos and GetAsyncKeyState run the input script before they take the lock, then read what
 * it left behind. The metrics come from the screen's mode and from the constants that the drawing
 * code uses too.
 */
#include <lumenfold/platform/input.h>

#include <string_view>

#include "platform/gdi/screen.h"
#include "platform/user/input_state.h"
#include "platform/user/look.h"

namespace lumenfold::platform {

Input& input() {
  // Never deleted, so that it can still be used while other static objects are destroyed at exit.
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
  // Both planes must hold this many bytes. Rows are padded to 16 bits: a width of 17 takes 4 bytes
  // a row, so a height of 32 needs 128.
  const std::size_t size = cursor->rowBytes() * static_cast<std::size_t>(height);
  const auto *keep = static_cast<const std::uint8_t*>(andPlane),
             *flip = static_cast<const std::uint8_t*>(xorPlane);
  cursor->keep.assign(keep, keep + size);
  cursor->flip.assign(flip, flip + size);
  // Until here the object is known to this call alone, so only handing it out needs the lock.
  const auto lock = lockGdi();
  return addObject<HCURSOR>(std::move(cursor));
}

bool DestroyCursor(HCURSOR cursor) {
  const auto lock = lockGdi();
  const auto* object = find<CursorObject>(cursor);
  if (!object || object->stock) return false;
  handles().remove(cursor);
  return true;
}

/// Rows of 16 pixels at most: # is black, a dot white, and all else shows the screen.
static HCURSOR makeSystemCursor(POINT hotSpot, std::initializer_list<std::string_view> rows) {
  // Two bytes a row. Ones to keep and zeros to flip leave the screen as it is, which is why short
  // rows need no padding.
  std::vector<std::uint8_t> keep(2 * rows.size(), 0xFF), flip(keep.size(), 0);
  for (std::size_t y = 0; const std::string_view row : rows) {
    for (std::size_t x = 0; x < row.size(); ++x) {
      // Column 10 gives 0x20 in the row's second byte, as the leftmost pixel is the highest bit.
      const auto bit = static_cast<std::uint8_t>(0x80 >> x % 8);
      // Clearing the keep bit makes the pixel black; the flip bit of a dot then turns it white.
      if (row[x] != ' ') keep[2 * y + x / 8] ^= bit;
      if (row[x] == '.') flip[2 * y + x / 8] |= bit;
    }
    ++y;
  }
  const HCURSOR cursor =
      CreateCursor(nullptr, hotSpot.x, hotSpot.y, 16, static_cast<std::int32_t>(rows.size()),
                   keep.data(), flip.data());
  // The mark makes DestroyCursor refuse the cursor, which all callers of LoadCursorA share.
  find<CursorObject>(cursor)->stock = true;
  return cursor;
}

HCURSOR LoadCursorA(const void*, SystemCursor which) {
  const auto lock = lockGdi();
  // Made on the first call, under a lock that is already held. CreateCursor takes it again, so it
  // has to be recursive.
  static const HCURSOR arrow =
      makeSystemCursor({1, 1}, {"..", ".#.", ".##.", ".###.", ".####.", ".#####.", ".######.",
                                ".#######.", ".########.", ".#####.....", ".##.##.", ".#. .##.",
                                "..  .##.", "     .##.", "     .##.", "      .."});
  static const HCURSOR beam =
      makeSystemCursor({2, 7}, {"## ##", "  #", "  #", "  #", "  #", "  #", "  #", "  #", "  #",
                                "  #", "  #", "  #", "  #", "## ##"});
  return which == IDC_ARROW ? arrow : which == IDC_IBEAM ? beam : nullptr;
}

HCURSOR SetCursor(HCURSOR cursor) {
  const auto lock = lockGdi();
  const HCURSOR before = GetCursor();
  // The reference keeps the object alive even if its handle is destroyed while the cursor is in
  // use.
  input().cursor = share<CursorObject>(cursor);
  input().cursorIsSet = true;
  return before;
}

HCURSOR GetCursor() {
  const auto lock = lockGdi();
  const auto& cursor = input().cursor;
  return cursor ? static_cast<HCURSOR>(cursor->handle) : nullptr;
}

std::int32_t ShowCursor(bool show) {
  const auto lock = lockGdi();
  // A count, not a switch: after two calls that hide, it takes two that show to get back to the
  // same level.
  return input().cursorLevel += show ? 1 : -1;
}

// ---- Mouse and keys

bool GetCursorPos(POINT* position) {
  runInputScript();
  const auto lock = lockGdi();
  *position = input().mouse;
  return true;
}

std::int16_t GetAsyncKeyState(std::int32_t key) {
  runInputScript();
  const auto lock = lockGdi();
  // Only the top bit of the answer is used. The range is tested first because the bitset doesn't
  // check its index.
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
    case SM_CXVSCROLL:
    case SM_CYVSCROLL:
    case SM_CXHSCROLL:
    case SM_CYHSCROLL:
      return metric::scrollBar;
    case SM_CYCAPTION:
      return metric::caption;
    case SM_CYMENU:
      return metric::menuRow;
    case SM_CXBORDER:
    case SM_CYBORDER:
      return metric::border;
    case SM_CXDLGFRAME:
    case SM_CYDLGFRAME:
      return metric::dialogFrame;
    case SM_CXFRAME:
    case SM_CYFRAME:
      return metric::sizingFrame;
    case SM_CXEDGE:
    case SM_CYEDGE:
      return metric::edge;
    default:
      return 0;
  }
}

// ---- The screen saver's desktop

HDESK OpenDesktopA(const char* name, std::uint32_t, bool, std::uint32_t) {
  const auto lock = lockGdi();
  // The desktop exists only while the screen saver is on. Its handle is the address of the screen
  // record, so nothing is allocated.
  const bool runs = screen().screenSaver && name && std::string_view(name) == "screen-saver";
  return runs ? reinterpret_cast<HDESK>(&screen()) : nullptr;
}

// There is nothing to free; a null handle is the one that fails.
bool CloseDesktop(HDESK desktop) { return desktop != nullptr; }

}  // namespace lumenfold::platform
