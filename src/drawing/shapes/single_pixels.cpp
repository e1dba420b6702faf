// Single pixels of the current port.

#include <lumenfold/shapes.h>

#include "blit/transfers/transfer_core.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

/// A pixel of the port, with the device that knows its colours current for as long.
class PortPixel {
 public:
  // A screen pixel is found twice. The port's coordinates first become global ones by taking off
  // the bitmap's corner (h = 10 with bounds.left = -100 gives 110), and these choose the device.
  // Where no device is found, exists_ stays false.
  PortPixel(DrawingPort& port, std::int16_t h, std::int16_t v) : restore_(port) {
    map_ = describePixels(&port.bitmap);
    if (map_.isScreen) {
      const Rectangle& bounds = pixelsOf(port)->bounds;
      const int globalH = h - bounds.left, globalV = v - bounds.top;
      GraphicsDevice** device = screenAt(globalH, globalV);
      if (!device) return;
      setThreadCurrentDevice(device);
      // Described again for the chosen device, because column_ and row_ now count from that
      // device's corner.
      map_ = describePixels(&port.bitmap, device);
      column_ = globalH - (*device)->rect.left;
      row_ = globalV - (*device)->rect.top;
    } else {
      column_ = h - map_.bounds.left;
      row_ = v - map_.bounds.top;
      deviceForPixels(map_, currentDevice());
    }
    // value() and set() check nothing themselves, so callers must test the object first.
    exists_ =
        column_ >= 0 && column_ < widthOf(map_.bounds) && row_ >= 0 && row_ < heightOf(map_.bounds);
  }

  explicit operator bool() const { return exists_; }
  bool isDeep() const { return map_.depthShift > 3; }

  /// Without the bits that carry no colour.
  std::uint32_t value() const {
    // The shift binds tighter than the mask. At depthShift 3, column 5 starts at bit 40: word 1,
    // shift 16, mask 0xFF.
    const std::uint32_t bits = pixelRowsOf(map_).read(row_, word()) >> shift() & mask();
    return map_.depthShift == 5 ? bits & 0xFFFFFF : map_.depthShift == 4 ? bits & 0x7FFF : bits;
  }
  void set(std::uint32_t value) const {
    pixelRowsOf(map_).write(row_, word(), (value & mask()) << shift(), mask() << shift());
  }

 private:
  static GraphicsDevice** screenAt(int h, int v) {
    const auto pixel = offset({0, 0, 1, 1}, h, v);
    return GetDeepestDeviceInRect(&pixel);
  }
  int bit() const { return column_ << map_.depthShift; }
  int word() const { return bit() >> 5; }
  // The leftmost pixel has the highest bits of its word: at depthShift 0, column 0 is shifted by
  // 31 and column 31 by 0.
  int shift() const { return 32 - (bit() & 31) - (1 << map_.depthShift); }
  std::uint32_t mask() const { return ~0u >> (32 - (1 << map_.depthShift)); }

  // Declared first, so that it is set up before the constructor changes the device and goes last.
  DrawingColorsScope restore_;
  PixelMapDescriptor map_;
  int column_ = 0, row_ = 0;
  bool exists_ = false;
};

std::uint8_t testPixelBlack(std::int16_t h, std::int16_t v) {
  DrawingPort* port = currentPort();
  if (!port) return 0;
  const ScreenAccessScope access;
  const PortPixel pixel(*port, h, v);
  // Black is 0 in deep pixels, while in shallower ones any value but 0 counts. Outside the pixels
  // the answer is 0.
  return pixel && (pixel.value() == 0) == pixel.isDeep();
}

void getPixelColor(std::int16_t h, std::int16_t v, RGBTriple* out) {
  DrawingPort* port = currentPort();
  if (!port) return;
  const ScreenAccessScope access;
  // The caller's colour stays untouched when there is no such pixel.
  if (const PortPixel pixel(*port, h, v); pixel) *out = pixelValueToColor(pixel.value());
}

/// A picture gets the pixel as a line of length 0.
void recordPixel(std::int16_t h, std::int16_t v, const RGBTriple& color) {
  // Pen and foreground are saved before ResetPen, so the port's own pen can't shape the dot, and
  // are put back after the line.
  PenSettings pen;
  RGBTriple foreground;
  CopyPenSettings(&pen);
  GetForegroundRGB(&foreground);
  ResetPen();
  SetForegroundRGB(&color);
  MovePenTo(h, v);
  DrawLineTo(h, v);
  RestorePenSettings(&pen);
  SetForegroundRGB(&foreground);
}

void setPixelColor(std::int16_t h, std::int16_t v, const RGBTriple* color) {
  DrawingPort* port = currentPort();
  if (!port) return;
  // Comes before the region tests, so a clipped pixel still reaches the line calls.
  if (port->pictureRecording) return recordPixel(h, v, *color);
  // Points name the vertical coordinate first.
  if (!PointInRegion({v, h}, port->visibleRegion) || !PointInRegion({v, h}, port->clipRegion))
    return;
  const ScreenAccessScope access;
  if (const PortPixel pixel(*port, h, v); pixel) pixel.set(colorToPixelValue(*color));
}

constexpr Implementation operations[] = {
    implements<TestPixelBlack, clearing<testPixelBlack>>(),
    implements<GetPixelColor, clearing<getPixelColor>>(),
    implements<SetPixelColor, clearing<setPixelColor>>(),
};
const OperationList singlePixelOperations{operations};

}  // namespace
}  // namespace lumenfold
