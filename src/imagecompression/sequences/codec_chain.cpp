// The codecs that may serve a sequence, and which of them does.

#include <lumenfold/codec_search.h>

#include "frame/operations.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/reports.h"

namespace lumenfold {
namespace {

void dropStaleCodecChain(Sequence& sequence) {
  const auto isGone = [](const CodecChainEntry& entry) {
    return !ResolveComponentReference(entry.component);
  };
  if (std::ranges::any_of(sequence.codecChain, isGone)) closeCodecChain(sequence);
}

void buildChain(Sequence& sequence, CodecKind kind) {
  if (sequence.requestedCodec > 0) return adoptCodec(sequence, sequence.requestedCodec, 0);
  ComponentReference each = 0;
  while ((each = FindNextCodecComponent(each, sequence.codecType, kind, 0, 0)) != 0) {
    CodecChainEntry entry{.component = each};
    ComponentDescription description;
    if (GetComponentDescription(each, &description, nullptr, nullptr, nullptr) != noError ||
        CodecGetInfo(each, &entry.info) != noError)
      continue;
    entry.componentFlags = description.flags;
    entry.speed = speedOf(entry.info, kind);
    sequence.codecChain.push_back(entry);
  }
}

/// A codec that the client has named need not have the flags.
CodecChainEntry* fastestCandidate(Sequence& sequence, CodecWish wish) {
  CodecChainEntry* best = nullptr;
  for (CodecChainEntry& entry : sequence.codecChain) {
    if (wish.amongAll) entry.excluded = false;
    const bool able =
        wish.flags == 0 || (entry.componentFlags & wish.flags) || sequence.requestedCodec > 0;
    if (able && !entry.excluded && !entry.failed && (!best || entry.speed < best->speed))
      best = &entry;
  }
  return best;
}

CodecChainEntry* chooseSequenceCodec(ImageSequence reference, std::uint32_t flags, Word,
                                     std::uint32_t options, ErrorCode* outError) {
  ErrorCode error = parameterError;
  const SharedSequence sequence = findSequence(reference);
  const CodecWish wish{options & chooseCompressor ? compressorKind : decompressorKind, flags,
                       (options & chooseAmongAll) != 0};
  CodecChainEntry* entry = sequence ? chooseCodec(*sequence, wish, error) : nullptr;
  if (outError) *outError = error;
  return entry;
}

ErrorCode setSequenceCodecChain(Sequence& sequence, ComponentReference component) {
  adoptCodec(sequence, component, 0);
  return noError;
}

// ---- Questions for a sequence's codec ----------------------------------------------------------

ErrorCode estimateWithSources(Sequence& sequence, PixelMap** pixels, std::int32_t* size) {
  if (!size) return parameterError;
  const OpenCodec codec(CodecChoiceAny, sequence.codecType, compressorKind);
  if (!codec) return codec.error();
  return errorOf(CodecGetMaxCompressionSizeWithSources(
      codec, pixels, &sequence.sourceRect, sequence.depth, sequence.compression.spatialQuality,
      firstSourceOf(sequence), size));
}

InstanceReference decompressorOf(Sequence& sequence, ErrorCode& error) {
  if (sequence.codecInstance != 0) return sequence.codecInstance;
  const CodecChainEntry* entry = chooseCodec(sequence, {}, error);
  return entry ? entry->instance : 0;
}

ErrorCode hitTest(Sequence& sequence, const void* data, std::int32_t size, PointVH where,
                  std::uint8_t* hit) {
  if (!data || !hit) return parameterError;
  ErrorCode error = noError;
  const InstanceReference codec = decompressorOf(sequence, error);
  if (codec == 0) return error;
  return errorOf(CodecHitTestData(codec, sequence.description,
                                  static_cast<const std::uint8_t*>(data), size, where, hit));
}

ErrorCode hitTestWithFlags(Sequence& sequence, const void* data, std::int32_t size, PointVH where,
                           std::int32_t* hit, std::int32_t flags) {
  if (!data || !hit) return parameterError;
  ErrorCode error = noError;
  const InstanceReference codec = decompressorOf(sequence, error);
  if (codec == 0) return error;
  error = errorOf(CodecHitTestDataWithFlags(codec, sequence.description,
                                            static_cast<const std::uint8_t*>(data), size, where,
                                            hit, flags));
  if (!isUnanswered(error) && error != codecUnsupportedError) return error;
  std::uint8_t plainHit = 0;
  error = hitTest(sequence, data, size, where, &plainHit);
  if (error == noError) *hit = plainHit;
  return error;
}

constexpr Implementation operations[] = {
    implements<ChooseSequenceCodec, chooseSequenceCodec>(),
    implements<DropStaleCodecChain, onSequence<dropStaleCodecChain>>(),
    implements<CloseSequenceCodecChain, onSequence<closeCodecChain>>(),
    implements<SetSequenceCodecChain, onSequence<setSequenceCodecChain>>(),
    implements<EstimateMaxCompressedSizeWithSources, onSequence<estimateWithSources>>(),
    implements<HitTestSequenceData, onSequence<hitTest>>(),
    implements<HitTestSequenceDataWithFlags, onSequence<hitTestWithFlags>>(),
};
const OperationList codecChainOperations{operations};

}  // namespace

CodecChainEntry* chooseCodec(Sequence& sequence, CodecWish wish, ErrorCode& error) {
  const std::uint32_t count = LookUpRegistryPair(componentTypeOf(wish.kind));
  if (std::exchange(sequence.registryCount, count) != count) dropStaleCodecChain(sequence);
  if (sequence.codecChain.empty()) buildChain(sequence, wish.kind);
  CodecChainEntry* entry = fastestCandidate(sequence, wish);
  error = entry ? noError : noCodecError;
  if (!entry || entry->instance != 0) return entry;
  entry->instance =
      OpenCodecInstance(entry->component, sequence.codecType, wish.kind, 0, 0, &error);
  if (entry->instance == 0) {
    // As good as a refusal: another one may open.
    entry->excluded = true;
    ErrorCode ignored;
    entry = chooseCodec(sequence, {wish.kind, wish.flags, false}, ignored);
    if (entry) error = noError;
  } else if (sequence.clientTimeBase) {
    CodecSetTimeBase(entry->instance, sequence.clientTimeBase);
  }
  return entry;
}

void adoptCodec(Sequence& sequence, CodecChoice codec, InstanceReference instance) {
  closeCodecChain(sequence);
  sequence.codecChain.push_back({.component = codec, .instance = instance});
}

void closeCodecChain(Sequence& sequence) {
  finishFrames(sequence);
  sequence.codecInstance = 0;
  for (const CodecChainEntry& entry : std::exchange(sequence.codecChain, {}))
    if (entry.instance != 0) CloseCodecInstance(entry.instance);
}

}  // namespace lumenfold
