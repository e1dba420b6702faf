// The public copies and the standard bits procedure.

#include <lumenfold/offscreen.h>

#include <vector>

#include "blit/rows/transfer_colors.h"
#include "blit/transfers/transfer_core.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/pictures/picture_pixels.h"
#include "drawing/pictures/picture_recorder.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "drawing/screen/window_pixels.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Reports failures only: a copy that succeeds doesn't reset an earlier error here.
void copy(const TransferRequest& request) {
  if (const ErrorCode error = transferEverywhere(request)) setDrawingError(error);
}

// ---- Through the port's bits procedure ---------------------------------------------------------

void callBitsProcedure(const TransferRequest& r, const BitmapRecord* source, std::int32_t mode) {
  // The procedure takes a single region, so only the first of the request's goes with it.
  procedureOf<&DrawingProcRecord::bits> (*currentPort())(
      source, &r.sourceRect, &r.destinationRect, static_cast<std::int16_t>(mode), r.regions[0]);
}

/// Procedures of one-bit ports that clients replaced know bitmaps only.
void callOneBitProcedure(const TransferRequest& request, const PixelMap& source) {
  // One-bit pixels need no conversion: a plain record over the same memory is enough, and the mode
  // goes on unchanged.
  if (source.pixelSize == 1) {
    const BitmapRecord bitmap{source.base, source.bytesPerRow(), source.bounds};
    return callBitsProcedure(request, &bitmap, request.mode);
  }
  if (isEmpty(request.sourceRect)) return;
  // Rows are rounded up to whole 16-bit words: 17 pixels take 4 bytes, 16 take 2.
  const int rowBytes = (widthOf(request.sourceRect) + 15) / 16 * 2;
  std::vector<std::uint8_t> pixels(
      static_cast<std::size_t>(rowBytes * heightOf(request.sourceRect)));
  // Its bounds are the source rectangle, so the procedure can be given the request's own
  // rectangles although the pixels have moved. The memory lasts until this function returns.
  const BitmapRecord bitmap{pixels.data(), static_cast<std::uint16_t>(rowBytes),
                            request.sourceRect};
  TransferRequest reduce = request;
  reduce.destination = &bitmap;
  reduce.destinationRect = request.sourceRect;
  // Only the dither bit counts while the pixels are reduced. The rest of the mode is left to the
  // procedure, which in turn gets it without dither, so neither part is applied twice.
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
  // Only copies into the current port go through its procedure. For others the answer is false,
  // and the caller makes the copy itself.
  if (!isPortBitmap(destination, *port)) {
    if (destination.base != globals().screenBase) refreshPortColors(*port);
    return false;
  }
  // The procedure may move the record's handle.
  PixelMap source{};
  // A plain bitmap has no more than the fields of BitmapRecord, so only those are copied and the
  // rest of the map stays zero. Reading it as a PixelMap would run past its end.
  if (const BitmapRecord& given = *resolvePortBitmap(request.source); isPixelMap(given)) {
    source = static_cast<const PixelMap&>(given);
  } else {
    static_cast<BitmapRecord&>(source) = given;
  }
  // The standard procedure takes pixel maps of any port as they are. Only a replaced one, in a
  // port without colour, needs a map turned into a bitmap first.
  const bool replaced = procedureOf<&DrawingProcRecord::bits>(*port) != DefaultBitsProc;
  if (replaced && isPixelMap(source) && !port->isColor()) {
    callOneBitProcedure(request, source);
  } else {
    callBitsProcedure(request, &source, request.mode);
  }
  return true;
}

// The public copy tries three ways in turn: the window system, the port's bits procedure, then the
// plain copy. Each of the first two answers true when it has done the work, which ends the search.
void transferBits(const BitmapRecord* source, const BitmapRecord* destination,
                  const Rectangle* from, const Rectangle* to, std::int16_t mode,
                  ScanRegion** mask) {
  TransferRequest request{.source = source, .destination = destination};
  request.sourceRect = *from;
  request.destinationRect = *to;
  // The pattern bit is taken out here, so none of the three ways sees it.
  request.mode = mode & ~patternCopy;
  request.regions[0] = mask;
  if (isMissingBitmap(source) || isMissingBitmap(destination))
    return setDrawingError(parameterError);
  // Held until the end of the function, over whichever way is taken, when either side is on the
  // screen.
  const ScreenAccessScope access(isOnScreen(source) || isOnScreen(destination));
  if (!transferThroughWindowSystem(request) && !transferThroughPort(request)) copy(request);
  globals().highlightModeFlags |= highlightUsedUp;  // whoever has done the copy
}

// A null maskRect becomes an empty rectangle. The regions are left for the callers to fill in.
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

void copyMaskedBits(const BitmapRecord* source, const BitmapRecord* mask,
                    const BitmapRecord* destination, const Rectangle* from,
                    const Rectangle* maskRect, const Rectangle* to) {
  // Goes straight to the copy, without the port's procedure, and has neither a mode nor a region
  // of the caller's.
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
  // Missing bitmaps end the call without setting an error, unlike in transferBits.
  if (isMissingBitmap(source) || isMissingBitmap(destination)) return;
  TransferRequest request = maskedRequest(source, mask, destination, from, maskRect, to, mode);
  // All three regions go with the request, each in a place of its own, and the work is done for
  // the main device alone.
  request.regions[0] = visible;
  request.regions[1] = clip;
  request.regions[2] = region;
  transferOnDevice(request, globals().mainDevice);
}

// ---- The standard bits procedure ---------------------------------------------------------------

void writeCopy(PixelMap map, const Rectangle& from, const Rectangle& to, std::int16_t mode,
               ScanRegion** mask) {
  // Writes one copy in the order that a reader needs: opcode, map, both rectangles and the mode,
  // the region if any, then the rows. The opcode alone tells whether a region follows, so the two
  // tests of mask must agree.
  constexpr std::uint16_t directBits = 0x9A, directBitsInRegion = 0x9B, recordedVersion = 1;
  constexpr std::uint32_t noAddress = 0xFF;
  // Set before the map is stored, as the stored map and the rows must name the same packing. The
  // map came by value, so the caller's keeps its own.
  map.packType = recordedPackType(map);
  recordPictureOpcode(mask ? directBitsInRegion : directBits, noAddress);
  writePictureBytes(storedPixelMap(map, recordedVersion));
  writePicture(from, to, mode);
  if (mask) writePictureRegion(mask);
  writePixelRows(map, map.base);
}

/// Pictures keep copied pixels as direct colours, whatever they came from.
ErrorCode recordStrip(const BitmapRecord* source, const Rectangle& from, const Rectangle& to,
                      std::int16_t mode, ScanRegion** mask) {
  // An empty strip counts as done, and no world is made for it.
  if (isEmpty(from) || isEmpty(to)) return noError;
  DrawingPort* world = nullptr;
  // The world's bounds are the strip itself, so source coordinates hold in it without change.
  if (const ErrorCode error = NewOffscreenWorld(&world, 32, &from, nullptr, nullptr, 0))
    return error;
  {
    // The block ends before the world is disposed of, so the caller's port is current again by
    // then.
    const CurrentPortScope scope;
    SetCurrentPortAndDevice(world, nullptr);
    TransferRequest request{.source = source, .destination = &world->bitmap};
    // The pixels are kept at their own size. Any scaling is left to the two rectangles that
    // writeCopy records.
    request.sourceRect = request.destinationRect = from;
    // Only dithering happens now; writeCopy records the mode as it was given, for use when the
    // picture is drawn.
    request.mode = mode & ditherCopy;
    request.plainColors = true;
    transferEverywhere(request);
  }
  writeCopy(**world->color.map, from, to, mode, mask);
  DisposeOffscreenWorld(world);
  return noError;
}

/// Only the pixels that there are, side by side where a row of them would be too long. The dots of
/// a dithered copy begin anew with each part.
ErrorCode recordCopy(const BitmapRecord* source, const Rectangle& given, const Rectangle& to,
                     std::int16_t mode, ScanRegion** mask) {
  // At 4 bytes each, 4095 pixels make rows of 16380 bytes.
  constexpr int widest = 4095;  // of 32 bits
  const Rectangle from = intersection(given, resolvePortBitmap(source)->bounds);
  // Rounded up: a width of 10000 gives 3 strips. A width of 0 gives none, so edge() never divides
  // by zero.
  const int width = widthOf(from), count = (width + widest - 1) / widest;
  // Neighbours share an edge, so no column is lost or doubled: a width of 10000 is cut at 0, 3333,
  // 6666 and 10000 from the left.
  const auto edge = [&](int i) { return static_cast<std::int16_t>(from.left + width * i / count); };
  for (int i = 0; i < count; ++i) {
    const Rectangle strip{from.top, edge(i), from.bottom, edge(i + 1)};
    // Each strip is mapped by the rectangles as given, not by the part that exists, or cutting off
    // missing pixels would change the scale. An error ends the loop, with the earlier strips
    // already recorded.
    if (const ErrorCode error =
            recordStrip(source, strip, mapRectangle(strip, given, to), mode, mask))
      return error;
  }
  return noError;
}

// Recording comes before the test of the pen, so a port with a hidden pen still gets its picture.
// If recording fails, nothing is drawn either.
void defaultBitsProc(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                     std::int16_t mode, ScanRegion** mask) {
  if (isMissingBitmap(source)) return setDrawingError(parameterError);
  if (isEmpty(*from)) return;
  DrawingPort* const port = currentPort();
  const ScreenAccessScope access(isOnScreen(source) || isOnScreen(&port->bitmap));
  if (recordChangedPortState())
    if (const ErrorCode error = recordCopy(source, *from, *to, mode, mask))
      return setDrawingError(error);
  // Below 0 the pen is hidden: the copy may have been recorded but isn't drawn.
  if (port->penVisibility < 0) return;
  // Calls the copy directly. Going through transferBits would lead back to this procedure.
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
