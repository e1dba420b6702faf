#include "platform/host/sound.h"

#include <cstdlib>
#include <filesystem>

#include "platform/host/sdl.h"
#include "platform/system/process.h"

namespace lumenfold::platform::host {
namespace {

namespace fs = std::filesystem;

constexpr int usualRate = 48000;
constexpr Uint16 bufferFrames = 512;  // 11 ms: well below half of the smallest usual ring

// Set before the card's thread runs
constinit SoundSupply supply = nullptr;
constinit std::uint32_t rate = 0;
constinit SDL_AudioDeviceID device = 0;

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
  const std::size_t frames = static_cast<std::size_t>(count) / sizeof(StereoFrame);
  supply({reinterpret_cast<StereoFrame*>(bytes), frames}, rate);
}

}  // namespace

bool openSound(SoundSupply soundSupply) {
  // ALSA complains loudly when it is asked on a machine without a card.
  const bool anyDriver = std::getenv("SDL_AUDIODRIVER") || hasCard();
  const Sdl* library = anyDriver || hasSoundServer() ? sdl() : nullptr;
  if (!library) return false;
  if (!anyDriver) library->SetHint("SDL_AUDIODRIVER", "pulseaudio,pipewire");
  if (!library->start(SDL_INIT_AUDIO)) return false;

  SDL_AudioSpec wanted = {}, given = {};
  wanted.freq = usualRate;
  wanted.format = AUDIO_S16SYS;
  wanted.channels = 2;
  wanted.samples = bufferFrames;
  wanted.callback = fill;
  supply = soundSupply;
  device = library->OpenAudioDevice(nullptr, 0, &wanted, &given, SDL_AUDIO_ALLOW_FREQUENCY_CHANGE);
  library->TLSCleanup();  // what SDL keeps for this thread, which soon ends
  if (device == 0) {
    library->stop(SDL_INIT_AUDIO);
    return false;
  }
  rate = static_cast<std::uint32_t>(given.freq);
  library->PauseAudioDevice(device, 0);
  atProcessExit([] { sdl()->CloseAudioDevice(device); });  // plays the last buffers out
  return true;
}

}  // namespace lumenfold::platform::host
