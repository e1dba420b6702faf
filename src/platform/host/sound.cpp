#include "platform/host/sound.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <mutex>

#include "platform/host/sdl.h"
#include "platform/system/process.h"
#include "platform/system/quiet_thread.h"

namespace lumenfold::platform::host {
namespace {

namespace fs = std::filesystem;

constexpr int usualRate = 48000;
constexpr Uint16 bufferFrames = 1024;  // 21 ms: below half of the smallest usual ring

/// Nobody waits longer for a sound server that hangs.
constexpr std::chrono::milliseconds patience{500};

// Set before the card's thread runs
constinit SoundSupply supply = nullptr;
constinit std::uint32_t rate = 0;

constinit std::atomic<SDL_AudioDeviceID> device{0};  // 0 until it is open
std::promise<void> settled;  // the card has asked for sound, or there is none after all

bool hasCard() {
  std::error_code error;
  for (fs::directory_iterator each("/dev/snd", error), end; !error && each != end;
       each.increment(error)) {
    const std::string name = each->path().filename();
    if (name.starts_with("pcm") && name.ends_with('p')) return true;  // p: playback
  }
  return false;
}

bool hasSoundServer() {
  if (std::getenv("PULSE_SERVER")) return true;
  const char* folder = std::getenv("XDG_RUNTIME_DIR");
  std::error_code error;
  return folder && (fs::exists(fs::path(folder) / "pulse/native", error) ||
                    fs::exists(fs::path(folder) / "pipewire-0", error));
}

void fill(void*, Uint8* bytes, int count) {
  static std::once_flag once;
  const std::size_t frames = static_cast<std::size_t>(count) / sizeof(StereoFrame);
  supply({reinterpret_cast<StereoFrame*>(bytes), frames}, rate);
  std::call_once(once, [] { settled.set_value(); });
}

void openDevice(const Sdl& library) {
  SDL_AudioSpec wanted = {}, given = {};
  wanted.freq = usualRate;
  wanted.format = AUDIO_S16SYS;
  wanted.channels = 2;
  wanted.samples = bufferFrames;
  wanted.callback = fill;
  if (library.InitSubSystem(SDL_INIT_AUDIO) == 0)
    device = library.OpenAudioDevice(nullptr, 0, &wanted, &given, SDL_AUDIO_ALLOW_FREQUENCY_CHANGE);
  if (device != 0) {
    rate = static_cast<std::uint32_t>(given.freq);
    library.PauseAudioDevice(device, 0);
  } else {
    library.QuitSubSystem(SDL_INIT_AUDIO);
    settled.set_value();
  }
}

/// Plays the last buffers out.
void closeDevice() {
  if (device == 0) return;
  static std::promise<void> closed;
  quietThread([] {
    sdl()->CloseAudioDevice(device);
    closed.set_value();
  }).detach();
  closed.get_future().wait_for(patience);
}

}  // namespace

void openSound(SoundSupply soundSupply) {
  // ALSA complains loudly when it is asked on a machine without a card.
  const bool anyDriver = std::getenv("SDL_AUDIODRIVER") || hasCard();
  const Sdl* library = anyDriver || hasSoundServer() ? sdl() : nullptr;
  if (!library) return;
  if (!anyDriver) library->SetHint("SDL_AUDIODRIVER", "pulseaudio,pipewire");
  supply = soundSupply;
  quietThread([library] {
    openDevice(*library);
    library->TLSCleanup();
  }).detach();
  settled.get_future().wait_for(patience);
  atProcessExit(closeDevice);
}

}  // namespace lumenfold::platform::host
