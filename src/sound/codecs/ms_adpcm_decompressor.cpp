// The decompressor of MS ADPCM. Its settings are an atom named as the format, little-endian within:
//
//   format tag (2), channels (2), rate (4), bytes in a second (4), bytes in a block (2),
//   bits (2), size of the rest (2), frames in a block (2), count (2),
//   pairs of coefficients (4 each)

#include "sound/codecs/adpcm.h"
#include "sound/codecs/format_atoms.h"
#include "sound/codecs/stage.h"

namespace lumenfold {
namespace {

using sample_coding::MsAdpcmFormat;

class MsAdpcmDecompressor final : public SoundStage {
 public:
  MsAdpcmDecompressor() : SoundStage(littleEndianSound, 16) {}

  std::int32_t proposeFormat(const SoundBufferDescription* wanted,
                             SoundBufferDescription** possible) override {
    if (wanted->sampleSize == 16) {
      output_ = *wanted;
      return noError;
    }
    // Rate and channels are taken over even from a refused request, before refuse is called, while
    // size and format stay those of the decoder.
    output_.sampleRate = wanted->sampleRate;
    output_.channelCount = wanted->channelCount;
    return refuse(possible);
  }

  std::int32_t getInfo(SoundSourceId id, FourCharacterCode info, void* value) override {
    if (info != soundCompressionInfo)
      return static_cast<ErrorCode>(SoundStage::getInfo(id, info, value));
    *static_cast<CompressionInfo*>(value) = packing_;
    return noError;
  }

  std::int32_t setInfo(SoundSourceId id, FourCharacterCode info, Word value) override {
    if (info != soundFormatAtomsInfo)
      return static_cast<ErrorCode>(SoundStage::setInfo(id, info, value));
    // The list has no length, so it must end in an atom of type 0 or of a size below eight.
    // isDamaged is asked first because type and next may only be used on an intact atom; it also
    // stops a size of 0 from looping forever.
    for (FormatAtom atom = {fromWord<const std::uint8_t*>(value)};
         !atom.isDamaged() && atom.type() != 0; atom = atom.next()) {
      if (atom.namesOtherFormatThan(msAdpcmSound)) return badSoundFormatError;
      if (atom.type() == msAdpcmSound && !takeSettings(atom.data())) return badSoundFormatError;
    }
    return noError;
  }

  std::int32_t nextBuffer(SoundBufferDescription** out) override {
    *out = &output_;
    if (const std::int32_t error = pullIfUsedUp()) return error;
    // Sound that already has the output format, silence and empty input need no decoding.
    if (input_->format == output_.format || !input_->buffer || input_->frameCount <= 0)
      return passInput(out);
    const int channels = channelsOf(*input_), blockFrames = format_.blockFrames;
    // A copy, so fitting it to this input leaves what getInfo reports unchanged.
    CompressionInfo packing = packing_;
    fitToChannels(packing, channels);
    // Only whole blocks can be decoded. With 500 frames in a block, an input of 5000 is first cut
    // to 2048, then to 4 * 500 = 2000.
    const std::int32_t frames =
        std::min(input_->frameCount, mostFrames) / blockFrames * blockFrames;
    const std::uint8_t* block = takeInput(frames, packing);
    // bytesPerFrame holds the size of a block with all its channels here, so it is the distance
    // between blocks.
    for (std::int32_t done = 0; done < frames; done += blockFrames, block += packing.bytesPerFrame)
      decodeMsAdpcmBlock({block, packing.bytesPerFrame}, format_, channels,
                         &samples_[done * channels]);
    return answer(out, samples_.data(), frames);
  }

 private:
  static constexpr int mostFrames = 2048, usualBlockBytes = 256;

  /// All or nothing.
  bool takeSettings(std::span<const std::uint8_t> settings) {
    BigEndianReader in(settings);
    // The reader is big-endian, so the bytes are joined by hand. The low one is read in a
    // statement of its own to fix the order.
    const auto word = [&in] {
      const std::uint8_t low = in.u8();
      return static_cast<std::uint16_t>(in.u8() << 8 | low);
    };
    in.skip(2);
    const std::uint16_t channels = word();
    in.skip(8);
    const std::uint16_t blockBytes = word();
    in.skip(4);
    // Braces keep the order of the reads: frames in a block, then the count of pairs.
    MsAdpcmFormat format = {word(), word()};
    // These limits protect the decoder: pairs must fit their array, a block holds at least its two
    // header frames, and one block must fit samples_. Its bytes must suffice as well: 500 frames
    // need 7 + 249 = 256 in mono and 14 + 498 = 512 in stereo.
    if (!isMonoOrStereo(channels) || format.coefficientCount > MsAdpcmFormat::mostCoefficients ||
        format.blockFrames < MsAdpcmFormat::headerFrames || format.blockFrames > mostFrames ||
        blockBytes < MsAdpcmFormat::bytesFor(format.blockFrames, channels))
      return false;
    for (auto& pair : std::span(format.coefficients).first(format.coefficientCount))
      pair = {static_cast<std::int16_t>(word()), static_cast<std::int16_t>(word())};
    // One check covers all reads above. The members are set only after it, so refused settings
    // leave the former ones in force.
    if (in.failed()) return false;
    format_ = format;
    packing_.framesPerPacket = static_cast<std::uint16_t>(format.blockFrames);
    // A packet is one channel's share: a stereo block of 512 bytes counts as 256 for each.
    packing_.bytesPerPacket = blockBytes / channels;
    packing_.bytesPerFrame = blockBytes;
    return true;
  }

  // Must stay declared before packing_, whose initial value reads blockFrames from it.
  MsAdpcmFormat format_;
  CompressionInfo packing_ = {.format = msAdpcmSound,
                              .compressionId = compressionByFormat,
                              .framesPerPacket = static_cast<std::uint16_t>(format_.blockFrames),
                              .bytesPerPacket = usualBlockBytes,
                              .bytesPerFrame = usualBlockBytes,
                              .bytesPerSample = 2};
  std::array<std::int16_t, mostFrames * 2> samples_;
};

}  // namespace

/// Unlike the other stages, it passes no request on that it doesn't know.
extern "C" [[gnu::visibility("default")]] Word MSADPCMSoundComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return StageTable<MsAdpcmDecompressor, 0x10001, StageGetsInfo, StageSetsInfo>::answer(request,
                                                                                        storage);
}

}  // namespace lumenfold
