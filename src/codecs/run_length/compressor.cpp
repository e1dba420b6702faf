/*
 * Codes a frame's pixels, which arrive in one or more bands, either into the request's buffer or
 * through its flush procedure. preflight fixes the shape and height that later calls rely on. The
 * first band opens frame_, each later one takes back the end mark and goes on from there, and the
 * last has endFrame report similarity and size. A frame that comes in one band can instead get a
 * header that names just its coded lines. An image map, if there is one, is written as an atom
 * before the frame.
 */
#include "codecs/run_length/compressor.h"

#include <lumenfold/sample_descriptions.h>

#include "codecs/format_codec.h"

namespace lumenfold::run_length {
namespace {

constexpr int largestHeaders = 24;  // of atom and frame, with the end mark

/// The rows of one band.
struct Rows {
  PixelArea source, previous;  // a key frame has no previous base

  int encode(LineEncoder& encoder, int row, std::uint8_t*& out) const {
    return encoder.encode(source.row(row), previous.base ? previous.row(row) : nullptr, out);
  }
};

// The start line isn't added to any address: row 0 is the first row of both pixel maps, so these
// must begin at the band. With a temporal quality of 0 the previous base stays null.
Rows rowsOf(const CodecCompressParams& request) {
  Rows rows{boundedPixelsOf(request.sourcePixMap)};
  rows.source.height = request.stopLine - request.startLine;
  if (request.temporalQuality != 0) rows.previous = boundedPixelsOf(request.previousPixMap);
  return rows;
}

// Deeper pixels must have exactly one format: a depth of 24 is read from 32-bit pixels, as
// preflight asks for.
bool holdsSourcePixels(const PixelMap& map, int depth) {
  return depth <= 8 ? map.pixelSize == depth : formatOf(map) == (depth == 16 ? 16u : 32u);
}

void storeSizeWord(std::uint8_t* to, std::uint8_t flags, std::int64_t size) {
  storeBigEndian(to, std::uint32_t{flags} << 24 | (static_cast<std::uint32_t>(size) & sizeMask));
}

// The first field is how many bytes a full header has more than a short one; a short header has
// zeros there. The map width is 0 except in an image map.
void storeLineRange(std::uint8_t* frame, int firstLine, int lineCount, int mapWidth) {
  BigEndianWriter out(frame + sizeWordSize, fullHeaderSize - sizeWordSize);
  for (const int field : {fullHeaderSize - shortHeaderSize, firstLine, 0, lineCount, mapWidth})
    out.u16(static_cast<std::uint16_t>(field));
}

/// All but the size word. Lines above the first coded one and below the last are left out. Answers
/// where the frame ends.
std::uint8_t* writeWholeFrame(LineEncoder& encoder, const Rows& rows, std::uint8_t* frame,
                              std::int64_t& unitsCoded, int mapWidth = 0) {
  // Rows go behind a full header, but the end starts behind a short one: if no row is coded, the
  // frame is just that and the end mark.
  std::uint8_t *out = frame + fullHeaderSize, *end = frame + shortHeaderSize;
  std::fill_n(frame, shortHeaderSize, 0);
  // If only rows 3 and 5 of ten are coded, rows 0 to 2 are each overwritten and firstLine reaches
  // 3. Row 5 then stores a range of 3 lines, which includes the bytes of row 4. What rows 6 to 9
  // write lies behind the end and is dropped.
  for (int row = 0, firstLine = 0; row < rows.source.height; ++row) {
    if (const int coded = rows.encode(encoder, row, out)) {
      unitsCoded += coded;
      storeLineRange(frame, firstLine, row + 1 - firstLine, mapWidth);
      end = out;
    } else if (row == firstLine) {
      out = frame + fullHeaderSize;
      ++firstLine;
    }
  }
  encoder.writeEndMark(end);
  return end;
}

const SecondarySource* findImageMap(const SecondarySource* source) {
  for (; source; source = source->nextSource)
    if (source->sourceType == imageMapType && source->sourceDescription) return source;
  return nullptr;
}

/// Answers the atom's size: 0 for a map that isn't 8-bit pixels as they lie.
std::int64_t writeImageMap(const SecondarySource& map, std::uint8_t* atom) {
  const ImageDescription image = **map.sourceDescription;
  if (image.codecType != rawCodecType || image.depth != 8 || !map.sourceData) return 0;
  // The height is tested before it divides. For 320 by 240 pixels, 76800 bytes give rows of 320
  // and pass; 76799 give 319 and are refused.
  if (image.width <= 0 || image.height <= 0 || map.sourceDataSize / image.height < image.width)
    return 0;
  LineEncoder encoder({8, image.width}, {}, false);
  const Rows rows{{const_cast<std::uint8_t*>(map.sourceData), map.sourceDataSize / image.height,
                   image.width, image.height}};
  // Counted apart, so that the map doesn't affect the frame's similarity.
  std::int64_t units = 0;
  std::uint8_t* frame = atom + atomHeaderSize;
  const std::uint8_t* end = writeWholeFrame(encoder, rows, frame, units, image.width);
  storeSizeWord(frame, keyFrameFlag, end - frame);
  storeSizeWord(atom, atomFlag, end - atom);
  storeBigEndian(atom + sizeWordSize, imageMapType);
  return end - atom;
}

/// Hands the start of the request's buffer to its flush procedure, or makes that go elsewhere.
struct Flusher {
  // Needs a flush procedure; callers find out first whether there is one. Null data means that the
  // count is a position, measured from the start of the frame.
  const CodecCompressParams& request;

  bool takes(std::int64_t count) const { return call(request.data, count); }
  bool goesTo(std::int64_t position) const { return call(nullptr, position); }
  bool call(const std::uint8_t* data, std::int64_t count) const {
    const FlushProcRecord& flush = request.flushProc;
    return flush.procedure(data, static_cast<std::int32_t>(count), flush.refcon) == noError;
  }
};

}  // namespace

std::int64_t largestFrameSize(const RowShape& shape, int height, const SecondarySource* sources) {
  std::int64_t size = largestHeaders + std::int64_t{height} * shape.longestLine();
  if (const SecondarySource* map = findImageMap(sources)) {
    const ImageDescription image = **map->sourceDescription;
    // The map is measured as an 8-bit frame of its own, without sources, so this goes only one
    // level deep.
    size += largestFrameSize({8, std::max<int>(image.width, 0)}, std::max<int>(image.height, 0),
                             nullptr);
  }
  return size;
}

ErrorCode Compressor::preflight(CodecCompressParams& request) {
  const ImageDescription image = **request.description;
  shape_ = {bitsOfDepth(image.depth), image.width};
  height_ = image.height;
  // Drops a frame that was left unfinished, whose shape may no longer fit.
  frame_.reset();
  if (!shape_.isValid()) return codecUnsupportedError;
  CodecCapabilities& can = *request.capabilities;
  // The flags already set are kept; every capability not named here is reset. Bands may have any
  // number of lines from 1 up.
  can = {.capabilityFlags = can.capabilityFlags | codecCan::renewPreviousFrame,
         .wantedPixelSize = image.depth == 24 ? std::int16_t{32} : image.depth,
         .bandMinimum = 1,
         .bandIncrement = 1};
  return noError;
}

ErrorCode Compressor::compressBand(CodecCompressParams& request) {
  if (tellProgress(request.progressProc, progressOpen)) return codecCancelledError;
  const ErrorCode error = codeBand(request);
  tellProgress(request.progressProc, progressClose);
  // There is no frame to end if codeBand refused the first band before opening one.
  if (frame_ && (request.conditionFlags & codecCondition::lastBand)) endFrame(request);
  return error;
}

ErrorCode Compressor::codeBand(CodecCompressParams& request) try {
  const bool first = request.conditionFlags & codecCondition::firstBand;
  // Done before the checks, so that after a refused first band the later ones find no frame and
  // fail too.
  if (first) frame_.reset();
  if (!shape_.isValid() || !holdsSourcePixels(request.sourcePixMap, shape_.depth) ||
      (rowsOf(request).previous.base && !holdsSourcePixels(request.previousPixMap, shape_.depth)))
    return codecError;
  const bool flushes = request.flushProc.procedure;
  // The buffer must hold the longest line, since flushBand codes one line at a time from its
  // start, and the short header that beginFrame puts there.
  if (flushes && request.bufferSize < std::max(shape_.longestLine(), shortHeaderSize))
    return codecLoadingError;

  if (first) {
    if (const ErrorCode error = beginFrame(request)) return error;
  } else {
    if (!frame_ || frame_->whole) return codecError;
    // The next row overwrites the end mark. With 500 bytes so far and a mark of 2, coding goes on
    // at 498, and a flush procedure is moved back to there.
    frame_->size -= shape_.endMarkSize();
    if (flushes && !Flusher{request}.goesTo(frame_->size)) return codecLoadingError;
  }
  if (flushes) return flushBand(request);
  storeBand(request);
  return noError;
} catch (const std::bad_alloc&) {
  return memoryFullError;
}

ErrorCode Compressor::beginFrame(CodecCompressParams& request) {
  const bool flushes = request.flushProc.procedure;
  const Tolerances tolerances{toleranceOf(request.spatialQuality, shape_.depth),
                              toleranceOf(request.temporalQuality, shape_.depth)};
  const bool updatesPrevious = request.callFlags & (compressFlag::keepSourceAsPrevious |
                                                    compressFlag::keepDecodedAsPrevious);
  // The range of coded lines is known only after the last row, so the header must still be in the
  // buffer then; flushed bytes are gone.
  frame_ = {.encoder = {shape_, tolerances, updatesPrevious},
            .whole = !flushes && !request.progressProc.procedure &&
                     request.stopLine - request.startLine == height_};
  if (const SecondarySource* map = flushes ? nullptr : findImageMap(request.sources))
    frame_->mapSize = writeImageMap(*map, request.data);
  if (frame_->whole) return noError;
  // The size word stays 0 until storeBand or flushBand knows the size. A whole frame skips this,
  // as writeWholeFrame makes its own header.
  std::fill_n(request.data + frame_->mapSize, shortHeaderSize, 0);
  frame_->size = shortHeaderSize;
  return !flushes || Flusher{request}.takes(shortHeaderSize) ? noError : codecCancelledError;
}

void Compressor::storeBand(CodecCompressParams& request) {
  const Rows rows = rowsOf(request);
  // Later bands are appended at an offset from the same start, so request.data must not change
  // between the bands of a frame.
  std::uint8_t* frame = request.data + frame_->mapSize;
  std::uint8_t* end = frame + frame_->size;
  if (frame_->whole) {
    end = writeWholeFrame(frame_->encoder, rows, frame, frame_->unitsCoded);
  } else {
    for (int row = 0; row < rows.source.height; ++row)
      frame_->unitsCoded += rows.encode(frame_->encoder, row, end);
    frame_->encoder.writeEndMark(end);
  }
  // Reports what this band wrote, from where it began, so it must come before the size is updated:
  // from 498 to 700 makes 202.
  request.bufferSize = static_cast<std::int32_t>(end - frame - frame_->size);
  frame_->size = end - frame;
  storeSizeWord(frame, rows.previous.base ? 0 : keyFrameFlag, frame_->size);
}

/// Row by row through the one buffer; then the size word at the frame's start is put right.
ErrorCode Compressor::flushBand(const CodecCompressParams& request) {
  const Rows rows = rowsOf(request);
  const Flusher flusher{request};
  const auto handOver = [&](const std::uint8_t* end) {
    frame_->size += end - request.data;
    return flusher.takes(end - request.data);
  };
  // Every row starts at the front of the buffer again, since the row before has been handed over.
  for (int row = 0; row < rows.source.height; ++row) {
    std::uint8_t* end = request.data;
    frame_->unitsCoded += rows.encode(frame_->encoder, row, end);
    if (!handOver(end)) return codecLoadingError;
    if (tellProgress(request.progressProc, progressUpdate,
                     (row + 1) * fixedOne / rows.source.height))
      return codecCancelledError;
  }
  std::uint8_t* end = request.data;
  frame_->encoder.writeEndMark(end);
  if (!handOver(end)) return codecLoadingError;

  // Goes back to overwrite the size word, then returns to the end, where the next band expects to
  // be. This happens after each band, so the size is right whichever is the last.
  if (!flusher.goesTo(0)) return codecCancelledError;
  storeSizeWord(request.data, 0, frame_->size);
  if (!flusher.takes(sizeWordSize)) return codecLoadingError;
  return flusher.goesTo(frame_->size) ? noError : codecCancelledError;
}

/// A similarity of 0 marks a frame that needs no other.
void Compressor::endFrame(CodecCompressParams& request) const {
  const std::int64_t units = std::int64_t{height_} * shape_.units();
  const std::int64_t uncoded = units - frame_->unitsCoded;
  // With 250 of 1000 units coded, 750 * 256 / 1000 - 1 gives 191. With none coded it is 255, and a
  // single uncoded unit still gives 1, so 0 is left for fully coded frames. Units can't be 0 in
  // the division, because uncoded is then not positive.
  const std::int64_t similarity =
      uncoded > 0 ? std::max<std::int64_t>(uncoded * 256 / units - 1, 1) : 0;
  request.similarity = static_cast<FixedPoint>(similarity * fixedOne);
  (*request.description)->dataSize = static_cast<std::int32_t>(frame_->mapSize + frame_->size);
}

}  // namespace lumenfold::run_length
