// Tables with which a codec turns colours into the pixels of an indexed or 16-bit device. Those
// who ask for the same source colours and the same device share one.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

/// The head of a table. What follows depends on its kind; words are in host order.
///
///   with source colours   256 words, each a group of pixels for that index; for a 4-bit device two
///                         words each. 1 bit: four rows of 8 pixels.
///   without               16,384 words, each a dithered group, at red:5 green:5 blue:4
///   dithering             64 x 64 signed offsets, and a ramp that holds a sum within 0 to 255
struct ColorIndexTable {
  std::uint32_t sourceSeed;  // 0: no source colours
  std::uint32_t destinationSeed;
  std::uint16_t reserved;
  std::uint16_t flags;

  std::uint32_t* words() { return reinterpret_cast<std::uint32_t*>(this + 1); }
  const std::uint32_t* words() const { return reinterpret_cast<const std::uint32_t*>(this + 1); }

  const std::int8_t* ditherOffsets() const {
    return reinterpret_cast<const std::int8_t*>(this + 1);
  }
  /// May be indexed from -24 to 279.
  const std::uint8_t* ditherRamp() const {
    return reinterpret_cast<const std::uint8_t*>(this) + ditherRampOffset;
  }
  static constexpr int ditherRampOffset = 4136;
};

/// Flags of a table; the second also asks for that kind.
inline constexpr std::uint16_t identityIndexTable = 0x8000, ditheringIndexTable = 0x4000;
/// Flags of an answer.
inline constexpr std::uint16_t indexTableTranslates = 0x8000, indexTableIsNew = 0x4000;

/// Null is the current device. A direct device needs no table for direct colours: null, no error.
inline constexpr Operation<0x03, 72,
                           ErrorCode(ColorLookupTable** source, GraphicsDevice**,
                                     ColorIndexTable*** out, std::uint16_t flags,
                                     std::uint16_t* outFlags)>
    MakeColorIndexTable;
/// Makes a table when there is none, and replaces one that is out of date.
inline constexpr Operation<0x03, 73,
                           ErrorCode(ColorLookupTable** source, GraphicsDevice**,
                                     ColorIndexTable*** inOut, std::uint16_t flags,
                                     std::uint16_t* outFlags)>
    UpdateColorIndexTable;
inline constexpr Operation<0x03, 74, ErrorCode(ColorIndexTable**)> ReleaseColorIndexTable;
/// Locks nest, so that those who share a table don't unlock it under each other.
inline constexpr Operation<0x03, 96, ErrorCode(ColorIndexTable**, std::uint8_t lock)>
    LockColorIndexTable;

/// A place in the manager's cache of tables, to be read only.
struct ColorIndexTableSlot {
  ColorIndexTable** table;
  std::int16_t useCount;
  std::uint16_t flags;
  std::int16_t lockCount;
};

/// The device's table for direct colours; -1 when the cache has no room for it.
inline constexpr Operation<0x03, 49, ErrorCode(GraphicsDevice**, ColorIndexTableSlot** out)>
    FindColorIndexTableSlot;
inline constexpr Operation<0x03, 50, ErrorCode(ColorIndexTableSlot*)> ReleaseColorIndexTableSlot;

}  // namespace lumenfold
