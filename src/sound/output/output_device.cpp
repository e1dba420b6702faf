/*
 * Mixes the sounds of several sources and keeps a hardware stream supplied with them from a feeder
 * thread. open() finds the playable formats, prepare() fixes a copy of the settings and starts the
 * thread and the mixer, and starting a source or giving it a buffer calls play(), which wakes the
 * thread. From then on feed() pulls mixed blocks and writes them to the stream until none come,
 * lets the rest play out, and sleeps. The sound lock guards the state that callers and the thread
 * share. close() stops the thread first and then ends the stream, the mixer and the clock.
 */
#include "sound/output/output_device.h"

#include <lumenfold/sound_output.h>
#include <lumenfold/time_bases.h>

#include <cmath>

#include "components/searching.h"
#include "frame/memory.h"
#include "frame/threads/threads.h"
#include "platform/system/system.h"
#include "sound/chain/mixer.h"
#include "sound/manager.h"
#include "sound/options_dialogs.h"

namespace lumenfold {
namespace {

using Keep = PlayableFormats::Keep;

constexpr std::uint32_t untilSignalled = platform::WakeEvent::untilSignalled;
constexpr double second = 1'000'000;  // in microseconds
constexpr std::uint16_t volumeSteps = 256;

/// The one hardware answers for its headphones and its speaker too.
FourCharacterCode asHardwareInfo(FourCharacterCode info) {
  if (info == "pvol"_4cc || info == "svol"_4cc) return soundHardwareVolumeInfo;
  if (info == "pmut"_4cc || info == "smut"_4cc) return soundHardwareMuteInfo;
  return info;
}

// T fixes how many bytes are written, so it must be the width the asker has room for: hence the
// casts from 32 bits to 16 in getInfo().
template <typename T>
std::int32_t answer(void* out, T value) {
  *static_cast<T*>(out) = value;
  return noError;
}

template <typename T>
std::int32_t answerList(void* out, const std::vector<T>& values) {
  auto& list = *static_cast<SoundInfoList*>(out);
  list.count = static_cast<std::int16_t>(values.size());
  return NewHandleFromBytes(values.data(), &list.values,
                            static_cast<std::int32_t>(values.size() * sizeof(T)));
}

template <typename T>
bool isAmong(const std::vector<T>& values, std::uint32_t value) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

double presentTime() { return static_cast<double>(platform::clockMicroseconds()); }

void changeFormat(DeviceSettings& settings, const OutputFormat& format) {
  if (std::exchange(settings.format, format) != format) settings.changed = true;
}

}  // namespace

// ---- Opening and closing -----------------------------------------------------------------------

std::int32_t OutputDevice::open(InstanceReference self) {
  self_ = self;
  playable_ = probe();
  return playable_.any() ? noError : noHandlerComponentError;
}

/// Loaded when they are first needed, which the instance that only registers never does.
DeviceSettings& OutputDevice::settings() {
  if (settings_) return *settings_;
  // close() neither frees the block nor clears this word, so a later instance can find the same
  // settings. If memory runs out, `prepared_` serves in their place and the word stays null, so
  // that another instance loads again.
  settings_ = fromWord<DeviceSettings*>(GetComponentRecordWord(self_));
  if (!settings_) {
    void* block = AllocateClearedPointer(sizeof(DeviceSettings));  // goes with the library's memory
    settings_ = block ? static_cast<DeviceSettings*>(block) : &prepared_;
    *settings_ = DeviceSettings::load(preference_);
    SetComponentRecordWord(self_, toWord(block));
  }
  // The stored format may be one that this hardware refuses. A replacement counts as a change and
  // is saved by close().
  changeFormat(*settings_, playable_.nearestTo(settings_->format, Keep::nothing));
  return *settings_;
}

std::int32_t OutputDevice::prepare(std::uint32_t) {
  const SoundLock lock;
  if (mixer_) return noError;
  // A copy: later changes of format or buffers don't touch the stream that plays, and count when a
  // device is next prepared. It has to come before blockBytes(), which may read it.
  prepared_ = settings().usable(preference_);
  const OutputFormat& format = prepared_.format;
  const SoundBufferDescription mixed = {
      0,
      nativeSoundFormat(format.sampleSize),
      static_cast<std::uint16_t>(format.channelCount),
      static_cast<std::uint16_t>(format.sampleSize),
      format.rate,
      static_cast<std::int32_t>(blockBytes() / format.frameBytes())};
  // One block long. Besides holding widened samples, its length tells feed() and playIntoNothing()
  // how long a block lasts.
  widened_.resize(blockBytes());
  const auto feedUntilStopped = [this](WorkerThread::Direction& direction) {
    platform::raiseThreadPriority();
    for (std::uint32_t wait = untilSignalled; direction.wait(wait), !direction.stopping();)
      wait = feed();
  };
  // Commands that are given at the same moment are heard together.
  if (feeder_.start(feedUntilStopped, platform::ClockFollower::Turn::last) != noError)
    return noHandlerComponentError;
  // The thread may already run without a mixer, since feed() doesn't touch it until play() has
  // been called.
  return OpenSoundMixer(&mixed, 0, &mixer_);
}

void OutputDevice::close() {
  // First of all, so that the thread no longer uses the stream that is played out here. The lock
  // isn't held yet, as feed() needs it to finish.
  feeder_.stop();
  constexpr std::uint32_t patienceMilliseconds = 1000;  // with hardware that hangs
  // With 60 milliseconds and one buffer this is 1120 milliseconds away; what hasn't been heard by
  // then is cut off.
  const std::uint64_t deadline =
      platform::clockMilliseconds() + patienceMilliseconds +
      std::uint64_t{prepared_.bufferMilliseconds} * prepared_.bufferCount * 2;
  letSoundPlayUntil([&] { return playOut() || platform::clockMilliseconds() > deadline; });

  const SoundLock lock;
  stream_.reset();
  // Before the clock, which its sources may still hold.
  if (mixer_) CloseSoundMixer(mixer_);
  if (clock_) CloseComponentInstance(clock_);
  if (settings_) settings_->saveChanges(preference_);
}

// ---- Feeding -----------------------------------------------------------------------------------

void OutputDevice::play() {
  if (!playing_) aboutToPlay();
  // `startedInPull_` tells pull() that a sound began while the mixer was at work, so that an empty
  // block then doesn't end the playing.
  playing_ = startedInPull_ = true;
  feeder_.wake();
}

/// Answers how long the thread may wait.
std::uint32_t OutputDevice::feed() {
  const SoundLock lock;
  // Sound that starts while the last one dies away waits for its end and gets a new stream.
  if (playsOut_ && !playOut()) return stream_->millisecondsToWait();
  if (!playing_) return untilSignalled;
  if (!stream_) {
    // After a failure `silentUntil_` lies ahead, so the hardware is tried again at most once per
    // silent block.
    if (presentTime() >= silentUntil_) stream_ = openStream();
    if (!stream_) return playIntoNothing();
    applyVolume();
    runsDryAt_ = presentTime();
  }
  const bool goesOn = clock_ && leaveOutLostTime();
  // A card that is faster than the clock has played more than that knows, but holds no more.
  const double mostQueued = std::max(prepared_.bufferCount, 2u) * durationOf(widened_);
  // pull() may give nothing while `playing_` holds, because a source began in it; the loop then
  // asks again.
  while (playing_ && stream_->hasRoom())
    if (const auto samples = pull(std::max(runsDryAt_ - presentTime(), 0.0)); !samples.empty()) {
      // Read anew, since mixing takes time. `runsDryAt_` is the moment when what has been written
      // will have been heard.
      const double now = presentTime();
      runsDryAt_ = std::min(std::max(runsDryAt_, now) + durationOf(samples), now + mostQueued);
      stream_->write(samples);
    }
  // start() stands first so that it is called either way. It is true just when the stream begins
  // to run, and the clock is then set going from that moment.
  if ((stream_->start() || goesOn) && clock_) {
    SoundClockHalt(clock_);
    tellClock(0);
  }
  playsOut_ = !playing_;
  return playsOut_ && playOut() ? untilSignalled : stream_->millisecondsToWait();
}

/// While the process or the sound card stood still, a movie's picture has gone on with the clock.
/// So does its sound: what nobody could hear is left out. True when the stream goes on after that.
bool OutputDevice::leaveOutLostTime() {
  constexpr double usualDelay = 100'000;        // of a busy machine
  constexpr double mostLeftOut = 600 * second;  // others wait for the sound lock meanwhile
  const double now = presentTime();
  if (now <= runsDryAt_ + usualDelay) return false;
  SoundClockHalt(clock_);  // it would make up for the loss as well
  // Hardware that still stands keeps its queue full. `runsDryAt_` stays as it is, so the next
  // feed() comes here again.
  if (!stream_->hasRoom()) return false;
  std::span<const std::uint8_t> block;
  runsDryAt_ = std::max(runsDryAt_, now - mostLeftOut);
  // Blocks that are too late are mixed and dropped. If the last one ends 10 milliseconds after
  // `now`, its final 10 are written, 880 bytes of 22050 16-bit stereo. That part can't exceed the
  // block, because `runsDryAt_` was still before `now` when the block was pulled.
  while (playing_ && runsDryAt_ < now)
    runsDryAt_ += durationOf(block = pull(runsDryAt_ - presentTime()));
  if (runsDryAt_ > now) stream_->write(block.last(bytesIn(runsDryAt_ - now)));  // yet to be heard
  return true;
}

/// One block in the device's format, which will be heard so much later, or should have been earlier
/// when that is negative. None means the end, unless `playing_` still holds.
std::span<const std::uint8_t> OutputDevice::pull(double microsecondsAhead) {
  startedInPull_ = false;
  SoundBufferDescription* mixed = nullptr;
  if (clock_) SoundSetInfo(mixer_, 0, soundAheadInfo, std::lrint(microsecondsAhead));
  if (SoundNextBuffer(mixer_, &mixed) != noError || !mixed || mixed->frameCount <= 0) {
    playing_ = startedInPull_;
    return {};
  }
  // Takes the frames by setting the mixer's count to 0. The answer points into that buffer or
  // `widened_`, so it has to be used before the next pull().
  const std::size_t frames = static_cast<std::size_t>(std::exchange(mixed->frameCount, 0));
  const std::uint8_t* samples = samplesOf(*mixed);
  if (mixed->channelCount == prepared_.format.channelCount)
    return {samples, frames * prepared_.format.frameBytes()};
  // Each byte goes to left and right: 1, 2 becomes 1, 1, 2, 2. An 8-bit stereo frame has 2 bytes,
  // so a full block just fits.
  for (std::size_t i = 0; i < 2 * frames; ++i) widened_[i] = samples[i / 2];  // 8-bit mono
  return {widened_.data(), 2 * frames};
}

std::size_t OutputDevice::bytesIn(double microseconds) const {
  const OutputFormat& format = prepared_.format;
  // Cut to whole frames before the multiplication; a split frame would shift the channels against
  // each other.
  return static_cast<std::size_t>(microseconds * format.framesPerSecond() / second) *
         format.frameBytes();
}

double OutputDevice::durationOf(std::span<const std::uint8_t> samples) const {
  const OutputFormat& format = prepared_.format;
  return static_cast<double>(samples.size()) * second /
         (format.frameBytes() * format.framesPerSecond());
}

/// Without hardware, sounds still take their time and end.
std::uint32_t OutputDevice::playIntoNothing() {
  const double now = presentTime();
  if (now > silentUntil_ + durationOf(widened_)) silentUntil_ = now;  // more than a block late
  while (playing_ && silentUntil_ <= now) silentUntil_ += durationOf(pull(0));
  // Rounding up keeps the thread from waking before the silent block is over: 29025 microseconds
  // become 30 milliseconds.
  return playing_ ? static_cast<std::uint32_t>(std::ceil((silentUntil_ - now) / 1000))
                  : untilSignalled;
}

/// True when no stream is left.
bool OutputDevice::playOut() {
  if (stream_ && !stream_->playOut()) return false;
  stream_.reset();
  playsOut_ = false;
  return true;
}

void OutputDevice::tellClock(std::uint32_t frames) const {
  if (clock_) SoundClockSync(clock_, frames, prepared_.format.rate);
}

// ---- Sources -----------------------------------------------------------------------------------

Word OutputDevice::passToMixer(const ComponentParamBlock& request) {
  const SoundLock lock;
  return DelegateComponentCall(&request, mixer_);
}

std::int32_t OutputDevice::getSource(SoundSourceId, InstanceReference* mixer) {
  *mixer = mixer_;
  return noError;
}

std::int32_t OutputDevice::removeSource(SoundSourceId source) {
  const SoundLock lock;
  // While the mixer still knows the source, or `clockUses_` would keep counting it.
  switchClock(source, false);
  return SoundRemoveSource(mixer_, source);
}

std::int32_t OutputDevice::startSources(std::int16_t count, const SoundSourceId* sources) {
  const SoundLock lock;
  const std::int32_t error = SoundStartSources(mixer_, count, sources);
  if (!error) play();
  return error;
}

std::int32_t OutputDevice::setSourceBuffer(SoundSourceId source, SourceBufferRequest* request,
                                           std::uint32_t actions) {
  const SoundLock lock;
  const std::int32_t error = SoundSetSourceBuffer(mixer_, source, request, actions);
  if (!error && !(actions & prepareSoundOnly)) play();
  return error;
}

/// All sources share the device's clock. At interrupt level none is opened or closed.
std::int32_t OutputDevice::switchClock(SoundSourceId source, bool on) {
  InstanceReference present = 0;
  const std::int32_t asked = SoundGetInfo(mixer_, source, soundClockInfo, &present);
  if (asked != noError && asked != noComponentError) return asked;
  // Hence a source is counted once, however often it is asked.
  if (on == (present != 0)) return noError;
  if (on && !clock_ && !isInterruptThread()) {
    const ComponentDescription wanted = {clockComponentType, soundClockSubtype, ownManufacturer,
                                         clockFollowsSoundHardware, clockFollowsSoundHardware};
    clock_ = OpenComponentInstance(FindNextMatchingComponent(0, &wanted));
  }
  // With no clock of the device's own, or with a source that holds another, the switch is left to
  // the mixer and `clockUses_` stays.
  if (!clock_ || (!on && present != clock_))
    return SoundSetInfo(mixer_, source, soundClockInfo, on);
  const std::int32_t error = SoundSetInfo(mixer_, source, soundGivenClockInfo, on ? clock_ : 0);
  if (!error) clockUses_ += on ? 1 : -1;
  // Two sources bring the count to 1 and 2; when both are off again, it is 0 and the clock goes.
  // So does one just opened that the mixer refused. At interrupt level it stays for the next
  // source or close().
  if (clockUses_ == 0 && !isInterruptThread()) CloseComponentInstance(std::exchange(clock_, 0));
  return error;
}

// ---- Information -------------------------------------------------------------------------------

std::int32_t OutputDevice::getInfo(SoundSourceId source, FourCharacterCode info, void* value) {
  const SoundLock lock;
  // The chosen format, which may differ from the one in `prepared_` that is playing.
  const OutputFormat& format = settings().format;
  switch (asHardwareInfo(info)) {
    case soundSampleRateInfo:
      return answer(value, format.rate);
    case soundSampleSizeInfo:
      return answer(value, static_cast<std::uint16_t>(format.sampleSize));
    case soundChannelCountInfo:
      return answer(value, static_cast<std::uint16_t>(format.channelCount));
    case soundHardwareVolumeInfo:
      return answer(value, settings().volume);
    case soundHardwareMuteInfo:
      return answer(value, settings().muted);
    case soundHardwareBusyInfo:
      return answer<std::uint16_t>(value, playing_);
    case soundIsHeardInfo:
      // Stays true while the stream plays out, when the busy flag is already 0.
      return answer<std::uint16_t>(value, playing_ || stream_);
    case soundVolumeStepsInfo:
      return answer(value, volumeSteps);
    case soundPlayableRatesInfo:
      return answerList(value, playable_.rates());
    case soundPlayableSizesInfo:
      return answerList(value, playable_.sampleSizesAt(format.rate));
    case soundPlayableChannelsInfo:
      return answerList(value, playable_.channelCountsAt(format.rate));
    case soundOptionsDialogInfo:
      answer<std::uint16_t>(value, 1);
      return confirmOptions(source, value);
    default:
      return SoundGetInfo(mixer_, source, info, value);
  }
}

std::int32_t OutputDevice::setFormat(FourCharacterCode info, std::uint32_t value) {
  OutputFormat format = settings().format;
  Keep keep = Keep::nothing;
  if (info == soundSampleRateInfo) {
    format.rate = value;
    if (!isAmong(playable_.rates(), format.rate)) return badSampleRateError;
  } else if (info == soundSampleSizeInfo) {
    format.sampleSize = value & 0xFFFF;
    keep = Keep::sampleSize;
    if (!isAmong(playable_.sampleSizesAt(format.rate), format.sampleSize))
      return badSampleSizeError;
  } else {
    format.channelCount = value & 0xFFFF;
    keep = Keep::channels;
    if (!isAmong(playable_.channelCountsAt(format.rate), format.channelCount))
      return noSoundHardwareError;
  }
  // If 16 bits are asked for in stereo but play in mono alone, the size stays and the channel
  // count gives way.
  changeFormat(settings(), playable_.nearestTo(format, keep));
  return noError;
}

void OutputDevice::applyVolume() {
  // Without a stream nothing is lost: feed() calls this for each one it opens.
  if (stream_) stream_->setVolume(settings().muted ? 0 : settings().volume);
}

std::int32_t OutputDevice::setInfo(SoundSourceId source, FourCharacterCode info, Word value) {
  if (info == soundOptionsDialogInfo) return runOptionsDialog();  // sound plays on meanwhile
  const SoundLock lock;
  switch (asHardwareInfo(info)) {
    case soundSampleRateInfo:
    case soundSampleSizeInfo:
    case soundChannelCountInfo:
      return setFormat(info, fromWord<std::uint32_t>(value));
    case soundHardwareVolumeInfo:
      settings().volume = fromWord<std::uint32_t>(value);
      settings().changed = true;
      applyVolume();
      return noError;
    case soundHardwareMuteInfo:
      settings().muted = fromWord<std::uint8_t>(value);  // kept: saved only with another change
      applyVolume();
      return noError;
    case soundClockInfo:
      return switchClock(source, fromWord<std::uint8_t>(value) != 0);
    case soundAlarmInfo:
      // The lock keeps the thread out until the mixer has been told too.
      if (value) play();
      return SoundSetInfo(mixer_, source, info, value);
    default:
      return SoundSetInfo(mixer_, source, info, value);
  }
}

std::int32_t OutputDevice::runOptionsDialog() {
  // The lock lasts until the copy is made, and isn't held while the dialog is open.
  DeviceSettings edited = (SoundLock(), settings());
  if (!askForBuffering(preference_, edited)) return noError;
  const SoundLock lock;
  // Just the two edited values go back: format or volume may have been changed while the dialog
  // stood open.
  settings().bufferMilliseconds = edited.bufferMilliseconds;
  settings().bufferCount = edited.bufferCount;
  settings().changed = true;
  return noError;
}

}  // namespace lumenfold
