// Channels and their queues.

#include <lumenfold/globals.h>
#include <lumenfold/sound_output.h>

#include <memory>

#include "frame/globals.h"
#include "frame/operations.h"
#include "frame/threads/threads.h"
#include "frame/threads/timers.h"
#include "sound/channels/channel.h"
#include "sound/manager.h"
#include "sound/output/device_choice.h"

namespace lumenfold {
namespace {

// The value of queueHead when no command waits. This frees head == tail to mean a full queue, so
// that all slots can be used.
constexpr std::int16_t emptyQueue = -1;
constexpr std::uint8_t soundActiveWithChannels = 5;

/// Callbacks may queue each other for good without anything that takes time. Then all wait a
/// little. A program that sets up many voices, one callback for each setting, stays below this.
constexpr int mostCallbacksInRow = 500;
constexpr std::int16_t restBetweenThem = 20;  // half milliseconds

/// A client's record may be longer than its type says.
ChannelCommand& takeSlot(SoundChannel& channel, std::int16_t& index) {
  ChannelCommand* const queue = channel.queue;
  // With a length of 4, index 3 hands out slot 3 and moves on to 0. A length of 0 would divide by
  // zero; newSoundChannel turns such records away.
  return queue[std::exchange(index, static_cast<std::int16_t>((index + 1) % channel.queueLength))];
}

}  // namespace

// Compares addresses without reading the argument, so null or a record that is already closed
// simply isn't found.
ChannelPlaybackState* findChannel(const SoundChannel* channel) {
  const SoundManagerGlobals* globals = soundGlobals();
  for (SoundChannel* each = globals ? globals->firstChannel : nullptr; each;
       each = each->nextChannel)
    if (each == channel) return each->playbackState;
  return nullptr;
}

// ---- The queue ---------------------------------------------------------------------------------

bool ChannelPlaybackState::enqueue(const ChannelCommand& command, bool asFirst) {
  if (channel.queueHead == channel.queueTail) return false;
  // During a callback the global count is one above that of the channel calling back, so the count
  // travels with the commands from channel to channel.
  callbacksInRow = std::max(callbacksInRow, soundGlobals()->callbacksInRow);
  if (channel.queueHead == emptyQueue) {
    channel.queueHead = channel.queueTail;
  } else if (asFirst) {
    // The length is added so that the slot before 0 is the last one and not -1: head 0 of 128
    // gives 127 % 128 = 127. The tail stays where it is.
    const int before = channel.queueHead + channel.queueLength - 1;
    std::int16_t first = channel.queueHead =
        static_cast<std::int16_t>(before % channel.queueLength);
    takeSlot(channel, first) = command;
    return true;
  }
  takeSlot(channel, channel.queueTail) = command;
  return true;
}

void ChannelPlaybackState::flushQueue() {
  channel.queueHead = emptyQueue;
  channel.queueTail = 0;
}

ErrorCode ChannelPlaybackState::runQueue() {
  ErrorCode result = noError;
  while (channel.queueHead != emptyQueue && !isBlocked()) {
    if (callbacksInRow > mostCallbacksInRow) {
      // The running timer blocks the queue for 10 ms with its commands still in it; durationEnds
      // then sets the count back to 0 and runs the queue again.
      startTimer(restBetweenThem);
      break;
    }
    // Copied and taken out before it runs, since the command may queue others into the freed slot,
    // flush the queue or run it again itself.
    const ChannelCommand command = takeSlot(channel, channel.queueHead);
    if (channel.queueHead == channel.queueTail) channel.queueHead = emptyQueue;
    // An error doesn't stop the queue, and a later result replaces an earlier one.
    result = execute(command);
  }
  return result;
}

bool ChannelPlaybackState::runQueueHoldingRequests() {
  // The former value comes back after the run, so that such runs can nest. The answer also clears
  // requestIsHeld: sending the request is then up to the caller.
  const bool heldBefore = std::exchange(holdsRequests, true);
  requestIsHeld = false;
  runQueue();
  holdsRequests = heldBefore;
  return std::exchange(requestIsHeld, false);
}

// ---- Opening and closing -----------------------------------------------------------------------

void destroyChannel(SoundChannel& channel) {
  ChannelPlaybackState* state = channel.playbackState;
  SoundManagerGlobals& globals = *soundGlobals();
  {
    const SoundLock lock;
    // The walk doesn't check for the end of the list, so the channel must be in it.
    SoundChannel** link = &globals.firstChannel;
    while (*link != &channel) link = &(*link)->nextChannel;
    *link = channel.nextChannel;
    if (--globals.channelCount == 0) SetSoundActiveGlobal(0);
    // An alarm in the mix is taken back through the source, so this comes before the source is
    // removed.
    state->cancelTimer();
    SoundRemoveSource(state->device, state->source);
  }
  // A task that has fired may be waiting in timerTaskEnds for the sound lock, so this stands
  // outside the block that holds it. The timer is part of state, which must not be deleted before.
  finishTimerTask(&state->timer);
  closeSoundOutputDevice(state->device);
  channel.playbackState = nullptr;
  if (state->ownsChannel) delete &channel;
  delete state;
}

namespace {

/// Gives the record its state, and takes it into the list.
ErrorCode openChannel(SoundChannel& channel, ComponentReference component, std::uint32_t initFlags,
                      std::int16_t synthesizer) {
  InstanceReference device = 0;
  SoundSourceId source = 0;
  if (const ErrorCode error = openSoundOutputDevice(component, &device, &source)) return error;
  auto* state = new ChannelPlaybackState{channel, false, component, device, source};
  constexpr std::uint32_t sideAndQualityFlags = channelRightOnly | channelWithoutInterpolation;
  state->takeInitFlags(synthesizer == waveTableSynthesizer ? initFlags & ~sideAndQualityFlags
                                                           : initFlags);
  // takeInitFlags may have stored a reduced set; the channel's status reports the flags as they
  // were asked for.
  state->initFlags = initFlags;
  channel.playbackState = state;
  state->flushQueue();

  // Once the channel is in the list other threads can find it, so its state and its empty queue
  // are complete by now.
  const SoundLock lock;
  SoundManagerGlobals& globals = *soundGlobals();
  channel.nextChannel = std::exchange(globals.firstChannel, &channel);
  ++globals.channelCount;
  SetSoundActiveGlobal(soundActiveWithChannels);
  return noError;
}

ErrorCode newSoundChannel(SoundChannel** inOut, std::int16_t synthesizer, std::uint32_t initFlags,
                          ChannelCallback callback) {
  const std::uint8_t active = globals().soundActive;
  if (!soundGlobals() || (active != 0 && active != soundActiveWithChannels))
    return noSoundHardwareError;
  if (!inOut) return badSoundChannelError;
  if (isInterruptThread() || SoundLock::isHeld()) return notAtInterruptLevelError;
  if (findChannel(*inOut)) return soundChannelBusyError;
  if (*inOut && (*inOut)->queueLength <= 0) return parameterError;

  ComponentReference device = 0;
  // Here initFlags carries a component reference and not flags; the exchange takes it out and
  // leaves no flags set.
  if (synthesizer == sampledSynthesizerOnDevice && initFlags != 0) {
    device = static_cast<ComponentReference>(std::exchange(initFlags, 0));
    synthesizer = sampledSynthesizer;
  } else if (const ErrorCode error = GetSoundOutputDevice(&device)) {
    return error;
  }

  std::unique_ptr<SoundChannel> own;
  if (!*inOut) own.reset(new SoundChannel{.queueLength = usualChannelQueueLength});
  SoundChannel& channel = own ? *own : **inOut;
  channel.reserved = channel.reservedFlags = 0;
  channel.playbackState = nullptr;
  channel.callback = callback;
  if (const ErrorCode error = openChannel(channel, device, initFlags, synthesizer)) return error;
  // Until now own frees a record made here if opening fails; from now on destroyChannel does. It
  // has to be settled before the synthesizer is set, as a failure there ends in destroyChannel.
  channel.playbackState->ownsChannel = own.release() != nullptr;
  if (const ErrorCode error = ReinitSoundChannel(&channel, 0, synthesizer)) {
    destroyChannel(channel);
    return error;
  }
  *inOut = &channel;
  return noError;
}

ErrorCode disposeSoundChannel(SoundChannel* channel, bool now) {
  if (isInterruptThread() || SoundLock::isHeld())  // it would wait for itself
    return notAtInterruptLevelError;
  letSoundPlayUntil([=] {
    ChannelPlaybackState* state = findChannel(channel);
    if (!state) return true;  // perhaps only now: another thread has disposed of it
    if (now) {
      state->flushQueue();
    } else {
      state->paused = state->countsDown = false;  // nobody else will release it
      state->runQueue();
      // Asked again until nothing blocks the queue. A sound that doesn't hold it up isn't waited
      // for: quiet cuts it off.
      if (state->isBlocked()) return false;
    }
    state->quiet();
    return true;
  });
  if (!findChannel(channel)) return badSoundChannelError;
  destroyChannel(*channel);
  return noError;
}

// ---- Operations on an open channel -------------------------------------------------------------

template <typename Work>
ErrorCode withChannel(SoundChannel* channel, Work work, bool isFromOutside = !SoundLock::isHeld()) {
  // The default of isFromOutside is worked out before this lock is taken. A caller that already
  // held it may be a callback, and then the count has to go on instead of starting anew.
  const SoundLock lock;
  ChannelPlaybackState* state = findChannel(channel);
  if (state && isFromOutside) state->callbacksInRow = 0;
  return state ? static_cast<ErrorCode>(work(*state)) : badSoundChannelError;
}

ErrorCode queueChannelCommand(SoundChannel* channel, const ChannelCommand* command, bool noWait) {
  const bool isFromOutside = !SoundLock::isHeld();
  ErrorCode result = noError;
  letSoundPlayUntil([&] {
    bool full = false;
    const auto queue = [&](ChannelPlaybackState& state) {
      full = !state.enqueue(*command);
      return full ? soundQueueFullError : state.runQueue();
    };
    result = withChannel(channel, queue, isFromOutside);
    // Only a caller from outside waits for room: one that holds the lock, such as a callback,
    // would itself keep the queue from emptying. If the channel is gone, full stays false and the
    // wait ends with badSoundChannelError.
    return !full || noWait || !isFromOutside;
  });
  return result;
}

ErrorCode runChannelCommandNow(SoundChannel* channel, const ChannelCommand* command) {
  return withChannel(channel, [=](ChannelPlaybackState& state) {
    // Noted beforehand, as the command may change it. If nothing was blocked, a run of the queue
    // under way goes on by itself.
    const bool wasBlocked = state.isBlocked();
    const ErrorCode result = state.execute(*command);
    if (wasBlocked) state.runQueue();  // if the command has ended what the queue waited for
    return result;
  });
}

ErrorCode queueRefillPlayCommand(SoundChannel* channel, const DoubleBufferHeader* header) {
  // The command holds just the header's address, so the header has to stay valid until its turn
  // comes.
  const ChannelCommand command = {playDoubleBufferCommand, 0, toWord(header)};
  return queueChannelCommand(channel, &command, false);
}

ErrorCode reinitSoundChannel(SoundChannel* channel, Word modifier, std::int16_t synthesizer) {
  return withChannel(channel, [=](ChannelPlaybackState& state) {
    return modifier != 0 ? parameterError : state.setSynthesizer(synthesizer);
  });
}

ErrorCode getChannelStatus(SoundChannel* channel, std::int16_t length, SoundChannelStatus* status) {
  return withChannel(channel, [=](const ChannelPlaybackState& state) {
    // Any other size than the exact one is refused. In the answer busy means that something plays;
    // a wait alone, which isBusy counts, doesn't show.
    if (length != sizeof *status) return parameterError;
    *status = {.busy = state.playing != ChannelPlaybackState::Playing::nothing,
               .paused = state.paused,
               .initFlags = state.initFlags};
    return noError;
  });
}

ErrorCode getChannelInfo(SoundChannel* channel, FourCharacterCode info, void* value) {
  return withChannel(channel, [=](const ChannelPlaybackState& state) {
    return SoundGetInfo(state.device, state.source, info, value);
  });
}

/// Without the sound lock, which the device takes as it needs it: the request may open a dialog.
ErrorCode setChannelInfo(SoundChannel* channel, FourCharacterCode info, Word value) {
  InstanceReference device = 0;
  SoundSourceId source = 0;
  const ErrorCode error = withChannel(channel, [&](const ChannelPlaybackState& state) {
    device = state.device;
    source = state.source;
    return noError;
  });
  return error ? error : static_cast<ErrorCode>(SoundSetInfo(device, source, info, value));
}

ErrorCode querySynthesizer(std::int16_t synthesizer, ChannelCommand* command) {
  constexpr std::uint32_t flagsOfSampled = 0x7CF, flagsOfOthers = 0x8F, version = 0x30000;
  switch (command->number) {
    case queryInitFlagsCommand:
      // Gives 1 if no flag lies outside the mask, else 0: 0xC0 passes for the sampled synthesizer,
      // but its 0x40 is too much for the others.
      command->shortParameter =
          !(static_cast<std::uint32_t>(command->longParameter) &
            ~(synthesizer == sampledSynthesizer ? flagsOfSampled : flagsOfOthers));
      return noError;
    case queryVersionCommand:
      command->longParameter = version;
      return noError;
    case queryTotalLoadCommand:
      if (!soundGlobals()) return noSoundHardwareError;
      // The load as it would be with one more channel: three open ones give (3 + 1) * 7 = 28.
      command->shortParameter =
          static_cast<std::int16_t>((soundGlobals()->channelCount + 1) * loadOfChannel);
      return noError;
    case queryLoadCommand:
      command->shortParameter = loadOfChannel;
      return noError;
    default:
      return parameterError;
  }
}

constexpr Implementation operations[] = {
    implements<NewSoundChannel, newSoundChannel>(),
    implements<DisposeSoundChannel, disposeSoundChannel>(),
    implements<QueueChannelCommand, queueChannelCommand>(),
    implements<RunChannelCommandNow, runChannelCommandNow>(),
    implements<QueueRefillPlayCommand, queueRefillPlayCommand>(),
    implements<ReinitSoundChannel, reinitSoundChannel>(),
    implements<GetChannelStatus, getChannelStatus>(),
    implements<GetChannelInfo, getChannelInfo>(),
    implements<SetChannelInfo, setChannelInfo>(),
    implements<QuerySynthesizer, querySynthesizer>(),
};
const OperationList channelOperations{operations};

}  // namespace
}  // namespace lumenfold
