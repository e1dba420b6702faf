#include "platform/user/screen_copy.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/gdi/screen.h"
#include "platform/gdi/surface_lock.h"
#include "platform/user/look.h"

namespace lumenfold::platform {
namespace {

const CursorObject* shownCursor() {
  return input().cursorLevel >= 0 ? input().cursor.get() : nullptr;
}

RECT shownOutline{};  // under the GDI lock

std::size_t usedRowBytes(const Raster& raster) {
  return static_cast<std::size_t>(raster.width * raster.layout.bits + 7) / 8;
}

}  // namespace

RowRange ScreenCopy::refresh() {
  const auto lock = lockStillScreen();
  const Raster& raster = screen().bitmap->raster;
  const RowRange all{0, raster.height};
  RowRange changed;
  if (std::exchange(modeChanges_, screen().modeChanges) != screen().modeChanges) {
    const auto height = static_cast<std::size_t>(raster.height);
    image_ = {raster.width, raster.height, std::vector<std::uint32_t>(raster.width * height)};
    memory_.resize(usedRowBytes(raster) * height);
    changed = all;
  }
  for (std::size_t i = 0; i < palette_.size(); ++i) {
    const std::uint32_t color = colorOf(screen().palette[i]);
    if (std::exchange(palette_[i], color) != color) changed = all;
  }
  changed.include(copyChangedRows(raster));
  changed.include(followCursor());
  changed.include(followOutline());
  changed = {std::max(changed.top, 0), std::min(changed.bottom, raster.height)};
  readColors(raster, changed.top, changed.bottom, image_);
  drawOutline(image_, changed);
  drawCursor(image_, changed);
  return changed;
}

RowRange ScreenCopy::copyChangedRows(const Raster& raster) {
  const std::size_t size = usedRowBytes(raster);
  RowRange changed;
  for (int y = 0; y < raster.height; ++y) {
    std::uint8_t* const kept = &memory_[static_cast<std::size_t>(y) * size];
    if (std::memcmp(kept, raster.row(y), size) == 0) continue;
    std::memcpy(kept, raster.row(y), size);
    changed.include({y, y + 1});
  }
  return changed;
}

RowRange ScreenCopy::followCursor() {
  hasOwnCursor_ = input().cursor || input().cursorLevel < 0;
  const CursorObject* const cursor = shownCursor();
  const POINT mouse = input().mouse;
  if (cursor == cursor_ && mouse.x == mouse_.x && mouse.y == mouse_.y) return {};
  cursor_ = cursor;
  mouse_ = mouse;
  const int top = cursor ? mouse.y - cursor->hotSpot.y : 0;
  RowRange rows = std::exchange(cursorRows_, {top, top + (cursor ? cursor->height : 0)});
  rows.include(cursorRows_);
  return rows;
}

RowRange ScreenCopy::followOutline() {
  if (shownOutline == outline_) return {};
  RowRange rows{outline_.top, outline_.bottom};
  outline_ = shownOutline;
  rows.include({outline_.top, outline_.bottom});
  return rows;
}

bool isDesktopBlank() {
  const auto lock = lockGdi();
  const Raster& raster = screen().bitmap->raster;
  std::vector<std::uint32_t> firstRow(static_cast<std::size_t>(raster.width));
  readPixels(raster, 0, 0, raster.width, firstRow.data());
  if (std::ranges::count(firstRow, groundPixel()) != raster.width) return false;
  for (int y = 1; y < raster.height; ++y)
    if (std::memcmp(raster.row(y), raster.row(0), usedRowBytes(raster)) != 0) return false;
  return true;
}

void drawCursor(desktop::Image& image, RowRange rows) {
  const CursorObject* const cursor = shownCursor();
  if (!cursor) return;
  const POINT corner{input().mouse.x - cursor->hotSpot.x, input().mouse.y - cursor->hotSpot.y};
  for (int y = 0; y < cursor->height; ++y)
    for (int x = 0; x < cursor->width; ++x) {
      const int column = corner.x + x, row = corner.y + y;
      if (column < 0 || column >= image.width || row < rows.top || row >= rows.bottom) continue;
      const std::size_t byte =
          static_cast<std::size_t>(y) * cursor->rowBytes() + static_cast<std::size_t>(x / 8);
      const int bit = 7 - x % 8;
      std::uint32_t& pixel = image.pixels[static_cast<std::size_t>(row * image.width + column)];
      if (!(cursor->keep[byte] >> bit & 1)) pixel = 0;
      if (cursor->flip[byte] >> bit & 1) pixel ^= 0xFFFFFF;
    }
}

void showOutline(const RECT& frame) {
  const auto lock = lockGdi();
  shownOutline = frame;
}

void drawOutline(desktop::Image& image, RowRange rows) {
  const Region ring =
      Region::combine(Region(shownOutline), Region(inset(shownOutline, 2)), RGN_DIFF);
  const RECT within{0, rows.top, image.width, rows.bottom};
  for (const RECT& each : ring.rectangles()) {
    const RECT side = intersect(each, within);
    for (int y = side.top; y < side.bottom; ++y)
      for (int x = side.left; x < side.right; ++x)
        image.pixels[static_cast<std::size_t>(y * image.width + x)] ^= 0xFFFFFF;
  }
}

}  // namespace lumenfold::platform
