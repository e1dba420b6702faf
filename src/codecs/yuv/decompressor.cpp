/*
 * Draws component video either frame by frame or row by row. A preflight settles the mode and, for
 * whole frames, a plan with sampling steps, format and table; every band then relies on it, so a
 * preflight has to come first. Each band passes through prepareBand, which checks the request and
 * refreshes the colour index tables. In block mode the plan is copied into a record together with
 * the band's source, and that record is queued, or drawn at once if the request has procedures to
 * call. In line mode the rows are loaded and drawn one after the other.
 */
#include "codecs/yuv/decompressor.h"

#include <lumenfold/image_descriptions.h>
#include <lumenfold/transfers.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_formats.h"
#include "frame/math/fixed_math.h"
#include "storage/byte_order.h"

namespace lumenfold::yuv {
namespace {

constexpr std::uint32_t lineCapabilities = codecCan::mapColors | codecCan::workAsynchronously |
                                           codecCan::schedule | codecCan::accessScreen;
constexpr std::uint32_t blockCapabilities =
    lineCapabilities | codecCan::scale | codecCan::decodePart | codecFlag::temporal;
constexpr std::uint32_t clipsByRectangle =
    codecCan::clipByRegion | 0x80;  // nobody reads the second

// The least sizes that the loops can index. YuvLineDither8 drops one bit of a 15-bit colour, which
// leaves 2^14 words; the offsets are 64 by 64 bytes, four to a word.
constexpr std::size_t inverseTableWords = 1 << 14, offsetMatrixWords = 64 * 64 / 4;

std::uint32_t seedOf(const PixelMap& map) { return map.colorTable ? (*map.colorTable)->seed : 0; }

// The exponent in 16.16, stored big-endian. A missing extension, or one shorter than four bytes,
// counts as 1.0.
FixedPoint gammaOf(ImageDescription** description) {
  const std::vector<std::uint8_t> bytes = extensionBytesOf(description, "gama"_4cc);
  return bytes.size() >= 4 ? BigEndianReader(bytes).i32() : fixedOne;
}

// Formats with a loop of their own are drawn directly. For other maps the answer is a format to be
// converted from: grey for 1-bit maps and the standard grey tables, otherwise bgra, unless an
// 8-bit map is to be dithered below high quality.
FourCharacterCode blockFormatFor(const CodecDecompressParams& request) {
  using namespace pixelFormat;
  const PixelMap& map = request.destinationPixMap;
  for (const FourCharacterCode own : {16u, 32u, abgr, bgra, rgba, little555, little565})
    if (own == formatOf(map)) return own;
  const std::uint32_t seed = map.pixelSize <= 8 ? seedOf(map) : 0;
  if (map.pixelSize == 1 || seed == grey2 || seed == grey4 || seed == grey8) return grey8;
  const bool dithersItself =
      map.pixelSize == 8 && request.accuracy < highQuality && request.transferMode == ditherCopy;
  return dithersItself ? 8 : bgra;  // sixteen bits come dithered
}

/// `margin` keeps the second samples of a scaled image within it; `skipped` pixels are clipped off.
SampleAxis axisOf(FixedPoint scale, std::int16_t size, FixedPoint margin, int edge, int farEdge,
                  int skipped) {
  constexpr FixedPoint nearlyHalf = 0x7000;
  // A mirrored axis starts just inside the far edge: for 320 that is 320 * 65536 - 1, whose whole
  // part is 319.
  SampleAxis axis{scale > 0 ? std::int64_t{edge} * fixedOne : std::int64_t{farEdge} * fixedOne - 1,
                  scale};
  // Unscaled axes keep a step of exactly one pixel. For others the step shrinks a little, so that
  // a sample's neighbour exists: 240 rows at scale 2 with a margin of 1 step by 239/240/2, about
  // 0.498. The last of 480 output rows then falls near 238.94, and its second sample is row 239,
  // the last one.
  if (magnitude(scale) != fixedOne) {
    axis.step =
        divideFixed(divideFixed(wrappingSubtract(toFixed(size), margin), toFixed(size)), scale);
    axis.start += scale > 0 ? nearlyHalf : -nearlyHalf;
  }
  axis.start = axis.at(skipped);
  return axis;
}

/// For the current device, whose inverse table gets the finest resolution. Empty without memory.
Table deviceDitherTable(double gamma) {
  // Falls back to four bits if five can't be had. The resolution is compared as well, because the
  // device may still have a table of another one.
  for (const std::int16_t resolution : {5, 4}) {
    BuildInverseTable(nullptr, nullptr, resolution);
    GraphicsDevice** device = currentDevice();
    InverseColorTable** inverse = (*device)->inverseTable;
    if (GetDrawingError() == noError && inverse && (*inverse)->resolution == resolution)
      return BuildYuvDitherTable(gamma, **inverse, entriesOf(mapOf(device).colorTable));
  }
  return {};
}

YuvTableCache::Held acquireTable(YuvTableCache& cache, FourCharacterCode format, FixedPoint gamma,
                                 const PixelMap& destination) {
  // The key keeps eight of the sixteen fraction bits, and the power is derived from the key, so
  // that equal keys mean equal tables. A gamma of 1.8 gives key 460 and power 1.796875.
  const std::int32_t key = gamma >> 8;
  const double power = key / 256.0;
  if (format == 8) {
    // A dither table holds indices into the destination's colours, so their seed is part of the
    // key.
    return cache.acquire({TableKind::dither, key, seedOf(destination)},
                         [&] { return deviceDitherTable(power); });
  }
  if (format == pixelFormat::grey8)
    return cache.acquire({TableKind::invertedGamma, key},
                         [&] { return invertedGammaTable(power); });
  return cache.acquire({TableKind::gamma, key}, [&] { return gammaTable(power); });
}

/// Pixels from a point of a map on, and which of them the map has.
struct Placement {
  std::uint8_t* first = nullptr;
  Span columns, rows;

  Placement(const PixelMap& map, int left, int top) {
    if (!map.base) return;
    columns = {map.bounds.left - left, map.bounds.right - left};
    rows = {map.bounds.top - top, map.bounds.bottom - top};
    // The point may lie outside the map, so this address can too; users must stay within the two
    // spans. With bounds.left 10 and left 30 in 32 bits, columns start at -20 and `first` is 80
    // bytes past the base.
    first = map.base -
            (std::ptrdiff_t{rows.first} * map.bytesPerRow() + columns.first * (map.pixelSize / 8));
  }
};

// Such procedures have to be called while the request is being served, so these bands don't go
// through the queue.
bool isInterrupted(const CodecDecompressParams& request) {
  return request.dataLoadingProc.procedure || request.progressProc.procedure;
}

/// A row that the procedure's buffer can't hold would be read beyond it.
ErrorCode loadRow(CodecDecompressParams& request) {
  const int size = rowBytesOf((*request.description)->width);
  if (request.dataLoadingProc.procedure && request.bufferSize > 0 && request.bufferSize < size)
    return codecLoadingError;
  return loadData(request.dataLoadingProc, request.data, size);
}

}  // namespace

void YuvFrameRecord::draw(const PixelMap& destination) {
  const Placement place(destination, destinationRect.left + left, destinationRect.top + top);
  // A queued frame meets its destination only now, so the pixel size is compared again with the
  // format that the plan chose.
  if (!place.first || destination.pixelSize != bitsPerPixel(blit.format)) return;
  if (blit.source.width <= 0 || blit.source.height <= 0) return;
  blit.destination = place.first;
  blit.rowBytes = destination.bytesPerRow();
  // The spans limit drawing to what both the map and the output contain, without moving the
  // sampling, which still counts from the output's corner.
  blit.drawnColumns = place.columns & Span{0, blit.width};
  blit.drawnRows = place.rows & Span{0, height};
  blit.table = table->data();
  if (ditherOffsets)
    blit.offsetMatrix = reinterpret_cast<const std::int8_t*>(ditherOffsets->data());
  YuvConvertFrame(blit);
}

// ---- Preflight ---------------------------------------------------------------------------------

std::int32_t Decompressor::preflight(CodecDecompressParams* request) {
  lineMode_ = request->dataLoadingProc.procedure != nullptr;
  if (lineMode_) {
    prepareLines(*request);
  } else if (const ErrorCode error = prepareBlocks(*request)) {
    return error;
  }
  // Reached only if the preflight has succeeded; after an error the queue keeps its former
  // sequence.
  queue_.setSequence(request->sequence);
  return noError;
}

ErrorCode Decompressor::prepareBlocks(CodecDecompressParams& request) {
  const ImageDescription image = **request.description;
  if (image.depth != 0 && image.depth != 16 && image.depth != 24) return codecDepthError;
  request.wantedFormats = wantedFormats_.handle();
  if (!request.wantedFormats) return memoryFullError;
  const FourCharacterCode format = blockFormatFor(request);
  (*request.wantedFormats)[0] = format;

  const auto clip = reinterpret_cast<ScanRegion**>(request.maskBits);
  // Only a region that is a plain rectangle is handled here, by drawing its box alone. For any
  // other the clipping flags stay unset and the whole destination is drawn.
  const bool clips = clip && (*clip)->size == rectangularRegionSize;
  const TransformMatrix& matrix = request.matrix ? *request.matrix : identityMatrix;
  const FixedPoint across = matrix.m[0][0], down = matrix.m[1][1];
  const bool mirrors = request.matrixClass < linearKind && (across < 0 || down < 0);
  *request.capabilities = {.capabilityFlags = blockCapabilities | (clips ? clipsByRectangle : 0) |
                                              (mirrors ? codecCan::transform : 0),
                           .bandMinimum = image.height,
                           .bandIncrement = image.height};

  const Rectangle &from = request.sourceRect, &to = request.destinationRect;
  const Rectangle output = clips ? (*clip)->box : to;
  // With the destination's left at 100 and the clip's at 120, `left` is 20, and axisOf starts the
  // columns 20 steps in, so that clipping doesn't shift the picture.
  plan_ = {.height = heightOf(output), .left = output.left - to.left, .top = output.top - to.top};
  plan_.blit = {
      .columns = axisOf(across, image.width, 3 * fixedOne / 2, from.left, from.right, plan_.left),
      .rows = axisOf(down, image.height, fixedOne, from.top, from.bottom, plan_.top),
      .format = format,
      .width = widthOf(output)};
  plan_.table =
      acquireTable(tableCache(), format, gammaOf(request.description), request.destinationPixMap);
  return plan_.table ? noError : memoryFullError;
}

void Decompressor::prepareLines(const CodecDecompressParams& request) {
  const PixelMap& map = request.destinationPixMap;
  std::int16_t wanted = 32;
  if (isGrey8(map)) {
    // Grey and dithered rows have loops of their own; everything else is asked for in 32 bits.
    // Dithering needs a matrix that at most translates, since the line loops don't scale.
    wanted = pixelFormat::grey8;
  } else if (map.pixelSize == 8 && request.matrixClass <= translateKind &&
             request.transferMode == ditherCopy && request.accuracy <= normalQuality) {
    wanted = 8;
  }
  *request.capabilities = {
      .capabilityFlags = lineCapabilities,
      .wantedPixelSize = wanted,
      .extendWidth = static_cast<std::int16_t>((*request.description)->width & 1),
      .bandMinimum = 1,
      .bandIncrement = 1};
  lineGamma_ = lineGammaTable(gammaOf(request.description) / double{fixedOne});
}

// ---- Bands -------------------------------------------------------------------------------------

std::int32_t Decompressor::decompressBand(CodecDecompressParams* request) {
  tellProgress(request->progressProc, progressOpen);
  const bool onScreen = request->conditionFlags & codecCondition::codecAccessesScreen;
  ErrorCode result = prepareBand(*request);
  // Once queued, the band belongs to the queue, and a second report from here would be wrong. If
  // queueing fails, control goes on to the common end, which reports the error.
  if (result == noError && !lineMode_ && !isInterrupted(*request)) {
    result = queueFrame(*request);
    if (result == noError) return noError;  // the queue reports it
  } else if (result == noError) {
    if (onScreen) CodecScreenBitsService(queue_.sequence());
    result = lineMode_ ? drawLines(*request) : drawFrame(*request);
  }
  tellProgress(request->progressProc, progressClose);
  queue_.report(*request, result,
                completionFlag::finished | (onScreen ? 0 : completionFlag::passedUp));
  return result;
}

/// Checks the request, and moves its data on to the band's first row.
ErrorCode Decompressor::prepareBand(CodecDecompressParams& request) {
  using namespace codecCondition;
  const PixelMap& map = request.destinationPixMap;
  if (map.pixelSize == 8 && !isGrey8(map)) {
    // The index tables follow the destination's colours, so they are renewed when the flags tell
    // of a change, and also if there are none yet.
    if (request.conditionFlags & (firstFrame | newFormat | newColors | newDestination) ||
        inverseTable_.size() == 0) {
      if (const ErrorCode error = inverseTable_.update(nullptr)) return error;
      if (const ErrorCode error = ditheringTable_.update(nullptr, ditheringIndexTable))
        return error;
    }
    if (lineMode_ && inverseTable_.size() < inverseTableWords) return codecError;
  }
  // In block mode this also catches a band without a successful preflight, whose plan has no
  // table.
  const bool fits = lineMode_ ? map.pixelSize == 8 || map.pixelSize == 32
                              : plan_.table && map.pixelSize == bitsPerPixel(plan_.blit.format);
  const bool needsOffsets = !lineMode_ && plan_.blit.format == 8;
  if (!fits || (needsOffsets && ditheringTable_.size() < offsetMatrixWords)) return codecError;

  const ImageDescription image = **request.description;
  if (image.width < 0 || request.startLine < 0 || request.startLine > image.height)
    return badCodecDataError;
  // In a first band the data starts at row 0 of the image, in later ones at startLine. With height
  // 240 and startLine 100, a first band needs 240 rows and skips 100, while a later one needs 140.
  const int skipped = request.conditionFlags & firstBand ? request.startLine : 0;
  const int rows = skipped + image.height - request.startLine;
  dataEnd_.note(request);
  if (!request.data && !request.dataLoadingProc.procedure) return badCodecDataError;
  // Has to precede the loop below, which already moves through the data.
  if (!dataEnd_.holds(request.data, imageSizeOf(image.width, rows))) return badCodecDataError;
  // Skipped rows are loaded too, because a loading procedure delivers the data in order.
  for (int row = 0; row < skipped; ++row, request.data += rowBytesOf(image.width))
    if (const ErrorCode error = loadRow(request)) return error;
  return noError;
}

// Takes the address of the data, not a copy, so the data has to stay in place until the frame is
// drawn. The source starts at startLine and is shorter by as many rows.
YuvFrameRecord Decompressor::frameOf(const CodecDecompressParams& request) const {
  const ImageDescription& image = **request.description;
  YuvFrameRecord frame = plan_;
  frame.blit.source = {request.data, image.width, image.height - request.startLine};
  frame.destinationRect = request.destinationRect;
  frame.ditherOffsets = ditheringTable_.words();
  return frame;
}

ErrorCode Decompressor::queueFrame(const CodecDecompressParams& request) {
  const std::optional slot = queue_.reserve(request.frameTime);
  if (!slot) return frameQueueError;
  // The record must be complete before submit, after which another thread may draw it.
  frames_[*slot] = frameOf(request);
  return queue_.submit(*slot, request, request.frameTime);
}

ErrorCode Decompressor::drawBand(int slot, const PixelMap* destination) {
  frames_[slot].draw(*destination);
  // Emptying the record gives up its hold on the table, so that the cache can reuse that slot.
  frames_[slot] = {};
  return noError;
}

/// A data-loading procedure that the preflight didn't see gets asked for every row beforehand.
ErrorCode Decompressor::drawFrame(CodecDecompressParams& request) {
  YuvFrameRecord frame = frameOf(request);
  StoredImage& source = frame.blit.source;
  std::vector<std::uint8_t> loaded;
  for (int row = 0; request.dataLoadingProc.procedure && row < source.height; ++row) {
    if (const ErrorCode error = loadRow(request)) return error;
    loaded.insert(loaded.end(), request.data, request.data + rowBytesOf(source.width));
    request.data += rowBytesOf(source.width);
    // Set again after each row, since the vector may have moved as it grew.
    source.data = loaded.data();
  }
  frame.draw(request.destinationPixMap);
  tellProgress(request.progressProc, progressUpdate, fixedOne);
  return noError;
}

ErrorCode Decompressor::drawLines(CodecDecompressParams& request) {
  const ImageDescription image = **request.description;
  const PixelMap& map = request.destinationPixMap;
  const Rectangle& to = request.destinationRect;
  const LineLoop loop = map.pixelSize == 32 ? YuvLine32
                        : isGrey8(map)      ? YuvLineGrey8
                                            : YuvLineDither8;
  // Held until the loop ends, because `tables` has only a bare pointer to the words.
  const HeldIndexTable::Words inverse = inverseTable_.words();
  const LineTables tables{lineGamma_.data(), inverse ? inverse->data() : nullptr};
  const Placement place(map, to.left, to.top);
  const Span columns = place.columns & Span{0, std::min(evenWidth(image.width), widthOf(to))};
  // A stopLine before startLine gives no rows, one past the image is cut to its height. The clamp
  // needs startLine <= height, which prepareBand has checked.
  const int rows =
      std::clamp<int>(request.stopLine, request.startLine, image.height) - request.startLine;
  for (int row = 0; row < rows; ++row) {
    if (const ErrorCode error = loadRow(request)) return error;
    // Rows outside the map are still loaded and stepped over, or the following rows would be drawn
    // from the wrong data.
    if (row >= place.rows.first && row < place.rows.end)
      loop(request.data, columns, place.first + std::ptrdiff_t{row} * map.bytesPerRow(), tables);
    request.data += rowBytesOf(image.width);
    if (const ErrorCode error =
            tellProgress(request.progressProc, progressUpdate, divideFixed(row, rows)))
      return error;
  }
  return noError;
}

}  // namespace lumenfold::yuv
