// Plain types that every family of operations shares.
#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace lumenfold {

/// One argument or result between caller and routine; wide enough for an address.
using Word = std::intptr_t;

/// 0, or a negative code of errors.h.
using ErrorCode = std::int16_t;

/// The address of a block's record, whose first field is the block's current address. A handle to
/// a known record is written `Record**`; asHandle turns it into this type.
using Handle = void**;

template <typename Record>
Handle asHandle(Record** handle) {
  return reinterpret_cast<Handle>(handle);
}

/// Four characters in a number, the first in its highest byte: "moov"_4cc.
using FourCharacterCode = std::uint32_t;

inline namespace literals {
consteval FourCharacterCode operator""_4cc(const char* text, std::size_t length) {
  if (length != 4) __builtin_trap();  // so it doesn't compile
  FourCharacterCode code = 0;
  for (std::size_t i = 0; i < 4; ++i) code = code << 8 | static_cast<unsigned char>(text[i]);
  return code;
}
}  // namespace literals

/// Text behind a length byte, as the toolbox takes and gives it. An operation that fills one wants
/// room for 256 bytes.
using CountedText = std::uint8_t*;
using ConstCountedText = const std::uint8_t*;

inline std::string_view textOf(ConstCountedText text) {
  return {reinterpret_cast<const char*>(text + 1), text[0]};
}

/// Cuts what is longer than 255 characters.
inline void storeCounted(CountedText to, std::string_view text) {
  const std::size_t length = std::min<std::size_t>(text.size(), 255);
  std::copy_n(text.data(), length, to + 1);
  to[0] = static_cast<std::uint8_t>(length);
}

/// A counted text with its storage: `OpenResourceFileByName(CountedString("Titles"))`.
struct CountedString {
  std::uint8_t bytes[256] = {};

  CountedString() = default;
  explicit CountedString(std::string_view text) { storeCounted(bytes, text); }
  operator CountedText() { return bytes; }
  operator ConstCountedText() const { return bytes; }
  std::string_view view() const { return textOf(bytes); }
};

/// Signed 16.16 and signed 2.30 numbers.
using FixedPoint = std::int32_t;
using Fraction = std::int32_t;
inline constexpr FixedPoint fixedOne = 0x10000;
inline constexpr Fraction fractionOne = 0x40000000;

struct PointVH {
  std::int16_t v, h;
  friend bool operator==(const PointVH&, const PointVH&) = default;
};

/// Half-open: bottom and right lie outside.
struct Rectangle {
  std::int16_t top, left, bottom, right;
  friend bool operator==(const Rectangle&, const Rectangle&) = default;
};

struct RGBTriple {
  std::uint16_t red, green, blue;
  friend bool operator==(const RGBTriple&, const RGBTriple&) = default;
};

// Records of the drawing layer that others only pass on.
struct DrawingPort;
struct GraphicsDevice;
struct ScanRegion;
struct PixelMap;
struct ColorLookupTable;

}  // namespace lumenfold
