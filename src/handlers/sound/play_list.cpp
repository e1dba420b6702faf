#include "handlers/sound/play_list.h"

#include <cmath>

#include "frame/math/rescaling.h"
#include "sound/chain/formats.h"
#include "sound/channels/sound_header.h"

namespace lumenfold {
namespace {

constexpr int octave = 12;
/// A run's start and end are whole units of movie time.
constexpr double roundingOfPositions = 1;

/// An eighth of a second: the usual device takes its samples 60 ms before they are heard.
PlayPosition leadOfDevice(TimeScale scale) { return scale / 8 + 1; }

double asNumber(std::int64_t fixedPoint) { return static_cast<double>(fixedPoint) / fixedOne; }

/// A header's rate has too few bits for high speeds: the rest is told by a lower base note.
void setPitch(SoundHeader& header, SampleRate sampleRate, double factor) {
  constexpr double highestRate = std::numeric_limits<SampleRate>::max();
  while (factor > 2 || factor * sampleRate > highestRate) {
    factor /= 2;
    header.baseNote = static_cast<std::uint8_t>(std::max(header.baseNote - octave, 0));
  }
  header.sampleRate = static_cast<SampleRate>(factor * sampleRate);
}

/// Not back and forth. A client may change that at any moment.
bool wrapsAtItsEnd(TimeBase base) {
  return (TimeBaseGetFlags(base) & (timeBaseLoops | timeBasePalindrome)) == timeBaseLoops;
}

/// Another format needs another chain, which the feeding thread can't build; nor can it give a
/// decompressor the settings of another description. Both chunks are loaded.
bool sharesChain(const SoundRun& run, const SoundRun& next) {
  if (next.descriptionIndex == run.descriptionIndex) return true;
  const SoundFormat &format = run.block().format, &other = next.block().format;
  return isPlainSound(format.code) && other.code == format.code &&
         other.sampleSize == format.sampleSize && other.channelCount == format.channelCount;
}

bool mayFollow(const SoundRun& run, const SoundRun& next) {
  return next.wrapped == run.wrapped && !next.played && next.start == run.end &&
         next.chunk->isLoaded() && sharesChain(run, next);
}

}  // namespace

void PlayList::set(Setting setting) {
  if (setting.loop && !wrapsAtItsEnd(setting.timeBase)) setting.loop.reset();
  const auto nextPassAt = setting.loop ? findMoment(setting, setting.loop->second) : std::nullopt;
  Lock lock(mutex_);
  if (!playing_ || !playing_->wrapped) {
    nextPassAt_ = nextPassAt;
  } else if (!setting.loop || setting.speed != setting_.speed) {  // it has begun in vain
    lock.unlock();
    stopChannel();
    lock.lock();
  }
  const FixedPoint oldSpeed = std::exchange(setting_, setting).speed;
  if (!playing_ || setting.speed == oldSpeed || setting.speed == 0) return;
  const double rate = asNumber(playing_->editRate) * setting.speed *
                      playing_->block().format.sampleRate / toneSampleRate;
  lock.unlock();
  const ChannelCommand command = {
      setRateCommand, 0,
      static_cast<Word>(std::min<double>(rate, std::numeric_limits<FixedPoint>::max()))};
  RunChannelCommandNow(channel_.get(), &command);
}

// ---- The list ----------------------------------------------------------------------------------

void PlayList::add(SoundRun run) {
  const Lock lock(mutex_);
  runs_.push_back(std::move(run));
}

void PlayList::removeIf(bool keepCached, const std::function<bool(const SoundRun&)>& condition) {
  // Destroyed after the mutex is given up: letting go of a chunk may wait for its read.
  std::list<SoundRun> removed;
  const Lock lock(mutex_);
  for (auto next = runs_.begin(); next != runs_.end();) {
    const auto run = next++;
    if (!condition(*run)) continue;
    run->chunk->keepCached = keepCached;
    if (&*run == scheduled_) scheduled_ = nullptr;
    removed.splice(removed.end(), runs_, run);
  }
}

/// The next pass may have to begin once more.
void PlayList::removePlayed(bool keepCached) {
  removeIf(keepCached, [](const SoundRun& run) { return run.played && !run.wrapped; });
}

/// Disposing of a time callback waits for its procedure.
void PlayList::cancelStart() {
  if (startCallback_) TimeCallbackDispose(std::exchange(startCallback_, nullptr));
  const Lock lock(mutex_);
  scheduled_ = nullptr;
}

// Channel commands wait for a callback that runs, and a later one finds nothing playing.
void PlayList::stopChannel() {
  cancelStart();
  {
    const Lock lock(mutex_);
    playing_ = nullptr;
    if (runs_.empty()) return;
  }
  if (!channel_.get()) return;
  for (const ChannelCommand command :
       {ChannelCommand{flushQueueCommand}, ChannelCommand{quietCommand}})
    RunChannelCommandNow(channel_.get(), &command);
}

void PlayList::clear(bool keepCached) {
  stopChannel();
  removeIf(keepCached, [](const SoundRun&) { return true; });
}

/// The time may have been set to somewhere else as well.
bool PlayList::hasBegunNextPass() {
  Lock lock(mutex_);
  if (!playing_ || !playing_->wrapped || !nextPassAt_ || !setting_.loop) return false;
  const Setting setting = setting_;
  const ScaledTime begun = *nextPassAt_;
  lock.unlock();
  const auto wrapped = findMoment(setting, setting.loop->first);
  return wrapped && std::abs(wrapped->value - begun.value) < begun.scale / 100;
}

bool PlayList::beginNextPass(bool keepCached) {
  const bool goesOn = hasBegunNextPass();
  if (!goesOn) stopChannel();
  removeIf(keepCached, [](const SoundRun& run) { return !run.wrapped; });
  const Lock lock(mutex_);
  for (SoundRun& run : runs_) {
    run.wrapped = false;
    if (goesOn) continue;
    run.played = false;  // or not at its time
    run.nextPacket = 0;
  }
  return !runs_.empty();
}

std::int32_t PlayList::completeReads(PlayPosition before) {
  std::int32_t result = noError;
  const auto& loop = setting_.loop;
  for (SoundRun& run : runs_) {  // no other thread changes the links, or plays a run without bytes
    if (run.wrapped && !loop) break;
    if (run.start + (run.wrapped ? loop->second - loop->first : 0) >= before) break;
    if (const std::int32_t error = run.chunk->isLoaded() ? noError : chunks_.complete(*run.chunk)) {
      const Lock lock(mutex_);
      run.played = true;
      result = error;
    }
  }
  return result;
}

// ---- Handing runs to the channel ---------------------------------------------------------------

/// Fills in the run's header, for its frames from a position on.
void PlayList::describe(SoundRun& run, PlayPosition from) {
  SoundBlockHeader& block = run.block();
  const SoundFormat& format = block.format;
  block.setReversed(!setting_.forward);
  const std::int64_t packetsInBlock = block.size / format.bytesPerPacket;
  std::int64_t first = run.firstFrame / format.framesPerPacket;
  std::int64_t end =
      std::min((std::int64_t{run.firstFrame} + run.frameCount + format.framesPerPacket - 1) /
                   format.framesPerPacket,
               packetsInBlock);
  first = std::min(first, end);
  if (block.reversed)
    std::tie(first, end) = std::pair(packetsInBlock - end, packetsInBlock - first);
  const double packetsInUnit = asNumber(run.editRate) *
                               asNumber(std::max(format.sampleRate, SampleRate{1})) /
                               setting_.timeScale / format.framesPerPacket;
  const auto packetsOf = [&](double duration) {
    return static_cast<std::int64_t>(
        std::clamp<double>(duration * packetsInUnit, 0, static_cast<double>(end - first)));
  };
  if (from > run.start) {
    first = end - packetsOf(run.soundEnd - static_cast<double>(from));
  } else if (run.nextPacket > 0) {
    first = run.nextPacket;
  } else if (format.framesPerPacket > 1) {
    // A cut plays the whole of both its packets, so the sound falls behind by a part of each.
    const double beforeCut =
        run.firstFrame % format.framesPerPacket / packetsInUnit / format.framesPerPacket;
    first += packetsOf(soundEnd_ + beforeCut - static_cast<double>(from) - roundingOfPositions);
  }
  const std::int64_t offset = first * format.bytesPerPacket;
  const std::int64_t decodable =
      (block.size - offset) / std::max(decoderPacketBytes_, format.bytesPerPacket);
  const std::int64_t playable = std::min(end - first, decodable);

  AddressedSoundHeader& sound = run.sound.sound;
  sound = soundHeaderFor(format);
  sound.samples = block.sound().data() + offset;
  setPitch(sound.header, format.sampleRate,
           asNumber(run.editRate) * asNumber(setting_.speed ? setting_.speed : fixedOne));
  const std::int64_t packets = keepTime(sound.header, playable, format.framesPerPacket);
  sound.header.frameCount = static_cast<std::uint32_t>(packets);
  soundEnd_ += static_cast<double>(packets) / packetsInUnit;
  run.nextPacket = packets < playable ? first + packets : 0;
}

/// The chain steps through a sound in 65536ths of a frame, rounded down, so a film's would fall
/// behind its picture. What is late already gets the next longer step. Answers how many packets may
/// play before the next look at this.
std::int64_t PlayList::keepTime(SoundHeader& header, std::int64_t packets,
                                std::int32_t framesPerPacket) {
  constexpr double mostBehind = 0.0005;
  const std::uint32_t multiplier = fixedOne << (middleC - header.baseNote) / octave;
  const double exactStep = double{1} * header.sampleRate * multiplier / std::max(mixedRate_, 1u);
  double step = rateStep(header.sampleRate, multiplier, mixedRate_);
  if (mixedRate_ == 0 || step == 0 || exactStep - step >= 1) return packets;
  if (const double longer = std::ceil((step + 1) * mixedRate_ / multiplier);
      secondsBehind_ > mostBehind && longer <= std::numeric_limits<SampleRate>::max()) {
    header.sampleRate = static_cast<SampleRate>(longer);
    ++step;
  }
  const double secondsOfPacket = 1.0 * framesPerPacket * fixedOne * fixedOne / mixedRate_,
               lost = secondsOfPacket / step - secondsOfPacket / exactStep;
  if (packets * std::abs(lost) > mostBehind)
    packets = static_cast<std::int64_t>(std::ceil(mostBehind / std::abs(lost)));
  secondsBehind_ += packets * lost;
  return packets;
}

/// Returns without the lock.
ErrorCode PlayList::play(Lock& lock, SoundRun& run, PlayPosition from, std::uint16_t schedule,
                         const ScaledTime& moment) {
  describe(run, from);
  playing_ = &run;
  const ChannelCommand callback = {callbackCommand, ++serial_, toWord(this)};
  run.sound = {run.sound.sound, static_cast<std::uint16_t>(schedule | scheduledWithCallback),
               callback.shortParameter, callback.longParameter, moment};
  const bool clocked = setting_.clocked;
  SoundChannel* const channel = output_;
  lock.unlock();

  const ChannelCommand command = {clocked ? playScheduledCommand : playSoundCommand, playAtMiddleC,
                                  toWord(&run.sound)};
  ErrorCode error = RunChannelCommandNow(channel, &command);
  if (!error && !clocked) error = QueueChannelCommand(channel, &callback, true);
  if (error) {
    const Lock again(mutex_);
    if (serial_ == callback.shortParameter) playing_ = nullptr;
  }
  return error;
}

/// On the feeding thread, as a rule.
void PlayList::runEnded(SoundChannel*, ChannelCommand* command) {
  PlayList& self = *fromWord<PlayList*>(command->longParameter);
  Lock lock(self.mutex_);
  if (!self.playing_ || command->shortParameter != self.serial_) return;
  SoundRun& run = *std::exchange(self.playing_, nullptr);
  if (run.nextPacket > 0) {
    self.play(lock, run, run.start, scheduledToContinue);
    return;
  }
  run.played = true;
  const auto next =
      ++std::ranges::find_if(self.runs_, [&](const SoundRun& other) { return &other == &run; });
  if (next == self.runs_.end()) return;
  if (mayFollow(run, *next)) {
    self.play(lock, *next, next->start, scheduledToContinue);
  } else if (self.reachesNextPass(run, *next)) {
    self.soundEnd_ = static_cast<double>(next->start);
    self.secondsBehind_ = 0;
    self.play(lock, *next, next->start, scheduledAtTime, *self.nextPassAt_);
  }
}

/// The mixer places the next pass by itself. Silence at the end or the beginning is left to the
/// movie's next turn.
bool PlayList::reachesNextPass(const SoundRun& run, const SoundRun& next) const {
  return nextPassAt_ && !run.wrapped && next.wrapped && run.end == setting_.loop->second &&
         next.start == setting_.loop->first && next.chunk->isLoaded() && sharesChain(run, next) &&
         wrapsAtItsEnd(setting_.timeBase);
}

// ---- Starting ----------------------------------------------------------------------------------

/// The run to start with, when nothing plays. Those that are over count as played.
SoundRun* PlayList::findNext(PlayPosition now) {
  const Lock lock(mutex_);
  if (playing_ || !channel_.get()) return nullptr;
  for (SoundRun& run : runs_) {
    if (run.wrapped) break;
    if (run.end <= now) run.played = true;
    if (!run.played) return run.chunk->isLoaded() ? &run : nullptr;
  }
  return nullptr;
}

void PlayList::prepareChannel(const SoundRun& run) {
  Handle description = nullptr;
  SampleTableGetDescription(setting_.handler, run.descriptionIndex, &description);
  AddressedSoundHeader sound = soundHeaderFor(run.block().format);
  sound.samples = run.chunk->bytes.data();
  const std::int32_t packetBytes = channel_.prepareFor(sound, description, run.block().format);
  const SampleRate mixedRate = channel_.mixedRate();
  const Lock lock(mutex_);
  mixedRate_ = mixedRate;
  output_ = channel_.get();
  decoderPacketBytes_ = packetBytes;
}

/// Has the run begin when the movie comes to a position.
void PlayList::schedule(SoundRun& run, PlayPosition position) {
  prepareChannel(run);
  const Lock lock(mutex_);
  scheduled_ = &run;
  scheduledAt_ = position;
}

/// When the channel is to get the scheduled run. The mixer places it by itself if it can.
PlayPosition PlayList::timeToStart() const {
  return scheduledAt_ - (setting_.clocked ? leadOfDevice(setting_.timeScale) : 0);
}

void PlayList::awaitStart() {
  startCallback_ = TimeCallbackNew(setting_.timeBase, callbackAtTime | callbackOnClockThread);
  if (!startCallback_) return;
  const auto startNow = [](TimeCallback, Word list) {
    fromWord<PlayList*>(list)->startScheduled();
  };
  const PlayPosition position = timeToStart();
  TimeCallbackSchedule(startCallback_, startNow, toWord(this), whenGoingForward | whenGoingBackward,
                       clampedTo32Bits(setting_.forward ? position : -position),
                       setting_.timeScale);
}

/// The moment at which the movie comes to a position, for the mixer to place the sound by itself.
/// None where another clock drives the movie.
std::optional<ScaledTime> PlayList::findMoment(const Setting& setting, PlayPosition position) {
  if (!setting.clocked) return {};
  ScaledTime moment = {setting.forward ? position : -position, setting.timeScale, setting.timeBase};
  while (const TimeBase master = TimeBaseGetMaster(moment.base))
    ScaledTimeConvertToBase(&moment, master);
  const FixedPoint rate = TimeBaseGetRate(moment.base);
  if (rate == 0) return {};
  ScaledTimeDetachFromBase(&moment);
  moment.value = within64Bits(Integer128{moment.value} * fixedOne / rate);
  return moment;
}

/// On the client's thread, or on that of the time base's clock.
ErrorCode PlayList::startScheduled() {
  Lock lock(mutex_);
  const Setting setting = setting_;
  PlayPosition position = scheduledAt_;
  lock.unlock();
  const FixedPoint rate = TimeBaseGetEffectiveRate(setting.timeBase);
  const std::optional<ScaledTime> moment = findMoment(setting, position);
  if (!moment) {
    const std::int64_t now = TimeBaseGetTime(setting.timeBase, setting.timeScale, nullptr);
    position = std::max(position, setting.forward ? now : -now);
  }

  lock.lock();
  SoundRun* run = std::exchange(scheduled_, nullptr);
  if (!run || run->played || playing_ || position > run->end) return noError;
  if (rate == 0 || (rate > 0) != setting_.forward) return noError;
  setting_.speed = clampedTo32Bits(std::abs(std::int64_t{rate}));
  soundEnd_ = static_cast<double>(position);
  secondsBehind_ = 0;
  if (!moment) return play(lock, *run, position, 0);
  const bool goesOn =
      position >= stoppedAt_ && position < stoppedAt_ + leadOfDevice(setting.timeScale);
  return play(lock, *run, position, scheduledAtTime | (goesOn ? scheduledToContinue : 0), *moment);
}

void PlayList::startWhenMoving(PlayPosition position) {
  cancelStart();
  SoundRun* run = findNext(position);
  if (!run) return;
  schedule(*run, std::max(position, run->start));
  awaitStart();
}

std::int32_t PlayList::start(PlayPosition now) {
  SoundRun* run = findNext(now);
  if (!run) return noError;
  if (const Lock lock(mutex_); run == scheduled_ && timeToStart() > now) return noError;
  cancelStart();
  if (findNext(now) != run || channel_.isBusy()) return noError;
  schedule(*run, std::max(now, run->start));
  if (timeToStart() > now) {
    awaitStart();
    return noError;
  }
  const ErrorCode error = startScheduled();
  if (error) {
    const Lock lock(mutex_);
    run->played = true;
  }
  return error;
}

}  // namespace lumenfold
