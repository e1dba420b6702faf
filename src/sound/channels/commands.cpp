// What each command does. Those that play are in playing.cpp and notes.cpp.

#include <lumenfold/platform/clock.h>
#include <lumenfold/sound_output.h>

#include "frame/math/wide_math.h"
#include "sound/chain/mixer.h"
#include "sound/channels/channel.h"
#include "sound/manager.h"

namespace lumenfold {
namespace {

using Channel = ChannelPlaybackState;
using Playing = Channel::Playing;

ErrorCode setInfo(const Channel& state, FourCharacterCode info, Word value) {
  return static_cast<ErrorCode>(SoundSetInfo(state.device, state.source, info, value));
}

ErrorCode getInfo(const Channel& state, FourCharacterCode info, void* value) {
  return static_cast<ErrorCode>(SoundGetInfo(state.device, state.source, info, value));
}

template <typename T>
ErrorCode answer(Word address, T value) {
  *fromWord<T*>(address) = value;
  return noError;
}

/// Commands that only one synthesizer knows; 0 for the others.
std::int16_t synthesizerFor(std::uint16_t command) {
  switch (command) {
    case setTimbreCommand:
      return noteSynthesizer;
    case setWaveTableCommand:
      return waveTableSynthesizer;
    case playScheduledCommand:
    case installSoundCommand:
    case playSoundCommand:
    case playSoundAgainCommand:
    case playDoubleBufferCommand:
      return sampledSynthesizer;
    default:
      return 0;
  }
}

// ---- Volumes and rates -------------------------------------------------------------------------

std::uint16_t effectiveVolume(std::uint32_t amplitude, std::uint32_t volume, bool muted) {
  // Rounds up, so that a very low setting doesn't turn into silence: (1 * 1 + 254) / 255 is 1. At
  // amplitude 255 the volume comes out unchanged.
  return muted ? 0 : static_cast<std::uint16_t>((amplitude * volume + 254) / 255);
}

// What is set goes into the request too: one that is held would replace it in the chain.

ErrorCode sendVolumes(Channel& state) {
  state.request.leftVolume = state.effectiveLeft();
  state.request.rightVolume = state.effectiveRight();
  return setInfo(state, soundVolumeInfo,
                 Word{state.effectiveRight()} << 16 | state.effectiveLeft());
}

ErrorCode reinit(Channel& state, std::uint32_t initFlags) {
  state.takeInitFlags(initFlags);
  if (const ErrorCode error = sendVolumes(state)) return error;
  return setInfo(state, soundQualityInfo, state.request.quality = state.quality);
}

ErrorCode sendRateMultiplier(Channel& state, std::uint32_t multiplier) {
  state.request.rateMultiplier = multiplier;
  return setInfo(state, soundRateMultiplierInfo, multiplier);
}

ErrorCode getRate(const Channel& state, std::uint32_t* rate) {
  // A held request hasn't reached the chain, which would still tell the multiplier from before it.
  if (state.requestIsHeld)
    *rate = state.request.rateMultiplier;
  else if (const ErrorCode error = getInfo(state, soundRateMultiplierInfo, rate))
    return error;
  *rate = multiplyDivide(*rate, state.request.description.sampleRate, toneSampleRate);
  return noError;
}

// A rate is relative to toneSampleRate, a multiplier to the sound's own: for a sound at twice
// toneSampleRate, a rate of 1.0 becomes a multiplier of 0.5. The channel's rateMultiplier keeps
// its value, unlike in setRateMultiplier.
ErrorCode setRate(Channel& state, std::uint32_t rate) {
  return sendRateMultiplier(
      state, multiplyDivide(rate, toneSampleRate, state.request.description.sampleRate));
}

ErrorCode setRateMultiplier(Channel& state, std::uint32_t multiplier) {
  if (const ErrorCode error = sendRateMultiplier(state, multiplier)) return error;
  state.rateMultiplier = multiplier;
  return noError;
}

// ---- Time --------------------------------------------------------------------------------------

constexpr std::uint64_t usualDelay = 100'000;  // of a busy machine, in microseconds

/// A tone ends at once; a sampled note still has its tail.
void releaseNote(Channel& state) {
  if (state.playing != Playing::note) return;
  state.playing = Playing::releasedNote;
  if (state.synthesizer == sampledSynthesizer) return;
  SoundStopSources(state.device, 1, &state.source);
  state.playing = Playing::nothing;
}

// Reached from the mixer's alarm or from timerTaskEnds. The timer is marked as ended first, since
// it would block the queue that is run last; the count of callbacks starts anew because time has
// passed.
void durationEnds(Word channel) {
  Channel& state = *fromWord<Channel*>(channel);
  state.timer.runs = false;
  state.callbacksInRow = 0;
  if (state.timer.endsNote) releaseNote(state);
  state.runQueue();
}

void timerTaskEnds(TimerTask* task) {
  const SoundLock lock;
  auto& timer = static_cast<Channel::Timer&>(*task);
  // While this waited for the lock, the timer may have been cancelled, armed again or handed to
  // the mixer; then this firing is out of date.
  const bool isRenewed = timer.countedInMix || timer.flags & timerTaskArmed;
  if (!timer.runs || isRenewed) return;
  // During this call startTimer counts the next wait from the planned end of this one, so that
  // delays of the timer thread don't add up.
  timer.goesOn = true;
  durationEnds(toWord(timer.owner));
  timer.goesOn = false;
}

ErrorCode switchClock(Channel& state, std::int16_t on) {
  if (const ErrorCode error = setInfo(state, soundClockInfo, on)) return error;
  // The low byte tells on from off. The device needs a start only if nothing plays on this
  // channel.
  if ((on & 0xFF) == 0 || state.playing != Playing::nothing) return noError;
  std::uint16_t deviceRuns = 0;
  getInfo(state, soundHardwareBusyInfo, &deviceRuns);
  const ErrorCode error = deviceRuns ? noError : state.keepDeviceRunning();
  if (error) setInfo(state, soundClockInfo, 0);
  return error;
}

/// The channels that leave the countdown prepare their next sounds, and start them in one pull:
/// there is none while the sound lock is held.
ErrorCode countDown(Channel& arriving, Word group) {
  // The arriving channel is counted in the loop like the others. With counts of 3, 2 and 1 in one
  // group, the first goes to 2, then two stand at 1, then all three reach 0 together.
  arriving.countsDown = true;
  arriving.countdown = arriving.channel.currentCommand;
  std::vector<Channel*> starting;
  for (SoundChannel* each = soundGlobals()->firstChannel; each; each = each->nextChannel) {
    Channel& state = *each->playbackState;
    if (!state.countsDown || state.countdown.longParameter != group) continue;
    --state.countdown.shortParameter;
    each->currentCommand = state.countdown;
    if (state.countdown.shortParameter != 0) continue;
    // Otherwise the queue would stay blocked. A request that its commands lead to is held back,
    // and only channels with such a request join the common start.
    state.countsDown = false;
    state.takeWaitsIntoMix();
    if (state.runQueueHoldingRequests()) starting.push_back(&state);
  }
  ErrorCode result = noError;
  for (Channel* state : starting) {
    ErrorCode error = state->sendRequest(prepareSoundOnly);
    if (!error) error = static_cast<ErrorCode>(SoundStartSources(state->device, 1, &state->source));
    // A failure doesn't keep the other channels from starting; of several errors the last is
    // answered.
    if (error) {
      result = error;
      state->runQueue();
    }
  }
  return result;
}

}  // namespace

std::uint16_t Channel::effectiveLeft() const {
  return effectiveVolume(amplitude, leftVolume, leftMuted);
}
std::uint16_t Channel::effectiveRight() const {
  return effectiveVolume(amplitude, rightVolume, rightMuted);
}

void Channel::takeInitFlags(std::uint32_t flags) {
  initFlags = flags;
  quality = flags & channelWithoutInterpolation ? 0 : 1;
  // channelRightOnly serves as the mask for both side settings too, so at most one side is muted,
  // and flags with neither value leave both heard.
  leftMuted = (flags & channelRightOnly) == channelRightOnly;
  rightMuted = (flags & channelRightOnly) == channelLeftOnly;
}

ErrorCode Channel::setSynthesizer(std::int16_t kind) {
  // This also lets a busy channel through if nothing changes. A new channel has 0 here, so asking
  // for 0 leaves it without a synthesizer.
  if (kind == synthesizer) return noError;
  if (isBusy()) return soundDeviceBusyError;
  if (kind != noteSynthesizer && kind != waveTableSynthesizer && kind != sampledSynthesizer)
    return parameterError;
  // The chain of a sampled note would take the tones for samples of its own format.
  if (synthesizer == sampledSynthesizer && playing != Playing::nothing) quiet();
  synthesizer = kind;
  if (kind != sampledSynthesizer) startTones();
  return noError;
}

void Channel::startTimer(std::int16_t halfMilliseconds) {
  cancelTimer();
  timer.owner = this;
  // execute has stored the command under way, which tells the duration of a note from a wait or a
  // rest.
  timer.endsNote = channel.currentCommand.number == timedNoteCommand;
  if (timer.endsNote) takeWaitsIntoMix();
  timer.runs = true;
  timer.countedInMix = false;
  // Taken as unsigned, so that values from 0x8000 up are long durations and not negative ones:
  // 0xFFFF gives 32,767,500 microseconds.
  const auto duration = static_cast<std::uint16_t>(halfMilliseconds) * 500u;
  // A device that can't tell is a client's own, and doesn't begin to play for an alarm.
  std::uint16_t heard = 0;
  const bool startsForAlarm = getInfo(*this, soundIsHeardInfo, &heard) == noError;
  // The mixer counts for a note, while something is heard, or while requests are held back on a
  // device that can tell. If it refuses, the timer task below takes over.
  if ((timer.endsNote || heard || (holdsRequests && startsForAlarm)) && countInMix(duration))
    return;
  const std::uint64_t now = platform::clockMicroseconds();
  // What a standstill or a wait of no time has taken isn't made up for.
  const bool isInTime = duration > 0 && now <= timer.end + usualDelay;
  timer.procedure = timerTaskEnds;
  // If a wait ends at 1,000,000 and its task comes at 1,003,000, a next wait of 40 half
  // milliseconds still ends at 1,020,000: the task gets the remaining 17,000, negated. When more
  // than usualDelay late, it counts from now.
  timer.end = (timer.goesOn && isInTime ? timer.end : now) + duration;
  PrimeTimerTask(&timer, -static_cast<std::int32_t>(std::max(timer.end, now) - now));
}

void Channel::cancelTimer() {
  if (!std::exchange(timer.runs, false)) return;
  if (timer.countedInMix)
    setInfo(*this, soundAlarmInfo, 0);
  else
    RemoveTimerTask(&timer);
}

bool Channel::countInMix(std::uint64_t microseconds) {
  const SoundAlarm alarm = {static_cast<std::uint32_t>(microseconds), durationEnds, toWord(this)};
  return timer.countedInMix = setInfo(*this, soundAlarmInfo, toWord(&alarm)) == noError;
}

/// Before the device starts: what comes after the waits under way is then heard in time with it.
void Channel::takeWaitsIntoMix() const {
  if (isAnythingHeard()) return;
  const std::uint64_t now = platform::clockMicroseconds();
  for (SoundChannel* each = soundGlobals()->firstChannel; each; each = each->nextChannel) {
    Channel& other = *each->playbackState;
    if (other.device != device || !other.timer.runs || other.timer.countedInMix) continue;
    // Hands over the rest of the wait; an overdue one gives 0 instead of wrapping round. The task
    // is removed only once the mixer has accepted, and if it has fired by then, countedInMix makes
    // timerTaskEnds ignore it.
    if (other.countInMix(std::max(other.timer.end, now) - now)) RemoveTimerTask(&other.timer);
  }
}

bool Channel::isAnythingHeard() const {
  std::uint16_t heard = 0;
  return getInfo(*this, soundIsHeardInfo, &heard) == noError && heard != 0;
}

ErrorCode Channel::quiet() {
  cancelTimer();
  const auto result = static_cast<ErrorCode>(SoundStopSources(device, 1, &source));
  // A held request is forgotten along with the sound. paused, countsDown and the queue stay as
  // they are, and running the queue is left to the caller.
  busy = requestIsHeld = false;
  playing = Playing::nothing;
  return result;
}

void Channel::callBack() {
  if (!channel.callback) return;
  MixProgress mix;
  const bool isKnown = getInfo(*this, mixProgressInfo, &mix) == noError;
  // Frames mixed since the last callback show that time has passed, and if the device can't tell,
  // it is taken to have passed.
  if (std::exchange(framesAtCallback, mix.frames) != mix.frames || !isKnown) callbacksInRow = 0;
  int& upToThis = soundGlobals()->callbacksInRow;
  // enqueue reads this while the callback runs: if it queues a callback on another channel, that
  // one starts from 1 and passes on 2, and so on up to the limit in runQueue. The old value
  // returns afterwards, as callbacks can nest.
  const int before = std::exchange(upToThis, callbacksInRow + 1);
  ChannelCommand copy = channel.currentCommand;  // the callback may run others
  channel.callback(&channel, &copy);
  upToThis = before;
}

ErrorCode Channel::execute(const ChannelCommand& command) {
  // The fields are copies, since a callback or a nested run of the queue may change
  // currentCommand, from which startTimer and countDown read.
  const auto [number, shortValue, longValue] = channel.currentCommand = command;
  const auto longNumber = static_cast<std::uint32_t>(longValue);
  if (const std::int16_t needed = synthesizerFor(number); needed != 0 && needed != synthesizer)
    return badSoundChannelError;

  switch (number) {
    case idleCommand:
      return noError;
    case quietCommand:
      return quiet();
    case flushQueueCommand:
      flushQueue();
      return noError;
    case reinitCommand:
      return reinit(*this, longNumber);
    case waitCommand:
      startTimer(shortValue);
      return noError;
    case pauseQueueCommand:
      paused = true;
      return noError;
    case resumeQueueCommand:
      return std::exchange(paused, false) ? runQueue() : noError;
    case callbackCommand:
      callBack();
      return noError;
    case countdownCommand:
      return countDown(*this, longValue);

    case timedNoteCommand:
      return playNote(longNumber & 0x7F, shortValue);
    case noteCommand:
      return playNote(longNumber & 0x7F, std::nullopt);
    case restCommand:
      // Comes before the timer starts, so the rest is counted from the note's release.
      releaseNote(*this);
      startTimer(shortValue);
      return noError;
    case setTimbreCommand:
      tone.wantedTimbre = shortValue;
      return noError;
    case setWaveTableCommand:
      return setWaveTable(fromWord<const std::uint8_t*>(longValue), shortValue);

    case setAmplitudeCommand:
      // Keeps the low byte, 0 to 255, which matches the division by 255 in effectiveVolume.
      amplitude = shortValue & 0xFF;
      return sendVolumes(*this);
    case getAmplitudeCommand:
      return answer(longValue, amplitude);
    case setVolumeCommand:
      leftVolume = static_cast<std::uint16_t>(longNumber);
      rightVolume = static_cast<std::uint16_t>(longNumber >> 16);
      return sendVolumes(*this);
    case getVolumeCommand:
      return answer(longValue, std::uint32_t{rightVolume} << 16 | leftVolume);
    case setRateCommand:
      return setRate(*this, longNumber);
    case getRateCommand:
      return getRate(*this, fromWord<std::uint32_t*>(longValue));
    case setRateMultiplierCommand:
      return setRateMultiplier(*this, longNumber);
    case getRateMultiplierCommand:
      return answer(longValue, rateMultiplier);

    case switchClockCommand:
      return switchClock(*this, shortValue);
    case getClockCommand:
      return getInfo(*this, soundClockInfo, fromWord<void*>(longValue));

    case loadDescriptionCommand:
      return prepareSound(*fromWord<const SoundBufferDescription*>(longValue));
    case installSoundCommand:
      return installSound(fromWord<const void*>(longValue));
    case playSoundCommand:
    case playSoundAgainCommand:
      return playSound(fromWord<const void*>(longValue), shortValue == playAtMiddleC);
    case playScheduledCommand:
      // One address serves twice, as the header and as the schedule, so the record has to be
      // readable as either.
      return playSound(fromWord<const void*>(longValue), shortValue == playAtMiddleC,
                       fromWord<const ScheduledSound*>(longValue));
    case playDoubleBufferCommand:
      return playDoubleBuffer(*fromWord<const DoubleBufferHeader*>(longValue));
    default:
      return parameterError;
  }
}

}  // namespace lumenfold
