// Playing a 'snd ' resource. It comes from a file, so nothing in it may name an address, and all
// that it points at must lie within it.

#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "sound/chain/formats.h"
#include "sound/channels/channel.h"
#include "sound/channels/sound_header.h"
#include "sound/manager.h"

namespace lumenfold {
namespace {

using Bytes = std::span<const std::uint8_t>;

// Accepts a header only if its samples follow it and end within the resource. The size is worked
// out from what this channel's chain would decode.
ErrorCode checkSound(const ChannelPlaybackState& state, Bytes resource, std::uint64_t offset) {
  const auto header = loadSoundHeader(resource, offset);
  if (!header || header->samplePointer != samplesFollowHeader || header->sampleRate == 0)
    return badSoundFormatError;
  SampledSound sound;
  if (const ErrorCode error = state.describe(&resource[offset], sound)) return error;

  // The chain that has just answered may be built anew before this sound is played.
  const SoundBufferDescription& found = sound.description;
  // Starts as a copy, so that the comparison below still has a usable value if no decompressor is
  // found.
  CompressionInfo usual = sound.packing;
  FindSoundDecompressor(compressionByFormat, found.format, found.channelCount, found.sampleSize,
                        &usual);
  // Back from frames to packets, without remainder, because describe has multiplied by the same
  // number.
  const std::uint64_t packets = found.frameCount / sound.packing.framesPerPacket;
  // The larger packet counts, whichever chain plays it in the end: 100 packets of 34 bytes need
  // 3400 bytes, even if the other packing takes only 33. The 64-bit sum below can't wrap.
  const std::uint64_t size = packets * std::max(usual.bytesPerFrame, sound.packing.bytesPerFrame);
  return offset + sizeOfHeader(header->encoding) + size <= resource.size() ? noError
                                                                           : badSoundFormatError;
}

/// Turns a stored command into one to queue.
ErrorCode resolve(const ChannelPlaybackState& state, Bytes resource, ChannelCommand& command) {
  const bool hasOffset = command.number & commandHasOffset;
  // Taken as unsigned, so a negative offset becomes a huge one and fails the range checks.
  const std::uint64_t offset = static_cast<std::uint32_t>(command.longParameter);
  command.number &= ~commandHasOffset;
  // The offset becomes an address inside the resource, which holds only as long as the block
  // doesn't move.
  if (hasOffset) command.longParameter += toWord(resource.data());
  // The first group is refused with or without an offset. For a wave table, the length is its
  // short parameter, and offset and length together must stay within the resource. Sounds must
  // come by offset and pass checkSound.
  switch (command.number) {
    case getAmplitudeCommand:
    case getVolumeCommand:
    case getClockCommand:
    case getRateCommand:
    case getRateMultiplierCommand:
    case playScheduledCommand:
    case loadDescriptionCommand:
    case playDoubleBufferCommand:
      return badSoundFormatError;
    case setWaveTableCommand:
      return hasOffset &&
                     offset + static_cast<std::uint16_t>(command.shortParameter) <= resource.size()
                 ? noError
                 : badSoundFormatError;
    case installSoundCommand:
    case playSoundCommand:
    case playSoundAgainCommand:
      return hasOffset ? checkSound(state, resource, offset) : badSoundFormatError;
    default:
      return noError;
  }
}

/// Leaves the commands to queue in the resource's record.
ErrorCode prepareChannel(SoundChannel* channel, Bytes bytes, SoundResource& resource) {
  const SoundLock lock;
  ChannelPlaybackState* state = findChannel(channel);
  if (!state) return badSoundChannelError;
  // This format is given a single command here, which plays the sound header found at commandsEnd.
  if (resource.format == 2) {
    resource.synthesizer = sampledSynthesizer;
    resource.commands = {
        {commandHasOffset | playSoundCommand, 0, static_cast<Word>(resource.commandsEnd)}};
  }
  // All commands are checked before the synthesizer is changed or any of them is queued, so one
  // bad command leaves the channel as it was.
  for (ChannelCommand& command : resource.commands)
    if (const ErrorCode error = resolve(*state, bytes, command)) return error;
  if (resource.synthesizer) return state->setSynthesizer(*resource.synthesizer);
  // A resource that names no synthesizer keeps the channel's own; only a channel without one gets
  // the default.
  return state->synthesizer == 0 ? state->setSynthesizer(noteSynthesizer) : noError;
}

ErrorCode queueCommands(SoundChannel* channel, Bytes bytes, SoundResource& resource) {
  // The lock is taken and given up inside this call, so it isn't held here while the queue is
  // full.
  if (const ErrorCode error = prepareChannel(channel, bytes, resource)) return error;
  const WaitScope waits;  // for room in the queue
  // An error here doesn't take back the commands queued before it.
  for (const ChannelCommand& command : resource.commands)
    if (const ErrorCode error = QueueChannelCommand(channel, &command, false)) return error;
  return noError;
}

// The answer may be outdated once the lock is gone, which is why prepareChannel looks the channel
// up again.
bool isOpen(const SoundChannel* channel) {
  const SoundLock lock;
  return findChannel(channel) != nullptr;
}

void waitUntilPlayed(SoundChannel* channel) {
  const WaitScope waits;
  // Queued behind the sound's own commands, it ends a note that would otherwise loop on and never
  // let the wait finish.
  const ChannelCommand quiet = {quietCommand};
  QueueChannelCommand(channel, &quiet, false);
  letSoundPlayUntil([channel] {
    // Looked up anew each time, before queueHead is read: the channel may be closed meanwhile,
    // which also ends the wait.
    const ChannelPlaybackState* state = findChannel(channel);
    return !state || (channel->queueHead < 0 && !state->isBusy());
  });
}

ErrorCode playSoundResource(SoundChannel* channel, Handle sound, bool inBackground) {
  if (!sound || !*sound) return badSoundResourceError;
  if (channel && !isOpen(channel)) return badSoundChannelError;
  SoundResource resource(bytesOf(sound));
  if ((resource.format != 1 && resource.format != 2) || !resource.complete)
    return badSoundFormatError;
  // Only a call that waits for the sound is refused while the lock is held.
  if (!inBackground && SoundLock::isHeld()) return notAtInterruptLevelError;
  // Must come before the bytes are taken for queueCommands, as the queued commands will point into
  // this block.
  const LockedHandle locked(sound);
  if (channel) {
    const ErrorCode error = queueCommands(channel, bytesOf(sound), resource);
    if (error == noError && !inBackground) waitUntilPlayed(channel);
    return error;
  }
  if (const ErrorCode error = NewSoundChannel(&channel, 0, 0, nullptr)) return error;
  const ErrorCode error = queueCommands(channel, bytesOf(sound), resource);
  const WaitScope waits;
  // After success the channel closes once its queue has played; after an error it is silenced at
  // once.
  DisposeSoundChannel(channel, error != noError);
  return error;
}

ErrorCode getSoundHeaderOffset(Handle sound, std::int32_t* offset) {
  if (!sound || !*sound) return nullHandleError;
  // These commands are as stored, so the flag is still part of the number and the parameter is
  // still an offset from the start of the resource. The first match wins.
  for (const ChannelCommand& command : SoundResource(bytesOf(sound)).commands) {
    if (command.number != (commandHasOffset | installSoundCommand) &&
        command.number != (commandHasOffset | playSoundCommand))
      continue;
    *offset = static_cast<std::int32_t>(command.longParameter);
    return noError;
  }
  return badSoundFormatError;
}

constexpr Implementation operations[] = {
    implements<PlaySoundResource, playSoundResource>(),
    implements<GetSoundHeaderOffset, getSoundHeaderOffset>(),
};
const OperationList resourceOperations{operations};

}  // namespace
}  // namespace lumenfold
