/*
 * Creates and removes the record of globals that the sound code finds through soundGlobals(), and
 * supplies the lock under which sound plays. startSoundManager() publishes the record and
 * stopSoundManager() withdraws it, so the operations that read or change it check for null first.
 * The lock is one mutex with a depth for each thread, which lets a thread that holds it take it
 * again.
 */
#include "sound/manager.h"

#include <lumenfold/errors.h>
#include <lumenfold/globals.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/sound_output.h>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "sound/chain/mixer.h"
#include "sound/channels/channel.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t version = 0x03402000;

constinit std::atomic<SoundManagerGlobals*> runningGlobals{nullptr};

constinit std::mutex soundMutex;
constinit thread_local int soundLockDepth = 0;

void publish(SoundManagerGlobals* globals) {
  runningGlobals = globals;
  GetExtendedGlobalsRecord()->sound = globals;
}

std::uint32_t soundManagerVersion() { return version; }

ErrorCode getSoundManagerStatus(std::uint16_t length, SoundManagerStatus* status) {
  if (length != sizeof *status) return parameterError;
  if (!soundGlobals()) return noSoundHardwareError;
  const std::uint16_t count = soundGlobals()->channelCount;
  *status = {100, count, static_cast<std::uint16_t>(count * loadOfChannel)};
  return noError;
}

void* getSoundGlobalsWord(std::uint16_t* word) {
  if (soundGlobals()) *word = soundGlobals()->clientWord;
  return soundGlobals();
}

ErrorCode setSoundGlobalsWord(std::uint16_t word) {
  if (!soundGlobals()) return noSoundHardwareError;
  soundGlobals()->clientWord = word;
  return noError;
}

ErrorCode disposeSoundGlobals() {
  stopSoundManager();
  return noError;
}

constexpr Implementation operations[] = {
    implements<SoundManagerVersion, soundManagerVersion>(),
    implements<GetSoundManagerStatus, getSoundManagerStatus>(),
    implements<GetSoundGlobalsWord, getSoundGlobalsWord>(),
    implements<SetSoundGlobalsWord, setSoundGlobalsWord>(),
    implements<DisposeSoundGlobals, disposeSoundGlobals>(),
};
const OperationList managerOperations{operations};

}  // namespace

/// The feeding threads are outside of it while the lock is held.
static void letGoOf(InstanceReference instance) {
  const SoundLock lock;
  Mixer::dropChainsWith(instance);
}

void startSoundManager() {
  hooks::instanceGoes = letGoOf;
  publish(new SoundManagerGlobals);
  SetSoundActiveGlobal(0);
}

void stopSoundManager() {
  SoundManagerGlobals* globals = soundGlobals();
  if (!globals) return;
  while (globals->firstChannel) destroyChannel(*globals->firstChannel);
  // Kept until the channels are gone, so an instance that closes along with them still has its
  // chains dropped.
  hooks::instanceGoes = nullptr;
  {
    // Waits for a thread that is inside the sound lock before the record is withdrawn; it is
    // deleted after that.
    const SoundLock lock;
    publish(nullptr);
  }
  delete globals;
}

SoundManagerGlobals* soundGlobals() { return runningGlobals; }

SoundLock::SoundLock() {
  // Only the outermost lock of a thread takes the mutex. Nested ones just count, and the
  // destructor mirrors this.
  if (soundLockDepth++ == 0) soundMutex.lock();
}

SoundLock::~SoundLock() {
  if (--soundLockDepth == 0) soundMutex.unlock();
}

bool SoundLock::isHeld() { return soundLockDepth > 0; }

void letSoundPlayUntil(const std::function<bool()>& condition) {
  const auto holds = [&condition] {
    const SoundLock lock;
    return condition();
  };
  while (!holds()) {
    // holds() has released its lock by now, so sound can go on during the sleep, unless the caller
    // has a lock of its own.
    const WaitScope waits;
    platform::sleepOnClock(1);
  }
}

}  // namespace lumenfold
