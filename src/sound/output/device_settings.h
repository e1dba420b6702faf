// What an output device is set to, and which formats its hardware plays.
#pragma once

#include <lumenfold/sound_components.h>

#include <vector>

#include "platform/audio/sound_card.h"

namespace lumenfold {

struct OutputFormat {
  SampleRate rate = sampleRateOf(22050);
  std::uint32_t sampleSize = 16, channelCount = 2;

  friend bool operator==(const OutputFormat&, const OutputFormat&) = default;
  std::uint32_t framesPerSecond() const { return (rate >> 15) / 2 + (rate >> 15 & 1); }
  std::uint32_t frameBytes() const { return sampleSize / 8 * channelCount; }
  std::uint64_t bytesIn(std::uint32_t milliseconds) const {
    return std::uint64_t{framesPerSecond()} * frameBytes() * milliseconds / 1000;
  }
  platform::WAVEFORMATEX wave() const;
};

class PlayableFormats {
 public:
  /// The part of a format that must stay as it is.
  enum class Keep { nothing, channels, sampleSize };

  PlayableFormats() = default;
  /// Asks about each format that a device can be set to.
  explicit PlayableFormats(const std::function<bool(const platform::WAVEFORMATEX&)>& plays);

  bool any() const { return !formats_.empty(); }
  /// All in rising order.
  std::vector<SampleRate> rates() const;
  std::vector<std::uint16_t> sampleSizesAt(SampleRate) const;
  std::vector<std::uint16_t> channelCountsAt(SampleRate) const;

  OutputFormat nearestTo(OutputFormat, Keep) const;

 private:
  bool has(const OutputFormat&) const;

  std::vector<OutputFormat> formats_;
};

/// Where a device keeps its settings, and how it buffers unless they say otherwise.
struct SettingsPreference {
  FourCharacterCode type;
  std::string_view name;
  std::uint32_t bufferMilliseconds;
  std::uint32_t bufferCount;  // 1: the stored record has no such field
};

struct DeviceSettings {
  OutputFormat format;
  std::uint32_t volume = fullSoundVolume << 16 | fullSoundVolume;  // left, right
  std::uint8_t muted = 0;
  std::uint32_t bufferMilliseconds = 0, bufferCount = 0;
  bool changed = false;  // since they were loaded or saved

  static DeviceSettings load(const SettingsPreference&);
  void saveChanges(const SettingsPreference&);

  /// With the usual buffers in place of none, or of more than anybody can mean.
  DeviceSettings usable(const SettingsPreference&) const;
};

}  // namespace lumenfold
