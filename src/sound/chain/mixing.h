// The arithmetic of mixing. Samples of 8 bits are offset binary and go through tables; those of 16
// bits are summed in 32 and clamped once. Samples may lie at any address.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace lumenfold::mixing {

struct Volumes {
  std::uint16_t left = 0x100, right = 0x100;
  friend bool operator==(const Volumes&, const Volumes&) = default;
};

// ---- 8 bits ------------------------------------------------------------------------------------

struct VolumeTables {
  explicit VolumeTables(Volumes = {});
  std::array<std::uint8_t, 256> left, right;
};

struct ByteSource {
  const std::uint8_t* samples;
  int channels;
  const VolumeTables* tables;
};

/// Into stereo frames; silence without a source. The mono sources come first. The list is used up.
void mixBytes(std::span<ByteSource> sources, std::span<std::uint8_t> stereo);

/// In place, into the first half.
void foldToMono(std::span<std::uint8_t> stereo);

// ---- 16 bits -----------------------------------------------------------------------------------

/// Sums are left and right for each frame.
void widenBytes(const std::uint8_t* samples, int channels, std::span<std::int32_t> sums);
void addWords(const void* samples, int channels, Volumes, std::span<std::int32_t> sums);
void clampSums(std::span<const std::int32_t> sums, int channels, std::int16_t* out);

}  // namespace lumenfold::mixing
