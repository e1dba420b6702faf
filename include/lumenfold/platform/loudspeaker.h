// The loudspeaker that all sound devices end in, for whoever listens to it. It plays by the
// platform's clock; where the machine has a sound card, by that, and is heard there.
//
//   const SoundListener listener;
//   PlaySoundResource(nullptr, sound, false);
//   listener.save("heard.wav");
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace lumenfold::platform {

struct StereoFrame {
  std::int16_t left, right;
  friend bool operator==(const StereoFrame&, const StereoFrame&) = default;
};

/// What one device has played without a break, at its volume. Mono is heard on both sides, and 8
/// bits as the upper half of 16.
struct PlayedSound {
  std::uint64_t start;  // as clockMicroseconds() counts
  std::uint32_t rate;   // frames in a second
  std::vector<StereoFrame> frames;
};

/// Keeps what is played while it lives. Without a listener nothing is kept.
class SoundListener {
 public:
  static constexpr std::uint32_t usualRate = 22050;

  SoundListener();
  ~SoundListener();
  SoundListener(const SoundListener&) = delete;

  /// Up to now, in the order in which they began.
  std::vector<PlayedSound> sounds() const;

  /// All of them added up, each at its time since the listener began, until the last one ends.
  /// Sounds of this rate keep their frames; of others the nearest are taken.
  std::vector<StereoFrame> heard(std::uint32_t rate = usualRate) const;

  /// The same as a WAVE file, by a path of the host.
  bool save(const std::string& path, std::uint32_t rate = usualRate) const;

 private:
  friend class Voice;

  // Under the loudspeaker's mutex
  const std::uint64_t start_;
  std::vector<PlayedSound> sounds_;
  std::vector<std::uint64_t> stretches_;  // which stretch of which voice each sound is
};

}  // namespace lumenfold::platform
