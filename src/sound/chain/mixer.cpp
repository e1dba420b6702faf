// The mixer's sources: their chains, requests and clocks.

#include "sound/chain/mixer.h"

#include <lumenfold/component_tables.h>
#include <lumenfold/time_bases.h>

#include "components/component_names.h"
#include "frame/math/rescaling.h"
#include "frame/threads/threads.h"

namespace lumenfold {
namespace {

using State = MixerSource::State;

std::span<const SoundSourceId> listOf(std::int16_t count, const SoundSourceId* ids) {
  // A count below 0 gives an empty list: -1 becomes 0 instead of a huge unsigned size.
  return {ids, static_cast<std::size_t>(std::max<int>(count, 0))};
}

// Rate, channels and frame count stay as they are; just the sample format changes.
SoundBufferDescription withBytes(SoundBufferDescription sound) {
  sound.format = offsetBinarySound;
  sound.sampleSize = 8;
  return sound;
}

}  // namespace

void MixerSource::setVolumes(mixing::Volumes wanted) {
  // The assignment inside the call stores the new volumes before the tables are made from them.
  // Equal volumes leave the tables alone.
  if (wanted != volumes) tables = mixing::VolumeTables(volumes = wanted);
}

/// Under the library lock.
static std::vector<Mixer*>& openMixers() {
  // Allocated and not freed, so that a mixer destroyed late in the program's exit can still take
  // itself off the list.
  static auto& mixers = *new std::vector<Mixer*>;
  return mixers;
}

Mixer::Mixer() { openMixers().push_back(this); }

Mixer::~Mixer() {
  // Release leaves the records in the list, so walking it here is sound; the vector frees them
  // afterwards.
  for (const auto& source : sources_) release(*source);
  std::erase(openMixers(), this);
}

// Sizes the room for a whole pull here, since a pull itself doesn't allocate. Sounds other than
// native 8-bit or 16-bit are refused before anything changes.
std::int32_t Mixer::proposeFormat(const SoundBufferDescription* wanted, SoundBufferDescription**) {
  if (wanted->sampleSize != 8 && wanted->sampleSize != 16) return badSampleSizeError;
  if (wanted->format != nativeSoundFormat(wanted->sampleSize)) return badSoundFormatError;
  format_ = answer_ = *wanted;
  format_.frameCount = std::clamp(wanted->frameCount, 0, mostMixedFrames);
  answer_.flags = 0;
  answer_.frameCount = 0;
  // Room is for stereo even if the format is mono, because mixing is done in stereo and folded
  // later: 512 frames take 1024 samples.
  const auto samples = 2 * static_cast<std::size_t>(format_.frameCount);
  bytes_.resize(samples);
  // An 8-bit mixer needs neither sums nor words, so both become empty.
  sums_.resize(format_.sampleSize == 16 ? samples : 0);
  words_.resize(sums_.size());
  return noError;
}

// ---- Sources -----------------------------------------------------------------------------------

MixerSource* Mixer::find(SoundSourceId id) const {
  // Compares addresses without following the id. A removed record may stay in the list for a
  // while, and must not be found by then.
  for (const auto& source : sources_)
    if (toWord(source.get()) == id && source->state != State::removed) return source.get();
  return nullptr;
}

std::int32_t Mixer::addSource(SoundSourceId* id) {
  auto source = std::make_unique<MixerSource>();
  // A new source gets a chain from 8-bit sound to the same 8-bit sound, so it has a head before
  // its first request; fitChain adapts it later.
  const SoundBufferDescription bytes = withBytes(format_);
  if (const ErrorCode error =
          BuildSoundConverterChain(&bytes, &bytes, &source->builtFor,
                                   rateConverterStage | soundSourceStage, &source->head, 0))
    return error;
  *id = toWord(source.get());
  sources_.push_back(std::move(source));
  // A source adds at most one entry to this list per stretch, so with this room mixBytes doesn't
  // allocate during a pull.
  byteSources_.reserve(sources_.size());
  return noError;
}

void Mixer::dropFrames(MixerSource& source) {
  source.current = nullptr;
  source.framesToSkip = 0;
  // The answer points at this source's own samples, which may not outlive its chain, so nothing of
  // them is left to read.
  if (passedThrough_ == &source) answer_.frameCount = 0;
}

void Mixer::release(MixerSource& source) {
  dropFrames(source);
  releaseClock(source);
  // Sets the next state too: fetchAll copies it into the state, and would otherwise bring the
  // source back to life.
  source.setState(State::removed);
  // nextStretch counts alarms whatever the state is, so one left here would keep a removed source
  // taking silence.
  source.alarm = {};
  closeChain(source);
}

void Mixer::closeChain(MixerSource& source) {
  // The head is cleared before the instance is closed, so a second call does nothing.
  if (source.head) CloseComponentInstance(std::exchange(source.head, 0));
}

void Mixer::dropChainsWith(InstanceReference stage) {
  const auto hasStage = [stage](const MixerSource& source) {
    InstanceReference each = source.head;
    // Follows the chain from its head until it meets the stage. The end of the chain or an error
    // gives 0, which counts as not found.
    while (each && each != stage)
      if (SoundGetSource(each, toWord(&source), &each) != noError) each = 0;
    return each != 0;
  };
  // The state and the request stay. A source that plays without a head has its request completed
  // by the next fetch.
  for (Mixer* mixer : openMixers())
    for (const auto& source : mixer->sources_) {
      if (!hasStage(*source)) continue;
      mixer->dropFrames(*source);
      mixer->closeChain(*source);
      // Without a filter in front, fitChain builds the next chain from the head itself instead of
      // asking a filter for what lies behind it.
      source->headIsFilter = false;
    }
}

std::int32_t Mixer::removeSource(SoundSourceId id) {
  MixerSource* source = find(id);
  if (!source) return badSoundChannelError;
  release(*source);
  // The record may be freed just below, so no pointer to it may stay.
  if (passedThrough_ == source) passedThrough_ = nullptr;
  // During a pull the record stays, marked as removed; the next removal outside a pull erases it
  // too.
  if (!pulling_)  // a pull may be looking at it
    std::erase_if(sources_, [](const auto& each) { return each->state == State::removed; });
  return noError;
}

std::int32_t Mixer::setSource(SoundSourceId id, InstanceReference head) {
  MixerSource* source = find(id);
  if (!source) return badSoundChannelError;
  // These frames belong to the answer of the old chain. The old head isn't closed here, while the
  // new one will be when the source is released.
  source->current = nullptr;
  source->head = head;
  return noError;
}

std::int32_t Mixer::getSource(SoundSourceId id, InstanceReference* head) {
  const MixerSource* source = find(id);
  if (!source) return badSoundChannelError;
  *head = source->head;
  return noError;
}

// Changes take effect when fetchAll next copies the states. An unknown id ends the walk, but the
// sources before it keep their new state.
std::int32_t Mixer::setNextStates(std::span<const SoundSourceId> ids, State state) {
  for (const SoundSourceId id : ids) {
    MixerSource* source = find(id);
    if (!source) return badSoundChannelError;
    source->nextState = state;
  }
  return noError;
}

std::int32_t Mixer::startSources(std::int16_t count, const SoundSourceId* ids) {
  const auto sources = listOf(count, ids);
  if (const std::int32_t error = setNextStates(sources, State::playing)) return error;
  // If a request's routine calls this during a pull, fetchAll goes round once more, so the sources
  // are heard from this stretch on.
  startsMore_ = true;
  for (const SoundSourceId id : sources) {
    // Not null, as setNextStates has just found all of these ids.
    MixerSource& source = *find(id);
    SourceBufferRequest* request = source.request;
    // A request handed in with prepareSoundOnly has a result other than soundRequestPlays. Its
    // start time is looked at here; a paused sound that had been playing just goes on.
    const bool wasOnlyPrepared = request && request->result != soundRequestPlays;
    if (!wasOnlyPrepared || !(request->description.flags & soundHasStartTime)) continue;
    request->result = soundRequestPlays;
    if (const std::int32_t error = schedule(source, *request)) return error;
  }
  return noError;
}

// The request and the unused frames are kept, so that startSources can go on from the same place.
std::int32_t Mixer::pauseSources(std::int16_t count, const SoundSourceId* ids) {
  return setNextStates(listOf(count, ids), State::idle);
}

// Takes effect at once, unlike a pause, and ends the request.
std::int32_t Mixer::stopSources(std::int16_t count, const SoundSourceId* ids) {
  for (const SoundSourceId& id : listOf(count, ids)) {
    MixerSource* source = find(id);
    if (!source) return badSoundChannelError;
    // Stopping an idle source again must not overwrite the times noted at the first stop.
    if (source->state != State::idle) noteStop(*source);
    source->setState(State::idle);
    dropFrames(*source);
    // Taken out before the completion runs, as that may hand in a new request, which must not be
    // cleared afterwards.
    SourceBufferRequest* request = std::exchange(source->request, nullptr);
    if (source->head) SoundStopSources(source->head, 1, &id);
    if (!request) continue;
    request->result = soundStoppedError;
    // What the routine answers is ignored here, whereas complete() plays the request again if it
    // is true. The source isn't touched after this, since the routine may have removed it.
    if (request->completion) request->completion(&request);
  }
  return noError;
}

// ---- Requests ----------------------------------------------------------------------------------

/// 8-bit sound stays so up to the mixer, which widens it when it has mixed it.
std::int32_t Mixer::fitChain(MixerSource& source, SoundBufferDescription input) {
  // MS ADPCM blocks are the same at any sample size. A new chain would lack the settings that the
  // frames have been counted with, and read beyond them.
  if (input.format == msAdpcmSound && source.builtFor.format == msAdpcmSound)
    input.sampleSize = source.builtFor.sampleSize;
  // The sample size of the input decides: 8-bit sound leaves the chain as bytes, anything else in
  // the mixer's own format.
  const SoundBufferDescription output = input.sampleSize == 8 ? withBytes(format_) : format_;
  const std::uint32_t stages =
      soundSourceStage | (format_.flags & mixWithoutRateConversion ? 0 : rateConverterStage) |
      (input.flags & soundPlaysBackwards ? formatConverterStage : 0);  // which turns it round
  if (!source.headIsFilter)
    return BuildSoundConverterChain(&input, &output, &source.builtFor, stages, &source.head, 0);
  InstanceReference converters = 0;
  if (const auto error = SoundGetSource(source.head, toWord(&source), &converters)) return error;
  const ErrorCode error =
      BuildSoundConverterChain(&input, &output, &source.builtFor, stages, &converters, 0);
  // Links the converters before the build's error is looked at, because the build may have changed
  // them even when it failed. The build's error is reported first.
  const std::int32_t linked = SoundSetSource(source.head, toWord(&source), converters);
  return error ? error : linked;
}

// The chain comes first, as fitting it may change the head that the request is then given to.
std::int32_t Mixer::play(MixerSource& source, SourceBufferRequest& request, std::uint32_t actions) {
  if (const std::int32_t error = fitChain(source, request.description)) return error;
  if (!(format_.flags & mixWithoutVolumes))
    source.setVolumes({request.leftVolume, request.rightVolume});
  if (const auto error = SoundSetSourceBuffer(source.head, toWord(&source), &request, actions))
    return error;
  // The source stays idle, as setSourceBuffer left it, until startSources.
  if (actions & prepareSoundOnly) return noError;
  if (request.description.flags & soundHasStartTime) return schedule(source, request);
  source.setState(State::playing);
  return noError;
}

std::int32_t Mixer::schedule(MixerSource& source, const SourceBufferRequest& request) {
  if (!source.clock) return noComponentError;
  ScaledTime now = {};
  if (const std::int32_t error = ClockGetTime(source.clock, &now)) return error;
  // The time is read through a pointer in the request. For one that was only prepared this happens
  // as late as startSources, so the time must still exist then.
  source.startTime = *fromWord<const ScaledTime*>(request.description.reserved);
  // Leaves out what is still heard, so that the rest starts behind it.
  if (request.description.flags & soundContinues && now.value < source.heardUntil)
    reckonLeadIn(source, {now.value + source.heardUntil - source.stoppedAt, now.scale});
  // With a clock of 1000 units a second and a rate of 44100, take a sound due at 1000, continuing
  // one stopped at 1000 but heard until 1100. The call above skips 4410 frames and moves the start
  // to 1100; this one then puts 4410 frames of silence before it.
  reckonLeadIn(source, now);
  source.setState(State::scheduled);
  return noError;
}

std::int32_t Mixer::setSourceBuffer(SoundSourceId id, SourceBufferRequest* request,
                                    std::uint32_t actions) {
  MixerSource* source = find(id);
  if (!source) return badSoundChannelError;
  source->setState(State::idle);
  // Must be set before play, since reckonLeadIn copies the description from it.
  source->request = request;
  const std::uint32_t flags = request->description.flags;
  // A request handed in by the completion of the one before keeps what the chain remembers, so
  // that the two join without a gap.
  const bool continues = flags & soundContinues,
             followsAtOnce = source == completing_ && !(flags & soundHasStartTime);
  // After a pause, a sound begins with a chain that remembers nothing.
  if (!continues && !followsAtOnce && source->head) SoundStopSources(source->head, 1, &id);
  // Saved because dropFrames clears it. If 3000 frames were to be skipped and the sound before had
  // 1000, the remaining 2000 are skipped in this one.
  const std::int64_t late = continues ? source->framesToSkip : 0;
  dropFrames(*source);
  source->framesToSkip = late;
  const std::int32_t error = play(*source, *request, actions);
  const bool plays = error == noError && !(actions & prepareSoundOnly);
  // The completing source needs no further round: its own fetch is still looping and picks up the
  // new request.
  if (plays && source != completing_) startsMore_ = true;
  // A request that was only prepared gets noError here, by which startSources knows that it has
  // yet to start.
  request->result = plays ? soundRequestPlays : static_cast<ErrorCode>(error);
  return error;
}

// ---- Clocks ------------------------------------------------------------------------------------

std::int32_t Mixer::openClock(MixerSource& source) {
  if (source.clock) return noError;
  if (isInterruptThread()) return notAtInterruptLevelError;
  source.clock = OpenFirstMatchingInstance(clockComponentType, soundClockSubtype);
  if (!source.clock) return noHandlerComponentError;
  clock_ = source.clock;
  ownsClock_ = true;
  // This clock advances by the frames of the pulls, so nextBuffer fills short pulls with silence.
  clockFollowsHardware_ = false;
  return noError;
}

std::int32_t Mixer::useClock(MixerSource& source, InstanceReference clock) {
  if (source.clock) return noError;
  const bool followsHardware =
      clock == clock_ ? clockFollowsHardware_ : flagsOfComponent(clock) & clockFollowsSoundHardware;
  // One flag decides for the whole mixer whether pulls are padded, so clocks of both kinds can't
  // be used together.
  if (clock_ && followsHardware != clockFollowsHardware_) return parameterError;
  clock_ = source.clock = clock;
  ownsClock_ = false;
  clockFollowsHardware_ = followsHardware;
  return noError;
}

void Mixer::releaseClock(MixerSource& source) {
  const InstanceReference clock = std::exchange(source.clock, 0);
  if (!clock) return;
  clock_ = 0;
  // The source's own clock is already cleared, so another source's clock takes over; with none
  // left, pulls go without a clock.
  for (const auto& other : sources_)
    if (other->clock) clock_ = other->clock;
  if (ownsClock_) CloseComponentInstance(clock);
}

/// What has been pulled is heard all the same. A start that is yet to come stays as far away.
void Mixer::noteStop(MixerSource& source) const {
  ScaledTime now = {};
  if (!source.clock || ClockGetTime(source.clock, &now) != noError) return;
  const ScaledTime& start = source.startTime;
  source.stoppedAt = now.value;
  // If the start is at 5000, the stop at 3000 and the pulls reach 4000, this gives 5000, and a
  // continuing sound scheduled before then is held 2000 units away.
  source.heardUntil = std::max(pulledUntil_, rescale(start.value, start.scale, now.scale));
}

/// Silence until the start time; what should have played by now is left out.
void Mixer::reckonLeadIn(MixerSource& source, const ScaledTime& now) {
  const ScaledTime& start = source.startTime;
  // In 128 bits, because the distance is multiplied by a 16.16 rate next and could overflow 64.
  const Integer128 ahead = Integer128{rescale(start.value, start.scale, now.scale)} - now.value;
  // At 44100 and a scale of 1000, a start 50 units ahead gives 2205 frames, and one 50 units ago
  // gives -2205. The scale is at least 1, so nothing is divided by zero.
  const std::int64_t frames =
      within64Bits(ahead * format_.sampleRate / (Integer128{std::max(now.scale, 1)} << 16));
  constexpr std::int64_t most = std::numeric_limits<std::int32_t>::max();
  source.leadIn = source.request->description;
  // A missing buffer means silence: mixing passes over it, but its frames are still used up.
  source.leadIn.buffer = nullptr;
  source.leadIn.frameCount = static_cast<std::int32_t>(std::clamp<std::int64_t>(frames, 0, most));
  if (format_.sampleSize == 8) source.leadIn.sampleSize = 8;
  source.current = &source.leadIn;
  if (frames >= 0) return;
  // The count is negative here, so subtracting it adds to what fetch will drop from the chain's
  // answers.
  source.framesToSkip -= std::max(frames, -most);
  // The lateness is now in framesToSkip. Moving the start keeps the next reckoning, at the pull,
  // from counting it twice.
  source.startTime = now;
}

// ---- Information -------------------------------------------------------------------------------

std::int32_t Mixer::getInfo(SoundSourceId id, FourCharacterCode info, void* value) {
  const MixerSource* source = find(id);
  if (!source) return badSoundChannelError;
  switch (info) {
    case soundClockInfo:
      *static_cast<InstanceReference*>(value) = source->clock;
      return source->clock ? noError : noComponentError;
    case soundVolumeInfo:
      *static_cast<std::uint32_t*>(value) =
          std::uint32_t{source->volumes.right} << 16 | source->volumes.left;
      return noError;
    // Includes the stretches already mixed in the pull that is running.
    case mixProgressInfo:
      *static_cast<MixProgress*>(value) = {pulledFrames_ + place_, format_.sampleRate};
      return noError;
    case soundIsHeardInfo:
      *static_cast<std::uint16_t*>(value) = pulling_;
      return pulling_ ? noError : parameterError;
    default:
      return SoundGetInfo(source->head, id, info, value);
  }
}

// Changes the whole mixer, though the call names one source. Frames already converted to the old
// rate are dropped, and the chains are told the new one.
void Mixer::setRate(SampleRate rate) {
  if (rate == format_.sampleRate) return;
  format_.sampleRate = answer_.sampleRate = rate;
  for (const auto& source : sources_) {
    if (source->state == State::removed) continue;
    SoundSetInfo(source->head, toWord(source.get()), soundSampleRateInfo, rate);
    source->current = nullptr;
  }
}

std::int32_t Mixer::insertFilter(MixerSource& source, const PreMixFilter& wanted) {
  if (wanted.reserved != 0) return parameterError;
  if (wanted.result) *wanted.result = 0;
  // The chain is changed only while the source is idle, so nothing is fetching from it.
  if (source.state != State::idle) return soundChannelBusyError;
  const InstanceReference filter =
      OpenComponentInstance(FindNextMatchingComponent(0, &wanted.component));
  if (!filter) return noHandlerComponentError;
  if (const std::int32_t error = SoundSetSource(filter, toWord(&source), source.head)) {
    SoundSetSource(filter, toWord(&source), 0);  // or it would take the chain with it
    CloseComponentInstance(filter);
    return error;
  }
  // Becomes the head only once it is linked to the old chain, so a failure leaves the source as it
  // was. From now on fitChain rebuilds just what lies behind it.
  source.head = filter;
  source.headIsFilter = true;
  return noError;
}

/// Parts of frames are kept for the next alarm, so that they never add up; nor do those of sounds
/// between the alarms. One for no time at all takes a frame, and only one of those is made up for.
void Mixer::setAlarm(MixerSource& source, const SoundAlarm& alarm) const {
  constexpr std::int64_t million = 1'000'000, wholeFrame = million << 16;
  std::uint32_t overhang = 0;
  if (completing_ == &source)
    SoundGetInfo(source.head, toWord(&source), soundOverhangInfo, &overhang);
  // Counted in millionths of 1/65536 frame, to stay exact. At 44100, 1000 microseconds are 44.1
  // frames: the alarm takes 44 and keeps 0.1, and the tenth in a row takes 45.
  const std::int64_t time = std::int64_t{alarm.microseconds} * format_.sampleRate +
                            source.partOfFrame - overhang * million;
  source.alarm = alarm;
  source.framesToAlarm = std::max<std::int64_t>(time / wholeFrame, 1);
  // Of two alarms for 0 microseconds in a row, the first leaves -1 frame; the second would leave
  // -2 and is held at -1.
  source.partOfFrame = std::max(time - source.framesToAlarm * wholeFrame, -wholeFrame);
}

std::int32_t Mixer::setInfo(SoundSourceId id, FourCharacterCode info, Word value) {
  // Comes before the search because it concerns the whole mixer; the id isn't looked at.
  if (info == soundAheadInfo) {
    microsecondsAhead_ = value;
    return noError;
  }
  MixerSource* source = find(id);
  if (!source) return badSoundChannelError;
  switch (info) {
    case soundVolumeInfo:
      // A mixer without volumes ignores the value and still reports success. The low half is the
      // left volume, the high half the right.
      if (!(format_.flags & mixWithoutVolumes))
        source->setVolumes({fromWord<std::uint16_t>(value), fromWord<std::uint16_t>(value >> 16)});
      return noError;
    case soundSampleRateInfo:
      setRate(fromWord<SampleRate>(value));
      return noError;
    case soundClockInfo:
      // Any value but 0 in the low byte opens a clock of the mixer's own; 0 gives up whichever
      // clock the source has.
      if (fromWord<std::uint8_t>(value)) return openClock(*source);
      releaseClock(*source);
      return noError;
    case soundGivenClockInfo:
      if (value) return useClock(*source, fromWord<InstanceReference>(value));
      releaseClock(*source);
      return noError;
    case soundAlarmInfo:
      if (value)
        setAlarm(*source, *fromWord<const SoundAlarm*>(value));
      else
        source->alarm = {};
      return noError;
    case soundPreMixFilterInfo:
      return insertFilter(*source, *fromWord<const PreMixFilter*>(value));
    default:
      return SoundSetInfo(source->head, id, info, value);
  }
}

// Pairs the selectors of the component's calls with the methods that answer them, so a new call
// needs an entry in this table.
extern "C" [[gnu::visibility("default")]] Word MixerDispatch(const ComponentParamBlock* request,
                                                             Word storage) {
  using Table = ComponentSelectorTable<
      Mixer, 0x20004, Answers<SoundSetSource, &Mixer::setSource>,
      Answers<SoundGetSource, &Mixer::getSource>, Answers<SoundNextBuffer, &Mixer::nextBuffer>,
      Answers<SoundProposeFormat, &Mixer::proposeFormat>,
      Answers<SoundAddSource, &Mixer::addSource>, Answers<SoundRemoveSource, &Mixer::removeSource>,
      Answers<SoundGetInfo, &Mixer::getInfo>, Answers<SoundSetInfo, &Mixer::setInfo>,
      Answers<SoundStartSources, &Mixer::startSources>,
      Answers<SoundStopSources, &Mixer::stopSources>,
      Answers<SoundPauseSources, &Mixer::pauseSources>,
      Answers<SoundSetSourceBuffer, &Mixer::setSourceBuffer>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
