// Draws an icon in its place, once for each kind of device under it.

#include <lumenfold/devices.h>
#include <lumenfold/palettes.h>
#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/work_region.h"
#include "drawing/icons/icons.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"

namespace lumenfold {
namespace {

/// What the pixels of an icon become, row by row.
std::uint32_t outline(const IconBits& mask, int v, int height) {
  // A pixel goes only if its four neighbours are set as well: a middle row of 01110 between two
  // like it becomes 01010. Rows outside the icon and bits shifted in count as empty, so pixels at
  // the border stay.
  const std::uint32_t row = mask.row(v);
  const std::uint32_t above = v > 0 ? mask.row(v - 1) : 0;
  const std::uint32_t below = v + 1 < height ? mask.row(v + 1) : 0;
  return row & ~(row << 1 & row >> 1 & above & below);
}
constexpr std::uint32_t everySecond(int v) { return v % 2 == 0 ? 0xAAAAAAAA : 0x55555555; }
// One pixel in four, moved by two in odd rows so that the dots don't line up in columns.
constexpr std::uint32_t everyFourth(int v) { return v % 2 == 0 ? 0x88888888 : 0x22222222; }

// Chooses for each device between the icon's colours and its one-bit image. It holds only
// references, so the icon, look and port must outlast it.
class IconDrawing {
 public:
  IconDrawing(const PlacedIcon& icon, const IconLook& look, DrawingPort& port)
      : icon_(icon), look_(look), port_(port) {}

  /// No device: the port has one bit.
  void drawFor(int depth, GraphicsDevice** device) {
    const bool open = look_.state == IconLook::open, hasImage = icon_.image.base;
    // Above 4 bits colours are always tried, and at 4 bits only while the look leaves them
    // unchanged. On other depths they are the last resort of an icon without a one-bit image.
    const bool wantsColors = depth > 4 || !hasImage || (depth == 4 && !look_.changesColors());
    std::optional<ColorImage> image;
    if (wantsColors && !open) image = icon_.colorImage(depth, device);
    // Comes after the request for the colour image, since that request is what does the loading.
    if (icon_.loadOnly) return;
    if (image) {
      drawColors(*image);
    } else if (hasImage || open) {
      drawOneBit(depth, device);
    }
  }

 private:
  void drawColors(ColorImage& image) {
    const BlackOnWhiteScope blackOnWhite(port_);
    // An image that brings its own pixels gets its address here; one without, like that of a
    // colour icon, keeps the base in its map.
    if (!image.pixels.empty()) image.map.base = image.pixels.data();
    TransferBits(&image.map, &port_.bitmap, &image.map.bounds, &icon_.destination, sourceCopy,
                 icon_.covered);
    if (look_.state != IconLook::offline) return;
    if (!icon_.changesPixels) return drawPatterns(IconLook::offline);
    IconBits mask = scaledBits(icon_.mask, icon_.destination), dots{};
    for (int v = 0; v < 32; ++v) dots.setRow(v, mask.row(v) & everyFourth(v));
    copy(dots.bitmap(icon_.destination), sourceOr);
  }

  void drawOneBit(int depth, GraphicsDevice** device) {
    RGBTriple fore, back;
    // The port's colours are read before the scope opens; changed copies of them are set within
    // it.
    GetForegroundRGB(&fore);
    GetBackgroundRGB(&back);
    const BlackOnWhiteScope scope(port_);
    IconLook::State state = look_.state;
    if (depth == 1) {
      if (look_.selected) std::swap(fore, back);
    } else {
      constexpr RGBTriple lightBlue{0xCC2A, 0xCC2A, 0xFF2A};
      if (look_.label != 0 && depth > 2 && hasFlag(**device, deviceFlag::color))
        fore = iconLabelColor(look_.label);
      if (state == IconLook::open) back = lightBlue;
      // When the device has a colour halfway between the two, the icon is drawn plainly in it, and
      // no pattern thins it out as well. The search comes last in the condition because it changes
      // the foreground.
      if (state == IconLook::disabled && (depth > 4 || look_.label == 0) &&
          FindMidpointColor(device, &back, &fore))
        state = IconLook::plain;
      if (look_.selected) {
        back = darkenIconColor(back);
        if (depth > 4) fore = darkenIconColor(fore);
      }
    }
    SetForegroundRGB(&fore);
    SetBackgroundRGB(&back);
    draw(state);
  }

  void draw(IconLook::State state) {
    if (state != IconLook::plain && icon_.changesPixels) return drawChangedPixels(state);
    if (state != IconLook::open) drawThrough(icon_.mask, icon_.image);
    if (state != IconLook::plain) drawPatterns(state);
  }

  void copy(const BitmapRecord& bitmap, std::int16_t mode) {
    TransferBits(&bitmap, &port_.bitmap, &bitmap.bounds, &icon_.destination, mode, nullptr);
  }
  /// The mask in the background colour, then the image.
  void drawThrough(const BitmapRecord& mask, const BitmapRecord& image) {
    // With sourceOr only set bits are painted, in the foreground colour. So the mask is laid down
    // in the background colour first, which clears the icon's shape, and then the image goes on
    // top in the real foreground.
    RGBTriple fore, back;
    GetForegroundRGB(&fore);
    GetBackgroundRGB(&back);
    SetForegroundRGB(&back);
    copy(mask, sourceOr);
    SetForegroundRGB(&fore);
    copy(image, sourceOr);
  }

  void drawChangedPixels(IconLook::State state) {
    IconBits mask = scaledBits(icon_.mask, icon_.destination),
             image = scaledBits(icon_.image, icon_.destination);
    const int height = heightOf(icon_.destination);
    for (int v = 0; v < height; ++v) {
      // Only the image is written to; the mask has to stay whole, as the outline of the next row
      // looks back at this one.
      if (state == IconLook::open) image.setRow(v, outline(mask, v, height));
      if (state == IconLook::disabled) image.setRow(v, image.row(v) & everySecond(v));
      if (state == IconLook::offline)
        image.setRow(v, image.row(v) | (mask.row(v) & everyFourth(v)));
    }
    drawThrough(mask.bitmap(icon_.destination), image.bitmap(icon_.destination));
  }

  void drawPatterns(IconLook::State state) {
    const DrawingGlobals& patterns = drawingGlobals();
    if (state == IconLook::open) {
      FillRegion(icon_.covered, &patterns.black);
      const WorkRegion inner;
      if (!inner) return;
      CopyRegion(icon_.covered, inner);
      // Leaves a black line one pixel wide around the grey inside.
      InsetRegion(inner, 1, 1);
      return FillRegion(inner, &patterns.lightGrey);
    }
    const bool disabled = state == IconLook::disabled;
    PenSettings pen;
    CopyPenSettings(&pen);
    SetPenPattern(disabled ? &patterns.grey : &patterns.lightGrey);
    // Clearing through grey takes pixels out of a disabled icon, while the or mode adds dots to
    // one that is offline.
    SetPenMode(disabled ? patternClear : patternOr);
    PaintRegion(icon_.covered);
    RestorePenSettings(&pen);
  }

  const PlacedIcon& icon_;
  const IconLook& look_;
  DrawingPort& port_;
};

// Called back for each device, with the IconDrawing that drawIcon passed as a word.
void drawOnDevice(std::int16_t depth, std::int16_t, GraphicsDevice** device, Word drawing) {
  reinterpret_cast<IconDrawing*>(drawing)->drawFor(depth, device);
}

}  // namespace

// Needs a current port, which plotColorIcon checks before it calls.
void drawIcon(const PlacedIcon& icon, const IconLook& look) {
  DrawingPort& port = *currentPort();
  IconDrawing drawing(icon, look, port);
  // A port without colour is drawn to once, as one bit deep and without a device.
  if (!port.isColor()) return drawing.drawFor(1, nullptr);
  const WorkRegion place;
  if (!place) return;
  SetRegionToRect(place, &icon.destination);
  // The drawing lives on this stack frame, which is enough as the devices are visited before the
  // call returns.
  ForEachDeviceInRegion(place, drawOnDevice, reinterpret_cast<Word>(&drawing), 0);
}

}  // namespace lumenfold
