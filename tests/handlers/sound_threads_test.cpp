// Sound tracks, as they come out of the loudspeaker.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/loudspeaker.h>

#include "handlers/media_tools.h"
#include "support/plain_sound.h"
#include "support/stand_ins.h"
#include "support/stored_atoms.h"
#include "support/temporary_folder.h"
#include "support/test_sounds.h"

using namespace lumenfold;
using platform::StereoFrame;

namespace {

// Frames per second of nearly all tracks here. Movie time mostly runs in 600ths of a second, so
// one unit is 36.75 frames and a time seldom falls on a whole frame.
constexpr int rate = 22050;
using Frames = std::vector<StereoFrame>;

/// Every frame differs from all others, and none is silent on either side.
Frames countedFrames(int count) {
  // The left side counts from 1 to 30000 and starts again; the right side tells the rounds apart.
  // Frame 0 is {1, -1}, frame 30000 is {1, -106}. A test that reads the left side as a time
  // therefore has to stay within one round, about 1.36 seconds at the usual rate.
  Frames frames;
  for (int i = 0; i < count; ++i)
    frames.push_back({std::int16_t(1 + i % 30000), std::int16_t(-1 - i / 30000 * 100 - i % 7)});
  return frames;
}

// Fixture with a movie in a temporary file. A test changes `sound` if it needs to, stores it with
// addSound, lets it be heard through play or a listener of its own, and judges the captured frames
// with countOn or isAllOf.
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
        // Upper byte first, then filler: 0x1234 in four bytes becomes 12 34 'x' 'y', and reversed
        // for "sowt" it is 'y' 'x' 34 12. Both letters are below 0x80, so cutting them off and
        // rounding give the same 16 bits.
        std::string sample =
            std::string{char(value >> 8), char(value), 'x', 'y'}.substr(0, bytesEach);
        if (format == "sowt"_4cc) std::ranges::reverse(sample);
        bytes += sample;
      }
    // A frame lasts one unit of the media's time scale, which is why the media of these tracks are
    // made with a scale of `rate`.
    addSamples(media, description, bytes, 1, frames.size());
  }
  // Stores `sound` as it is at the time of the call; changing the member later doesn't touch the
  // track.
  Track addSound(FourCharacterCode format = bigEndianSound, int bytesEach = 2) {
    const Track track = addTrack(movie, soundMediaType, rate, 0, 0,
                                 [&](Media media) { addFrames(media, sound, format, bytesEach); });
    MovieSetActive(movie, true);
    return track;
  }
  // Plays from wherever the movie stands, so a test that plays twice must set the time in between.
  // Silent frames are taken out of the result; a test that looks for holes needs its own listener.
  Frames play(FixedPoint speed, int milliseconds) {
    const platform::SoundListener listener;
    MovieSetRate(movie, speed);
    playFor(movie, milliseconds);
    // Asked before the stop, while the error still belongs to this playing.
    EXPECT_EQ(MovieGetTrackIdleError(movie, nullptr), noError);
    MovieStop(movie);
    // Sound already handed to the device may still come out after the stop. The listener has to
    // stay until then, or the end would be missing and would leak into the next recording.
    playFor(movie, 500);
    Frames heard = listener.heard();
    std::erase(heard, StereoFrame{0, 0});
    return heard;
  }
  /// None is heard twice, and hardly one is missing. There may be silence between them.
  static testing::AssertionResult countOn(Frames heard) {
    std::erase(heard, StereoFrame{0, 0});
    // Without a lower limit, a recording of nothing would pass, as it holds no wrong pair.
    if (heard.size() < rate / 4) return testing::AssertionFailure() << heard.size() << " frames";
    // The left side must rise by one to five from frame to frame, so up to four frames may be lost
    // at one place. A repeated frame fails. The count falls back after 30000 frames, so longer
    // recordings can't be judged this way.
    const auto jump = std::ranges::adjacent_find(heard, [](StereoFrame a, StereoFrame b) {
      return b.left <= a.left || b.left > a.left + 5;
    });
    if (jump == heard.end()) return testing::AssertionSuccess();
    return testing::AssertionFailure() << jump[0].left << ", then " << jump[1].left;
  }
  /// A late start may drop the first frames.
  static testing::AssertionResult isAllOf(const Frames& heard, const Frames& wanted) {
    // `wanted` must hold at least a quarter of a second, since the unsigned subtraction would wrap
    // otherwise. The first condition also keeps the comparison below from running past the front
    // of `wanted`.
    if (heard.size() > wanted.size() || heard.size() < wanted.size() - rate / 4)
      return testing::AssertionFailure() << heard.size() << " frames of " << wanted.size();
    // Compared from the end, because frames may be missing at the front and would shift everything
    // there.
    const auto differs = std::mismatch(heard.rbegin(), heard.rend(), wanted.rbegin()).first;
    if (differs == heard.rend()) return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << "frame " << differs - heard.rbegin() << " from the end is " << differs->left << ", "
           << differs->right;
  }

  // The order of these members matters: the movie needs the folder for its file, and members are
  // destroyed in reverse, so the movie goes first and the clock last.
  const platform::StoppedClock clock;
  MovieClientScope client;
  TemporaryFolder folder;
  FileMovie movie{folder.spec("sound.mov")};
  Frames sound = countedFrames(3 * rate);
};

// The movie must run on the clock that the sound's media handler offers; otherwise sound and movie
// time could drift apart.
TEST_F(SoundTrack, PlaysEverySampleOnceByItsOwnClock) {
  const Track track = addSound();
  InstanceReference clockOfChannel = 0;
  MediaHandlerGetClock(MediaGetHandler(TrackGetMedia(track)), &clockOfChannel);
  MoviePreroll(movie, 0, fixedOne);
  // Hears the same as the listener inside play, but keeps the silence that play removes.
  const platform::SoundListener listener;
  EXPECT_TRUE(isAllOf(play(fixedOne, 3600), sound));
  EXPECT_NE(clockOfChannel, 0);
  EXPECT_EQ(TimeBaseGetClock(MovieGetTimeBase(movie)), clockOfChannel);
  const Frames all = listener.heard();
  const auto first = std::ranges::find_if(all, [](StereoFrame frame) { return frame.left != 0; });
  // Looks for the first silent frame after the beginning and takes the one before it. A hole in
  // the middle would yield an earlier frame than the last of `sound`. This works because no
  // counted frame is silent.
  EXPECT_EQ(std::find(first, all.end(), StereoFrame{})[-1], sound.back()) << "no gaps";
}

TEST_F(SoundTrack, PlaysBackwardWithLeftStillLeft) {
  const Track track = addSound();
  MovieSetTimeValue(movie, MovieGetDuration(movie));
  // The movie must already run backward when the samples are asked for below, to show that
  // reversing for playback doesn't change what is handed out as stored data.
  MovieSetRate(movie, -fixedOne);
  TaskMovies(movie, 0);
  EXPECT_EQ(sampleAt(track, 1500).size(), 4u);
  // Time 1500 is 2.5 seconds, thus frame 55125, whose left side is 25126 or 0x6226. Stored with
  // the upper byte first, byte 1 is 0x26.
  EXPECT_EQ(sampleAt(track, 1500)[1], char(sound[1500 * rate / 600].left))
      << "stored bytes, while they play reversed";
  // The order of the frames is reversed, not the sides within each frame.
  EXPECT_TRUE(isAllOf(play(-fixedOne, 3600), {sound.rbegin(), sound.rend()}));
}

TEST_F(SoundTrack, PlaysBackwardFromAnEndThatWasRoundedUp) {
  const Track track = addSound();
  for (int cut = 0; cut < 10; ++cut) {
    // Seven units are 257.25 frames, so the cuts leave a track whose end doesn't fall on a whole
    // frame. Starting backward from there must still find sound.
    TrackDeleteSegment(track, 20 + 60 * cut, 7);
    MovieSetTimeValue(movie, MovieGetDuration(movie));
    EXPECT_GT(play(-fixedOne, 500).size(), rate / 3) << cut;
  }
}

TEST_F(SoundTrack, TakesHalfTheTimeAtDoubleRate) {
  addSound();
  // Three seconds pass in one and a half, which leaves about 33075 of the 66150 frames.
  EXPECT_NEAR(play(2 * fixedOne, 2200).size(), sound.size() / 2, rate / 8);
}

TEST_F(SoundTrack, KeepsTheUpperBytesOfLongSamples) {
  sound.resize(rate);
  for (const auto& [format, bytesEach] : {std::pair("twos"_4cc, 3), {"sowt"_4cc, 4}}) {
    const Track track = addSound(format, bytesEach);
    // The first round leaves the movie at its end, so the second has to go back.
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
  // The silence splits the first part in its middle: half a second of sound, half a second of
  // nothing, then the other half and the whole second part. That makes 2.5 seconds.
  TrackInsertEmptySegment(track, 300, 300);
  MovieSetActive(movie, true);
  const Frames heard = play(fixedOne, 3100);
  EXPECT_NEAR(heard.size(), 2 * rate, rate / 2);
  // The last frame occurs once in a part, so two hits show that both parts were played to their
  // ends, whatever their byte order.
  EXPECT_EQ(std::ranges::count(heard, part.back()), 2);
}

TEST_F(SoundTrack, GoesOnWhereFilmsOfDifferentFilesMeet) {
  // Each row describes the sound of two films put one behind the other. `packetBytes` is for one
  // channel; `channelsBehind` belongs to the second film, so the first four rows change from
  // stereo to mono at the joint.
  const struct {
    FourCharacterCode format;
    int framesPerPacket, packetBytes, channels, channelsBehind;
    bool loops = false;  // and has no hole
  } joints[] = {{imaSound, 64, 34, 2, 1},           {muLawSound, 1, 1, 2, 1},
                {integer24Sound, 1, 3, 2, 1},       {bigEndianSound, 1, 2, 2, 1},
                {bigEndianSound, 1, 2, 2, 2, true}, {littleEndianSound, 1, 2, 1, 1, true}};
  for (const auto& joint : joints) {
    const OwnedMovie joined(MovieNew(0));
    const auto append = [&](const char* name, int channels) {
      SoundDescription description = describeSound({.rate = rate});
      description.format = joint.format;
      description.channelCount = static_cast<std::int16_t>(channels);
      const FileMovie film(folder.spec(name));
      addTrack(film, soundMediaType, rate, 0, 0, [&](Media media) {
        // Whole packets only: of 22050 frames, 344 packets of 64 hold 22016, slightly less than a
        // second.
        const int packets = rate / joint.framesPerPacket;
        addSamples(media, description, noiseBytes(packets * joint.packetBytes * channels), 1,
                   packets * joint.framesPerPacket);
      });
      // Appends, as the place of insertion is the present duration of `joined`. The film itself is
      // gone when this returns, while its file stays in the folder.
      MovieInsertSegment(film, joined, 0, MovieGetDuration(film), MovieGetDuration(joined));
    };
    append("first.mov", joint.channels);
    append("second.mov", joint.channelsBehind);
    MovieSetActive(joined, true);
    if (joint.loops) setLooping(joined);
    const platform::SoundListener listener;
    MovieStart(joined);
    playFor(joined, 2500, 190);
    const Frames heard = audible(listener.heard());
    // At most 220 frames of the two seconds may be missing. This leaves room for the 68 that the
    // packets of 64 frames lack in total.
    EXPECT_GT(heard.size(), 2 * rate - rate / 100) << joint.packetBytes;
    // Where the sound stays the same from film to film, six silent frames are the limit, even
    // though these rows also wrap around after two seconds. Where the channels change, up to half
    // a second is let through.
    EXPECT_LE(std::ranges::count(heard, StereoFrame{}), joint.loops ? 6 : rate / 2)
        << joint.packetBytes;
  }
}

// Both samples have the same format code and differ only in the extension of their descriptions. A
// handler that judged by the code alone, or kept the byte order of the first sample, would garble
// one of them.
TEST_F(SoundTrack, TakesTheByteOrderFromTheSoundsOwnDescription) {
  const Frames part = countedFrames(rate / 2);
  SoundDescription description = describeSound({.rate = rate});
  description.format = integer24Sound;
  description.channelCount = 2;
  description.sampleSize = 24;
  const TestHandle littleEndian(bytesOfValue(description));
  SoundDescriptionAddExtension(littleEndian, TestHandle(stored::atom("enda", stored::word(1))),
                               soundFormatAtomsInfo);
  std::string bytes;
  // Lowest byte first: a zero that adds nothing, then the lower and the upper byte of the 16-bit
  // value.
  for (const StereoFrame frame : part)
    for (const std::int16_t value : {frame.left, frame.right})
      bytes += {0, char(value), char(value >> 8)};
  addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
    // Added directly, as the description is a handle with an extension here and not a plain
    // structure.
    MediaAddSample(media, TestHandle(bytes), 0, bytes.size(), 1, littleEndian, part.size(), 0,
                   nullptr);
    addFrames(media, part, integer24Sound, 3);
  });
  MovieSetActive(movie, true);
  // Once for each byte order; a garbled part wouldn't contain this frame in its proper form.
  EXPECT_EQ(std::ranges::count(play(fixedOne, 1500), part.back()), 2);
}

// The description may state a packet size that doesn't fit the format. The sound must then end
// where the bytes of the chunk end, not where the number of frames says.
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
    // With the true 68 bytes, 400 packets give 25600 frames. With 34 stated, 13600 bytes are
    // stored, which hold 200 real packets and thus 12800 frames.
    EXPECT_NEAR(play(fixedOne, 1800).size(), packets * 64 * statedBytes / packetBytes, rate / 8);
    TrackDispose(track);
  }
}

TEST_F(SoundTrack, KeepsTimeThroughCutsWithinPackets) {
  // A hundred cuts of 7 units take 700 of about 7200, which leaves some 10.8 seconds.
  constexpr int seconds = 12, cuts = 100, lost = 7;  // in units of movie time
  const auto secondsOf = [](int packetFrames, int packetBytes) {
    return seconds * rate / packetFrames * packetBytes;
  };
  for (const auto& [format, packets] : {std::pair(imaSound, noiseBytes(secondsOf(64, 34))),
                                        {msAdpcmSound, [&] {
                                           const SoundBytes blocks =
                                               plain::someMsAdpcm(256, 1, secondsOf(500, 1));
                                           return std::string(blocks.begin(), blocks.end());
                                         }()}}) {
    SoundDescription description = describeSound({.rate = rate});
    description.format = format;
    const Track track = addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
      // Rounded down to whole packets of 500 frames, so that neither format is said to have more
      // frames than its data hold.
      addSamples(media, description, packets, 1, seconds * rate / 500 * 500);
    });
    // Cuts lie at 20, 80, 140 and so on, mostly inside packets: 20 units are 735 frames, which is
    // neither a multiple of 64 nor of 500.
    for (int cut = 0; cut < cuts; ++cut) TrackDeleteSegment(track, 20 + 60 * cut, lost);
    MovieUpdateDuration(movie);
    MovieSetActive(movie, true);
    MovieSetTimeValue(movie, 0);
    const int duration = MovieGetDuration(movie) * rate / 600;
    // The result of play isn't used, because it drops silent frames, and decoded noise may contain
    // some that take up time like the others.
    const platform::SoundListener listener;
    play(fixedOne, seconds * 1000);
    // The tolerance is 2205 frames for a hundred cuts, about 22 for each. Rounding every cut in
    // the same direction to a packet's border would go far beyond that.
    EXPECT_NEAR(audible(listener.heard()).size(), duration, rate / 10);
    TrackDispose(track);
  }
}

TEST_F(SoundTrack, PlaysEveryPacketFromTheNextBehindACutOn) {
  // The cut takes out the times from 600 to 701. Time 701 is frame 25761, in packet 51 at 500
  // frames each, so playback resumes in the middle of that packet.
  constexpr int packets = 128, packetFrames = 500, packetOfCut = 51;
  const SoundBytes coded = plain::someMsAdpcm(256, 1, packets);
  SoundSamples decoded(packets * packetFrames);
  plain::decodeMsAdpcm(coded, decoded.data());
  SoundDescription description = describeSound({.rate = rate});
  description.format = msAdpcmSound;
  const Track track = addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
    addSamples(media, description, std::string(coded.begin(), coded.end()), 1, decoded.size());
  });
  TrackDeleteSegment(track, 600, 101);
  MovieUpdateDuration(movie);
  MovieSetActive(movie, true);
  Frames behind;
  // From packet 52 on, nothing may be lost or changed. The single channel is heard on both sides,
  // and zeros are left out here because play leaves them out too.
  for (const std::int16_t level : std::span(decoded).subspan((packetOfCut + 1) * packetFrames))
    if (level != 0) behind.push_back({level, level});
  const Frames heard = play(fixedOne, 3000);
  // Some of what precedes the cut must be there as well. It also guarantees that the comparison
  // from the end has enough frames to read.
  ASSERT_GT(heard.size(), behind.size());
  EXPECT_TRUE(std::equal(behind.rbegin(), behind.rend(), heard.rbegin()));
}

TEST_F(SoundTrack, Loops) {
  sound.resize(rate);
  addSound();
  setLooping(movie);
  // The frame at 0.6 seconds comes by at 0.6, 1.6 and 2.6 seconds; the fourth time would be at
  // 3.6, after the stop.
  EXPECT_EQ(std::ranges::count(play(fixedOne, 3300), sound[rate * 6 / 10]), 3);
}

// A movie that repeats one second of sound, stored in two chunks of half a second, so that the
// wrap leads from one chunk back to another.
class LoopingSound : public SoundTrack {
 protected:
  void SetUp() override { addLoop(rate, rate / 2); }

  void addLoop(int frames, int framesInChunk) {
    sound = countedFrames(frames);
    addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
      // One call for each chunk; the last may be shorter if the length isn't a multiple.
      for (int first = 0; first < frames; first += framesInChunk)
        addFrames(media,
                  {sound.begin() + first, sound.begin() + std::min(first + framesInChunk, frames)});
    });
    MovieSetActive(movie, true);
    setLooping(movie);
  }
  // Relies on the left side being the frame's number plus one, which makes it the time in units of
  // `rate`. The last audible frame may be 10 milliseconds away from the movie's time. Hearing
  // nothing counts as a failure.
  testing::AssertionResult isHeardAtItsTime() {
    const platform::SoundListener listener;
    playFor(movie, 60);
    const Frames heard = audible(listener.heard());
    const TimeValue now = TimeBaseGetTime(MovieGetTimeBase(movie), rate, nullptr);
    if (!heard.empty() && std::abs(heard.back().left - now) < rate / 100)
      return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << (heard.empty() ? 0 : heard.back().left) << " at a time of " << now;
  }
};

TEST_F(LoopingSound, HasNoHolesAndKeepsTime) {
  MovieStart(movie);
  const platform::SoundListener listener;
  playFor(movie, 4100, 170);
  const Frames heard = listener.heard();
  // Starts at the middle of a pass, away from the beginning of playback, so the three seconds from
  // here contain three wraps.
  const auto first = std::ranges::find(heard, sound[rate / 2]);
  EXPECT_LE(std::count(first, first + 3 * rate, StereoFrame{}), 6);
  // The same frame must return after each full second, two frames early or late at most. Searching
  // from 100 frames before that point skips the earlier passes and still finds one that comes too
  // soon.
  for (int pass = 1; pass <= 3; ++pass)
    EXPECT_NEAR(std::find(first + pass * rate - 100, heard.end(), sound[rate / 2]) - first,
                pass * rate, 2);
}

TEST_F(LoopingSound, FollowsTheMovieThatJumpsOrStopsWhereItWraps) {
  // From 700 to 1250 milliseconds, so the jump comes before, at and after the wrap at 1000, when
  // sound of the next pass may already be waiting in the channel.
  for (int wrap = 700; wrap < 1300; wrap += 50) {
    MovieSetTimeValue(movie, 0);
    MovieStart(movie);
    playFor(movie, wrap, 10);
    MovieSetTimeValue(movie, 200);
    playFor(movie, 200, 10);
    const platform::SoundListener listener;
    playFor(movie, 50, 10);
    EXPECT_NEAR(audible(listener.heard()).back().left,
                TimeBaseGetTime(MovieGetTimeBase(movie), rate, nullptr), rate / 100)
        << wrap;
    MovieStop(movie);
    // Lets the rest of this round fade away, so the next listener can't mistake it for its own.
    playFor(movie, 500);
  }
  MovieSetTimeValue(movie, 0);
  MovieStart(movie);
  playFor(movie, 900);
  // Looping is switched off at 0.9 seconds, shortly before the end. The beginning may already be
  // queued for another pass and must not be heard any more.
  TimeBaseSetFlags(MovieGetTimeBase(movie), 0);
  playFor(movie, 400);
  const platform::SoundListener afterwards;
  playFor(movie, 1000);
  EXPECT_EQ(audible(afterwards.heard()), Frames{});
}

// Half a second repeats, and the loop is made longer while its first pass still plays. The check
// falls at about 0.6 seconds: past the old end, but before the new ones at 0.67 and 1 second.
// Sound prepared for a wrap at the old end would show up as a wrong time.
TEST_F(LoopingSound, GoesOnWhereALoopOverItsBeginningGrows) {
  for (const TimeValue end : {400, 600}) {
    MovieSetPlaySegment(movie, 0, 300);
    MovieSetTimeValue(movie, 0);
    MovieStart(movie);
    playFor(movie, 200);
    MovieSetPlaySegment(movie, 0, end);
    playFor(movie, 350);
    EXPECT_TRUE(isHeardAtItsTime());
    MovieStop(movie);
    playFor(movie, 500);
  }
}

TEST_F(LoopingSound, EndsWithTheFilmWhenItsLoopIsSwitchedOffWhileNobodyLooks) {
  // Two ways to miss the end at one second: time passes without the movie getting a turn, or the
  // movie gets its turns but is muted. Both last from 0.8 to 1.1 seconds.
  const std::function<void()> meanwhile[] = {[] { platform::letTimePass(300); },
                                             [&] {
                                               MovieSetVolume(movie, 0);
                                               playFor(movie, 300);
                                               MovieSetVolume(movie, fullMovieVolume);
                                             }};
  // With and without the looping hint: the time base decides whether the movie repeats, and a hint
  // that stays set must not keep the sound going.
  for (const auto& wait : meanwhile)
    for (const std::uint32_t hints : {0u, hintLooping}) {
      // The round before switched looping off, so it has to be set anew.
      setLooping(movie);
      MovieSetTimeValue(movie, 0);
      MovieStart(movie);
      playFor(movie, 800);
      TimeBaseSetFlags(MovieGetTimeBase(movie), 0);
      MovieSetMediaFlags(movie, hints, hintLooping);
      wait();
      const platform::SoundListener listener;
      playFor(movie, 1500);
      EXPECT_EQ(audible(listener.heard()).size(), 0u) << hints;
      MovieStop(movie);
      playFor(movie, 500);
    }
}

TEST_F(LoopingSound, IsHeardAtTheMoviesTimeAfterAStandstillOverItsEnd) {
  // Even the shortest delay leads from 0.9 seconds past the end at 1; the longest passes it more
  // than once.
  for (int milliseconds = 150; milliseconds < 2000; milliseconds += 170) {
    MovieSetTimeValue(movie, 0);
    MovieStart(movie);
    playFor(movie, 900);
    platform::putClockForward(milliseconds);
    playFor(movie, 100);
    EXPECT_TRUE(isHeardAtItsTime()) << milliseconds;
    MovieStop(movie);
    playFor(movie, 500);
  }
}

/// The device takes its samples a quarter of a second before they are heard.
class LongerLoopOnWaveOut : public LoopingSound {
 protected:
  void SetUp() override {
    // The device is chosen before the movie gets its sound, so that the track starts out on it.
    SetSoundOutputDevice(soundDevice(waveOutDeviceSubtype));
    // 2.7 seconds in 27 chunks of a tenth. The left side starts again after 30000 frames, so
    // comparisons with the time must fall within the first 1.36 seconds of a pass.
    addLoop(rate * 27 / 10, rate / 10);
  }
  // The choice of device outlives the test, so it is put back for those that follow.
  void TearDown() override { SetSoundOutputDevice(soundDevice(directSoundDeviceSubtype)); }
};

TEST_F(LongerLoopOnWaveOut, HasNoHoleWhereItsBeginningIsReadAnew) {
  // The command passes the header by address, so samples and header must exist until the channel
  // is disposed of. Five seconds outlast the four that are played.
  const SoundSamples silence(5 * rate);
  const AddressedSoundHeader background = soundHeaderFor(silence, 1);
  SoundChannel* other = nullptr;  // it keeps the device busy
  ASSERT_EQ(NewSoundChannel(&other, sampledSynthesizer, 0, nullptr), noError);
  const ChannelCommand play = {playSoundCommand, 0, toWord(&background)};
  QueueChannelCommand(other, &play, true);
  MovieStart(movie);
  playFor(movie, 2000, 50);
  const platform::SoundListener listener;
  // Listens from 2 to 4 seconds, with the wrap at 2.7 in between.
  playFor(movie, 2000, 50);
  EXPECT_LE(std::ranges::count(listener.heard(), StereoFrame{}), 6);
  DisposeSoundChannel(other, true);
}

TEST_F(LongerLoopOnWaveOut, BeginsAnewWhenTheMovieSlowsDownJustBeforeItWraps) {
  // At double rate the movie is at 2.5 seconds after 1250 milliseconds. What the device takes a
  // quarter of a second ahead then already reaches past the wrap at 2.7. Slowing down makes that
  // outdated, and after 900 milliseconds at half rate the movie is about 0.25 seconds into its
  // next pass.
  MovieSetRate(movie, 2 * fixedOne);
  playFor(movie, 1250, 10);
  MovieSetRate(movie, fixedOne / 2);
  playFor(movie, 900, 10);
  const platform::SoundListener listener;
  playFor(movie, 100, 10);
  ASSERT_FALSE(listener.heard().empty());
  EXPECT_NEAR(listener.heard().back().left, TimeBaseGetTime(MovieGetTimeBase(movie), rate, nullptr),
              rate / 100);
}

// Opens the saved movie afresh for each case, so nothing prepared by an earlier playback helps.
// The moves change the time or the contents before the sound has run at all.
TEST_F(SoundTrack, IsHeardOnceWhateverMovedTheMovieBeforeItsStart) {
  addSound();
  movie.save();
  const std::function<void(Movie)> moves[] = {
      [](Movie) {}, [](Movie opened) { MovieInsertEmptySegment(opened, 0, 10); },
      [](Movie opened) { TimeBaseSetTimeValue(MovieGetTimeBase(opened), 100, 600); }};
  for (const auto& move : moves) {
    const OwnedMovie opened = openMovie(folder.spec("sound.mov"), newMovieActive);
    move(opened);
    const platform::SoundListener listener;
    MovieStart(opened);
    // Time passes between the start and the first turn, so the sound begins late and has to catch
    // up without playing anything twice.
    platform::letTimePass(100);
    playFor(opened, 500);
    EXPECT_TRUE(countOn(listener.heard()));
    MovieStop(opened);
    platform::letTimePass(200);
  }
}

TEST_F(SoundTrack, GoesOnWhereItWasHeardLastAfterAShortStop) {
  addSound();
  MovieStart(movie);
  // The pauses are short enough that sound handed over before the stop may still be coming out
  // when the movie starts again.
  for (const int pause : {1, 10, 25}) {
    MovieSetTimeValue(movie, 0);
    playFor(movie, 300);
    MovieStop(movie);
    platform::letTimePass(pause);
    // Begins after the pause, so it hears what may be left of the first playing together with the
    // second. A restart that goes back too far shows as a count that falls.
    const platform::SoundListener listener;
    MovieSetRate(movie, fixedOne);
    playFor(movie, 300);
    EXPECT_TRUE(countOn(listener.heard())) << "after " << pause << " ms";
  }
}

// One track counts on the left side only, the other on the right only and half a second later. The
// difference between the two sides of a frame is then their distance in frames.
TEST_F(SoundTrack, KeepsStepWithOneThatStartedEarlier) {
  // Kept aside because `sound` is overwritten for each track.
  const Frames counted = sound;
  std::ranges::transform(counted, sound.begin(), [](StereoFrame frame) {
    return StereoFrame{frame.left, 0};
  });
  addSound();
  std::ranges::transform(counted, sound.begin(), [](StereoFrame frame) {
    return StereoFrame{0, frame.left};
  });
  TrackSetOffset(addSound(), 300);
  for (const double speed : {1.0, 1.5, 0.5, -1.0, -2.0}) {
    MovieSetTimeValue(movie, speed > 0 ? 0 : MovieGetDuration(movie));
    // The time is divided by the speed, so 0.9 seconds of the movie go by each time. Forward that
    // includes the second track's start at 0.5. Backward it leads from 3.5 down to 2.6 seconds,
    // past the first track's end at 3.
    const Frames heard = play(static_cast<FixedPoint>(speed * fixedOne), 900 / std::abs(speed));
    ASSERT_GT(heard.size(), rate / 4);
    const auto isRight = [](StereoFrame frame) { return frame.right != 0; };
    // Going forward, the later track must be heard from its very first frame, whose count is 1.
    EXPECT_TRUE(speed < 0 || std::ranges::find_if(heard, isRight)->right == 1) << "all of it";
    // Ten milliseconds before the end, as one track may stop slightly earlier than the other.
    // Backward, at 2.6 seconds, the sides are near 27331 and 16306, in the same round of the
    // count, so the difference is still 11025.
    const StereoFrame last = heard[heard.size() - rate / 100];  // both are still there
    EXPECT_NEAR(last.left - last.right, rate / 2, 2) << "at a rate of " << speed;
  }
}

TEST_F(SoundTrack, IsHeardAtTheMoviesTimeAfterAnotherOneHasGone) {
  // Each of the two is removed once, as the remaining one must keep time whether it was added
  // first or last.
  for (const int gone : {1, 2}) {
    addSound();
    addSound();
    MovieSetTimeValue(movie, 0);
    MovieStart(movie);
    playFor(movie, 500);
    TrackDispose(MovieGetTrackByIndex(movie, gone));
    playFor(movie, 500);
    const platform::SoundListener listener;
    playFor(movie, 300);
    EXPECT_NEAR(audible(listener.heard()).back().left,
                TimeBaseGetTime(MovieGetTimeBase(movie), rate, nullptr), rate / 200)
        << gone;
    MovieStop(movie);
    // The remaining track has moved up to index 1. Removing it leaves an empty movie for the next
    // round.
    TrackDispose(MovieGetTrackByIndex(movie, 1));
  }
}

TEST_F(SoundTrack, IsHeardAtTheMoviesTimeAfterAJump) {
  addSound();
  const struct {
    TimeScale scale;
    TimeValue time;
    int delay;                               // until the next turn, in milliseconds
  } jumps[] = {{600, 290, 0}, {15, 2, 80}};  // into a chunk that ends after half a second
  for (const auto& [scale, time, delay] : jumps) {
    // With a scale of 15, a unit lasts 67 milliseconds, and time 2 is at 133. The comparison below
    // asks the time base in units of `rate`, as movie time would be far too coarse.
    MovieSetTimeScale(movie, scale);
    MovieStart(movie);
    playFor(movie, 500);
    MovieSetTimeValue(movie, time);
    platform::letTimePass(delay);
    const platform::SoundListener listener;
    playFor(movie, 300);
    EXPECT_NEAR(audible(listener.heard()).back().left,
                TimeBaseGetTime(MovieGetTimeBase(movie), rate, nullptr), rate / 200)
        << scale;
    MovieStop(movie);
  }
}

TEST_F(SoundTrack, EndsWithItsTimeBaseOrItsMaster) {
  addSound();
  const TimeBase master = TimeBaseNew();
  TimeBaseSetRate(master, fixedOne);
  // The stop time is set first on the master and then on the movie's own time base. For the second
  // round the master is replaced by a clock, so that it no longer has a say.
  for (const TimeBase base : {master, MovieGetTimeBase(movie)}) {
    base == master ? MovieSetMasterTimeBase(movie, master, nullptr)
                   : void(MovieSetMasterClock(movie, 0, nullptr));
    const ScaledTime stop = {300, 600, base};
    const platform::SoundListener listener;
    MovieSetTimeValue(movie, 0);
    TimeBaseSetTimeValue(master, 0, 600);
    MovieStart(movie);
    playFor(movie, 200);
    // Set when 0.2 seconds have been played, so sound that was already planned beyond 0.5 must be
    // withdrawn.
    TimeBaseSetStopTime(base, &stop);
    playFor(movie, 2000);
    EXPECT_NEAR(audible(listener.heard()).size(), rate / 2, rate / 10);
    MovieStop(movie);
  }
}

TEST_F(SoundTrack, EndsWhenWhatItsMovieFollowsHasGone) {
  addSound();
  const TimeBase master = TimeBaseNew();
  TimeBaseSetRate(master, fixedOne);
  MovieSetMasterTimeBase(movie, master, nullptr);
  const platform::SoundListener listener;
  MovieStart(movie);
  playFor(movie, 500);
  // Without its master the movie has no time to follow. The sound must end here, at half a second,
  // and not run on with what is queued.
  TimeBaseDispose(master);
  playFor(movie, 2000);
  EXPECT_NEAR(audible(listener.heard()).size(), rate / 2, rate / 10);
}

TEST_F(SoundTrack, WaitsWithAMovieThatBeginsLaterOnACommonClock) {
  addSound();
  const TimeBase clock = TimeBaseNew();
  TimeBaseSetRate(clock, fixedOne);
  MovieSetMasterTimeBase(movie, clock, nullptr);
  MovieStart(movie);
  const ScaledTime beginning = {300, 600, clock};
  // The movie's zero is moved to half a second of the common clock after it was started. Sound
  // that began at once must wait, and after 800 milliseconds the movie is at 0.3 seconds.
  TimeBaseSetZero(MovieGetTimeBase(movie), &beginning);
  const platform::SoundListener listener;
  playFor(movie, 800);
  EXPECT_NEAR(audible(listener.heard()).back().left,
              TimeBaseGetTime(MovieGetTimeBase(movie), rate, nullptr), rate / 200);
}

TEST_F(SoundTrack, ComesBackFromASnapshotAtTheMoviesVolume) {
  addSound();
  const MovieEditSnapshot snapshot = MovieSnapshotEdits(movie);
  MovieSetSelection(movie, 0, MovieGetDuration(movie));
  MovieClearSelection(movie);
  // Set while the movie is empty. The track that comes back with the snapshot must take the
  // movie's present volume, not the one it had when the snapshot was taken.
  MovieSetVolume(movie, 0);
  EXPECT_EQ(MovieRestoreEditSnapshot(movie, snapshot), noError);
  MovieDisposeEditSnapshot(snapshot);
  EXPECT_EQ(play(fixedOne, 500), Frames{});
}

TEST_F(SoundTrack, IsHeardAtTheMoviesTimeAfterAStandstill) {
  constexpr int seconds = 45, unitsInSecond = 600;
  sound.clear();  // the left side tells the time
  // The left side is the time in 600ths plus one and ends at 27000, which still fits into 16 bits.
  // The right side is constant, so no frame is silent.
  for (int i = 0; i < seconds * rate; ++i)
    sound.push_back({std::int16_t(1 + std::int64_t{i} * unitsInSecond / rate), 1});
  addSound();
  // Even after 25 seconds, the last check comes at about 38 seconds, well inside the film's 45.
  for (const int milliseconds : {170, 300, 1000, 1900, 25000}) {
    MovieSetTimeValue(movie, 0);
    MovieStart(movie);
    playFor(movie, 950);
    platform::putClockForward(milliseconds);  // everybody is late
    // Checked soon after the delay and once more much later, to find both a slow recovery and a
    // lasting offset.
    for (const int more : {2000, 10000}) {
      playFor(movie, more);
      const platform::SoundListener listener;
      playFor(movie, 100);
      const Frames heard = audible(listener.heard());
      ASSERT_FALSE(heard.empty());
      EXPECT_NEAR(heard.back().left, MovieGetTime(movie, nullptr), 5)
          << more << " ms after one of " << milliseconds;
    }
    MovieStop(movie);
  }
}

TEST_F(SoundTrack, LeavesOutNoMoreThanMinutesAfterHoursOfStandingStill) {
  addSound();
  MovieStart(movie);  // its clock is the device's
  // Static, because the callback captures nothing, which lets it serve as a plain function
  // pointer.
  static std::atomic<int> passes;
  static const SoundSamples second(rate);
  static const AddressedSoundHeader repeated = soundHeaderFor(second, 1);
  // Each pass queues one second of sound and then the callback itself again, so `passes` counts
  // the seconds the channel has got through.
  const auto playAgain = [](SoundChannel* channel, ChannelCommand* callback) {
    ++passes;
    const ChannelCommand play = {playSoundCommand, 0, toWord(&repeated)}, again = *callback;
    QueueChannelCommand(channel, &play, true);
    QueueChannelCommand(channel, &again, true);
  };
  SoundChannel* other = nullptr;
  ASSERT_EQ(NewSoundChannel(&other, sampledSynthesizer, 0, playAgain), noError);
  const ChannelCommand callback = {callbackCommand};
  // Sets the chain going; everything after it is queued by the callback.
  QueueChannelCommand(other, &callback, true);
  playFor(movie, 500);
  passes = 0;
  platform::putClockForward(3600 * 1000);
  playFor(movie, 500);
  // The clock was put forward by 3600 seconds, but only about 600 passes may follow: at most ten
  // minutes are made up for.
  EXPECT_NEAR(passes, 600, 2);
  DisposeSoundChannel(other, true);
}

TEST_F(SoundTrack, FollowsBalanceAndAnotherTracksGain) {
  const Track track = addSound();
  const InstanceReference handler = MediaGetHandler(TrackGetMedia(track));
  // A balance outside the range is refused and reported, while -128 is accepted and silences the
  // right side.
  EXPECT_EQ(MediaHandlerSetBalance(handler, 129), parameterError);
  MediaHandlerSetBalance(handler, -128);
  // Three settings of a second each: full gain, none, and one byte where two are needed. The last
  // is ignored, so the track stays silent.
  addInput(track, gainInput, {bytesOfValue(std::int16_t{256}), bytesOfValue(std::int16_t{0}), "x"},
           600);
  const Frames heard = play(fixedOne, 3600);
  EXPECT_TRUE(std::ranges::all_of(heard, [](StereoFrame frame) { return frame.right == 0; }));
  EXPECT_NEAR(heard.size(), rate, rate / 2)
      << "faded after a second; a sample that is too short changes nothing";
}

TEST_F(SoundTrack, FadesInFromItsVeryBeginning) {
  std::vector<std::string> gains;  // a tenth of a second
  for (int i = 0; i < 10; ++i) gains.push_back(bytesOfValue(static_cast<std::int16_t>(25 * i)));
  // The sound starts after a second or at once, and the film lasts two seconds either way. The
  // second pass therefore begins two seconds after the first.
  for (const int begins : {1, 0}) {
    const MemoryMovie film(newMovieActive);
    const Track track = addTrack(film, soundMediaType, rate, 0, 0, [&](Media media) {
      addFrames(media, Frames((2 - begins) * rate, {16000, 16000}));
    });
    const Track fade = addGenericTrack(film, gains, 6);
    connectInput(track, fade, gainInput);
    // Fade and sound are shifted together, so the first gain of 0 meets the first frame.
    for (const Track each : {track, fade}) TrackSetOffset(each, begins * 600);
    setLooping(film);
    const platform::SoundListener listener;
    MovieStart(film);
    playFor(film, 3800);
    const Frames heard = listener.heard();
    for (const int second : {begins, 2 + begins}) {
      // The recording starts together with the movie and keeps its silence, so an index into it is
      // a time.
      const auto first = heard.begin() + second * rate;
      // Between 10 and 50 milliseconds the gain is at most 100 of 256, which turns 16000 into
      // 6250. A start at full volume would exceed 8000.
      EXPECT_TRUE(std::all_of(first + rate / 100, first + rate / 20, [](StereoFrame frame) {
        return frame.left < 8000;
      })) << second;
      // After a fifth of a second the fade is over and the full level must be back.
      EXPECT_EQ(first[rate / 5].left, 16000) << second;
    }
  }
}

TEST_F(SoundTrack, StaysAsLoudWhileAPictureOfAnotherTimeIsTaken) {
  // The gain is full in the first second and zero in the next. The pictures are taken at 700,
  // inside the silent part, while the movie plays the loud one. If that applied the gain of the
  // picture's time, the count would break.
  addInput(addSound(), gainInput, {bytesOfValue(std::int16_t{256}), bytesOfValue(std::int16_t{0})},
           600);
  addVideoTrack(movie);
  const platform::SoundListener listener;
  MovieStart(movie);
  playFor(movie, 800, 20, [&] { DisposePicture(MovieGetPictureAtTime(movie, 700)); });
  EXPECT_TRUE(countOn(listener.heard()));
}

TEST_F(SoundTrack, GivesItsDecompressorTheSettingsOfItsDescription) {
  constexpr int blocks = 60, blockBytes = 256, blockFrames = 500;
  constexpr int shortFrames = 400, shortBytes = 206;  // not what the decompressor assumes
  const SoundBytes full = plain::someMsAdpcm(blockBytes, 1, blocks);
  SoundSamples decoded(blocks * blockFrames);
  plain::decodeMsAdpcm(full, decoded.data());
  std::string data;
  sound.clear();
  for (int block = 0; block < blocks; ++block) {
    // Keeps the first 206 bytes of each block, which still decode to its first 400 frames: two
    // from the 7-byte header and two from each of the other 199 bytes.
    data.append(&full[block * blockBytes], &full[block * blockBytes] + shortBytes);
    for (int i = 0; i < shortFrames; ++i)
      if (const std::int16_t value = decoded[block * blockFrames + i])
        sound.push_back({value, value});
  }
  SoundDescriptionVersion1 fixed = {describeSound({.rate = rate}), shortFrames, shortBytes,
                                    shortBytes, 2};
  fixed.size = sizeof fixed;
  fixed.format = msAdpcmSound;
  fixed.version = 1;
  const TestHandle description(bytesOfValue(fixed));
  // The block size and the frames per block must agree with the blocks shortened above; with the
  // usual 500 frames for 256 bytes, the decompressor would lose its place.
  const std::uint16_t format[] = {2, 1, rate, 0, 11100, 0, shortBytes, 4, 32, shortFrames, 7};
  const std::string atoms =  // without an end mark
      stored::atom(stored::longs({msAdpcmSound}),
                   bytesOfValue(format) + bytesOfValue(plain::adpcmCoefficients));
  ASSERT_EQ(SoundDescriptionAddExtension(description, TestHandle(atoms), soundFormatAtomsInfo),
            noError);
  // One unit of movie time is now one frame, so the track's length isn't rounded.
  MovieSetTimeScale(movie, rate);
  addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
    MediaAddSample(media, TestHandle(data), 0, data.size(), 1, description, blocks * shortFrames, 0,
                   nullptr);
  });
  MovieSetActive(movie, true);
  EXPECT_TRUE(isAllOf(play(fixedOne, 1800), sound));
}

TEST_F(SoundTrack, WithoutADecompressorIsSilentAndLetsTheMovieGoOn) {
  for (const auto& [format, packetBytes] : {std::pair(threeToOneSound, 2), {sixToOneSound, 1}}) {
    SoundDescription description = describeSound({.rate = rate});
    description.format = format;
    description.sampleSize = 8;
    // A packet stands for six frames, so 3675 packets last exactly one second.
    const std::string packets = noiseBytes(rate / 6 * packetBytes);
    const Track track = addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
      addSamples(media, description, packets, 1, rate);
    });
    MovieSetActive(movie, true);
    const platform::SoundListener listener;
    for (const FixedPoint speed : {fixedOne, -fixedOne}) {
      MovieSetRate(movie, speed);
      playFor(movie, 100);
      // The stored packets can still be read, although they can't be played.
      EXPECT_EQ(sampleAt(track, 0), packets.substr(0, packetBytes));
      playFor(movie, 1400);
      // The movie must reach its end, and its beginning on the way back, even though no sound
      // drives it.
      EXPECT_EQ(MovieGetTime(movie, nullptr), speed > 0 ? 600 : 0);
    }
    EXPECT_EQ(audible(listener.heard()), Frames{});
    MovieStop(movie);
    TrackDispose(track);
  }
}

TEST_F(SoundTrack, IsMadeSimplerForAMachineThatCanDoLess) {
  constexpr std::int32_t stereo = 1, sixteenBits = 4;
  std::int32_t abilities = 0;
  GetCapability("snd "_4cc, &abilities);
  sound.assign(rate, {0x4021, 0x2043});
  // With eight bits, 0x4021 and 0x2043 lose their lower bytes; without stereo, both sides get the
  // mean, 0x3000. The tolerance is one step of eight bits.
  for (const auto& [lacking, wanted] : {std::pair(sixteenBits, StereoFrame{0x4000, 0x2000}),
                                        {sixteenBits | stereo, {0x3000, 0x3000}}}) {
    // This setting is shared by the whole process and is put back after the loop.
    SetCapability("snd "_4cc, abilities & ~lacking);
    const Track track = addSound();
    MovieSetTimeValue(movie, 0);
    const Frames heard = play(fixedOne, 1600);
    // Stops the test if too little was heard, as the middle of the recording is read next.
    ASSERT_NEAR(heard.size(), rate, rate / 4);
    EXPECT_NEAR(heard[rate / 2].left, wanted.left, 0x100);
    EXPECT_NEAR(heard[rate / 2].right, wanted.right, 0x100);
    // What is simplified is the output; the stored samples remain as they were.
    EXPECT_EQ(sampleAt(track, 0), "\x40\x21\x20\x43");
    TrackDispose(track);
  }
  SetCapability("snd "_4cc, abilities);
}

TEST_F(SoundTrack, MovesToAnotherDeviceWithTheMoviesClock) {
  const InstanceReference handler = TrackGetMediaHandler(addSound());
  const platform::SoundListener listener;
  MovieStart(movie);
  for (const FourCharacterCode subtype : {waveOutDeviceSubtype, directSoundDeviceSubtype}) {
    playFor(movie, 600);
    // The distance between real time and movie time in 600ths: 1000 milliseconds are 600 units. It
    // must stay the same within 2 units, so the movie neither jumps nor loses time during the
    // change.
    const auto lag = [&] {  // opening a device takes time
      return std::int64_t(platform::clockMilliseconds()) * 6 / 10 - MovieGetTime(movie, nullptr);
    };
    const std::int64_t before = lag();
    ASSERT_EQ(MediaHandlerSetSoundOutput(handler, soundDevice(subtype)), noError);
    InstanceReference clockOfChannel = 0;
    MediaHandlerGetClock(handler, &clockOfChannel);
    // The new device brings a new clock, and the movie has to move to it along with the sound.
    EXPECT_EQ(TimeBaseGetClock(MovieGetTimeBase(movie)), clockOfChannel);
    EXPECT_NEAR(lag(), before, 2);
  }
  playFor(movie, 2400);
  EXPECT_EQ(audible(listener.heard()).back(), sound.back());
  EXPECT_EQ(MovieGetTime(movie, nullptr), MovieGetDuration(movie));
}

/// Passes the sound on as it is.
struct PlacingStage {
  // Static, so the test can read it without having the instance, which is opened elsewhere.
  static inline std::vector<std::uint32_t> places;  // the first word of each setting
  InstanceReference delegate = 0;

  // The stage owns the source it was given and closes it along with itself.
  ~PlacingStage() { CloseComponentInstance(delegate); }
  std::int32_t setSource(SoundSourceId, InstanceReference source) {
    return delegate = source, noError;
  }
  std::int32_t getSource(SoundSourceId, InstanceReference* source) {
    return *source = delegate, noError;
  }
  // Keeps placements for itself and hands all other settings on to the source; without that, the
  // source would miss what it needs to play.
  std::int32_t setInfo(SoundSourceId id, FourCharacterCode info, Word value) {
    if (info != "3dif"_4cc) return SoundSetInfo(delegate, id, info, value);
    places.push_back(*fromWord<const std::uint32_t*>(value));
    return noError;
  }
};

TEST_F(SoundTrack, IsPlacedByAStageIfThereIsOne) {
  sound.resize(rate);
  // Run once without a stage and once with one. The sound must be the same both times, as a
  // placement that nobody can carry out must not disturb playback.
  const auto placeAndPlay = [&] {
    const Track track = addSound();
    TrackSetAttachedHandle(track, TestHandle(bytesOfValue(std::array<std::uint32_t, 49>{7})));
    addInput(track, placementInput, {bytesOfValue(std::array<std::uint32_t, 49>{8})}, 300);
    MovieSetTimeValue(movie, 0);
    EXPECT_TRUE(isAllOf(play(fixedOne, 1600), sound));
    TrackSetAttachedHandle(track, nullptr);
    while (MovieGetTrackCount(movie) > 0) TrackDispose(MovieGetTrackByIndex(movie, 1));
  };
  placeAndPlay();
  const StandIn<PlacingStage, Answers<SoundSetSource, &PlacingStage::setSource>,
                Answers<SoundGetSource, &PlacingStage::getSource>,
                Answers<SoundSetInfo, &PlacingStage::setInfo>>
      stage("snfx"_4cc, "snd3"_4cc);
  placeAndPlay();
  auto& places = PlacingStage::places;
  // The same setting may arrive several times in a row, so neighbours that are equal are merged.
  places.erase(std::unique(places.begin(), places.end()), places.end());
  // First the track's own setting, then that of the input for half a second, then its own again.
  // The 0 follows when the handle is taken away and the track goes.
  EXPECT_EQ(places, (std::vector<std::uint32_t>{7, 8, 7, 0}));
}

TEST_F(SoundTrack, KeepsStepWithThePictureInALongFilm) {
  constexpr int outputRate = 48000, partSeconds = 30, parts = 4;
  for (const auto& [device, soundRate] :
       {std::pair(waveOutDeviceSubtype, 8000), {directSoundDeviceSubtype, 11025}}) {
    ASSERT_EQ(SetSoundOutputDevice(soundDevice(device)), noError);
    // Differs from both sound rates, so the sound must be converted, and small errors in the ratio
    // can add up over two minutes.
    ASSERT_EQ(SetOutputDeviceInfo(0, soundSampleRateInfo, sampleRateOf(outputRate)), noError);
    const int partFrames = partSeconds * soundRate;
    std::string milliseconds;
    for (int i = 0; i < partFrames; ++i) {
      // The left side is the time in milliseconds plus one. At 8000 frames a second it rises every
      // 8 frames; at 11025, 441 frames make 40. Thirty seconds end at 30000, which still fits into
      // 16 bits, hence the short part.
      const int value = 1 + i * 40 / (soundRate / 25);
      milliseconds += {char(value >> 8), char(value)};
    }
    const Track track = addTrack(movie, soundMediaType, soundRate, 0, 0, [&](Media media) {
      addSamples(media, describeSound({.rate = soundRate}), milliseconds, 1, partFrames);
    });
    // The same half minute is inserted three more times, giving two minutes without a larger
    // count.
    for (int part = 1; part < parts; ++part)
      TrackInsertMedia(track, part * partSeconds * 600, 0, partFrames, fixedOne);
    MovieUpdateDuration(movie);
    MovieSetActive(movie, true);
    MovieSetTimeValue(movie, 0);
    MovieStart(movie);
    playFor(movie, (parts * partSeconds - 2) * 1000, 1000);
    const platform::SoundListener listener;
    playFor(movie, 100);
    // The last part begins at 90 seconds, which is added to the count heard. After 118 seconds, 3
    // milliseconds of difference are allowed.
    EXPECT_NEAR(audible(listener.heard(outputRate)).back().left + 1000 * partSeconds * (parts - 1),
                TimeBaseGetTime(MovieGetTimeBase(movie), 1000, nullptr), 3);
    MovieStop(movie);
    playFor(movie, 500);
    TrackDispose(track);
    // Puts the output back to the rate at which captured and stored frames can be compared one to
    // one.
    SetOutputDeviceInfo(0, soundSampleRateInfo, sampleRateOf(rate));
  }
}

TEST_F(SoundTrack, TellsWhatWentWrongWhenItLastPlayed) {
  constexpr int chunks = 8;  // of half a second
  sound.resize(rate / 2);
  addTrack(movie, soundMediaType, rate, 0, 0, [&](Media media) {
    for (int chunk = 0; chunk < chunks; ++chunk) addFrames(media, sound);
  });
  FileSpec copy = folder.spec("copy.mov");
  std::int16_t id = movieInDataFork;
  MovieFlattenToFile(movie, flattenWithMovieAtom, &copy, 0, 0, createWithoutResourceFork, &id,
                     nullptr);
  const std::string whole = folder.read("copy.mov");
  // Half the file is cut away, so the later chunks are missing. The movie still opens and still
  // claims its four seconds.
  folder.write("copy.mov", whole.substr(0, whole.size() / 2));
  const OwnedMovie opened = openMovie(copy, newMovieActive);
  // Plays from `start` and returns the error of that playing. The order of the calls below
  // matters, as each must replace what the one before it left.
  const auto errorAfter = [&](TimeValue start, int milliseconds) {
    MovieSetTimeValue(opened, start);
    MoviePreroll(opened, start, fixedOne);
    MovieStart(opened);
    playFor(opened, milliseconds);
    MovieStop(opened);
    return MovieGetTrackIdleError(opened, nullptr);
  };
  EXPECT_NE(errorAfter(1800, 100), noError) << "where nothing is";
  EXPECT_EQ(errorAfter(0, 200), noError) << "where all is heard";
  EXPECT_NE(errorAfter(0, 2500), noError) << "into the gap";
  // An error must not stick once the sound plays properly again.
  EXPECT_EQ(errorAfter(0, 200), noError) << "where all is heard again";
}

TEST_F(SoundTrack, IsHeardAtTheMoviesTimeWhateverAClientDoes) {
  sound.clear();  // the left side tells the time
  for (int i = 0; i < 3 * rate; ++i) sound.push_back({std::int16_t(1 + i * 600 / rate), 1});
  const Track track = addSound();
  // A fixed seed gives the same sequence on every run, so a failure can be repeated.
  std::mt19937 random(4);
  const std::function<void()> deeds[] = {
      [&] { MovieSetTimeValue(movie, random() % 1800); },
      [&] { MovieSetRate(movie, (int(random() % 5) - 2) * fixedOne); },
      [&] { MovieStart(movie); },
      [&] {
        MoviePreroll(movie, MovieGetTime(movie, nullptr), random() % 2 ? fixedOne : -fixedOne);
      },
      [&] { setLooping(movie); },
      [&] { MovieLoadRange(movie, random() % 1800, 300, 0); },
      [&] {
        MovieSetVolume(movie, 0);
        playFor(movie, 200);
        MovieSetVolume(movie, fullMovieVolume);
      },
      [&] {
        TrackSetEnabled(track, false);
        playFor(movie, 40);
        TrackSetEnabled(track, true);
      }};
  std::string done;
  for (int step = 0; step < 30; ++step) {
    const std::size_t deed = random() % std::size(deeds);
    // The numbers of the deeds so far go into the message of a failure, as it may depend on what
    // happened steps earlier.
    done += std::to_string(deed) + " ";
    deeds[deed]();
    playFor(movie, 400, 50);
    const platform::SoundListener listener;
    playFor(movie, 50, 50);
    const TimeValue now = MovieGetTime(movie, nullptr);
    const FixedPoint speed = MovieGetRate(movie);
    // Near the ends the movie may just have stopped or wrapped, so only the middle, from 500 to
    // 1300 of 1800, is judged.
    if (now < 500 || now > 1300) continue;
    const Frames heard = audible(listener.heard());
    // Both directions count: a moving movie must be heard, and one that stands must be silent.
    ASSERT_EQ(heard.empty(), speed == 0) << "after " << done;
    if (speed == 0) continue;
    // The left side is the time in 600ths. At normal speed 120 units, a fifth of a second, are
    // allowed, and twice that at double speed.
    ASSERT_NEAR(heard.back().left, now, 120 * std::abs(speed) / fixedOne) << "after " << done;
  }
}

}  // namespace
