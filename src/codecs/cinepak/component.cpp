// The Cinepak compressor and decompressor, behind one entry point.

#include <lumenfold/fixed_math.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/threads.h>
#include <lumenfold/transfers.h>

#include <mutex>

#include "codecs/cinepak/decoder.h"
#include "codecs/cinepak/encoder.h"
#include "codecs/format_codec.h"
#include "imagecompression/format_lists.h"

namespace lumenfold::cinepak {
namespace {

constexpr std::int32_t componentVersion = 0x0002000C;
constexpr std::int16_t infoId = -19125;
constexpr int indexedDepth = 8, greyDepth = pixelFormat::grey8;

// Filled by startBand and read by decodeBand and finishBand. The style is a copy, so a later
// examineRequest that changes the codec's dithering doesn't alter a band already started.
struct BandState {
  PixelStyle style;
  BandRoom room;
  std::uint32_t frameSize;
};

struct Codec : FormatCodec {
  ~Codec() { closeBase(); }

  bool dithers = true;  // as the last preflight has found
  OwnedColorTable imageColors;

  std::mutex decoding;  // guards the next two: bands with a time come on their clock's thread
  HeldIndexTable indexTable;
  Decoder decoder;

  // Made by the first preflightCompress and kept for later frames; compressBand refuses to work
  // without it.
  std::unique_ptr<Encoder> encoder;
};

// Compression is finished when compressBand returns, so a compressor is never busy. A decompressor
// passes the question on to its delegate.
std::int32_t busy(Codec& codec, ImageSequence sequence) {
  if (codec.decompresses) return CodecBusy(codec.delegate, sequence);
  YieldTimeSlice();
  return 0;
}

std::int32_t compressedSize(Codec&, ImageDescription**, const std::uint8_t* data,
                            std::int32_t bufferSize, const DataLoadingProcRecord*,
                            std::int32_t* size) {
  // Checks that the header can be read before sizeAt does so. A size of 0 skips the check.
  if (bufferSize > 0 && bufferSize < std::int32_t{chunkHeaderSize}) return badCodecDataError;
  *size = static_cast<std::int32_t>(sizeAt(data));
  return noError;
}

// ---- Decompressing -----------------------------------------------------------------------------

Scale scaleOf(std::uint8_t scaleCode) {
  // Several bits may be set at once: own size wins over double, and double over half. With none of
  // them the blocks are drawn at their own size.
  if (scaleCode & scaleCodeSame) return Scale::same;
  if (scaleCode & scaleCodeDouble) return Scale::doubled;
  return scaleCode & scaleCodeHalf ? Scale::halved : Scale::same;
}

// Doubling works in each drawable format, but halving is claimed for 8, 16 and 32 bits only. Own
// size answers false, so examineRequest tests for that separately.
bool scalesItself(const CodecDecompressParams& request) {
  const Scale scale = scaleOf(request.scaleCode);
  const int bits = request.destinationPixMap.pixelSize;
  return scale == Scale::doubled ||
         (scale == Scale::halved && (bits == 8 || bits == 16 || bits == 32));
}

/// What the manager stretches is best given to it as the image's own indices, or as YUV.
void appendFormats(FourCharacterCode*& cursor, const CodecDecompressParams& request,
                   bool stretched) {
  // Formats are added in order of preference. An indexed image stretched into 32 bits is offered
  // only in its own depth, while a 24-bit image enlarged into 32 bits gets yuvs, yuvu and then 32.
  // Formats for 16 bits are the last resort, for instance for a YUV destination without
  // stretching.
  const FourCharacterCode destination = formatOf(request.destinationPixMap);
  const int depth = (*request.description)->depth;
  const bool indexed = depth == indexedDepth || depth == greyDepth;
  if (stretched && enlarges(request.matrix) && (depth == 24 || depth == 32)) {
    *cursor++ = "yuvs"_4cc;
    *cursor++ = "yuvu"_4cc;
  }
  const int bytes = isYuv(destination) ? 0 : bytesPerPixel(destination);
  if (bytes == 3 || (bytes > 1 && !(indexed && stretched))) {
    *cursor++ = destination;
  } else if (destination == 8 && request.transferMode == ditherCopy &&
             request.accuracy <= normalQuality && !stretched) {
    *cursor++ = destination;
    // This branch alone claims the mapping of colours, since here the codec itself dithers into
    // the destination's 8-bit table.
    request.capabilities->capabilityFlags |= codecCan::mapColors;
  } else if (indexed) {
    *cursor++ = static_cast<FourCharacterCode>(depth);
  } else {
    AppendFormatsFor16Bit(cursor, 0);
  }
}

std::int32_t examineRequest(Codec& codec, CodecDecompressParams* request) {
  CodecCapabilities& can = *request->capabilities;
  // True when the request asks for some other size that the codec can't produce, so that the
  // manager has to scale its output. Dithering is then turned off as well.
  const bool stretched = !(request->scaleCode & scaleCodeSame) && !scalesItself(*request);
  if (scalesItself(*request)) can.capabilityFlags |= codecCan::scale;
  can.capabilityFlags |= codecCan::markFrames;
  codec.dithers = request->transferMode != sourceCopy && !stretched;

  const int width = (*request->description)->width, height = (*request->description)->height;
  // Whole blocks are drawn, so a width of 150 needs 2 more pixels to reach 152.
  can.extendWidth = static_cast<std::int16_t>(inWholeBlocks(width) - width);
  can.extendHeight = static_cast<std::int16_t>(inWholeBlocks(height) - height);
  // Minimum and increment are both the full height, so a frame comes as a single band. startBand
  // and finishBand depend on this: they treat the data pointer as the start of a whole frame.
  can.bandMinimum = can.bandIncrement = static_cast<std::int16_t>(inWholeBlocks(height));
  can.wantedPixelSize = 0;
  codec.wantFormats(*request, [&](auto& cursor) { appendFormats(cursor, *request, stretched); });
  return noError;
}

/// Eight bits are grey by their colour table.
FourCharacterCode drawnFormatOf(const PixelMap& map) {
  // A four-character code has something in its top byte. Smaller values are passed over and the
  // pixel size counts instead.
  if (map.format >> 24 != 0) return map.format;
  return isGrey8(map) ? pixelFormat::grey8 : map.pixelSize;
}

/// A grey table begins with white; the stream's indices are levels.
void orderByLevel(ColorLookupTable& table) {
  // Only the colours change places. With a last index of 255, entry 0 swaps with 255 and finally
  // 127 with 128; a single entry stays as it is.
  for (int low = 0, high = std::min<int>(table.lastIndex, 255); low < high; ++low, --high)
    std::swap(table.entries[low].color, table.entries[high].color);
}

// The image's table is read once and kept, so a grey one is reversed only that one time. It gets a
// new seed because its contents no longer match those known by the old one.
ErrorCode updateColors(Codec& codec, ImageDescription** description, FourCharacterCode format) {
  const int depth = (*description)->depth;
  if (!codec.imageColors && (depth == indexedDepth || depth == greyDepth)) {
    if (const ErrorCode error = readImageColors(description, codec.imageColors)) return error;
    if (codec.imageColors && depth == greyDepth) {
      const std::uint32_t seed = NewColorSeed();
      orderByLevel(**codec.imageColors);
      (*codec.imageColors)->seed = seed;
    }
  }
  // Direct pixels of an image without a table never look up an index, so the table can stay as it
  // is.
  if (!codec.imageColors && (format == 16 || format == 24 || format == 32)) return noError;
  // decodeBand uses the same table under this lock and may be running on another thread.
  const std::lock_guard lock(codec.decoding);
  return codec.indexTable.update(codec.imageColors.get());
}

/// Makes the whole frame available at the band's data pointer, and notes its size.
ErrorCode reachFrame(BandDecodeRecord& band, std::int32_t bufferSize, std::uint32_t& frameSize) {
  // Set first, so that a failure leaves 0 and finishBand wouldn't move the data pointer.
  frameSize = 0;
  if (bufferSize > 0 && bufferSize < std::int32_t{chunkHeaderSize}) return badCodecDataError;
  const auto size = static_cast<std::int32_t>(sizeAt(band.dataPointer));
  // With a loading procedure the buffer must have room for the whole frame, and the call may
  // change the band's data pointer, as it gets its address. Without one, a buffer size of 0 passes
  // as unknown.
  if (const auto [load, refcon] = band.dataLoadingProc; load) {
    if (loadedBytes(band.dataLoadingProc, band.dataPointer, size) < size) return badCodecDataError;
    if (bufferSize < size || load(&band.dataPointer, size, refcon) != noError)
      return codecLoadingError;
  } else if (bufferSize != 0 && bufferSize < size) {
    return badCodecDataError;
  }
  frameSize = static_cast<std::uint32_t>(size);
  return noError;
}

std::int32_t startBand(Codec& codec, CodecDecompressParams* request, BandDecodeRecord* band,
                       std::int32_t) {
  using namespace codecCondition;
  auto& state = bandStateOf<BandState>(band);
  // Comes before everything else, since the check at the end reads the frame's first byte through
  // the data pointer, which may have moved.
  if (const ErrorCode error = reachFrame(*band, request->bufferSize, state.frameSize)) return error;

  const Scale scale = scaleOf(request->scaleCode);
  const int width = (*request->description)->width, height = (*request->description)->height;
  state.style = {drawnFormatOf(request->destinationPixMap), scale, codec.dithers};
  // The room is measured in whole blocks at the drawn scale: a width of 150 is 152 in blocks and
  // 76 at half size.
  state.room = BandRoom::of(*request, scaled(inWholeBlocks(width), scale),
                            scaled(inWholeBlocks(height), scale));
  // Colours can differ only after one of these changes, so ordinary frames skip the table and its
  // lock.
  if (request->conditionFlags & (firstFrame | newFormat | newColors | newDestination))
    if (const ErrorCode error = updateColors(codec, request->description, state.style.format))
      return error;
  return *band->dataPointer <= updatesFrameBefore ? noError : badCodecDataError;
}

// The lock is held for the whole frame, so neither the decoder nor the index table changes under
// it. Lack of memory is turned into an error code here, before it could leave through the C entry
// point.
std::int32_t decodeBand(Codec& codec, BandDecodeRecord* band) try {
  const auto& state = bandStateOf<BandState>(band);
  const std::lock_guard lock(codec.decoding);
  codec.decoder.decode({band->dataPointer, state.frameSize}, state.style,
                       translationOf(codec.indexTable), state.room.at(*band));
  return noError;
} catch (const std::bad_alloc&) {
  return memoryFullError;
}

std::int32_t finishBand(Codec&, BandDecodeRecord* band, std::int32_t, std::int32_t) {
  // Steps over the whole frame by the size that reachFrame noted, however much of it the decoder
  // used.
  band->dataPointer += bandStateOf<BandState>(band).frameSize;
  return noError;
}

// ---- Compressing -------------------------------------------------------------------------------

/// An image without a width or height is coded as one block of it.
int codedSize(int pixels) { return std::max(inWholeBlocks(pixels), blockSide); }

std::int64_t largestSizeOf(const Rectangle& r) {
  return largestFrameSize(r.right - r.left, r.bottom - r.top);
}

std::int32_t compressionTime(Codec&, PixelMap**, const Rectangle*, std::int16_t, std::uint32_t*,
                             std::uint32_t*, std::uint32_t* time) {
  if (time) *time = 0;
  return noError;
}

// Without a rectangle the whole source counts. compressBand holds a buffer that is to be flushed
// to the same limit.
std::int32_t maxCompressionSize(Codec&, PixelMap** source, const Rectangle* rectangle, std::int16_t,
                                std::uint32_t, std::int32_t* size) {
  *size = static_cast<std::int32_t>(largestSizeOf(rectangle ? *rectangle : (*source)->bounds));
  return noError;
}

std::int32_t preflightCompress(Codec& codec, CodecCompressParams* request) {
  const int width = (*request->description)->width, height = (*request->description)->height;
  CodecCapabilities& can = *request->capabilities;
  // canRead accepts only 32-bit pixels, so they are asked for here.
  can.wantedPixelSize = 32;
  can.extendWidth = static_cast<std::int16_t>(codedSize(width) - width);
  can.extendHeight = static_cast<std::int16_t>(codedSize(height) - height);
  // The encoder takes a whole frame at a time, hence one band of the full coded height. A height
  // of 0 still gives one block.
  can.bandMinimum = can.bandIncrement = static_cast<std::int16_t>(codedSize(height));
  // The plain new would throw, and nothing here would catch it; this form gives null, which
  // becomes an error code.
  if (!codec.encoder) codec.encoder.reset(new (std::nothrow) Encoder);
  return codec.encoder ? noError : memoryFullError;
}

ArgbPixels argbPixelsOf(const PixelMap& map) {
  const PixelArea area = boundedPixelsOf(map);
  return {area.base, area.rowBytes, area.width, area.height};
}

std::optional<DataRate> dataRateOf(const CodecCompressParams& request) {
  // A first word of 0 means no limit, the same as having no settings at all.
  if (!request.codecSettings || request.codecSettings->words[0] == 0) return {};
  const std::int32_t* words = request.codecSettings->words;
  return DataRate{words[0], words[1], words[2], words[3], request.frameNumber == 0};
}

StripProgress progressOf(const ProgressProcRecord& client) {
  if (!client.procedure) return {};
  // The client's record is captured by value, so the callback doesn't depend on the request.
  // Progress goes out as a fixed-point fraction: step 1 of 4 is 0.25, or 16384.
  return {[client](StripProgress::Event event, int steps, int ofSteps) -> int {
    if (event != StripProgress::Event::advances)
      return client.procedure(event == StripProgress::Event::opens ? progressOpen : progressClose,
                              0, client.refcon);
    return client.procedure(progressUpdate, FixedRatioOfShorts(steps, ofSteps), client.refcon);
  }};
}

// The palette is missing here because reading it can fail; compressBand adds it. A temporal
// quality of 0 asks for a frame that doesn't build on the previous one, and 8-bit and grey images
// are coded without chroma.
FrameTask taskOf(const CodecCompressParams& request) {
  const ImageDescription image = **request.description;
  return {.source = argbPixelsOf(request.sourcePixMap),
          .previous = argbPixelsOf(request.previousPixMap),
          .width = codedSize(image.width),
          .height = codedSize(image.height),
          .inter = request.temporalQuality != 0,
          .quality = static_cast<std::int32_t>(request.spatialQuality),
          .rate = dataRateOf(request),
          .chroma = image.depth != indexedDepth && image.depth != greyDepth,
          .progress = progressOf(request.progressProc)};
}

ErrorCode readPalette(ImageDescription** description, std::vector<PaletteColor>& palette) {
  if ((*description)->depth != indexedDepth) return noError;
  OwnedColorTable table;
  const ErrorCode error = readImageColors(description, table);
  // Runs only if a table was read, so after an error the palette stays empty and the error is
  // answered below. Components have 16 bits, of which the upper byte is kept: 65535 becomes 255.
  for (int i = 0; table && i <= std::min<int>((*table)->lastIndex, 255); ++i) {
    const RGBTriple color = (*table)->entries[i].color;
    palette.push_back({color.red >> 8, color.green >> 8, color.blue >> 8});
  }
  return error;
}

bool canRead(const CodecCompressParams& request) {
  // The previous image matters only if the frame may refer to it and it has pixels; otherwise its
  // format isn't checked.
  const bool readsPrevious = request.temporalQuality != 0 && request.previousPixMap.base;
  return formatOf(request.sourcePixMap) == 32 &&
         (!readsPrevious || formatOf(request.previousPixMap) == 32);
}

std::int32_t compressBand(Codec& codec, CodecCompressParams* request) try {
  constexpr int mostSimilar = 254;
  if (!codec.encoder || !canRead(*request)) return codecError;
  std::vector<PaletteColor> palette;
  if (const ErrorCode error = readPalette(request->description, palette)) return error;
  const auto [flush, flushRefcon] = request->flushProc;
  // The encoder writes the entire frame to the buffer before anything is flushed, so the buffer
  // must hold the largest possible one.
  if (flush && request->bufferSize < largestSizeOf(request->sourcePixMap.bounds))
    return codecLoadingError;

  FrameTask task = taskOf(*request);
  task.palette = palette;
  const EncodedFrame frame = codec.encoder->encode(std::move(task), request->data);
  // A negative value is an error code and is handed on; a positive one means that the work was
  // cancelled.
  if (frame.stopped != 0) return frame.stopped < 0 ? frame.stopped : codecCancelledError;
  if (frame.size > largestSize) return codecError;
  const auto size = static_cast<std::int32_t>(frame.size);
  // Flushing comes before the request is changed, so a failure leaves its data pointer, size and
  // similarity as they were.
  if (flush && flush(request->data, size, flushRefcon) != noError) return codecLoadingError;

  (*request->description)->dataSize = size;
  request->data += size;
  // A frame that stands alone reports 0. Others report at most 254 in fixed point, which is 254 *
  // 65536 = 16646144.
  request->similarity = frame.inter ? std::min(frame.similarity, mostSimilar) * fixedOne : 0;
  return noError;
} catch (const std::bad_alloc&) {
  return memoryFullError;
}

}  // namespace

// Compressor and decompressor share this table and the Codec behind it, so a new handler takes
// effect only once its selector is listed here.
extern "C" [[gnu::visibility("default")]] Word VQ_CDComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      Codec, componentVersion, KeepsBaseTarget, Answers<CodecGetInfo, &Codec::getInfo<infoId>>,
      Answers<CodecGetCompressionTime, compressionTime>,
      Answers<CodecGetMaxCompressionSize, maxCompressionSize>,
      Answers<CodecPreflightCompress, preflightCompress>, Answers<CodecBandCompress, compressBand>,
      Answers<CodecBusy, busy>, Answers<CodecGetCompressedImageSize, compressedSize>,
      Answers<ExamineBandRequest, examineRequest>,
      Answers<ReportBandNeeds, needBandState<BandState>>, Answers<StartBand, startBand>,
      Answers<DecodeBand, decodeBand>, Answers<FinishBand, finishBand>, Accepts<BandQueueOpening>,
      Accepts<BandQueueClosing>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold::cinepak
