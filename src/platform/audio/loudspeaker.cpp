/*
 * Plays the frames queued in voices and records them for listeners. While the host's sound card
 * keeps asking, playForHost pulls the frames, resamples and mixes them. Otherwise, and on a
 * stopped clock, catchUp plays as many as the clock says are due. Both ways lead through
 * playFrame, which applies the volume and hands each frame to the listeners. One mutex guards all
 * of it, and a change to a voice is preceded by catchUp, so that it doesn't affect time already
 * gone by.
 */
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/loudspeaker.h>

#include <algorithm>
#include <cmath>
#include <fstream>

#include "platform/audio/voice.h"
#include "platform/host/sound.h"

namespace lumenfold::platform {
namespace {

constexpr std::uint64_t second = 1'000'000;

/// A card that hasn't asked for sound for so long stands still: it is suspended, or its server
/// hangs.
constexpr std::uint64_t longestHostPause = second / 4;

// 8-bit samples are unsigned with silence at 0x80, which becomes 0; 0xFF becomes 0x7F00. 16-bit
// ones come low byte first.
std::int16_t sampleAt(const std::uint8_t* bytes, int bits) {
  return static_cast<std::int16_t>(bits == 8 ? (bytes[0] ^ 0x80) << 8 : bytes[1] << 8 | bytes[0]);
}

// Volume 32768 makes 500 of 1000. Even the highest 16-bit factor falls just short of 1 here, so
// full volume leaves the sample alone.
std::int16_t atVolume(std::int16_t sample, std::uint16_t volume) {
  return volume == Voice::fullVolume ? sample : static_cast<std::int16_t>(sample * volume >> 16);
}

std::int16_t limited(long sample) {
  return static_cast<std::int16_t>(std::clamp<long>(sample, -32768, 32767));
}

/// The Catmull-Rom curve between b and c.
float between(float a, float b, float c, float d, float t) {
  return b + t / 2 * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
}

}  // namespace

struct Loudspeaker {
  std::mutex mutex;
  std::condition_variable fed;
  std::vector<Voice*> voices;
  std::vector<SoundListener*> listeners;
  std::uint64_t stretchCount = 0;
  std::vector<float> hostMix;
  std::uint64_t hostPauseEnds = 0;  // by then the host's card asks for sound again, if it plays

  /// On a stopped clock time is make-believe, which no sound card could follow.
  bool hostPlays() const { return !clockIsStopped() && clockMicroseconds() < hostPauseEnds; }

  void catchUp() {
    for (Voice* voice : voices) voice->catchUp();
  }

  // For 1024 frames at 48000, a voice at 24000 needs 512. Exactly 512 still counts as short, since
  // a fraction left in place_ can take one more. A dry voice isn't waited for, or it would hold up
  // the card each time.
  bool aVoiceIsShortOf(std::size_t hostFrames, std::uint32_t hostRate) const {
    return std::any_of(voices.begin(), voices.end(), [=](const Voice* voice) {
      return voice->playing_ && !voice->dry_ &&
             voice->queue_.size() <= hostFrames * voice->format_.nSamplesPerSec / hostRate;
    });
  }

  /// A sound card that fills its own queue asks several times in a row, faster than a small ring
  /// is fed. It has a buffer in hand then, so most of that time may go into waiting for the feeder.
  void playForHost(std::span<StereoFrame> out, std::uint32_t hostRate) {
    std::unique_lock lock(mutex);
    // Before hostPauseEnds moves on: from then on catchUp does nothing, and frames due by the
    // clock until now would be left out.
    catchUp();
    hostPauseEnds = clockMicroseconds() + longestHostPause;
    // 480 frames at 48000 last 10 ms, so the wait is at most 7.5 ms. It gives up the mutex, which
    // lets append in.
    const std::chrono::microseconds patience(out.size() * second / hostRate * 3 / 4);
    fed.wait_for(lock, patience, [&] { return !aVoiceIsShortOf(out.size(), hostRate); });
    hostMix.assign(2 * out.size(), 0);
    for (Voice* voice : voices)
      if (voice->playing_ && hostPlays()) voice->addForHost(hostMix, hostRate);
    for (std::size_t i = 0; i < out.size(); ++i)
      out[i] = {limited(std::lrint(hostMix[2 * i])), limited(std::lrint(hostMix[2 * i + 1]))};
  }
};

static Loudspeaker loudspeaker;

static void openHostCard() {
  static std::once_flag once;
  // Leaves the flag unused, so that a voice made once the clock runs can still open the card.
  if (clockIsStopped()) return;
  std::call_once(once, host::openSound, [](std::span<StereoFrame> out, std::uint32_t rate) {
    loudspeaker.playForHost(out, rate);
  });
}

// ---- Voices ------------------------------------------------------------------------------------

Voice::Voice(const WAVEFORMATEX& format) : format_(format) {
  // Outside the lock, because the card's callback takes the same mutex.
  openHostCard();
  const std::lock_guard lock(loudspeaker.mutex);
  loudspeaker.voices.push_back(this);
}

Voice::~Voice() {
  const std::lock_guard lock(loudspeaker.mutex);
  catchUp();
  std::erase(loudspeaker.voices, this);
}

void Voice::append(std::span<const std::uint8_t> samples) {
  const std::lock_guard lock(loudspeaker.mutex);
  // If the queue ran out earlier, this marks the voice dry. The new samples then begin a stretch
  // of their own now, instead of being played at once as overdue.
  catchUp();
  // 2 bytes for 16-bit stereo, 1 for 8-bit. For mono it is 0, and both sides get the same sample.
  const int bits = format_.wBitsPerSample, toRight = (format_.nChannels - 1) * bits / 8;
  for (; samples.size() >= format_.nBlockAlign; samples = samples.subspan(format_.nBlockAlign))
    queue_.push_back({sampleAt(samples.data(), bits), sampleAt(samples.data() + toRight, bits)});
  catchUp();
  loudspeaker.fed.notify_all();
}

void Voice::play() {
  const std::lock_guard lock(loudspeaker.mutex);
  // Set first, as catchUp passes over a voice that isn't playing.
  playing_ = true;
  catchUp();
}

void Voice::pause() {
  const std::lock_guard lock(loudspeaker.mutex);
  catchUp();
  playing_ = false;
  // Makes the next play begin a new stretch, so the pause is not counted as time played.
  dry_ = true;
}

void Voice::dropQueued() {
  const std::lock_guard lock(loudspeaker.mutex);
  catchUp();
  // Keeps framesAppended from going back, so a frame number taken from it earlier is still
  // reached.
  played_ += queue_.size();
  queue_.clear();
  dry_ = true;
}

void Voice::setVolume(std::uint16_t left, std::uint16_t right) {
  const std::lock_guard lock(loudspeaker.mutex);
  catchUp();
  leftVolume_ = left;
  rightVolume_ = right;
}

std::uint64_t Voice::framesAppended() const {
  const std::lock_guard lock(loudspeaker.mutex);
  // Needs no catchUp: playing moves a frame from one count to the other.
  return played_ + queue_.size();
}

std::uint64_t Voice::framesPlayed() {
  const std::lock_guard lock(loudspeaker.mutex);
  catchUp();
  return played_;
}

std::uint32_t Voice::millisecondsUntilPlayed(std::uint64_t frames) {
  const std::lock_guard lock(loudspeaker.mutex);
  catchUp();
  if (frames <= played_) return 0;
  if (!playing_) return WakeEvent::untilSignalled;
  const std::uint64_t rate = format_.nSamplesPerSec;
  // At least 1, because 0 means already played: 10 frames at 22050 would be cut to 0.
  return static_cast<std::uint32_t>(std::max<std::uint64_t>(1, (frames - played_) * 1000 / rate));
}

// A stretch is played without a gap. Frames due are counted from its start, so rounding doesn't
// add up from call to call.
void Voice::beginStretch() {
  dry_ = false;
  stretch_ = ++loudspeaker.stretchCount;
  stretchStart_ = clockMicroseconds();
  playedBeforeStretch_ = played_;
}

void Voice::catchUp() {
  if (!playing_ || loudspeaker.hostPlays() || (dry_ && queue_.empty())) return;
  if (dry_) beginStretch();
  // addForHost sets the start to the end of the buffer it has filled, which may still lie ahead.
  const std::uint64_t elapsed = std::max(clockMicroseconds(), stretchStart_) - stretchStart_;
  const std::uint64_t due = playedBeforeStretch_ + elapsed * format_.nSamplesPerSec / second;
  while (played_ < due && !queue_.empty()) playFrame();
  // An empty queue alone isn't dry: samples that come before the next frame is due carry on the
  // same stretch.
  dry_ = played_ < due;
}

// The queue must not be empty. A listener that hasn't met this stretch yet gets a new sound, which
// starts at this frame's own time, even in the middle of the stretch.
StereoFrame Voice::playFrame() {
  const StereoFrame frame = {atVolume(queue_.front().left, leftVolume_),
                             atVolume(queue_.front().right, rightVolume_)};
  const std::uint32_t rate = format_.nSamplesPerSec;
  for (SoundListener* listener : loudspeaker.listeners) {
    std::size_t index = listener->stretches_.size();
    while (index > 0 && listener->stretches_[index - 1] != stretch_) --index;
    if (index == 0) {
      const std::uint64_t now = stretchStart_ + (played_ - playedBeforeStretch_) * second / rate;
      listener->sounds_.push_back({now, rate, {}});
      listener->stretches_.push_back(stretch_);
      index = listener->sounds_.size();
    }
    listener->sounds_[index - 1].frames.push_back(frame);
  }
  queue_.pop_front();
  ++played_;
  return frame;
}

void Voice::addForHost(std::span<float> interleaved, std::uint32_t hostRate) {
  if (dry_ && !queue_.empty()) beginStretch();
  const double step = static_cast<double>(format_.nSamplesPerSec) / hostRate;
  // References into recent_, so they follow when the loop below shifts it. At 22050 for a host at
  // 44100 the step is 0.5, and each frame serves two outputs.
  const auto& [a, b, c, d] = recent_;
  for (std::size_t i = 0; i < interleaved.size(); i += 2) {
    for (place_ += step; place_ >= 1; place_ -= 1) {
      dry_ = queue_.empty();
      recent_ = {b, c, d, dry_ ? StereoFrame{} : playFrame()};
    }
    const auto t = static_cast<float>(place_);
    interleaved[i] += between(a.left, b.left, c.left, d.left, t);
    interleaved[i + 1] += between(a.right, b.right, c.right, d.right, t);
  }
  // The clock takes over here if the card stands still.
  stretchStart_ = clockMicroseconds() + interleaved.size() / 2 * second / hostRate;
  playedBeforeStretch_ = played_;
}

// ---- Listeners ---------------------------------------------------------------------------------

SoundListener::SoundListener() : start_(clockMicroseconds()) {
  const std::lock_guard lock(loudspeaker.mutex);
  // Plays what is due before the listener joins, so that it doesn't hear sound from before its
  // time.
  loudspeaker.catchUp();
  loudspeaker.listeners.push_back(this);
}

SoundListener::~SoundListener() {
  const std::lock_guard lock(loudspeaker.mutex);
  std::erase(loudspeaker.listeners, this);
}

std::vector<PlayedSound> SoundListener::sounds() const {
  const std::lock_guard lock(loudspeaker.mutex);
  loudspeaker.catchUp();
  std::vector<PlayedSound> sounds = sounds_;
  std::stable_sort(sounds.begin(), sounds.end(),
                   [](const PlayedSound& a, const PlayedSound& b) { return a.start < b.start; });
  return sounds;
}

std::vector<StereoFrame> SoundListener::heard(std::uint32_t rate) const {
  std::vector<StereoFrame> all;
  for (const PlayedSound& sound : sounds()) {
    // A sound half a second after the start begins at index 500 for rate 1000. One that began
    // earlier goes to 0.
    const std::size_t first = (std::max(sound.start, start_) - start_) * rate / second;
    const std::size_t count = sound.frames.size() * rate / sound.rate;
    all.resize(std::max(all.size(), first + count));
    for (std::size_t i = 0; i < count; ++i) {
      const StereoFrame frame = sound.frames[i * sound.rate / rate];
      StereoFrame& sum = all[first + i];
      sum = {limited(sum.left + frame.left), limited(sum.right + frame.right)};
    }
  }
  return all;
}

bool SoundListener::save(const std::string& path, std::uint32_t rate) const {
  const std::vector<StereoFrame> frames = heard(rate);
  const auto dataBytes = static_cast<std::uint32_t>(frames.size() * sizeof(StereoFrame));
  std::ofstream file(path, std::ios::binary);
  const auto put = [&file](auto number) {
    // Low byte first, and as many bytes as the type has: the types of the numbers below make the
    // layout of the header.
    for (std::size_t i = 0; i < sizeof number; ++i) file.put(static_cast<char>(number >> 8 * i));
  };
  // What follows the RIFF size up to the samples: 4 for WAVE, 8 + 16 for the format and 8 for the
  // data's heading.
  constexpr std::uint32_t formatBytes = 16, bytesBeforeData = 36;
  constexpr std::uint16_t channels = 2, frameBytes = sizeof(StereoFrame), bits = 16;
  file << "RIFF", put(bytesBeforeData + dataBytes);
  file << "WAVEfmt ", put(formatBytes);
  put(WAVE_FORMAT_PCM), put(channels), put(rate), put(rate * frameBytes), put(frameBytes),
      put(bits);
  file << "data", put(dataBytes);
  for (const StereoFrame& frame : frames) put(frame.left), put(frame.right);
  // Flushed first, so that a write that fails late is reported too.
  return file.flush().good();
}

}  // namespace lumenfold::platform
