// The compressors and decompressors of seven formats: one frame for each direction, and a table of
// what differs.

#include "sound/codecs/adpcm.h"
#include "sound/codecs/format_atoms.h"
#include "sound/codecs/stage.h"
#include "sound/options_dialogs.h"

namespace lumenfold {
namespace {

using namespace sample_coding;

// ---- The formats -------------------------------------------------------------------------------

struct CodecState {
  ImaState ima = {};
  bool littleEndian = false;
};

struct SampleCodec {
  /// Whole packets. The layout is that of the decoded side.
  using Kernel = void (*)(Bytes in, Layout, CodecState&, std::uint8_t* out);

  FourCharacterCode format;
  std::uint16_t framesPerPacket, bytesPerPacket;
  // Plain function pointers, so a kernel can't capture anything. What it needs beyond its
  // arguments, such as Size or Which, has to be a template argument.
  Kernel encode, decode;

  /// These two code 8-bit samples too, and in either byte order.
  constexpr bool isWideInteger() const {
    return format == integer24Sound || format == integer32Sound;
  }
};

// Swapping undoes itself, so this one kernel serves both directions and both byte orders. The
// layout is ignored: each sample must be two bytes wide.
void swapBytes(Bytes in, Layout, CodecState&, std::uint8_t* out) { swapWords(in, out); }

constexpr SampleCodec bigEndianCodec = {bigEndianSound, 1, 2, swapBytes, swapBytes};
constexpr SampleCodec littleEndianCodec = {littleEndianSound, 1, 2, swapBytes, swapBytes};

template <FourCharacterCode Format, int Size>
constexpr SampleCodec integerCodec = {
    Format, 1, Size,
    [](Bytes in, Layout layout, CodecState& state, std::uint8_t* out) {
      encodeIntegers(in, layout.sampleBytes, {Size, state.littleEndian}, out);
    },
    [](Bytes in, Layout layout, CodecState& state, std::uint8_t* out) {
      decodeIntegers(in, {Size, state.littleEndian}, layout.sampleBytes, out);
    }};

template <FourCharacterCode Format, Law Which>
constexpr SampleCodec lawCodec = {
    Format, 1, 1,
    [](Bytes in, Layout, CodecState&, std::uint8_t* out) { encodeLaw(in, Which, out); },
    [](Bytes in, Layout layout, CodecState&, std::uint8_t* out) {
      decodeLaw(in, Which, layout.sampleBytes, out);
    }};

// The one format here whose packet isn't declared as a single frame, and the one that uses
// state.ima. Its packets are why Compressor needs begun_.
constexpr SampleCodec imaCodec = {
    imaSound, imaPacketFrames, imaPacketBytes,
    [](Bytes in, Layout layout, CodecState& state, std::uint8_t* out) {
      encodeIma(in, layout.channels, state.ima, out);
    },
    [](Bytes in, Layout layout, CodecState& state, std::uint8_t* out) {
      decodeIma(in, layout, state.ima, out);
    }};

constexpr SampleCodec integer24Codec = integerCodec<integer24Sound, 3>;
constexpr SampleCodec integer32Codec = integerCodec<integer32Sound, 4>;
constexpr SampleCodec aLawCodec = lawCodec<aLawSound, Law::a>;
constexpr SampleCodec muLawCodec = lawCodec<muLawSound, Law::mu>;

// ---- What both directions share ----------------------------------------------------------------

class CodecStage : public SoundStage {
 public:
  std::int32_t getInfo(SoundSourceId id, FourCharacterCode info, void* value) override {
    // Only the 24-bit and 32-bit formats have a byte order to report; the others leave the
    // question to SoundStage.
    if (info == soundFormatAtomsInfo && codec_.isWideInteger())
      return describeSettings(static_cast<Handle*>(value));
    if (info != soundCompressionInfo) return SoundStage::getInfo(id, info, value);
    *static_cast<CompressionInfo*>(value) = packing_;
    return noError;
  }

  std::int32_t setInfo(SoundSourceId id, FourCharacterCode info, Word value) override {
    if (info == soundFormatAtomsInfo && codec_.isWideInteger())
      return takeSettings({fromWord<const std::uint8_t*>(value)});
    return SoundStage::setInfo(id, info, value);
  }

  std::int32_t stopSources(std::int16_t count, const SoundSourceId* ids) override {
    // Otherwise the next sound would be coded against the end of this one. The byte order in
    // state_ stays, as it is a setting.
    state_.ima = {};
    return SoundStage::stopSources(count, ids);
  }

 protected:
  CodecStage(const SampleCodec& codec, FourCharacterCode outputFormat)
      : SoundStage(outputFormat, 16), codec_(codec) {}

  // Both directions measure by output_. For a compressor that description names the compressed
  // format, but its sample size is taken as that of the samples coming in.
  Layout decodedLayout() const { return {channelsOf(output_), sampleBytesOf(output_)}; }

  const SampleCodec& codec_;
  CodecState state_;
  // Initialised from codec_, so it must stay declared after it. The byte counts start out as the
  // codec's own; fitToChannels has to adapt them before sizes are computed.
  CompressionInfo packing_ = {.format = codec_.format,
                              .compressionId = compressionByFormat,
                              .framesPerPacket = codec_.framesPerPacket,
                              .bytesPerPacket = codec_.bytesPerPacket,
                              .bytesPerFrame = codec_.bytesPerPacket,
                              .bytesPerSample = 2};

 private:
  std::int32_t describeSettings(Handle* out) const {
    constexpr std::uint32_t header = atomHeaderSize;
    // Three headers of two 32-bit numbers, a four-byte format and a two-byte flag: 12 + 10 + 8 =
    // 30 bytes.
    std::array<std::uint8_t, 3 * header + 4 + 2> atoms;
    BigEndianWriter writer(atoms);
    writer.u32(header + 4), writer.u32(formatAtom), writer.u32(codec_.format);
    writer.u32(header + 2), writer.u32(byteOrderAtom), writer.u16(state_.littleEndian);
    // An empty atom of type 0 closes the list; takeSettings accepts nothing without it.
    writer.u32(header), writer.u32(0);
    return NewHandleFromBytes(atoms.data(), out, atoms.size());
  }

  /// A list that doesn't name the byte order means the usual one.
  std::int32_t takeSettings(FormatAtom atom) {
    // The order found is held in a local until the closing atom, so a damaged list or one for
    // another format leaves the present setting as it was.
    for (bool littleEndian = false; !atom.isDamaged(); atom = atom.next()) {
      // Only the low byte counts: 0x0001 means little-endian, 0x0100 doesn't.
      if (atom.type() == byteOrderAtom)
        littleEndian = (BigEndianReader(atom.data()).u16() & 0xFF) != 0;
      if (atom.namesOtherFormatThan(codec_.format)) return badSoundFormatError;
      if (atom.type() != 0) continue;
      state_.littleEndian = littleEndian;
      return noError;
    }
    return invalidAtomError;
  }
};

// ---- Decompressors -----------------------------------------------------------------------------

class Decompressor : public CodecStage {
 public:
  explicit Decompressor(const SampleCodec& codec) : CodecStage(codec, littleEndianSound) {}

  std::int32_t proposeFormat(const SoundBufferDescription* wanted,
                             SoundBufferDescription** possible) override {
    takeFrameLimit(*wanted);
    // Eight bits are out for plain formats, whose kernel swapBytes writes two bytes for each
    // sample whatever the layout says.
    const bool sizeFits =
        wanted->sampleSize == 16 || (wanted->sampleSize == 8 && !isPlainSound(codec_.format));
    if (!sizeFits || wanted->format != nativeSoundFormat(wanted->sampleSize))
      return refuse(possible);
    output_ = *wanted;
    return noError;
  }

  std::int32_t nextBuffer(SoundBufferDescription** out) override {
    if (const std::int32_t error = pullIfUsedUp()) return error;
    if (input_->format == output_.format || !input_->buffer || input_->frameCount <= 0)
      return passInput(out);
    // Repeated for each buffer, since the channels may have changed. The sizes below depend on
    // this record.
    fitToChannels(packing_, channelsOf(*input_));
    const std::int32_t packet = codec_.framesPerPacket;
    // The limit is raised to at least one packet, or a small one would round down to no frames.
    // With packets of 64 frames, limits of 100 and 10 both give 64.
    const std::int32_t frames =
        std::min(input_->frameCount, std::max(frameLimit_, packet)) / packet * packet;
    const auto size = static_cast<std::size_t>(packedBytes(packing_, frames));
    codec_.decode({takeInput(frames, packing_), size}, decodedLayout(), state_, samples_.data());
    return answer(out, samples_.data(), frames);
  }

 private:
  // Holds stageFrames frames of two channels and two bytes, so nextBuffer must not decode more at
  // once.
  alignas(32) std::array<std::uint8_t, stageFrames * 2 * 2> samples_;
};

// ---- Compressors -------------------------------------------------------------------------------

/// Hands out whole packets, and keeps one that is begun until more input completes it.
class Compressor : public CodecStage {
 public:
  explicit Compressor(const SampleCodec& codec) : CodecStage(codec, codec.format) {}

  std::int32_t setSource(SoundSourceId, InstanceReference source) override {
    takeSource(source);
    return noError;
  }

  std::int32_t proposeFormat(const SoundBufferDescription* wanted,
                             SoundBufferDescription** possible) override {
    // Only the format is checked here. The rest of the description is accepted as it is, and
    // canEncode judges the actual input later.
    if (wanted->format != codec_.format) return refuse(possible);
    output_ = *wanted;
    return noError;
  }

  std::int32_t getInfo(SoundSourceId id, FourCharacterCode info, void* value) override {
    if (info == soundOptionsDialogInfo && codec_.isWideInteger()) {
      *static_cast<std::uint16_t*>(value) = 1;
      return noError;
    }
    if (info != soundCompressionInfo) return CodecStage::getInfo(id, info, value);
    auto& given = *static_cast<CompressionInfo*>(value);
    CompressionInfo own = packing_;
    // Unlike CodecStage, which fills in the whole record, this never raises the caller's record
    // size and returns its bytesPerFrame unchanged.
    own.recordSize = std::min(given.recordSize, own.recordSize);
    own.bytesPerFrame = given.bytesPerFrame;
    given = own;
    return noError;
  }

  std::int32_t setInfo(SoundSourceId id, FourCharacterCode info, Word value) override {
    if (info != soundOptionsDialogInfo || !codec_.isWideInteger())
      return CodecStage::setInfo(id, info, value);
    // The value isn't used: setting this info is itself the request to ask, and noError comes back
    // whatever the outcome.
    askForByteOrder(codec_.format, state_.littleEndian);
    return noError;
  }

  std::int32_t stopSources(std::int16_t count, const SoundSourceId* ids) override {
    // Frames of an unfinished packet are dropped, or they would open the next sound.
    begunFrames_ = 0;
    return CodecStage::stopSources(count, ids);
  }

  std::int32_t nextBuffer(SoundBufferDescription** out) override {
    if (const std::int32_t error = pullIfUsedUp()) return error;
    if (input_->format == codec_.format || !input_->buffer) return passInput(out);
    // Starts anew for each answer, whereas begunFrames_ runs on: a packet may be begun in one call
    // and completed in a later one.
    madeFrames_ = 0;
    // Input with whole packets is coded in place and ends the loop at once. Shorter pieces gather
    // in begun_, and the loop pulls more until the input ends or packets_ is full. Each pulled
    // buffer is checked again, as its format may differ.
    while (input_->frameCount > 0 && input_->buffer) {
      if (!canEncode(*input_)) return badSoundFormatError;
      // With a packet begun, the input must complete that one first, or the samples would leave
      // their order.
      if (begunFrames_ == 0 && input_->frameCount >= codec_.framesPerPacket) {
        encodeWholePackets();
        break;
      }
      continuePacket();
      // Tested before pulling: with no room left, input still unread waits for the next call.
      if (madeFrames_ == stageFrames) break;
      if (const std::int32_t error = pullIfUsedUp()) return error;
    }
    return answer(out, packets_.data(), madeFrames_);
  }

 private:
  bool canEncode(const SoundBufferDescription& sound) const {
    // The integer kernels read the width that decodedLayout takes from output_, so the input has
    // to match it. The other kernels aren't told a width and get 16 bits.
    const int sampleSize = codec_.isWideInteger() ? 8 * sampleBytesOf(output_) : 16;
    return isPlainSound(sound.format) && sound.sampleSize == sampleSize;
  }

  void encode(const std::uint8_t* samples, std::int32_t frames) {
    // Has to come first: packedBytes uses the fitted record to find where the new packets follow
    // those already made.
    fitToChannels(packing_, channelsOf(*input_));
    codec_.encode({samples, static_cast<std::size_t>(frames * frameBytesOf(*input_))},
                  decodedLayout(), state_, packets_.data() + packedBytes(packing_, madeFrames_));
    madeFrames_ += frames;
  }

  void encodeWholePackets() {
    const std::int32_t packet = codec_.framesPerPacket;
    // Rounds down to whole packets within the room that is left. Of 150 frames in packets of 64,
    // 128 are coded and 22 stay in the input.
    const std::int32_t frames =
        std::min(input_->frameCount, stageFrames - madeFrames_) / packet * packet;
    encode(samplesOf(*input_), frames);
    consume(*input_, frames);
  }

  void continuePacket() {
    const std::int32_t frames = std::min(codec_.framesPerPacket - begunFrames_, input_->frameCount);
    const int frameBytes = frameBytesOf(*input_);
    std::copy_n(samplesOf(*input_), frames * frameBytes, &begun_[begunFrames_ * frameBytes]);
    consume(*input_, frames);
    begunFrames_ += frames;
    // The count returns to 0 as its old value is passed on, so the loop can read straight from the
    // input again.
    if (begunFrames_ == codec_.framesPerPacket)
      encode(begun_.data(), std::exchange(begunFrames_, 0));
  }

  std::int32_t begunFrames_ = 0, madeFrames_ = 0;
  std::array<std::uint8_t, imaPacketFrames* 2 * 2> begun_ = {};
  // Four bytes are those of the 32-bit integers, the widest format here.
  alignas(32) std::array<std::uint8_t, stageFrames * 2 * 4> packets_;
};

template <typename Direction, const SampleCodec& Codec>
struct StageFor final : Direction {
  // Fixes the codec in the type, so that a stage can be made without arguments.
  StageFor() : Direction(Codec) {}
};

}  // namespace

// Each use defines one function exported under its plain C name, visible even where the library
// hides symbols by default. The stage type, and with it the codec, is chosen at compile time.
#define LUMENFOLD_SAMPLE_CODEC(entry, Direction, codec, version)                             \
  extern "C" [[gnu::visibility("default")]] Word entry(const ComponentParamBlock* request,   \
                                                       Word storage) {                       \
    return answerAsStage<StageFor<Direction, codec>, version, StageGetsInfo, StageSetsInfo>( \
        request, storage);                                                                   \
  }

LUMENFOLD_SAMPLE_CODEC(BigEndian16CompDispatch, Compressor, bigEndianCodec, 0x10002)
LUMENFOLD_SAMPLE_CODEC(BigEndian16DecompDispatch, Decompressor, bigEndianCodec, 0x10002)
LUMENFOLD_SAMPLE_CODEC(LittleEndian16CompDispatch, Compressor, littleEndianCodec, 0x10002)
LUMENFOLD_SAMPLE_CODEC(LittleEndian16DecompDispatch, Decompressor, littleEndianCodec, 0x10002)
LUMENFOLD_SAMPLE_CODEC(Integer24CompDispatch, Compressor, integer24Codec, 0x10000)
LUMENFOLD_SAMPLE_CODEC(Integer24DecompDispatch, Decompressor, integer24Codec, 0x10000)
LUMENFOLD_SAMPLE_CODEC(Integer32CompDispatch, Compressor, integer32Codec, 0x10000)
LUMENFOLD_SAMPLE_CODEC(Integer32DecompDispatch, Decompressor, integer32Codec, 0x10000)
LUMENFOLD_SAMPLE_CODEC(IMACompDispatch, Compressor, imaCodec, 0x10003)
LUMENFOLD_SAMPLE_CODEC(IMADecompDispatch, Decompressor, imaCodec, 0x10002)
LUMENFOLD_SAMPLE_CODEC(aLawCompDispatch, Compressor, aLawCodec, 0x10000)
LUMENFOLD_SAMPLE_CODEC(aLawDecompDispatch, Decompressor, aLawCodec, 0x10000)
LUMENFOLD_SAMPLE_CODEC(uLawCompDispatch, Compressor, muLawCodec, 0x10003)
LUMENFOLD_SAMPLE_CODEC(uLawDecompDispatch, Decompressor, muLawCodec, 0x10002)

}  // namespace lumenfold
