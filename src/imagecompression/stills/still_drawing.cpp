// Drawing one compressed image, through a sequence that lasts for the call.

#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/progress.h"
#include "imagecompression/sequences/sequence.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {
namespace {

// ---- Compressed data in the place of pixels ----------------------------------------------------

constexpr std::uint16_t compressedMarker = 0xFFFF;

// Dresses compressed data as a bitmap record, so it can travel through calls that take pixels. Row
// bytes of nothing but the flag, together with the marker, let readDecompressParams know it again.
// Description and data are borrowed and must outlive the record. A request for the default
// progress procedure is stored as none, so callers who want it resolve it first.
ErrorCode fillDecompressParams(DecompressParams* out, ImageDescription** description,
                               const void* data, std::int32_t size,
                               const DataLoadingProcRecord* loading,
                               const ProgressProcRecord* progress) {
  if (!out || !isImageDescription(description) || !data) return parameterError;
  *out = {
      {static_cast<std::uint8_t*>(const_cast<void*>(data)), pixelMapFlag, imageRectOf(description)},
      compressedMarker,
      description,
      progress && !asksForDefault(progress) ? *progress : ProgressProcRecord{},
      (*description)->depth,
      loading ? *loading : DataLoadingProcRecord{},
      size};
  return noError;
}

/// A pixel map may have the marker too, but then it has row bytes.
ErrorCode readDecompressParams(const BitmapRecord* image, ImageDescription*** description,
                               const std::uint8_t** data, std::int32_t* size,
                               DataLoadingProcRecord* loading, ProgressProcRecord* progress) {
  // This test has to come before the cast: a plain bitmap record ends before the field that holds
  // the marker. Any of the output pointers below may be null.
  if (!image || image->rowBytes != pixelMapFlag) return parameterError;
  const auto& params = *static_cast<const DecompressParams*>(image);
  if (params.marker != compressedMarker) return parameterError;
  if (description) *description = params.description;
  if (data) *data = params.base;
  if (size) *size = params.dataSize;
  if (loading) *loading = params.dataLoading;
  if (progress) *progress = params.progress;
  return noError;
}

// ---- Drawing -----------------------------------------------------------------------------------

RGBTriple colorForMode(const DrawingPort& port, std::int16_t mode) {
  // A transparent mode needs the color to leave out, which is the background; other modes work
  // with the port's operation color. The extras exist in a color port, so this must be given one.
  return isTransparentMode(mode) ? port.backgroundColor : (*port.color.extras)->operationColor;
}

// Sets up a sequence, runs one frame through it and lets it go on return. With a bits procedure
// the codec's pixels take a detour through it instead of going straight to the destination.
ErrorCode drawImageThroughCodec(const void* data, ImageDescription** description,
                                PixelMap** destination, const Rectangle* source,
                                const TransformMatrix* matrix, std::int16_t mode, ScanRegion** mask,
                                PixelMap** matte, const Rectangle* matteRect,
                                std::uint32_t accuracy, CodecChoice codec, std::int32_t bufferSize,
                                const DataLoadingProcRecord* loading,
                                const ProgressProcRecord* givenProgress, BitsProc procedure) {
  if (!isImageDescription(description) || !destination || !source) return parameterError;
  const TemporarySequence sequence;
  // A buffer size of 0 stands for the size in the description.
  const std::int32_t size = bufferSize != 0 ? bufferSize : (*description)->dataSize;
  // A procedure gets the mode with the pixels, which are only to be decoded.
  const std::int16_t ownMode = procedure && !isCopyMode(mode) ? std::int16_t{ditherCopy} : mode;
  if (const ErrorCode error = setUpDecompression(
          *sequence,
          {description, data, size, nullptr, nullptr, source, matrix, ownMode, accuracy, codec}))
    return error;
  // The current port has to be noted here, before SetCurrentPortAndDevice changes it, as the
  // procedure draws into the caller's port.
  sequence->detour = {.procedure = procedure, .port = currentPort(), .mode = mode};
  sequence->opColor = colorForMode(*sequence->port, mode);
  if (matte) SequenceSetMask(sequence.get(), matte, matteRect);
  SequenceSetDataLoadingProc(sequence.get(), loading, size);
  // When the sequence decodes into a port of its own, the walk must run over that port's pixels
  // and not over the caller's map.
  if (sequence->standIn) destination = sequence->port->color.map;

  const CurrentPortScope scope;
  SetCurrentPortAndDevice(sequence->port, sequence->device);
  const ChosenProgress progress(givenProgress);
  const ImageOperation operation{.progress = progress};
  constexpr std::uint32_t withinPort =
      walkFlag::everyDevice | walkFlag::withinPortClip | walkFlag::withinVisibleRegion;
  // The limits to the port's clip and visible region are left out when a procedure takes the
  // pixels, since it does the drawing in the port.
  const ErrorCode error = RunImageOperation(
      &operation, decompressImageMode, sequence.get(), mask, &sequence->destinationRect,
      destination, data,
      walkFlag::deepestDeviceOnly | walkFlag::matchPortColors | (procedure ? 0 : withinPort));
  // Drawing that is clipped away entirely has still succeeded.
  return error == nothingVisibleError ? noError : error;
}

ErrorCode callImageDrawingProc(const BitmapRecord* image, const Rectangle* source,
                               const TransformMatrix* matrix, std::int16_t mode, ScanRegion** mask,
                               const BitmapRecord* matte, const Rectangle* matteRect,
                               std::int16_t flags) {
  // DrawImageProc keeps an earlier error in drawingError(), so without this an old one would hide
  // the outcome of this call.
  setDrawingError(noError);
  return DrawImageProc(image, source, matrix, mode, mask, matte, matteRect, flags);
}

// Packs the compressed image as a bitmap record and sends it through the image procedure, so it
// can be recorded or handed to the port's bits procedure like any other. destination is merely
// checked for null: the drawing goes to the current port, which the caller must have set. The
// codec choice isn't used.
ErrorCode drawWithMatrixAndMatte(const void* data, ImageDescription** description,
                                 PixelMap** destination, const Rectangle* source,
                                 const TransformMatrix* matrix, std::int16_t mode,
                                 ScanRegion** mask, PixelMap** matte, const Rectangle* matteRect,
                                 std::uint32_t accuracy, CodecChoice, std::int32_t bufferSize,
                                 const DataLoadingProcRecord* loading,
                                 const ProgressProcRecord* givenProgress) {
  if (!destination) return parameterError;
  const ChosenProgress progress(givenProgress);
  DecompressParams image;
  if (const ErrorCode error =
          fillDecompressParams(&image, description, data, bufferSize, loading, progress))
    return error;
  // Holds the lock on the matte's pixels until the drawing is done; hence it stands outside the
  // condition.
  std::optional<LockedPixels> mattePixels;
  if (matte) mattePixels.emplace(**matte);
  // The image procedure has no parameter for accuracy, so it shrinks to one bit of the mode.
  // drawImageProc reads it back as normalQuality or highQuality, and finer steps are lost.
  if (accuracy <= normalQuality) mode |= normalAccuracyMode;
  return callImageDrawingProc(&image, source ? source : &image.bounds,
                              matrix ? matrix : &identityMatrix, mode, mask,
                              matte ? &mattePixels->map() : nullptr, matteRect, honorBitsProc);
}

// Builds the matrix that takes the source rectangle to the target. From 100 by 50 to 200 by 100,
// for example, it doubles both ways. Without a source the whole image is used.
ErrorCode drawScaledToRect(const void* data, ImageDescription** description, PixelMap** destination,
                           const Rectangle* source, const Rectangle* to, std::int16_t mode,
                           ScanRegion** mask) {
  // data and destination are left to the called method to check; the description and the target
  // are needed before that.
  if (!isImageDescription(description) || !to) return parameterError;
  const Rectangle from = source ? *source : imageRectOf(description);
  TransformMatrix matrix = identityMatrix;
  SetMatrixRectToRect(&matrix, &from, to);
  return drawWithMatrixAndMatte(data, description, destination, &from, &matrix, mode, mask, nullptr,
                                nullptr, normalQuality, CodecChoiceAny, (*description)->dataSize,
                                nullptr, nullptr);
}

// Leaves the trimming to the image's own codec. The rectangle and the description are passed by
// pointer and handle, so the codec can adjust them to what it kept.
ErrorCode trimCompressedImage(ImageDescription** description, const void* data, std::int32_t size,
                              const DataLoadingProcRecord* loading, void* output,
                              std::int32_t outputSize, const FlushProcRecord* flush,
                              Rectangle* rect, const ProgressProcRecord* givenProgress) {
  if (!isImageDescription(description) || !data || !output || !rect) return parameterError;
  // Trimming is asked of the decompressor, so the image's type must have one installed; otherwise
  // the error from opening it is returned.
  const OpenCodec codec(CodecChoiceAny, (*description)->codecType, decompressorKind);
  if (!codec) return codec.error();
  const ChosenProgress progress(givenProgress);
  return errorOf(CodecTrimImage(codec, description, static_cast<const std::uint8_t*>(data), size,
                                loading, static_cast<std::uint8_t*>(output), outputSize, flush,
                                rect, progress));
}

// Callers reach these methods through the operations named first in each pair, as the image
// procedure does with DrawImageThroughCodec. A changed parameter list has to change there too.
constexpr Implementation operations[] = {
    implements<FillDecompressParams, fillDecompressParams>(),
    implements<ReadDecompressParams, readDecompressParams>(),
    implements<DrawImageThroughCodec, drawImageThroughCodec>(),
    implements<CallImageDrawingProc, callImageDrawingProc>(),
    implements<DrawImageWithMatrixAndMatte, drawWithMatrixAndMatte>(),
    implements<DrawImageScaledToRect, drawScaledToRect>(),
    implements<TrimCompressedImage, trimCompressedImage>(),
};
const OperationList stillDrawingOperations{operations};

}  // namespace
}  // namespace lumenfold
