/*
 * Holds the one screen: a bitmap that is replaced with every mode, and a palette of 256 places
 * that outlasts it. The first call of screen() sets a default mode; changeMode builds the bitmap,
 * fills its colour table where it has few bits, paints the ground and then has the windows fitted.
 * Pixels can also be read back as plain colours, whole or by rows.
 */
#include "platform/gdi/screen.h"

#include <algorithm>

#include "platform/host/window.h"

namespace lumenfold::platform {
namespace {

/// The colours that the system keeps for itself: the first and the last ten places.
constexpr std::uint32_t staticColors[20] = {0x000000, 0x800000, 0x008000, 0x808000, 0x000080,
                                            0x800080, 0x008080, 0xC0C0C0, 0xC0DCC0, 0xA6CAF0,
                                            0xFFFBF0, 0xA0A0A4, 0x808080, 0xFF0000, 0x00FF00,
                                            0xFFFF00, 0x0000FF, 0xFF00FF, 0x00FFFF, 0xFFFFFF};

/// Between them, before anybody asks for others: a colour cube and a ramp of greys.
std::uint32_t firstColor(std::size_t index) {
  if (index < 10) return staticColors[index];
  if (index >= 246) return staticColors[index - 236];
  // Index 100 is place 90: red 2, green 3 and blue 0 in steps of 0x33, so 0x669900. The cube ends
  // at index 225, and 226 to 245 are greys from 0x0C0C0C to 0xF0F0F0.
  const auto place = static_cast<std::uint32_t>(index - 10);
  if (place >= 216) return (place - 215) * 0x0C0C0C;
  return (place / 36 * 0x33) << 16 | (place / 6 % 6 * 0x33) << 8 | place % 6 * 0x33;
}

PALETTEENTRY entryOf(std::uint32_t color) {
  return {static_cast<std::uint8_t>(color >> 16), static_cast<std::uint8_t>(color >> 8),
          static_cast<std::uint8_t>(color), 0};
}

void fillShallowColors(ColorTable& colors, int bits) {
  const auto count = std::uint32_t{1} << bits;
  // Sixteen colours are the static ones without places 8 to 11. Fewer bits give an even ramp of
  // greys: with 2 bits 0x00, 0x55, 0xAA and 0xFF.
  for (std::uint32_t i = 0; i < count; ++i)
    colors.set(i, bits == 4 ? staticColors[i < 8 ? i : i + 4] : i * 255 / (count - 1) * 0x010101);
}

bool isPossible(const desktop::Mode& mode) {
  constexpr int depths[] = {1, 2, 4, 8, 16, 24, 32};
  constexpr int longest = 0x4000;
  return std::find(std::begin(depths), std::end(depths), mode.bitsPerPixel) != std::end(depths) &&
         mode.width > 0 && mode.width <= longest && mode.height > 0 && mode.height <= longest;
}

}  // namespace

Screen::Screen() {
  for (std::size_t i = 0; i < palette.size(); ++i) palette[i] = entryOf(firstColor(i));
}

Screen& screen() {
  static Screen* only = nullptr;
  if (!only) {
    // Set before changeMode, which calls screen() again and must find it. The mode comes before
    // watchDesktop, which may start a thread that looks at the desktop.
    only = new Screen;
    changeMode({});
    host::watchDesktop();
  }
  return *only;
}

AccessAllowed& accessAllowed() {
  static AccessAllowed allowed;
  return allowed;
}

bool changeMode(const desktop::Mode& mode) {
  if (!isPossible(mode)) return false;
  Screen& shown = screen();
  const int bits = mode.bitsPerPixel;
  PixelLayout layout{bits, mode.redMask, mode.greenMask, mode.blueMask};
  if (bits <= 8 || layout.indexed()) layout = usualLayout(bits, true);
  shown.mode = mode;
  // A ScreenAccess shares the old bitmap, so that memory lives on until its last holder goes; the
  // count in accessLost tells it that the screen has moved on.
  shown.bitmap = std::make_shared<BitmapObject>(mode.width, mode.height, layout, false);
  ++shown.arrangement;
  ++shown.accessLost;
  ++shown.modeChanges;
  if (bits == 8) {
    // The system's own white is found before a client's: only it is black when inverted.
    shown.bitmap->colors.searchFrom(246);
    // The palette survives the change of mode, and the new bitmap's colour table is filled from
    // it.
    for (std::size_t i = 0; i < 256; ++i) setHardwareColor(i, shown.palette[i]);
  } else if (bits < 8) {
    fillShallowColors(shown.bitmap->colors, bits);
  }
  const Raster& raster = shown.bitmap->raster;
  const RECT all = raster.bounds();
  // Only now, as the ground's pixel value is worked out from the new bitmap and its colours.
  fillPixels(raster, {&all, 1}, all, copyPattern, groundPixel());
  fitDesktopToScreen();
  return true;
}

std::uint32_t groundPixel() {
  return ColorCodec(screen().bitmap->raster).toPixel(swapColor(GetSysColor(COLOR_BACKGROUND)));
}

void setHardwareColor(std::size_t index, const PALETTEENTRY& entry) {
  Screen& shown = screen();
  shown.palette[index] = {entry.peRed, entry.peGreen, entry.peBlue, 0};
  shown.bitmap->colors.set(index, colorOf(entry));
}

desktop::Image imageOf(const Raster& raster) {
  desktop::Image image{raster.width, raster.height, {}};
  image.pixels.resize(static_cast<std::size_t>(raster.width) *
                      static_cast<std::size_t>(raster.height));
  readColors(raster, 0, raster.height, image);
  return image;
}

// Row y of the raster lands in row y of the image, whose pixels must have their full size already;
// `bottom` is excluded. Raw values are read into the row and turned into colours in place.
void readColors(const Raster& raster, int top, int bottom, desktop::Image& image) {
  const ColorCodec codec(raster);
  for (int y = top; y < bottom; ++y) {
    std::uint32_t* row =
        &image.pixels[static_cast<std::size_t>(y) * static_cast<std::size_t>(raster.width)];
    readPixels(raster, 0, y, raster.width, row);
    for (int x = 0; x < raster.width; ++x) row[x] = codec.toColor(row[x]);
  }
}

}  // namespace lumenfold::platform
