// The extension atoms of an image description.

#include <vector>

#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "imagecompression/descriptions/descriptions.h"
#include "storage/atoms.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::int32_t terminatorSize = 4;
// Type 0 serves as a wildcard in searching and counting.
constexpr FourCharacterCode anyType = 0;

bool isOfType(const StoredAtom& atom, FourCharacterCode type) {
  return type == anyType || type == atom.type;
}

/// The atoms before the terminator, or before the first whose size can't be.
struct Extensions {
  std::vector<StoredAtom> atoms;
  std::size_t start;

  // Where the terminator belongs, and so where the next atom is written.
  std::size_t end() const { return atoms.empty() ? start : atoms.back().end(); }

  const StoredAtom* find(FourCharacterCode type, std::int32_t index) const {
    // The index starts from 1 and goes down only at atoms of the type asked for: with types A, B,
    // A, index 2 of A finds the third atom.
    for (const StoredAtom& each : atoms)
      if (isOfType(each, type) && index-- == 1) return &each;
    return nullptr;
  }
};

std::optional<Extensions> extensionsOf(ImageDescription** description) {
  if (!isImageDescription(description)) return std::nullopt;
  const std::optional<std::size_t> start = extensionsStartOf(description);
  if (!start) return std::nullopt;
  // Only the description's own length is searched; bytes of the handle behind it are no
  // extensions.
  const auto bytes = bytesOf(asHandle(description)).first(lengthOf(description));
  return Extensions{atomsIn(bytes, *start), *start};
}

ErrorCode addDescriptionExtension(ImageDescription** description, Handle data,
                                  FourCharacterCode type) {
  const auto extensions = extensionsOf(description);
  const auto given = bytesOf(data);
  if (!extensions || given.empty()) return parameterError;
  const std::vector<std::uint8_t> contents(given.begin(), given.end());  // resizing may purge them
  const std::size_t size = atomHeaderSize + contents.size();
  // An atom with 10 bytes of contents takes 18. Added to a bare record of 86 bytes, with the
  // terminator, it makes 108.
  const std::size_t total = extensions->end() + size + terminatorSize;
  if (total > INT32_MAX) return memoryFullError;
  // Everything from the end of the last good atom is written anew, so the old terminator, or an
  // atom with an impossible size, disappears.
  ResizeHandle(asHandle(description), static_cast<std::int32_t>(total));
  // The resize returns nothing, so its failure shows only here, before a byte is written or the
  // stated size changed.
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  BigEndianWriter out(bytesOf(asHandle(description)).subspan(extensions->end()));
  out.bytes(storedAtomHeader(static_cast<std::uint32_t>(size), type));
  out.bytes(contents);
  out.zeros(terminatorSize);
  (*description)->size = static_cast<std::int32_t>(total);
  return noError;
}

// Answers the atom's offset from the beginning of the description. 0 can mean not found, because
// extensions never begin before byte 86.
std::int32_t findDescriptionExtension(ImageDescription** description, FourCharacterCode type,
                                      std::int32_t index) {
  const auto extensions = extensionsOf(description);
  const StoredAtom* atom = extensions && index > 0 ? extensions->find(type, index) : nullptr;
  return atom ? static_cast<std::int32_t>(atom->offset) : 0;
}

ErrorCode copyDescriptionExtension(ImageDescription** description, Handle* out,
                                   FourCharacterCode type, std::int32_t index) {
  if (out) *out = nullptr;
  const auto extensions = extensionsOf(description);
  if (!extensions || !out || index < 1) return parameterError;
  const StoredAtom* atom = extensions->find(type, index);
  if (!atom) return extensionNotFoundError;
  // The payload lies in the description's block, which must stay in place while the new handle is
  // allocated.
  const LockedHandle lock(asHandle(description));
  return newHandleWith(atom->payload, out);
}

ErrorCode removeDescriptionExtension(ImageDescription** description, FourCharacterCode type,
                                     std::int32_t index) {
  const auto extensions = extensionsOf(description);
  if (!extensions || index < 1) return parameterError;
  const StoredAtom* atom = extensions->find(type, index);
  if (!atom) return extensionNotFoundError;
  const auto size = static_cast<std::int32_t>(atom->size());
  (*description)->size = lengthOf(description) - size;
  const auto bytes = bytesOf(asHandle(description));
  // Later atoms and the terminator close the gap before the block is cut; the other way round, its
  // last bytes would be lost. Without its 18-byte atom at 86, a description of 108 bytes keeps the
  // 4 of the terminator and ends at 90.
  std::shift_left(bytes.begin() + atom->offset, bytes.end(), size);
  ResizeHandle(asHandle(description), static_cast<std::int32_t>(bytes.size()) - size);
  return noError;
}

// No match is a success with a count of 0; only a broken description or a null pointer is an
// error.
ErrorCode countDescriptionExtensions(ImageDescription** description, FourCharacterCode type,
                                     std::int32_t* count) {
  const auto extensions = extensionsOf(description);
  if (!extensions || !count) return parameterError;
  *count = static_cast<std::int32_t>(std::ranges::count_if(
      extensions->atoms, [type](const StoredAtom& each) { return isOfType(each, type); }));
  return noError;
}

ErrorCode nextDescriptionExtensionType(ImageDescription** description, FourCharacterCode* inOut) {
  const auto extensions = extensionsOf(description);
  // The caller's value is both question and answer: the type to go on from is read from it, and
  // the next one is written over it.
  if (!extensions || !inOut) return parameterError;
  *inOut = nextAtomType(extensions->atoms, *inOut);
  return noError;
}

constexpr Implementation operations[] = {
    implements<AddDescriptionExtension, addDescriptionExtension>(),
    implements<FindDescriptionExtension, findDescriptionExtension>(),
    implements<CopyDescriptionExtension, copyDescriptionExtension>(),
    implements<RemoveDescriptionExtension, removeDescriptionExtension>(),
    implements<CountDescriptionExtensions, countDescriptionExtensions>(),
    implements<NextDescriptionExtensionType, nextDescriptionExtensionType>(),
};
const OperationList extensionOperations{operations};

}  // namespace
}  // namespace lumenfold
