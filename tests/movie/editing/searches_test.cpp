/*
 * Checks which times boundary searches give for a track, a whole movie and a single media, against
 * expected times written out by hand. The fixture builds its movie and video track anew for each
 * test, so an edit or play segment made in one test does not reach the next. The table helper
 * compares the time and duration of an answer together, while the movie walk feeds each answer
 * back in as the next starting point.
 */
#include <gtest/gtest.h>

#include "support/test_movies.h"

namespace lumenfold {
namespace {

using Found = std::pair<TimeValue, TimeValue>;
constexpr FixedPoint forward = fixedOne, backward = -fixedOne;
constexpr std::uint16_t here = boundaryMayBeHere;

struct Case {
  std::uint16_t flags;
  TimeValue from;
  FixedPoint rate;
  Found found;
};

class Searches : public testing::Test {
 protected:
  void expectInTrack(std::initializer_list<Case> cases) const {
    for (const Case& each : cases) {
      Found found;
      EXPECT_EQ(TrackFindNextBoundary(track, each.flags, each.from, each.rate, &found.first,
                                      &found.second),
                0);
      EXPECT_EQ(found, each.found) << &each - cases.begin();
    }
  }

  const MovieClientScope client;
  const MemoryMovie movie{newMovieActive};
  // The track lasts 1000 units, with samples every 100 and sync samples at 0, 300, 600 and 900.
  // The expected times in the tests depend on these figures.
  const Track track = addVideoTrack(movie, {.frameDuration = 100, .syncEvery = 3});
};

TEST_F(Searches, InATrackWithEmptyTime) {
  TrackInsertEmptySegment(track, 450, 50);  // from 500 on the media is 50 behind
  // The duration found runs from the boundary to the following one in the search direction.
  // Forward, 500 has 50 because the next sample starts at 550; backward, the edit at 450 has 450
  // because the one before it starts at 0.
  expectInTrack({{boundaryOfSample, 0, forward, {100, 100}},
                 {boundaryOfSample, 400, forward, {500, 50}},
                 {boundaryOfSample | here, 470, backward, {400, 100}},
                 {boundaryOfSample, 950, forward, {-1, 0}},
                 {boundaryOfEdit, 10, forward, {450, 50}},
                 {boundaryOfEdit | here, 450, forward, {450, 50}},
                 {boundaryOfEdit, 600, forward, {1050, 0}},
                 {boundaryOfEdit, 600, backward, {450, 450}},
                 {boundaryOfSyncSample, 0, forward, {300, 200}},
                 {boundaryOfSyncSample | here, 301, backward, {300, 300}},
                 {boundaryOfSyncSample, 301, backward, {0, 0}},
                 {boundaryOfDescription, 10, forward, {-1, 0}}});
  EXPECT_EQ(TrackFindNextBoundary(track, boundaryOfSample, 1051, forward, nullptr, nullptr),
            invalidTimeError);
}

TEST_F(Searches, ASampleBeginsAtTheFirstUnitThatShowsIt) {
  for (const TestVideo& video :
       {TestVideo{20, 1001, 30000}, TestVideo{9, 1, 7}, TestVideo{90, 1, 2000}}) {
    const Track each = addVideoTrack(movie, video);
    TrackScaleSegment(each, 7, 10, 17);
    TimeValue expected = 0, found = 0;
    while (++expected < TrackGetDuration(each)) {
      // The stretch turns units 7 to 17 into 7 to 24, so edits start at 7 and 24. These count as
      // boundaries even where the same sample goes on.
      if (sampleAt(each, expected) == sampleAt(each, expected - 1) && expected != 7 &&
          expected != 24)
        continue;
      const TimeValue before = found;
      TrackFindNextBoundary(each, boundaryOfSample, before, forward, &found, nullptr);
      ASSERT_EQ(found, expected) << video.timeScale;
      TimeValue back;
      TrackFindNextBoundary(each, boundaryOfSample, found, backward, &back, nullptr);
      ASSERT_EQ(back, before) << video.timeScale;
    }
  }
}

TEST_F(Searches, ThePlaySegmentBoundsThem) {
  MovieSetPlaySegment(movie, 250, 350);
  // The segment runs from 250 up to, but not including, 600. Its start counts as a boundary inside
  // the sample from 200, and the sample at 600 is not found from 500.
  expectInTrack({{boundaryOfSample, 0, forward, {250, 50}},
                 {boundaryOfSample, 300, forward, {400, 100}},
                 {boundaryOfSample, 500, forward, {-1, 0}},
                 {boundaryOfSample, 700, forward, {-1, 0}},
                 {boundaryOfSample | boundaryIgnoringPlaySegment, 700, forward, {800, 100}}});
  EXPECT_EQ(TrackMapToMediaTime(600, track), -1);
  TrackInsertEmptySegment(track, 200, 100);
  Found range;
  TrackGetPlayRange(track, &range.first, &range.second);
  // The empty time fills 200 to 300, so the range starts at 300 and still ends at 600.
  EXPECT_EQ(range, Found(300, 300));
  MovieSetPlaySegment(movie, -1, 0);
  MovieGetPlaySegment(movie, &range.first, &range.second);
  EXPECT_EQ(range, Found(-1, -1));
}

TEST_F(Searches, InAMovieTheNearestTrackAnswers) {
  addVideoTrack(movie, {.frames = 2, .frameDuration = 130});
  addSoundTrack(movie);
  const auto walk = [&](TimeValue time, FixedPoint rate) {
    std::vector<TimeValue> times;
    while (MovieFindNextBoundary(movie, boundaryOfStep, 1, &visualCharacteristic, time, rate, &time,
                                 nullptr) == 0 &&
           time >= 0 && times.size() < 20)
      times.push_back(time);
    return times;
  };
  // The shorter track has samples at 0 and 130, and its end at 260 is a step too. Going back from
  // 260, the first track shows the sample at 200 and offers 100, the shorter one offers 130, and
  // the later time wins.
  EXPECT_EQ(walk(0, forward), (std::vector{100, 130, 200, 260, 300, 400, 500, 600, 700, 800, 900}));
  // Backward, each track goes to the sample before the one that it shows.
  EXPECT_EQ(walk(1000, backward), (std::vector{900, 800, 700, 600, 500, 400, 300, 260, 130, 0}));
  const FourCharacterCode text = "text"_4cc;
  EXPECT_EQ(MovieFindNextBoundary(movie, boundaryOfSample, 1, &text, 0, forward, nullptr, nullptr),
            trackNotInMovieError);
}

TEST_F(Searches, InAMedia) {
  Found found;
  const Media media = TrackGetMedia(track);
  EXPECT_EQ(
      MediaFindNextBoundary(media, boundaryOfSyncSample, 650, forward, &found.first, &found.second),
      0);
  EXPECT_EQ(found, Found(900, 100));
  EXPECT_EQ(MediaFindNextBoundary(media, boundaryOfEdit, 0, forward, nullptr, nullptr),
            parameterError);
}

}  // namespace
}  // namespace lumenfold
