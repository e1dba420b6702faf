// The rate converters step through their input by a 16.16 number. An output frame is the input
// frame at its place, or lies between that and the one before. Place and last frame carry over
// from buffer to buffer, so a sound comes out the same however it is cut up.

#include <limits>
#include <optional>

#include "sound/codecs/stage.h"

namespace lumenfold {
namespace {

using Frame = std::array<int, 2>;

// Mono gives its one sample twice, so a Frame always has both entries filled. The copy allows for
// input at any address.
template <typename Sample, int Channels>
Frame frameAt(const std::uint8_t* samples, std::uint64_t index) {
  Sample frame[Channels];
  std::memcpy(frame, samples + index * sizeof frame, sizeof frame);
  return {frame[0], frame[Channels - 1]};
}

/// Places are in 65536ths of an input frame, and all lie within the input.
struct Stretch {
  const std::uint8_t* input;
  std::uint64_t place;
  std::uint32_t step;
  std::int32_t frames;
};

// Drops the fraction of the place rather than rounding: place 0x18000, which is 1.5, takes frame
// 1.
template <typename Sample, int Channels>
void takeNearest(Stretch stretch, Sample* out) {
  for (; stretch.frames > 0; --stretch.frames, stretch.place += stretch.step, out += Channels)
    std::memcpy(out, stretch.input + (stretch.place >> 16) * sizeof(Sample[Channels]),
                sizeof(Sample[Channels]));
}

// Blends the frame before the place with the one at it, so it never has to look into the next
// buffer. With frames 100 and 200, place 0x18000 lies between frames 0 and 1 and gives 150.
template <typename Sample, int Channels>
void interpolate(Stretch stretch, const Frame& beforeInput, Sample* out) {
  const auto put = [&](const Frame& from) {
    const Frame to = frameAt<Sample, Channels>(stretch.input, stretch.place >> 16);
    // 64 bits, since a 16-bit difference times a 16-bit fraction can exceed an int.
    const auto fraction = static_cast<std::int64_t>(stretch.place & 0xFFFF);
    for (int i = 0; i < Channels; ++i)
      *out++ = static_cast<Sample>(from[i] + ((to[i] - from[i]) * fraction >> 16));
    stretch.place += stretch.step;
  };
  // While the place is in frame 0, the frame before it belongs to the previous input.
  for (; stretch.frames > 0 && stretch.place >> 16 == 0; --stretch.frames) put(beforeInput);
  for (; stretch.frames > 0; --stretch.frames)
    put(frameAt<Sample, Channels>(stretch.input, (stretch.place >> 16) - 1));
}

template <typename Sample>
class RateConverter final : public SoundStage {
 public:
  RateConverter() : SoundStage(nativeSoundFormat(sampleSize), sampleSize) {}

  /// A format converter in front goes on with a refusal, so the rate counts then too.
  std::int32_t proposeFormat(const SoundBufferDescription* wanted,
                             SoundBufferDescription** possible) override {
    output_.sampleRate = outputRate_ = wanted->sampleRate;
    output_.channelCount = wanted->channelCount;
    if (wanted->format != output_.format || wanted->sampleSize != sampleSize)
      return refuse(possible);
    output_ = *wanted;
    takeFrameLimit(*wanted);
    anyLengths_ = wanted->flags & mixInAnyLengths;
    return noError;
  }

  std::int32_t getInfo(SoundSourceId id, FourCharacterCode info, void* value) override {
    if (info == soundRateMultiplierInfo)
      *static_cast<std::uint32_t*>(value) = multiplier_;
    else if (info == soundOverhangInfo)
      *static_cast<std::uint32_t*>(value) = overhang();
    else
      return SoundStage::getInfo(id, info, value);
    return noError;
  }

  std::int32_t setInfo(SoundSourceId id, FourCharacterCode info, Word value) override {
    const auto number = fromWord<std::uint32_t>(value);
    if (info == soundQualityInfo)
      quality_ = number;
    else if (info == soundRateMultiplierInfo)
      multiplier_ = number;
    else if (info == soundSampleRateInfo)
      output_.sampleRate = outputRate_ = number;
    else
      return SoundStage::setInfo(id, info, value);
    return noError;
  }

  /// The sound goes on from the one before, until it is stopped.
  std::int32_t setSourceBuffer(SoundSourceId id, SourceBufferRequest* request,
                               std::uint32_t actions) override {
    quality_ = request->quality;
    multiplier_ = request->rateMultiplier;
    inputRate_ = request->description.sampleRate;
    // Frames left over mean that the old input is cut short, and a place within it says nothing
    // about the new one. If it was used up, place_ already counts into the next input and must be
    // kept.
    if (input_ && input_->frameCount > 0) place_ = 0;
    return SoundStage::setSourceBuffer(id, request, actions);
  }

  std::int32_t stopSources(std::int16_t count, const SoundSourceId* ids) override {
    // Without this, the next sound would start at a leftover place and blend with the stopped
    // one's last frame.
    place_ = 0;
    previous_.reset();
    return SoundStage::stopSources(count, ids);
  }

  std::int32_t nextBuffer(SoundBufferDescription** out) override {
    *out = &output_;
    // A large step can pass over a whole short input. At place 2.5, an input of two frames is left
    // unread, and the search goes on at 0.5 in the next.
    for (;;) {
      if (const std::int32_t error = pullIfUsedUp()) return error;
      if (input_->frameCount <= 0) return answer(out, output_.buffer, 0);
      if (place_ < inputEnd()) break;
      leaveInput();
    }
    const std::uint32_t step = rateStep(inputRate_, multiplier_, outputRate_);
    if (!input_->buffer)
      stretchSilence(step);
    else if (step == fixedOne)
      handOn();
    else
      channelsOf(*input_) == 1 ? resample<1>(step) : resample<2>(step);
    // Leaving at once sets the frame count to 0 and carries the place over. The output may still
    // point into the input's samples, which leaveInput doesn't touch.
    if (place_ >= inputEnd()) leaveInput();
    return noError;
  }

 private:
  static constexpr std::uint16_t sampleSize = 8 * sizeof(Sample);
  static constexpr std::uint64_t fractionBits = 0xFFFF;

  std::uint64_t inputEnd() const { return static_cast<std::uint64_t>(input_->frameCount) << 16; }

  // The place counted in output frames, as a 16.16 number: half an input frame at a step of one
  // half is 0x10000, one output frame. A step of 0 would divide by zero and gives 0.
  std::uint32_t overhang() const {
    const std::uint32_t step = rateStep(inputRate_, multiplier_, outputRate_);
    return step ? static_cast<std::uint32_t>((place_ << 16) / step) : 0;
  }

  // Needs an input with frames and a place at or past its end, or the subtractions would wrap. The
  // count is cleared last because inputEnd depends on it. Silence leaves no previous frame.
  void leaveInput() {
    const auto last = static_cast<std::uint64_t>(input_->frameCount) - 1;
    const auto read = channelsOf(*input_) == 1 ? frameAt<Sample, 1> : frameAt<Sample, 2>;
    previous_ = input_->buffer ? std::optional(read(samplesOf(*input_), last)) : std::nullopt;
    place_ -= inputEnd();
    input_->frameCount = 0;
  }

  void stretchSilence(std::uint32_t step) {
    // A step of 0 would never get through the silence, so it counts as one.
    const std::uint64_t stride = step ? step : fixedOne;
    // Rounds up, so that the place reaches the end: 100 frames at a step of 1.5 give 67, ending at
    // 100.5, and 0.5 carries over. No samples are written, so frameLimit_ doesn't apply.
    const std::uint64_t frames = std::min<std::uint64_t>(
        (inputEnd() - place_ + stride - 1) / stride, std::numeric_limits<std::int32_t>::max());
    output_.buffer = nullptr;
    output_.frameCount = static_cast<std::int32_t>(frames);
    place_ += frames * stride;
  }

  // Points into the input instead of copying. Only whole frames are added to the place, so a
  // fraction in it survives for a later step.
  void handOn() {
    const auto first = static_cast<std::int32_t>(place_ >> 16), rest = input_->frameCount - first;
    output_.buffer = samplesOf(*input_) + first * sizeof(Sample) * channelsOf(*input_);
    output_.frameCount = anyLengths_ ? rest : std::min(rest, frameLimit_);
    place_ += static_cast<std::uint64_t>(output_.frameCount) << 16;
  }

  template <int Channels>
  void resample(std::uint32_t step) {
    // Counts the places before the input's end, rounded up: 10 frames at a step of 1.5 give 7, the
    // last at place 9. A step of 0 repeats one frame up to the limit.
    const std::uint64_t available = step ? (inputEnd() - place_ + step - 1) / step : frameLimit_;
    const Stretch stretch = {
        samplesOf(*input_), place_, step,
        static_cast<std::int32_t>(std::min<std::uint64_t>(available, frameLimit_))};
    // Doubling from a whole place is interpolated whatever the quality. Otherwise it takes the
    // lowest quality bit and a step with a fraction; whole steps just pick frames.
    const bool exactlyHalf = step == fixedOne / 2 && (place_ & fractionBits) == 0;
    place_ += std::uint64_t{step} * stretch.frames;
    if (exactlyHalf || (quality_ & 1 && step & fractionBits)) {
      interpolate<Sample, Channels>(stretch,
                                    previous_.value_or(frameAt<Sample, Channels>(stretch.input, 0)),
                                    samples_.data());
    } else {
      takeNearest<Sample, Channels>(stretch, samples_.data());
    }
    output_.buffer = samples_.data();
    output_.frameCount = stretch.frames;
  }

  SampleRate inputRate_ = 0, outputRate_ = toneSampleRate;
  std::uint32_t multiplier_ = fixedOne, quality_ = 0;
  bool anyLengths_ = false;
  std::uint64_t place_ = 0;        // in the input, or in the next one when that is used up
  std::optional<Frame> previous_;  // before the input's first
  // Two channels for each of stageFrames frames; resample writes up to frameLimit_ of them, which
  // must not be more.
  alignas(32) std::array<Sample, stageFrames * 2> samples_;
};

// The sample type alone sets the sample size and with it the one format that proposeFormat
// accepts.
template <typename Sample>
Word answerAsRateConverter(const ComponentParamBlock* request, Word storage) {
  return answerAsStage<RateConverter<Sample>, 0x10005, StageGetsInfo, StageSetsInfo>(request,
                                                                                     storage);
}

}  // namespace

extern "C" [[gnu::visibility("default")]] Word Rate8Dispatch(const ComponentParamBlock* request,
                                                             Word storage) {
  return answerAsRateConverter<std::uint8_t>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word Rate16Dispatch(const ComponentParamBlock* request,
                                                              Word storage) {
  return answerAsRateConverter<std::int16_t>(request, storage);
}

}  // namespace lumenfold
