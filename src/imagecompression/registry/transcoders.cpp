// Finding a transcoder for data that no decompressor reads, and calling it.

#include <lumenfold/image_transcoders.h>

#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"
#include "imagecompression/registry/codec_choice.h"

namespace lumenfold {

struct TranscoderRecord {
  FourCharacterCode tag = transcoderType;
  OwnedInstance instance;
};

namespace {

bool isTranscoder(const TranscoderRecord* record) {
  return record && record->tag == transcoderType;
}

/// The first type that a transcoder writes and a decompressor reads, or 0.
FourCharacterCode decodableTypeFor(FourCharacterCode sourceType) {
  const ComponentDescription wanted{transcoderType, sourceType};
  for (ComponentReference each = 0; (each = FindNextMatchingComponent(each, &wanted)) != 0;) {
    ComponentDescription found;
    if (GetComponentDescription(each, &found, nullptr, nullptr, nullptr) == noError &&
        OpenCodec(CodecChoiceAny, found.manufacturer, decompressorKind))
      return found.manufacturer;
  }
  return 0;
}

ErrorCode openTranscoder(FourCharacterCode from, FourCharacterCode to, OwnedInstance& instance) {
  const ComponentDescription wanted{transcoderType, from, to};
  ErrorCode error = noComponentError;
  for (ComponentReference each = 0; (each = FindNextMatchingComponent(each, &wanted)) != 0;) {
    instance = OwnedInstance(OpenComponentInstance(each));
    if (instance != 0) return noError;
    error = noHandlerComponentError;
  }
  return error;
}

/// A transcoder that began with a copy of the source's description has left the old name in it.
void renameAfterDecompressor(ImageDescription** source, ImageDescription** converted) {
  if (!std::ranges::equal((*source)->name, (*converted)->name)) return;
  CodecInfoRecord info;
  if (ReadCodecInfoCached(CodecChoiceAny, (*converted)->codecType, decompressorKind, &info) ==
      noError)
    std::ranges::copy(info.name, (*converted)->name);
}

ErrorCode endImageTranscoder(TranscoderRecord* record) {
  if (!isTranscoder(record)) return parameterError;
  const std::unique_ptr<TranscoderRecord> owned(record);
  TranscoderEnd(record->instance);
  return noError;
}

ErrorCode beginImageTranscoder(TranscoderRecord** out, ImageDescription** source,
                               FourCharacterCode destinationType,
                               ImageDescription*** outDescription, const void* data,
                               std::int32_t size) {
  if (outDescription) *outDescription = nullptr;
  if (!out || !isImageDescription(source) || !outDescription) return parameterError;
  *out = nullptr;
  const FourCharacterCode sourceType = (*source)->codecType;
  if (destinationType == 0) destinationType = decodableTypeFor(sourceType);
  if (sourceType == 0 || destinationType == 0) return noComponentError;
  auto record = std::make_unique<TranscoderRecord>();
  if (const ErrorCode error = openTranscoder(sourceType, destinationType, record->instance))
    return error;
  if (const ErrorCode error =
          errorOf(TranscoderBegin(record->instance, source, outDescription, data, size))) {
    endImageTranscoder(record.release());
    return error;
  }
  if (isImageDescription(*outDescription)) renameAfterDecompressor(source, *outDescription);
  *out = record.release();
  return noError;
}

ErrorCode transcodeImageData(TranscoderRecord* record, const void* data, std::int32_t size,
                             void** out, std::int32_t* outSize) {
  if (!isTranscoder(record) || !data || !out) return parameterError;
  return errorOf(TranscoderConvert(record->instance, data, size, out, outSize));
}

ErrorCode disposeTranscodedData(TranscoderRecord* record, void* converted) {
  if (!isTranscoder(record) || !converted) return parameterError;
  return errorOf(TranscoderDisposeData(record->instance, converted));
}

constexpr Implementation operations[] = {
    implements<BeginImageTranscoder, beginImageTranscoder>(),
    implements<EndImageTranscoder, endImageTranscoder>(),
    implements<TranscodeImageData, transcodeImageData>(),
    implements<DisposeTranscodedData, disposeTranscodedData>(),
};
const OperationList transcoderOperations{operations};

}  // namespace
}  // namespace lumenfold
