#include "frame/threads/threads.h"

#include <lumenfold/errors.h>

#include <atomic>
#include <mutex>
#include <utility>

#include "frame/threads/current_port_scope.h"
#include "platform/system/system.h"

namespace lumenfold {

/// Only its own thread sets what is current and opens scopes; when a port or device goes away, any
/// thread puts the replacement in its place. No order of stores could save a port that goes away
/// while another thread makes it current: so they are relaxed.
struct ThreadEntry {
  std::atomic<std::uint32_t> threadId{0};  // 0: free
  std::atomic<DrawingPort*> port{nullptr};
  std::atomic<GraphicsDevice**> device{nullptr};
  std::mutex scopesMutex;  // also for what the scopes keep
  CurrentPortScope* innermost = nullptr;

  void open(CurrentPortScope& scope) {
    const std::lock_guard lock(scopesMutex);
    scope.port_ = port;
    scope.device_ = device;
    scope.outer_ = std::exchange(innermost, &scope);
  }

  void close(CurrentPortScope& scope) {
    const std::lock_guard lock(scopesMutex);
    port.store(scope.port_, std::memory_order_relaxed);
    device.store(scope.device_, std::memory_order_relaxed);
    CurrentPortScope** link = &innermost;
    while (*link != &scope) link = &(*link)->outer_;
    *link = scope.outer_;
  }

  template <auto Current, auto Kept, typename Record>
  void replace(Record* gone, Record* replacement) {
    const std::lock_guard lock(scopesMutex);
    Record* expected = gone;
    (this->*Current).compare_exchange_strong(expected, replacement);
    for (CurrentPortScope* each = innermost; each; each = each->outer_)
      if (each->*Kept == gone) each->*Kept = replacement;
  }

  void replacePort(DrawingPort* gone, DrawingPort* replacement) {
    replace<&ThreadEntry::port, &CurrentPortScope::port_>(gone, replacement);
  }
  void replaceDevice(GraphicsDevice** gone, GraphicsDevice** replacement) {
    replace<&ThreadEntry::device, &CurrentPortScope::device_>(gone, replacement);
  }
};

namespace {

constinit ThreadEntry table[256];
constinit std::mutex tableMutex;

/// The calling thread's entry, made at its first call and given back when the thread ends.
class OwnEntry {
 public:
  OwnEntry() {
    const std::lock_guard lock(tableMutex);
    for (ThreadEntry& each : table) {
      if (each.threadId != 0) continue;
      each.port = unsetForThread<DrawingPort>();
      each.device = unsetForThread<GraphicsDevice*>();
      each.threadId = currentThreadId();
      entry = &each;
      return;
    }
  }
  ~OwnEntry() {
    if (entry) entry->threadId = 0;
  }
  ThreadEntry* entry = nullptr;
};

ThreadEntry* ownEntry() {
  thread_local const OwnEntry own;
  return own.entry;
}

}  // namespace

std::uint32_t currentThreadId() {
  thread_local constinit std::uint32_t id = 0;
  if (id == 0) id = platform::GetCurrentThreadId();
  return id;
}

DrawingPort* threadCurrentPort() {
  const ThreadEntry* entry = ownEntry();
  return entry ? entry->port.load(std::memory_order_relaxed) : nullptr;
}

void setThreadCurrentPort(DrawingPort* port) {
  if (ThreadEntry* entry = ownEntry()) entry->port.store(port, std::memory_order_relaxed);
}

GraphicsDevice** threadCurrentDevice() {
  const ThreadEntry* entry = ownEntry();
  return entry ? entry->device.load(std::memory_order_relaxed) : nullptr;
}

ErrorCode setThreadCurrentDevice(GraphicsDevice** device) {
  ThreadEntry* entry = ownEntry();
  if (!entry) return memoryFullError;
  entry->device.store(device, std::memory_order_relaxed);
  return noError;
}

CurrentPortScope::CurrentPortScope() {
  if (ThreadEntry* entry = ownEntry()) entry->open(*this);
}

CurrentPortScope::~CurrentPortScope() {
  if (ThreadEntry* entry = ownEntry()) entry->close(*this);
}

void replaceCurrentPortEverywhere(DrawingPort* gone, DrawingPort* replacement) {
  for (ThreadEntry& each : table)
    if (each.threadId != 0) each.replacePort(gone, replacement);
}

void replaceCurrentDeviceEverywhere(GraphicsDevice** gone, GraphicsDevice** replacement) {
  for (ThreadEntry& each : table)
    if (each.threadId != 0) each.replaceDevice(gone, replacement);
}

}  // namespace lumenfold
