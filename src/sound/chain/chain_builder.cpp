// Builds a converter chain from its output end: each stage that is opened becomes the source of the
// one before it. Stages are chosen by their component flags.

#include <bit>

#include "components/component_names.h"
#include "components/searching.h"
#include "frame/operations.h"
#include "frame/threads/threads.h"
#include "sound/chain/formats.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

// The two filter subtypes that are asked for by name: the source stage that ends a chain, and the
// mixer.
constexpr FourCharacterCode sourceSubtype = "sour"_4cc, mixerSubtype = "mixw"_4cc;
// Component flags hold what a stage accepts in the low byte, the same bits for what it produces in
// the next, and its class in the third. A shift by 8 thus turns one into the other.
constexpr std::uint32_t acceptedBits = 0xFF, producedBits = 0xFF00, classBits = 0xFF0000;

// 16-bit big-endian samples count as compressed too, so they pass through a codec like packed
// ones.
bool isCompressed(const SoundBufferDescription& sound) {
  return sound.format != littleEndianSound &&
         !(isPlainSound(sound.format) && sound.sampleSize == 8);
}

/// Those of a stage that accepts and produces just this.
std::uint32_t flagsOf(const SoundBufferDescription& sound) {
  const bool isSigned = sound.format == bigEndianSound || sound.format == littleEndianSound;
  const std::uint32_t size = sound.sampleSize != 8 ? accepts16BitSound
                             : isSigned            ? acceptsSignedBytes
                                                   : acceptsOffsetBinary;
  const std::uint32_t accepted = size | (sound.channelCount == 2 ? acceptsStereo : 0);
  return accepted << 8 | accepted;
}

// Grows the chain at tail_ while head_ stays the stage nearest the output. wanted_ follows the
// tail, given_ stays with the input, and stages_ shrinks as classes are provided.
class ChainBuilder {
 public:
  ChainBuilder(const SoundBufferDescription& input, const SoundBufferDescription& output,
               std::uint32_t stages)
      : input_(input),
        output_(output),
        stages_(stages),
        wanted_(flagsOf(output)),
        given_(flagsOf(input)) {}
  ~ChainBuilder() {
    // Set only while the chain hasn't been released, so a build that fails leaves no stages open.
    if (head_) CloseComponentInstance(head_);
  }

  // The compressor must come first, as the chain starts at the output.
  ErrorCode build() {
    if (isCompressed(output_) && !add(soundCompressorType, output_.format))
      return unplayableFormatError;
    if (isCompressed(input_)) {
      // A zero subtype would match any decompressor, so an unknown format is refused before the
      // search.
      const ComponentReference decompressor =
          input_.format ? firstComponent({soundDecompressorType, input_.format}) : 0;
      if (!decompressor) return unplayableFormatError;
      // The decompressor is only looked up here, since it's opened after the converters. Its flags
      // are needed now for them to fit what it will hand on.
      given_ = flagsOfComponent(decompressor);
    }
    // With mono input the next stage needn't produce stereo for the end.
    if (!(given_ & producesStereo)) wanted_ &= ~acceptsStereo;
    return addInputSide() ? noError : noSoundHardwareError;
  }

  InstanceReference release() { return std::exchange(head_, 0); }

 private:
  bool addInputSide() {
    // Adding a stage clears its classes from stages_, so a rate converter that also converts
    // formats spares the second round. Subtype 0 leaves the choice to the class bit.
    for (const std::uint32_t stageClass : {rateConverterStage, formatConverterStage})
      if (stages_ & stageClass && !add(soundFilterType, 0, stageClass)) return false;
    if (isCompressed(input_)) {
      if (!add(soundDecompressorType, input_.format)) return false;
    } else if ((given_ & wanted_) != given_) {
      // Needed when the end's flags lack one that the input has, such as stereo input before a
      // mono stage.
      if (!add(soundFilterType, formatConverterSubtype)) return false;
    }
    return !(stages_ & soundSourceStage) || add(soundFilterType, sourceSubtype);
  }

  /// One that produces what the chain's end accepts; else any, behind a format converter.
  bool add(FourCharacterCode type, FourCharacterCode subtype, std::uint32_t stageClass = 0) {
    const std::uint32_t toProduce = (wanted_ & acceptedBits) << 8;
    const std::uint32_t toAccept = (given_ & producedBits) >> 8;
    // Only produced bits that the end accepts and the input has are required; the rest of the
    // flags merely score. With 0x03 accepted and 0x0201 given, toProduce is 0x0300, toAccept 0x02
    // and the mask 0x0200.
    const std::uint32_t mask = toProduce & given_;
    ComponentDescription search = {type, subtype, 0, stages_ | toProduce | toAccept,
                                   mask | stageClass};
    for (const ComponentReference candidate : bestTwo(search))
      if (candidate && addStage(candidate)) return true;

    // Linked without addStage, so wanted_ and stages_ still describe the search under way.
    if (!link(firstComponent({soundFilterType, formatConverterSubtype}))) return false;
    // Each halving drops the highest bit left. From 0xFF on no produced bit remains, and only
    // type, subtype and class must match.
    for (std::uint32_t narrowed = 0x7FF; narrowed != 0; narrowed >>= 1) {
      search.flagsMask = (mask & narrowed) | stageClass;
      for (ComponentReference each = 0; (each = FindNextMatchingComponent(each, &search));)
        if (addStage(each)) return true;
    }
    return false;
  }

  /// The winner, and the one that it has displaced.
  static std::array<ComponentReference, 2> bestTwo(const ComponentDescription& search) {
    std::array<ComponentReference, 2> best = {};
    // Below zero, so that a candidate sharing no flag can still win.
    int bestScore = -1;
    for (ComponentReference each = 0; (each = FindNextMatchingComponent(each, &search));) {
      const int score = std::popcount(search.flags & flagsOfComponent(each));
      if (score <= bestScore) continue;
      // The second is the former winner, not always the runner-up: scores 3, 5, 4 give the second
      // and the first. On a tie the earlier one stays.
      best = {each, best[0]};
      bestScore = score;
    }
    return best;
  }

  bool addStage(ComponentReference component) {
    if (!link(component)) return false;
    wanted_ = flagsOfComponent(component);
    stages_ &= ~(wanted_ & classBits);
    return true;
  }

  bool link(ComponentReference component) {
    const InstanceReference stage = OpenComponentInstance(component);
    if (!stage) return false;
    SoundBufferDescription* possible = nullptr;
    // The first stage must agree to make the output; a later one must be taken as source by the
    // tail. A refused stage is closed and the chain stays as it was.
    if (tail_ ? SoundSetSource(tail_, 0, stage) : SoundProposeFormat(stage, &output_, &possible)) {
      CloseComponentInstance(stage);
      return false;
    }
    if (!head_) head_ = stage;
    tail_ = stage;
    return true;
  }

  const SoundBufferDescription input_, output_;
  std::uint32_t stages_;  // those still to add
  std::uint32_t wanted_;  // the flags of the chain's end
  std::uint32_t given_;   // and of what the input comes out of
  InstanceReference head_ = 0, tail_ = 0;
};

ErrorCode buildSoundConverterChain(const SoundBufferDescription* input,
                                   const SoundBufferDescription* output,
                                   SoundBufferDescription* last, std::uint32_t stages,
                                   InstanceReference* head, Word) {
  // The caller keeps last and head between calls, and the stages asked for are kept in
  // last->flags. This comes before the interrupt check, so an unchanged request succeeds there
  // too.
  if (*head && last->format == input->format && last->sampleSize == input->sampleSize &&
      last->flags == stages)
    return noError;
  if (isInterruptThread()) return notAtInterruptLevelError;
  const ResourceSettingsScope resourceFile;
  // Zeroed before building, so after a failure the caller holds no closed chain and the next call
  // builds anew.
  if (*head) CloseComponentInstance(std::exchange(*head, 0));
  ChainBuilder builder(*input, *output, stages);
  if (const ErrorCode error = builder.build()) return error;
  *head = builder.release();
  *last = *input;
  last->flags = stages;
  return noError;
}

ErrorCode openSoundMixer(const SoundBufferDescription* output, Word, InstanceReference* out) {
  const ResourceSettingsScope resourceFile;
  const InstanceReference mixer = OpenFirstMatchingInstance(soundMixerType, mixerSubtype);
  if (!mixer) return memoryFullError;
  SoundBufferDescription* possible = nullptr;
  if (const std::int32_t error = SoundProposeFormat(mixer, output, &possible)) {
    // The caller gets a mixer only once it has agreed to the output, so a refused one is closed
    // here.
    CloseComponentInstance(mixer);
    return static_cast<ErrorCode>(error);
  }
  *out = mixer;
  return noError;
}

ErrorCode closeSoundMixer(InstanceReference mixer) {
  return static_cast<ErrorCode>(CloseComponentInstance(mixer));
}

constexpr Implementation operations[] = {
    implements<BuildSoundConverterChain, buildSoundConverterChain>(),
    implements<OpenSoundMixer, openSoundMixer>(),
    implements<CloseSoundMixer, closeSoundMixer>(),
};
const OperationList chainOperations{operations};

}  // namespace
}  // namespace lumenfold
