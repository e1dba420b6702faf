// A sound decompressor from outside the library: its format has every bit of a sample inverted.

#include <lumenfold/component_tables.h>
#include <lumenfold/sound_components.h>

using namespace lumenfold;

namespace {

struct InvertedSound {
  InstanceReference delegate = 0;  // its source
  SoundBufferDescription output = {};
  // Room for 100 frames of two channels, the most that nextBuffer hands out at a time.
  std::int16_t samples[2 * 100];

  // Whoever sets the source gives it away: it is closed together with this instance.
  ~InvertedSound() { CloseComponentInstance(delegate); }

  std::int32_t setSource(SoundSourceId, InstanceReference source) {
    delegate = source;
    return noError;
  }

  std::int32_t getSource(SoundSourceId, InstanceReference* source) {
    *source = delegate;
    return noError;
  }

  std::int32_t getInfo(SoundSourceId id, FourCharacterCode info, void* value) {
    // Just the question about the compression is answered here. The others go on to the source
    // with its error codes.
    if (info != soundCompressionInfo) return SoundGetInfo(delegate, id, info, value);
    *static_cast<CompressionInfo*>(value) = {sizeof(CompressionInfo), "nvrt"_4cc, -1, 1, 2, 2, 2};
    return noError;
  }

  std::int32_t nextBuffer(SoundBufferDescription** out) {
    SoundBufferDescription* input = nullptr;
    if (const std::int32_t error = SoundNextBuffer(delegate, &input)) return error;
    // The frame count is held to 100 so that the result fits into samples. The description and its
    // data belong to this instance and are overwritten by the next call.
    output = {0,      littleEndianSound, input->channelCount,
              16,     input->sampleRate, std::min(input->frameCount, 100),
              samples};
    const auto* from = static_cast<const std::int16_t*>(input->buffer);
    for (int i = 0; i < output.frameCount * output.channelCount; ++i)
      samples[i] = static_cast<std::int16_t>(~*from++);
    // What was used is taken off the source's own description, so the rest is still there for
    // later: of 250 frames, 150 remain after one call.
    input->buffer = from;
    input->frameCount -= output.frameCount;
    *out = &output;
    return noError;
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word InvertedSoundDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      InvertedSound, 0x10000, Answers<SoundSetSource, &InvertedSound::setSource>,
      Answers<SoundGetSource, &InvertedSound::getSource>,
      Answers<SoundGetInfo, &InvertedSound::getInfo>,
      Answers<SoundNextBuffer, &InvertedSound::nextBuffer>, Accepts<SoundProposeFormat>>;
  return Table::answer(request, storage);
}
