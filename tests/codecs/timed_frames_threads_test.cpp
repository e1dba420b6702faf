// Each format's frames wait for their time, and are drawn on the clock's thread.

#include <gtest/gtest.h>

#include "codecs/timed_frames.h"
#include "support/direct_bands.h"
#include "support/jpeg_streams.h"
#include "support/run_length_extension.h"

using namespace lumenfold;

namespace {

// Plays short films in four formats through timed requests and checks order, pixels and the number
// of reports. The constructor makes the frames and shows each at once in a player of its own,
// keeping the results in pictures for comparison. The tests then schedule the same frames through
// timed, move the clock and read the reports. Later rounds go on with the same player, so their
// times and frame numbers continue from the earlier ones.
struct TimedFilm : testing::TestWithParam<FourCharacterCode> {
  static constexpr int frameCount = 31, interval = 10;

  TimedFilm() {
    std::optional<FilmMaker> maker;
    const FilmSettings settings{.temporalQuality = GetParam() == "yuv2"_4cc ? 0 : normalQuality};
    // JPEG frames stand alone and come from jpegOf, so that format gets no maker.
    if (GetParam() != jpegType) maker.emplace(GetParam(), 24, 16, settings);
    FilmPlayer atOnce(description, 32);
    for (int number = 0; number < frameCount; ++number) {
      const TestImage picture = movingPicture(24, 16, number);
      frames.push_back(maker ? maker->add(picture) : jpegOf(picture));
      atOnce.show(frames.back());
      pictures.push_back(atOnce.world.image());
    }
  }

  static void SetUpTestSuite() { registerRunLengthCodec(); }

  const PlainDescription description{GetParam(), 24, 16, 24};
  std::vector<std::vector<std::uint8_t>> frames;
  std::vector<TestImage> pictures;
  TimedFrames timed;
  // Declared after timed so that it is destroyed first, while its completions still have somewhere
  // to report.
  FilmPlayer player{description, 32};
};

TEST_P(TimedFilm, ShowsThirtyFramesInOrderAndDropsOnlyLateJpeg) {
  // The picture is compared during the completion, before a later frame can be drawn over it.
  // Reports with other flags are let through here.
  timed.onReport = [&](const Report& report) {
    EXPECT_TRUE(report.flags != 0x13 || player.world.image() == pictures[report.frame]);
  };
  for (int number = 0; number < frameCount; ++number)
    EXPECT_EQ(timed.schedule(player, frames[number], (number + 1) * interval),
              number < 30 ? noError : frameQueueError);
  // The 31st frame finds the queue full and is reported at once, before the clock has moved.
  EXPECT_EQ(timed.takeReports(), (std::vector<Report>{{30, frameQueueError, 7}}));

  // 15 ms reach the first frame, due at 10, but not the second, due at 20.
  platform::letTimePass(interval + interval / 2);
  EXPECT_EQ(timed.takeReports(), (std::vector<Report>{{0, noError, 0x13}}));
  // The frames left were due by 300 ms, so the jump makes them late together.
  platform::putClockForward(1000);
  platform::letTimePass(interval);
  std::vector<Report> rest;
  for (int number = 1; number < 30; ++number) {
    // A frame that is shown gives the next one up, but for the last.
    const bool dropped = GetParam() == jpegType && number % 2 == 0;
    rest.push_back({number, noError, dropped ? 0x43 : 0x13});
  }
  EXPECT_EQ(timed.takeReports(), rest);
}

TEST_P(TimedFilm, ReportsEachFrameOnceWhenAFlushMeetsTheClock) {
  for (int round = 0; round < 10; ++round) {
    for (int number = 0; number < 20; ++number)
      ASSERT_EQ(timed.schedule(player, frames[number], 100 * round + number + 1), noError);
    // The 20 frames fall due at 1 to 20 ms into the round, so they may be drawn while the flush is
    // already removing them.
    platform::putClockForward(100);
    EXPECT_EQ(FlushImageSequence(player.sequence), noError);
    const std::vector<Report> reports = timed.takeReports();
    ASSERT_EQ(reports.size(), 20);
    for (int number = 0; number < 20; ++number) {
      const bool due = reports[number].result == noError;
      const int flags = GetParam() == jpegType && reports[number].flags == 0x43 ? 0x43 : 0x13;
      // Either outcome is right for a frame: drawn or dropped with result 0, or flushed with -1
      // and flags 3. Its place in the list must still match its number.
      EXPECT_EQ(reports[number], (Report{20 * round + number, due ? 0 : -1, due ? flags : 3}));
    }
  }
}

TEST_P(TimedFilm, DrawsAFrameAtOnceWhileOthersComeDue) {
  for (int round = 0; round < 10; ++round) {
    for (int number = 0; number < 20; ++number)
      ASSERT_EQ(timed.schedule(player, frames[number], 100 * round + number + 1), noError);
    platform::putClockForward(100);
    EXPECT_EQ(player.show(frames[0]), noError);
    FlushImageSequence(player.sequence);
    // The frame shown at once has no completion, so the 20 reports belong to the scheduled ones.
    EXPECT_EQ(timed.takeReports().size(), 20);
  }
}

INSTANTIATE_TEST_SUITE_P(Formats, TimedFilm,
                         testing::Values(jpegType, "cvid"_4cc, "yuv2"_4cc, runLengthCodecType));

}  // namespace
