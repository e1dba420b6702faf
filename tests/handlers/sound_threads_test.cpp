// Sound tracks, as they come out of the loudspeaker.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/loudspeaker.h>

#include "handlers/media_tools.h"
#include "support/temporary_folder.h"

using namespace lumenfold;
using platform::StereoFrame;

namespace {

constexpr int rate = 22050;
using Frames = std::vector<StereoFrame>;

/// Every frame differs from all others, and none is silent on either side.
Frames countedFrames(int count) {
  Frames frames;
  for (int i = 0; i < count; ++i)
    frames.push_back({std::int16_t(1 + i % 30000), std::int16_t(-1 - i / 30000 * 100 - i % 7)});
  return frames;
}

class SoundTrack : public testing::Test {
 protected:
  /// Samples of more than two bytes get low bytes that can't be heard.
  void addFrames(Media media, const Frames& frames, FourCharacterCode format = bigEndianSound,
                 int bytesEach = 2) {
    SoundDescription description = describeSound({.rate = rate});
    description.format = format;
    description.channelCount = 2;
    description.sampleSize = 8 * bytesEach;
    std::string bytes;
    for (const StereoFrame frame : frames)
      for (const std::int16_t value : {frame.left, frame.right}) {
        std::string sample =
            std::string{char(value >> 8), char(value), 'x', 'y'}.substr(0, bytesEach);
        if (format == "sowt"_4cc) std::ranges::reverse(sample);
        bytes += sample;
      }
    addSamples(media, description, bytes, 1, frames.size());
  }
  Track addSound(FourCharacterCode format = bigEndianSound, int bytesEach = 2) {
    const Track track = addTrack(movie, soundMediaType, rate, 0, 0,
                                 [&](Media media) { addFrames(media, sound, format, bytesEach); });
    MovieSetActive(movie, true);
    return track;
  }
  Frames play(FixedPoint speed, int milliseconds) {
    const platform::SoundListener listener;
    MovieSetRate(movie, speed);
    playFor(movie, milliseconds);
    EXPECT_EQ(MovieGetTrackIdleError(movie, nullptr), noError);
    MovieStop(movie);
    playFor(movie, 500);
    Frames heard = listener.heard();
    std::erase(heard, StereoFrame{0, 0});
    return heard;
  }
  /// A late start may drop the first frames.
  static testing::AssertionResult isAllOf(const Frames& heard, const Frames& wanted) {
    if (heard.size() > wanted.size() || heard.size() < wanted.size() - rate / 4)
      return testing::AssertionFailure() << heard.size() << " frames of " << wanted.size();
    const auto differs = std::mismatch(heard.rbegin(), heard.rend(), wanted.rbegin()).first;
    if (differs == heard.rend()) return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << "frame " << differs - heard.rbegin() << " from the end is " << differs->left << ", "
           << differs->right;
  }

  const platform::StoppedClock clock;
  MovieClientScope client;
  TemporaryFolder folder;
  FileMovie movie{folder.spec("sound.mov")};
  Frames sound = countedFrames(3 * rate);
};

TEST_F(SoundTrack, PlaysEverySampleOnceByItsOwnClock) {
  const Track track = addSound();
  InstanceReference clockOfChannel = 0;
  MediaHandlerGetClock(MediaGetHandler(TrackGetMedia(track)), &clockOfChannel);
  MoviePreroll(movie, 0, fixedOne);
  const platform::SoundListener listener;
  EXPECT_TRUE(isAllOf(play(fixedOne, 3600), sound));
  EXPECT_NE(clockOfChannel, 0);
  EXPECT_EQ(TimeBaseGetClock(MovieGetTimeBase(movie)), clockOfChannel);
  const Frames all = listener.heard();
  const auto first = std::ranges::find_if(all, [](StereoFrame frame) { return frame.left != 0; });
  EXPECT_EQ(std::find(first, all.end(), StereoFrame{})[-1], sound.back()) << "no gaps";
}

TEST_F(SoundTrack, PlaysBackwardWithLeftStillLeft) {
  const Track track = addSound();
  MovieSetTimeValue(movie, MovieGetDuration(movie));
  MovieSetRate(movie, -fixedOne);
  TaskMovies(movie, 0);
  EXPECT_EQ(sampleAt(track, 1500).size(), 4u);
  EXPECT_EQ(sampleAt(track, 1500)[1], char(sound[1500 * rate / 600].left))
      << "stored bytes, while they play reversed";
  EXPECT_TRUE(isAllOf(play(-fixedOne, 3600), {sound.rbegin(), sound.rend()}));
}

TEST_F(SoundTrack, TakesHalfTheTimeAtDoubleRate) {
  addSound();
  EXPECT_NEAR(play(2 * fixedOne, 2200).size(), sound.size() / 2, rate / 8);
}

TEST_F(SoundTrack, KeepsTheUpperBytesOfLongSamples) {
  sound.resize(rate);
  for (const auto& [format, bytesEach] : {std::pair("twos"_4cc, 3), {"sowt"_4cc, 4}}) {
    const Track track = addSound(format, bytesEach);
    MovieSetTimeValue(movie, 0);
    EXPECT_TRUE(isAllOf(play(fixedOne, 1600), sound));
    TrackDispose(track);
  }
}

TEST_F(SoundTrack, GoesOnAfterAGapOrInAnotherFormat) {
  const Frames part = countedFrames(rate);
  const Track track = addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
    addFrames(media, part);
    addFrames(media, part, "sowt"_4cc);
  });
  TrackInsertEmptySegment(track, 300, 300);
  MovieSetActive(movie, true);
  const Frames heard = play(fixedOne, 3100);
  EXPECT_NEAR(heard.size(), 2 * rate, rate / 2);
  EXPECT_EQ(std::ranges::count(heard, part.back()), 2);
}

TEST_F(SoundTrack, PlaysPacketsOnlyAsFarAsItsChunksReach) {
  constexpr int packets = 400, packetBytes = 68;
  SoundDescriptionVersion1 description = {describeSound({.rate = rate}), 64, packetBytes / 2,
                                          packetBytes, 2};
  description.size = sizeof description;
  description.format = imaSound;
  description.channelCount = 2;
  description.version = 1;
  for (const int statedBytes : {packetBytes, packetBytes / 2}) {  // the second is a lie
    description.bytesPerFrame = statedBytes;
    const Track track = addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
      addSamples(media, description, noiseBytes(packets * statedBytes), 1, packets * 64);
    });
    MovieSetActive(movie, true);
    MovieSetTimeValue(movie, 0);
    EXPECT_NEAR(play(fixedOne, 1800).size(), packets * 64 * statedBytes / packetBytes, rate / 8);
    TrackDispose(track);
  }
}

TEST_F(SoundTrack, Loops) {
  sound.resize(rate);
  addSound();
  setLooping(movie);
  EXPECT_EQ(std::ranges::count(play(fixedOne, 3300), sound[rate * 6 / 10]), 3);
}

TEST_F(SoundTrack, FollowsBalanceAndAnotherTracksGain) {
  const Track track = addSound();
  const InstanceReference handler = MediaGetHandler(TrackGetMedia(track));
  EXPECT_EQ(MediaHandlerSetBalance(handler, 129), parameterError);
  MediaHandlerSetBalance(handler, -128);
  addInput(track, gainInput, {bytesOfValue(std::int16_t{256}), bytesOfValue(std::int16_t{0}), "x"},
           600);
  const Frames heard = play(fixedOne, 3600);
  EXPECT_TRUE(std::ranges::all_of(heard, [](StereoFrame frame) { return frame.right == 0; }));
  EXPECT_NEAR(heard.size(), rate, rate / 2)
      << "faded after a second; a sample that is too short changes nothing";
}

}  // namespace
