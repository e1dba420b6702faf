// Which codec a choice means, opening and closing it, and what it says about itself.

#include "imagecompression/registry/codec_choice.h"

#include <lumenfold/codec_search.h>

#include <bit>
#include <unordered_map>

#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"
#include "imagecompression/manager.h"

namespace lumenfold {
namespace {

/// The instances that the manager has opened, and how often each has been handed out. All others
/// belong to a client.
std::unordered_map<InstanceReference, int> openedCodecs;

/// Of the codec that was last asked.
struct CachedInfo {
  CodecChoice codec = 0;
  std::uint32_t registryCounts[2] = {};  // by kind
  CodecInfoRecord info{};
} cached;

// ---- Choosing ----------------------------------------------------------------------------------

ComponentReference findNextCodecComponent(ComponentReference after, FourCharacterCode type,
                                          CodecKind kind, std::uint32_t flags, std::uint32_t mask) {
  const ComponentDescription wanted{componentTypeOf(kind), type, 0, flags, mask};
  return FindNextMatchingComponent(after, &wanted);
}

bool isBetter(const CodecInfoRecord& later, const CodecInfoRecord& best, CodecChoice choice,
              CodecKind kind) {
  if (choice == CodecChoiceFastest) return speedOf(later, kind) <= speedOf(best, kind);
  if (choice == CodecChoiceSmallest) return later.compressionLevel > best.compressionLevel;
  return kind == compressorKind ? later.compressionAccuracy > best.compressionAccuracy
                                : later.decompressionAccuracy > best.decompressionAccuracy;
}

ComponentReference resolveCodecChoice(CodecChoice choice, FourCharacterCode type, CodecKind kind,
                                      std::uint32_t flags, std::uint32_t mask) {
  const auto next = [&](ComponentReference after) {
    return findNextCodecComponent(after, type, kind, flags, mask);
  };
  if (choice == CodecChoiceAny) return next(0);
  const CodecChoice last = kind == compressorKind ? CodecChoiceSmallest : CodecChoiceMostAccurate;
  if (choice > 0 || choice < last) return 0;
  ComponentReference best = 0;
  CodecInfoRecord bestInfo{};
  for (ComponentReference each = next(0); each != 0; each = next(each)) {
    CodecInfoRecord info{};
    if (CodecGetInfo(each, &info) != noError) continue;
    if (best != 0 && !isBetter(info, bestInfo, choice, kind)) continue;
    best = each;
    bestInfo = info;
  }
  return best;
}

ErrorCode findCodecComponents(FourCharacterCode type, CodecChoice codec,
                              ComponentReference* compressor, ComponentReference* decompressor) {
  if (compressor) *compressor = resolveCodecChoice(codec, type, compressorKind, 0, 0);
  if (decompressor) *decompressor = resolveCodecChoice(codec, type, decompressorKind, 0, 0);
  return (compressor && *compressor) || (decompressor && *decompressor) ? noError : noCodecError;
}

// ---- Opening and closing -----------------------------------------------------------------------

InstanceReference openCodecInstance(CodecChoice codec, FourCharacterCode type, CodecKind kind,
                                    std::uint32_t flags, std::uint32_t mask, ErrorCode* outError) {
  const auto answer = [outError](ErrorCode error, InstanceReference instance = 0) {
    if (outError) *outError = error;
    return instance;
  };
  if (type == 0) return answer(parameterError);
  if (codec > 0 && TakeInstanceError(codec) != badComponentError) {
    if (const auto own = openedCodecs.find(codec); own != openedCodecs.end()) ++own->second;
    return answer(noError, codec);
  }
  const ComponentReference component =
      codec > 0 ? codec : resolveCodecChoice(codec, type, kind, flags, mask);
  if (component == 0) return answer(noCodecError);
  const InstanceReference instance = OpenComponentInstance(component);
  if (instance == 0) return answer(codecOpenError);
  openedCodecs[instance] = 1;
  return answer(noError, instance);
}

ErrorCode closeCodecInstance(InstanceReference instance) {
  const auto own = openedCodecs.find(instance);
  if (own == openedCodecs.end() || --own->second > 0) return noError;
  openedCodecs.erase(own);
  return errorOf(CloseComponentInstance(instance));
}

// ---- Information -------------------------------------------------------------------------------

ErrorCode readCodecInfoCached(CodecChoice codec, FourCharacterCode type, CodecKind kind,
                              CodecInfoRecord* out) {
  if (!out) return parameterError;
  const std::uint32_t count = LookUpRegistryPair(componentTypeOf(kind));
  if (std::exchange(cached.registryCounts[kind == compressorKind], count) != count)
    cached.codec = 0;
  if (codec <= 0 && (codec = resolveCodecChoice(codec, type, kind, 0, 0)) == 0) return noCodecError;
  if (codec != cached.codec) {
    const OpenCodec instance(codec, type, kind);
    CodecInfoRecord info{};
    const ErrorCode error = instance ? errorOf(CodecGetInfo(instance, &info)) : instance.error();
    cached.codec = error == noError ? codec : 0;
    cached.info = info;
    if (error != noError) return error;
  }
  *out = cached.info;
  return noError;
}

ErrorCode lookUpCodecInfo(CodecInfoRecord* out, FourCharacterCode type, CodecChoice codec) {
  if (!out) return parameterError;
  ErrorCode error = noError;
  for (const CodecKind kind : {compressorKind, decompressorKind}) {
    error = OpenCodec(codec, type, kind).error();
    if (error == noError) return readCodecInfoCached(codec, type, kind, out);
  }
  return error;
}

// ---- Depths ------------------------------------------------------------------------------------

constexpr int colorDepthCount = 7, greyDepthCount = 4;  // in this order among the format flags

/// Drops the depths with fewer bits than are wanted, as far as a deeper one can stand in.
std::uint32_t withoutShallowDepths(std::uint32_t flags, int count, int bits) {
  flags &= (1u << count) - 1;
  for (int place = 0; place < count && 1 << place < bits; ++place)
    if (flags >> (place + 1) != 0) flags &= ~(1u << place);
  return flags;
}

std::int16_t pickCodecDepth(std::uint32_t formatFlags, std::int16_t depth) {
  const std::int16_t* known = std::ranges::find(codecFormatDepths, depth);
  if (known == std::end(codecFormatDepths)) return 0;
  if (formatFlags >> (known - codecFormatDepths) & 1) return depth;
  const int bits = bitsOfDepth(depth);
  const int color = std::countr_zero(withoutShallowDepths(formatFlags, colorDepthCount, bits));
  const int grey =
      std::countr_zero(withoutShallowDepths(formatFlags >> colorDepthCount, greyDepthCount, bits));
  const bool hasColor = color < colorDepthCount, hasGrey = grey < greyDepthCount;
  if (hasGrey && (!hasColor || (isGreyDepth(depth) && grey <= color)))
    return codecFormatDepths[colorDepthCount + grey];
  return hasColor ? codecFormatDepths[color] : 0;
}

std::int16_t chooseCompressionDepth(CodecChoice codec, FourCharacterCode type, std::int16_t depth,
                                    std::int16_t fallbackDepth) {
  CodecInfoRecord info{};
  readCodecInfoCached(codec, type, compressorKind, &info);
  return pickCodecDepth(info.formatFlags, depth != 0 ? depth : fallbackDepth);
}

constexpr Implementation operations[] = {
    implements<FindNextCodecComponent, findNextCodecComponent>(),
    implements<ResolveCodecChoice, resolveCodecChoice>(),
    implements<FindCodecComponents, findCodecComponents>(),
    implements<OpenCodecInstance, openCodecInstance>(),
    implements<CloseCodecInstance, closeCodecInstance>(),
    implements<ReadCodecInfoCached, readCodecInfoCached>(),
    implements<LookUpCodecInfo, lookUpCodecInfo>(),
    implements<PickCodecDepth, pickCodecDepth>(),
    implements<ChooseCompressionDepth, chooseCompressionDepth>(),
};
const OperationList codecChoiceOperations{operations};

}  // namespace

void forgetCodecs() {
  openedCodecs.clear();
  cached = {};
}

}  // namespace lumenfold
