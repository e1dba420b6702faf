// The DirectSound device: a ring, filled behind the play cursor whenever half of it is free.

#include "platform/audio/direct_sound.h"

#include <lumenfold/capabilities.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/sound_output.h>
#include <lumenfold/windows.h>

#include "frame/threads/threads.h"
#include "platform/system/modules.h"
#include "sound/chain/formats.h"
#include "sound/output/device_choice.h"
#include "sound/output/output_device.h"

namespace lumenfold {
namespace {

using namespace platform;

constexpr SettingsPreference directSoundPreference = {"ds2 "_4cc, "DirectSound Secondary Prefs", 60,
                                                      1};

struct Releaser {
  void operator()(auto* object) const { object->Release(); }
};
using SoundBuffer = std::unique_ptr<IDirectSoundBuffer, Releaser>;

/// The sound card, opened for a window.
struct Card {
  std::unique_ptr<IDirectSound, Releaser> object;
  SoundBuffer primary;  // null when it has failed, or is only emulated

  Card(DirectSoundCreateProc create, HWND window) {
    IDirectSound* created = nullptr;
    if (create(nullptr, &created) != DS_OK) return;
    object.reset(created);
    DSCAPS caps = {};
    // Setting the primary buffer's format needs the priority level; without it `primary` stays
    // null and the card is not used.
    if (object->GetCaps(&caps) == DS_OK && !(caps.dwFlags & DSCAPS_EMULDRIVER) &&
        object->SetCooperativeLevel(window, DSSCL_PRIORITY) == DS_OK)
      primary = newBuffer({DSBCAPS_PRIMARYBUFFER});
  }

  SoundBuffer newBuffer(const DSBUFFERDESC& description) const {
    IDirectSoundBuffer* buffer = nullptr;
    return SoundBuffer(object->CreateSoundBuffer(&description, &buffer) == DS_OK ? buffer
                                                                                 : nullptr);
  }
};

// Counts bytes from the ring's beginning and takes the place in the ring as the remainder by its
// size. `played_` and `soundEnd_` don't pass `written_`; what lies between `soundEnd_` and
// `written_` is silence from playOut().
class DirectSoundStream final : public OutputStream {
 public:
  DirectSoundStream(OutputDevice& device, Card card, SoundBuffer ring, std::uint32_t ringBytes)
      : device_(device),
        format_(device.prepared().format),
        card_(std::move(card)),
        ring_(std::move(ring)),
        ringBytes_(ringBytes),
        silence_(ringBytes, format_.sampleSize == 8 ? silentByte : 0) {}

  ~DirectSoundStream() override { ring_->Stop(); }

  // A block is half of the ring, so it fits whenever this holds.
  bool hasRoom() override { return queuedBytes() <= ringBytes_ / 2; }

  void write(std::span<const std::uint8_t> samples) override {
    // What is written before the ring runs isn't reported: feed() sets the clock going when
    // start() succeeds.
    if (running_)
      device_.tellClock(static_cast<std::uint32_t>(samples.size() / format_.frameBytes()));
    store(samples);
    soundEnd_ = written_;
  }

  bool start() override {
    if (running_ || written_ == 0) return false;
    // A lost ring has lost its samples too. With the counts back at zero the feeder waits 1
    // millisecond and fills it anew before the next attempt.
    if (ring_->Play(DSBPLAY_LOOPING) == DSERR_BUFFERLOST) {
      restore();
      return false;
    }
    return running_ = true;
  }

  /// The ring goes round until it is stopped: what follows the sound must be silence.
  bool playOut() override {
    // queuedBytes() also moves `played_` on, so it must come before the comparison. If store()
    // finds the ring lost, `soundEnd_` becomes 0 and the sound counts as over.
    if (const std::uint32_t room = ringBytes_ - queuedBytes(); room > 0 && played_ < soundEnd_)
      store(std::span(silence_).first(room));
    return played_ >= soundEnd_;
  }

  /// Until half of the ring is free or the sound ends, and at most a tenth of the ring.
  std::uint32_t millisecondsToWait() override {
    // max() keeps the unsigned difference from wrapping when less than half is queued. With a full
    // ring of 5120 bytes of 22050 16-bit stereo, half would last 29 milliseconds, but a tenth of
    // the usual 60 limits the wait to 6.
    const std::uint64_t half = ringBytes_ / 2, queued = written_ - played_;
    const std::uint64_t bytes =
        written_ > soundEnd_ ? soundEnd_ - played_ : std::max(queued, half) - half;
    const std::uint64_t longest = (device_.prepared().bufferMilliseconds + 5) / 10;
    const std::uint64_t time = std::min(bytes * 1000 / format_.bytesIn(1000), longest);
    return static_cast<std::uint32_t>(std::max<std::uint64_t>(time, 1));
  }

  void setVolume(std::uint32_t volume) override {
    ring_->SetVolume(volume == 0 ? DSBVOLUME_MIN : DSBVOLUME_MAX);
    ring_->SetPan(0);
  }

 private:
  /// The cursor is looked at many times in a round, so it has come as far as it seems.
  std::uint32_t queuedBytes() {
    std::uint32_t cursor = 0;
    // The distance from the last known place, going round. In a ring of 5120, `played_` 10000 lies
    // at 4880; a cursor at 100 means 340 more, so 10340. The limit keeps the queue from becoming
    // negative when the cursor runs past what was written.
    if (running_ && ring_->GetCurrentPosition(&cursor) == DS_OK)
      played_ =
          std::min(played_ + (cursor + ringBytes_ - played_ % ringBytes_) % ringBytes_, written_);
    return static_cast<std::uint32_t>(written_ - played_);
  }

  /// What was queued is lost with the ring.
  void restore() {
    ring_->Restore();
    // The counts begin at 0 again, so the cursor must as well; the next start() sets the ring
    // going.
    ring_->SetCurrentPosition(0);
    written_ = played_ = soundEnd_ = 0;
    running_ = false;
  }

  /// Samples that can't be stored count as written, so that the sound goes on at its pace.
  void store(std::span<const std::uint8_t> samples) {
    void *first = nullptr, *second = nullptr;
    std::uint32_t firstBytes = 0, secondBytes = 0;
    const auto lock = [&] {
      // Reads `written_` anew at each call, so the second attempt begins at 0 after restore(). A
      // stretch that passes the ring's end comes in two pieces: 4000 bytes at 2560 of 5120 give
      // 2560 and 1440.
      return ring_->Lock(written_ % ringBytes_, static_cast<std::uint32_t>(samples.size()), &first,
                         &firstBytes, &second, &secondBytes);
    };
    DSRESULT result = lock();
    if (result == DSERR_BUFFERLOST) {
      restore();
      result = lock();
    }
    written_ += samples.size();
    if (result != DS_OK) return;
    std::memcpy(first, samples.data(), firstBytes);
    if (second) std::memcpy(second, samples.data() + firstBytes, secondBytes);
    ring_->Unlock(first, firstBytes, second, secondBytes);
  }

  OutputDevice& device_;
  const OutputFormat format_;
  const Card card_;
  // Declared after `card_`, so that it is released before the object that made it.
  const SoundBuffer ring_;
  const std::uint32_t ringBytes_;
  const std::vector<std::uint8_t> silence_;
  bool running_ = false;
  std::uint64_t written_ = 0, played_ = 0, soundEnd_ = 0;  // in bytes since the ring began
};

class DirectSoundDevice final : public OutputDevice {
 public:
  DirectSoundDevice() : OutputDevice(directSoundPreference) {}
  ~DirectSoundDevice() override {
    // The base's members outlive this body, so the stream has to be gone by now, as close() sees
    // to: its objects run code from this library.
    if (module_) FreeLibrary(module_);
  }

  /// It has opened, so it becomes the machine's usual device.
  std::int32_t registration() {
    std::int32_t usual = 0;
    GetCapability(usualDeviceCapability, &usual);
    if (usual == waveOutDeviceSubtype)
      SetCapability(usualDeviceCapability, directSoundDeviceSubtype);
    return noError;
  }

 private:
  template <typename Procedure>
  Procedure find(const char* name) const {
    return module_ ? reinterpret_cast<Procedure>(GetProcAddress(module_, name)) : nullptr;
  }

  // A format counts as playable when the primary buffer takes it. The card is let go again on
  // return, so the device isn't held until a stream opens.
  PlayableFormats probe() override {
    const auto enumerate = find<DirectSoundEnumerateProc>("DirectSoundEnumerateA");
    const auto noteDevice = [](const void*, const char*, const char*, void* found) {
      *static_cast<bool*>(found) = true;
      return false;
    };
    bool hasDevice = false;
    if (create_ && enumerate) enumerate(noteDevice, &hasDevice);
    if (!hasDevice) return {};
    window_ = GetDesktopWindow();
    const Card card(create_, window_);
    if (!card.primary) return {};
    return PlayableFormats(
        [&](const WAVEFORMATEX& format) { return card.primary->SetFormat(&format) == DS_OK; });
  }

  std::uint32_t blockBytes() const override {
    constexpr std::uint64_t unit = 512;
    const std::uint64_t bytes = prepared().format.bytesIn(prepared().bufferMilliseconds);
    // Half of the ring, whose size is rounded to the nearest 512 and is at least that: 60
    // milliseconds of 22050 16-bit stereo are 5292 bytes, so the ring gets 5120 and a block 2560.
    // Half of such a multiple still holds whole frames.
    return static_cast<std::uint32_t>(std::max((bytes + unit / 2) / unit * unit, unit) / 2);
  }

  /// The list of windows is not for threads without the library lock.
  void aboutToPlay() override {
    // On an interrupt thread the window from last time stays.
    if (isInterruptThread()) return;
    const ToolboxWindow* front = GetFrontWindow();
    window_ = front ? GetNativeWindowHandle(front) : nullptr;
    if (!window_) window_ = GetDesktopWindow();
  }

  std::unique_ptr<OutputStream> openStream() override {
    constexpr std::uint32_t ringFlags =
        DSBCAPS_GETCURRENTPOSITION2 | DSBCAPS_STICKYFOCUS | DSBCAPS_CTRLVOLUME | DSBCAPS_CTRLPAN;
    const WAVEFORMATEX format = prepared().format.wave();
    const std::uint32_t ringBytes = 2 * blockBytes();
    Card card(create_, window_);
    // A null result isn't final: feed() plays into nothing for a block's time and tries again.
    if (!card.primary || card.primary->SetFormat(&format) != DS_OK) return nullptr;
    SoundBuffer ring = card.newBuffer({ringFlags, ringBytes, &format});
    if (!ring || card.primary->Play(DSBPLAY_LOOPING) != DS_OK) return nullptr;
    return std::make_unique<DirectSoundStream>(*this, std::move(card), std::move(ring), ringBytes);
  }

  // Has to stand before `create_`, whose initializer looks in it through find().
  const HMODULE module_ = LoadLibraryA("dsound.dll");
  const DirectSoundCreateProc create_ = find<DirectSoundCreateProc>("DirectSoundCreate");
  HWND window_ = nullptr;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word Win32DirectSoundOutHardwareDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsOutputDevice<DirectSoundDevice>(request, storage);
}

}  // namespace lumenfold
