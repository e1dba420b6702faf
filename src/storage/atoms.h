// Movies, user data, the extensions of descriptions and image files are runs of atoms:
//
//   size  4  big-endian, with these 8 bytes
//   type  4
//   payload
//
// No size is trusted. In memory:
//
//   for (const StoredAtom& atom : atomsIn(bytes))
//     if (atom.type == wanted) return atom.payload;
#pragma once

#include <lumenfold/movie_files.h>

#include <array>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "storage/byte_order.h"

namespace lumenfold {

inline constexpr std::uint32_t atomHeaderSize = 8;

std::array<std::uint8_t, atomHeaderSize> storedAtomHeader(std::uint32_t size,
                                                          FourCharacterCode type);

/// Most payloads begin with a word of a version and flags.
inline constexpr std::uint32_t atomFlagsMask = 0xFFFFFF;
constexpr std::uint8_t versionOf(std::uint32_t versionAndFlags) { return versionAndFlags >> 24; }

// ---- In memory ---------------------------------------------------------------------------------

struct StoredAtom {
  std::size_t offset;
  FourCharacterCode type;
  std::span<const std::uint8_t> payload;  // in place: it holds until the bytes move

  std::size_t size() const { return atomHeaderSize + payload.size(); }
  std::size_t payloadOffset() const { return offset + atomHeaderSize; }
  std::size_t end() const { return offset + size(); }
};

/// None when no whole atom lies there.
std::optional<StoredAtom> atomAt(std::span<const std::uint8_t> bytes, std::size_t offset);

/// From the offset on, up to the first that is no whole atom. A size of 0 is none.
std::vector<StoredAtom> atomsIn(std::span<const std::uint8_t> bytes, std::size_t offset = 0);

/// The types in the order in which they first appear: the one behind `after`, or for 0 the first.
/// 0 when there is none.
FourCharacterCode nextAtomType(std::span<const StoredAtom> atoms, FourCharacterCode after);

// ---- At the top level of a file ----------------------------------------------------------------

/// Bytes that can be read anywhere: a fork, a resource, a data handler's data.
struct ByteSource {
  std::int32_t size = 0;
  std::function<ErrorCode(std::int32_t offset, std::span<std::uint8_t> to)> read;

  ErrorCode readHeader(std::int32_t offset, AtomHeader* out) const;
};

/// Moves the offset behind the atom. A size that leads nowhere is noMovieFoundError.
ErrorCode passAtom(const AtomHeader& header, std::int32_t* offset);

struct TopLevelAtom : AtomHeader {
  std::int32_t offset;
};

struct TopLevel {
  std::vector<TopLevelAtom> atoms;        // those with a size; the last may pass the end
  std::optional<TopLevelAtom> openEnded;  // one of size 0, which reaches to the end
  std::int32_t end = 0;                   // where another atom would be found
};

/// Up to the end of the bytes, or through the first atom that `isLast` picks.
ErrorCode walkTopLevel(const ByteSource& source, TopLevel* out,
                       const std::function<bool(const AtomHeader&)>& isLast = {});

}  // namespace lumenfold
