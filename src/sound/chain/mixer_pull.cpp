// One pull of the mixer, stretch by stretch. A stretch ends where something changes, so that
// whatever starts there, also another source, is heard from that very place on. Nothing is
// allocated.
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
  if (clock_) stepClock();
  pulledBefore_ = true;

  mix();
  if (clock_ && !clockFollowsHardware_) padWithSilence();

  if (format_.flags & mixWithoutRateConversion && !sources_.empty()) {
    const MixerSource& first = *sources_.front();
    if (first.state == State::playing && first.current)
      answer_.sampleRate = first.current->sampleRate;
  }
  answer_.reserved = answer_.frameCount;
  pulledFrames_ += answer_.frameCount;
  place_ = 0;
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

/// The end of one sound may start others, also those that have had their turn.
void Mixer::fetchAll() {
  do {
    startsMore_ = false;
    for (const auto& source : sources_) source->state = source->nextState;
    for (std::size_t i = 0; i < sources_.size(); ++i) fetch(*sources_[i]);
  } while (startsMore_);
}

// ---- Alarms ------------------------------------------------------------------------------------

/// How many frames can be mixed from here on before something changes; 0 when nothing plays. While
/// an alarm is set, its source takes silence when it has no sound.
std::int32_t Mixer::nextStretch() const {
  std::int64_t frames = format_.frameCount - place_;
  bool anyPlays = false;
  for (const auto& source : sources_) {
    if (source->hasFrames()) frames = std::min<std::int64_t>(frames, source->current->frameCount);
    if (source->hasAlarm()) frames = std::min(frames, source->framesToAlarm);
    anyPlays |= source->hasFrames() || source->hasAlarm();
  }
  return anyPlays ? static_cast<std::int32_t>(frames) : 0;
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

MixerSource* Mixer::loneSource() const {
  MixerSource* found = nullptr;
  for (const auto& source : sources_) {
    if (source->hasAlarm()) return nullptr;
    if (!source->hasFrames()) continue;
    if (found) return nullptr;
    found = source.get();
  }
  return found;
}

/// Answers a lone source's own samples, if they are what mixing would make.
bool Mixer::passThrough() {
  MixerSource* source = loneSource();
  if (!source || !source->current->buffer || source->volumes != mixing::Volumes{}) return false;
  SoundBufferDescription& sound = *source->current;
  const bool inBytes = format_.sampleSize == 8;
  if (sampleBytesOf(sound) != (inBytes ? oneByte : twoBytes)) return false;
  const bool anyLength = !inBytes && format_.flags & mixInAnyLengths;
  const bool channelsFit =
      inBytes ? channelsOf(sound) <= channelsOf(format_) : channelsOf(sound) == channelsOf(format_);
  if (!channelsFit || (!anyLength && sound.frameCount < format_.frameCount)) return false;
  answer_.buffer = sound.buffer;
  answer_.channelCount = sound.channelCount;
  answer_.frameCount = std::min(sound.frameCount, format_.frameCount);
  consume(sound, answer_.frameCount);
  passedThrough_ = source;
  return true;
}

// ---- Mixing ------------------------------------------------------------------------------------

void Mixer::mix() {
  const bool inBytes = format_.sampleSize == 8;
  sidesDiffer_ = false;
  while (place_ < format_.frameCount) {
    fetchAll();
    if (place_ == 0 && passThrough()) return;
    const std::int32_t frames = nextStretch();
    if (frames == 0) break;
    if (inBytes)
      mixBytes(stereoFrames(bytes_, place_, frames));
    else
      mixWords(frames);
    for (const auto& source : sources_) spend(*source, frames);
    place_ += frames;
    for (std::size_t i = 0; i < sources_.size(); ++i) ringIfDue(*sources_[i]);
  }
  answer_.frameCount = place_;
  if (!inBytes) {
    mixing::clampSums(stereoFrames(sums_, 0, place_), channelsOf(format_), words_.data());
    answer_.buffer = words_.data();
    answer_.channelCount = format_.channelCount;
    return;
  }
  answer_.buffer = bytes_.data();
  if (place_ == 0) return;
  answer_.channelCount = sidesDiffer_ && channelsOf(format_) == 2 ? 2 : 1;
  if (answer_.channelCount == 1) mixing::foldToMono(stereoFrames(bytes_, 0, place_));
}

/// The mix is mono unless something makes its sides differ. False when no source has bytes.
bool Mixer::mixBytes(std::span<std::uint8_t> stereo) {
  byteSources_.clear();
  for (const int channels : {1, 2}) {
    for (const auto& source : sources_) {
      if (!source->hasFramesOf(oneByte) || channelsOf(*source->current) != channels) continue;
      if (!source->current->buffer) continue;
      byteSources_.push_back({samplesOf(*source->current), channels, &source->tables});
      sidesDiffer_ |= channels == 2 || source->volumes.left != source->volumes.right;
    }
  }
  const bool any = !byteSources_.empty();
  mixing::mixBytes(byteSources_, stereo);
  return any;
}

/// The 8-bit sources go through their limiter first, and are widened.
void Mixer::mixWords(std::int32_t frames) {
  const auto sums = stereoFrames(sums_, place_, frames);
  const auto bytes = stereoFrames(bytes_, place_, frames);
  if (mixBytes(bytes)) {
    if (channelsOf(format_) == 1) mixing::foldToMono(bytes);
    mixing::widenBytes(bytes.data(), channelsOf(format_), sums);
  } else {
    std::fill(sums.begin(), sums.end(), 0);
  }
  for (const auto& source : sources_)
    if (source->hasFramesOf(twoBytes) && source->current->buffer)
      mixing::addWords(source->current->buffer, channelsOf(*source->current), source->volumes,
                       sums);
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
