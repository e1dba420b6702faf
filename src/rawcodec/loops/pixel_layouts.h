// How the pixel formats lie in memory. Loops calculate with two working formats, 'BGRA' (the value
// 0xAARRGGBB) and 'L555' (0RRRRRGGGGGBBBBB); a layout says how its pixels become these and back.
// The formulas of the 32-bit layouts take one pixel or four at a time.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace lumenfold::raw {

static_assert(std::endian::native == std::endian::little);

using FourPixels = std::uint32_t __attribute__((vector_size(16)));
using EightHalves = std::uint16_t __attribute__((vector_size(16)));

/// Pixels need no alignment.
template <typename Value>
inline Value load(const std::uint8_t* from) {
  Value value;
  std::memcpy(&value, from, sizeof value);
  return value;
}
template <typename Value>
inline void store(std::uint8_t* to, Value value) {
  std::memcpy(to, &value, sizeof value);
}

inline constexpr std::uint32_t colorBits = 0x00FFFFFF;
inline constexpr std::uint16_t colorBits555 = 0x7FFF;

/// The top five bits of each component.
constexpr std::uint16_t cutTo555(std::uint32_t color) {
  return static_cast<std::uint16_t>((color >> 9 & 0x7C00) | (color >> 6 & 0x3E0) |
                                    (color >> 3 & 0x1F));
}

/// 0 is white.
constexpr std::uint8_t greyOf(std::uint32_t color) {
  const std::uint32_t sum =
      19589 * (color >> 16 & 0xFF) + 38443 * (color >> 8 & 0xFF) + 7497 * (color & 0xFF);
  return static_cast<std::uint8_t>(255 - ((sum + 0x8000) >> 16));
}

template <typename Pixels>
inline Pixels withHalvesExchanged(Pixels pixels) {
  return pixels << 16 | pixels >> 16;
}
inline std::uint32_t reversed(std::uint32_t pixel) { return __builtin_bswap32(pixel); }
inline FourPixels reversed(FourPixels pixels) {
  const auto halves = reinterpret_cast<EightHalves>(pixels);
  const EightHalves turned = halves << 8 | halves >> 8;
  return reinterpret_cast<FourPixels>(
      __builtin_shufflevector(turned, turned, 1, 0, 3, 2, 5, 4, 7, 6));
}

// ---- 32 bits: the names give the order in memory -----------------------------------------------

struct Bgra {
  static auto decode(auto stored) { return stored; }
  static auto encode(auto color) { return color; }
};
struct Argb {
  static auto decode(auto stored) { return reversed(stored); }
  static auto encode(auto color) { return reversed(color); }
};
struct Abgr {
  static auto decode(auto stored) { return stored >> 8 | stored << 24; }
  static auto encode(auto color) { return color << 8 | color >> 24; }
};
struct Rgba {
  static auto decode(auto stored) {
    return (stored & 0xFF00FF00) | withHalvesExchanged(stored & 0x00FF00FF);
  }
  static auto encode(auto color) { return decode(color); }
};

// ---- 24 bits -----------------------------------------------------------------------------------

struct Rgb {
  static constexpr int red = 0, blue = 2;
};
struct Bgr {
  static constexpr int red = 2, blue = 0;
};

// ---- 16 bits: the two 5-5-5 layouts carry bit 15 along -----------------------------------------

struct Little555 {
  static std::uint16_t decode(std::uint16_t stored) { return stored; }
  static std::uint16_t encode(std::uint16_t color) { return color; }
};
struct Big555 {
  static std::uint16_t decode(std::uint16_t stored) {
    return static_cast<std::uint16_t>(stored << 8 | stored >> 8);
  }
  static std::uint16_t encode(std::uint16_t color) { return decode(color); }
};
struct Little565 {
  static std::uint16_t decode(std::uint16_t stored) {
    return static_cast<std::uint16_t>((stored & 0xFFC0) >> 1 | (stored & 0x1F));
  }
  /// Green's sixth bit repeats its fifth.
  static std::uint16_t encode(std::uint16_t color) {
    return static_cast<std::uint16_t>((color & 0x7FE0) << 1 | (color & 0x3F));
  }
};

}  // namespace lumenfold::raw
