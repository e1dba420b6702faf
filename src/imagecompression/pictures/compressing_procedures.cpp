// The procedures of the port that rewrites a picture.

#include <lumenfold/shapes.h>

#include <optional>

#include "drawing/colors/colors.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/compression/compression.h"
#include "imagecompression/data_window.h"
#include "imagecompression/files.h"
#include "imagecompression/pictures/recompression.h"
#include "imagecompression/registry/codec_choice.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// Runs a step of the walk, unless an earlier one has failed. A failure ends the play.
template <typename Step>
ErrorCode runStep(Step step) {
  // With no recompression under way there is no state to hold an error, so the step isn't run and
  // the caller gets parameterError.
  if (!recompressing) return parameterError;
  PictureCompressionState& state = *recompressing;
  if (state.error == noError) {
    // A pending abort counts as the failure of this step, which is then not run. While a step does
    // run, pictureFilePutProc may leave a write error in the state; that earlier error is kept and
    // the step's own result is dropped.
    const ErrorCode error = imageManager.aborting ? codecCancelledError : step(state);
    if (state.error == noError) state.error = error;
  }
  // The failure goes to the abort flag and to the drawing error as well, for code that asks one of
  // these and not the state. While the walk is well, this sets the drawing error to noError.
  if (state.error != noError) imageManager.aborting = true;
  setDrawingError(state.error);
  return state.error;
}

// Estimates progress by taking the images before this one to be as high as it is. With a height of
// 400 in the state, a third image of 100 rows gives 2 * 100 / 400, half of fixedOne. The first
// image reports 0, because the count grows after its use. The clamp stops at almostDone, since
// many images side by side or on top of each other can add up to more rows than the picture has.
ErrorCode reportImage(PictureCompressionState& state, const Rectangle& source) {
  const std::int64_t rows = std::int64_t{heightOf(source)} * state.imagesSeen++;
  return state.report(static_cast<FixedPoint>(
      std::clamp<std::int64_t>(rows * fixedOne / state.height, 0, state.almostDone)));
}

// ---- Where compressed data waits ---------------------------------------------------------------

/// In memory if there is room, else in a file beside the destination.
class CompressedData {
 public:
  // Tries for a block of the largest size first, which needs no flushing. Failing that, the
  // scratch block of the state takes the data in pieces, which a dry run throws away and a real
  // run writes to a temporary file. Without a destination file there is no place for that file,
  // hence memoryFullError.
  ErrorCode prepare(const PictureCompressionState& state, std::int32_t largestSize) {
    if ((whole_ = newBlock(largestSize))) {
      block = whole_.get();
      size = largestSize;
      return noError;
    }
    block = state.scratch.get();
    size = DataWindow::usualSize;
    if (state.dryRun) {
      flush = {DiscardUnloadProc, 0};
      return noError;
    }
    if (state.file == 0) return memoryFullError;
    // The record starts as a full block with nothing unread; readBack sets the unread count once
    // the file's length is known. Both procedures get the record's address, so this object must
    // stay where it is while they are in use.
    record_ = {file_.emplace(state.file).reference(), block, block + size, size, 0};
    flush = {TempFileUnloadProc, toWord(&record_)};
    // A negative file reference is an error code and passes through min; a positive one becomes
    // noError.
    return std::min(record_.file, noError);
  }

  // Makes block and size describe the finished data. In memory, the description's size replaces
  // the largest size unless it is 0. From a file, the file's length is written into the
  // description, and the block is filled with the beginning of the data.
  ErrorCode readBack(ImageDescription** description) {
    if (whole_) {
      if ((*description)->dataSize != 0) size = (*description)->dataSize;
      return noError;
    }
    std::int32_t length = 0;
    if (const ErrorCode error = GetFileLength(record_.file, &length)) return error;
    // An empty file means that no compressed byte arrived, so there is no image to draw.
    if (length == 0) return memoryFullError;
    (*description)->dataSize = length;
    size = std::min(size, length);
    record_.unread = length - size;
    // If bytes are left unread, the file is longer than the block, size was not reduced, and the
    // end that prepare put in the record still holds. A shorter file fits whole and gets no
    // loading procedure.
    if (record_.unread > 0) loading = {TempFileLoadProc, toWord(&record_)};
    return readFileAt(record_.file, 0, {block, static_cast<std::size_t>(size)});
  }

  std::uint8_t* block = nullptr;
  std::int32_t size = 0;
  FlushProcRecord flush{};
  DataLoadingProcRecord loading{};

 private:
  // Null when the data goes through the scratch block; readBack tells the two cases apart by this.
  OwnedBlock whole_;
  std::optional<TemporaryFile> file_;
  TemporaryFileRecord record_{};
};

// ---- Pixels become an image --------------------------------------------------------------------

struct PixelsToCompress {
  PixelMap map{};
  Rectangle rect;
  std::int16_t depth = 0;
  // Stays null for depths above 8. Otherwise it borrows the table of the state or of the map, so
  // it must not be disposed of through this field.
  ColorLookupTable** colors = nullptr;
  // Owns the table that describePixels makes for a plain bitmap. The map, and perhaps colors,
  // point to it, so it has to live until compression is over.
  OwnedRecord<ColorLookupTable> blackAndWhite;
};

// A pixel map keeps its own table, which stays the caller's. A bitmap has none, so it gets the
// table for 1 bit, owned by out.
ErrorCode describePixels(const BitmapRecord& given, PixelsToCompress& out) {
  out.map = asPixelMap(given);
  if (isPixelMap(given)) return noError;
  out.blackAndWhite.reset(out.map.colorTable = GetColorTableResource(1));
  return out.blackAndWhite ? noError : memoryFullError;
}

/// A copy is tinted by the port's colours, but the image that it becomes isn't.
void takeTint(PictureCompressionState& state, std::int16_t mode) {
  // Modes other than a copy get black on white here, which leaves the pixels as they are. The mode
  // itself is applied when recordCompressed draws the finished image.
  const DrawingPort& port = *currentPort();
  const bool tints = isCopyMode(mode);
  state.foreground = tints ? port.foregroundColor : blackRGB;
  state.background = tints ? port.backgroundColor : whiteRGB;
}

// A depth in the state wins over the pixels' own, and a table in the state over theirs. The
// pixels' table serves only at the pixels' own depth: 8-bit pixels compressed at 4 bits get no
// table unless the state has one. Tinted pixels count as 32 bits deep, because the tint can make
// colours that their table lacks.
void chooseDepthAndColors(const PictureCompressionState& state, PixelsToCompress& pixels) {
  const auto ownDepth = static_cast<std::int16_t>(state.isTinted() ? 32 : pixels.map.pixelSize);
  std::int16_t depth = state.depth != 0 ? state.depth : ownDepth;
  ColorLookupTable** const colors = state.colors        ? state.colors
                                    : depth == ownDepth ? pixels.map.colorTable
                                                        : nullptr;
  if (depth <= 8 && ColorTableIsGrey(colors)) depth += greyDepthOffset;
  // Only a depth that came from the pixels is fitted to what the codec takes; one set in the state
  // is used as it is, apart from the grey offset.
  pixels.depth = state.depth != 0 ? depth : PickCodecDepth(state.codecInfo.formatFlags, depth);
  if (pixels.depth <= 8) pixels.colors = colors;
}

// Asks the codec for the largest size, finds room for it, then sets up a sequence and compresses
// band by band. The bands are drawn by compressSourceBand, which finds its pixels through the
// state.
ErrorCode compress(PictureCompressionState& state, PixelsToCompress& pixels,
                   ImageDescription** description, CompressedData& data) {
  PixelMap* map = &pixels.map;
  std::int32_t largestSize = 0;
  if (const ErrorCode error = errorOf(CodecGetMaxCompressionSize(
          state.codec, &map, &pixels.rect, pixels.depth, state.quality, &largestSize)))
    return error;
  if (const ErrorCode error = data.prepare(state, largestSize)) return error;
  const TemporarySequence sequence(state.codecType);
  sequence->compresses = true;
  sequence->requestedCodec = state.codec;
  sequence->description = description;
  sequence->depth = pixels.depth;
  sequence->sourceRect = pixels.rect;
  sequence->dataSize = data.size;
  sequence->compression.spatialQuality = state.quality;
  sequence->compression.colorTable = pixels.colors;
  sequence->compression.flushProc = data.flush;
  // compressSourceBand refuses to work without a source, so this must be set before compressBands.
  // It is put back on return, since the map belongs to the caller's frame.
  const ScopedValue<const PixelMap*> source(state.source, map);
  // Gives up the reserve while the codec works. recordCompressed calls takeReserve afterwards,
  // also when compression failed.
  state.reserve = {};
  return compressBands(*sequence,
                       {.source = *map, .data = data.block, .bandSource = CompressSourceBandProc});
}

// Turns one drawing of pixels into one drawing of a compressed image: compress, read back, then
// hand the result to the image procedure. The tint must be taken before the depth is chosen, as a
// tint changes the depth.
ErrorCode recordCompressed(PictureCompressionState& state, const BitmapRecord& source,
                           const Rectangle& from, const Rectangle& to, std::int16_t mode,
                           ScanRegion** mask) {
  constexpr std::int16_t notTheFirstImage = 4;
  PixelsToCompress pixels{.rect = from};
  if (const ErrorCode error = reportImage(state, from)) return error;
  if (const ErrorCode error = describePixels(source, pixels)) return error;
  takeTint(state, mode);
  chooseDepthAndColors(state, pixels);
  const OwnedRecord<ImageDescription> description(newClearedRecord<ImageDescription>());
  if (!description) return memoryFullError;
  // Holds the block that image points into and the record behind its loading procedure, so it must
  // outlive the drawing call at the end.
  CompressedData data;
  const ErrorCode result = compress(state, pixels, description.get(), data);
  state.takeReserve();
  // A dry run goes through compression, and so meets its errors, but draws no image.
  if (result != noError || state.dryRun) return result;
  if (const ErrorCode error = data.readBack(description.get())) return error;
  DecompressParams image;
  if (const ErrorCode error = FillDecompressParams(&image, description.get(), data.block, data.size,
                                                   &data.loading, nullptr))
    return error;
  TransformMatrix matrix = identityMatrix;
  // The image has the size of the source, so scaling is left to the matrix: 100 by 50 pixels drawn
  // into 200 by 100 give a factor of 2 both ways.
  SetMatrixRectToRect(&matrix, &image.bounds, &to);
  return CallImageDrawingProc(&image, &image.bounds, &matrix, mode, mask, nullptr, nullptr,
                              std::exchange(state.firstImage, false) ? 0 : notTheFirstImage);
}

void compressingBitsProc(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                         std::int16_t mode, ScanRegion** mask) {
  // Returning before runStep keeps an empty source from counting as an image in the progress.
  if (isEmpty(*from)) return;
  runStep([&](PictureCompressionState& state) {
    return recordCompressed(state, *resolvePortBitmap(source), *from, *to, mode, mask);
  });
}

// Draws one band of the source for the codec. The drawing error is cleared first, so that the
// result speaks of this band alone. A dry run erases the band instead of drawing the pixels.
ErrorCode compressSourceBand(const Rectangle* from, const Rectangle* to) {
  if (!recompressing || !recompressing->source) return parameterError;
  setDrawingError(noError);
  if (recompressing->dryRun) {
    EraseRectangle(to);
  } else {
    const BlackOnWhiteScope own(*currentPort());
    SetForegroundRGB(&recompressing->foreground);
    SetBackgroundRGB(&recompressing->background);
    // The default procedure is called directly and not through the port, where the compressing
    // procedure could be entered again.
    DefaultBitsProc(recompressing->source, from, to, sourceCopy, nullptr);
  }
  return drawingError();
}

// ---- Images that are there ---------------------------------------------------------------------

/// 0 when the codec takes none.
std::int16_t depthForPixels(std::uint32_t formatFlags, const PixelMap& map) {
  const int size = map.pixelSize;
  // A grey table is known by its seed, which equals the depth plus greyDepthOffset. The table is
  // looked at only up to 8 bits.
  const bool grey =
      size <= 8 && std::cmp_equal(colorSeedOf(map.colorTable), size + greyDepthOffset);
  // The pixels' own depth is tried first, then the others from deep to shallow, so that the least
  // colour is lost. For 8-bit pixels and a codec that takes only 16, the tries are 8, 32 and 16.
  for (const int depth : {grey ? size + greyDepthOffset : size, 32, 16, 8, 4, 2, 1})
    if (const std::int16_t taken = PickCodecDepth(formatFlags, static_cast<std::int16_t>(depth)))
      return taken;
  return 0;
}

/// Drawn pixels have no alpha left to be blended by.
bool staysImage(std::int16_t mode) { return isAlphaMode(mode); }

ErrorCode recompressingImageProc(const BitmapRecord* image, const Rectangle* source,
                                 const TransformMatrix* matrix, std::int16_t mode,
                                 ScanRegion** mask, const BitmapRecord* matte,
                                 const Rectangle* matteRect, std::int16_t flags) {
  return runStep([&](PictureCompressionState& state) {
    // Uncompressed pixels choose a depth if none is set. It is kept in the state, where
    // chooseDepthAndColors takes it as given. Zero stands for no choice there, so a codec that
    // takes no depth at all is an error here.
    if (state.depth == 0 && !asCompressed(image) && isPixelMap(*image)) {
      state.depth =
          depthForPixels(state.codecInfo.formatFlags, *static_cast<const PixelMap*>(image));
      if (state.depth == 0) return parameterError;
    }
    if (const ErrorCode error = reportImage(state, *source)) return error;
    if (staysImage(mode))
      return keepingImageProc(image, source, matrix, mode, mask, matte, matteRect, flags);
    return CallImageDrawingProc(image, source, matrix, mode, mask, matte, matteRect, flags);
  });
}

ErrorCode expandingImageProc(const BitmapRecord* image, const Rectangle* source,
                             const TransformMatrix* matrix, std::int16_t mode, ScanRegion** mask,
                             const BitmapRecord* matte, const Rectangle* matteRect,
                             std::int16_t flags) {
  return runStep([&](PictureCompressionState& state) {
    if (const ErrorCode error = reportImage(state, *source)) return error;
    if (staysImage(mode))
      return keepingImageProc(image, source, matrix, mode, mask, matte, matteRect, flags);
    // Only the answer counts, the mapped copy is dropped: a matrix that doesn't turn the rectangle
    // into another rectangle can't be followed by a bits procedure, which takes just two
    // rectangles.
    if (Rectangle mapped = *source; !MapShortRect(matrix, &mapped, nullptr))
      return codecUnsupportedError;
    return CallImageDrawingProc(image, source, matrix, mode, mask, matte, matteRect,
                                flags | honorBitsProc | honorStandardBitsProc);
  });
}

// ---- Files and blocks --------------------------------------------------------------------------

/// The recorder tells by the picture's size word whether it needs a pad byte.
void pictureFilePutProc(const void* source, std::int16_t count) {
  if (!recompressing || recompressing->error != noError || count <= 0) return;
  PictureCompressionState& state = *recompressing;
  state.error = writeFileHere(
      state.file, {static_cast<const std::uint8_t*>(source), static_cast<std::size_t>(count)});
  state.bytesWritten = wrappingAdd(state.bytesWritten, count);
  // The size word holds the low 16 bits of the count: after 70000 bytes it is 4464. Since 65536 is
  // even, it is odd exactly when the count is.
  if (state.picture) storeBigEndian(*state.picture, static_cast<std::uint16_t>(state.bytesWritten));
}

ErrorCode tempFileUnloadProc(const std::uint8_t* data, std::int32_t count, Word refcon) {
  const FileReference file = fromWord<TemporaryFileRecord*>(refcon)->file;
  // Without data, count is a position in the file from its start, so that a codec can go back and
  // overwrite what it wrote.
  return data ? WriteFileRef(file, &count, data) : SetFilePosition(file, fromStart, count);
}

// Makes count bytes available at *data. If the block already holds that many from there on,
// nothing moves. Otherwise the unused tail goes to the front of the block, *data is set to the
// front, and the file fills the space behind.
ErrorCode tempFileLoadProc(const std::uint8_t** data, std::int32_t count, Word refcon) {
  auto& record = *fromWord<TemporaryFileRecord*>(refcon);
  if (!data) {
    SetFilePosition(record.file, fromStart, count);
    return noError;
  }
  // A pointer equal to validEnd is fine: all was used and nothing is kept.
  if (*data < record.block || *data > record.validEnd) return parameterError;
  const auto kept = static_cast<std::int32_t>(record.validEnd - *data);
  if (count <= kept) return noError;
  CopyBytes(std::exchange(*data, record.block), record.block, kept);
  // With a block of 1000 bytes, 200 kept and 3000 unread, this reads 800 behind the kept ones and
  // leaves 2200 unread.
  std::int32_t more = std::min(record.blockSize - kept, record.unread);
  record.unread -= more;
  return ReadFileRef(record.file, &more, record.block + kept);
}

// Reports success, so in a dry run the codec can fill the scratch block over and over.
ErrorCode discardUnloadProc(const std::uint8_t*, std::int32_t, Word) { return noError; }

ErrorCode boundedBlockUnloadProc(const std::uint8_t* data, std::int32_t count, Word refcon) {
  auto& block = *fromWord<BoundedBlockRecord*>(refcon);
  if (!data || count < 0) return parameterError;
  // Subtracting avoids the overflow that used + count could have. With a limit of 100 and 60 used,
  // 40 more bytes fit and 41 don't. Nothing is copied in part.
  if (count > block.limit - block.used) return memoryFullError;
  CopyBytes(data, block.base + block.used, count);
  block.used += count;
  return noError;
}

// Shows an inner task as a part of an outer one: in a range from 0.25 to 0.75, half done becomes
// 0.5. Messages other than updates are held back, so that the outer progress isn't opened or
// closed by the inner task.
ErrorCode subRangeProgressProc(std::int16_t message, FixedPoint fraction, Word refcon) {
  if (message != progressUpdate) return noError;
  const auto& range = *fromWord<SubRangeRecord*>(refcon);
  return range.outer->procedure(
      message, range.low + multiplyFixed(fraction, range.high - range.low), range.outer->refcon);
}

// Ties the operations, such as the CompressSourceBandProc that compress passes on, to the
// functions above that carry them out.
constexpr Implementation operations[] = {
    implements<CompressingBitsProc, compressingBitsProc>(),
    implements<CompressSourceBandProc, compressSourceBand>(),
    implements<RecompressingImageProc, recompressingImageProc>(),
    implements<ExpandingImageProc, expandingImageProc>(),
    implements<PictureFilePutProc, pictureFilePutProc>(),
    implements<TempFileUnloadProc, tempFileUnloadProc>(),
    implements<TempFileLoadProc, tempFileLoadProc>(),
    implements<DiscardUnloadProc, discardUnloadProc>(),
    implements<BoundedBlockUnloadProc, boundedBlockUnloadProc>(),
    implements<SubRangeProgressProc, subRangeProgressProc>(),
};
const OperationList compressingOperations{operations};

}  // namespace

ErrorCode keepingImageProc(const BitmapRecord* image, const Rectangle* source,
                           const TransformMatrix* matrix, std::int16_t mode, ScanRegion** mask,
                           const BitmapRecord* matte, const Rectangle* matteRect,
                           std::int16_t flags) {
  // A compressed image gets no flags, so the request to go through a bits procedure, which would
  // turn it into pixels, is not passed on.
  return CallImageDrawingProc(image, source, matrix, mode, mask, matte, matteRect,
                              asCompressed(image) ? 0 : flags);
}

}  // namespace lumenfold
