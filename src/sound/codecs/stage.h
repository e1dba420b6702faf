// The frame of the stages that change samples: codecs, format converter and rate converters. Each
// pulls from one source, which it owns and to which it passes what it doesn't know.
#pragma once

#include <lumenfold/component_tables.h>

#include "sound/chain/formats.h"

namespace lumenfold {

class SoundStage {
 public:
  SoundStage(const SoundStage&) = delete;

  /// Proposes the stage's own output to the source.
  virtual std::int32_t setSource(SoundSourceId, InstanceReference source);
  std::int32_t getSource(SoundSourceId, InstanceReference* source);
  virtual std::int32_t nextBuffer(SoundBufferDescription**) = 0;
  virtual std::int32_t proposeFormat(const SoundBufferDescription*, SoundBufferDescription**) = 0;
  virtual std::int32_t getInfo(SoundSourceId, FourCharacterCode, void*);
  virtual std::int32_t setInfo(SoundSourceId, FourCharacterCode, Word);
  virtual std::int32_t stopSources(std::int16_t count, const SoundSourceId*);
  virtual std::int32_t setSourceBuffer(SoundSourceId, SourceBufferRequest*, std::uint32_t actions);

  InstanceReference source() const { return source_; }

 protected:
  SoundStage(FourCharacterCode format, std::uint16_t sampleSize)
      : output_{.format = format, .sampleSize = sampleSize} {}
  virtual ~SoundStage();

  void takeSource(InstanceReference);
  void takeFrameLimit(const SoundBufferDescription& proposal);
  /// Answers parameterError, and the stage's own format.
  std::int32_t refuse(SoundBufferDescription** possible);

  /// The source's next buffer becomes the input, whose flags, rate and channels the output takes.
  std::int32_t pull();
  std::int32_t pullIfUsedUp() { return input_ && input_->frameCount > 0 ? noError : pull(); }
  /// Answers the input itself.
  std::int32_t passInput(SoundBufferDescription** out);
  std::int32_t answer(SoundBufferDescription** out, const void* samples, std::int32_t frames);
  /// So many frames off the input's beginning, or off its end when it plays backwards.
  const std::uint8_t* takeInput(std::int32_t frames, const CompressionInfo& packing);

  SoundBufferDescription* input_ = nullptr;  // the source's; null until it is pulled
  SoundBufferDescription output_;
  std::int32_t frameLimit_ = stageFrames;

 private:
  InstanceReference source_ = 0;
};

/// What every stage answers, and further lines.
template <typename Stage, std::int32_t Version, typename... Lines>
using StageTable =
    ComponentSelectorTable<Stage, Version, Answers<SoundSetSource, &SoundStage::setSource>,
                           Answers<SoundNextBuffer, &SoundStage::nextBuffer>,
                           Answers<SoundProposeFormat, &SoundStage::proposeFormat>,
                           Answers<SoundStopSources, &SoundStage::stopSources>,
                           Answers<SoundSetSourceBuffer, &SoundStage::setSourceBuffer>, Lines...>;
using StageGetsInfo = Answers<SoundGetInfo, &SoundStage::getInfo>;
using StageSetsInfo = Answers<SoundSetInfo, &SoundStage::setInfo>;

template <typename Stage, std::int32_t Version, typename... Lines>
Word answerAsStage(const ComponentParamBlock* request, Word storage) {
  using Table =
      StageTable<Stage, Version, Answers<SoundGetSource, &SoundStage::getSource>, Lines...>;
  if (request->selector == CanDoRequest.selector &&
      fromWord<std::int16_t>(request->arguments[0]) == VersionRequest.selector)
    return Version;
  if (request->selector >= firstPassedSoundSelector && !Table::names(request->selector))
    return DelegateComponentCall(request, fromWord<Stage*>(storage)->source());
  return Table::answer(request, storage);
}

}  // namespace lumenfold
