// The settings behind soundFormatAtomsInfo: big-endian atoms, up to one of type 0.
//
//   size (4, with these eight bytes), type (4), data
#pragma once

#include <lumenfold/types.h>

#include "storage/atoms.h"
#include "storage/byte_order.h"

namespace lumenfold {

inline constexpr FourCharacterCode formatAtom = "frma"_4cc;     // the format that all this is for
inline constexpr FourCharacterCode byteOrderAtom = "enda"_4cc;  // u16: 1 for little-endian

/// Nobody says where the list ends: whoever takes it from a file uses `terminatedAtoms`.
struct FormatAtom {
  const std::uint8_t* start;

  std::uint32_t size() const { return loadBigEndian<std::uint32_t>(start); }
  bool isDamaged() const { return size() < atomHeaderSize; }

  // Only of one that isn't damaged
  FourCharacterCode type() const { return loadBigEndian<FourCharacterCode>(start + 4); }
  std::span<const std::uint8_t> data() const {
    return {start + atomHeaderSize, size() - atomHeaderSize};
  }
  FormatAtom next() const { return {start + size()}; }

  bool namesOtherFormatThan(FourCharacterCode format) const {
    return type() == formatAtom && BigEndianReader(data()).u32() != format;
  }
};

/// Codecs walk the atoms that they are given up to an empty one, which a file may lack.
inline std::vector<std::uint8_t> terminatedAtoms(std::span<const std::uint8_t> atoms) {
  const std::vector<StoredAtom> whole = atomsIn(atoms);
  std::vector<std::uint8_t> copy(atoms.data(),
                                 atoms.data() + (whole.empty() ? 0 : whole.back().end()));
  const auto terminator = storedAtomHeader(atomHeaderSize, 0);
  copy.insert(copy.end(), terminator.begin(), terminator.end());
  return copy;
}

}  // namespace lumenfold
