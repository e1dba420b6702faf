// What the image manager keeps for the whole process. Used under the library lock.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/memory.h>

namespace lumenfold {

struct ImageCompressionGlobals {
  bool started = false;
  /// Set by a procedure that wants the walk over a picture to stop: images and progress relays
  /// then answer codecCancelledError.
  bool aborting = false;
  /// The decompressor of transfers, open from its first use until the last sequence has gone.
  InstanceReference sharedRawCodec = 0;
};
inline constinit ImageCompressionGlobals imageManager;

/// With less than this, converting an image or rewriting a picture isn't begun.
inline constexpr std::int32_t leastMemoryForWork = 8192;

inline std::int32_t reclaimableBytes() {
  std::int32_t total = 0;
  GetReclaimableBytes(&total, nullptr);
  return total;
}

void closeSharedRawCodec();
void stopImageManager();

/// The addresses of ReleaseManagerMemoryRange.
struct MemoryRange {
  std::uintptr_t start, end;

  bool contains(const void* address) const {
    constexpr std::uintptr_t everything = 0xFFFFFFFF;
    const auto at = reinterpret_cast<std::uintptr_t>(address);
    return (start == 0 && end == everything) || (at >= start && at < end);
  }
};

// What each subject gives up.
void disposeSequencesIn(MemoryRange range);
void disposeScreenWatchesIn(MemoryRange range);
void dropPurgedIndexTables();
void freeIndexTables();
void forgetCodecs();

}  // namespace lumenfold
