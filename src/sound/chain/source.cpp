// The far end of every chain: hands out a request's samples, and asks it for more.

#include <lumenfold/component_tables.h>
#include <lumenfold/sound_components.h>

namespace lumenfold {
namespace {

class SoundSource {
 public:
  std::int32_t getSource(SoundSourceId, InstanceReference* source) {
    *source = 0;
    return noComponentError;
  }

  std::int32_t nextBuffer(SoundBufferDescription** out) {
    // Nothing here counts the frames down, so whoever pulls has to do it through the pointer it
    // was given. The routine gets the address of request_ and may put another request there, which
    // is why the description is read only afterwards.
    if (samples_.frameCount < 1 && request_ && request_->moreData && request_->moreData(&request_))
      samples_ = request_->description;
    samples_.frameCount = std::max(samples_.frameCount, 0);
    *out = &samples_;
    return noError;
  }

  std::int32_t getInfo(SoundSourceId, FourCharacterCode, void*) { return parameterError; }
  std::int32_t setInfo(SoundSourceId, FourCharacterCode, Word) { return parameterError; }

  std::int32_t setSourceBuffer(SoundSourceId, SourceBufferRequest* request, std::uint32_t) {
    // Kept by address, so the request has to stay alive as long as it may be asked for more. What
    // was left of the former one is dropped.
    request_ = request;
    samples_ = request->description;
    return noError;
  }

 private:
  SoundBufferDescription samples_ = {};
  SourceBufferRequest* request_ = nullptr;
};

using Table = ComponentSelectorTable<
    SoundSource, 0x10001, Answers<SoundGetSource, &SoundSource::getSource>,
    Answers<SoundNextBuffer, &SoundSource::nextBuffer>, Accepts<SoundProposeFormat>,
    Answers<SoundGetInfo, &SoundSource::getInfo>, Answers<SoundSetInfo, &SoundSource::setInfo>,
    Answers<SoundSetSourceBuffer, &SoundSource::setSourceBuffer>, Refuses<CanDoRequest>>;

}  // namespace

extern "C" [[gnu::visibility("default")]] Word SndSourceComponent(
    const ComponentParamBlock* request, Word storage) {
  const Word result = Table::answer(request, storage);
  // This end of the chain has no further source to pass a selector on to, so from
  // firstPassedSoundSelector up an unknown one counts as done; below that the error stays.
  const bool endsHere =
      request->selector >= firstPassedSoundSelector && result == badSelectorResult;
  return endsHere ? noError : result;
}

}  // namespace lumenfold
