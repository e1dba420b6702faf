// The screen's picture as somebody in front of it sees it, for whoever shows it elsewhere.
#pragma once

#include <lumenfold/platform/desktop.h>

#include <algorithm>
#include <memory>

#include "platform/user/input_state.h"

namespace lumenfold::platform {

struct RowRange {
  int top = 0, bottom = 0;

  bool isEmpty() const { return top >= bottom; }
  void include(RowRange other) {
    if (other.isEmpty()) return;
    *this = isEmpty() ? other : RowRange{std::min(top, other.top), std::max(bottom, other.bottom)};
  }
};

/// Follows pixels, palette, mode and cursor. Where nothing has changed it only compares memory.
class ScreenCopy {
 public:
  /// Answers the rows that are others than before.
  RowRange refresh();
  const desktop::Image& image() const { return image_; }

  /// Whether a cursor has been set or hidden: then the machine shows none of its own.
  bool hasOwnCursor() const { return hasOwnCursor_; }

 private:
  RowRange copyChangedRows(const Raster& raster);
  RowRange followCursor();
  RowRange followOutline();

  desktop::Image image_;
  std::vector<std::uint8_t> memory_;
  std::uint32_t modeChanges_ = 0;
  std::array<std::uint32_t, 256> palette_{};
  const CursorObject* cursor_ = nullptr;  // only compared
  POINT mouse_{};
  RowRange cursorRows_;
  RECT outline_{};
  bool hasOwnCursor_ = false;
};

/// Nothing but the empty ground is on the screen.
bool isDesktopBlank();

/// Under the GDI lock; nothing while it is hidden.
void drawCursor(desktop::Image& image, RowRange rows);

/// What the mouse drags is like the cursor: it never gets into the screen's memory, where others
/// draw meanwhile. An empty one is none.
void showOutline(const RECT& frame);
/// Under the GDI lock.
void drawOutline(desktop::Image& image, RowRange rows);

}  // namespace lumenfold::platform
