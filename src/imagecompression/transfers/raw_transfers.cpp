// A transfer between pixel maps that is offered to the uncompressed codec first.

#include <lumenfold/cursors.h>

#include "blit/rows/transfer_colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/math/matrix.h"
#include "frame/operations.h"
#include "imagecompression/manager.h"
#include "imagecompression/sequences/screen_access.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {
namespace {

// Holds references, so it must not outlive the maps it was made from. Functions that adjust a
// rectangle, the mode or the mask take it by value, and the caller's transfer stays as it was for
// the next attempt.
struct Transfer {
  const PixelMap& source;
  const BitmapRecord& destination;
  Rectangle from, to;
  std::int16_t mode;
  bool normalAccuracy;
  ScanRegion** mask;
};

/// A procedure sees a pixel map in which the rectangle begins at 0, 0. Its rows are whole: begun
/// further right, the last one would end behind the pixels.
void handToProcedure(const Transfer& transfer, BitsProc procedure) {
  PixelMap part = transfer.source;
  const Rectangle from = movedToOrigin(transfer.from);
  // Goes down by whole rows only. The columns are shifted through the bounds instead: with a
  // rectangle that begins 30 pixels into the row, the left bound becomes -30 and column 0 is the
  // wanted pixel.
  part.base += (transfer.from.top - part.bounds.top) * part.bytesPerRow();
  part.bounds = {0, static_cast<std::int16_t>(part.bounds.left - transfer.from.left), from.bottom,
                 from.right};
  procedure(&part, &from, &transfer.to, transfer.mode, transfer.mask);
}

// ---- Through the codec -------------------------------------------------------------------------

InstanceReference sharedRawCodec() {
  // One instance serves all transfers and stays open between them. If it has an error pending, it
  // is closed and another is opened in its place. The answer is 0 if none can be had, and the
  // drawing layer takes over.
  InstanceReference& codec = imageManager.sharedRawCodec;
  if (codec != 0 && TakeInstanceError(codec) != noError) closeSharedRawCodec();
  if (codec == 0) codec = OpenFirstMatchingInstance(decompressorType, rawCodecType);
  return codec;
}

// The destination must be a pixel map because runCodec casts it to one without asking again. The
// source rectangle must lie within the pixels, as the codec is handed their base address and reads
// from there.
bool suitsCodec(const Transfer& transfer) {
  const PixelMap& source = transfer.source;
  return isPixelMap(transfer.destination) && source.pixelSize >= 8 &&
         !isLayoutCode(source.format) && source.bytesPerRow() % 4 == 0 &&
         !needsWindowSystem(source) && contains(source.bounds, transfer.from);
}

/// A rectangular mask becomes a cut of both rectangles.
void cutTo(const Rectangle& visible, Transfer& transfer) {
  // The source part is found by mapping the visible part back, which needs both old rectangles, so
  // they are replaced only afterwards.
  Rectangle from = mapRectangle(visible, transfer.to, transfer.from);
  // When an image is enlarged, a narrow visible part may map to nothing. From 10 pixels to 100,
  // columns 42 to 44 both land on 4; the part is then widened to one pixel, to the right if there
  // is room and else to the left.
  if (from.left == from.right) from.right < transfer.from.right ? ++from.right : --from.left;
  if (from.top == from.bottom) from.bottom < transfer.from.bottom ? ++from.bottom : --from.top;
  transfer.from = intersection(from, transfer.from);
  transfer.to = visible;
  transfer.mask = nullptr;
}

// False means that the codec did not do the transfer, and the caller can still draw it in another
// way. The destination stays locked until the return, as the parameters hold its address.
bool runCodec(InstanceReference codec, const Transfer& transfer, ImageDescription** description) {
  const LockedPixels destination(static_cast<const PixelMap&>(transfer.destination));
  const Rectangle& origin = destination.map().bounds;
  // The matrix works in coordinates that begin at the first pixel of either map, so both
  // rectangles are moved by their map's origin. The destination rectangle in the parameters keeps
  // the port's coordinates.
  const Rectangle from =
      offset(transfer.from, -transfer.source.bounds.left, -transfer.source.bounds.top);
  const Rectangle to = offset(transfer.to, -origin.left, -origin.top);
  TransformMatrix matrix;
  SetMatrixRectToRect(&matrix, &from, &to);
  CodecCapabilities answer{};
  CodecDecompressParams params{
      .description = description,
      .data = transfer.source.base,
      .stopLine = heightOf(from),
      .conditionFlags = codecCondition::allChanged | codecCondition::firstFrame |
                        codecCondition::firstBand | codecCondition::lastBand,
      .capabilities = &answer,
      .port = currentPort(),
      .destinationPixMap = destination.forCodec(),
      .maskBits = reinterpret_cast<BitmapRecord*>(transfer.mask),
      .sourceRect = from,
      .matrix = &matrix,
      .accuracy = transfer.normalAccuracy ? normalQuality : highQuality,
      .transferMode = transfer.mode,
      .scaleCode = scaleCodeOf(from, to),
      .matrixClass = static_cast<std::uint8_t>(classifyMatrix(&matrix)),
      .destinationRect = transfer.to,
      .clipRegion = transfer.mask,
      .destinationPort = currentPort()};
  // The codec writes straight into the destination here, with no buffer between. One that wants
  // another depth, or more room than the image has, is therefore turned down.
  if (CodecPreflightDecompress(codec, &params) != noError ||
      answer.wantedPixelSize != destination.map().pixelSize || answer.extendWidth != 0 ||
      answer.extendHeight != 0)
    return false;
  if (!transfer.mask) return CodecBandDecompress(codec, &params) == noError;
  // The bits are painted only after the preflight, which tells whether the codec can clip by them.
  // If it can't, nothing has been drawn yet.
  MaskBand maskBits{};
  params.maskBits = &maskBits;
  const bool done = (answer.capabilityFlags & codecCan::clipByMaskBits) &&
                    paintMaskBand(maskBits, transfer.mask, transfer.to) &&
                    CodecBandDecompress(codec, &params) == noError;
  // Reached on each outcome of the masked path, so the band's memory is given back even when
  // painting or decompression fails.
  releaseMaskBand(maskBits);
  return done;
}

/// Answers whether it is done.
bool transferByCodec(Transfer transfer) {
  // The codec is not opened for a transfer that doesn't suit it.
  const InstanceReference codec = suitsCodec(transfer) ? sharedRawCodec() : 0;
  OwnedRecord<ScanRegion> visible;
  // findClip writes its result over the mask of this copy: null if all of the destination shows,
  // else a region that `visible` owns and that must last until the codec is through.
  if (codec == 0 || findClip(transfer.to, transfer.destination.bounds, {transfer.mask}, visible,
                             transfer.mask) != noError)
    return false;
  // Nothing shows, so the transfer counts as done and the drawing layer isn't asked either.
  if (transfer.mask && RegionIsEmpty(transfer.mask)) return true;
  // A codec that can't clip by mask bits can still draw a rectangular part, once the mask is
  // turned into smaller rectangles.
  if (transfer.mask && isRectangular(transfer.mask)) cutTo((*transfer.mask)->box, transfer);
  PixelMap record = transfer.source, *source = &record;
  ImageDescription** made = nullptr;
  if (NewDescriptionForPixMap(&source, &made) != noError) return false;
  const OwnedRecord<ImageDescription> description(made);
  if ((*made)->colorTableId == pixelFormat::grey8) (*made)->depth = pixelFormat::grey8;
  return runCodec(codec, transfer, made);
}

// ---- Through the drawing layer -----------------------------------------------------------------

bool ditherIsIdle(const Transfer& transfer) {
  // The cast alone reads nothing; the depth is taken only from a real pixel map, and a bitmap
  // counts as 1.
  const auto& destination = static_cast<const PixelMap&>(transfer.destination);
  const int depth = isPixelMap(transfer.destination) ? destination.pixelSize : 1;
  const bool shrinks = widthOf(transfer.to) < widthOf(transfer.from) ||
                       heightOf(transfer.to) < heightOf(transfer.from);
  // Dithering has nothing to do when the destination is at least as deep as a source of up to 8
  // bits. From 8 bits to 32 a plain copy serves, from 8 to 4 it doesn't. At high accuracy a
  // transfer that shrinks keeps its dithering.
  return transfer.source.pixelSize <= 8 && depth >= transfer.source.pixelSize &&
         (transfer.normalAccuracy || !shrinks);
}

void transferByDrawingLayer(Transfer transfer, bool onAllDevices) {
  if (transfer.mode == ditherCopy && ditherIsIdle(transfer)) transfer.mode = sourceCopy;
  // Several devices and modes other than copies go the general way. The direct call below must be
  // given the port's visible and clip regions itself.
  if (onAllDevices || !isCopyMode(transfer.mode))
    return TransferBits(&transfer.source, &transfer.destination, &transfer.from, &transfer.to,
                        transfer.mode, transfer.mask);
  const DrawingPort& port = *currentPort();
  TransferBitsExtended(&transfer.source, nullptr, &transfer.destination, &transfer.from, nullptr,
                       &transfer.to, transfer.mode, 0, port.visibleRegion, port.clipRegion,
                       transfer.mask, 0);
}

// ---- Operations --------------------------------------------------------------------------------

void transferThroughRawCodec(const PixelMap* source, const BitmapRecord* destination,
                             const Rectangle* from, const Rectangle* to, std::int16_t mode,
                             ScanRegion** mask, std::uint32_t flags, BitsProc procedure) {
  // Returns before the pixels are locked, and leaves the drawing error as it is.
  if (isEmpty(*from) || isEmpty(*to) || source->pixelSize == 0) return;
  const LockedPixels pixels(*source);
  // The accuracy bit travels within the mode. It is split off here, since the comparisons further
  // on expect a bare mode.
  const Transfer transfer{pixels.map(),
                          *resolvePortBitmap(destination),
                          *from,
                          *to,
                          static_cast<std::int16_t>(mode & ~normalAccuracyMode),
                          (mode & normalAccuracyMode) != 0,
                          mask};
  if (procedure && toWord(procedure) != -1) return handToProcedure(transfer, procedure);
  // A device with its own color search must see the colors, so the codec is passed over and the
  // drawing layer does the work.
  if (hasColorSearch(currentDevice())) flags |= transferOnAllDevices;
  if (!(flags & (transferOnAllDevices | transferWithoutCodec)) && isCopyMode(transfer.mode)) {
    // The codec knows nothing of the resolution, so a source that differs too much from the device
    // goes to the drawing layer.
    if (differsFromDevice(source->horizontalResolution, source->verticalResolution)) {
      flags |= transferOnAllDevices;
    } else if (transferByCodec(transfer)) {
      return;
    }
  }
  transferByDrawingLayer(transfer, flags & transferOnAllDevices);
}

// The result is noError in every case; what went wrong is left in the drawing error, which is set
// anew at the start.
ErrorCode transferPixMapToDestination(const PixelMap* source, const BitmapRecord* given,
                                      const Rectangle* from, const Rectangle* to, std::int16_t mode,
                                      ScanRegion** mask) {
  setDrawingError(source && given && from && to ? noError : parameterError);
  if (drawingError() != noError) return noError;
  const auto transferTo = [&](const BitmapRecord* destination, std::uint32_t flags) {
    transferThroughRawCodec(source, destination, from, to, mode, mask, flags, nullptr);
    return noError;
  };
  if (!isOnScreen(given)) return transferTo(given, 0);
  const ScreenAccessScope access(true);
  const Rectangle bounds = resolvePortBitmap(given)->bounds;
  // The rectangle is in the coordinates of the port. Taking off the corner of its bounds gives
  // global ones: with bounds that begin at -100, a left edge of 20 lies at 120 on the desktop.
  const auto screens = screensUnder(offset(*to, -bounds.left, -bounds.top));
  if (screens.empty()) return noError;
  // No single device can stand for a rectangle that spans several screens, so the drawing layer
  // divides it.
  if (screens.size() > 1) return transferTo(given, transferOnAllDevices);
  // The device is made current before the transfer, which asks the current device for its
  // resolution and color search.
  const CurrentDeviceScope device(screens.front());
  const PixelMap screen = pixelsOfDevice(screens.front(), bounds);
  HideCursorInRect(to, {bounds.top, bounds.left});
  transferTo(&screen, 0);
  // Kept over the return of the cursor, whose own drawing may change the error that the caller is
  // to find.
  const ErrorCode error = drawingError();
  ShowMouseCursor();
  setDrawingError(error);
  return noError;
}

constexpr Implementation operations[] = {
    implements<TransferThroughRawCodec, transferThroughRawCodec>(),
    implements<TransferPixMapToDestination, transferPixMapToDestination>(),
};
const OperationList rawTransferOperations{operations};

}  // namespace

bool differsFromDevice(FixedPoint horizontalResolution, FixedPoint verticalResolution) {
  // Differences of up to 8 dots per inch are let pass: 80 against 72 counts as equal, 81 does not.
  // The subtraction is done in 64 bits so that odd resolutions can't overflow.
  constexpr std::int64_t tolerance = 8 * fixedOne;
  const PixelMap& device = mapOf(currentDevice());
  return std::abs(std::int64_t{horizontalResolution} - device.horizontalResolution) > tolerance ||
         std::abs(std::int64_t{verticalResolution} - device.verticalResolution) > tolerance;
}

std::vector<GraphicsDevice**> screensUnder(const Rectangle& global) {
  std::vector<GraphicsDevice**> screens;
  for (GraphicsDevice** each = globals().deviceList; each; each = (*each)->next)
    if (hasFlag(**each, deviceFlag::screen) && !isEmpty(intersection((*each)->rect, global)))
      screens.push_back(each);
  const auto deepest = std::ranges::max_element(
      screens, {}, [](GraphicsDevice** screen) { return mapOf(screen).pixelSize; });
  // Brings the deepest screen to the front and leaves the others in order, so depths of 8, 32 and
  // 16 become 32, 8 and 16. The first of equals wins. An empty list has no element to rotate.
  if (deepest != screens.end()) std::rotate(screens.begin(), deepest, deepest + 1);
  return screens;
}

ModeColorScope::ModeColorScope(int mode, const RGBTriple& color)
    : transparent_(isTransparentMode(mode)) {
  // For modes that use no color, `port_` stays null and the destructor does nothing.
  if (!(mode & blendMode) && !isAlphaMode(mode)) return;
  port_ = currentPort();
  before_ = transparent_ ? port_->backgroundColor : (*port_->color.extras)->operationColor;
  set(color);
}

ModeColorScope::~ModeColorScope() {
  // Another port may be current by now, so the one from the constructor is made current again
  // before its color is put back.
  if (!port_) return;
  const CurrentPortScope scope;
  setThreadCurrentPort(port_);
  set(before_);
}

void ModeColorScope::set(const RGBTriple& color) const {
  transparent_ ? SetBackgroundRGB(&color) : SetOperationColor(&color);
}

}  // namespace lumenfold
