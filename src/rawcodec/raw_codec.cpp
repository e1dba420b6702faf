// The component that stores and draws uncompressed images. It is registered as the compressor and
// decompressor of 'raw ', and as a decompressor for every pixel format.
#include <lumenfold/component_tables.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/offscreen.h>

#include "drawing/geometry/rectangles.h"
#include "rawcodec/compressor.h"
#include "rawcodec/decompressor.h"
#include "rawcodec/stored_image.h"

namespace lumenfold::raw {
namespace {

constexpr std::int32_t codecVersion = 0x0002000B;
constexpr std::int16_t codecInfoId = -19127;

// One instance serves both directions. The subtype it was opened as decides how image descriptions
// are read, so open() has to come before the other calls.
struct RawCodecInstance final : Compressor, Decompressor {
  InstanceReference self = 0;

  // A destructor's body runs before the members and bases are destroyed, so the queue is closed
  // while they still exist.
  ~RawCodecInstance() { closeQueue(); }

  std::int32_t open(InstanceReference instance) {
    self = instance;
    ComponentDescription description{};
    const ErrorCode error = GetComponentDescription(self, &description, nullptr, nullptr, nullptr);
    // Stored even when the call fails; the error is what tells the caller. The description starts
    // zeroed, so the subtype is 0 if nothing was filled in.
    subtype = description.subtype;
    return error;
  }

  std::int32_t getInfo(CodecInfoRecord* out) { return answerCodecInfo(self, codecInfoId, out); }

  std::int32_t newImageBuffer(CodecDecompressParams* request, DrawingPort** out,
                              std::int32_t flags) {
    // The buffer gets the format of the stored pixels: the description's depth for an instance
    // opened as rawCodecType, otherwise its codec type.
    const ErrorCode error =
        NewOffscreenWithPixelFormat(out, storedFormat(subtype, **request->description),
                                    &request->sourceRect, nullptr, nullptr, 0);
    // After a failure there may be no port to look into, so this test must come before `*out` is
    // followed.
    if (error != noError || !(flags & fillNewBuffer)) return error;
    const PixelMap& map = **(*out)->color.map;
    // Sets every bit of the rows, including the bytes that fill them up. The size is multiplied as
    // std::size_t so that a large buffer doesn't overflow an int.
    std::memset(pixelAddress(map), 0xFF, std::size_t{map.bytesPerRow()} * heightOf(map.bounds));
    return noError;
  }
};

std::int32_t disposeImageBuffer(RawCodecInstance&, DrawingPort* world) {
  DisposeOffscreenWorld(world);
  return noError;
}

std::int32_t getCompressionTime(RawCodecInstance&, PixelMap**, const Rectangle*, std::int16_t,
                                std::uint32_t* spatialQuality, std::uint32_t* temporalQuality,
                                std::uint32_t* time) {
  if (time) *time = 0;
  if (temporalQuality) *temporalQuality = 0;
  // Read as the wish and overwritten with the answer: below normalQuality it becomes 0, from there
  // on highestQuality. Each of the three pointers may be null.
  if (spatialQuality) *spatialQuality = *spatialQuality < normalQuality ? 0 : highestQuality;
  return noError;
}

std::int32_t getMaxSize(RawCodecInstance&, PixelMap** map, const Rectangle* part,
                        std::int16_t depth, std::uint32_t, std::int32_t* size) {
  constexpr int spareBytes = 4;
  const auto format = static_cast<FourCharacterCode>(depth);
  // Without a part, the whole map is measured, so one of the two must be given. A negative depth
  // becomes a huge code in the cast and is refused by isDepth().
  if (!isDepth(format) || (!part && !map)) return parameterError;
  const Rectangle& r = part ? *part : (*map)->bounds;
  // Rows are counted in whole 32-bit words at depth 24 too, so this is an upper bound. For 10 by 5
  // pixels at that depth it is 32 * 5 + 4 = 164 bytes, while getImageSize() answers 150.
  return answerSize(wordRowBytes(widthOf(r), bitsPerPixel(format)) * heightOf(r) + spareBytes,
                    size);
}

std::int32_t getImageSize(RawCodecInstance&, ImageDescription** description, const std::uint8_t*,
                          std::int32_t, const DataLoadingProcRecord*, std::int32_t* size) {
  const ImageDescription& image = **description;
  const auto format = static_cast<FourCharacterCode>(image.depth);
  if (!isDepth(format)) return parameterError;
  // The exact size, without spare bytes; only depth 24 leaves its rows unpadded.
  return answerSize(storedRowBytes(image.width, bitsPerPixel(format)) * image.height, size);
}

using Table = ComponentSelectorTable<
    RawCodecInstance, codecVersion, Answers<CodecGetInfo, &RawCodecInstance::getInfo>,
    Answers<CodecGetCompressionTime, getCompressionTime>,
    Answers<CodecGetMaxCompressionSize, getMaxSize>,
    Answers<CodecPreflightCompress, &Compressor::preflight>,
    Answers<CodecBandCompress, &Compressor::compressBand>,
    Answers<CodecPreflightDecompress, &Decompressor::preflight>,
    Answers<CodecBandDecompress, &Decompressor::decompressBand>,
    Answers<CodecBusy, &Decompressor::busy>, Answers<CodecGetCompressedImageSize, getImageSize>,
    Answers<CodecFlush, &Decompressor::flush>, Answers<CodecDropQueuedFrame, &Decompressor::drop>,
    Answers<CodecNewImageBuffer, &RawCodecInstance::newImageBuffer>,
    Answers<CodecDisposeImageBuffer, disposeImageBuffer>>;

}  // namespace

// C linkage keeps the symbol's name unmangled, and default visibility exports it even if the
// library hides its other symbols.
extern "C" [[gnu::visibility("default")]] Word RAW_CDComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return Table::answer(request, storage);
}

}  // namespace lumenfold::raw
