// The public copies and the standard bits procedure.

#include <lumenfold/offscreen.h>

#include <vector>

#include "blit/transfer_colors.h"
#include "blit/transfer_core.h"
#include "drawing/colors.h"
#include "drawing/devices.h"
#include "drawing/picture_hooks.h"
#include "drawing/ports.h"
#include "drawing/rectangles.h"
#include "drawing/screen_access.h"
#include "drawing/window_pixels.h"
#include "frame/operations.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// A success leaves the drawing error as it was; setDrawingError runs just for a nonzero code, such
// as the one for a missing bitmap.
void copy(const TransferRequest& request) {
  if (const ErrorCode error = transferEverywhere(request)) setDrawingError(error);
}

// ---- Through the port's bits procedure ---------------------------------------------------------

void callBitsProcedure(const TransferRequest& r, const BitmapRecord* source, std::int32_t mode) {
  proceduresOf(*currentPort())
      .bits(source, &r.sourceRect, &r.destinationRect, static_cast<std::int16_t>(mode),
            r.regions[0]);
}

/// Procedures of one-bit ports that clients replaced know bitmaps only.
void callOneBitProcedure(const TransferRequest& request, const PixelMap& source) {
  // One bit a pixel needs no reduction. The same pixels get a plain record, whose row bytes lose
  // the flag of pixel maps, and the mode goes on whole.
  if (source.pixelSize == 1) {
    const BitmapRecord bitmap{
        source.base, static_cast<std::uint16_t>(source.rowBytes & ~pixelMapFlag), source.bounds};
    return callBitsProcedure(request, &bitmap, request.mode);
  }
  // An empty rectangle leaves nothing to reduce. The procedure isn't called then, yet
  // transferThroughPort still counts the copy as done.
  if (isEmpty(request.sourceRect)) return;
  // Rows fill whole 16-bit words: 16 pixels take (16 + 15) / 16 * 2 = 2 bytes, 17 pixels take 4.
  const int rowBytes = (widthOf(request.sourceRect) + 15) / 16 * 2;
  std::vector<std::uint8_t> pixels(
      static_cast<std::size_t>(rowBytes * heightOf(request.sourceRect)));
  // With the source rectangle as its bounds, the reduced bitmap keeps the source's coordinates, so
  // the request's own rectangles still fit when the procedure is called.
  const BitmapRecord bitmap{pixels.data(), static_cast<std::uint16_t>(rowBytes),
                            request.sourceRect};
  TransferRequest reduce = request;
  reduce.destination = &bitmap;
  // Equal rectangles keep the size here; a change of size is left to the procedure, which gets the
  // real destination rectangle.
  reduce.destinationRect = request.sourceRect;
  // Dithering needs the colours that this step takes away, so its bit is used here. The rest of
  // the mode goes to the procedure, without that bit.
  reduce.mode = request.mode & ditherCopy;
  reduce.regions[0] = nullptr;  // in the destination's coordinates: the procedure clips by it
  reduce.plainColors = true;    // and puts in the port's colours
  transferEverywhere(reduce);
  callBitsProcedure(request, &bitmap, withoutDither(request.mode));
}

/// Answers whether the port's procedure has done the copy.
bool transferThroughPort(const TransferRequest& request) {
  DrawingPort* const port = currentPort();
  const BitmapRecord& destination = *resolvePortBitmap(request.destination);
  // A destination other than the port's own bitmap goes past the procedure; false sends
  // transferBits on to copy.
  if (!isPortBitmap(destination, *port)) {
    if (destination.base != globals().screenBase) refreshPortColors(*port);
    return false;
  }
  // The procedure may move the record's handle.
  PixelMap source{};
  if (const BitmapRecord& given = *resolvePortBitmap(request.source); isPixelMap(given)) {
    source = static_cast<const PixelMap&>(given);
  } else {
    // A plain bitmap fills just the base part of the record, and the fields that pixel maps add
    // stay zero.
    static_cast<BitmapRecord&>(source) = given;
  }
  const bool replaced = proceduresOf(*port).bits != DefaultBitsProc;
  if (replaced && isPixelMap(source) && !port->isColor()) {
    callOneBitProcedure(request, source);
  } else {
    callBitsProcedure(request, &source, request.mode);
  }
  return true;
}

// Offers the copy to the window system, then to the port's procedure, and does it directly if both
// decline, so the pixels are drawn once. The rectangles are read before the bitmaps are checked
// and mustn't be null.
void transferBits(const BitmapRecord* source, const BitmapRecord* destination,
                  const Rectangle* from, const Rectangle* to, std::int16_t mode,
                  ScanRegion** mask) {
  TransferRequest request{.source = source, .destination = destination};
  request.sourceRect = *from;
  request.destinationRect = *to;
  request.mode = mode & ~patternCopy;
  request.regions[0] = mask;
  if (isMissingBitmap(source) || isMissingBitmap(destination))
    return setDrawingError(parameterError);
  // Opened before the first attempt and held to the end of the function, so whichever way does the
  // copy runs within it.
  const ScreenAccessScope access(isOnScreen(source) || isOnScreen(destination));
  if (!transferThroughWindowSystem(request) && !transferThroughPort(request)) copy(request);
  globals().highlightModeFlags |= highlightUsedUp;  // whoever has done the copy
}

// Without a mask rectangle an empty one is stored; the other two are read at once and must be
// given. Callers that clip add their regions afterwards.
TransferRequest maskedRequest(const BitmapRecord* source, const BitmapRecord* mask,
                              const BitmapRecord* destination, const Rectangle* from,
                              const Rectangle* maskRect, const Rectangle* to, std::int16_t mode) {
  return {.source = source,
          .mask = mask,
          .destination = destination,
          .sourceRect = *from,
          .maskRect = maskRect ? *maskRect : Rectangle{},
          .destinationRect = *to,
          .mode = mode};
}

// Goes straight to copy, past the port's procedure, with the mode fixed and no region to clip by.
void copyMaskedBits(const BitmapRecord* source, const BitmapRecord* mask,
                    const BitmapRecord* destination, const Rectangle* from,
                    const Rectangle* maskRect, const Rectangle* to) {
  copy(maskedRequest(source, mask, destination, from, maskRect, to, sourceCopy));
}

void copyDeepMaskedBits(const BitmapRecord* source, const BitmapRecord* mask,
                        const BitmapRecord* destination, const Rectangle* from,
                        const Rectangle* maskRect, const Rectangle* to, std::int16_t mode,
                        ScanRegion** region) {
  TransferRequest request = maskedRequest(source, mask, destination, from, maskRect, to, mode);
  request.regions[0] = region;
  copy(request);
}

/// The copy of the image manager, which has looked after screens and devices itself.
void transferBitsExtended(const BitmapRecord* source, const BitmapRecord* mask,
                          const BitmapRecord* destination, const Rectangle* from,
                          const Rectangle* maskRect, const Rectangle* to, std::int16_t mode, Word,
                          ScanRegion** visible, ScanRegion** clip, ScanRegion** region, Word) {
  if (isMissingBitmap(source) || isMissingBitmap(destination)) return;
  TransferRequest request = maskedRequest(source, mask, destination, from, maskRect, to, mode);
  request.regions[0] = visible;
  request.regions[1] = clip;
  request.regions[2] = region;
  // Going directly to the device skips the walk over screens, and with it what transferEverywhere
  // does to the patternCopy bit and the highlight mode.
  transferOnDevice(request, currentDevice());
}

// ---- The standard bits procedure ---------------------------------------------------------------

void writeRectangle(BigEndianWriter& out, const Rectangle& r) {
  // The order top, left, bottom, right is part of the format; a rectangle takes eight bytes, as
  // the offsets below expect.
  for (const std::int16_t edge : {r.top, r.left, r.bottom, r.right}) out.number(edge);
}

// A copy in a picture: opcode, pixel map, rectangles, mode, mask region, pixel rows
//
//   0  u16 opcode, 0x9A or with a mask region 0x9B
//   2  u32 0xFF in the place of the pixels' address
//   6  u16 row bytes      8  bounds            16  u16 version 1     18  u16 pack type
//  20  i32 pack size     24  2 resolutions     32  u16 pixel type    34  u16 pixel size
//  36  u16 components    38  u16 their size    40  u32 pixel format  44  u32 colour table
//  48  u32 0             52  source rectangle  60  destination rectangle
//  68  u16 mode
constexpr std::size_t recordedCopySize = 70;

// Gathers the fixed 70 bytes in a buffer, then writes the parts of varying length. The order of
// the calls is the layout: dropping or moving one shifts the fields after it.
void writeCopy(const PixelMap& map, const Rectangle& from, const Rectangle& to, std::int16_t mode,
               ScanRegion** mask) {
  std::uint8_t bytes[recordedCopySize];
  BigEndianWriter out(bytes, sizeof bytes);
  // The opcode tells a reader whether a region follows the mode, so this test must agree with the
  // one before writeRegion.
  out.u16(mask ? 0x9B : 0x9A);
  out.u32(0xFF);
  out.u16(map.rowBytes);
  writeRectangle(out, map.bounds);
  out.u16(1);
  out.u16(map.packType);
  out.i32(map.packSize);
  out.i32(map.horizontalResolution);
  out.i32(map.verticalResolution);
  out.u16(map.pixelType);
  out.u16(map.pixelSize);
  out.u16(map.componentCount);
  out.u16(map.componentSize);
  out.u32(map.format);
  // Covers two fields of four bytes, at 44 and 48, so that the source rectangle begins at 52.
  out.zeros(8);
  writeRectangle(out, from);
  writeRectangle(out, to);
  out.number(mode);
  pictureHooks.writeBytes({bytes, sizeof bytes});
  if (mask) pictureHooks.writeRegion(mask);
  pictureHooks.writeDirectPixelRows(map);
}

/// Pictures keep copied pixels as direct colours, whatever they came from. Answers false when there
/// was no room for them.
bool recordCopy(const BitmapRecord* source, const Rectangle& from, const Rectangle& to,
                std::int16_t mode, ScanRegion** mask) {
  DrawingPort* world = nullptr;
  if (NewOffscreenWorld(&world, 32, &from, nullptr, nullptr, 0) != noError) return false;
  {
    const CurrentPortScope scope;
    SetCurrentPortAndDevice(world, nullptr);
    TransferRequest request{.source = source, .destination = &world->bitmap};
    // Nothing is scaled here: the picture gets both rectangles, so the change of size is left to
    // its reader.
    request.sourceRect = request.destinationRect = from;
    request.mode = mode & ditherCopy;
    // This also keeps transferEverywhere from marking the highlight mode as used, before the
    // drawing that follows the recording.
    request.plainColors = true;
    transferEverywhere(request);
  }
  // A copy of the record keeps the changed pack type out of the world's own map. It still refers
  // to the world's pixels, so the world must outlast writeCopy.
  PixelMap recorded = **world->color.map;
  constexpr std::uint16_t unpacked = 1, packedWithoutPad = 2, packedByComponent = 4;
  // The flag shares this field; left in, it would make the number too large for a row to count as
  // short.
  if ((recorded.rowBytes & ~pixelMapFlag) < 8) {
    recorded.packType = unpacked;
  } else if (recorded.packType != packedWithoutPad) {
    recorded.packType = packedByComponent;
  }
  writeCopy(recorded, from, to, mode, mask);
  DisposeOffscreenWorld(world);
  return true;
}

void defaultBitsProc(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                     std::int16_t mode, ScanRegion** mask) {
  if (isMissingBitmap(source)) return setDrawingError(parameterError);
  DrawingPort* const port = currentPort();
  const ScreenAccessScope access(isOnScreen(source) || isOnScreen(&port->bitmap));
  // Recording comes before the test of the pen, so a hidden pen still records. Without a hook, or
  // if it answers false, the copy is just drawn; if recordCopy fails, nothing is drawn.
  if (pictureHooks.recordChangedPortState && pictureHooks.recordChangedPortState() &&
      !recordCopy(source, *from, *to, mode, mask))
    return;
  if (port->penVisibility < 0) return;
  copy({.source = source,
        .destination = &port->bitmap,
        .sourceRect = *from,
        .destinationRect = *to,
        .mode = mode,
        .regions = {mask}});
}

constexpr Implementation operations[] = {
    implements<TransferBits, transferBits>(),
    implements<CopyMaskedBits, copyMaskedBits>(),
    implements<CopyDeepMaskedBits, copyDeepMaskedBits>(),
    implements<TransferBitsExtended, transferBitsExtended>(),
    implements<DefaultBitsProc, defaultBitsProc>(),
};
const OperationList transferOperations{operations};

}  // namespace
}  // namespace lumenfold
