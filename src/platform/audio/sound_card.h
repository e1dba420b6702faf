// The sound card as waveOut and DirectSound see it. A test makes it a poorer one for a scope:
//
//   const SoundCardScope card({.directSound = SoundCard::absent, .failsToOpen = true});
#pragma once

#include <cstdint>
#include <functional>

namespace lumenfold::platform {

inline constexpr std::uint16_t WAVE_FORMAT_PCM = 1;

/// 8-bit samples are offset binary, 16-bit ones signed and little-endian.
struct WAVEFORMATEX {
  std::uint16_t wFormatTag;
  std::uint16_t nChannels;
  std::uint32_t nSamplesPerSec;
  std::uint32_t nAvgBytesPerSec;
  std::uint16_t nBlockAlign;
  std::uint16_t wBitsPerSample;
  std::uint16_t cbSize;
};

struct SoundCard {
  enum Driver { present, absent, emulated };

  Driver waveOut = present;
  Driver directSound = present;
  std::function<bool(const WAVEFORMATEX&)> accepts;  // empty: every format
  bool failsToOpen = false;  // as when another program has it: questions are still answered

  bool plays(const WAVEFORMATEX&) const;
};

SoundCard soundCard();

class SoundCardScope {
 public:
  explicit SoundCardScope(SoundCard);
  ~SoundCardScope();
  SoundCardScope(const SoundCardScope&) = delete;

 private:
  SoundCard before_;
};

}  // namespace lumenfold::platform
