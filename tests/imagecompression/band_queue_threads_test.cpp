// Frames that wait for their time, in the two codecs that use the queue directly.
#include <lumenfold/platform/clock.h>

#include <mutex>

#include "support/band_requests.h"
#include "support/plain_pixels.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

struct Report {
  int frame, result, flags;
  int shown;  // the frame that the destination held then
  friend bool operator==(const Report&, const Report&) = default;
  friend void PrintTo(const Report& r, std::ostream* out) {
    *out << r.frame << ": " << r.result << ", " << r.flags << ", shown " << r.shown;
  }
};
using Reports = std::vector<Report>;

constexpr int drawnFlags = 0x13, droppedFlags = 0x43, cancelledFlags = 3, missedFlags = 0x33;

/// Frame n is due after n × 10 ms, and is grey of level n.
class BandQueueOf : public testing::TestWithParam<FourCharacterCode> {
 protected:
  void SetUp() override {
    RegisterMovieClient();
    base = TimeBaseNew();
    for (int n = 0; n < 256; ++n) {
      const auto level = static_cast<std::uint8_t>(n);
      // The raw image has four bytes to a pixel, all equal to the level. In the other codec every
      // second byte is 0, which keeps the pixel grey.
      const std::uint8_t chroma = GetParam() == rawCodecType ? level : 0;
      frames[n] = {this, n, {level, chroma, level, chroma, level, chroma, level, chroma}};
    }
    shown.emplace(image, world.port());
    ASSERT_EQ(shown->draw(), noError);
    request.sequence = shown->sequence;
    ASSERT_EQ(CodecPreflightDecompress(codec, &request), noError);
    // Time starts running after the preflight, so that the due times count from a codec that is
    // ready.
    TimeBaseSetRate(base, fixedOne);
  }
  void TearDown() override {
    // The codec closes first: frames still waiting in it were queued with this sequence and time
    // base.
    codec = OwnedInstance();
    shown.reset();
    TimeBaseDispose(base);
    UnregisterMovieClient();
  }

  // With a scale of 100, value n means n × 10 ms. A dueAt of 0 or more replaces that time, but the
  // frame keeps its number, data and refcon.
  std::int32_t queue(int n, int dueAt = -1) {
    const FrameTimeRecord when{
        .value = dueAt < 0 ? n : dueAt, .scale = 100, .base = base, .rate = fixedOne};
    request.data = frames[n].data;
    request.frameTime = &when;
    request.completionProc = {report, toWord(&frames[n])};
    return CodecBandDecompress(codec, &request);
  }

  Reports takeReports() {
    const std::lock_guard lock(mutex);
    return std::exchange(reports, {});
  }

  struct Frame {
    BandQueueOf* test;
    int number;
    std::uint8_t data[8];
  };

  // The refcon is the address of an element of frames, which therefore has to stay in place while
  // anything is queued. The pixel is read at once, before a later frame can replace it, and its
  // low byte is the level of the frame on show.
  static void report(ErrorCode result, std::uint16_t flags, Word refcon) {
    const Frame& frame = *reinterpret_cast<Frame*>(refcon);
    const int shown = flags == drawnFlags ? frame.test->world.pixels().get(0, 0) & 255 : 0;
    // Queues the successor from within the report. This comes before the lock, because a report
    // made during that call would lock the same mutex again, and it isn't recursive.
    if (flags == missedFlags) frame.test->queue(frame.number + 1);
    const std::lock_guard lock(frame.test->mutex);
    frame.test->reports.push_back({frame.number, result, flags, shown});
  }

  const platform::StoppedClock stopped;
  const plain::World world{pixelFormat::bgra, {0, 0, 1, 2}};
  DescribedImage image{GetParam(), GetParam() == rawCodecType ? 32 : 24, 2, 1,
                       std::vector<std::uint8_t>(8)};
  std::optional<ShownImage> shown;
  OwnedInstance codec{OpenFirstMatchingInstance(decompressorType, GetParam())};
  BandRequestFor request{image, world.port()};
  TimeBase base = nullptr;
  Frame frames[256];
  std::mutex mutex;
  Reports reports;
};

TEST_P(BandQueueOf, ThirtyFramesAppearInTheirOrderAndAtTheirTime) {
  for (int n = 1; n <= 30; ++n) ASSERT_EQ(queue(n), noError);
  // Thirty waiting frames fill the queue. The raw codec refuses the next with the error alone,
  // while the other one reports the refused frame as well.
  EXPECT_EQ(queue(31), frameQueueError);
  EXPECT_EQ(takeReports().size(), GetParam() == rawCodecType ? 0u : 1u);
  // Moves the checks to 5 ms after each due time: frame 1, due at 10 ms, is still missing at 5 and
  // has been drawn at 15.
  platform::letTimePass(5);
  for (int n = 1; n <= 30; ++n) {
    ASSERT_EQ(takeReports(), Reports());
    platform::letTimePass(10);
    ASSERT_EQ(takeReports(), Reports({{n, 0, drawnFlags, n}}));
  }
  EXPECT_EQ(CodecBusy(codec, nullptr), 0);
  EXPECT_EQ(queue(31), noError);
}

TEST_P(BandQueueOf, ASequenceSchedulesItsFramesThere) {
  for (int n = 1; n <= 3; ++n) {
    const FrameTimeRecord when{.value = n, .scale = 100, .base = base, .rate = fixedOne};
    const CodecCompletionProc completion{report, toWord(&frames[n])};
    ASSERT_EQ(RunDecompressionFrameWithParams(shown->sequence, frames[n].data, 8, 0, nullptr,
                                              &completion, &when),
              noError);
  }
  // At 25 ms the frames due at 10 and 20 have been drawn. The third, due at 30, is still waiting
  // when the sequence goes, and is reported as cancelled.
  platform::letTimePass(25);
  shown.reset();
  EXPECT_EQ(takeReports(),
            Reports({{1, 0, drawnFlags, 1}, {2, 0, drawnFlags, 2}, {3, -1, cancelledFlags}}));
}

TEST_P(BandQueueOf, DroppingFlushingAndClosingLeaveNothingBehind) {
  for (int n = 1; n <= 6; ++n) ASSERT_EQ(queue(n), noError);
  // Takes frame 1 out, with result 0, and the next call takes out frame 6, with -1. By 35 ms
  // frames 2 and 3 are drawn, and the flush cancels 4 and 5. The further 50 ms would bring out
  // anything that was still scheduled.
  CodecDropQueuedFrame(codec, dropOldestFrame);
  CodecDropQueuedFrame(codec, withdrawNewestFrame);
  platform::letTimePass(35);
  CodecFlush(codec);
  platform::letTimePass(50);
  EXPECT_EQ(takeReports(), Reports({{1, 0, droppedFlags},
                                    {6, -1, cancelledFlags},
                                    {2, 0, drawnFlags, 2},
                                    {3, 0, drawnFlags, 3},
                                    {4, -1, cancelledFlags},
                                    {5, -1, cancelledFlags}}));
  ASSERT_EQ(queue(20), noError);
  codec = OwnedInstance();
  platform::letTimePass(500);
  EXPECT_EQ(takeReports(), Reports({{20, -1, cancelledFlags}}));
  // Level 3 is the last that was drawn: frame 20, due at 200 ms, went with its codec at 85 ms.
  EXPECT_EQ(world.pixels().get(0, 0), 0x030303u);
}

TEST_P(BandQueueOf, WhatFollowsAFrameThatMissedTheScreenHasItsTurn) {
  const TestWindow window({100, 100, 200, 200});
  shown.emplace(image, window);
  ASSERT_EQ(shown->draw(), noError);
  request.sequence = shown->sequence;
  ASSERT_EQ(CodecPreflightDecompress(codec, &request), noError);
  // Lies exactly over the first window, so nothing of the frame can be seen. Frame 1 is missed and
  // its report queues frame 2, missed at 20 ms. Frame 3 is due at 30, after the check at 25.
  const TestWindow cover({100, 100, 200, 200});
  ASSERT_EQ(queue(1), noError);
  platform::letTimePass(25);
  EXPECT_EQ(takeReports(), Reports({{1, -1, missedFlags}, {2, -1, missedFlags}}));
}

TEST_P(BandQueueOf, EveryFrameIsReportedOnceWhileTheClientInterferes) {
  for (int round = 0; round < 8; ++round) {
    std::vector<int> wanted, got;
    for (int n = 0; n < 256; ++n) {
      // All frames are due at 0. A refused frame counts for the codec that reports refusals too,
      // but not for the raw one.
      if (queue(n, 0) == noError || GetParam() != rawCodecType) wanted.push_back(n);
      platform::putClockForward(1);
      // The frames picked here are 7 apart, so n & 1 alternates between the two kinds of drop. In
      // round 7 nothing is dropped, as n % 7 stays below 7.
      if (n % 7 == round) CodecDropQueuedFrame(codec, n & 1);
      if (n % 23 == round) CodecFlush(codec);
    }
    platform::letTimePass(200);
    for (const Report& each : takeReports()) got.push_back(each.frame);
    // Drops and flushes may change the order of the reports. Sorted, the list still shows a frame
    // that was lost or reported twice.
    std::sort(got.begin(), got.end());
    ASSERT_EQ(got, wanted);
  }
}

INSTANTIATE_TEST_SUITE_P(Codecs, BandQueueOf, testing::Values(rawCodecType, "yuv2"_4cc));

using RawBandQueue = BandQueueOf;
INSTANTIATE_TEST_SUITE_P(Codecs, RawBandQueue, testing::Values(rawCodecType));

TEST_P(RawBandQueue, ABandKeepsItsOwnSteps) {
  frames[1].data[7] = 9, frames[2].data[7] = 8;  // the blue of the second pixel
  // Mirrors the image across its width of 2, so the second pixel lands at 0, 0 and a blue of 9 is
  // read there. The matrix then changes while frame 1 waits. Frame 2 isn't mirrored and shows its
  // first pixel, level 2, instead of 8.
  request.ownMatrix = scaledAndMoved(-1, 1, 2, 0);
  request.matrixClass = scaleTranslateKind;
  ASSERT_EQ(queue(1), noError);
  request.ownMatrix = scaledAndMoved(1, 1.25);
  ASSERT_EQ(queue(2), noError);
  platform::letTimePass(25);
  EXPECT_EQ(takeReports(), Reports({{1, 0, drawnFlags, 9}, {2, 0, drawnFlags, 2}}));
}

}  // namespace
}  // namespace lumenfold
