// The sound channel of a track, with the settings that it gets whenever it is opened. Under the
// library lock.
#pragma once

#include <lumenfold/sound_channels.h>

#include <array>
#include <optional>

#include "handlers/sound/sound_format.h"

namespace lumenfold {

/// The balance at which one side is silent.
inline constexpr std::int32_t fullBalance = 128;

/// What the 3-D stage knows of a sound's place.
using SoundPlacement = std::array<std::uint32_t, 49>;

class TrackChannel {
 public:
  /// While a channel has been refused, no track tries again at every idle.
  static inline bool refused = false;

  explicit TrackChannel(ChannelCallback callback) : callback_(callback) {}
  ~TrackChannel() { close(); }
  TrackChannel(const TrackChannel&) = delete;

  ErrorCode open();
  void close();
  /// The channel becomes the caller's, and this one is closed.
  SoundChannel* takeAside();

  SoundChannel* get() const { return channel_; }
  InstanceReference clock() const { return clock_; }
  bool isBusy() const;
  /// At which the sound is mixed; 0 where that isn't known.
  SampleRate mixedRate() const;

  void setLevel(std::int32_t level, std::int16_t balance, bool interpolate);
  /// None puts the sound back in its usual place.
  void setPlacement(const std::optional<SoundPlacement>&);
  bool hasPlacementStage() const { return hasPlacementStage_; }

  /// Builds the chain for a sound, which only this thread can do, and tells its decompressor what
  /// the description knows. Answers how many bytes the decompressor takes for a packet.
  std::int32_t prepareFor(const AddressedSoundHeader&, Handle description, const SoundFormat&);

  ComponentReference output = 0;  // the device of the next channel; 0 for the usual one
  const SoundAbilities abilities = findSoundAbilities();

 private:
  void run(ChannelCommand command) const { RunChannelCommandNow(channel_, &command); }
  std::uint32_t initFlags() const { return interpolate_ ? 0 : channelWithoutInterpolation; }
  void sendLevel() const;
  void sendPlacement();
  void sendDescription(Handle description) const;

  const ChannelCallback callback_;
  SoundChannel* channel_ = nullptr;
  InstanceReference clock_ = 0;
  std::int32_t level_ = 0;
  std::int16_t balance_ = 0;
  bool interpolate_ = false;
  std::optional<SoundPlacement> placement_;
  bool hasPlacementStage_ = false;
};

/// Without samples, frames or rate.
AddressedSoundHeader soundHeaderFor(const SoundFormat&);

}  // namespace lumenfold
