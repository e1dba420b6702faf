// Handles in tests, by the bytes that they hold.
#pragma once

#include <lumenfold/memory.h>

#include <string>

/// The caller's.
inline lumenfold::Handle newHandle(std::string_view bytes) {
  lumenfold::Handle handle = nullptr;
  lumenfold::NewHandleFromBytes(bytes.data(), &handle, static_cast<std::int32_t>(bytes.size()));
  return handle;
}

inline std::string contentsOf(lumenfold::Handle handle) {
  // A missing handle, or one without a block, reads differently from an empty one, which gives an
  // empty string.
  if (!handle || !*handle) return "(none)";
  // The length comes from the handle, so zero bytes within the data are kept.
  return {static_cast<const char*>(*handle),
          static_cast<std::size_t>(lumenfold::GetHandleLength(handle))};
}

/// A handle for a scope.
class TestHandle {
 public:
  explicit TestHandle(std::string_view bytes = "") : handle_(newHandle(bytes)) {}
  ~TestHandle() { lumenfold::DestroyHandle(handle_); }
  TestHandle(const TestHandle&) = delete;
  // Only lends the handle; it is still destroyed at the end of the scope.
  operator lumenfold::Handle() const { return handle_; }
  std::string bytes() const { return contentsOf(handle_); }

 private:
  lumenfold::Handle handle_;
};

template <typename Record>
std::string bytesOfValue(const Record& record) {
  // The bytes as they lie in memory, in host order and with any padding.
  return {reinterpret_cast<const char*>(&record), sizeof record};
}
