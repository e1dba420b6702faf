// The stage between 8 and 16 bits, signed and offset binary, forwards and backwards.

#include "sound/codecs/sample_coding.h"
#include "sound/codecs/stage.h"

namespace lumenfold {
namespace {

class FormatConverter final : public SoundStage {
 public:
  FormatConverter() : SoundStage(0, 0) {}

  /// It takes whatever the source makes of the proposal.
  std::int32_t setSource(SoundSourceId, InstanceReference source) override {
    takeSource(source);
    SoundBufferDescription wanted = output_, *possible = nullptr;
    // Only the proposal changes: output_ keeps the format that was asked for, and nextBuffer
    // converts to it if the two differ. A proposeFormat call therefore has to come first.
    if (wanted.sampleSize == 8 && isPlainSound(wanted.format)) wanted.format = offsetBinarySound;
    SoundProposeFormat(source, &wanted, &possible);
    return noError;
  }

  std::int32_t proposeFormat(const SoundBufferDescription* wanted,
                             SoundBufferDescription**) override {
    // Only 16-bit requests are held to one byte order.
    if (wanted->sampleSize == 16 && wanted->format != littleEndianSound) return badSoundFormatError;
    output_ = *wanted;
    takeFrameLimit(*wanted);
    return noError;
  }

  std::int32_t nextBuffer(SoundBufferDescription** out) override {
    if (const std::int32_t error = pullIfUsedUp()) return error;
    const sample_coding::FormatChange change = {{channelsOf(*input_), sampleBytesOf(*input_)},
                                                sampleBytesOf(output_),
                                                input_->format != output_.format,
                                                (input_->flags & soundPlaysBackwards) != 0};
    const bool changes =
        input_->sampleSize != output_.sampleSize || change.formatsDiffer || change.backwards;
    // With the same size and format and forward playback there is nothing to convert, and without
    // a buffer there are no samples to read. Such input is handed on without a copy.
    if (!changes || !input_->buffer) return passInput(out);

    // The conversion already puts the frames in forward order, so the flag must not reach a later
    // stage, which would turn them round again.
    output_.flags &= ~soundPlaysBackwards;
    // A negative count becomes 0, and what exceeds the limit isn't taken in this call.
    const std::int32_t frames = std::clamp(input_->frameCount, 0, frameLimit_);
    // Describes plain samples as packets of one frame, so the stage's packet arithmetic serves for
    // them too: 100 frames of 16-bit stereo are 400 bytes.
    const CompressionInfo packing = {
        .framesPerPacket = 1, .bytesPerFrame = static_cast<std::uint16_t>(frameBytesOf(*input_))};
    const auto size = static_cast<std::size_t>(packedBytes(packing, frames));
    convertSampleFormat({takeInput(frames, packing), size}, change, samples_.data());
    return answer(out, samples_.data(), frames);
  }

 private:
  // Room for stageFrames frames of two channels and two bytes, the widest output; frameLimit_ has
  // to stay within that.
  alignas(32) std::array<std::uint8_t, stageFrames * 2 * 2> samples_;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word FormatConverterDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsStage<FormatConverter, 0x10003>(request, storage);
}

}  // namespace lumenfold
