// A 'snd ' resource as a file holds it is turned into host order, described and played. It may ask
// to play for ever, so it gets a few pulls and no more.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>

#include <cstdlib>

#include "storage/resources/resource_converters.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(0);
  static const platform::StoppedClock stopped;
  if (started < 0) std::abort();
  if (size > 8 * usualChannelQueueLength) return 0;  // it might wait for room in the queue

  Handle sound = nullptr;
  NewHandleFromBytes(data, &sound, static_cast<std::int32_t>(size));
  convertResource("snd "_4cc, sound, ResourceDirection::toHost);
  SoundBufferDescription description;
  std::uint32_t packets = 0, offset = 0;
  if (GetSoundResourceFormat(sound, &description, &packets, &offset) == noError && offset > size)
    std::abort();

  SoundChannel* channel = nullptr;
  if (NewSoundChannel(&channel, 0, 0, nullptr) != noError) std::abort();
  LockHandle(sound);
  PlaySoundResource(channel, sound, true);
  platform::letTimePass(40);
  DisposeSoundChannel(channel, true);
  DestroyHandle(sound);
  return 0;
}
