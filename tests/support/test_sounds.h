// Sounds to play and to convert, and ways to look at what was heard:
//
//   const platform::StoppedClock stopped;
//   const platform::SoundListener listener;
//   ...play, and platform::letTimePass...
//   EXPECT_NEAR(pitchOf(audible(listener.heard())), 440, 0.5);
#pragma once

#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/loudspeaker.h>
#include <lumenfold/sound_channels.h>
#include <lumenfold/sound_output.h>

#include <cmath>
#include <numbers>
#include <ostream>
#include <random>
#include <span>
#include <vector>

namespace lumenfold {

using SoundBytes = std::vector<std::uint8_t>;
using SoundSamples = std::vector<std::int16_t>;
using SoundFrames = std::vector<platform::StereoFrame>;

/// Mono, at half of full scale.
inline SoundSamples sineTone(double hertz, double rate, std::size_t frames) {
  SoundSamples tone(frames);
  for (std::size_t i = 0; i < frames; ++i)
    tone[i] = static_cast<std::int16_t>(
        std::lrint(16384 * std::sin(2 * std::numbers::pi * hertz * static_cast<double>(i) / rate)));
  return tone;
}

/// No sample is 0, so that silence around it can be told from it.
inline SoundSamples soundNoise(std::size_t count, unsigned seed = 1) {
  std::mt19937 random(seed);
  SoundSamples noise(count);
  for (std::int16_t& sample : noise)
    while (sample == 0) sample = static_cast<std::int16_t>(random());
  return noise;
}

/// The same bytes as other elements.
template <typename To, typename From>
std::vector<To> reinterpreted(const std::vector<From>& from) {
  std::vector<To> to(from.size() * sizeof(From) / sizeof(To));
  if (!to.empty()) std::memcpy(to.data(), from.data(), to.size() * sizeof(To));
  return to;
}

/// One behind the other.
template <typename T>
std::vector<T> operator+(std::vector<T> first, const std::vector<T>& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

/// A header for samples that stay the caller's: 8-bit offset binary, or 16-bit.
template <typename Sample>
AddressedSoundHeader soundHeaderFor(const std::vector<Sample>& samples, std::uint32_t channels,
                                    SampleRate rate = sampleRateOf(22050)) {
  AddressedSoundHeader sound = {{}, samples.data()};
  sound.header.samplePointer = samplesAtAddress;
  sound.header.channelCount = channels;
  sound.header.sampleRate = rate;
  sound.header.encoding = extendedSoundEncoding;
  sound.header.baseNote = 60;
  sound.header.frameCount = static_cast<std::uint32_t>(samples.size() / channels);
  sound.header.extendedSampleSize = 8 * sizeof(Sample);
  return sound;
}

inline ComponentReference soundDevice(FourCharacterCode subtype) {
  const ComponentDescription wanted = {soundOutputType, subtype};
  return FindNextMatchingComponent(0, &wanted);
}

inline std::size_t silentFramesBefore(const SoundFrames& frames) {
  return static_cast<std::size_t>(
      std::find_if(frames.begin(), frames.end(),
                   [](platform::StereoFrame frame) { return frame.left || frame.right; }) -
      frames.begin());
}

/// Without the silence before and behind.
inline SoundFrames audible(SoundFrames frames) {
  while (!frames.empty() && frames.back() == platform::StereoFrame{}) frames.pop_back();
  frames.erase(frames.begin(),
               frames.begin() + static_cast<std::ptrdiff_t>(silentFramesBefore(frames)));
  return frames;
}

/// Of the left side in hertz, from the times at which it rises through 0.
inline double pitchOf(std::span<const platform::StereoFrame> frames, double rate = 22050) {
  std::vector<double> rises;
  for (std::size_t i = 1; i < frames.size(); ++i)
    if (const double before = frames[i - 1].left, after = frames[i].left; before < 0 && after >= 0)
      rises.push_back(static_cast<double>(i) - after / (after - before));
  if (rises.size() < 2) return 0;
  return static_cast<double>(rises.size() - 1) * rate / (rises.back() - rises.front());
}

/// In decibels, over as many samples as both have.
inline double signalToNoise(std::span<const std::int16_t> wanted,
                            std::span<const std::int16_t> got) {
  double signal = 0, noise = 0;
  for (std::size_t i = 0; i < std::min(wanted.size(), got.size()); ++i) {
    signal += std::pow(wanted[i], 2);
    noise += std::pow(wanted[i] - got[i], 2);
  }
  return 10 * std::log10(signal / noise);
}

namespace platform {
inline std::ostream& operator<<(std::ostream& out, StereoFrame frame) {
  return out << frame.left << '/' << frame.right;
}
}  // namespace platform

}  // namespace lumenfold
