// The component-video codec: the compressor of 'yuv2', and the decompressor of 'yuv2' and 'yuvu'.
#include <lumenfold/component_tables.h>
#include <lumenfold/memory.h>
#include <lumenfold/sample_descriptions.h>

#include "codecs/yuv/decompressor.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pixel_formats.h"
#include "frame/math/fixed_math.h"

namespace lumenfold::yuv {
namespace {

// Compared only in mergeFields, which therefore turns down descriptions of type 'yuvu'.
constexpr FourCharacterCode codecType = "yuv2"_4cc;
constexpr std::int32_t codecVersion = 0x0002000A;
constexpr std::int16_t codecInfoId = -19121;

/// The open instances of a component own it together; the component's user word points to it.
struct YuvSharedTables : std::enable_shared_from_this<YuvSharedTables> {
  // Copied from the resource by the instance that creates the tables; those that join it answer
  // getInfo from the same copy.
  CodecInfoRecord info = {};
  // Shared, so that a table built for one instance can serve another that asks for the same key.
  YuvTableCache cache;
};

class YuvCodecState final : public Decompressor {
 public:
  // The queue has to close first, while the frames that a waiting band uses still exist. A count
  // of 1 means that no other instance owns the tables: the component's word must then be cleared
  // before shared_ lets go of them, or the next open would follow a dangling pointer. After a
  // failed open the count is 0 and nothing is cleared.
  ~YuvCodecState() {
    closeQueue();
    if (shared_.use_count() == 1) unregister();
  }

  // The first instance loads the record and creates the tables. Later ones find the bare pointer
  // in the component's word, and shared_from_this makes them owners beside the first.
  std::int32_t open(InstanceReference self) {
    self_ = self;
    if (auto* present = fromWord<YuvSharedTables*>(GetComponentRecordWord(self))) {
      shared_ = present->shared_from_this();
      return noError;
    }
    Handle info = nullptr;
    if (const ErrorCode error = GetComponentResourceHandle(self, "cdci"_4cc, codecInfoId, &info))
      return error;
    shared_ = std::make_shared<YuvSharedTables>();
    std::memcpy(&shared_->info, *info, sizeof shared_->info);
    DestroyHandle(info);
    // The word doesn't count as an owner, so it has to be cleared before the last instance goes.
    SetComponentRecordWord(self, toWord(shared_.get()));
    return noError;
  }

  // Open instances keep their tables, while the next one to open loads new ones. The comparison
  // matters after that: an older instance must not clear a word that already points to the tables
  // of a newer one.
  std::int32_t unregister() {
    if (GetComponentRecordWord(self_) == toWord(shared_.get())) SetComponentRecordWord(self_, 0);
    return noError;
  }

  std::int32_t getInfo(CodecInfoRecord* out) {
    if (!out) return parameterError;
    *out = shared_->info;
    return noError;
  }

  std::int32_t compressedSize = 0;  // of the frame's bands so far

 private:
  YuvTableCache& tableCache() override { return shared_->cache; }

  InstanceReference self_ = 0;
  std::shared_ptr<YuvSharedTables> shared_;
};

// ---- Sizes -------------------------------------------------------------------------------------

std::int32_t getCompressionTime(YuvCodecState&, PixelMap**, const Rectangle*, std::int16_t,
                                std::uint32_t* spatialQuality, std::uint32_t* temporalQuality,
                                std::uint32_t* time) {
  if (time) *time = 0;
  // The qualities are overwritten whatever was asked for, since the encoder has no setting that
  // depends on them.
  if (spatialQuality) *spatialQuality = highQuality;
  if (temporalQuality) *temporalQuality = losslessQuality;
  return noError;
}

std::int32_t getMaxSize(YuvCodecState&, PixelMap** map, const Rectangle* part, std::int16_t,
                        std::uint32_t, std::int32_t* size) {
  // With a part given, the map isn't touched and may be null. The answer is the exact size, as
  // rows don't vary in length: 5 by 3 pixels take 12 bytes a row, 36 in all.
  if (!part && !map) return parameterError;
  const Rectangle& r = part ? *part : (*map)->bounds;
  return answerSize(imageSizeOf(widthOf(r), heightOf(r)), size);
}

std::int32_t getImageSize(YuvCodecState&, ImageDescription** description, const std::uint8_t*,
                          std::int32_t, const DataLoadingProcRecord*, std::int32_t* size) {
  return answerSize(imageSizeOf((*description)->width, (*description)->height), size);
}

// ---- Compressing -------------------------------------------------------------------------------

std::int32_t preflightCompress(YuvCodecState&, CodecCompressParams* request) {
  const ImageDescription& image = **request->description;
  if (image.depth != 16 && image.depth != 24) return codecDepthError;
  CodecCapabilities& answer = *request->capabilities;
  answer.wantedPixelSize = 32;
  // An odd width asks for one more column, to complete the last pair. If the source doesn't have
  // it, YuvEncodeRow repeats the last pixel.
  answer.extendWidth = image.width & 1;
  answer.extendHeight = 0;
  answer.bandMinimum = answer.bandIncrement = 1;
  return noError;
}

ErrorCode encodeRows(YuvCodecState& codec, const CodecCompressParams& request) {
  const PixelMap& source = request.sourcePixMap;
  const FlushProcRecord& flush = request.flushProc;
  const int width = (*request.description)->width, rowBytes = rowBytesOf(width);
  if (formatOf(source) != 32 || isEmpty(source.bounds)) return codecError;
  // The size adds up over the bands of a frame, so it starts again only with the first band.
  if (request.conditionFlags & codecCondition::firstBand) codec.compressedSize = 0;
  // With a flush procedure each row is written to the start of the buffer and handed on before the
  // next, so the buffer needs room for one row, not for the image.
  if (flush.procedure && request.bufferSize < rowBytes) return codecLoadingError;

  const int rows = request.stopLine - request.startLine;
  for (int row = 0; row < rows; ++row) {
    const std::ptrdiff_t y = source.bounds.top + row, line = request.startLine + row;
    std::uint8_t* to = request.data + (flush.procedure ? 0 : line * rowBytes);
    YuvEncodeRow(source.base + y * source.bytesPerRow() + 4 * source.bounds.left,
                 widthOf(source.bounds), to, width);
    codec.compressedSize += rowBytes;
    if (flush.procedure && flush.procedure(to, rowBytes, flush.refcon)) return codecLoadingError;
    // Tells the share before this row, so four rows give 0, 0.25, 0.5 and 0.75. The end is told by
    // compressBand, which closes the progress after errors too.
    if (const ErrorCode error =
            tellProgress(request.progressProc, progressUpdate, divideFixed(row, rows)))
      return error;
  }
  return noError;
}

std::int32_t compressBand(YuvCodecState& codec, CodecCompressParams* request) {
  tellProgress(request->progressProc, progressOpen);
  const ErrorCode error = encodeRows(codec, *request);
  // Until the last band has succeeded, the sum is incomplete and the description keeps its old
  // size.
  if (error == noError && request->conditionFlags & codecCondition::lastBand) {
    (*request->description)->dataSize = codec.compressedSize;
    request->similarity = 0;
  }
  tellProgress(request->progressProc, progressClose);
  return error;
}

// ---- Buffers and fields ------------------------------------------------------------------------

std::int32_t newImageBufferMemory(YuvCodecState&, CodecDecompressParams* request, std::int32_t,
                                  MemoryNoticeProc, Word) {
  const ImageDescription& image = **request->description;
  const int rowBytes = rowBytesOf(image.width);
  // The row length shares its field in the map with pixelMapFlag, so it has to stay below that
  // bit. A width of 0 fails here as well.
  if (rowBytes <= 0 || rowBytes >= pixelMapFlag || image.height <= 0) return parameterError;
  // Computed in 64 bits, so that an image too large for the allocator's 32-bit size is refused
  // instead of wrapping round.
  const std::int64_t size = imageSizeOf(image.width, image.height);
  void* memory = size <= INT32_MAX ? AllocatePointer(static_cast<std::int32_t>(size)) : nullptr;
  if (!memory) return memoryFullError;
  PixelMap& map = request->destinationPixMap;
  map.base = static_cast<std::uint8_t*>(memory);
  map.rowBytes = static_cast<std::uint16_t>(rowBytes);
  map.packSize = map.horizontalResolution = map.verticalResolution = 0;
  return noError;
}

std::int32_t disposeMemory(YuvCodecState&, void* memory) {
  DisposePointerBlock(memory);
  return noError;
}

/// Four bits for each input, lowest first: even to even, even to odd, odd to even, odd to odd.
void copyFields(std::uint32_t bits, const StoredImage& input, std::uint8_t* output) {
  const int rowBytes = rowBytesOf(input.width);
  // The lower bit of `way` picks the output's field and the upper one the input's. With bits 0010
  // only way 1 runs, and input rows 0, 2, 4 go to output rows 1, 3, 5. The height must be even, or
  // the last step would pass the end.
  for (int way = 0; way < 4; ++way) {
    if (!(bits >> way & 1)) continue;
    for (int y = 0; y < input.height; y += 2) {
      // Input and output may be the same buffer, where a row can be copied onto itself; memcpy
      // doesn't allow that.
      std::memmove(output + std::ptrdiff_t{y + way % 2} * rowBytes, input.row(y + way / 2),
                   static_cast<std::size_t>(rowBytes));
    }
  }
}

// The lowest four bits of `fields` choose rows of the first image, the next four rows of the
// second. 0x81 takes the even rows from the first and the odd rows from the second.
std::int32_t mergeFields(YuvCodecState&, std::uint32_t fields, const std::uint8_t* first,
                         std::int32_t firstSize, ImageDescription** firstDescription,
                         const std::uint8_t* second, std::int32_t secondSize,
                         ImageDescription** secondDescription, std::uint8_t* output,
                         std::int32_t* outputSize, ImageDescription** outputDescription) {
  if (!firstDescription) return codecUnsupportedError;
  const int width = (*firstDescription)->width, height = (*firstDescription)->height;
  // A size of 0 is not known.
  const auto fits = [&](const std::uint8_t* data, std::int32_t size, ImageDescription** image) {
    return data && image && (*image)->codecType == codecType && (*image)->width == width &&
           (*image)->height == height && (size == 0 || size >= imageSizeOf(width, height));
  };
  // The second image is checked only if one of its bits is set, so it may be missing otherwise.
  // The first has to fit in any case, as it sets the dimensions for all.
  const std::uint32_t ofSecond = fields >> 4 & 0xF;
  if (width < 0 || height % 2 != 0 || !fits(first, firstSize, firstDescription) ||
      !fits(output, outputSize ? *outputSize : 0, outputDescription) ||
      (ofSecond != 0 && !fits(second, secondSize, secondDescription)))
    return codecUnsupportedError;
  copyFields(fields, {first, width, height}, output);
  // Comes after the first image, so where both name the same output rows, those of the second
  // remain.
  copyFields(ofSecond, {second, width, height}, output);
  return noError;
}

using SelectorTable = ComponentSelectorTable<
    YuvCodecState, codecVersion, Answers<UnregisterRequest, &YuvCodecState::unregister>,
    Answers<CodecGetInfo, &YuvCodecState::getInfo>,
    Answers<CodecGetCompressionTime, getCompressionTime>,
    Answers<CodecGetMaxCompressionSize, getMaxSize>,
    Answers<CodecPreflightCompress, preflightCompress>, Answers<CodecBandCompress, compressBand>,
    Answers<CodecPreflightDecompress, &Decompressor::preflight>,
    Answers<CodecBandDecompress, &Decompressor::decompressBand>,
    Answers<CodecBusy, &Decompressor::busy>, Answers<CodecGetCompressedImageSize, getImageSize>,
    Answers<CodecFlush, &Decompressor::flush>, Answers<CodecDisposeMemory, disposeMemory>,
    Answers<CodecNewImageBufferMemory, newImageBufferMemory>,
    Answers<CodecMergeFields, mergeFields>, Answers<CodecDropQueuedFrame, &Decompressor::drop>>;

}  // namespace

// The one function here with external linkage. C linkage keeps its name plain, so that it can be
// found by that name.
extern "C" [[gnu::visibility("default")]] Word YUV_CDComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return SelectorTable::answer(request, storage);
}

}  // namespace lumenfold::yuv
