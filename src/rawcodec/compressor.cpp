/*
 * Stores bands of a source pixel map as uncompressed rows in the image's own depth, in the
 * caller's buffer or one row at a time through its flush procedure. compressBand finds or makes
 * the offscreen world, then copyBand makes it current before it builds a RowCopier, which expects
 * that. The copier takes a pixel loop where one fits and TransferBits otherwise. The world is kept
 * from band to band until the buffer, bounds or format differ, or preflight drops it.
 */
#include "rawcodec/compressor.h"

#include <lumenfold/image_descriptions.h>
#include <lumenfold/offscreen.h>

#include "drawing/colors/colors.h"
#include "drawing/ports/ports.h"
#include "frame/math/fixed_math.h"
#include "imagecompression/transfers/transfers.h"
#include "rawcodec/loops/transfer_loop.h"
#include "rawcodec/stored_image.h"

namespace lumenfold::raw {
namespace {

std::int32_t outputRowBytes(const ImageDescription& image) {
  const int bits = bitsPerPixel(static_cast<FourCharacterCode>(image.depth));
  return static_cast<std::int32_t>(storedRowBytes(image.width, bits));
}

// A missing table counts as equal. The first may be the shorter one: two entries match a table of
// four that begins with the same two, but not the other way round, as each index of the first must
// have its colour in the second.
bool haveSameColors(ColorLookupTable** a, ColorLookupTable** b) {
  if (!a || !b) return true;
  const auto first = entriesOf(a), second = entriesOf(b);
  return first.size() <= second.size() &&
         std::equal(first.begin(), first.end(), second.begin(),
                    [](const ColorEntry& x, const ColorEntry& y) { return x.color == y.color; });
}

/// Copies rows of one band. The output's world is current.
class RowCopier {
 public:
  // An empty loop_ is a valid outcome here: copy() then goes through TransferBits with mode_. Of
  // the loops, just that from 32 to 16 bits is asked to dither; the others are asked for a plain
  // copy whatever the quality.
  RowCopier(const CodecCompressParams& request, const PixelMap& output, HeldIndexTable& table)
      : source_(request.sourcePixMap),
        output_(output),
        mode_(request.spatialQuality > normalQuality ? ditherCopy : sourceCopy) {
    // The drawing layer spreads the errors of a dither into indices.
    if (output.format == 8 && mode_ == ditherCopy) return;
    const bool dithers = source_.pixelSize == 32 && output.format == 16;
    loop_ = SelectPixelTransferLoop(
        {.source = formatOf(source_),
         .destination = output.format,
         .needsWindowSystem = needsWindowSystem(source_),
         .mode = dithers ? mode_ : std::int16_t{sourceCopy},
         .translates =
             source_.pixelSize == 8 && !haveSameColors(source_.colorTable, output.colorTable)});
    // The enumerator's value is the number of words that the loop will look up, and zero means no
    // table. A table that comes out smaller would be read past its end, so the loop is given up
    // instead.
    const auto needed = static_cast<std::size_t>(loop_.conversion.lookup);
    if (needed == 0) return;
    table.update(source_.pixelSize == 8 ? source_.colorTable : nullptr);
    if (table.size() < needed) loop_ = {};
    lookup_ = table.words();
  }

  // TransferBits gets its row bytes in a field shared with pixelMapFlag, so they must stay below
  // rowBytesEnd. A loop takes the number by itself and has no such limit.
  bool canRead() const { return loop_ || source_.bytesPerRow() < rowBytesEnd; }

  void copy(int firstRow, int rows, std::uint8_t* to) const {
    clearPadding(rows, to);
    // The base belongs to row 0 of the coordinates, not to bounds.top. With top 10, firstRow 2 and
    // 400 bytes per row, reading starts 4800 bytes behind it.
    std::uint8_t* from =
        source_.base + std::ptrdiff_t{source_.bounds.top + firstRow} * source_.bytesPerRow();
    if (!loop_) return transfer(from, rows, to);
    const Area all{0, 0, rows, output_.bounds.right};
    loop_({.srcBaseAddr = from + source_.bounds.left * (source_.pixelSize / 8),
           .srcRowBytes = source_.bytesPerRow(),
           .readable = all,
           .dstBaseAddr = to,
           .dstRowBytes = output_.bytesPerRow(),
           .width = all.right,
           .height = rows,
           .writable = all,
           .colors = {lookup_ ? lookup_->data() : nullptr}});
  }

 private:
  // Must run before the pixels are copied. The filled length rounds down, so a byte that is partly
  // used is cleared as well: 10 pixels of 1 bit give 10 / 8 = 1, and byte 1, which also holds the
  // last two pixels, is zeroed and then drawn.
  void clearPadding(int rows, std::uint8_t* to) const {
    const int rowBytes = output_.bytesPerRow();
    const int filled = output_.bounds.right * output_.pixelSize / 8;
    for (; rows > 0; --rows, to += rowBytes) std::fill(to + filled, to + rowBytes, 0);
  }

  /// The source's rows are whole: begun further right, the last one would end behind the pixels.
  void transfer(std::uint8_t* from, int rows, std::uint8_t* to) const {
    // Works on copies of both maps, as the base, bounds and colours are changed for this call
    // alone.
    PixelMap source = source_, output = output_;
    output.base = to;
    output.bounds.bottom = static_cast<std::int16_t>(rows);
    const Rectangle part{0, source_.bounds.left, output.bounds.bottom,
                         static_cast<std::int16_t>(source_.bounds.left + output.bounds.right)};
    source.base = from;
    source.rowBytes |= pixelMapFlag;
    // The bounds now start at 0 and reach to the right edge of the part, so the left offset is
    // expressed by the rectangle and not by the base.
    source.bounds = {0, 0, part.bottom, part.right};
    source.storage = output.storage = reachableStorage;
    std::int16_t mode = mode_;
    // Two colours that stay the same are no matter of black and white, nor of a dither.
    if (source.pixelSize == 1 && output.pixelSize == 1 &&
        haveSameColors(source.colorTable, output.colorTable)) {
      source.colorTable = output.colorTable = nullptr;
      mode = sourceCopy;
    }
    TransferBits(&source, &output, &part, &output.bounds, mode, nullptr);
  }

  const PixelMap& source_;
  const PixelMap output_;
  const std::int16_t mode_;
  PixelTransferLoop loop_;
  HeldIndexTable::Words lookup_;
};

}  // namespace

std::int32_t Compressor::preflight(CodecCompressParams* request) {
  dropWorld();  // the image's colours may be others now
  const PixelMap& source = request->sourcePixMap;
  const TransferWish wish{source.pixelSize, 24, needsWindowSystem(source)};
  // An image of 24 bits needs a loop from the source's depth; where there is none, the caller is
  // asked for 32 bits.
  const bool needs32 = (*request->description)->depth == 24 && !SelectPixelTransferLoop(wish);
  CodecCapabilities& answer = *request->capabilities;
  // The flags that the caller passed in are read before the assignment replaces the record, so
  // they survive; members not named here are reset.
  answer = {.capabilityFlags = answer.capabilityFlags | codecCan::startWithinByte,
            .wantedPixelSize = static_cast<std::int16_t>(needs32 ? 32 : source.pixelSize),
            .bandMinimum = 1,
            .bandIncrement = 1};
  return noError;
}

// A request with temporal quality is refused before progress is opened. After that, the closing
// call is made on failure too, and its result is ignored.
std::int32_t Compressor::compressBand(CodecCompressParams* request) {
  if (request->temporalQuality != 0) return parameterError;
  ErrorCode error = tellProgress(request->progressProc, progressOpen);
  if (error == noError) error = makeWorld(*request);
  if (error == noError) error = copyBand(*request);

  const std::int32_t rowBytes = outputRowBytes(**request->description);
  if (error == noError) request->bufferSize = (request->stopLine - request->startLine) * rowBytes;
  tellProgress(request->progressProc, progressClose);
  if (error == noError && request->conditionFlags & codecCondition::lastBand) {
    (*request->description)->dataSize = (*request->description)->height * rowBytes;
    request->similarity = 0;
  }
  return error;
}

// The pointer is cleared as the world goes, so a second call does nothing.
void Compressor::dropWorld() {
  if (world_) DisposeOffscreenWorld(std::exchange(world_, nullptr));
}

ErrorCode Compressor::makeWorld(const CodecCompressParams& request) {
  const ImageDescription image = **request.description;
  const auto format = static_cast<FourCharacterCode>(image.depth);
  const Rectangle bounds{0, 0, image.height, image.width};
  // Colours are not compared, which is why preflight has to drop the world when a new image
  // begins.
  if (world_) {
    const PixelMap& map = **world_->color.map;
    if (pixelAddress(map) == request.data && map.bounds == bounds && map.format == format)
      return noError;
    dropWorld();
  }
  if (!request.data || !isDepth(format)) return parameterError;
  ColorLookupTable** colors = nullptr;
  // Deeper formats have no colour table. For the rest the image's own comes first, then the
  // standard one of its depth.
  if (bitsPerPixel(format) <= 8) {
    GetDescriptionColorTable(request.description, &colors);
    if (!colors) colors = GetColorTableResource(image.depth);
    if (!colors) return memoryFullError;
  }
  const ErrorCode error = NewOffscreenWorldExtended(&world_, format, &bounds, colors, nullptr, 0,
                                                    request.data, outputRowBytes(image));
  if (colors) DisposeColorTable(colors);
  return error;
}

ErrorCode Compressor::copyBand(const CodecCompressParams& request) {
  const PixelMap output = **world_->color.map;
  const std::int32_t rowBytes = output.bytesPerRow();
  const FlushProcRecord& flush = request.flushProc;
  if (request.startLine < 0 || request.stopLine < request.startLine ||
      request.stopLine > output.bounds.bottom || request.sourcePixMap.pixelSize == 0)
    return parameterError;
  // With a flush procedure the buffer is needed for one row at a time, whatever the height of the
  // band.
  if (flush.procedure && request.bufferSize < rowBytes) return codecLoadingError;

  const CurrentPortScope restore;
  SetCurrentPortAndDevice(world_, nullptr);
  const RowCopier copier(request, output, indexTable_);
  if (!copier.canRead()) return parameterError;
  const int rows = request.stopLine - request.startLine;
  // Without a flush procedure the data pointer is the start of the whole image, so the band is
  // placed by its first line. With one, each row is written at the start of the buffer.
  std::uint8_t* to = request.data + (flush.procedure ? 0 : request.startLine * rowBytes);
  // With nobody to call between rows, the band is copied in one go.
  if (!flush.procedure && !request.progressProc.procedure) {
    copier.copy(0, rows, to);
    return noError;
  }
  for (int row = 0; row < rows; ++row) {
    copier.copy(row, 1, to);
    if (flush.procedure && flush.procedure(to, rowBytes, flush.refcon)) return codecLoadingError;
    if (!flush.procedure) to += rowBytes;
    // Tells the share before this row: of four rows, 0, 0.25, 0.5 and 0.75. An error from the
    // procedure ends the band.
    if (const ErrorCode error =
            tellProgress(request.progressProc, progressUpdate, divideFixed(row, rows)))
      return error;
  }
  return noError;
}

}  // namespace lumenfold::raw
