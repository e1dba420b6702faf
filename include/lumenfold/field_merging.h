// Two compressed fields of an interlaced frame become one image, by a compressor that can do it.
#pragma once

#include <lumenfold/image_types.h>

namespace lumenfold {

struct FieldMergeRecord;

/// The descriptions are copied; the second may be null.
inline constexpr Operation<0x03, 109,
                           ErrorCode(FieldMergeRecord** out, ImageDescription** first,
                                     ImageDescription** second, ImageDescription** output)>
    BeginFieldMerge;

/// The bits of the flags that tell the compressor what to do with each field.
inline constexpr std::uint32_t firstFieldFlags = 0x0F, secondFieldFlags = 0xF0;
inline constexpr Operation<
    0x03, 117,
    ErrorCode(FieldMergeRecord*, std::uint32_t flags, const void* first, std::int32_t firstSize,
              const void* second, std::int32_t secondSize, void* output, std::int32_t* outputSize)>
    MergeFields;
inline constexpr Operation<0x03, 118, ErrorCode(FieldMergeRecord*)> EndFieldMerge;

}  // namespace lumenfold
