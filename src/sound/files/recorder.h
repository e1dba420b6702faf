// Records from the default input device into a sound resource, and plays that back.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/sound_channels.h>
#include <lumenfold/sound_input.h>

#include <optional>

#include "frame/memory.h"

namespace lumenfold {

/// Lets the user record into the handle, which is then cut to the recording's size. For a null
/// one it makes one of the caller's. cancelledError also when nothing was recorded. The dialog and
/// its icons are not among the library's resources: resourceNotFoundError unless a client has them.
ErrorCode RecordSoundDialog(ModalFilter filter, PointVH corner, FourCharacterCode quality,
                            Handle* sound);

/// Of a sound resource: all that comes before the samples, at most.
inline constexpr std::int32_t longestSoundResourceHeader = 84;

class SoundRecorder {
 public:
  enum class State { idle, recording, playing };
  struct Progress {
    std::uint32_t recordedBytes, totalBytes, milliseconds;
  };

  explicit SoundRecorder(Handle sound) : sound_(sound) {}
  ~SoundRecorder();
  SoundRecorder(const SoundRecorder&) = delete;

  ErrorCode open(FourCharacterCode quality);

  /// Writes over the last recording.
  ErrorCode startRecording();
  ErrorCode startPlayback();
  /// Both are for whichever of the two runs.
  void stop();
  void togglePause();
  /// Stops when the handle is full or the sound is over, and answers whether it has.
  bool noticeEnd();

  State state() const { return state_; }
  bool isPaused() const { return paused_; }
  /// Of the whole resource; 0 until a recording has ended.
  std::uint32_t soundSize() const { return soundSize_; }
  bool hasSound() const { return hasSound_; }

  std::uint32_t longestSeconds() const;
  /// 0 to 100.
  int meterLevel() const;
  Progress progress() const;

 private:
  bool deviceIsRecording();
  void switchMeter(bool on) const;
  ErrorCode command(std::uint16_t number, Word parameter = 0) const;

  const Handle sound_;
  std::optional<LockedHandle> locked_;  // unless it is idle
  SoundChannel* channel_ = nullptr;
  SoundInputParamBlock block_{};
  State state_ = State::idle;
  bool paused_ = false, hasSound_ = false, inBackground_ = false, meterStaysOn_ = false;
  std::uint32_t soundSize_ = 0, rateBeforePause_ = 0;
};

}  // namespace lumenfold
