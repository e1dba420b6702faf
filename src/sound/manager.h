// The Sound Manager's state, and the lock under which sound plays.
#pragma once

#include <lumenfold/sound_channels.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

namespace lumenfold {

struct SoundManagerGlobals {
  // Changed with both the library lock and the sound lock
  SoundChannel* firstChannel = nullptr;  // the newest
  std::uint16_t channelCount = 0;

  int callbacksInRow = 0;  // under the sound lock: up to the one that runs

  // Under the library lock
  std::uint16_t clientWord = 1;
  ComponentReference preferredDevice = 0;
  std::uint32_t defaultVolume = ~std::uint32_t{0};
  std::optional<std::uint32_t> pendingHardwareVolume;

  std::mutex formatsMutex;
  std::vector<CompressionInfo> knownFormats;  // as their decompressors have described them

  std::atomic<bool> recording{false};
};

void startSoundManager();
void stopSoundManager();

/// Null unless the manager runs.
SoundManagerGlobals* soundGlobals();

/// Guards channels, output devices and their mixers, and is held while their routines and the
/// clients' callbacks run. It is recursive, and taken after the library lock.
class SoundLock {
 public:
  SoundLock();
  ~SoundLock();
  SoundLock(const SoundLock&) = delete;

  /// By the calling thread. Nothing plays on then, so waiting for it would never end.
  static bool isHeld();
};

/// Lets sound play until the condition holds, which is asked under the sound lock.
void letSoundPlayUntil(const std::function<bool()>& condition);

}  // namespace lumenfold
