// Questions about pixel formats, and worlds that are made by one.

#include "drawing/ports/pixel_formats.h"

#include <lumenfold/image_descriptions.h>
#include <lumenfold/image_internals.h>
#include <lumenfold/offscreen.h>

#include "frame/operations.h"

namespace lumenfold {
namespace {

std::int16_t pixelFormatBitsPerPixel(FourCharacterCode format) {
  return static_cast<std::int16_t>(bitsPerPixel(format));
}

// The size that the caller has put into the record says how much of it the caller knows, so it is
// read before anything is written and goes back unchanged. A format of 0 bits per pixel counts as
// unsupported, and then the record stays as it was.
ErrorCode getPixelFormatInfo(FourCharacterCode format, PixelFormatInfo* out) {
  if (!out) return parameterError;
  const PixelFormatInfo info{.size = out->size, .bitsPerPixel = pixelFormatBitsPerPixel(format)};
  if (info.bitsPerPixel == 0) return codecUnsupportedError;
  // No more than the caller's size, nor more than the record holds; a negative size copies
  // nothing.
  std::memcpy(out, &info, std::clamp<std::int32_t>(info.size, 0, sizeof info));
  return noError;
}

ErrorCode newOffscreenWithPixelFormat(DrawingPort** out, FourCharacterCode format,
                                      const Rectangle* bounds, ColorLookupTable** colors,
                                      GraphicsDevice** device, std::uint32_t flags) {
  // Cleared whatever the caller passes: flags of 0x3001 reach NewOffscreenWorld as 0x0001.
  constexpr std::uint32_t privateFlags = 0x3000;
  return NewOffscreenWorld(out, format, bounds, colors, device, flags & ~privateFlags);
}

ErrorCode reserved() { return -1; }

constexpr Implementation operations[] = {
    implements<GetPixelFormatInfo, getPixelFormatInfo>(),
    implements<PixelFormatBitsPerPixel, pixelFormatBitsPerPixel>(),
    implements<NewOffscreenWithPixelFormat, newOffscreenWithPixelFormat>(),
    implements<UpdateOffscreenWithPixelFormat, UpdateOffscreenWorld.enter>(),
    implements<ReservedPixelFormatOperation, reserved>(),
};
const OperationList pixelFormatOperations{operations};

}  // namespace
}  // namespace lumenfold
