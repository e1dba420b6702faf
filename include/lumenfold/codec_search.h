// Which codecs there are, and questions that one of them answers without making a sequence.
#pragma once

#include <lumenfold/image_types.h>

namespace lumenfold {

inline constexpr Operation<0x03, 0, ErrorCode(std::uint32_t* out)> GetImageCompressionVersion;

struct CodecListEntry {
  ComponentReference codec;  // 0 in a list by type
  FourCharacterCode type;
  std::uint8_t typeName[32];  // counted
  Handle name;                // the component's own; null in a list by type
};

/// One block: the entries follow the count.
struct alignas(CodecListEntry) CodecList {
  std::int16_t count;
  CodecListEntry* begin() { return reinterpret_cast<CodecListEntry*>(this + 1); }
  CodecListEntry* end() { return begin() + count; }
};

/// One entry for each type, or for each component. The caller disposes of the list.
inline constexpr Operation<0x03, 1, ErrorCode(CodecList** out, std::int16_t byComponent)>
    ListCompressors;
inline constexpr Operation<0x03, 15, ErrorCode(CodecList*)> DisposeCompressorList;

/// Of the compressor; of the decompressor when the type has none.
inline constexpr Operation<0x03, 3,
                           ErrorCode(CodecInfoRecord* out, FourCharacterCode type, CodecChoice)>
    LookUpCodecInfo;
/// Either place may be null. An error only when nothing at all was found.
inline constexpr Operation<0x03, 35,
                           ErrorCode(FourCharacterCode type, CodecChoice,
                                     ComponentReference* compressor,
                                     ComponentReference* decompressor)>
    FindCodecComponents;

// A null rectangle is the pixel map's bounds, depth 0 its pixel size.
inline constexpr Operation<0x03, 4,
                           ErrorCode(PixelMap**, const Rectangle*, std::int16_t depth,
                                     std::uint32_t quality, FourCharacterCode type, CodecChoice,
                                     std::int32_t* size)>
    EstimateMaxCompressedSize;
inline constexpr Operation<0x03, 116, ErrorCode(ImageSequence, PixelMap**, std::int32_t* size)>
    EstimateMaxCompressedSizeWithSources;
/// The qualities come back as the codec will take them. Every pointer may be null.
inline constexpr Operation<
    0x03, 5,
    ErrorCode(PixelMap**, const Rectangle*, std::int16_t depth, FourCharacterCode type, CodecChoice,
              std::uint32_t* spatialQuality, std::uint32_t* temporalQuality, std::uint32_t* time)>
    EstimateCompressionTime;
inline constexpr Operation<0x03, 28,
                           ErrorCode(ImageDescription**, const void* data, std::int32_t bufferSize,
                                     const DataLoadingProcRecord*, std::int32_t* size)>
    MeasureCompressedImageSize;
/// From 0 to 1: the share of the rectangle's pixels that the compressed image has too. That is an
/// image of the rectangle, or of the whole map.
inline constexpr Operation<0x03, 29,
                           ErrorCode(PixelMap**, const Rectangle*, ImageDescription**,
                                     const void* data, FixedPoint* similarity)>
    MeasureImageSimilarity;

/// Whether the frame has a pixel at that point of the image.
inline constexpr Operation<0x03, 108,
                           ErrorCode(ImageSequence, const void* data, std::int32_t size, PointVH,
                                     std::uint8_t* hit)>
    HitTestSequenceData;
inline constexpr Operation<0x03, 135,
                           ErrorCode(ImageSequence, const void* data, std::int32_t size, PointVH,
                                     std::int32_t* hit, std::int32_t flags)>
    HitTestSequenceDataWithFlags;

}  // namespace lumenfold
