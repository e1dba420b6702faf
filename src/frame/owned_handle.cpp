#include "frame/owned_handle.h"

#include <limits>
#include <vector>

#include "frame/memory.h"

namespace lumenfold {

ErrorCode setHandleLength(Handle handle, std::int64_t length) {
  if (length > std::numeric_limits<std::int32_t>::max()) return memoryFullError;
  ResizeHandle(handle, static_cast<std::int32_t>(length));
  return GetMemoryErrorWord();
}

ErrorCode setHandleContents(Handle handle, std::span<const std::uint8_t> bytes) {
  return spliceHandle(handle, 0, bytesOf(handle).size(), bytes);
}

ErrorCode newHandleWith(std::span<const std::uint8_t> bytes, Handle* out) {
  OwnedHandle handle(AllocateHandle(0));
  const ErrorCode error = handle ? setHandleContents(handle, bytes) : memoryFullError;
  *out = error ? nullptr : handle.release();
  return error;
}

ErrorCode spliceHandle(Handle handle, std::size_t offset, std::size_t removed,
                       std::span<const std::uint8_t> inserted) {
  const std::size_t length = bytesOf(handle).size();
  if (offset > length || removed > length - offset) return parameterError;
  const std::vector<std::uint8_t> copy(inserted.begin(), inserted.end());  // blocks may move
  const auto newLength = static_cast<std::int64_t>(length - removed + copy.size());
  const bool grows = copy.size() > removed;
  if (grows)
    if (const ErrorCode error = setHandleLength(handle, newLength)) return error;
  if (auto* bytes = static_cast<std::uint8_t*>(*handle)) {
    std::memmove(bytes + offset + copy.size(), bytes + offset + removed, length - offset - removed);
    std::ranges::copy(copy, bytes + offset);
  }
  return grows ? noError : setHandleLength(handle, newLength);
}

}  // namespace lumenfold
