// Small things that all handlers use.
#pragma once

#include <lumenfold/components.h>

#include <limits>
#include <memory>
#include <type_traits>

#include "frame/memory.h"
#include "frame/owned_handle.h"

namespace lumenfold {

/// Gives an answer to a caller who wants it.
template <typename T>
void tell(T* out, std::type_identity_t<T> value) {
  if (out) *out = value;
}

/// Callers that kept only 16 bits of a result are understood too.
inline bool isUnanswered(std::int32_t result) {
  return static_cast<std::int16_t>(result) == static_cast<std::int16_t>(badSelectorResult);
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

/// A handle, or a region, that goes with its owner.
struct HandleDestroyer {
  template <typename Record>
  void operator()(Record** handle) const {
    destroyRecord(handle);
  }
};
template <typename Record>
using KeptRecord = std::unique_ptr<Record*, HandleDestroyer>;
using KeptHandle = KeptRecord<void>;

/// Null for null.
template <typename Record>
KeptRecord<Record> copyOfHandle(Record** handle) {
  return KeptRecord<Record>(handle ? reinterpret_cast<Record**>(newHandleCopy(asHandle(handle)))
                                   : nullptr);
}

inline KeptHandle handleOfBytes(std::span<const std::uint8_t> bytes) {
  KeptHandle handle(AllocateHandle(static_cast<std::int32_t>(bytes.size())));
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
