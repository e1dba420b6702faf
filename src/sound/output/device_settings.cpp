/*
 * Finds out which wave formats the hardware accepts, picks a playable one near to what is asked
 * for, and carries a device's settings between a stored record and memory. The formats are asked
 * about once, in the constructor, and the later queries search that list. Loaded values are taken
 * as they are: before a device plays with them, the format has to go through nearestTo() and the
 * buffers through usable().
 */
#include "sound/output/device_settings.h"

#include "sound/preferences.h"

namespace lumenfold {
namespace {

// Must rise: rates() drops repetitions by looking at the last one alone, and its order is the
// order given here.
constexpr std::uint16_t allRates[] = {8000, 11025, 22050, 32000, 44100, 48000};
constexpr std::uint16_t allSampleSizes[] = {8, 16}, allChannelCounts[] = {1, 2};

constexpr std::uint64_t mostBufferBytes = 4 << 20, leastBufferBytes = 256;

/// In host order. Version 1 ends before the buffers.
struct [[gnu::packed]] StoredSettings {
  // Packed, since the bytes go to and from the preference as they lie; moving a member would
  // misread the records that are already stored.
  std::uint32_t version;
  SampleRate rate;
  std::uint32_t sampleSize, channelCount, volume;
  std::uint8_t changed, muted;
  std::uint32_t bufferMilliseconds, bufferCount;
};
constexpr std::uint32_t storedVersion = 2;

}  // namespace

platform::WAVEFORMATEX OutputFormat::wave() const {
  return {platform::WAVE_FORMAT_PCM,
          static_cast<std::uint16_t>(channelCount),
          framesPerSecond(),
          framesPerSecond() * frameBytes(),
          static_cast<std::uint16_t>(frameBytes()),
          static_cast<std::uint16_t>(sampleSize)};
}

// ---- Playable formats --------------------------------------------------------------------------

PlayableFormats::PlayableFormats(const std::function<bool(const platform::WAVEFORMATEX&)>& plays) {
  for (const std::uint16_t rate : allRates)
    for (const std::uint16_t size : allSampleSizes)
      for (const std::uint16_t channels : allChannelCounts)
        if (const OutputFormat format = {sampleRateOf(rate), size, channels}; plays(format.wave()))
          formats_.push_back(format);
}

bool PlayableFormats::has(const OutputFormat& format) const {
  return std::find(formats_.begin(), formats_.end(), format) != formats_.end();
}

std::vector<SampleRate> PlayableFormats::rates() const {
  std::vector<SampleRate> rates;
  for (const OutputFormat& format : formats_)
    if (rates.empty() || rates.back() != format.rate) rates.push_back(format.rate);
  return rates;
}

std::vector<std::uint16_t> PlayableFormats::sampleSizesAt(SampleRate rate) const {
  std::vector<std::uint16_t> sizes;
  // A size counts when it plays with one channel or two, so a size and a channel count from the
  // two lists need not play together; nearestTo() settles that.
  for (const std::uint16_t size : allSampleSizes)
    if (has({rate, size, 1}) || has({rate, size, 2})) sizes.push_back(size);
  return sizes;
}

std::vector<std::uint16_t> PlayableFormats::channelCountsAt(SampleRate rate) const {
  std::vector<std::uint16_t> counts;
  for (const std::uint16_t channels : allChannelCounts)
    if (has({rate, 8, channels}) || has({rate, 16, channels})) counts.push_back(channels);
  return counts;
}

OutputFormat PlayableFormats::nearestTo(OutputFormat wanted, Keep keep) const {
  if (keep == Keep::nothing && sampleSizesAt(wanted.rate).empty())
    wanted.rate = OutputFormat().rate;
  const auto [rate, size, channels] = wanted;
  const std::uint32_t otherSize = size == 16 ? 8 : 16, otherChannels = channels == 2 ? 1 : 2;
  // In order of preference. If 44100 plays in 8-bit mono alone, 16-bit stereo ends at the last
  // choice when nothing must stay, but with Keep::channels it finds none and gets the default
  // format, which is not looked up.
  const std::pair<OutputFormat, bool> choices[] = {
      {wanted, true},
      {{rate, otherSize, channels}, keep != Keep::sampleSize},
      {{rate, size, otherChannels}, keep != Keep::channels},
      {{rate, otherSize, otherChannels}, keep == Keep::nothing},
  };
  for (const auto& [format, allowed] : choices)
    if (allowed && has(format)) return format;
  return {};
}

// ---- Settings ----------------------------------------------------------------------------------

DeviceSettings DeviceSettings::load(const SettingsPreference& preference) {
  DeviceSettings settings = {.bufferMilliseconds = preference.bufferMilliseconds,
                             .bufferCount = preference.bufferCount};
  std::vector<std::uint8_t> bytes;
  if (readSoundPreference(preference.type, preference.name, bytes) != noError ||
      bytes.size() < offsetof(StoredSettings, changed))
    return settings;
  StoredSettings stored = {};
  std::memcpy(&stored, bytes.data(), std::min(bytes.size(), sizeof stored));
  if (stored.version == 0) return settings;
  settings.format = {stored.rate, stored.sampleSize, stored.channelCount};
  settings.volume = stored.volume;
  settings.muted = stored.muted;
  if (stored.version < storedVersion) return settings;
  settings.bufferMilliseconds = stored.bufferMilliseconds;
  // Without this test the missing count would be read as 0, and usable() would then drop the
  // stored length too.
  if (preference.bufferCount > 1) settings.bufferCount = stored.bufferCount;
  return settings;
}

void DeviceSettings::saveChanges(const SettingsPreference& preference) {
  if (!changed) return;
  const StoredSettings stored = {
      storedVersion, format.rate,        format.sampleSize, format.channelCount, volume, 1,
      muted,         bufferMilliseconds, bufferCount};
  const std::size_t size =
      preference.bufferCount > 1 ? sizeof stored : offsetof(StoredSettings, bufferCount);
  // A failed write leaves the mark, so that the next call tries again.
  changed = writeSoundPreference(preference.type, preference.name, &stored, size) != noError;
}

DeviceSettings DeviceSettings::usable(const SettingsPreference& preference) const {
  DeviceSettings settings = *this;
  const std::uint64_t bytes = std::max(format.bytesIn(bufferMilliseconds), leastBufferBytes);
  // The zero test has to precede the division. With 16 buffers each may have 262144 bytes, about
  // 1.5 seconds of 44100 16-bit stereo; the floor of 256 bytes limits the count to 16384, however
  // short they are.
  if (bufferMilliseconds == 0 || bufferCount == 0 || bytes > mostBufferBytes / bufferCount) {
    settings.bufferMilliseconds = preference.bufferMilliseconds;
    settings.bufferCount = preference.bufferCount;
  }
  return settings;
}

}  // namespace lumenfold
