// Handles that a routine owns for a while, and changes to their bytes that answer their error.
#pragma once

#include <lumenfold/memory.h>

#include <memory>
#include <span>
#include <utility>

#include "frame/memory.h"

namespace lumenfold {

/// Destroys its handle when it goes out of scope.
class OwnedHandle {
 public:
  OwnedHandle() = default;
  explicit OwnedHandle(Handle handle) : handle_(handle) {}
  OwnedHandle(OwnedHandle&& other) noexcept : handle_(other.release()) {}
  OwnedHandle& operator=(OwnedHandle&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~OwnedHandle() {
    if (handle_) DestroyHandle(handle_);
  }

  operator Handle() const { return handle_; }
  Handle release() { return std::exchange(handle_, nullptr); }
  /// For an operation that stores a handle, or fills the one that is there.
  Handle* place() { return &handle_; }

 private:
  Handle handle_ = nullptr;
};

/// The same for a handle with a type, such as a region.
struct HandleDestroyer {
  template <typename Record>
  void operator()(Record** handle) const {
    DestroyHandle(asHandle(handle));
  }
};
template <typename Record>
using OwnedRecord = std::unique_ptr<Record*, HandleDestroyer>;

// Null for null, and without memory.
inline OwnedHandle copyOfHandle(Handle handle) {
  return OwnedHandle(handle ? newHandleCopy(handle) : nullptr);
}
template <typename Record>
OwnedRecord<Record> copyOfRecord(Record** record) {
  return OwnedRecord<Record>(reinterpret_cast<Record**>(copyOfHandle(asHandle(record)).release()));
}

/// Destroys what the variable held, and stores the new handle in it.
template <typename Record>
void replaceHandle(Record**& variable, Handle handle) {
  if (variable) DestroyHandle(asHandle(variable));
  variable = reinterpret_cast<Record**>(handle);
}

ErrorCode setHandleLength(Handle handle, std::int64_t length);
ErrorCode setHandleContents(Handle handle, std::span<const std::uint8_t> bytes);
ErrorCode newHandleWith(std::span<const std::uint8_t> bytes, Handle* out);

/// Puts bytes, which may be the handle's own, in the place of so many at the offset. After a
/// failure the handle is as it was.
ErrorCode spliceHandle(Handle handle, std::size_t offset, std::size_t removed,
                       std::span<const std::uint8_t> inserted);

}  // namespace lumenfold
