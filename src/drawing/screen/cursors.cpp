// The mouse cursor: the toolbox's 16 x 16 images as the system's cursors.

#include "drawing/screen/cursors.h"

#include <lumenfold/cursors.h>
#include <lumenfold/platform/input.h>

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

/// The cursor made last: while it shows and the mouse rests, the same image need not be made again.
platform::HCURSOR lastCursor = nullptr;
// Where the mouse was at the last change. Once it has moved, showsAlready says no and the cursor
// is made again, even from the same image.
platform::POINT lastPlace;
CursorImage lastImage;

constexpr int imageSize = 16, imageRowBytes = imageSize / 8;

//   data  mask  pixel                   and  xor
//    0     0    the screen shows         1    0
//    0     1    white                    0    1
//    1     0    the screen inverted      1    1
//    1     1    black                    0    0
platform::HCURSOR makeCursor(const CursorImage& image) {
  // The system decides the size of a cursor, often 32 x 32. The 16 x 16 image goes into its upper
  // left corner.
  const int width = platform::GetSystemMetrics(platform::SM_CXCURSOR);
  const int height = platform::GetSystemMetrics(platform::SM_CYCURSOR);
  // Rows are padded to 16 bits, so a width of 32 takes 4 bytes. The two maxima keep the planes
  // large enough for the whole image, should the system's cursor be smaller than it.
  const int rowBytes = std::max((width + 15) / 16 * 2, imageRowBytes);
  const auto size = static_cast<std::size_t>(rowBytes * std::max(height, imageSize));
  // And 1 with xor 0 lets the screen show through, so whatever the image doesn't cover is
  // transparent.
  std::vector<std::uint8_t> andPlane(size, 0xFF), xorPlane(size, 0);
  for (int i = 0; i < imageSize * imageRowBytes; ++i) {
    // Goes from the image's 2-byte rows to the planes' rows: with 4 bytes a row, byte 5 is row 2,
    // byte 1, and lands at 2 * 4 + 1 = 9.
    const auto place = static_cast<std::size_t>(i / imageRowBytes * rowBytes + i % imageRowBytes);
    andPlane[place] = static_cast<std::uint8_t>(~image.mask[i]);
    xorPlane[place] = image.image[i] ^ image.mask[i];
  }
  return platform::CreateCursor(nullptr, image.hotSpot.h, image.hotSpot.v, width, height,
                                andPlane.data(), xorPlane.data());
}

bool showsAlready(const CursorImage& image, const platform::POINT& place) {
  // Windows may have put up another cursor since, so having made the image last isn't enough; it
  // must still be the current one.
  return lastCursor && platform::GetCursor() == lastCursor && place == lastPlace &&
         image.hotSpot == lastImage.hotSpot && std::ranges::equal(image.image, lastImage.image) &&
         std::ranges::equal(image.mask, lastImage.mask);
}

void setCursorImage(const CursorImage* image) {
  if (!image) return;
  platform::POINT place{};
  platform::GetCursorPos(&place);
  if (showsAlready(*image, place)) return;
  lastPlace = place;
  lastImage = *image;
  globals().cursorBusy = 1;
  if (const platform::HCURSOR made = makeCursor(*image)) {
    // The new cursor goes up before the old one is destroyed, because a cursor in use must not be
    // destroyed. When none could be made, the old one stays up.
    platform::SetCursor(made);
    if (lastCursor) platform::DestroyCursor(lastCursor);
    lastCursor = made;
  }
  globals().cursorBusy = 0;
}

void setColorCursor(ColorCursor** cursor) {
  if (!cursor || !*cursor) return;
  // A copy, so that setCursorImage doesn't work with a pointer into the handle's block.
  const CursorImage image = (*cursor)->oneBitCursor;
  setCursorImage(&image);
}

// ShowCursor keeps a count, not a switch: two hides need two shows before the cursor is back.
void hideMouseCursor() { platform::ShowCursor(false); }
void showMouseCursor() { platform::ShowCursor(true); }
void hideCursorInRect(const Rectangle*, PointVH) {}

constexpr Implementation operations[] = {
    implements<SetCursorImage, setCursorImage>(),
    implements<SetColorCursor, setColorCursor>(),
    implements<HideMouseCursor, hideMouseCursor>(),
    implements<ShowMouseCursor, showMouseCursor>(),
    implements<HideCursorInRect, hideCursorInRect>(),
};
const OperationList cursorOperations{operations};

}  // namespace

void stopCursors() {
  if (!lastCursor) return;
  // Hidden while it is destroyed, since it may be the one on the screen. The show below balances
  // the count again.
  platform::ShowCursor(false);
  platform::DestroyCursor(lastCursor);
  lastCursor = nullptr;
  platform::ShowCursor(true);
}

}  // namespace lumenfold
