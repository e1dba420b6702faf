// Small things that all handlers use.
#pragma once

#include <lumenfold/components.h>

#include <limits>
#include <memory>
#include <type_traits>

#include "components/answers.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"

namespace lumenfold {

/// Gives an answer to a caller who wants it.
template <typename T>
void tell(T* out, std::type_identity_t<T> value) {
  if (out) *out = value;
}

inline std::int32_t unlessUnanswered(std::int32_t result) {
  return isUnanswered(result) ? noError : result;
}

/// Only the lowest byte of the draw flags is written: some callers have room for no more.
inline void tellOpaque(std::uint32_t* drawFlags, bool opaque) {
  tell(reinterpret_cast<std::uint8_t*>(drawFlags), opaque);
}

template <typename Flags>
constexpr Flags withMasked(Flags flags, Flags value, Flags mask) {
  return static_cast<Flags>((flags & ~mask) | (value & mask));
}

constexpr std::int32_t clampedTo32Bits(std::int64_t value) {
  using Limits = std::numeric_limits<std::int32_t>;
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

inline OwnedHandle handleOfBytes(std::span<const std::uint8_t> bytes) {
  OwnedHandle handle(AllocateHandle(static_cast<std::int32_t>(bytes.size())));
  if (handle && !bytes.empty()) std::memcpy(*handle, bytes.data(), bytes.size());
  return handle;
}

inline ErrorCode growHandleTo(Handle handle, std::int64_t size) {
  return GetHandleLength(handle) >= size ? noError : setHandleLength(handle, size);
}

/// Gives a handle the length and the bytes of another.
inline ErrorCode fillHandle(Handle to, Handle from) {
  if (to == from) return noError;
  if (const ErrorCode error = setHandleLength(to, std::ssize(bytesOf(from)))) return error;
  std::ranges::copy(bytesOf(from), bytesOf(to).begin());
  return noError;
}

inline bool handleHolds(Handle handle, std::int64_t offset, std::int64_t size) {
  return handle && offset >= 0 && size >= 0 && offset + size <= std::ssize(bytesOf(handle));
}

}  // namespace lumenfold
