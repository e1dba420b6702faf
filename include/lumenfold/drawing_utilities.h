// Small helpers of the drawing layer: random numbers, bytes written as text, packing.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

inline constexpr Operation<0x1e, 109, std::int16_t()> RandomWord;
inline constexpr Operation<0x1e, 110, std::uint8_t*(void* destination, ConstCountedText)>
    HexTextToBytes;

/// Both pointers move past what was read and written.
inline constexpr Operation<
    0x1e, 217, void(const std::uint8_t** source, std::uint8_t** destination, std::int16_t count)>
    PackRunLengthBytes;
inline constexpr Operation<
    0x1e, 218, void(const std::uint8_t** source, std::uint8_t** destination, std::int16_t count)>
    UnpackRunLengthBytes;

}  // namespace lumenfold
