// Sampled sound on a channel: sound headers and double buffers, and the routines through which the
// mixer asks for more.

#include <atomic>
#include <limits>

#include "sound/chain/mixer.h"
#include "sound/channels/channel.h"
#include "sound/channels/sound_header.h"

namespace lumenfold {
namespace {

using Channel = ChannelPlaybackState;
using Playing = Channel::Playing;

// In frames, measured before the loop points are rounded to packets. A sound with a shorter loop
// is played as if it had none.
constexpr std::uint32_t shortestLoop = 3;
constexpr std::size_t silenceBytes = 1024;

/// A chain takes plain samples of these two sizes only.
bool hasPlayableSize(const SoundBufferDescription& sound) {
  // The sample size is not tested for compressed formats.
  return !isPlainSound(sound.format) || sound.sampleSize == 8 || sound.sampleSize == 16;
}

/// Gives the description the format that the compression id means, and says how that is packed. The
/// chain knows it best: its decompressor may have been given settings.
ErrorCode findPacking(const Channel& state, std::int16_t compressionId,
                      SoundBufferDescription& sound, CompressionInfo& packing) {
  if (!isMonoOrStereo(sound.channelCount)) return badSoundFormatError;
  // The chain's answer counts only if it is about this very format, since it may still be set up
  // for another sound. In all other cases the decompressor is looked up, which fills packing anew.
  const bool chainKnows =
      compressionId < 0 && !isPlainSound(sound.format) &&
      SoundGetInfo(state.device, state.source, soundCompressionInfo, &packing) == noError &&
      packing.format == sound.format;
  if (chainKnows)
    fitToChannels(packing, sound.channelCount);
  else if (const ErrorCode error = FindSoundDecompressor(
               compressionId, sound.format, sound.channelCount, sound.sampleSize, &packing))
    return error;
  // The id may have led to another format than the one passed in, so the sample size can be tested
  // only after this.
  sound.format = packing.format;
  if (!hasPlayableSize(sound)) return badSoundFormatError;
  // Both numbers are divisors later, in describe and in refillFromBuffers, so neither may be zero.
  return packing.framesPerPacket != 0 && packing.bytesPerFrame != 0 ? noError : badSoundFormatError;
}

/// Nothing when they are more than a description counts.
std::optional<std::int32_t> framesIn(std::uint32_t packets, const CompressionInfo& packing) {
  // Multiplied in 64 bits: 400,000,000 packets of 6 frames are 2,400,000,000 frames, more than the
  // 2,147,483,647 that fit.
  const std::int64_t frames = std::int64_t{packets} * packing.framesPerPacket;
  if (frames > std::numeric_limits<std::int32_t>::max()) return std::nullopt;
  return static_cast<std::int32_t>(frames);
}

const void* samplesOf(const void* at, const SoundHeader& header) {
  const auto* bytes = static_cast<const std::uint8_t*>(at);
  if (header.samplePointer == samplesFollowHeader) return bytes + sizeOfHeader(header.encoding);
  const void* samples;
  // Copied bytewise because the address in the header need not be aligned.
  std::memcpy(&samples, bytes + offsetof(AddressedSoundHeader, samples), sizeof samples);
  return samples;
}

/// After a stop the queue is left to whoever has stopped the sound: the mixer takes no request
/// then.
bool soundEnds(SourceBufferRequest** request) {
  Channel& state = senderOf(request);
  // Cleared before the queue runs, because a command from it may start the next sound and set both
  // again.
  state.playing = Playing::nothing;
  state.busy = false;
  return (*request)->result != soundStoppedError && state.runQueueHoldingRequests();
}

// ---- Double buffering --------------------------------------------------------------------------

std::uint8_t silenceIn(FourCharacterCode format) {
  // The byte that stands for no signal differs: the middle of the range for offset binary, one
  // code each for the two logarithmic formats, and zero for the rest.
  switch (format) {
    case offsetBinarySound:
      return silentByte;
    case muLawSound:
      return 0xFF;
    case aLawSound:
      return 0xD5;
    default:
      return 0;
  }
}

void handBack(Channel& state, DoubleBuffer* buffer) {
  if (state.buffering.header.done) state.buffering.header.done(&state.channel, buffer);
}

// Called whenever the mixer has used up what it had. It first retires the buffer that has just
// played, then offers the next one, or silence while that isn't ready. The silence keeps the
// request alive, so a late buffer delays the sound but doesn't end it.
bool refillFromBuffers(SourceBufferRequest** request) {
  Channel& state = senderOf(request);
  auto& [header, packing, turn, silence] = state.buffering;
  if (state.playing == Playing::buffer) {
    DoubleBuffer* played = header.buffers[turn];
    // Clears the ready flag and reads the old flags in one step, as the program may be setting
    // flags from another thread.
    const bool wasLast =
        std::atomic_ref(played->flags).fetch_and(~doubleBufferReady) & doubleBufferIsLast;
    state.playing = wasLast ? Playing::nothing : Playing::awaitsBuffer;
    // The turn moves on before the buffer is handed back, so the program's routine finds the state
    // already settled and may fill the buffer at once.
    turn ^= 1;
    handBack(state, played);
  }
  // Reached with Playing::nothing after the last buffer; the request then ends.
  if (state.playing != Playing::awaitsBuffer) return false;

  DoubleBuffer* next = header.buffers[turn];
  // Read before the frame count, which is valid only once the flag is set. If it isn't set, the
  // state stays at awaitsBuffer and the next call looks at the same buffer.
  const bool ready = std::atomic_ref(next->flags) & doubleBufferReady;
  if (ready) state.playing = Playing::buffer;
  SoundBufferDescription& sound = (*request)->description;
  sound.frameCount = ready ? framesIn(next->frameCount, packing).value_or(0) : 0;
  // The samples lie directly behind the buffer's own fields.
  sound.buffer = next + 1;
  // Also taken for a ready buffer that is empty or counts too many frames. That one is retired
  // after the silence like any other. For 16-bit stereo, 1024 bytes at 4 per frame make 256
  // frames.
  if (sound.frameCount == 0) {
    sound.frameCount =
        static_cast<std::int32_t>(silence.size() / packing.bytesPerFrame * packing.framesPerPacket);
    sound.buffer = silence.data();
  }
  return true;
}

bool doubleBufferingEnds(SourceBufferRequest** request) {
  Channel& state = senderOf(request);
  // If the last buffer has played, the state is already Playing::nothing and no buffer is handed
  // back twice. Otherwise the one whose turn it is goes back to the program.
  const Playing before = std::exchange(state.playing, Playing::nothing);
  if (before == Playing::buffer || before == Playing::awaitsBuffer)
    handBack(state, state.buffering.header.buffers[state.buffering.turn]);
  state.busy = false;
  if ((*request)->result != soundStoppedError) state.runQueue();
  return false;
}

}  // namespace

// ---- Requests ----------------------------------------------------------------------------------

void Channel::renewRequest(const SoundBufferDescription& description,
                           SourceBufferRequest::Routine moreData,
                           SourceBufferRequest::Routine completion) {
  // Replaces the whole request, so callers must make their own changes to rate, length or flags
  // after this. The channel's address in userValue is what leads the routines back to the state.
  request = {.description = description,
             .rateMultiplier = rateMultiplier,
             .leftVolume = effectiveLeft(),
             .rightVolume = effectiveRight(),
             .quality = quality,
             .moreData = moreData,
             .completion = completion,
             .userValue = toWord(&channel)};
  requestIsHeld = false;
}

ErrorCode Channel::sendRequest(std::uint32_t actions) {
  // While requests are held, the filled request just stays in the channel, marked by
  // requestIsHeld. One that only prepares is sent regardless.
  if (holdsRequests && !(actions & prepareSoundOnly)) {
    requestIsHeld = true;
    return noError;
  }
  if (!(actions & prepareSoundOnly)) takeWaitsIntoMix();
  const auto error =
      static_cast<ErrorCode>(SoundSetSourceBuffer(device, source, &request, actions));
  // Callers set the state before they send, so a failure has to take it back here.
  if (error) {
    if (playing == Playing::note) cancelTimer();  // its duration
    busy = false;
    playing = Playing::nothing;
  }
  return error;
}

// ---- Sound headers -----------------------------------------------------------------------------

ErrorCode Channel::describe(const void* at, SampledSound& out) const {
  const SoundHeader header = loadSoundHeader(at);
  const auto format = formatOfHeader(header);
  if (!format) return unplayableFormatError;
  // Built apart and copied out at the end, so that out is untouched on failure.
  SampledSound found = {format->description};
  if (const auto error =
          findPacking(*this, format->compressionId, found.description, found.packing))
    return error;
  // Until here the count is in packets; from here on it is in frames.
  const auto frames = framesIn(found.description.frameCount, found.packing);
  if (!frames) return badSoundFormatError;
  found.description.frameCount = *frames;
  found.description.buffer = samplesOf(at, header);
  found.baseNote = header.baseNote;

  const std::uint32_t loopEnd = std::min<std::uint32_t>(+header.loopEnd, *frames);
  // The first comparison keeps the unsigned difference from wrapping. A loop from 10 to 12 has 2
  // frames and is dropped, which leaves loopEnd at 0, the mark for no loop.
  if (header.loopStart < loopEnd && loopEnd - header.loopStart >= shortestLoop) {
    const std::uint32_t packet = found.packing.framesPerPacket;
    // A packet can't be entered in its middle, so both points go down to a packet's start: with 6
    // frames in each, 100 becomes 96 and 500 becomes 498.
    found.loopStart = static_cast<std::int32_t>(header.loopStart / packet * packet);
    found.loopEnd = static_cast<std::int32_t>(loopEnd / packet * packet);
  }
  out = found;
  return noError;
}

/// What has played until now is replaced without a completion, so nothing must wait for that.
ErrorCode Channel::prepareSound(const SoundBufferDescription& description) {
  if (!isMonoOrStereo(description.channelCount) || !hasPlayableSize(description))
    return badSoundFormatError;
  CompressionInfo packing;  // known from now on, also to threads that can't open a decompressor
  FindSoundDecompressor(compressionByFormat, description.format, description.channelCount,
                        description.sampleSize, &packing);
  playing = Playing::nothing;
  busy = false;
  renewRequest(description, nullptr, soundEnds);
  return sendRequest(prepareSoundOnly);
}

ErrorCode Channel::installSound(const void* header) {
  // If this fails, the sound installed before stays in place.
  if (const ErrorCode error = describe(header, sound)) return error;
  return prepareSound(sound.description);
}

/// Its frames were counted by the chain of that time. One that was built since has lost the
/// decompressor's settings, and may take more bytes for them than there are.
ErrorCode Channel::checkInstalledSound() const {
  // A copy, because findPacking writes the format it finds into it.
  SoundBufferDescription description = sound.description;
  CompressionInfo now;
  if (const ErrorCode error = findPacking(*this, compressionByFormat, description, now))
    return error;
  // Compares bytes per frame without dividing. If 6 frames took 2 bytes and now take 4, then 4 * 6
  // > 2 * 6 and the sound is refused.
  const bool takesMore = std::int64_t{now.bytesPerFrame} * sound.packing.framesPerPacket >
                         std::int64_t{sound.packing.bytesPerFrame} * now.framesPerPacket;
  return takesMore ? badSoundFormatError : noError;
}

ErrorCode Channel::playSound(const void* header, bool atMiddleC, const ScheduledSound* schedule) {
  SampledSound next;  // a note may be looping over the last one
  if (const ErrorCode error = describe(header, next)) return error;
  // Queued before anything changes, so that a full queue leaves the present sound playing.
  if (schedule && schedule->flags & scheduledWithCallback &&
      !enqueue({callbackCommand, schedule->callbackShort, schedule->callbackLong}, true))
    return soundQueueFullError;
  sound = next;
  cancelTimer();
  renewRequest(sound.description, nullptr, soundEnds);
  // A sound whose base note is an octave above middle C is played at half the rate.
  if (atMiddleC) request.rateMultiplier = multiplierFor(middleC - sound.baseNote);
  if (schedule && schedule->flags & scheduledAtTime) {
    request.description.flags |= soundHasStartTime;
    // Only the address is passed on, so the schedule must stay in place until the start time has
    // been read.
    request.description.reserved = toWord(&schedule->startTime);
  }
  if (schedule && schedule->flags & scheduledToContinue)
    request.description.flags |= soundContinues;
  busy = true;
  playing = Playing::sound;
  return sendRequest();
}

// The request starts with no frames and no buffer, so the first samples come through
// refillFromBuffers. The header is copied, but the two buffers it points at stay the program's and
// are needed until the sound ends.
ErrorCode Channel::playDoubleBuffer(const DoubleBufferHeader& header) {
  SoundBufferDescription description = {
      0, header.format, static_cast<std::uint16_t>(header.channelCount),
      static_cast<std::uint16_t>(header.sampleSize), header.sampleRate};
  CompressionInfo packing;
  if (const ErrorCode error = findPacking(*this, header.compressionId, description, packing))
    return error;
  cancelTimer();
  buffering.header = header;
  buffering.packing = packing;
  buffering.turn = 0;
  // At least one packet long, or the division in refillFromBuffers would give no frames.
  buffering.silence.assign(std::max<std::size_t>(silenceBytes, packing.bytesPerFrame),
                           silenceIn(description.format));
  renewRequest(description, refillFromBuffers, doubleBufferingEnds);
  busy = true;
  // Not Playing::buffer, or the first refill would retire a buffer that has never played.
  playing = Playing::awaitsBuffer;
  return sendRequest();
}

/// A little silence, so that the device reports to its clock.
ErrorCode Channel::keepDeviceRunning() {
  // Static, since the mixer reads it after this function has returned.
  static constexpr auto silence = [] {
    std::array<std::uint8_t, silenceBytes> bytes;
    bytes.fill(silentByte);
    return bytes;
  }();
  renewRequest({0, offsetBinarySound, 2, 8, toneSampleRate, silence.size() / 2, silence.data()},
               nullptr, nullptr);
  // Sent directly, past sendRequest, so it is not held back and a failure leaves playing and busy
  // alone.
  return static_cast<ErrorCode>(SoundSetSourceBuffer(device, source, &request, 0));
}

}  // namespace lumenfold
