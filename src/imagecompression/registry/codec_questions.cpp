// The list of compressors, and questions for which a codec is opened, asked and closed.

#include <lumenfold/codec_search.h>

#include <vector>

#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"
#include "imagecompression/registry/codec_choice.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// ---- The list ----------------------------------------------------------------------------------

CodecListEntry describeCompressor(ComponentReference component, FourCharacterCode type,
                                  bool byComponent) {
  CodecListEntry entry{.type = type};
  if (CodecInfoRecord info{}; CodecGetInfo(component, &info) == noError) {
    std::ranges::copy(info.name, entry.typeName);
  } else {
    entry.typeName[0] = sizeof type;
    storeBigEndian(entry.typeName + 1, type);
  }
  if (!byComponent) return entry;
  entry.codec = component;
  entry.name = AllocateHandle(0);
  ComponentDescription description;
  GetComponentDescription(component, &description, entry.name, nullptr, nullptr);
  return entry;
}

ErrorCode listCompressors(CodecList** out, std::int16_t byComponent) {
  if (!out) return parameterError;
  std::vector<CodecListEntry> entries;
  ComponentReference each = 0;
  while ((each = FindNextCodecComponent(each, 0, compressorKind, 0, 0)) != 0) {
    ComponentDescription description;
    if (GetComponentDescription(each, &description, nullptr, nullptr, nullptr) != noError) continue;
    const FourCharacterCode type = description.subtype;
    if (byComponent || std::ranges::find(entries, type, &CodecListEntry::type) == entries.end())
      entries.push_back(describeCompressor(each, type, byComponent));
  }
  const std::size_t size = sizeof(CodecList) + entries.size() * sizeof(CodecListEntry);
  *out = static_cast<CodecList*>(AllocateClearedPointer(static_cast<std::int32_t>(size)));
  if (!*out) {
    for (const CodecListEntry& entry : entries) destroyRecord(entry.name);
    return memoryFullError;
  }
  (*out)->count = static_cast<std::int16_t>(entries.size());
  std::ranges::copy(entries, (*out)->begin());
  return noError;
}

ErrorCode disposeCompressorList(CodecList* list) {
  if (!list) return parameterError;
  for (const CodecListEntry& entry : *list) destroyRecord(entry.name);
  DisposePointerBlock(list);
  return noError;
}

// ---- Questions for a compressor ----------------------------------------------------------------

std::int16_t pixelSizeOf(PixelMap** pixels) {
  return static_cast<std::int16_t>(pixels ? (*pixels)->pixelSize : 0);
}

ErrorCode estimateMaxCompressedSize(PixelMap** pixels, const Rectangle* part, std::int16_t depth,
                                    std::uint32_t quality, FourCharacterCode type,
                                    CodecChoice choice, std::int32_t* size) {
  if (!pixels || !size) return parameterError;
  const OpenCodec codec(choice, type, compressorKind);
  if (!codec) return codec.error();
  depth = ChooseCompressionDepth(choice, type, depth, pixelSizeOf(pixels));
  if (depth == 0) return parameterError;
  const Rectangle rect = part ? *part : (*pixels)->bounds;
  return errorOf(CodecGetMaxCompressionSize(codec, pixels, &rect, depth, quality, size));
}

ErrorCode estimateCompressionTime(PixelMap** pixels, const Rectangle* part, std::int16_t depth,
                                  FourCharacterCode type, CodecChoice choice,
                                  std::uint32_t* spatialQuality, std::uint32_t* temporalQuality,
                                  std::uint32_t* time) {
  const OpenCodec codec(choice, type, compressorKind);
  if (!codec) return codec.error();
  depth = ChooseCompressionDepth(choice, type, depth, pixelSizeOf(pixels));
  if (depth == 0) return parameterError;
  const Rectangle bounds = pixels ? (*pixels)->bounds : Rectangle{};
  if (!part && pixels) part = &bounds;
  std::uint32_t spatial = normalQuality, temporal = normalQuality, unwanted = 0;
  return errorOf(CodecGetCompressionTime(
      codec, pixels, part, depth, spatialQuality ? spatialQuality : &spatial,
      temporalQuality ? temporalQuality : &temporal, time ? time : &unwanted));
}

// ---- Questions for a decompressor --------------------------------------------------------------

ErrorCode measureCompressedImageSize(ImageDescription** description, const void* data,
                                     std::int32_t bufferSize, const DataLoadingProcRecord* loading,
                                     std::int32_t* size) {
  if (!isImageDescription(description) || !data || !size) return parameterError;
  const OpenCodec codec(CodecChoiceAny, (*description)->codecType, decompressorKind);
  if (!codec) return codec.error();
  return errorOf(CodecGetCompressedImageSize(
      codec, description, static_cast<const std::uint8_t*>(data), bufferSize, loading, size));
}

ErrorCode measureImageSimilarity(PixelMap** pixels, const Rectangle* part,
                                 ImageDescription** description, const void* data,
                                 FixedPoint* similarity) {
  if (!pixels || !isImageDescription(description) || !data || !similarity) return parameterError;
  const OpenCodec codec(CodecChoiceAny, (*description)->codecType, decompressorKind);
  if (!codec) return codec.error();
  const Rectangle rect = part ? *part : (*pixels)->bounds;
  const ErrorCode error = errorOf(CodecGetSimilarity(
      codec, pixels, &rect, description, static_cast<const std::uint8_t*>(data), similarity));
  if (error != codecUnsupportedError && !isUnanswered(error)) return error;
  return MeasureSimilarityByDecoding(pixels, &rect, description, data, similarity, codec);
}

constexpr Implementation operations[] = {
    implements<ListCompressors, listCompressors>(),
    implements<DisposeCompressorList, disposeCompressorList>(),
    implements<EstimateMaxCompressedSize, estimateMaxCompressedSize>(),
    implements<EstimateCompressionTime, estimateCompressionTime>(),
    implements<MeasureCompressedImageSize, measureCompressedImageSize>(),
    implements<MeasureImageSimilarity, measureImageSimilarity>(),
};
const OperationList codecQuestionOperations{operations};

}  // namespace
}  // namespace lumenfold
