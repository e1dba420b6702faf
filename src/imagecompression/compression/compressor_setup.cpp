// Before a frame is compressed: which codec, at what depth and with which colours.

#include "drawing/colors/colors.h"
#include "drawing/offscreen/offscreen_worlds.h"
#include "frame/operations.h"
#include "imagecompression/compression/compression.h"
#include "imagecompression/registry/codec_choice.h"

namespace lumenfold {
namespace {

// Returns quietly on null or when the handle can't grow to a whole record, so setUp has to look at
// the description itself afterwards.
void describeCompressedSequence(Sequence& sequence, const CodecInfoRecord* info, std::int16_t width,
                                std::int16_t height, FixedPoint horizontalResolution,
                                FixedPoint verticalResolution, ImageDescription** description) {
  if (!description || !info) return;
  // Cutting to the bare record also drops a colour table and extensions left behind it by earlier
  // use. The length test on the next line notices a resize that failed.
  ResizeHandle(asHandle(description), imageDescriptionSize);
  if (!isImageDescription(description)) return;
  **description = {.size = imageDescriptionSize,
                   .codecType = sequence.codecType,
                   .version = info->version,
                   .revision = info->revision,
                   .vendor = info->vendor,
                   .temporalQuality = sequence.compression.temporalQuality,
                   .spatialQuality = sequence.compression.spatialQuality,
                   .width = width,
                   .height = height,
                   .horizontalResolution = horizontalResolution,
                   .verticalResolution = verticalResolution,
                   .frameCount = 1,
                   .depth = sequence.depth,
                   .colorTableId = noColorTableId};
  std::ranges::copy(info->name, (*description)->name);
}

// Keeps the table alive in the state and points colorTable at it. The rest of the code reads only
// colorTable, which may be the client's table as well as this one. A null argument counts as lack
// of memory.
ErrorCode ownColors(CompressionState& state, OwnedRecord<ColorLookupTable> colors) {
  state.ownedColorTable = std::move(colors);
  state.colorTable = state.ownedColorTable.get();
  return state.colorTable ? noError : memoryFullError;
}

/// Than the standard ones of its depth, which is the image's.
bool hasOtherColors(const PixelMap& source, std::int16_t depth) {
  // A standard table has its depth as its seed: at depth 8, a source table with seed 8 is the
  // standard one, and one with seed 1000 is not.
  return source.pixelSize == depth && source.colorTable &&
         !std::cmp_equal(colorSeedOf(source.colorTable), depth);
}

/// The standard colours of the depth, unless the client or a source of that depth has others.
ErrorCode chooseColors(Sequence& sequence, const PixelMap& source) {
  CompressionState& state = sequence.compression;
  const std::int16_t depth = sequence.depth;
  // Grey comes first: the depth alone fixes the colours, so a client's table is replaced by the
  // standard grey one.
  if (isGreyDepth(depth)) {
    (*sequence.description)->colorTableId = depth;
    return ownColors(state, OwnedRecord<ColorLookupTable>(GetColorTableResource(depth)));
  }
  // A client's table counts only if indexes of this depth can reach all its entries: at depth 4
  // the limit is 16, so a table of 256 is dropped. The 64-bit shift keeps the limit right at depth
  // 32.
  if (state.colorTable && std::ssize(entriesOf(state.colorTable)) <= std::int64_t{1} << depth)
    return SetDescriptionColorTable(sequence.description, state.colorTable);
  state.colorTable = nullptr;
  if (depth > 8) return noError;
  (*sequence.description)->colorTableId = depth;
  // The depth stored just above already names the standard table, and it stands unless the
  // source's own table replaces it below.
  if (!hasOtherColors(source, depth)) return noError;
  if (const ErrorCode error = ownColors(state, copyOfRecord(source.colorTable))) return error;
  return SetDescriptionColorTable(sequence.description, state.colorTable);
}

ErrorCode setUp(Sequence& sequence, const CodecChainEntry& codec, const PixelMap& source) {
  CodecInfoRecord info;
  if (const ErrorCode error =
          ReadCodecInfoCached(codec.component, sequence.codecType, compressorKind, &info))
    return error;
  // The codec's formats decide the depth that is really used, and all that follows (description,
  // colours, wanted pixels) reads this changed value. Zero means that no depth fits.
  sequence.depth = PickCodecDepth(info.formatFlags, sequence.depth);
  if (sequence.depth == 0) return parameterError;
  // With its corner at the origin, right and bottom are the width and the height: a source from
  // left 20, top 10 to right 340, bottom 250 gives 320 by 240.
  const Rectangle size = movedToOrigin(sequence.sourceRect);
  describeCompressedSequence(sequence, &info, size.right, size.bottom, source.horizontalResolution,
                             source.verticalResolution, sequence.description);
  if (!isImageDescription(sequence.description)) return memoryFullError;
  const ErrorCode error = chooseColors(sequence, source);
  // After a failure this stays false, so the next prepareCompressor does the whole setup again.
  sequence.compression.setUp = error == noError;
  // The description is new, so no format counts as agreed with the codec until preflight has
  // succeeded.
  sequence.compression.sourceFormat = 0;
  return error;
}

// For a source that was compressed before, a codec that recompresses is tried first, and any
// fitting codec after that. Temporal ability is asked for only when the temporal quality isn't 0.
CodecChainEntry* findCompressor(Sequence& sequence, bool amongAll, ErrorCode& error) {
  const std::uint32_t needed = sequence.compression.temporalQuality != 0 ? codecFlag::temporal : 0;
  CodecChainEntry* codec = nullptr;
  if (sequence.callFlags & compressFlag::wasCompressed)
    codec =
        chooseCodec(sequence, {compressorKind, needed | codecFlag::recompresses, amongAll}, error);
  return codec ? codec : chooseCodec(sequence, {compressorKind, needed, amongAll}, error);
}

ErrorCode preflight(Sequence& sequence, InstanceReference codec) {
  CodecCompressParams& params = sequence.compression.params;
  // Resets what an earlier codec or an earlier preflight answered, so that nothing of it leaks
  // into this one.
  CodecCapabilities& answer = sequence.capabilities = {.bandMinimum = 1, .bandIncrement = 1};
  params.bufferWidth = params.bufferHeight = 0;
  const std::int32_t result = CodecPreflightCompress(codec, &params);
  if (result != noError) return result == badInstanceResult ? memoryFullError : errorOf(result);
  // Negative extensions would make the extended rectangle in wantedPixelsOf smaller than the
  // image.
  answer.extendWidth = std::max<std::int16_t>(answer.extendWidth, 0);
  answer.extendHeight = std::max<std::int16_t>(answer.extendHeight, 0);
  if ((answer.capabilityFlags & codecCan::chooseBufferSize) && params.bufferWidth > 0 &&
      params.bufferHeight > 0) {
    (*sequence.description)->width = static_cast<std::int16_t>(params.bufferWidth);
    (*sequence.description)->height = static_cast<std::int16_t>(params.bufferHeight);
  } else {
    // Without the flag, or with only one positive side, the answer is no buffer size at all, and
    // the description keeps the size it has.
    params.bufferWidth = params.bufferHeight = 0;
  }
  return noError;
}

constexpr Implementation operations[] = {
    implements<DescribeCompressedSequence, onSequence<describeCompressedSequence>>(),
};
const OperationList compressorSetupOperations{operations};

}  // namespace

// Compares seeds, not entries. With a table in use, the colours matter only if the source or the
// compressed image has fewer than 16 bits: a 32-bit source at depth 24 never differs, while at
// depth 8 its seed is compared.
bool differsInColors(const Sequence& sequence, const PixelMap& source) {
  const std::int16_t depth = sequence.depth;
  const std::uint32_t sourceSeed = colorSeedOf(source.colorTable);
  if (isGreyDepth(depth))
    return sourceSeed != standardColorSeed(static_cast<FourCharacterCode>(depth));
  if (ColorLookupTable** const colors = sequence.compression.colorTable)
    return (source.pixelSize < 16 || depth < 16) && sourceSeed != colorSeedOf(colors);
  return depth <= 8 && hasOtherColors(source, depth);
}

ErrorCode prepareCompressor(Sequence& sequence, const PixelMap& source) {
  CompressionState& state = sequence.compression;
  // The codec that has the frames before this one goes on.
  if (state.setUp && sequence.codecInstance != 0 && state.sourceFormat == formatOf(source))
    return noError;
  ErrorCode refusal = noError;
  // Each round either returns or excludes one more codec. Only the first searches among all.
  for (bool amongAll = true;; amongAll = false) {
    ErrorCode error = noError;
    CodecChainEntry* const codec = findCompressor(sequence, amongAll, error);
    // Once a codec has refused, its reason is reported rather than the failure to find another
    // one.
    if (!codec) return refusal != noError ? refusal : error;
    sequence.codecInstance = codec->instance;
    // An error here ends the search, whereas a refused preflight only moves on to the next codec.
    if (!state.setUp && (error = setUp(sequence, *codec, source)) != noError) return error;
    refusal = preflight(sequence, codec->instance);
    // Zero after a refusal keeps a later call from going on with this instance as if it had
    // agreed.
    state.sourceFormat = refusal == noError ? formatOf(source) : 0;
    if (refusal == noError) return noError;
    codec->excluded = true;
  }
}

WantedPixels wantedPixelsOf(const Sequence& sequence, const PixelMap& source) {
  const CodecCapabilities& codec = sequence.capabilities;
  const int size = codec.wantedPixelSize > 0 ? codec.wantedPixelSize : source.pixelSize;
  WantedPixels wanted{.format = static_cast<FourCharacterCode>(size),
                      .image = imageRectOf(sequence.description)};
  // The image plus the margin that the codec asks for: 321 by 243 with extensions of 7 and 5
  // becomes 328 by 248.
  wanted.extended =
      rectOfSize(wanted.image.right + codec.extendWidth, wanted.image.bottom + codec.extendHeight);
  // Indexes of the sequence's own depth go with its table, and grey depth 40 counts as 8 bits
  // here. Otherwise indexed pixels keep the source's colours; above 8 bits neither table is taken.
  if (size == bitsOfDepth(sequence.depth) && size <= 8) {
    wanted.colors = sequence.compression.colorTable;
  } else if (size == source.pixelSize && size <= 8) {
    wanted.colors = source.colorTable;
  }
  return wanted;
}

bool hasFormat(const PixelMap& map, FourCharacterCode wanted) {
  if (isLayoutCode(map.format) || needsWindowSystem(map)) return false;
  // A colour map can have as many bits as a grey one, so only the seed of its table tells them
  // apart.
  if (isGreyDepth(wanted) && colorSeedOf(map.colorTable) != standardColorSeed(wanted)) return false;
  return map.pixelSize == bitsPerPixel(wanted);
}

}  // namespace lumenfold
