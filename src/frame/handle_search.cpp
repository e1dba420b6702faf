// Searching and replacing within a handle's bytes.

#include <algorithm>

#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"

namespace lumenfold {
namespace {

/// Where the whole pattern first stands from the offset on, or -1.
std::int32_t find(std::span<const std::uint8_t> bytes, std::int32_t offset, const void* pattern,
                  std::int32_t length) {
  const auto* wanted = static_cast<const std::uint8_t*>(pattern);
  // The search starts at the offset, but the answer counts from the start of the handle.
  const auto found = std::search(bytes.begin() + offset, bytes.end(), wanted, wanted + length);
  return found == bytes.end() ? -1 : static_cast<std::int32_t>(found - bytes.begin());
}

// Takes 64 bits so that a sum too large for a handle arrives uncut. Success is read from the
// memory error word.
bool resize(Handle handle, std::int64_t size) {
  if (size > 0x7FFFFFFF) size = -1;  // refused as out of memory
  ResizeHandle(handle, static_cast<std::int32_t>(size));
  return GetMemoryErrorWord() == noError;
}

// Replaces a range and returns the place after the replacement; with a pattern but no replacement
// it only searches. Without a pattern the range begins at the offset itself. In "abcabc" from
// offset 1, putting "xyz" for "ab" finds 3, grows the handle to 7 bytes and returns 6.
std::int32_t searchReplaceInHandle(Handle handle, std::int32_t offset, const void* pattern,
                                   std::int32_t patternLength, const void* replacement,
                                   std::int32_t replacementLength) {
  const HeapMutexScope heap;  // no interrupt-level thread purges the handle meanwhile
  const std::int32_t size = GetHandleLength(handle);
  if (GetMemoryErrorWord() != noError) return -1;
  if (offset < 0 || offset > size || (replacement && replacementLength < 0)) return -1;

  std::int32_t target = offset;
  if (patternLength != 0) {
    // A negative length, or one past the end without a pattern, means all bytes from the offset
    // on.
    if (patternLength < 0 || (!pattern && patternLength > size - offset))
      patternLength = size - offset;
    if (pattern && patternLength > 0)
      target = find(bytesOf(handle), offset, pattern, patternLength);
    if (target < 0) return -1;
    // With a pattern, a null replacement never deletes; that takes a non-null one of length 0.
    const bool deletes = !pattern && !replacement && replacementLength == 0;
    if (!replacement && !deletes) return target;
  } else if (!replacement || replacementLength == 0) {
    return offset;
  }
  if (!replacement) replacementLength = 0;

  const std::int32_t tail = size - target - patternLength;
  const std::int64_t newSize = std::int64_t{size} - patternLength + replacementLength;
  // Growing comes before the move, to make room, and shrinking after it, so that the tail is not
  // cut off.
  if (newSize > size && !resize(handle, newSize)) return target;
  // Read only now, because growing may have moved the block.
  if (auto* at = static_cast<std::uint8_t*>(*handle)) {
    at += target;
    std::memmove(at + replacementLength, at + patternLength, static_cast<std::size_t>(tail));
    CopyBytes(replacement, at, replacementLength);
  }
  if (newSize < size) resize(handle, newSize);
  return target + replacementLength;
}

constexpr Implementation operations[] = {
    implements<SearchReplaceInHandle, searchReplaceInHandle>(),
};
const OperationList searchOperations{operations};

}  // namespace
}  // namespace lumenfold
