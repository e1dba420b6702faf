/*
 * Checks the arithmetic of scaled times and the way time bases run, hold, loop, turn and follow
 * one another. The fixture registers a movie client and makes one time base while a stopped clock
 * is in force, so time passes only when a test calls putClockForward and the expected values can
 * be exact. A test usually sets range, flags and rate, moves the clock and then reads the time,
 * which also brings the base's state up to date. The later tests link several bases by master and
 * by clock, and convert moments between them.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>

namespace lumenfold {
namespace {

using platform::putClockForward;

class TimeBases : public testing::Test {
 protected:
  // The member stoppedClock is constructed before this body runs, so the base never sees the real
  // clock. For the same reason it outlives the unregistering in the destructor.
  TimeBases() {
    RegisterMovieClient();
    base = TimeBaseNew();
  }
  ~TimeBases() override { UnregisterMovieClient(); }

  static TimeValue milliseconds(TimeBase of) { return TimeBaseGetTime(of, 1000, nullptr); }
  void setRange(std::int64_t start, std::int64_t stop, TimeScale scale = 1000) {
    const ScaledTime from{start, scale, nullptr}, to{stop, scale, nullptr};
    TimeBaseSetStartTime(base, &from);
    TimeBaseSetStopTime(base, &to);
  }

  platform::StoppedClock stoppedClock;
  TimeBase base;
};

TEST(ScaledTimes, RescalingCutsAndSometimesAddsOne) {
  // Neither plain cutting nor rounding gives these results: 1/3 s is 333.33 ms and becomes 334,
  // yet 1/600 s is 1.67 ms and becomes 1. Negative values are cut towards zero, a result too large
  // for 64 bits stays at INT64_MAX, and a scale of 0 counts as 1, so 5 becomes 5 * 600 = 3000.
  const struct {
    std::int64_t value;
    TimeScale from, to;
    std::int64_t expected;
  } cases[] = {{1, 3, 1000, 334},
               {1, 600, 1000, 1},
               {999, 1000, 600, 599},
               {-999, 1000, 600, -599},
               {INT64_MAX, 600, 1000, INT64_MAX},
               {5, 0, 600, 3000}};
  for (const auto& each : cases) {
    ScaledTime time{each.value, each.from, nullptr};
    ScaledTimeConvertScale(&time, each.to);
    EXPECT_EQ(time.value, each.expected) << each.value;
  }
}

TEST_F(TimeBases, AreHeldAtTheirEndsWhileTheTimeRunsOnBeneath) {
  EXPECT_EQ(TimeBaseGetStopTime(base, 2'000'000, nullptr), INT32_MAX);
  EXPECT_EQ(TimeBaseGetStartTime(base, 2'000'000, nullptr), INT32_MIN);
  setRange(100, 500);
  // The new base stands at 0, before the range, and so reads as its start.
  EXPECT_EQ(milliseconds(base), 100);
  TimeBaseSetRate(base, 2 * fixedOne);
  putClockForward(300);
  ScaledTime beneath;
  EXPECT_EQ(TimeBaseRefreshTime(base, &beneath), timeHeldAtStop);
  // The time beneath is not held: 100 + 2 * 300 = 700 ms, given here in millionths of a second.
  EXPECT_EQ(beneath.value, 700'000);
  EXPECT_EQ(milliseconds(base), 500);
  TimeBaseSetRate(base, -fixedOne);
  // The new rate counts from the held 500, not from the 700 beneath: 500 - 401 = 99 falls just
  // before the start, while 700 - 401 = 299 would still lie inside the range.
  putClockForward(401);
  EXPECT_EQ(TimeBaseRefreshTime(base, nullptr), timeHeldAtStart);
  TimeBaseSetFlags(base, timeBaseFixed);
  // 300 lies within the range, so reading 100 afterwards shows that a fixed base ignores the new
  // value.
  TimeBaseSetTimeValue(base, 300, 1000);
  EXPECT_EQ(milliseconds(base), 100);
}

TEST_F(TimeBases, GoOnFromTheEndThatHeldThem) {
  // Whole seconds, so -1000 ms and 2000 ms, on either side of the range 0 to 500 used below.
  const ScaledTime earlier{-1, 1, base}, later{2, 1, base};
  const struct {
    const char* what;
    FixedPoint rate;
    void (*release)(TimeBase, const ScaledTime& earlier, const ScaledTime& later);
    // Time spent waiting at an end is lost. The first case runs from 250 to the stop at 500, and
    // 100 ms after the release it is at 600, not 3350. The second leaves 0 at double speed
    // backwards for -200, and the third wraps from 500 to 0 and reaches 100.
    TimeValue expected;
  } cases[] = {
      {"a later stop", fixedOne,
       [](TimeBase on, const ScaledTime&, const ScaledTime& to) { TimeBaseSetStopTime(on, &to); },
       600},
      {"an earlier start", -fixedOne * 2,
       [](TimeBase on, const ScaledTime& to, const ScaledTime&) { TimeBaseSetStartTime(on, &to); },
       -200},
      {"looping", fixedOne,
       [](TimeBase on, const ScaledTime&, const ScaledTime&) {
         TimeBaseSetFlags(on, timeBaseLoops);
       },
       100},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    // The case before has changed range, flags and rate, so each one is put back. The range comes
    // before the value, for 250 has to lie inside it.
    TimeBaseSetRate(base, 0);
    TimeBaseSetFlags(base, 0);
    setRange(0, 500);
    TimeBaseSetTimeValue(base, 250, 1000);
    TimeBaseSetRate(base, each.rate);
    putClockForward(3000);
    each.release(base, earlier, later);
    putClockForward(100);
    EXPECT_EQ(milliseconds(base), each.expected);
  }
}

TEST_F(TimeBases, RunOnWhenTheMillisecondsOutgrow32Bits) {
  // 1,728,000,000 ms still fits one step. The second step takes the sum past the signed 32-bit
  // limit, and the third, at 5,184,000,000, past the unsigned one.
  constexpr std::uint32_t twentyDays = 20 * 86'400'000;
  TimeBaseSetRate(base, fixedOne);
  for (int step = 1; step <= 3; ++step) {
    putClockForward(twentyDays);
    EXPECT_EQ(TimeBaseGetTime(base, 1, nullptr), step * 20 * 86'400);
  }
}

TEST_F(TimeBases, LoopsEndWhateverTheirRange) {
  TimeBaseSetFlags(base, timeBaseLoops);
  TimeBaseSetRate(base, fixedOne);
  setRange(0, 7, 1'000'000);
  for (int i = 0; i < 3; ++i)
    putClockForward(2'000'000'000);  // also beyond 32 bits of milliseconds
  // A range of 7 millionths of a second is passed through an enormous number of times, so stepping
  // through the loops one by one would hardly end. The scale 0 gives the base's own units, in
  // which 6,000,000,000,000 % 7 is 6.
  EXPECT_EQ(TimeBaseGetTime(base, 0, nullptr), 6'000'000'000'000 % 7);
  // With the stop before the start there is no length to divide by, and the base stays at its
  // start.
  setRange(900, 200);
  putClockForward(5);
  EXPECT_EQ(milliseconds(base), 900);
}

TEST_F(TimeBases, APalindromeTurnsOnceWhenItLandsOnItsStop) {
  setRange(0, 100);
  TimeBaseSetFlags(base, timeBasePalindrome);
  TimeBaseSetRate(base, fixedOne);
  putClockForward(100);
  // The clock does not move between the two passes. The second reading finds the base still on its
  // stop and must not turn the rate forward again.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(milliseconds(base), 100);
    EXPECT_EQ(TimeBaseGetRate(base), -fixedOne);
  }
}

TEST_F(TimeBases, SlavesKeepTheirTimeThroughEveryChangeOfSource) {
  const TimeBase master = TimeBaseNew();
  TimeBaseSetTimeValue(base, 40, 1000);
  TimeBaseSetRate(base, 3 * fixedOne);
  TimeBaseSetRate(master, fixedOne / 2);
  TimeBaseSetMaster(base, master, nullptr);
  // This would close a circle, so it is refused and master stays without a master.
  TimeBaseSetMaster(master, base, nullptr);
  EXPECT_EQ(TimeBaseGetMaster(master), nullptr);
  EXPECT_EQ(TimeBaseGetEffectiveRate(base), 3 * fixedOne / 2);
  putClockForward(100);
  // The rates multiply, 3 * 1/2, so 100 ms add 150 to the 40 set before.
  EXPECT_EQ(milliseconds(base), 190);

  TimeBaseDispose(master);
  putClockForward(100);
  // Without its master the slave keeps the time it had but stands still.
  EXPECT_EQ(milliseconds(base), 190);
  EXPECT_EQ(TimeBaseSetClock(base, 12345, nullptr), badComponentError);
  // Clock 0 sets it going again with its own rate of 3: 190 + 300 = 490. The failed call before
  // has changed nothing.
  TimeBaseSetClock(base, 0, nullptr);
  putClockForward(100);
  EXPECT_EQ(milliseconds(base), 490);
}

TEST_F(TimeBases, AChainHasAtMostTen) {
  int length = 1;
  for (TimeBase last = base; length < 20; ++length) {
    const TimeBase next = TimeBaseNew();
    // The exchange hands over the previous end of the chain as master and makes next the new end.
    // A refused link shows as a missing master, and length then counts the bases joined so far,
    // the first included.
    TimeBaseSetMaster(next, std::exchange(last, next), nullptr);
    if (!TimeBaseGetMaster(next)) break;
  }
  EXPECT_EQ(length, 10);
}

// A clock component of 100 units a second that runs at a quarter of real time. The test moves now
// by hand, and both routines return 0 for success through the comma.
struct SlowClock {
  static inline std::int64_t now = 1000;
  std::int32_t getTime(ScaledTime* out) { return *out = {now, 100, nullptr}, 0; }
  std::int32_t getRate(FixedPoint* out) { return *out = fixedOne / 4, 0; }
};

TEST_F(TimeBases, AConvertedMomentIsTheOneAtWhichTheOtherGetsThere) {
  const ComponentDescription description{clockComponentType, "slow"_4cc, "test"_4cc, 0, 0};
  using Table = ComponentSelectorTable<SlowClock, 1, Answers<ClockGetTime, &SlowClock::getTime>,
                                       Answers<ClockGetRate, &SlowClock::getRate>>;
  const OwnedInstance clock(OpenComponentInstance(
      RegisterComponentEntry(&description, Table::answer, 0, nullptr, nullptr, nullptr)));
  const TimeBase slave = TimeBaseNew(), sibling = TimeBaseNew(), stranger = TimeBaseNew();
  TimeBaseSetMaster(slave, base, nullptr);
  TimeBaseSetClock(stranger, clock, nullptr);
  int place = 0;
  for (const TimeBase each : {base, slave, sibling, stranger}) {
    // Rates 1 to 4 and times 70, 140, 210 and 280 ms. The base reaches 270 after 200 ms, when the
    // slave is at 140 + 2 * 200 = 540, the sibling at 810 and the stranger at 280 + 4 * 50 = 480.
    TimeBaseSetRate(each, ++place * fixedOne);
    TimeBaseSetTimeValue(each, place * 70, 1000);
  }
  ScaledTime inBase{270, 1000, base}, inSlave = inBase, inSibling = inBase, inStranger = inBase;
  ScaledTimeConvertToBase(&inSlave, slave);
  ScaledTimeConvertToBase(&inSibling, sibling);
  ScaledTimeConvertToBase(&inStranger, stranger);
  putClockForward(200);
  // 5 units of 1/100 s are 50 ms, the quarter of 200 ms that this clock's rate promises. Without
  // this line the stranger would not move.
  SlowClock::now += 5;
  for (ScaledTime converted : {inSlave, inSibling, inStranger}) {
    EXPECT_EQ(converted.value, TimeBaseGetTime(converted.base, converted.scale, nullptr));
    // Two moments of different bases are brought together before they are subtracted. The
    // difference is a duration and so belongs to no base.
    ScaledTimeSubtract(&converted, &inBase);
    EXPECT_EQ(converted.value, 0);
    EXPECT_EQ(converted.base, nullptr);
  }
  TimeBaseDispose(stranger);
  EXPECT_EQ(VersionRequest(clock), 1) << "a shared clock stays open";
}

TEST_F(TimeBases, ZeroFallsOnAMomentOfTheMaster) {
  const TimeBase slave = TimeBaseNew();
  TimeBaseSetMaster(slave, base, nullptr);
  for (const TimeBase each : {base, slave}) TimeBaseSetRate(each, fixedOne);
  const ScaledTime zero{250, 1000, base};
  TimeBaseSetZero(slave, &zero);
  putClockForward(300);
  EXPECT_EQ(milliseconds(slave), 50);
}

TEST_F(TimeBases, ReachesExactlyTheTimeToWhichItsMasterBringsIt) {
  const TimeBase slave = TimeBaseNew();
  TimeBaseSetMaster(slave, base, nullptr);
  TimeBaseSetRate(slave, fixedOne);
  for (const TimeScale scale : {600, 997, 90000}) {
    // An uneven starting point, so that an offset left over from the last scale would show.
    TimeBaseSetTimeValue(base, 1'234'567, 1'000'000);
    const ScaledTime zero{scale / 7, scale, base};
    TimeBaseSetZero(slave, &zero);
    for (int time = 0; time < 20; ++time) {
      TimeBaseSetTimeValue(base, scale / 7 + time, scale);
      EXPECT_EQ(TimeBaseGetTime(slave, scale, nullptr), time) << scale;
      const ScaledTime moment{time, scale, slave};
      // The way back: a moment of the slave sets the master. Both conversions have to agree to the
      // unit, or the slave would read one more or less than time.
      TimeBaseSetTime(base, &moment);
      EXPECT_EQ(TimeBaseGetTime(slave, scale, nullptr), time) << scale;
    }
  }
}

}  // namespace
}  // namespace lumenfold
