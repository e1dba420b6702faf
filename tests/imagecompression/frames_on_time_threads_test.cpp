// Frames that wait for their time: directly, and through a chained sequence and the codec clock.

#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>

#include <atomic>
#include <deque>

#include "images.h"
#include "support/test_windows.h"

namespace {

// Six frames at ten a second. Times are given at a scale of 1000, so their values are
// milliseconds.
constexpr int frameCount = 6, millisecondsPerFrame = 100;

// Receives the completion calls of one frame. The result starts at 1, which no expected list
// contains, so a frame that was never reported shows up. The members are atomic because the call
// may come from another thread. The record holds the address of its own report, so a report must
// not move.
struct Report {
  std::atomic<int> count = 0, result = 1;
  const CodecCompletionProc record{[](ErrorCode error, std::uint16_t, Word self) {
                                     // The result is stored before the count, so whoever sees the
                                     // count has the result too.
                                     fromWord<Report*>(self)->result = error;
                                     ++fromWord<Report*>(self)->count;
                                   },
                                   toWord(this)};
};

/// The parameter is the scale.
class FramesOnTime : public testing::TestWithParam<FixedPoint> {
 protected:
  static void SetUpTestSuite() { RegisterMovieClient(); }

  // Each frame is first shown at once by a player of its own with the same scale, and the pictures
  // it leaves are what the timed frames must produce. The order matters, since later frames build
  // on earlier ones. The time base starts only afterwards.
  FramesOnTime() {
    FilmPlayer atOnce(maker.description, pixelFormat::bgra, GetParam());
    for (int number = 0; number < frameCount; ++number) {
      atOnce.show(frames.emplace_back(maker.add(movingPicture(32, 24, 3 * number))));
      pictures.push_back(atOnce.world.image());
    }
    TimeBaseSetRate(base, fixedOne);
  }
  ~FramesOnTime() override { TimeBaseDispose(base); }

  // Each call adds a report, even if the frame is refused, so the results stand in the order of
  // the calls. A frame for number 3 is due at 300.
  ErrorCode queue(FilmPlayer& to, int number, int atFrame) {
    const FrameTimeRecord time{atFrame * millisecondsPerFrame, 1000, base, millisecondsPerFrame,
                               fixedOne};
    return to.show(frames[number], 0, &reports.emplace_back().record, &time);
  }
  ErrorCode queue(const Playing& inWindow, int number, int atFrame) {
    const FrameTimeRecord time{atFrame * millisecondsPerFrame, 1000, base, 1, fixedOne};
    return RunDecompressionFrameWithParams(inWindow.sequence, frames[number].data(), 0, 0, nullptr,
                                           &reports.emplace_back().record, &time);
  }
  std::vector<int> results() const {
    std::vector<int> all;
    // 99 marks a frame that was reported more than once.
    for (const Report& each : reports) all.push_back(each.count > 1 ? 99 : each.result.load());
    return all;
  }

  FilmMaker maker{"cvid"_4cc, 32, 24, {.temporalQuality = normalQuality}};
  std::vector<std::vector<std::uint8_t>> frames;
  std::vector<TestImage> pictures;
  // A deque keeps its elements in place as it grows, as the records need it.
  std::deque<Report> reports;
  // Declared before the time base and the player, so both are made under the stopped clock. Until
  // it is reset, tests move time forward themselves with `letTimePass`.
  std::optional<platform::StoppedClock> stopped{std::in_place};
  const TimeBase base = TimeBaseNew();
  FilmPlayer player{maker.description, pixelFormat::bgra, GetParam()};
};

TEST_P(FramesOnTime, AppearAtTheirTimeAndNotBefore) {
  TestImage before = player.world.image();
  for (int number = 0; number < frameCount; ++number)
    ASSERT_EQ(queue(player, number, number + 1), noError);
  // At the original size the frame is drawn without a buffer; at one and a half it needs one.
  EXPECT_EQ((player.outFlags & frameOutFlag::usedBuffer) != 0, GetParam() != fixedOne);
  // Sets the checks 5 milliseconds off the due times: the first frame, due at 100, is looked for
  // at 95 and again at 105, the second at 195 and 205.
  platform::letTimePass(5);
  for (int number = 0; number < frameCount; ++number) {
    platform::letTimePass(millisecondsPerFrame - 10);
    EXPECT_EQ(player.world.image(), before);
    EXPECT_EQ(reports[number].count, 0);
    platform::letTimePass(10);
    // The assignment also keeps the new picture as the one that must stay until the next frame is
    // due.
    EXPECT_EQ(before = player.world.image(), pictures[number]);
  }
  EXPECT_EQ(results(), std::vector(frameCount, 0));
}

TEST_P(FramesOnTime, ThoseThatAreDueAlreadyAppearToo) {
  // At 1000 all six, due from 0 to 500, are late. None may be skipped, because the last picture is
  // built on those before it.
  platform::letTimePass(1000);
  for (int number = 0; number < frameCount; ++number) ASSERT_EQ(queue(player, number, number), 0);
  platform::letTimePass(10);
  EXPECT_EQ(player.world.image(), pictures.back());
  EXPECT_EQ(results(), std::vector(frameCount, 0));
}

// Frame 0 appears at 100; the flush at 150 reports frames 1 and 2 with -1, and at 350 the picture
// is still the first. Frame 1 can follow again because frame 0 was the last one drawn.
TEST_P(FramesOnTime, AFlushReportsThoseThatWaitAndTheSequenceGoesOn) {
  for (int number = 0; number < 3; ++number) queue(player, number, number + 1);
  platform::letTimePass(150);
  EXPECT_EQ(FlushImageSequence(player.sequence), noError);
  platform::letTimePass(200);
  EXPECT_EQ(player.world.image(), pictures[0]);
  queue(player, 1, 4);
  queue(player, 2, 9);
  platform::letTimePass(100);
  EXPECT_EQ(player.world.image(), pictures[1]);

  // A change makes those in flight useless.
  SequenceSetAccuracy(player.sequence, lowQuality);
  // The new accuracy throws away frame 2, which waits for 900, and frame 3 builds on it. So frame
  // 3 is refused, while frame 2, sent once more, continues from frame 1.
  EXPECT_EQ(queue(player, 3, 10), frameQueueError);
  EXPECT_EQ(queue(player, 2, 5), noError);
  platform::letTimePass(1000);
  EXPECT_EQ(player.world.image(), pictures[2]);
  EXPECT_EQ(results(), (std::vector<int>{0, -1, -1, 0, -1, frameQueueError, 0}));
}

TEST_P(FramesOnTime, AFullQueueRefusesAFrameAndKeepsTheOthers) {
  int taken = 0;
  while (queue(player, 0, taken + 1) == noError) ++taken;
  // The last frame taken is due at 100 times `taken`; two more intervals leave room for it to
  // finish. The call that ended the loop has a report as well, hence the error at the end of the
  // list.
  platform::letTimePass(millisecondsPerFrame * (taken + 2));
  std::vector<int> expected(taken, 0);
  expected.push_back(frameQueueError);
  EXPECT_EQ(results(), expected);
  EXPECT_EQ(SequenceBusy(player.sequence), 0);
}

TEST_P(FramesOnTime, ASequenceMayGoWhileItsFramesAreBeingDrawn) {
  // Time runs by itself from here on, so frames may be drawn while the player goes away.
  stopped.reset();
  for (int round = 0; round < 40; ++round) {
    FilmPlayer brief(maker.description, pixelFormat::bgra, GetParam());
    // In round 8, two frames are due at once and four only after more than a day, so those still
    // wait when the player ends. Each fourth round also shows a frame without a time in between.
    for (int number = 0; number < frameCount; ++number)
      ASSERT_EQ(queue(brief, number, number < round % frameCount ? 0 : 1'000'000), noError);
    if (round % 4 == 0) {
      EXPECT_EQ(brief.show(frames[0]), noError);
    }
  }
  // Checked after all players are gone: each frame is reported exactly once, whether it was drawn
  // or dropped.
  for (const Report& each : reports) ASSERT_EQ(each.count, 1);
}

TEST_P(FramesOnTime, InAWindowTheyYieldToWhatComesOverThem) {
  const TestWindow window(rectAt(100, 100, 60, 50));
  SetCurrentPortAndDevice(window, nullptr);
  const Playing playing(maker.description);
  playing.place(maker.source.bounds, player.world.bounds);
  const platform::RECT area = window.client();
  const auto shown = [&] {
    const platform::desktop::Image screen = platform::desktop::picture();
    return paintedImage(pictures[0].width, pictures[0].height,
                        [&](int x, int y) { return screen.at(area.left + x, area.top + y); });
  };
  ASSERT_EQ(queue(playing, 0, 1), noError);
  ASSERT_EQ(queue(playing, 1, 2), noError);
  platform::letTimePass(150);
  EXPECT_EQ(shown(), pictures[0]);
  const Rectangle corner = rectAt(area.left, area.top, 10, 10);
  // A change reported for a corner of the window is enough to drop frame 1, which was waiting for
  // 200.
  NotifyScreenWatches(&corner);

  ASSERT_EQ(queue(playing, 1, 3), noError);
  // The cover comes after the frame was queued for the open window. When 300 passes, the frame
  // must be dropped rather than drawn over it.
  const TestWindow cover(rectAt(area.left + 10, area.top + 10, 80, 80));
  const TestImage covered = shown();
  platform::letTimePass(200);
  EXPECT_EQ(shown(), covered);
  EXPECT_EQ(results(), (std::vector{0, -1, -1}));
}

/// While it is flushed, frames may become due.
struct SlowToFlush {
  static void registerCodec() {
    using Table =
        ComponentSelectorTable<SlowToFlush, 0x10000, Answers<CodecFlush, &SlowToFlush::flush>>;
    const ComponentDescription kind{decompressorType, "slow"_4cc};
    RegisterComponentEntry(&kind, Table::answer, registerGlobally, nullptr, nullptr, nullptr);
  }
  std::int32_t open(InstanceReference) { return noError; }
  std::int32_t flush() {
    // 100 milliseconds pass before the flush is handed on to the "cvid" decompressor, so a frame
    // due at 100 comes due in the middle of it.
    platform::letTimePass(millisecondsPerFrame);
    return CodecFlush(delegate);
  }
  OwnedInstance delegate{OpenFirstMatchingInstance(decompressorType, "cvid"_4cc)};
};

TEST_P(FramesOnTime, ThoseMadeForAWholeWindowStayAwayWhenTheNextIsMadeForAPart) {
  SlowToFlush::registerCodec();
  const TestWindow window(rectAt(100, 100, 60, 50));
  SetCurrentPortAndDevice(window, nullptr);
  (*maker.description)->codecType = "slow"_4cc;
  const Playing playing(maker.description);
  playing.place(maker.source.bounds, player.world.bounds);
  ASSERT_EQ(queue(playing, 0, 1), noError);
  const platform::RECT area = window.client();
  const TestWindow cover(rectAt(area.left + 10, area.top + 10, 80, 80));
  const auto covered = platform::desktop::picture();
  // The second frame finds the window partly covered, so the first, made for the whole of it, is
  // flushed and comes due meanwhile. It must not touch the screen, and the second, which builds on
  // it, is refused.
  EXPECT_EQ(queue(playing, 1, 3), frameQueueError);
  EXPECT_EQ(platform::desktop::picture().pixels, covered.pixels);
}

// The original size is drawn directly, one and a half through a buffer.
INSTANTIATE_TEST_SUITE_P(, FramesOnTime, testing::Values(fixedOne, fixedOne * 3 / 2));

// ---- The clock itself --------------------------------------------------------------------------

TEST(CodecClock, FiresAtTheExactTimeOnly) {
  RegisterMovieClient();
  const OwnedInstance clock(OpenFirstMatchingInstance(clockComponentType, codecClockSubtype));
  const TimeBase base = TimeBaseNew();
  TimeBaseSetClock(base, clock, nullptr);
  TimeBaseSetRate(base, fixedOne);
  const auto set = [&](int seconds) {
    const ScaledTime time{seconds, 1};
    CodecClockSetTime(clock, &time);
  };
  // Counts how often a callback fires while `change` runs. It is disposed of before the return,
  // because it points to the local count.
  const auto firings = [&](std::uint16_t kind, int flags, int value, auto change) {
    int count = 0;
    const TimeCallback callback = TimeCallbackNew(base, kind | callbackOnClockThread);
    TimeCallbackSchedule(
        callback, [](TimeCallback, Word n) { ++*fromWord<int*>(n); }, toWord(&count), flags, value,
        1);
    change();
    TimeCallbackDispose(callback);
    return count;
  };
  set(2);
  ScaledTime now{};
  ClockGetTime(clock, &now);
  // The clock counts in fifteenths of a second, so 2 seconds are read as 30 at scale 15.
  EXPECT_EQ(std::pair(now.value, now.scale), std::pair(std::int64_t{30}, 15));
  // A callback for the present time fires without any change. Going from 3 to 5 skips 4 and does
  // not fire, and without a direction in the flags even an exact hit does not count.
  EXPECT_EQ(firings(callbackAtTime, whenGoingForward, 2, [] {}), 1);
  EXPECT_EQ(firings(callbackAtTime, whenGoingForward, 4, [&] { set(3), set(5); }), 0);
  EXPECT_EQ(firings(callbackAtTime, whenGoingForward, 6, [&] { set(6); }), 1);
  EXPECT_EQ(firings(callbackAtTime, 0, 7, [&] { set(7); }), 0);
  EXPECT_EQ(firings(callbackOnTimeJump, 0, 0, [&] { set(8); }), 1);
  const ScaledTime stop{9, 1};
  TimeBaseSetStopTime(base, &stop);
  // Setting the clock to 9 is what makes the time base reach its stop time.
  EXPECT_EQ(firings(callbackAtStartOrStop, whenStopIsReached, 0, [&] { set(9); }), 1);
  EXPECT_EQ(firings(callbackOnRateChange, whenRateIsLess | whenRateIsGreater, 0,
                    [&] { TimeBaseSetRate(base, 2 * fixedOne); }),
            0);
  // The value to compare with is 0, so stopping the time base counts as equal and fires once.
  EXPECT_EQ(firings(callbackOnRateChange, whenRateIsLess | whenRateIsEqual, 0,
                    [&] { TimeBaseSetRate(base, 0); }),
            1);
  EXPECT_EQ(CanDoRequest(clock, ClockGetRate.selector), 0);
  // The time base goes first, while the clock it runs on is still open.
  TimeBaseDispose(base);
}

}  // namespace
