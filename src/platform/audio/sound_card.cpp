/*
 * Keeps one card for the whole process behind a mutex and hands out copies, so a caller goes on
 * with the card it read even if a scope swaps it meanwhile. Each scope puts back what it found, so
 * nested scopes must end in reverse order.
 */
#include "platform/audio/sound_card.h"

#include <mutex>
#include <utility>

namespace lumenfold::platform {
namespace {

constinit std::mutex cardMutex;
SoundCard card;

SoundCard replaceCard(SoundCard other) {
  const std::lock_guard lock(cardMutex);
  return std::exchange(card, std::move(other));
}

}  // namespace

// 16-bit stereo needs an nBlockAlign of 2 * 16 / 8 = 4. `accepts` is asked last and sees only
// formats that passed the rest.
bool SoundCard::plays(const WAVEFORMATEX& format) const {
  return format.wFormatTag == WAVE_FORMAT_PCM && format.nSamplesPerSec != 0 &&
         (format.nChannels == 1 || format.nChannels == 2) &&
         (format.wBitsPerSample == 8 || format.wBitsPerSample == 16) &&
         format.nBlockAlign == format.nChannels * format.wBitsPerSample / 8 &&
         (!accepts || accepts(format));
}

SoundCard soundCard() {
  const std::lock_guard lock(cardMutex);
  return card;
}

SoundCardScope::SoundCardScope(SoundCard other) : before_(replaceCard(std::move(other))) {}
SoundCardScope::~SoundCardScope() { replaceCard(std::move(before_)); }

}  // namespace lumenfold::platform
