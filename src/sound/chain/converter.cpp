// The public converter: a mixer with one source, pulled on the caller's thread, and a compressor in
// front of it where the output needs one.

#include <lumenfold/sound_converter.h>

#include <limits>
#include <memory>

#include "components/component_names.h"
#include "frame/math/wide_math.h"
#include "frame/operations.h"
#include "sound/chain/mixer.h"

namespace lumenfold {

// What a client's converter points to. Calls go to head, which is the front stage if there is one
// and otherwise the mixer, and name the input by source.
struct SoundConverterRecord {
  // The description with the codec's packet sizes beside it; the buffer size arithmetic rests on
  // these.
  struct Side : SoundBufferDescription {
    CompressionInfo packing;
  };

  Side input, output;
  OwnedInstance head;
  SoundSourceId source = 0;
  SourceBufferRequest request;
};

namespace {

using Side = SoundConverterRecord::Side;

// ---- Opening -----------------------------------------------------------------------------------

/// A file's header says 'twos' or 'sowt' of samples at any size.
FourCharacterCode codecFor(const SoundBufferDescription& sound) {
  // Samples of 24 and 32 bits go to the integer codecs, whatever their byte order; other sizes
  // keep their format.
  if (sound.format != bigEndianSound && sound.format != littleEndianSound) return sound.format;
  return sound.sampleSize == 24   ? integer24Sound
         : sound.sampleSize == 32 ? integer32Sound
                                  : sound.format;
}

// True at 24 and 32 bits only, where codecFor has replaced the format and the byte order would
// otherwise be lost.
bool isLongAndLittleEndian(const SoundBufferDescription& sound) {
  return sound.format == littleEndianSound && codecFor(sound) != littleEndianSound;
}

ErrorCode prepareSide(Side& side, const SoundBufferDescription& given) {
  // Copies the description alone and leaves the packing, which is filled in below.
  static_cast<SoundBufferDescription&>(side) = given;
  side.format = codecFor(given);
  // Plain samples under 8 bits would come to zero whole bytes. The check takes the given format,
  // as side.format may already name a codec.
  if (!isMonoOrStereo(given.channelCount) || (isPlainSound(given.format) && given.sampleSize < 8))
    return parameterError;
  if (const ErrorCode error = FindSoundDecompressor(
          compressionByFormat, side.format, given.channelCount, given.sampleSize, &side.packing))
    return error;
  // sizesFor divides by this.
  if (side.packing.bytesPerFrame == 0) return parameterError;
  // From here on the size is that of the codec's samples, not the one in the given description.
  side.sampleSize = static_cast<std::uint16_t>(side.packing.bytesPerSample * 8);
  if (side.frameCount == 0)
    side.frameCount = side.flags & mixInAnyLengths ? mostMixedFrames : stageFrames;
  const std::int32_t packet = side.packing.framesPerPacket;
  // Rounds down to whole packets, but to one at least: 1024 frames become 1020 with packets of 6,
  // and 2048 with packets of 2048.
  side.frameCount = std::max(side.frameCount / packet, 1) * packet;
  side.buffer = nullptr;
  return noError;
}

/// Opens what goes in front of the mixer, if anything, and says what the mixer is to make for it.
ErrorCode openFrontStage(OwnedInstance& stage, SoundBufferDescription& mixed) {
  if (isPlainSound(mixed.format) && mixed.sampleSize == 8) {
    // The mixer makes the other 8-bit formats itself. For this one it makes offset binary, and a
    // format converter does the rest.
    if (mixed.format != littleEndianSound) return noError;
    stage = OwnedInstance(OpenFirstMatchingInstance(soundFilterType, formatConverterSubtype));
    mixed.format = offsetBinarySound;
    return stage ? noError : noHandlerComponentError;
  }
  stage = OwnedInstance(OpenFirstMatchingInstance(soundCompressorType, mixed.format));
  if (!stage) return unplayableFormatError;
  // The compressor's flags decide what the mixer makes: 16 bits if they are accepted, else offset
  // binary bytes, else signed ones.
  const std::uint32_t flags = flagsOfComponent(stage);
  mixed.sampleSize = flags & accepts16BitSound ? 16 : 8;
  mixed.format = flags & (accepts16BitSound | acceptsOffsetBinary)
                     ? nativeSoundFormat(mixed.sampleSize)
                     : bigEndianSound;
  return noError;
}

std::int32_t openChain(SoundConverterRecord& converter) {
  // A copy, since openFrontStage changes it to what the mixer must make, while the front stage
  // still needs the real output.
  SoundBufferDescription mixed = converter.output;
  if (const ErrorCode error = openFrontStage(converter.head, mixed)) return error;
  InstanceReference mixer = 0;
  if (const ErrorCode error = OpenSoundMixer(&mixed, 0, &mixer)) return error;
  std::int32_t error = SoundAddSource(mixer, &converter.source);
  // Without a front stage the mixer becomes the head. It's handed over even after an error, so
  // that the record closes it.
  if (!converter.head) {
    converter.head = OwnedInstance(mixer);
    return error;
  }
  SoundBufferDescription* possible = nullptr;
  // The front stage must accept the output before it's given its source. Until SoundSetSource
  // succeeds the mixer belongs to this function, which closes it on any failure.
  if (!error) error = SoundProposeFormat(converter.head, &converter.output, &possible);
  if (!error) error = SoundSetSource(converter.head, converter.source, mixer);
  if (error) CloseSoundMixer(mixer);
  return error;
}

InstanceReference mixerOf(const SoundConverterRecord& converter) {
  // Starts as the head, which already is the mixer for 8-bit offset binary output.
  InstanceReference mixer = converter.head;
  if (converter.output.format != offsetBinarySound)
    SoundGetSource(converter.head, converter.source, &mixer);
  return mixer;
}

/// The codecs of long samples expect them big-endian.
std::int32_t makeLittleEndian(const SoundConverterRecord& converter, InstanceReference stage) {
  static constexpr std::uint8_t settings[] = {0, 0, 0, 10, 'e', 'n', 'd', 'a', 0,
                                              1, 0, 0, 0,  8,   0,   0,   0,   0};
  return SoundSetInfo(stage, converter.source, soundFormatAtomsInfo, toWord(settings));
}

// Input frames for one output frame, 16.16: halving the rate gives 0x20000. The output's flag can
// switch conversion off, and then a frame stays a frame.
std::uint32_t stepOf(const SoundConverterRecord& converter) {
  if (converter.output.flags & mixWithoutRateConversion) return fixedOne;
  return rateStep(converter.input.sampleRate, fixedOne, converter.output.sampleRate);
}

ErrorCode openSoundConverter(const SoundBufferDescription* input,
                             const SoundBufferDescription* output, SoundConverter* out) {
  // Owns the record until the end, so every early return also closes what has been opened.
  auto converter = std::make_unique<SoundConverterRecord>();
  if (const ErrorCode error = prepareSide(converter->input, *input)) return error;
  if (const ErrorCode error = prepareSide(converter->output, *output)) return error;
  if (stepOf(*converter) == 0) return parameterError;  // one frame would never end
  if (const std::int32_t error = openChain(*converter)) return static_cast<ErrorCode>(error);
  converter->request.description = converter->input;
  // The record is on the heap and isn't moved, so its address holds for as long as the converter.
  converter->request.userValue = toWord(converter.get());
  // Only prepares the source; the samples come with each run.
  if (const std::int32_t error = SoundSetSourceBuffer(converter->head, converter->source,
                                                      &converter->request, prepareSoundOnly))
    return static_cast<ErrorCode>(error);
  std::int32_t error = noError;
  // Settings can be sent only once the chain stands. The input's go to the mixer, the output's to
  // the compressor at the head.
  if (isLongAndLittleEndian(*input)) error = makeLittleEndian(*converter, mixerOf(*converter));
  if (!error && isLongAndLittleEndian(*output))
    error = makeLittleEndian(*converter, converter->head);
  if (error) return static_cast<ErrorCode>(error);
  *out = converter.release();
  return noError;
}

ErrorCode closeSoundConverter(SoundConverter converter) {
  // Closes the chain too, as the record owns its head.
  delete converter;
  return noError;
}

// ---- Buffer sizes ------------------------------------------------------------------------------

struct BufferSizes {
  std::uint64_t inputPackets, inputBytes, outputBytes;
};

// How much input fits in so many bytes, in whole packets, and the room that its output needs.
BufferSizes sizesFor(const SoundConverterRecord& converter, std::uint64_t inputBytes) {
  const CompressionInfo &in = converter.input.packing, &out = converter.output.packing;
  const std::uint64_t inPacket = in.framesPerPacket, outPacket = out.framesPerPacket;
  std::uint64_t frames = inputBytes / in.bytesPerFrame * inPacket, outputPackets;
  if (converter.input.sampleRate == converter.output.sampleRate) {
    const auto [smaller, larger] = std::minmax(inPacket, outPacket);
    // At equal rates both sides must end on a packet. Packets of 1 and 64 frames need multiples of
    // 64, those of 6 and 64 multiples of 384. So 250 plain frames for packets of 64 are cut to
    // 192, or 3 packets.
    frames -= frames % (larger % smaller == 0 ? larger : larger * smaller);
    outputPackets = frames / outPacket;
  } else {
    // The rate converter's step is cut short, so it may make more than the rates say.
    const std::uint64_t step = stepOf(converter), stepped = ((frames << 16) + step - 1) / step;
    // Two estimates, and the larger counts. 100 frames at half the rate give 50 by either; with
    // packets of one frame, the extra packet for a remainder makes it 51.
    const std::uint64_t byRates =
        multiplyDivide(static_cast<std::uint32_t>(frames), converter.output.sampleRate,
                       converter.input.sampleRate);
    outputPackets = std::max(byRates / outPacket + 1, (stepped + outPacket - 1) / outPacket);
  }
  return {frames / inPacket, frames / inPacket * in.bytesPerFrame,
          outputPackets * out.bytesPerFrame};
}

ErrorCode getSoundConverterBufferSizes(SoundConverter converter, std::uint32_t wantedBytes,
                                       std::uint32_t* inputPackets, std::uint32_t* inputBytes,
                                       std::uint32_t* outputBytes) {
  BufferSizes sizes = sizesFor(*converter, wantedBytes);
  // The same limit holds for both buffers. If 1000 bytes of input would make 2000, the second try
  // takes 1000 * 1000 / 2000 = 500 and makes 1000.
  if (sizes.outputBytes > wantedBytes)
    sizes = sizesFor(*converter, sizes.inputBytes * wantedBytes / sizes.outputBytes);
  // Not even one packet fits on one of the sides.
  if (sizes.inputPackets == 0 || sizes.outputBytes == 0) return soundBufferTooSmallError;
  if (sizes.outputBytes > std::numeric_limits<std::uint32_t>::max()) return parameterError;
  *inputPackets = static_cast<std::uint32_t>(sizes.inputPackets);
  *inputBytes = static_cast<std::uint32_t>(sizes.inputBytes);
  *outputBytes = static_cast<std::uint32_t>(sizes.outputBytes);
  return noError;
}

// ---- Converting --------------------------------------------------------------------------------

/// The mixer leaves 8-bit sound mono when both sides are alike.
void store(const SoundBufferDescription& made, std::size_t packets, const Side& output,
           std::uint8_t* to) {
  const std::uint8_t* from = samplesOf(made);
  // Mono is doubled only for stereo output; otherwise the packets are copied as they are.
  // bytesPerFrame covers a packet of all channels, bytesPerPacket that of one.
  if (made.channelCount != 1 || output.channelCount == 1) {
    std::memcpy(to, from, packets * output.packing.bytesPerFrame);
    return;
  }
  const std::size_t size = output.packing.bytesPerPacket;
  // The inner copy returns where the second channel starts, the outer one where the next packet
  // does.
  for (; packets > 0; --packets, from += size)
    to = std::copy_n(from, size, std::copy_n(from, size, to));
}

/// Plays the input through the chain, and stores no more than so many packets.
ErrorCode run(SoundConverterRecord& converter, const SoundBufferDescription& input, void* output,
              std::size_t mostPackets, std::uint32_t* outputPackets, std::uint32_t* outputBytes) {
  const CompressionInfo& packing = converter.output.packing;
  // The request lives in the record, so the chain can still refer to it while it's pulled.
  converter.request.description = input;
  std::int32_t error =
      SoundSetSourceBuffer(converter.head, converter.source, &converter.request, 0);
  std::size_t written = 0;
  while (error == noError) {
    SoundBufferDescription* made = nullptr;
    error = SoundNextBuffer.callUnlocked(converter.head, &made);
    // An empty buffer ends the run without an error: the input is used up.
    if (error || !made || made->frameCount <= 0 || !made->buffer) break;
    // Frames short of a packet are dropped. Once the limit is reached this is 0, yet the loop goes
    // on until the chain is empty.
    const auto packets =
        std::min<std::size_t>(made->frameCount / packing.framesPerPacket, mostPackets - written);
    store(*made, packets, converter.output,
          static_cast<std::uint8_t*>(output) + written * packing.bytesPerFrame);
    written += packets;
    // Marks the buffer as taken, so that the next pull makes new sound.
    made->frameCount = 0;
  }
  // Set after an error as well, for what was stored before it.
  if (outputPackets) *outputPackets = static_cast<std::uint32_t>(written);
  if (outputBytes) *outputBytes = static_cast<std::uint32_t>(written * packing.bytesPerFrame);
  return static_cast<ErrorCode>(error);
}

ErrorCode convertSoundBuffer(SoundConverter converter, const void* samples,
                             std::uint32_t inputPackets, void* output, std::uint32_t* outputPackets,
                             std::uint32_t* outputBytes) {
  // Multiplied in 64 bits, as the product may exceed the 32-bit frame count of a description.
  const std::int64_t frames = std::int64_t{inputPackets} * converter->input.packing.framesPerPacket;
  if (frames > std::numeric_limits<std::int32_t>::max()) return parameterError;
  SoundBufferDescription input = converter->input;
  // Tells the chain that more follows; the silence that flushes it goes in without this flag.
  input.flags |= soundContinues;
  input.buffer = samples;
  input.frameCount = static_cast<std::int32_t>(frames);
  // No limit is set, so the caller's buffer must have the room that getSoundConverterBufferSizes
  // reports.
  return run(*converter, input, output, std::numeric_limits<std::size_t>::max(), outputPackets,
             outputBytes);
}

ErrorCode resetSoundConverter(SoundConverter converter) {
  return static_cast<ErrorCode>(SoundStopSources(converter->head, 1, &converter->source));
}

/// One frame less than a packet, at the output's rate, completes a packet only if one was begun.
ErrorCode flushSoundConverter(SoundConverter converter, void* output, std::uint32_t* outputPackets,
                              std::uint32_t* outputBytes) {
  // Cleared first because the short way out below doesn't reach run.
  if (outputPackets) *outputPackets = 0;
  if (outputBytes) *outputBytes = 0;
  SoundBufferDescription silence = converter->input;
  // At the output's rate no frames are gained or lost on the way, so the count below is exact.
  silence.sampleRate = converter->output.sampleRate;
  // With packets of 6 this is 5 frames: 4 waiting ones make 9, hence one packet, while none
  // waiting make 5 and no packet. Packets of one frame leave nothing to complete.
  silence.frameCount = converter->output.packing.framesPerPacket - 1;
  if (silence.frameCount == 0) return resetSoundConverter(converter);
  const ErrorCode error = run(*converter, silence, output, 1, outputPackets, outputBytes);
  return error ? error : resetSoundConverter(converter);  // the silence left over is no sound
}

ErrorCode getSoundConverterInfo(SoundConverter converter, FourCharacterCode info, void* value) {
  return static_cast<ErrorCode>(SoundGetInfo(converter->head, converter->source, info, value));
}

/// A decompressor's settings may change the size of its packets.
void learnInputPacking(SoundConverterRecord& converter) {
  CompressionInfo packing;
  // The mixer is asked because the input is expanded behind it; the head may be a compressor. On
  // failure the old sizes stay.
  if (SoundGetInfo(mixerOf(converter), converter.source, soundCompressionInfo, &packing) != noError)
    return;
  fitToChannels(packing, converter.input.channelCount);
  // Zero in either would be a divisor in sizesFor.
  if (packing.framesPerPacket != 0 && packing.bytesPerFrame != 0) converter.input.packing = packing;
}

ErrorCode setSoundConverterInfo(SoundConverter converter, FourCharacterCode info, Word value) {
  const std::int32_t error = SoundSetInfo(converter->head, converter->source, info, value);
  // Without this the buffer sizes and frame counts would still follow the old packets.
  if (error == noError && info == soundFormatAtomsInfo) learnInputPacking(*converter);
  return static_cast<ErrorCode>(error);
}

constexpr Implementation operations[] = {
    implements<OpenSoundConverter, openSoundConverter>(),
    implements<CloseSoundConverter, closeSoundConverter>(),
    implements<GetSoundConverterBufferSizes, getSoundConverterBufferSizes>(),
    implements<ResetSoundConverter, resetSoundConverter>(),
    implements<ConvertSoundBuffer, convertSoundBuffer>(),
    implements<FlushSoundConverter, flushSoundConverter>(),
    implements<GetSoundConverterInfo, getSoundConverterInfo>(),
    implements<SetSoundConverterInfo, setSoundConverterInfo>(),
};
const OperationList converterOperations{operations};

}  // namespace
}  // namespace lumenfold
