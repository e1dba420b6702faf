/*
 * Reads runs of atoms, either from bytes in memory or through a source's read function. In memory,
 * a damaged atom just ends the list; at a file's top level it is an error, and only headers are
 * read. Both walks step from one atom to the next by its size.
 */
#include "storage/atoms.h"

#include <lumenfold/errors.h>

#include <limits>
#include <unordered_set>

namespace lumenfold {

std::array<std::uint8_t, atomHeaderSize> storedAtomHeader(std::uint32_t size,
                                                          FourCharacterCode type) {
  std::array<std::uint8_t, atomHeaderSize> bytes;
  BigEndianWriter out(bytes);
  out.u32(size);
  out.u32(type);
  return bytes;
}

std::optional<StoredAtom> atomAt(std::span<const std::uint8_t> bytes, std::size_t offset) {
  BigEndianReader in(bytes);
  in.seek(offset);
  const std::uint32_t size = in.u32();
  const FourCharacterCode type = in.u32();
  // Without this, a size of 4 would wrap round in the subtraction below to a huge payload.
  if (size < atomHeaderSize) return std::nullopt;
  const auto payload = in.take(size - atomHeaderSize);
  if (in.failed()) return std::nullopt;
  return StoredAtom{offset, type, payload};
}

std::vector<StoredAtom> atomsIn(std::span<const std::uint8_t> bytes, std::size_t offset) {
  std::vector<StoredAtom> atoms;
  // Ends in any case, as an atom takes at least 8 bytes.
  for (auto atom = atomAt(bytes, offset); atom; atom = atomAt(bytes, atom->end()))
    atoms.push_back(*atom);
  return atoms;
}

FourCharacterCode nextAtomType(std::span<const StoredAtom> atoms, FourCharacterCode after) {
  std::unordered_set<FourCharacterCode> seen;
  for (const StoredAtom& atom : atoms) {
    // Asked before the insertion, so `after` itself is not the answer. For types A, B, A, C, the
    // one behind B is C, since A was seen already.
    const bool passed = after == 0 || seen.contains(after);
    if (seen.insert(atom.type).second && passed) return atom.type;
  }
  return 0;
}

ErrorCode ByteSource::readHeader(std::int32_t offset, AtomHeader* out) const {
  std::uint8_t bytes[atomHeaderSize];
  if (const ErrorCode error = read(offset, bytes)) return error;
  BigEndianReader in(bytes);
  *out = {in.u32(), in.u32()};
  return noError;
}

ErrorCode passAtom(const AtomHeader& header, std::int32_t* offset) {
  // Added in 64 bits, so that a sum beyond the 32-bit offset is noticed, not wrapped.
  const std::int64_t next = std::int64_t{*offset} + header.size;
  if (header.size < atomHeaderSize || next > std::numeric_limits<std::int32_t>::max())
    return noMovieFoundError;
  *offset = static_cast<std::int32_t>(next);
  return noError;
}

ErrorCode walkTopLevel(const ByteSource& source, TopLevel* out,
                       const std::function<bool(const AtomHeader&)>& isLast) {
  *out = {};
  while (source.size - out->end >= std::int32_t{atomHeaderSize}) {
    TopLevelAtom atom = {{}, out->end};
    if (const ErrorCode error = source.readHeader(atom.offset, &atom)) return error;
    // Must come before passAtom, which refuses a size of 0.
    if (atom.size == 0) {
      out->openEnded = atom;
      out->end = source.size;
      break;
    }
    if (const ErrorCode error = passAtom(atom, &out->end)) return error;
    out->atoms.push_back(atom);
    if (isLast && isLast(atom)) break;
  }
  return noError;
}

}  // namespace lumenfold
