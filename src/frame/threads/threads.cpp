#include "frame/threads/threads.h"

#include <lumenfold/errors.h>

#include <atomic>
#include <mutex>

#include "platform/system/system.h"

namespace lumenfold {
namespace {

/// A thread writes only its own entry; the others read it when a port or device goes away.
struct Entry {
  std::atomic<std::uint32_t> threadId{0};  // 0: free
  std::atomic<DrawingPort*> port{nullptr};
  std::atomic<GraphicsDevice**> device{nullptr};
};

constinit Entry table[256];
constinit std::mutex tableMutex;

/// The calling thread's entry, made at its first call and given back when the thread ends.
class OwnEntry {
 public:
  OwnEntry() {
    const std::lock_guard lock(tableMutex);
    for (Entry& each : table) {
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
  Entry* entry = nullptr;
};

Entry* ownEntry() {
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
  const Entry* entry = ownEntry();
  return entry ? entry->port.load(std::memory_order_relaxed) : nullptr;
}

void setThreadCurrentPort(DrawingPort* port) {
  if (Entry* entry = ownEntry()) entry->port = port;
}

GraphicsDevice** threadCurrentDevice() {
  const Entry* entry = ownEntry();
  return entry ? entry->device.load(std::memory_order_relaxed) : nullptr;
}

ErrorCode setThreadCurrentDevice(GraphicsDevice** device) {
  Entry* entry = ownEntry();
  if (!entry) return memoryFullError;
  entry->device = device;
  return noError;
}

template <auto Field, typename Record>
static void replaceEverywhere(Record* gone, Record* replacement) {
  for (Entry& each : table) {
    Record* expected = gone;
    (each.*Field).compare_exchange_strong(expected, replacement);
  }
}

void replaceCurrentPortEverywhere(DrawingPort* gone, DrawingPort* replacement) {
  replaceEverywhere<&Entry::port>(gone, replacement);
}

void replaceCurrentDeviceEverywhere(GraphicsDevice** gone, GraphicsDevice** replacement) {
  replaceEverywhere<&Entry::device>(gone, replacement);
}

}  // namespace lumenfold
