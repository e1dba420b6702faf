// The run-length compressor and decompressor, behind one entry point.

#include <lumenfold/run_length_codec.h>
#include <lumenfold/sample_descriptions.h>

#include <limits>

#include "codecs/run_length/compressor.h"
#include "codecs/run_length/decompressor.h"

namespace lumenfold::run_length {
namespace {

constexpr std::int32_t componentVersion = 0x0002000C;

// One instance keeps a compressor and a decompressor. The compressor remembers its frame between
// calls, so the bands of a frame must all come to the same instance, after its preflight.
struct Codec : FormatCodec {
  ~Codec() { closeBase(); }

  // Only decompression is passed on to the delegate. compressBand has finished its band when it
  // returns, so a compressing instance has nothing under way.
  std::int32_t busy(ImageSequence sequence) {
    return decompresses ? CodecBusy(delegate, sequence) : 0;
  }
  std::int32_t preflightCompress(CodecCompressParams* request) {
    return compressor.preflight(*request);
  }
  std::int32_t compressBand(CodecCompressParams* request) {
    return compressor.compressBand(*request);
  }
  std::int32_t examine(CodecDecompressParams* request) {
    wantFormats(*request, [&](auto& cursor) { examineRequest(*request, cursor); });
    return noError;
  }
  std::int32_t startBand(CodecDecompressParams* request, BandDecodeRecord* band, std::int32_t) {
    return decompressor.startBand(*request, *band);
  }
  std::int32_t decodeBand(BandDecodeRecord* band) { return decompressor.decodeBand(*band); }

  Compressor compressor;
  Decompressor decompressor;
};

/// Says which qualities will really be used.
std::int32_t compressionTime(Codec&, PixelMap**, const Rectangle*, std::int16_t depth,
                             std::uint32_t* spatial, std::uint32_t* temporal, std::uint32_t* time) {
  // Up to 8 bits the answer is lossless whatever was asked for. For deeper pixels a spatial
  // quality of 0 is raised to 1, and others stay as they are.
  const bool exact = bitsOfDepth(depth) <= 8;
  if (spatial) *spatial = exact ? losslessQuality : std::max(*spatial, 1u);
  // A temporal quality of 0 must stay 0: it asks for a key frame, and the compressor then looks at
  // no previous pixels.
  if (temporal && *temporal != 0 && exact) *temporal = losslessQuality;
  if (time) *time = 0;
  return noError;
}

std::int32_t maxSizeWithSources(Codec&, PixelMap** source, const Rectangle* rectangle,
                                std::int16_t depth, std::uint32_t, SecondarySource* sources,
                                std::int32_t* size) {
  // The source is looked at only when no rectangle is given, so one of the two must be there.
  const Rectangle r = rectangle ? *rectangle : (*source)->bounds;
  RowShape shape{bitsOfDepth(depth), std::max(r.right - r.left, 0)};
  if (!shape.isValid()) shape.depth = 32;  // whichever depth is chosen later, this is enough
  const std::int64_t largest = largestFrameSize(shape, std::max(r.bottom - r.top, 0), sources);
  // The sum is kept in 64 bits so that it can be compared before it is narrowed. On this error the
  // caller's size is left untouched.
  if (largest > std::numeric_limits<std::int32_t>::max()) return memoryFullError;
  *size = static_cast<std::int32_t>(largest);
  return noError;
}

// Leaves no room for an image map. A caller that will pass one among the sources needs the answer
// of maxSizeWithSources, because the map is written into the same buffer ahead of the frame.
std::int32_t maxSize(Codec& codec, PixelMap** source, const Rectangle* rectangle,
                     std::int16_t depth, std::uint32_t quality, std::int32_t* size) {
  return maxSizeWithSources(codec, source, rectangle, depth, quality, nullptr, size);
}

std::int32_t compressedSize(Codec&, ImageDescription**, const std::uint8_t* data,
                            std::int32_t dataSize, const DataLoadingProcRecord* loader,
                            std::int32_t* size) {
  return measureFrame(data, dataSize, loader, *size);
}

std::int32_t hitValue(Codec&, ImageDescription** description, const std::uint8_t* data,
                      std::int32_t size, PointVH where, std::uint8_t* hit) {
  // Checked before the handle is followed; the caller's hit value isn't written in this case.
  if (!description || !data) return parameterError;
  const ImageDescription image = **description;
  return hitTest({bitsOfDepth(image.depth), image.width}, image.height, data, size, where, *hit);
}

std::int32_t hitsAnything(Codec& codec, ImageDescription** description, const std::uint8_t* data,
                          std::int32_t size, PointVH where, std::int32_t* hit, std::int32_t) {
  // Starts at 0 so that a missing description or missing data reports no hit along with the error.
  // Any other value counts as 1.
  std::uint8_t value = 0;
  const std::int32_t result = hitValue(codec, description, data, size, where, &value);
  *hit = value != 0;
  return result;
}

}  // namespace

// The one exported entry. The table ties each selector to a free function that takes the Codec or
// to one of its methods, so a new request needs a line here as well as its handler.
extern "C" [[gnu::visibility("default")]] Word RLE_CDComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      Codec, componentVersion, KeepsBaseTarget,
      Answers<CodecGetInfo, &Codec::getInfo<runLengthInfoId>>,
      Answers<CodecGetCompressionTime, compressionTime>,
      Answers<CodecGetMaxCompressionSize, maxSize>,
      Answers<CodecGetMaxCompressionSizeWithSources, maxSizeWithSources>,
      Answers<CodecPreflightCompress, &Codec::preflightCompress>,
      Answers<CodecBandCompress, &Codec::compressBand>, Answers<CodecBusy, &Codec::busy>,
      Answers<CodecGetCompressedImageSize, compressedSize>, Answers<CodecHitTestData, hitValue>,
      Answers<CodecHitTestDataWithFlags, hitsAnything>,
      Answers<ExamineBandRequest, &Codec::examine>,
      Answers<ReportBandNeeds, needBandState<BandState>>, Answers<StartBand, &Codec::startBand>,
      Answers<DecodeBand, &Codec::decodeBand>, Accepts<FinishBand>, Accepts<BandQueueOpening>,
      Accepts<BandQueueClosing>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold::run_length
