/*
 * Merges two compressed fields into one compressed image by means of the codec for the output's
 * type. beginFieldMerge copies the descriptions and opens the codec, mergeFields can then run
 * repeatedly on the same record, and endFieldMerge deletes it with all it owns. The record's tag
 * is checked before it is used.
 */
#include <lumenfold/field_merging.h>

#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"
#include "imagecompression/registry/codec_choice.h"

namespace lumenfold {

struct FieldMergeRecord {
  static constexpr FourCharacterCode ownTag = "ifs "_4cc;
  FourCharacterCode tag = ownTag;
  OpenCodec compressor;
  OwnedRecord<ImageDescription> first, second, output;
};

namespace {

bool isFieldMerge(const FieldMergeRecord* record) {
  return record && record->tag == FieldMergeRecord::ownTag;
}

ErrorCode beginFieldMerge(FieldMergeRecord** out, ImageDescription** first,
                          ImageDescription** second, ImageDescription** output) {
  if (!out || !first || !isImageDescription(output)) return parameterError;
  *out = nullptr;
  // Until release, an early return frees the record and the copies made so far, and the caller's
  // pointer stays null.
  auto record = std::make_unique<FieldMergeRecord>();
  // The second description may be left out, but mergeFields then refuses flags that name a second
  // field.
  if (!(record->first = copyOfRecord(first)) || !(record->output = copyOfRecord(output)) ||
      (second && !(record->second = copyOfRecord(second))))
    return memoryFullError;
  record->compressor = OpenCodec(CodecChoiceAny, (*output)->codecType, compressorKind);
  if (!record->compressor) return record->compressor.error();
  *out = record.release();
  return noError;
}

ErrorCode mergeFields(FieldMergeRecord* record, std::uint32_t flags, const void* first,
                      std::int32_t firstSize, const void* second, std::int32_t secondSize,
                      void* output, std::int32_t* outputSize) {
  if (!isFieldMerge(record) || !first || firstSize == 0 || !(flags & firstFieldFlags) || !output ||
      !outputSize)
    return parameterError;
  // The second field's data and description are needed only when the flags mention that field; the
  // first field's are needed on each call.
  if ((flags & secondFieldFlags) && (!second || secondSize == 0 || !record->second))
    return parameterError;
  return errorOf(CodecMergeFields(
      record->compressor, flags, static_cast<const std::uint8_t*>(first), firstSize,
      record->first.get(), static_cast<const std::uint8_t*>(second), secondSize,
      record->second.get(), static_cast<std::uint8_t*>(output), outputSize, record->output.get()));
}

ErrorCode endFieldMerge(FieldMergeRecord* record) {
  if (!isFieldMerge(record)) return parameterError;
  delete record;
  return noError;
}

constexpr Implementation operations[] = {
    implements<BeginFieldMerge, beginFieldMerge>(),
    implements<MergeFields, mergeFields>(),
    implements<EndFieldMerge, endFieldMerge>(),
};
const OperationList fieldMergeOperations{operations};

}  // namespace
}  // namespace lumenfold
