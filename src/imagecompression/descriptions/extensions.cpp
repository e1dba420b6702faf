// The extension atoms of an image description.

#include <unordered_set>
#include <vector>

#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::int32_t headerSize = 8, terminatorSize = 4;
constexpr FourCharacterCode anyType = 0;

struct Extension {
  std::int32_t offset, size;
  FourCharacterCode type;

  bool is(FourCharacterCode wanted) const { return wanted == anyType || wanted == type; }
};

/// The sound atoms: those before the terminator, or before the first whose size can't be.
struct Extensions {
  std::vector<Extension> atoms;
  std::int32_t end;

  const Extension* find(FourCharacterCode type, std::int32_t index) const {
    for (const Extension& each : atoms)
      if (each.is(type) && index-- == 1) return &each;
    return nullptr;
  }
};

std::optional<Extensions> extensionsOf(ImageDescription** description) {
  if (!isImageDescription(description)) return std::nullopt;
  const auto start = extensionsStartOf(description);
  if (!start) return std::nullopt;
  Extensions found{.end = *start};
  BigEndianReader in(*description, static_cast<std::size_t>(lengthOf(description)));
  in.seek(*start);
  while (true) {
    const std::int32_t size = in.i32();
    const FourCharacterCode type = in.u32();
    if (size < headerSize) return found;
    in.skip(size - headerSize);
    if (in.failed()) return found;
    found.atoms.push_back({found.end, size, type});
    found.end += size;
  }
}

ErrorCode addDescriptionExtension(ImageDescription** description, Handle data,
                                  FourCharacterCode type) {
  const auto extensions = extensionsOf(description);
  const auto given = bytesOf(data);
  if (!extensions || given.empty()) return parameterError;
  const std::vector<std::uint8_t> contents(given.begin(), given.end());  // resizing may purge them
  const std::int64_t size = headerSize + std::ssize(contents);
  const std::int64_t total = extensions->end + size + terminatorSize;
  if (total > INT32_MAX) return memoryFullError;
  ResizeHandle(asHandle(description), static_cast<std::int32_t>(total));
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  BigEndianWriter out(bytesOf(asHandle(description)).subspan(extensions->end));
  out.u32(static_cast<std::uint32_t>(size));
  out.u32(type);
  out.bytes(contents);
  out.zeros(terminatorSize);
  (*description)->size = static_cast<std::int32_t>(total);
  return noError;
}

std::int32_t findDescriptionExtension(ImageDescription** description, FourCharacterCode type,
                                      std::int32_t index) {
  const auto extensions = extensionsOf(description);
  const Extension* atom = extensions && index > 0 ? extensions->find(type, index) : nullptr;
  return atom ? atom->offset : 0;
}

ErrorCode copyDescriptionExtension(ImageDescription** description, Handle* out,
                                   FourCharacterCode type, std::int32_t index) {
  if (out) *out = nullptr;
  const auto extensions = extensionsOf(description);
  if (!extensions || !out || index < 1) return parameterError;
  const Extension* atom = extensions->find(type, index);
  if (!atom) return extensionNotFoundError;
  const LockedHandle lock(asHandle(description));
  const std::uint8_t* data = bytesOf(asHandle(description)).data() + atom->offset + headerSize;
  return NewHandleFromBytes(data, out, atom->size - headerSize);
}

ErrorCode removeDescriptionExtension(ImageDescription** description, FourCharacterCode type,
                                     std::int32_t index) {
  const auto extensions = extensionsOf(description);
  if (!extensions || index < 1) return parameterError;
  const Extension* atom = extensions->find(type, index);
  if (!atom) return extensionNotFoundError;
  (*description)->size = lengthOf(description) - atom->size;
  const auto bytes = bytesOf(asHandle(description));
  std::shift_left(bytes.begin() + atom->offset, bytes.end(), atom->size);
  ResizeHandle(asHandle(description), static_cast<std::int32_t>(bytes.size()) - atom->size);
  return noError;
}

ErrorCode countDescriptionExtensions(ImageDescription** description, FourCharacterCode type,
                                     std::int32_t* count) {
  const auto extensions = extensionsOf(description);
  if (!extensions || !count) return parameterError;
  *count = static_cast<std::int32_t>(std::ranges::count_if(
      extensions->atoms, [type](const Extension& each) { return each.is(type); }));
  return noError;
}

ErrorCode nextDescriptionExtensionType(ImageDescription** description, FourCharacterCode* inOut) {
  const auto extensions = extensionsOf(description);
  if (!extensions || !inOut) return parameterError;
  const FourCharacterCode previous = std::exchange(*inOut, anyType);
  std::unordered_set<FourCharacterCode> met;
  for (const Extension& each : extensions->atoms) {
    const bool behindPrevious = previous == anyType || met.contains(previous);
    if (met.insert(each.type).second && behindPrevious) {
      *inOut = each.type;
      break;
    }
  }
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
