/*
 * Sets up the context a shape is drawn in, measures pen strokes and widens one-bit images to
 * deeper pixels. prepareShapeContext narrows the clip first, asks for a pattern only if something
 * is left, then prepares colours for the mode that was chosen. A false answer can leave the
 * context half filled, so drawing must stop there.
 */
#include "blit/shape_context.h"

#include <algorithm>

#include "blit/transfer_colors.h"
#include "drawing/devices.h"
#include "drawing/ports.h"
#include "drawing/rectangles.h"

namespace lumenfold {

bool prepareShapeContext(EngineContext& c, ShapeVerb verb, const Rectangle& shape,
                         ScanRegion** mask, ChooseShapePattern choosePattern) {
  c = {};
  c.port = currentPort();
  c.isColorPort = c.port->isColor();
  if (c.port->penVisibility < 0) return false;
  c.dstMap = describePixels(&c.port->bitmap);
  c.srcMap.depthShift = c.dstMap.depthShift;
  // Has to come before hasColorSearch, which is asked about whatever device is current by then.
  // Screen pixels leave the current device as it is.
  if (!c.dstMap.isScreen) setThreadCurrentDevice(deviceForPixels(c.dstMap, currentDevice()));
  c.deviceHasSearch = hasColorSearch(currentDevice());
  c.regions[0] = c.port->visibleRegion;
  c.regions[1] = c.port->clipRegion;
  c.regions[2] = mask;
  c.dstRect = c.dstRectGiven = shape;
  c.clipRect = intersection(shape, c.dstMap.bounds);
  for (ScanRegion** region : c.regions)
    if (region) c.clipRect = intersection(c.clipRect, (*region)->box);
  const ClipKind kind = classifyClip(c.regions, c.clipRect);
  if (kind == ClipKind::nothing) return false;
  c.regionKind = kind == ClipKind::complex;
  choosePattern(c, verb);
  if (c.mode == drawNothing) return false;
  prepareTransferModeAndColors(c);
  setRows(c, c.clipRect);
  c.dstPixels = pixelRowsOf(c.dstMap);
  return true;
}

Rectangle penStrokeRectangle(PointVH a, PointVH b) {
  const PointVH pen = currentPort()->penSize;
  // The sum is made in int and stops at 32767: 32760 plus a pen of 10 would otherwise wrap to a
  // negative edge.
  const auto end = [](int from, int size) {
    return static_cast<std::int16_t>(std::min<int>(from + size, INT16_MAX));
  };
  return {std::min(a.v, b.v), std::min(a.h, b.h), end(std::max(a.v, b.v), pen.v),
          end(std::max(a.h, b.h), pen.h)};
}

template <typename Value>
static void expandBits(const std::uint8_t* image, void* pixels, int bitsPerPixel) {
  constexpr int bitsPerValue = 8 * sizeof(Value);
  auto* to = static_cast<Value*>(pixels);
  for (int bit = 0; bit < 256;) {
    Value value = 0;
    for (int filled = 0; filled < bitsPerValue; filled += bitsPerPixel, ++bit) {
      const bool set = image[bit / 8] >> (7 - bit % 8) & 1;
      // Earlier pixels move up, so the first ends in the top bits: at 2 bits a pixel, image byte
      // 0xB0 gives 0xCF00.
      value = static_cast<Value>(value << bitsPerPixel | (set ? (1u << bitsPerPixel) - 1 : 0));
    }
    *to++ = value;
  }
}

template <typename Value>
static void expandToColors(const std::uint8_t* image, void* pixels, Value white, bool invert) {
  auto* to = static_cast<Value*>(pixels);
  for (int i = 0; i < 256; ++i) {
    // The image is read as native 32-bit words, top bit first.
    const int bit = 31 - i % 32;
    // Pixel 0 is bit 7 of byte 3, pixel 8 is bit 7 of byte 2, pixel 31 is bit 0 of byte 0; pixel
    // 32 starts over at byte 7.
    const bool set = image[i / 32 * 4 + bit / 8] >> bit % 8 & 1;
    *to++ = set == invert ? white : Value{0};
  }
}

// Only depths from 16 up heed invert; below that, set bits become all ones. Depth 24 takes four
// bytes a pixel, as 32 does.
void expandOneBitImage(const std::uint8_t* image, void* pixels, int depth, bool invert) {
  switch (depth) {
    case 1:
      std::memcpy(pixels, image, 32);
      break;
    case 2:
      expandBits<std::uint16_t>(image, pixels, 2);
      break;
    case 4:
      expandBits<std::uint32_t>(image, pixels, 4);
      break;
    case 8:
      expandBits<std::uint32_t>(image, pixels, 8);
      break;
    case 16:
      expandToColors<std::uint16_t>(image, pixels, 0x7FFF, invert);
      break;
    case 24:
    case 32:
      expandToColors<std::uint32_t>(image, pixels, 0xFFFFFF, invert);
      break;
    default:
      break;
  }
}

}  // namespace lumenfold
