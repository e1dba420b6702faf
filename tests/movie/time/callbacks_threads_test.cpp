/*
 * Arms callbacks on time bases and lets time pass by exact milliseconds on a stopped clock, to see
 * when, how often and on which thread they run. Most procedures get a pointer to a local record as
 * their reference word and write there what they saw, for the test to read afterwards. A callback
 * whose type names no thread waits for TaskMovies. The fixture's time base stands still until a
 * test sets a rate, so callbacks can be armed first.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>

#include <atomic>
#include <future>
#include <thread>

namespace lumenfold {
namespace {

using platform::letTimePass;

struct Calls {
  // Atomic because callbacks write these on other threads. In note the count goes up last, so
  // whoever sees the new count also sees the thread and time that belong to it.
  std::atomic<int> count = 0;
  std::atomic<std::thread::id> thread;
  std::atomic<TimeValue> millisecond = 0;

  static void note(TimeCallback callback, Word reference) {
    Calls& calls = *fromWord<Calls*>(reference);
    calls.millisecond = TimeBaseGetTime(TimeCallbackGetTimeBase(callback), 1000, nullptr);
    calls.thread = std::this_thread::get_id();
    ++calls.count;
  }
};

class Callbacks : public testing::Test {
 protected:
  Callbacks() {
    RegisterMovieClient();
    base = TimeBaseNew();
  }
  ~Callbacks() override { UnregisterMovieClient(); }

  // Values are milliseconds, as the scale is fixed at 1000. Only the address of calls is handed
  // on, so the object must live as long as the callback can run.
  TimeCallback schedule(Calls& calls, std::uint16_t type, std::int32_t flags,
                        std::int32_t value = 0) {
    const TimeCallback callback = TimeCallbackNew(base, type);
    EXPECT_EQ(TimeCallbackSchedule(callback, Calls::note, toWord(&calls), flags, value, 1000),
              noError);
    return callback;
  }

  void startPalindromeOfASecond() {
    const ScaledTime start{0, 1000, base}, stop{1000, 1000, base};
    TimeBaseSetStartTime(base, &start);
    TimeBaseSetStopTime(base, &stop);
    TimeBaseSetFlags(base, timeBasePalindrome);
    TimeBaseSetRate(base, fixedOne);
  }

  // Members are built before the constructor's body and destroyed after the destructor's, so this
  // clock is in place from before the client registers until after it leaves.
  platform::StoppedClock stoppedClock;
  TimeBase base;
};

std::thread::id serviceThread() {
  std::promise<std::thread::id> id;
  ServiceTask task{
      nullptr, 0,
      [](Word to) { fromWord<decltype(id)*>(to)->set_value(std::this_thread::get_id()); },
      toWord(&id)};
  QueueServiceThreadTask(&task);
  letTimePass(0);
  return id.get_future().get();
}

TEST_F(Callbacks, EachKindFiresOnceOnTheThreadThatItsTypeNames) {
  const std::uint16_t threads[] = {0, callbackOnClockThread, callbackOnServiceThread};
  Calls atTime[3], onRate[3], onJump[3], atStop[3];
  const ScaledTime stop{500, 1000, base};
  TimeBaseSetStopTime(base, &stop);
  // Index 0 runs in TaskMovies, 1 on the clock thread or within the call that makes the change,
  // and 2 on the service thread.
  for (int i = 0; i < 3; ++i) {
    schedule(atTime[i], callbackAtTime | threads[i], whenGoingForward, 300);
    schedule(onRate[i], callbackOnRateChange | threads[i], 0);
    schedule(onJump[i], callbackOnTimeJump | threads[i], 0);
    schedule(atStop[i], callbackAtStartOrStop | threads[i], whenStopIsReached);
  }
  // The second round repeats the jump, the rate change, the passage of 300 and the stop at 500,
  // yet the counts stay at 1 because nothing arms the callbacks again.
  for (int round = 0; round < 2; ++round) {
    TimeBaseSetTimeValue(base, 100, 1000);
    TimeBaseSetRate(base, (round + 1) * fixedOne);
    letTimePass(1000);
  }
  for (const Calls* calls : {atTime, onRate, onJump, atStop}) EXPECT_EQ(calls[0].count, 0);
  TaskMovies(nullptr, 0);

  const std::thread::id own = std::this_thread::get_id(), service = serviceThread();
  for (const Calls* calls : {atTime, onRate, onJump, atStop}) {
    for (int i = 0; i < 3; ++i) EXPECT_EQ(calls[i].count, 1) << i;
    EXPECT_EQ(calls[0].thread, own);
    // Rate changes and jumps are made by calls on this thread, and the callback runs right within
    // them; that a time is reached is noticed elsewhere.
    EXPECT_EQ(calls[1].thread == own, calls == onRate || calls == onJump);  // who noticed it
    EXPECT_NE(calls[1].thread, service);
    EXPECT_EQ(calls[2].thread, service);
  }
  // Index 0 is left out because TaskMovies runs it later, when the time base already stands at
  // 500.
  for (const int i : {1, 2}) {
    EXPECT_EQ(atTime[i].millisecond, 300);
    EXPECT_EQ(atStop[i].millisecond, 500);
  }
}

TEST_F(Callbacks, NeverComeBeforeTheirTime) {
  static constexpr std::uint32_t month = 30u * 86'400'000;
  const struct {
    TimeValue value;
    TimeScale scale;
    FixedPoint rate;
    // The exact wait, rounded up: 301/600 s is 501.67 ms, so 502, and 100 ms at rate 3/2 take
    // 66.67, so 67. A month of 30 days is 2,592,000,000 ms, too many for a signed 32-bit integer.
    std::uint32_t after;  // milliseconds
  } cases[] = {
      {300, 600, fixedOne, 500},      {301, 600, fixedOne, 502},
      {44099, 44100, fixedOne, 1000}, {100, 1000, fixedOne * 3 / 2, 67},
      {1, 1000, fixedOne / 8, 8},     {-100, 1000, -fixedOne * 3, 34},
      {-1, 44100, -fixedOne / 3, 1},  {30 * 86'400, 1, fixedOne, month},
  };
  struct Call {
    TimeScale scale;
    std::atomic<int> count;
    std::atomic<TimeValue> time;
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(testing::Message() << each.value << "/" << each.scale << " at " << each.rate);
    TimeBaseSetRate(base, 0);
    TimeBaseSetTimeValue(base, 0, 1);
    TimeBaseSetRate(base, each.rate);
    Call call{each.scale, 0, 0};
    const TimeCallback callback = TimeCallbackNew(base, callbackAtTime | callbackOnClockThread);
    const auto note = [](TimeCallback own, Word reference) {
      Call& noted = *fromWord<Call*>(reference);
      noted.time = TimeBaseGetTime(TimeCallbackGetTimeBase(own), noted.scale, nullptr);
      ++noted.count;
    };
    TimeCallbackSchedule(callback, note, toWord(&call), whenGoingForward | whenGoingBackward,
                         each.value, each.scale);
    letTimePass(each.after - 1);
    EXPECT_EQ(call.count, 0);
    letTimePass(1);
    EXPECT_EQ(call.count, 1);
    // Positive if the callback came too early, whichever way the time runs.
    const TimeValue early = each.rate > 0 ? each.value - call.time : call.time - each.value;
    EXPECT_LE(early, 0);
    TimeCallbackDispose(callback);
  }
}

TEST_F(Callbacks, WaitForATimeBehindTheEndUntilTheEndMoves) {
  const TimeBase slave = TimeBaseNew();
  TimeBaseSetMaster(slave, base, nullptr);
  const auto setStop = [this](std::int64_t milliseconds) {
    const ScaledTime stop{milliseconds, 1000, base};
    TimeBaseSetStopTime(base, &stop);
  };
  // The base halts at 500 and the slave, at half its rate, at 250, so 600 and 300 stay out of
  // reach.
  setStop(500);
  Calls atEnd, behind, inSlave, inSlaveBehind;
  constexpr std::uint16_t type = callbackAtTime | callbackOnClockThread;
  schedule(atEnd, type, whenGoingForward, 500);
  schedule(behind, type, whenGoingForward, 600);
  for (const auto& [calls, time] : {std::pair(&inSlave, 250), std::pair(&inSlaveBehind, 300)})
    TimeCallbackSchedule(TimeCallbackNew(slave, type), Calls::note, toWord(calls), whenGoingForward,
                         time, 1000);
  TimeBaseSetRate(slave, fixedOne / 2);
  TimeBaseSetRate(base, fixedOne);
  letTimePass(2000);
  for (const Calls* calls : {&atEnd, &inSlave}) EXPECT_EQ(calls->count, 1);
  for (const Calls* calls : {&behind, &inSlaveBehind}) EXPECT_EQ(calls->count, 0);
  // With the end at 700 the base goes on from 500, the time spent waiting not counted, and meets
  // 600 after 100 ms; the slave is then at 300.
  setStop(700);
  letTimePass(99);
  EXPECT_EQ(behind.count, 0);
  letTimePass(1);
  EXPECT_EQ(behind.count, 1);
  EXPECT_EQ(inSlaveBehind.count, 1);
}

TEST_F(Callbacks, ATimeCountsOnlyInItsDirectionAndAPassedOneAtOnce) {
  Calls forward, backward, passed;
  schedule(forward, callbackAtTime | callbackOnClockThread, whenGoingForward, -100);
  schedule(backward, callbackAtTime | callbackOnClockThread, whenGoingBackward, -100);
  // Going backward from 0, the time 50 already lies behind, so this one is due as soon as the time
  // base moves.
  const TimeCallback callback =
      schedule(passed, callbackAtTime | callbackOnClockThread, whenGoingBackward, 50);
  // The refused call must leave the earlier schedule in force, or passed would not be counted
  // below.
  EXPECT_EQ(TimeCallbackSchedule(callback, Calls::note, 0, 0, 0, 0), parameterError);
  letTimePass(500);
  EXPECT_EQ(passed.count, 0) << "a stopped time base fires nothing";
  // At this rate 45 ms lead to -90, and 5 more to -100.
  TimeBaseSetRate(base, -2 * fixedOne);
  letTimePass(45);
  EXPECT_EQ(passed.count, 1);
  EXPECT_EQ(backward.count, 0);
  letTimePass(5);
  EXPECT_EQ(backward.count, 1);
  EXPECT_EQ(forward.count, 0);
}

TEST_F(Callbacks, ATimeComesAlsoAfterAPalindromesTurnThatNobodyHasSeen) {
  startPalindromeOfASecond();
  // The time turned at 1000 and is now at 600 on its way back, so 300 is still 300 ms away.
  letTimePass(1400);
  Calls backward;
  schedule(backward, callbackAtTime | callbackOnClockThread, whenGoingBackward, 300);
  letTimePass(300);
  EXPECT_EQ(backward.count, 1);
  EXPECT_EQ(backward.millisecond, 300);
}

TEST_F(Callbacks, APalindromesWayBackIsHeardOfAlsoWhenNobodyAsksForTheTime) {
  startPalindromeOfASecond();
  Calls backward, atStart;
  schedule(backward, callbackAtTime | callbackOnClockThread, whenGoingBackward, 300);
  schedule(atStart, callbackAtStartOrStop | callbackOnClockThread, whenStartIsReached);
  // After 1699 ms the time is 2000 - 1699 = 301. The next millisecond brings 300, and 300 more the
  // start.
  letTimePass(1699);
  EXPECT_EQ(backward.count, 0);
  letTimePass(1);
  EXPECT_EQ(backward.count, 1);
  EXPECT_EQ(backward.millisecond, 300);
  letTimePass(300);
  EXPECT_EQ(atStart.count, 1);
}

TEST_F(Callbacks, RatesAreCompared) {
  // Pairs of flags and expected runs when the rate becomes twice the value given. 8 fires, 12 does
  // not and 28 does again, so the flags are compared as a whole and not bit by bit.
  const std::pair<std::int32_t, int> cases[] = {{4, 0},  {8, 1},  {12, 0}, {16, 0},
                                                {20, 0}, {24, 1}, {28, 1}};
  Calls calls[std::size(cases)];
  for (std::size_t i = 0; i < std::size(cases); ++i)
    schedule(calls[i], callbackOnRateChange | callbackOnClockThread, cases[i].first, fixedOne);
  TimeBaseSetRate(base, 2 * fixedOne);
  for (std::size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(calls[i].count, cases[i].second) << cases[i].first;
  EXPECT_EQ(TimeCallbackNew(base, 5), nullptr);
}

TEST_F(Callbacks, WhatWaitsForTheClientCanBeTakenBack) {
  Calls calls;
  const TimeCallback cancelled = schedule(calls, callbackOnTimeJump, 0),
                     disposed = schedule(calls, callbackOnTimeJump, 0);
  static int tasksRun;
  DeferredTask kept{nullptr, [](DeferredTask*) { ++tasksRun; }}, taken = kept;
  // Queuing kept twice still runs it once, and taking out a task that is no longer queued gives
  // -1.
  for (DeferredTask* task : {&kept, &taken, &kept}) DeferredTaskQueue(task);
  // The jump makes both callbacks due, but they wait for TaskMovies and can be withdrawn until
  // then.
  TimeBaseSetTimeValue(base, 1, 1);
  TimeCallbackCancel(cancelled);
  TimeCallbackDispose(disposed);
  EXPECT_EQ(DeferredTaskDequeue(&taken), noError);
  EXPECT_EQ(DeferredTaskDequeue(&taken), -1);
  TaskMovies(nullptr, 0);
  EXPECT_EQ(calls.count, 0);
  EXPECT_EQ(tasksRun, 1);
}

TEST_F(Callbacks, StayArmedThroughTheLossOfAMasterAndOnANewClock) {
  const TimeBase master = TimeBaseNew();
  for (const TimeBase each : {master, base}) TimeBaseSetRate(each, fixedOne);
  Calls kept, disposed;
  schedule(kept, callbackAtTime | callbackOnClockThread, whenGoingForward, 100);
  TimeBaseSetMaster(base, master, nullptr);
  const TimeCallback callback =
      schedule(disposed, callbackAtTime | callbackOnClockThread, whenGoingForward, 100);
  // Without its master the base stands still, so 200 ms change nothing. The new clock sets it
  // going from 0, and kept comes 100 ms later.
  TimeBaseDispose(master);
  TimeCallbackDispose(callback);
  letTimePass(200);
  EXPECT_EQ(kept.count, 0);
  TimeBaseSetClock(base, 0, nullptr);
  letTimePass(100);
  EXPECT_EQ(kept.count, 1);
  EXPECT_EQ(disposed.count, 0);
}

TEST_F(Callbacks, DisposingWaitsForARunOnAnotherThreadButNotOnItsOwn) {
  static std::atomic<int> stage;
  TimeBaseSetRate(base, fixedOne);
  for (const std::uint16_t thread : {callbackOnClockThread, callbackOnServiceThread}) {
    const TimeCallback itself = TimeCallbackNew(base, callbackAtTime | thread);
    // Time goes forward and -1 has already passed, so the callback is due at once.
    TimeCallbackSchedule(
        itself, [](TimeCallback own, Word) { TimeCallbackDispose(own); }, 0, whenGoingForward, -1,
        1);
    letTimePass(0);
    EXPECT_EQ(TimeCallbackGetType(itself), 0);

    stage = 0;
    const TimeCallback slow = TimeCallbackNew(base, callbackAtTime | thread);
    const auto runUntilDisposed = [](TimeCallback own, Word) {
      // The type turns 0 once disposal has begun on the other thread. The yields then give a
      // disposal that does not wait the chance to return early and find stage still at 1.
      for (stage = 1; TimeCallbackGetType(own);) std::this_thread::yield();
      for (int i = 0; i < 1000; ++i) std::this_thread::yield();
      stage = 2;
    };
    TimeCallbackSchedule(slow, runUntilDisposed, 0, whenGoingForward, -1, 1);
    while (stage == 0) std::this_thread::yield();
    TimeCallbackDispose(slow);
    EXPECT_EQ(stage, 2);
  }
}

TEST_F(Callbacks, LeaveTheErrorOfTheClientsCallAlone) {
  Calls calls;
  TimeBaseSetRate(base, fixedOne);
  schedule(calls, callbackAtTime | callbackOnClockThread, whenGoingForward, 10);
  // Leaves an error for this thread's client. The callback calls the library on the clock thread,
  // and that must not replace the error.
  MovieStop(nullptr);
  letTimePass(10);
  EXPECT_EQ(calls.count, 1);
  EXPECT_EQ(TakeMovieError(), invalidMovieError);
}

TEST_F(Callbacks, OneThatSchedulesItselfIsNeverLostAmongChanges) {
  static std::atomic<int> runs;
  // The procedure arrives as its own reference word and has to be passed on with each new
  // schedule.
  static constexpr TimeCallbackProc again = [](TimeCallback own, Word procedure) {
    ++runs;
    const TimeValue now = TimeBaseGetTime(TimeCallbackGetTimeBase(own), 1000, nullptr);
    TimeCallbackSchedule(own, fromWord<TimeCallbackProc>(procedure), procedure, whenGoingForward,
                         now + 8, 1000);
  };
  TimeBaseSetRate(base, fixedOne);
  for (const std::uint16_t thread : {callbackOnClockThread, callbackOnServiceThread}) {
    const TimeCallback callback = TimeCallbackNew(base, callbackAtTime | thread);
    again(callback, toWord(again));
    for (int i = 0; i < 2000; ++i) {
      platform::putClockForward(5);
      // The rate alternates between fixedOne and one more, so each round makes a real change,
      // which may fall between a run and its next schedule. Every seventh round also sets the
      // clock anew.
      TimeBaseSetRate(base, fixedOne + i % 2);
      if (i % 7 == 0) TimeBaseSetClock(base, 0, nullptr);
    }
    letTimePass(0);
    runs = 0;
    // Runs are 8 ms apart, so at least two fit into 20 ms if the chain has survived.
    letTimePass(20);
    EXPECT_GE(runs, 2);
    TimeCallbackDispose(callback);
  }
}

}  // namespace
}  // namespace lumenfold
