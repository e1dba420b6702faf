// The standard image procedure: pixels or compressed data, through a matrix and a matte, into the
// current port or its open picture.

#include <optional>

#include "drawing/geometry/mapping.h"
#include "drawing/pictures/picture_recorder.h"
#include "drawing/pictures/recorder_state.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/math/matrix.h"
#include "frame/operations.h"
#include "imagecompression/stills/stills.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {
namespace {

// Brings one image, as pixels or as compressed data, through a matrix, a mask and a matte onto the
// current port or into its open picture. drawImageProc gathers the arguments, drawOrRecord picks
// the bits procedure and chooses between drawing and recording, and draw and record branch on the
// kind of image. Compressed images go to a codec; pixels go to a bits procedure, or to a codec
// when a color port needs more than moving and upright scaling. For bitmap-only drawing, draw
// leaves the real procedure and its port in savedBitsProc, where convertingBitsProc finds them.
struct ImageDrawing {
  DrawingPort& port;
  const BitmapRecord* image;
  Rectangle source;
  const TransformMatrix& matrix;
  std::int16_t mode;
  std::uint32_t accuracy;
  ScanRegion** mask;
  const BitmapRecord* matte;  // null also for an empty rectangle
  Rectangle matteRect;
  BitsProc bits = DefaultBitsProc;
  bool bitsArePorts = false;  // every pixel must go through them

  // True when a rectangle-to-rectangle copy can do the work: the matrix moves and scales at most,
  // and both scales are positive. A horizontal scale of -1 is a mirror image, which two rectangles
  // can't express, so it fails here.
  bool isSimple() const {
    return classifyMatrix(&matrix) < linearKind && matrix.m[0][0] > 0 && matrix.m[1][1] > 0;
  }
  Rectangle destination() const {
    Rectangle mapped = source;
    MapShortRect(&matrix, &mapped, nullptr);
    return mapped;
  }
};

// ---- For ports that know bitmaps only ----------------------------------------------------------

struct SavedBitsProc {
  // Set by draw for the length of its call. A null procedure means that no draw is running, and
  // convertingBitsProc then refuses to work.
  BitsProc procedure;
  DrawingPort* port;
} savedBitsProc;

// Turns the source into a bitmap of one bit per pixel and hands that to the procedure in
// savedBitsProc. Deeper pixels are dithered into a temporary world; a pixel map that already has
// one bit is passed on in place, under a plain bitmap record.
ErrorCode convertingBitsProc(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                             std::int16_t mode, ScanRegion** mask) {
  const SavedBitsProc saved = savedBitsProc;
  if (!saved.procedure) return parameterError;
  source = resolvePortBitmap(source);
  BitmapRecord bitmap = *source;
  Rectangle part = *from;
  OwnedWorld dithered;
  ErrorCode error = noError;
  if (isPixelMap(*source)) {
    PixelMap map = *static_cast<const PixelMap*>(source);
    if (map.pixelSize > 1) {
      // The world covers just the wanted part, moved to 0, 0, so the source rectangle has to move
      // with it. A part from 30 to 80 across becomes 0 to 50.
      part = movedToOrigin(*from);
      if (!(dithered = newWorld(1, part, nullptr, error))) return error;
      copyIntoWorld(&map, *from, dithered.get(), part, ditherCopy);
      map = mapOf(*dithered);
    }
    bitmap = {pixelAddress(map), map.bytesPerRow(), map.bounds};
  }
  const CurrentPortScope scope;
  // The codec may have made another port current while decoding; the procedure has to draw into
  // the one that draw was called for.
  setThreadCurrentPort(saved.port);
  // The dithering is done by now, so that bit is taken out of the mode before the procedure sees
  // it.
  saved.procedure(&bitmap, &part, to, static_cast<std::int16_t>(mode & ~ditherCopy), mask);
  // Read before the world is freed and set again afterwards, so that freeing can't replace the
  // procedure's own error.
  error = drawingError();
  dithered.reset();
  setDrawingError(error);
  return error;
}

void convertToBitmap(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                     std::int16_t mode, ScanRegion** mask) {
  // Goes through the published operation. A bits procedure returns nothing, so the result is
  // dropped here and the procedure's error is read from drawingError().
  ConvertingBitsProc(source, from, to, mode, mask);
}

// ---- Drawing -----------------------------------------------------------------------------------

/// For operations that take the handle of a pixel map.
class PixelMapHandle {
 public:
  // Works on a copy of the record, so whatever the callee changes in the map stays out of the
  // caller's. The pixels themselves are shared.
  explicit PixelMapHandle(const BitmapRecord* any) : map_(asPixelMap(*resolvePortBitmap(any))) {}
  // pointer_ aims at this object's own map_; a copy would keep aiming at the first one. The handle
  // is good for as long as the object lives.
  PixelMapHandle(const PixelMapHandle&) = delete;
  PixelMap** handle() { return &pointer_; }

 private:
  PixelMap map_;
  PixelMap* pointer_ = &map_;
};

ErrorCode drawCompressed(const ImageDrawing& drawing, const DecompressParams& image) {
  // Declared outside the condition because the handle must last until the codec call returns.
  std::optional<PixelMapHandle> matte;
  if (drawing.matte) matte.emplace(drawing.matte);
  PixelMapHandle bitmap(&drawing.port.bitmap);
  return DrawImageThroughCodec(
      image.base, image.description,
      drawing.port.isColor() ? drawing.port.color.map : bitmap.handle(), &drawing.source,
      &drawing.matrix, drawing.mode, drawing.mask, matte ? matte->handle() : nullptr,
      &drawing.matteRect, drawing.accuracy, CodecChoiceFastest, image.dataSize, &image.dataLoading,
      &image.progress, drawing.bitsArePorts ? drawing.bits : nullptr);
}

/// Only a codec can turn pixels. It reads rows of whole words, in memory.
ErrorCode drawAsUncompressedImage(ImageDrawing drawing) {
  PixelMapHandle given(drawing.image);
  PixelMap** pixels = given.handle();
  const Rectangle bounds = (*pixels)->bounds;
  // Declared before the lock on its pixels, so that on return the lock is released first and the
  // world freed after it.
  OwnedWorld copy;
  // An 8-bit map 5 pixels wide with 5 bytes to a row falls short of whole words and is copied. The
  // copy keeps the same bounds, so the coordinates below hold for either map.
  if (isOnScreen(*pixels) ||
      (*pixels)->bytesPerRow() < wordRowBytes(widthOf(bounds), (*pixels)->pixelSize)) {
    ErrorCode error = noError;
    if (!(copy = newWorld(32, bounds, nullptr, error))) return error;
    copyIntoWorld(drawing.image, bounds, copy.get(), bounds, sourceCopy);
    pixels = copy->color.map;
  }
  ImageDescription** made = nullptr;
  if (const ErrorCode error = NewDescriptionForPixMap(pixels, &made)) return error;
  const OwnedRecord<ImageDescription> description(made);
  const LockedPixels locked(**pixels);
  DecompressParams image;
  if (const ErrorCode error = FillDecompressParams(&image, made, locked.map().base,
                                                   (*made)->dataSize, nullptr, nullptr))
    return error;
  // An image begins at 0, 0.
  TransformMatrix matrix = identityMatrix;
  // Makes up for the shift of the source rectangle below. With bounds from 10 and a source from
  // 15, the codec sees 5, this offset makes it 15 again, and the drawing's matrix then acts on the
  // coordinates it was made for.
  offsetMatrix(&matrix, toFixed(bounds.left), toFixed(bounds.top));
  MultiplyMatrices(&drawing.matrix, &matrix);
  return drawCompressed({drawing.port, &image, offset(drawing.source, -bounds.left, -bounds.top),
                         matrix, drawing.mode, drawing.accuracy, drawing.mask, drawing.matte,
                         drawing.matteRect, drawing.bits, drawing.bitsArePorts},
                        image);
}

// Draws or, with a picture open, records through the bits procedure. A port without color gets the
// mapped rectangle whatever the matrix is.
ErrorCode drawPixels(const ImageDrawing& drawing) {
  if (!drawing.isSimple() && drawing.port.isColor()) return drawAsUncompressedImage(drawing);
  const Rectangle to = drawing.destination();
  // A bits procedure takes no matte, so the matte becomes a region that stands in for the mask.
  // The mask goes into making it, as the call below has room for one region.
  const auto shown = drawing.matte ? regionOfMatte(drawing.matte, drawing.matteRect,
                                                   drawing.matteRect, to, drawing.mask)
                                   : nullptr;
  // The procedure has no result, so the error is cleared first; what is found afterwards then
  // belongs to this call.
  setDrawingError(noError);
  drawing.bits(drawing.image, &drawing.source, &to, drawing.mode,
               shown ? shown.get() : drawing.mask);
  return drawingError();
}

// The world has rect as its bounds, so the matte rectangle stays valid for the decoded pixels. A
// failed decoding still returns the world: callers must test error, not the pointer.
OwnedWorld decodeMatte(const DecompressParams& matte, const Rectangle& rect, ErrorCode& error) {
  const auto colors = colorsOf(matte.description);
  OwnedWorld world =
      newWorld(static_cast<FourCharacterCode>(bitsOfDepth(matte.depth)), rect, colors.get(), error);
  if (!world) return nullptr;
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(world.get(), nullptr);
  error =
      DrawImageThroughCodec(matte.base, matte.description, world->color.map, &rect, nullptr,
                            sourceCopy, nullptr, nullptr, nullptr, highQuality, CodecChoiceFastest,
                            matte.dataSize, &matte.dataLoading, nullptr, nullptr);
  return world;
}

ErrorCode draw(ImageDrawing drawing, bool asBitmaps) {
  OwnedWorld decodedMatte;
  if (const DecompressParams* matte = asCompressed(drawing.matte)) {
    ErrorCode error = noError;
    decodedMatte = decodeMatte(*matte, drawing.matteRect, error);
    if (error != noError) return error;
    drawing.matte = &decodedMatte->bitmap;
  }
  // Must come before bits is replaced below, or convertToBitmap would find itself as the procedure
  // to call.
  const ScopedValue saved(savedBitsProc, {drawing.bits, &drawing.port});
  if (asBitmaps) {
    drawing.bits = convertToBitmap;
    drawing.bitsArePorts = true;
    // A plain copy is asked to dither, since its colors have to come down to one bit. Other modes
    // stay as they are.
    if (drawing.mode == sourceCopy) drawing.mode = ditherCopy;
  }
  const DecompressParams* compressed = asCompressed(drawing.image);
  return compressed ? drawCompressed(drawing, *compressed) : drawPixels(drawing);
}

// Reached with a picture open and no special bits procedure. Compressed data is stored as it is;
// pixels under a simple matrix and without a matte need no opcode of their own, as the bits
// procedure records them.
ErrorCode record(const ImageDrawing& drawing) {
  if (const DecompressParams* image = asCompressed(drawing.image))
    return RecordCompressedImageOpcode(image->description, drawing.accuracy, drawing.mode,
                                       &drawing.source, &drawing.matrix, drawing.mask,
                                       drawing.matte, &drawing.matteRect, image->base,
                                       image->dataSize, &image->dataLoading);
  if (drawing.isSimple() && !drawing.matte) return drawPixels(drawing);
  return RecordMatrixPixMapOpcode(drawing.image, drawing.mode, &drawing.source, &drawing.matrix,
                                  drawing.mask, drawing.matte, &drawing.matteRect, 0, drawing.bits);
}

ErrorCode drawOrRecord(ImageDrawing drawing, std::int16_t flags) {
  const DrawingPort& port = drawing.port;
  if ((flags & honorBitsProc) && port.procedures && port.procedures->bits) {
    drawing.bits = port.procedures->bits;
    // Set for a custom procedure, or for the standard one if the caller insists. It rules out both
    // the shortcut for recording and the one for a hidden pen, so the procedure is still called.
    drawing.bitsArePorts = drawing.bits != DefaultBitsProc || (flags & honorStandardBitsProc);
  }
  if (recordChangedPortState()) {
    // A picture of version 1 holds bitmaps, so even compressed images are decoded and dithered for
    // it.
    if (openRecorder()->version == pictureVersion1) return draw(drawing, true);
    if (!drawing.bitsArePorts) return record(drawing);
  } else if (port.penVisibility < 0 && !drawing.bitsArePorts) {
    return noError;
  }
  return draw(drawing, !port.isColor() && (drawing.bitsArePorts || !isOnScreen(&port.bitmap)));
}

ErrorCode drawImageProc(const BitmapRecord* image, const Rectangle* source,
                        const TransformMatrix* matrix, std::int16_t mode, ScanRegion** mask,
                        const BitmapRecord* matte, const Rectangle* givenMatteRect,
                        std::int16_t flags) {
  // An error from before the call stays in drawingError(), while the return value tells of this
  // call alone.
  const ErrorCode earlier = drawingError();
  ErrorCode error = parameterError;
  if (DrawingPort* port = currentPort(); port && image && source) {
    const CurrentPortScope scope;
    const Rectangle matteRect = !matte           ? Rectangle{}
                                : givenMatteRect ? *givenMatteRect
                                                 : resolvePortBitmap(matte)->bounds;
    // The mode carries the accuracy as one extra bit. It is split off here, because the codecs and
    // bits procedures expect a bare transfer mode.
    error = drawOrRecord({*port, image, *source, matrix ? *matrix : identityMatrix,
                          static_cast<std::int16_t>(mode & ~normalAccuracyMode),
                          mode & normalAccuracyMode ? normalQuality : highQuality, mask,
                          isEmpty(matteRect) ? nullptr : matte, matteRect},
                         flags);
  }
  setDrawingError(earlier != noError ? earlier : error);
  return error;
}

constexpr Implementation operations[] = {
    implements<DrawImageProc, drawImageProc>(),
    implements<ConvertingBitsProc, convertingBitsProc>(),
};
const OperationList imageProcedureOperations{operations};

}  // namespace
}  // namespace lumenfold
