// One pull of the mixer. The 8-bit sources are mixed first, stretch by stretch, since the limiter
// depends on how many play; then each 16-bit source is added to that. Nothing is allocated.
//
// Fetching runs the requests' routines, which may stop, restart, add or remove any source: the list
// is walked by index, and a source is looked at anew after every fetch.

#include <lumenfold/time_bases.h>

#include "frame/math/rescaling.h"
#include "sound/chain/mixer.h"

namespace lumenfold {

using State = MixerSource::State;

static constexpr int oneByte = 1, twoBytes = 2;

template <typename Sample>
static std::span<Sample> stereoFrames(std::vector<Sample>& room, std::int32_t first,
                                      std::int32_t count) {
  return std::span(room).subspan(2 * static_cast<std::size_t>(first),
                                 2 * static_cast<std::size_t>(count));
}

std::int32_t Mixer::nextBuffer(SoundBufferDescription** out) {
  pulling_ = true;
  passedThrough_ = nullptr;
  answer_.frameCount = 0;
  answer_.channelCount = 0;
  place_ = 0;
  if (clock_) stepClock();
  pulledBefore_ = true;

  mixBytes();
  if (format_.sampleSize == 16) mixWords();
  if (clock_ && !clockFollowsHardware_) padWithSilence();

  if (format_.flags & mixWithoutRateConversion && !sources_.empty()) {
    const MixerSource& first = *sources_.front();
    if (first.state == State::playing && first.current)
      answer_.sampleRate = first.current->sampleRate;
  }
  answer_.reserved = answer_.frameCount;
  pulling_ = false;
  *out = &answer_;
  return noError;
}

void Mixer::stepClock() {
  ScaledTime& now = pullHeardAt_;
  ClockGetTime(clock_, &now);
  now.value += rescale(static_cast<std::int64_t>(microsecondsAhead_), 1'000'000, now.scale);
  if (ownsClock_)
    SoundClockSync(clock_, pulledBefore_ ? format_.frameCount : 0, format_.sampleRate);
  constexpr std::int64_t rounding = 2;  // rather a frame too many than one that is heard twice
  pulledUntil_ = now.value + rescale((format_.frameCount + rounding) << 16,
                                     static_cast<TimeScale>(format_.sampleRate), now.scale);
  for (const auto& source : sources_) {
    if (source->state != State::scheduled) continue;
    reckonLeadIn(*source, now);
    source->nextState = State::playing;
  }
}

// ---- Fetching ----------------------------------------------------------------------------------

/// The request is over; its sender may hand in the next.
void Mixer::complete(MixerSource& source) {
  source.setState(State::idle);
  SourceBufferRequest* request = std::exchange(source.request, nullptr);
  if (!request) return;
  request->result = noError;
  const MixerSource* const before = std::exchange(completing_, &source);
  while (request->completion && request->completion(&request) &&
         setSourceBuffer(toWord(&source), request, 0) != noError) {
    source.request = nullptr;
  }
  completing_ = before;
  startHere(source);
}

/// What was scheduled during the pull doesn't wait for the next: there may be none if this one
/// stays empty.
void Mixer::startHere(MixerSource& source) {
  if (source.state != State::scheduled) return;
  ScaledTime now = pullHeardAt_;
  now.value +=
      rescale(std::int64_t{place_} << 16, static_cast<TimeScale>(format_.sampleRate), now.scale);
  reckonLeadIn(source, now);
  source.setState(State::playing);
}

bool Mixer::fetch(MixerSource& source) {
  while (source.state == State::playing && !source.hasFrames()) {
    SoundBufferDescription* answer = nullptr;
    source.current = nullptr;
    if (!source.head) {  // one of its stages is gone
      complete(source);
      continue;
    }
    if (SoundNextBuffer.callUnlocked(source.head, &answer) != noError || !answer) return false;
    if (source.state != State::playing) break;
    if (answer->frameCount <= 0) {
      complete(source);
      continue;
    }
    const auto skipped = std::min<std::int64_t>(source.framesToSkip, answer->frameCount);
    consume(*answer, static_cast<std::int32_t>(skipped));
    source.framesToSkip -= skipped;
    source.current = answer;
  }
  return source.hasFrames();
}

void Mixer::fetchAll() {
  for (const auto& source : sources_) source->state = source->nextState;
  for (std::size_t i = 0; i < sources_.size(); ++i) fetch(*sources_[i]);
}

// ---- Alarms ------------------------------------------------------------------------------------

/// How many frames a source takes of the mix from here on, at most, before something changes. While
/// an alarm is set it takes silence when it has no sound.
std::int32_t Mixer::stretchOf(const MixerSource& source, int sampleBytes, std::int32_t most) const {
  const bool sounds = source.hasFrames();
  if (!sounds && !source.hasAlarm()) return 0;
  const bool inBytes = sounds ? sampleBytesOf(*source.current) == oneByte
                              : format_.sampleSize == 8 || source.builtFor.sampleSize == 8;
  if (inBytes != (sampleBytes == oneByte)) return 0;
  if (sounds) most = std::min(most, source.current->frameCount);
  if (source.hasAlarm())
    most = static_cast<std::int32_t>(std::min<std::int64_t>(most, source.framesToAlarm));
  return most;
}

void Mixer::spend(MixerSource& source, std::int32_t frames) {
  if (source.hasFrames()) consume(*source.current, frames);
  if (source.hasAlarm()) source.framesToAlarm -= frames;
}

void Mixer::ringIfDue(MixerSource& source) {
  if (!source.hasAlarm() || source.framesToAlarm > 0) return;
  const SoundAlarm alarm = std::exchange(source.alarm, {});
  alarm.ring(alarm.owner);
  startHere(source);
}

// ---- Without mixing ----------------------------------------------------------------------------

MixerSource* Mixer::loneSource(int sampleBytes) const {
  MixerSource* found = nullptr;
  for (const auto& source : sources_) {
    if (source->hasAlarm()) return nullptr;
    if (!source->hasFramesOf(sampleBytes)) continue;
    if (found) return nullptr;
    found = source.get();
  }
  return found;
}

/// Answers a lone source's own samples, if they are what mixing would make.
bool Mixer::passThrough(int sampleBytes) {
  MixerSource* source = loneSource(sampleBytes);
  if (!source || !source->current->buffer || source->volumes != mixing::Volumes{}) return false;
  SoundBufferDescription& sound = *source->current;
  const bool anyLength = sampleBytes == twoBytes && format_.flags & mixInAnyLengths;
  const bool channelsFit = sampleBytes == oneByte ? channelsOf(sound) <= channelsOf(format_)
                                                  : channelsOf(sound) == channelsOf(format_);
  if (!channelsFit || (!anyLength && sound.frameCount < format_.frameCount)) return false;
  answer_.buffer = sound.buffer;
  answer_.channelCount = sound.channelCount;
  answer_.frameCount = std::min(sound.frameCount, format_.frameCount);
  consume(sound, answer_.frameCount);
  passedThrough_ = source;
  return true;
}

// ---- Mixing ------------------------------------------------------------------------------------

/// The mix is mono unless something makes its sides differ.
void Mixer::mixBytes() {
  answer_.buffer = bytes_.data();
  bool sidesDiffer = false;
  while (place_ < format_.frameCount) {
    fetchAll();
    if (place_ == 0 && format_.sampleSize == 8 && passThrough(oneByte)) return;
    std::int32_t frames = 0;
    for (const auto& source : sources_)
      if (const auto own =
              stretchOf(*source, oneByte, frames ? frames : format_.frameCount - place_))
        frames = own;
    if (frames == 0) break;
    byteSources_.clear();
    for (const int channels : {1, 2}) {
      for (const auto& source : sources_) {
        if (!source->hasFramesOf(oneByte) || channelsOf(*source->current) != channels) continue;
        if (!source->current->buffer) continue;
        byteSources_.push_back({samplesOf(*source->current), channels, &source->tables});
        sidesDiffer |= channels == 2 || source->volumes.left != source->volumes.right;
      }
    }
    mixing::mixBytes(byteSources_, stereoFrames(bytes_, place_, frames));
    for (const auto& source : sources_)
      if (stretchOf(*source, oneByte, frames) > 0) spend(*source, frames);
    place_ += frames;
    for (std::size_t i = 0; i < sources_.size(); ++i) ringIfDue(*sources_[i]);
  }
  if (place_ == 0) return;
  answer_.frameCount = place_;
  answer_.channelCount = sidesDiffer && channelsOf(format_) == 2 ? 2 : 1;
  if (answer_.channelCount == 1) mixing::foldToMono(stereoFrames(bytes_, 0, place_));
}

void Mixer::mixWords() {
  std::int32_t mixed = answer_.frameCount;
  if (mixed == 0 && passThrough(twoBytes)) return;
  mixing::widenBytes(bytes_.data(), answer_.channelCount, stereoFrames(sums_, 0, mixed));
  std::fill(sums_.begin() + 2 * mixed, sums_.end(), 0);
  for (std::size_t i = 0; i < sources_.size(); ++i) {
    MixerSource& source = *sources_[i];
    if (stretchOf(source, twoBytes, 1) == 0) continue;
    for (place_ = 0; place_ < format_.frameCount;) {
      fetch(source);
      const std::int32_t frames = stretchOf(source, twoBytes, format_.frameCount - place_);
      if (frames == 0) break;
      if (source.hasFrames() && source.current->buffer)
        mixing::addWords(source.current->buffer, channelsOf(*source.current), source.volumes,
                         stereoFrames(sums_, place_, frames));
      spend(source, frames);
      place_ += frames;
      ringIfDue(source);
    }
    mixed = std::max(mixed, place_);
  }
  mixing::clampSums(stereoFrames(sums_, 0, mixed), channelsOf(format_), words_.data());
  answer_.buffer = words_.data();
  answer_.channelCount = format_.channelCount;
  answer_.frameCount = mixed;
}

/// A clock that counts pulls needs them whole.
void Mixer::padWithSilence() {
  if (answer_.frameCount == format_.frameCount) return;
  if (answer_.channelCount == 0) answer_.channelCount = format_.channelCount;
  const bool inBytes = format_.sampleSize == 8;
  auto* room = inBytes ? bytes_.data() : reinterpret_cast<std::uint8_t*>(words_.data());
  const int frameBytes = frameBytesOf(answer_), filled = answer_.frameCount * frameBytes;
  if (passedThrough_) std::copy_n(samplesOf(answer_), filled, room);
  std::fill(room + filled, room + format_.frameCount * frameBytes, inBytes ? silentByte : 0);
  passedThrough_ = nullptr;
  answer_.buffer = room;
  answer_.frameCount = format_.frameCount;
}

}  // namespace lumenfold
