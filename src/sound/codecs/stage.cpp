/*
 * Pulls sample buffers from one source and hands them on, either untouched or described anew by
 * output_. pull() makes the source's buffer the input, takeInput() uses it up piece by piece, and
 * answer() or passInput() gives the result to the caller. input_ only points at what belongs to
 * the source, so the methods that replace, stop or refill the source drop it first, and the next
 * request has to pull afresh.
 */
#include "sound/codecs/stage.h"

namespace lumenfold {

SoundStage::~SoundStage() {
  if (source_) CloseComponentInstance(source_);
}

void SoundStage::takeSource(InstanceReference source) {
  source_ = source;
  input_ = nullptr;
}

std::int32_t SoundStage::setSource(SoundSourceId, InstanceReference source) {
  takeSource(source);
  SoundBufferDescription* possible = nullptr;
  return SoundProposeFormat(source, &output_, &possible);
}

std::int32_t SoundStage::getSource(SoundSourceId, InstanceReference* source) {
  *source = source_;
  return noError;
}

std::int32_t SoundStage::getInfo(SoundSourceId id, FourCharacterCode info, void* value) {
  return SoundGetInfo(source_, id, info, value);
}

std::int32_t SoundStage::setInfo(SoundSourceId id, FourCharacterCode info, Word value) {
  return SoundSetInfo(source_, id, info, value);
}

std::int32_t SoundStage::stopSources(std::int16_t count, const SoundSourceId* ids) {
  input_ = nullptr;
  return SoundStopSources(source_, count, ids);
}

std::int32_t SoundStage::setSourceBuffer(SoundSourceId id, SourceBufferRequest* request,
                                         std::uint32_t actions) {
  input_ = nullptr;
  output_.frameCount = 0;
  return SoundSetSourceBuffer(source_, id, request, actions);
}

void SoundStage::takeFrameLimit(const SoundBufferDescription& proposal) {
  // A proposal of 0 or fewer frames gives a limit of 0, one above stageFrames gives stageFrames.
  frameLimit_ = std::clamp(proposal.frameCount, 0, stageFrames);
}

std::int32_t SoundStage::refuse(SoundBufferDescription** possible) {
  if (possible) *possible = &output_;
  return parameterError;
}

std::int32_t SoundStage::pull() {
  SoundBufferDescription* next = nullptr;
  // Cleared before the call, so a failing source leaves no old buffer behind.
  input_ = nullptr;
  if (const std::int32_t error = SoundNextBuffer.callUnlocked(source_, &next)) return error;
  if (!next) return parameterError;
  input_ = next;
  if (next->frameCount <= 0) return noError;  // an empty answer may describe nothing
  output_.flags = next->flags;
  output_.sampleRate = next->sampleRate;
  output_.channelCount = next->channelCount;
  return noError;
}

std::int32_t SoundStage::passInput(SoundBufferDescription** out) {
  *out = std::exchange(input_, nullptr);
  return noError;
}

std::int32_t SoundStage::answer(SoundBufferDescription** out, const void* samples,
                                std::int32_t frames) {
  output_.buffer = samples;
  output_.frameCount = frames;
  *out = &output_;
  return noError;
}

const std::uint8_t* SoundStage::takeInput(std::int32_t frames, const CompressionInfo& packing) {
  const std::uint8_t* first = samplesOf(*input_);
  // Played backwards, frames leave from the end: with 100 left and 30 wanted, the count falls to
  // 70 and the answer points behind those 70. The caller must not ask for more than the input
  // holds.
  if (input_->flags & soundPlaysBackwards)
    return first + packedBytes(packing, input_->frameCount -= frames);
  consume(*input_, frames, packedBytes(packing, frames));
  return first;
}

}  // namespace lumenfold
