// What an instance of the sound settings component keeps.
#pragma once

#include <lumenfold/sound_components.h>
#include <lumenfold/sound_settings.h>

#include <optional>
#include <string>
#include <vector>

namespace lumenfold {

struct SoundSettingsStorage {
  using Bytes = std::vector<std::uint8_t>;

  /// 0 is not set.
  struct Sound {
    SampleRate rate = 0;
    std::uint16_t sampleSize = 0, channelCount = 0;
    FourCharacterCode format = 0;

    /// Its own fields where they are set, else the other's.
    Sound over(const Sound& other) const {
      return {rate ? rate : other.rate, sampleSize ? sampleSize : other.sampleSize,
              channelCount ? channelCount : other.channelCount, format ? format : other.format};
    }
  };
  static constexpr Sound defaults{toneSampleRate, 16, 1, bigEndianSound};

  std::int32_t open(InstanceReference instance) {
    self = instance;
    return noError;
  }

  InstanceReference self = 0;
  Sound sound;
  std::optional<Bytes> compressorSettings, allowedFormats;
  std::uint32_t preferences = movableSettingsDialog;
  SoundSettingsProcedures procedures{};
  std::string widestRateText;  // the others are padded to its width
};

std::int32_t runSoundSettingsDialog(SoundSettingsStorage& settings);

}  // namespace lumenfold
