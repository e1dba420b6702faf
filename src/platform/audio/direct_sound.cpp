/*
 * Offers DirectSound's calls on top of Voice. A caller creates the device, sets its cooperative
 * level and only then gets buffers: a primary one that merely judges formats, or a ring. What is
 * written between Lock and Unlock is copied into the ring's voice, which plays it in the order of
 * the Unlock calls, whatever the offsets were. The play cursor is worked out from the voice's
 * frame counts. One global count of losses tells each ring whether it must be restored.
 */
#include "platform/audio/direct_sound.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "platform/audio/voice.h"
#include "platform/system/modules.h"

namespace lumenfold::platform {
namespace {

constinit std::atomic<std::uint32_t> losses{0};

/// Refuses what only a ring does.
class PrimaryBuffer : public IDirectSoundBuffer {
 public:
  virtual ~PrimaryBuffer() = default;
  // References are not counted: one Release ends the object.
  void Release() override { delete this; }
  DSRESULT SetFormat(const WAVEFORMATEX* format) override {
    return soundCard().plays(*format) ? DS_OK : DSERR_BADFORMAT;
  }
  DSRESULT Play(std::uint32_t) override { return DS_OK; }
  DSRESULT Stop() override { return DS_OK; }
  DSRESULT Restore() override { return DS_OK; }
  DSRESULT SetVolume(std::int32_t) override { return DSERR_INVALIDCALL; }
  DSRESULT SetPan(std::int32_t) override { return DSERR_INVALIDCALL; }
  DSRESULT GetCurrentPosition(std::uint32_t*) override { return DSERR_INVALIDCALL; }
  DSRESULT SetCurrentPosition(std::uint32_t) override { return DSERR_INVALIDCALL; }
  DSRESULT Lock(std::uint32_t, std::uint32_t, void**, std::uint32_t*, void**,
                std::uint32_t*) override {
    return DSERR_INVALIDCALL;
  }
  DSRESULT Unlock(void*, std::uint32_t, void*, std::uint32_t) override { return DSERR_INVALIDCALL; }
};

// Hundredths of a decibel to a factor: -2000 is -20 dB and gives a tenth of full volume. Levels
// above 0 count as 0, and the lowest level is true silence.
std::uint16_t linearVolume(std::int32_t level) {
  if (level <= DSBVOLUME_MIN) return 0;
  return static_cast<std::uint16_t>(Voice::fullVolume * std::pow(10, std::min(level, 0) / 2000.0));
}

class Ring final : public IDirectSoundBuffer {
 public:
  Ring(const WAVEFORMATEX& format, std::uint32_t bytes)
      : voice_(format), bytes_(bytes), frameBytes_(format.nBlockAlign) {}

  void Release() override { delete this; }
  DSRESULT SetFormat(const WAVEFORMATEX*) override { return DSERR_INVALIDCALL; }
  DSRESULT SetVolume(std::int32_t volume) override { return setLevels(volume, pan_); }
  DSRESULT SetPan(std::int32_t pan) override { return setLevels(volume_, pan); }

  DSRESULT Play(std::uint32_t) override {
    if (isLost()) return DSERR_BUFFERLOST;
    voice_.play();
    return DS_OK;
  }
  DSRESULT Stop() override {
    voice_.pause();
    return DS_OK;
  }

  DSRESULT GetCurrentPosition(std::uint32_t* playCursor) override {
    const std::uint64_t written = voice_.framesAppended() - originFrame_;
    const std::uint64_t played = voice_.framesPlayed() - originFrame_;
    // Once all is played, the cursor would stand where the next write begins, so it stays one
    // frame back. With 4-byte frames from origin 0, 100 written and 100 played give byte 396, not
    // 400. The test for 0 keeps the unsigned number from wrapping.
    const std::uint64_t frame = played > 0 && played == written ? played - 1 : played;
    *playCursor = static_cast<std::uint32_t>((origin_ + frame * frameBytes_) % bytes_.size());
    return DS_OK;
  }
  DSRESULT SetCurrentPosition(std::uint32_t position) override {
    // Dropped frames count as played, so written and played both start from 0 at the new origin.
    voice_.dropQueued();
    origin_ = position;
    originFrame_ = voice_.framesAppended();
    return DS_OK;
  }

  DSRESULT Lock(std::uint32_t offset, std::uint32_t bytes, void** first, std::uint32_t* firstBytes,
                void** second, std::uint32_t* secondBytes) override {
    if (isLost()) return DSERR_BUFFERLOST;
    // In a ring of 1000 bytes, 300 from offset 900 come as 100 at the end and 200 at the
    // beginning. Without a second part its pointer is null, by which Unlock knows.
    if (offset >= bytes_.size() || bytes > bytes_.size()) return DSERR_INVALIDCALL;
    *first = &bytes_[offset];
    *firstBytes = std::min(bytes, static_cast<std::uint32_t>(bytes_.size() - offset));
    *secondBytes = bytes - *firstBytes;
    *second = *secondBytes > 0 ? bytes_.data() : nullptr;
    return DS_OK;
  }
  DSRESULT Unlock(void* first, std::uint32_t firstBytes, void* second,
                  std::uint32_t secondBytes) override {
    // Voice::append leaves out an incomplete frame at the end of a span, so each part has to hold
    // whole frames.
    voice_.append({static_cast<const std::uint8_t*>(first), firstBytes});
    if (second) voice_.append({static_cast<const std::uint8_t*>(second), secondBytes});
    return DS_OK;
  }

  DSRESULT Restore() override {
    // A lost ring stays silent after this until Play is called; one that was not lost plays on.
    if (isLost()) voice_.pause();
    lossesSeen_ = losses;
    return DS_OK;
  }

 private:
  // A ring keeps the count it saw when it was made or last restored. Raising the count thus loses
  // all existing rings at once, without a list of them.
  bool isLost() const { return lossesSeen_ != losses; }

  DSRESULT setLevels(std::int32_t volume, std::int32_t pan) {
    volume_ = volume;
    pan_ = pan;
    // Pan only makes the far side quieter. Volume -600 with pan 1000 gives -1600 on the left and
    // -600 on the right.
    voice_.setVolume(linearVolume(volume - std::max(pan, 0)),
                     linearVolume(volume + std::min(pan, 0)));
    return DS_OK;
  }

  Voice voice_;
  std::vector<std::uint8_t> bytes_;
  const std::uint32_t frameBytes_;
  std::uint32_t origin_ = 0;  // where the cursor was put last, and the voice's frame there
  std::uint64_t originFrame_ = 0;
  std::int32_t volume_ = DSBVOLUME_MAX, pan_ = 0;
  std::uint32_t lossesSeen_ = losses;
};

class DirectSound final : public IDirectSound {
 public:
  void Release() override { delete this; }

  DSRESULT GetCaps(DSCAPS* caps) override {
    caps->dwFlags = soundCard().directSound == SoundCard::emulated ? DSCAPS_EMULDRIVER : 0;
    return DS_OK;
  }

  DSRESULT SetCooperativeLevel(HWND window, std::uint32_t) override {
    cooperates_ = window != nullptr;
    return cooperates_ ? DS_OK : DSERR_INVALIDCALL;
  }

  DSRESULT CreateSoundBuffer(const DSBUFFERDESC* wanted, IDirectSoundBuffer** out) override {
    if (!cooperates_) return DSERR_INVALIDCALL;
    // Must come before the checks below, as size and format are not given for a primary buffer.
    if (wanted->dwFlags & DSBCAPS_PRIMARYBUFFER) {
      *out = new PrimaryBuffer;
      return DS_OK;
    }
    const SoundCard card = soundCard();
    if (!card.plays(*wanted->lpwfxFormat)) return DSERR_BADFORMAT;
    // The cursor is taken modulo the size, so a ring can't be empty.
    if (wanted->dwBufferBytes == 0) return DSERR_INVALIDCALL;
    if (card.failsToOpen) return DSERR_ALLOCATED;
    *out = new Ring(*wanted->lpwfxFormat, wanted->dwBufferBytes);
    return DS_OK;
  }

 private:
  bool cooperates_ = false;
};

DSRESULT DirectSoundCreate(const void*, IDirectSound** out) {
  if (soundCard().directSound == SoundCard::absent) return DSERR_NODRIVER;
  *out = new DirectSound;
  return DS_OK;
}

DSRESULT DirectSoundEnumerateA(DSEnumCallback callback, void* context) {
  // There is just one device, so the callback's answer, whether to go on, makes no difference.
  if (soundCard().directSound != SoundCard::absent) callback(nullptr, "Loudspeaker", "", context);
  return DS_OK;
}

const ModuleEntry entries[] = {{"DirectSoundCreate", asProcedure(DirectSoundCreate)},
                               {"DirectSoundEnumerateA", asProcedure(DirectSoundEnumerateA)}};
NativeModule directSound("dsound.dll", entries);

}  // namespace

void loseSoundBuffers() { ++losses; }

}  // namespace lumenfold::platform
