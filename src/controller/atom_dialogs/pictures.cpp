/*
 * Converts colours and pictures between the byte form that atoms hold and what the drawing library
 * works with. To draw, a picture's first ten bytes go into a handle and the rest is streamed to
 * the library through a read procedure hooked into the port. That procedure takes its input from
 * one static span, which each scope object saves and puts back. Plain pictures are recorded in a
 * temporary offscreen world, which also serves callers who need one to draw in.
 */
#include "controller/atom_dialogs/pictures.h"

#include <lumenfold/colors.h>
#include <lumenfold/pictures.h>
#include <lumenfold/shapes.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/ports.h"
#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// The port reads its pictures from these bytes while it lives.
class PictureBytesScope {
 public:
  // The span that was unread before is kept, so a picture drawn while another is being read leaves
  // the outer one's position intact.
  PictureBytesScope(DrawingPort& port, std::span<const std::uint8_t> bytes)
      : port_(port), unreadBefore_(std::exchange(unread_, bytes)) {
    // The record starts with the default procedures, so only the reading differs from ordinary
    // drawing.
    GetDefaultColorDrawingProcs(&procedures_);
    procedures_.getPictureData = read;
    before_ = std::exchange(port.procedures, &procedures_);
  }
  ~PictureBytesScope() {
    port_.procedures = before_;
    unread_ = unreadBefore_;
  }
  PictureBytesScope(const PictureBytesScope&) = delete;

 private:
  static void read(void* destination, std::int16_t count) {
    // A request beyond the end copies nothing and consumes nothing; it only sets the drawing
    // error.
    if (count < 0 || count > std::ssize(unread_)) return setDrawingError(endOfFileError);
    std::ranges::copy(unread_.first(count), static_cast<std::uint8_t*>(destination));
    unread_ = unread_.subspan(count);
  }

  static inline std::span<const std::uint8_t> unread_;  // the procedure gets no reference
  DrawingPort& port_;
  const std::span<const std::uint8_t> unreadBefore_;
  ColorDrawingProcRecord procedures_;
  const DrawingProcRecord* before_;
};

}  // namespace

RGBTriple storedColor(std::span<const std::uint8_t> bytes) {
  // Braces evaluate their elements from left to right, which keeps the three reads in stored
  // order.
  BigEndianReader in(bytes);
  return {in.u16(), in.u16(), in.u16()};
}

AtomBytes bytesOfColor(const RGBTriple& color) {
  AtomBytes bytes(storedColorSize);
  BigEndianWriter out(bytes);
  for (const std::uint16_t component : {color.red, color.green, color.blue}) out.u16(component);
  return bytes;
}

Rectangle fittedWithin(const Rectangle& area, const Rectangle& frame) {
  if (isEmpty(area) || isEmpty(frame)) return {};
  // The smaller ratio decides: a frame 160 by 120 in an area 80 by 45 gets min(0.5, 0.375), so it
  // becomes 60 by 45 and starts 10 from the left.
  const FixedPoint scale = std::min(divideFixed(widthOf(area), widthOf(frame)),
                                    divideFixed(heightOf(area), heightOf(frame)));
  // Rounding in the fixed-point steps must not make the result larger than the area.
  const int width = std::min(multiplyFixed(widthOf(frame), scale), widthOf(area));
  const int height = std::min(multiplyFixed(heightOf(frame), scale), heightOf(area));
  return offset({0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)},
                area.left + (widthOf(area) - width) / 2, area.top + (heightOf(area) - height) / 2);
}

ErrorCode DrawPictureFromBytes(DrawingPort* port, std::span<const std::uint8_t> picture,
                               const Rectangle& destination) {
  if (picture.size() < pictureHeaderSize) return noError;
  OwnedHandle header;
  if (const ErrorCode error = newHandleWith(picture.first(pictureHeaderSize), header.place()))
    return error;
  const CurrentPortScope scope;
  SetCurrentPort(port);
  const PictureBytesScope bytes(*port, picture.subspan(pictureHeaderSize));
  PlayPictureInRect(reinterpret_cast<RecordedPicture**>(Handle{header}), &destination);
  return noError;
}

ErrorCode recordPlainPicture(const RGBTriple& color, AtomBytes* out) {
  OwnedWorld world;
  // Declared after the world, so the former port is current again before the world is disposed of.
  const CurrentPortScope scope;
  if (const ErrorCode error = enterNewWorld(wellBounds, &world)) return error;
  ClipPortToRect(&wellBounds);
  const OwnedHandle picture(asHandle(BeginPictureRecording(&wellBounds)));
  if (!picture) return memoryFullError;
  SetForegroundRGB(&color);
  PaintRectangle(&wellBounds);
  // The recording has to be closed before the handle's bytes are copied.
  EndPictureRecording();
  const auto bytes = bytesOf(picture);
  out->assign(bytes.begin(), bytes.end());
  return noError;
}

ErrorCode enterNewWorld(const Rectangle& bounds, OwnedWorld* out) {
  DrawingPort* world = nullptr;
  if (const ErrorCode error = NewOffscreenWorld(&world, 32, &bounds, nullptr, nullptr, 0))
    return error;
  // The caller owns the world from here on. The current port changes too, so callers hold a
  // CurrentPortScope.
  out->reset(world);
  SetCurrentPortAndDevice(world, nullptr);
  LockOffscreenPixels(GetOffscreenPixelMap(world));
  EraseRectangle(&bounds);
  return noError;
}

}  // namespace lumenfold
