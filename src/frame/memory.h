// What other folders need of the memory manager beyond its public operations.
#pragma once

#include <lumenfold/memory.h>

#include <span>

namespace lumenfold {

void startMemoryManager();
void stopMemoryManager();

/// Called at shut-down with the range of memory that goes away: all of it.
using MemoryCleanupProc = void (*)(Word first, Word last);
ErrorCode registerMemoryCleanupProc(MemoryCleanupProc procedure, std::int16_t id);
void unregisterMemoryCleanupProc(MemoryCleanupProc procedure);

/// A second handle with the same bytes. When it is null, the memory error says why.
Handle newHandleCopy(Handle source);

/// A handle's bytes; none when it was purged. They move when anything allocates.
inline std::span<std::uint8_t> bytesOf(Handle handle) {
  if (!handle || !*handle) return {};
  return {static_cast<std::uint8_t*>(*handle), static_cast<std::size_t>(GetHandleLength(handle))};
}

template <typename Record>
Record** newClearedRecord(std::int32_t size = sizeof(Record)) {
  return reinterpret_cast<Record**>(AllocateClearedHandle(size));
}

/// Null is nothing to free.
template <typename Record>
void destroyRecord(Record** record) {
  if (record) DestroyHandle(asHandle(record));
}

/// Locks a handle for a scope and gives it back the flags that it had.
class LockedHandle {
 public:
  explicit LockedHandle(Handle handle) : handle_(handle), flags_(GetHandleFlags(handle)) {
    LockHandle(handle);
  }
  ~LockedHandle() { SetHandleFlags(handle_, flags_); }
  LockedHandle(const LockedHandle&) = delete;

 private:
  Handle handle_;
  std::uint8_t flags_;
};

}  // namespace lumenfold
