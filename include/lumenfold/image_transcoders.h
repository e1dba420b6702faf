// Transcoders turn data that no decompressor reads into data that one does. Sequences and still
// images look for one by themselves. Its subtype is the codec type that it reads, its manufacturer
// the one that it writes.
#pragma once

#include <lumenfold/image_types.h>

namespace lumenfold {

inline constexpr FourCharacterCode transcoderType = "imtc"_4cc;

/// The description that it answers is a new handle, which the caller destroys.
inline constexpr ComponentRequest<1,
                                  std::int32_t(ImageDescription** source, ImageDescription*** out,
                                               const void* data, std::int32_t size)>
    TranscoderBegin;
inline constexpr ComponentRequest<2, std::int32_t(const void* data, std::int32_t size, void** out,
                                                  std::int32_t* outSize)>
    TranscoderConvert;
inline constexpr ComponentRequest<3, std::int32_t(void* converted)> TranscoderDisposeData;
inline constexpr ComponentRequest<4, std::int32_t()> TranscoderEnd;

struct TranscoderRecord;

/// Destination type 0: any that can be decoded. noComponentError when there is no such transcoder.
inline constexpr Operation<
    0x03, 111,
    ErrorCode(TranscoderRecord** out, ImageDescription** source, FourCharacterCode destinationType,
              ImageDescription*** outDescription, const void* data, std::int32_t size)>
    BeginImageTranscoder;
inline constexpr Operation<0x03, 112, ErrorCode(TranscoderRecord*)> EndImageTranscoder;
inline constexpr Operation<0x03, 113,
                           ErrorCode(TranscoderRecord*, const void* data, std::int32_t size,
                                     void** out, std::int32_t* outSize)>
    TranscodeImageData;
inline constexpr Operation<0x03, 114, ErrorCode(TranscoderRecord*, void* converted)>
    DisposeTranscodedData;

}  // namespace lumenfold
