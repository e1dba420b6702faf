// One stream of sound into the loudspeaker: a queue of frames that empties as they are played.
// Nobody runs for it. Whoever asks how far it has come lets it catch up with the clock first. While
// the host's sound card asks for sound, that takes the frames as it needs them. A voice that runs
// dry waits for more.
#pragma once

#include <lumenfold/platform/loudspeaker.h>

#include <array>
#include <deque>
#include <span>

#include "platform/audio/sound_card.h"

namespace lumenfold::platform {

/// Any thread may use a voice: one mutex guards them all.
class Voice {
 public:
  static constexpr std::uint16_t fullVolume = 0xFFFF;

  explicit Voice(const WAVEFORMATEX&);  // paused
  ~Voice();
  Voice(const Voice&) = delete;

  void append(std::span<const std::uint8_t> samples);
  void play();
  void pause();
  /// What is queued counts as played, unheard.
  void dropQueued();
  void setVolume(std::uint16_t left, std::uint16_t right);

  /// Both count from the voice's first frame.
  std::uint64_t framesAppended() const;
  std::uint64_t framesPlayed();
  /// How long to wait until so many frames are played: 0 when they are, for ever while paused.
  std::uint32_t millisecondsUntilPlayed(std::uint64_t frames);

 private:
  friend struct Loudspeaker;

  void catchUp();
  void beginStretch();
  StereoFrame playFrame();
  void addForHost(std::span<float> interleaved, std::uint32_t hostRate);

  const WAVEFORMATEX format_;
  std::deque<StereoFrame> queue_;
  std::uint64_t played_ = 0;
  std::uint16_t leftVolume_ = fullVolume, rightVolume_ = fullVolume;
  bool playing_ = false;
  bool dry_ = true;  // the next frame begins a new stretch

  // A stretch is played without a break.
  std::uint64_t stretch_ = 0, stretchStart_ = 0, playedBeforeStretch_ = 0;

  // The way to the host's rate: the last four frames, and the place between the middle two.
  std::array<StereoFrame, 4> recent_ = {};
  double place_ = 0;
};

}  // namespace lumenfold::platform
