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
  if (!handle || !*handle) return "(none)";
  return {static_cast<const char*>(*handle),
          static_cast<std::size_t>(lumenfold::GetHandleLength(handle))};
}
