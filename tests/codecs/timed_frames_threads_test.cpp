// Each format's frames wait for their time, and are drawn on the clock's thread.

#include <gtest/gtest.h>

#include "codecs/timed_frames.h"
#include "support/run_length_extension.h"

using namespace lumenfold;

namespace {

struct TimedFilm : testing::TestWithParam<FourCharacterCode> {
  static constexpr int frameCount = 31, interval = 10;

  TimedFilm() {
    FilmPlayer atOnce(maker.description, 32);
    for (int number = 0; number < frameCount; ++number) {
      frames.push_back(maker.add(movingPicture(24, 16, number)));
      atOnce.show(frames.back());
      pictures.push_back(atOnce.world.image());
    }
  }

  FilmMaker maker{
      (registerRunLengthCodec(), GetParam()), 24, 16, {.temporalQuality = normalQuality}};
  std::vector<std::vector<std::uint8_t>> frames;
  std::vector<TestImage> pictures;
  TimedFrames timed;
  FilmPlayer player{maker.description, 32};
};

TEST_P(TimedFilm, ShowsThirtyFramesInOrderHoweverLateTheyAre) {
  timed.onReport = [&](const Report& report) {
    EXPECT_TRUE(report.result != noError || player.world.image() == pictures[report.frame]);
  };
  for (int number = 0; number < frameCount; ++number)
    EXPECT_EQ(timed.schedule(player, frames[number], (number + 1) * interval),
              number < 30 ? noError : frameQueueError);
  EXPECT_EQ(timed.takeReports(), (std::vector<Report>{{30, frameQueueError, 7}}));

  platform::letTimePass(interval + interval / 2);
  EXPECT_EQ(timed.takeReports(), (std::vector<Report>{{0, noError, 0x13}}));
  platform::putClockForward(1000);
  platform::letTimePass(interval);
  std::vector<Report> rest;
  for (int number = 1; number < 30; ++number) rest.push_back({number, noError, 0x13});
  EXPECT_EQ(timed.takeReports(), rest);
}

TEST_P(TimedFilm, ReportsEachFrameOnceWhenAFlushMeetsTheClock) {
  for (int round = 0; round < 10; ++round) {
    for (int number = 0; number < 20; ++number)
      ASSERT_EQ(timed.schedule(player, frames[number], 100 * round + number + 1), noError);
    platform::putClockForward(100);
    EXPECT_EQ(FlushImageSequence(player.sequence), noError);
    const std::vector<Report> reports = timed.takeReports();
    ASSERT_EQ(reports.size(), 20);
    for (int number = 0; number < 20; ++number) {
      const bool drawn = reports[number].result == noError;
      EXPECT_EQ(reports[number], (Report{20 * round + number, drawn ? 0 : -1, drawn ? 0x13 : 3}));
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Formats, TimedFilm, testing::Values("cvid"_4cc, runLengthCodecType));

}  // namespace
