// Packed bytes: a header of 0 to 127 has one more literal bytes behind it, one of -1 to -128 a byte
// that is repeated 1 - header times.
#pragma once

#include <cstdint>
#include <span>

namespace lumenfold {

/// Fills the destination and moves the source past what was read; false when the source ends first.
bool unpackRunLength(std::span<const std::uint8_t>& source, std::span<std::uint8_t> destination);

/// Answers the end of what was written: at most packedSizeLimit bytes. The headers count units of
/// one or two bytes; what is left of the source behind the last whole unit is not packed.
template <std::size_t unit = 1>
std::uint8_t* packRunLength(std::span<const std::uint8_t> source, std::uint8_t* destination);
constexpr std::size_t packedSizeLimit(std::size_t size) { return size + (size + 127) / 128; }

}  // namespace lumenfold
