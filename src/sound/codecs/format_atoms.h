// The settings behind soundFormatAtomsInfo: big-endian atoms, up to one of type 0.
//
//   size (4, with these eight bytes), type (4), data
#pragma once

#include <lumenfold/types.h>

#include "storage/byte_order.h"

namespace lumenfold {

inline constexpr FourCharacterCode formatAtom = "frma"_4cc;     // the format that all this is for
inline constexpr FourCharacterCode byteOrderAtom = "enda"_4cc;  // u16: 1 for little-endian

/// Nobody says where the list ends: whoever takes it from a file checks that it does.
struct FormatAtom {
  static constexpr std::uint32_t headerSize = 8;

  const std::uint8_t* start;

  std::uint32_t size() const { return loadBigEndian<std::uint32_t>(start); }
  bool isDamaged() const { return size() < headerSize; }

  // Only of one that isn't damaged
  FourCharacterCode type() const { return loadBigEndian<FourCharacterCode>(start + 4); }
  std::span<const std::uint8_t> data() const { return {start + headerSize, size() - headerSize}; }
  FormatAtom next() const { return {start + size()}; }

  bool namesOtherFormatThan(FourCharacterCode format) const {
    return type() == formatAtom && BigEndianReader(data()).u32() != format;
  }
};

}  // namespace lumenfold
