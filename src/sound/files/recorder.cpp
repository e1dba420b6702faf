/*
 * Carries the recorder through its three states, with one sound handle serving both directions.
 * open() has to succeed before anything starts. Starting locks the handle, since device and
 * channel work on its memory directly; stop() unlocks it and returns to idle. The device ends a
 * recording on its own thread and shows this through block_.error, so the owner has to call
 * noticeEnd() regularly to get the header finished and the state reset.
 */
#include "sound/files/recorder.h"

#include <lumenfold/capabilities.h>
#include <lumenfold/threads.h>

#include <atomic>

#include "sound/channels/sound_header.h"
#include "sound/files/recording.h"

namespace lumenfold {

SoundRecorder::~SoundRecorder() {
  // Comes first, because it still needs the channel and the device. A failed open() may have left
  // either of them null, which the next lines allow for.
  stop();
  if (channel_) DisposeSoundChannel(channel_, true);
  if (!block_.device) return;
  switchMeter(false);
  CloseSoundInputDevice(block_.device);
}

ErrorCode SoundRecorder::open(FourCharacterCode quality) {
  constexpr std::int32_t recordsWhilePlaying = 0x40;
  std::int32_t features = 0;
  // If the query leaves the value alone, it stays 0 and the meter is switched off for playback.
  GetCapability("snd "_4cc, &features);
  meterStaysOn_ = features & recordsWhilePlaying;

  if (const ErrorCode error =
          NewSoundChannel(&channel_, sampledSynthesizer, channelForMono, nullptr))
    return error;
  if (const ErrorCode error = OpenSoundInputDevice(nullptr, openForRecording, &block_.device))
    return error;
  std::uint16_t inBackground = 0, meterOn[2] = {1, 0};
  GetSoundInputInfo(block_.device, "asyn"_4cc, &inBackground);
  inBackground_ = inBackground == 1;
  if (const ErrorCode error = SetSoundInputInfo(block_.device, "qual"_4cc, &quality)) return error;
  return SetSoundInputInfo(block_.device, inputLevelMeterInfo, meterOn);
}

ErrorCode SoundRecorder::startRecording() {
  // Only the first recording lays out the header; later ones reuse it and record over the same
  // samples.
  if (const ErrorCode error =
          hasSound_ ? noError : SetupSoundHeaderFromDevice(sound_, block_.device))
    return error;
  const auto header = loadSoundHeader(bytesOf(sound_), soundHeaderInResource);
  if (!header) return badSoundFormatError;

  // The lock comes before the address of the samples is taken, because an unlocked block may move.
  locked_.emplace(sound_);
  const auto room = bytesOf(sound_).subspan(soundHeaderInResource + sizeOfHeader(header->encoding));
  block_.buffer = room.data();
  block_.byteCount = block_.bufferLength = static_cast<std::uint32_t>(room.size());
  // With no time given, the number of bytes alone sets the length: all the room behind the header.
  block_.milliseconds = 0;
  if (const ErrorCode error = RecordSoundInput(&block_, inBackground_)) {
    locked_.reset();
    return error;
  }
  hasSound_ = true;
  state_ = State::recording;
  return noError;
}

ErrorCode SoundRecorder::startPlayback() {
  if (!hasSound_) return noError;
  locked_.emplace(sound_);
  state_ = State::playing;
  // Run a second time by the retry below, which first clears meterStaysOn_ so that the meter goes
  // off and frees the device's rate.
  const auto play = [this] {
    if (!meterStaysOn_) switchMeter(false);
    return command(playSoundCommand, toWord(&bytesOf(sound_)[soundHeaderInResource]));
  };
  ErrorCode error = play();
  // A device that meters may hold the hardware at its own rate.
  if (error == badSampleRateError && std::exchange(meterStaysOn_, false)) error = play();
  // The state is already `playing`, so stop() also turns the meter back on and unlocks the handle.
  if (error) stop();
  return error;
}

void SoundRecorder::stop() {
  if (state_ == State::recording) {
    StopSoundInput(block_.device);
    while (deviceIsRecording()) YieldTimeSlice();
    // Only after the wait is byteCount final and the buffer no longer written to. The handle is
    // still locked here.
    soundSize_ = FinishRecordedSoundHeader(block_.device, sound_, block_.byteCount);
  } else if (state_ == State::playing) {
    command(quietCommand);
    // Pausing set the channel's rate to 0; without this the next sound would not move.
    if (paused_) command(setRateCommand, rateBeforePause_);
    if (!meterStaysOn_) switchMeter(true);
  }
  locked_.reset();
  state_ = State::idle;
  paused_ = false;
}

void SoundRecorder::togglePause() {
  if (state_ == State::idle) return;
  ErrorCode error;
  if (state_ == State::recording) {
    error = paused_ ? ResumeSoundInput(block_.device) : PauseSoundInput(block_.device);
  } else {
    // The rate is read only on the way into a pause. Read while paused it would be 0, and nothing
    // could resume.
    if (!paused_) command(getRateCommand, toWord(&rateBeforePause_));
    error = command(setRateCommand, paused_ ? rateBeforePause_ : 0);
  }
  // After a failed call the flag stays, so the next try does the same again.
  if (!error) paused_ = !paused_;
}

bool SoundRecorder::noticeEnd() {
  if (state_ == State::idle || (state_ == State::recording && deviceIsRecording())) return false;
  // For a recording that has ended this stays zeroed, so it counts as not busy and is stopped like
  // a finished sound.
  SoundChannelStatus status{};
  if (state_ == State::playing) GetChannelStatus(channel_, sizeof status, &status);
  if (!status.busy) stop();
  return !status.busy;
}

std::uint32_t SoundRecorder::longestSeconds() const {
  // Allows for the longest header, so the answer may be a little short: a handle of 100084 bytes
  // leaves 100000 for samples.
  auto value = static_cast<std::uint32_t>(GetHandleLength(sound_) - longestSoundResourceHeader);
  return SoundInputBytesToMilliseconds(block_.device, &value) ? 0 : value / 1000;
}

int SoundRecorder::meterLevel() const {
  constexpr int loudest = 255;
  std::uint16_t meter[2] = {};
  GetSoundInputInfo(block_.device, inputLevelMeterInfo, meter);
  // Levels above 255 count as 255; 128 gives 128 * 100 / 255 = 50.
  return std::min<int>(meter[0], loudest) * 100 / loudest;
}

SoundRecorder::Progress SoundRecorder::progress() const {
  Progress now{};
  if (state_ == State::recording) {
    std::int16_t status;
    std::uint16_t level;
    std::uint32_t totalMilliseconds;
    GetSoundInputStatus(block_.device, &status, &level, &now.totalBytes, &now.recordedBytes,
                        &totalMilliseconds, &now.milliseconds);
  } else if (hasSound_) {
    // The third field starts as the number of bytes and is converted to milliseconds in place.
    now = {block_.byteCount, block_.bufferLength, block_.byteCount};
    SoundInputBytesToMilliseconds(block_.device, &now.milliseconds);
  }
  return now;
}

/// The device's thread writes the error, last of all.
bool SoundRecorder::deviceIsRecording() { return std::atomic_ref(block_.error) > 0; }

void SoundRecorder::switchMeter(bool on) const {
  std::uint16_t value[2] = {on, 0};
  SetSoundInputInfo(block_.device, inputLevelMeterInfo, value);
}

ErrorCode SoundRecorder::command(std::uint16_t number, Word parameter) const {
  const ChannelCommand now{number, 0, parameter};
  return RunChannelCommandNow(channel_, &now);
}

}  // namespace lumenfold
