/*
 * Checks timer tasks, service tasks and queues as the library's own threads run them. Most timer
 * tests stop the platform's clock and move it themselves, so that they can expect exact orders and
 * times. A task notes its run and then releases a semaphore, and the test reads the notes once it
 * has acquired that. The later tests cover when a task's record may be freed, and queues that many
 * threads use at once.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <unistd.h>

#include <atomic>
#include <semaphore>
#include <thread>
#include <vector>

#include "frame/threads/timers.h"

using namespace lumenfold;

namespace {

/// Every run of a task, in order, with the time that it ran at.
struct Runs {
  std::vector<int> tasks;
  std::vector<std::uint32_t> times;
  // Released after a run has been noted, so a test that has waited for its runs may read both
  // lists without a lock.
  std::counting_semaphore<> ran{0};

  void waitFor(int count) {
    for (int i = 0; i < count; ++i) ran.acquire();
  }
};

struct NotingTask : TimerTask {
  NotingTask(Runs& all, int which) : TimerTask{.procedure = run}, runs(all), number(which) {}
  static void run(TimerTask* task) {
    // The library only knows the base record. The cast holds because this procedure is given to
    // NotingTask objects alone.
    auto* self = static_cast<NotingTask*>(task);
    self->runs.tasks.push_back(self->number);
    self->runs.times.push_back(platform::timeGetTime());
    // Before the release below, so that a task that arms itself again has done so by the time the
    // test moves the clock.
    if (self->whileRunning) self->whileRunning(self);
    self->runs.ran.release();
  }
  Runs& runs;
  int number;
  void (*whileRunning)(NotingTask*) = nullptr;
};

}  // namespace

TEST(Timers, RunInTheOrderOfTheirDueTimes) {
  const platform::StoppedClock clock;
  Runs runs;
  NotingTask a(runs, 1), b(runs, 2), c(runs, 3), early(runs, 4);
  for (NotingTask* each : {&a, &b, &c, &early}) InstallTimerTask(each);
  PrimeTimerTask(&a, 50);
  PrimeTimerTask(&b, 50);  // the same time as the first in the queue: goes before it
  PrimeTimerTask(&early, 20);
  PrimeTimerTask(&c, -50000);  // microseconds; behind the others of its time, as one is due earlier
  PrimeTimerTask(&a, 1);       // armed already: nothing changes
  // Makes them due in one step, so the order of the runs can only come from the queue.
  platform::putClockForward(60);
  runs.waitFor(4);
  EXPECT_EQ(runs.tasks, (std::vector{4, 2, 1, 3}));
}

TEST(Timers, DriftFreeTasksKeepTheirBeat) {
  const platform::StoppedClock clock;
  const std::uint32_t start = platform::timeGetTime();
  Runs runs;
  NotingTask task(runs, 1);
  InstallDriftFreeTimerTask(&task);
  task.whileRunning = [](NotingTask* self) {
    platform::putClockForward(7);  // the procedure takes its time
    // Counts from the time that the task was due, not from now: the first run was due at 20 and
    // arms itself at 27, yet the next comes at 40. The third run doesn't arm itself again.
    if (self->runs.tasks.size() < 3) PrimeTimerTask(self, 20);
  };
  PrimeTimerTask(&task, 20);
  // After the first run, 7 of the next 20 have already gone by inside the procedure, which leaves
  // 13.
  for (const std::uint32_t step : {20, 13, 13}) {
    platform::putClockForward(step);
    runs.waitFor(1);
  }
  RemoveTimerTask(&task);
  platform::putClockForward(1000);
  // The clock is at 60 + 7 + 1000 = 1067 now. The old beat is forgotten, so the task runs at 1087.
  InstallDriftFreeTimerTask(&task);  // begins anew
  PrimeTimerTask(&task, 20);
  platform::putClockForward(20);
  runs.waitFor(1);
  EXPECT_EQ(runs.times, (std::vector{start + 20, start + 40, start + 60, start + 1087}));
}

TEST(Timers, NeverRunEarlyAndLeaveTimeForServiceTasks) {
  const platform::StoppedClock clock;
  const std::uint32_t start = platform::timeGetTime();
  Runs runs;
  NotingTask often(runs, 1), other(runs, 2);
  for (NotingTask* each : {&often, &other}) InstallTimerTask(each);
  static ServiceTask serviceTask{nullptr, 0,
                                 [](Word served) { ++*fromWord<std::atomic<int>*>(served); }, 0};
  static std::atomic<int> served;
  served = 0;
  serviceTask.argument = toWord(&served);
  often.whileRunning = [](NotingTask* self) {
    // Queued in the second run, while the timer goes on arming itself. It must still get its turn
    // among the runs.
    if (self->runs.tasks.size() == 2) QueueServiceThreadTask(&serviceTask);
    if (self->runs.tasks.size() < 100) PrimeTimerTask(self, -1000);
  };
  // Negative times are microseconds, rounded up to whole milliseconds: 1 runs after one
  // millisecond and 3001 after four.
  PrimeTimerTask(&often, -1);
  PrimeTimerTask(&other, -3001);
  platform::letTimePass(5);
  RemoveTimerTask(&often);
  EXPECT_EQ(runs.tasks, (std::vector{1, 1, 1, 1, 2, 1}));
  EXPECT_EQ(runs.times,
            (std::vector{start + 1, start + 2, start + 3, start + 4, start + 4, start + 5}));
  EXPECT_EQ(served, 1);
}

TEST(Timers, AMillisecondIsAWholeOneWheneverItBegins) {
  static std::uint64_t ranAt;
  static std::binary_semaphore ran{0};
  TimerTask task = {.procedure = [](TimerTask*) {
    ranAt = platform::clockMicroseconds();
    ran.release();
  }};
  for (int round = 0; round < 20; ++round) {
    round % 2 ? InstallDriftFreeTimerTask(&task) : InstallTimerTask(&task);
    std::uint64_t start;
    // Waits for the last tenth of a millisecond. If the task ran at the next change of the
    // millisecond, it would be at most 100 microseconds late instead of a full 1000.
    do start = platform::clockMicroseconds();
    while (start % 1000 < 900);
    PrimeTimerTask(&task, 1);
    ran.acquire();
    EXPECT_GE(ranAt - start, 1000);
  }
}

TEST(Timers, RemovingTellsWhatWasStillToGo) {
  const platform::StoppedClock clock;
  TimerTask task = {.procedure = [](TimerTask*) { ADD_FAILURE() << "ran all the same"; }};
  InstallTimerTask(&task);
  PrimeTimerTask(&task, 30);
  platform::putClockForward(20);
  RemoveTimerTask(&task);
  // 20 of the 30 have gone by, and the rest is left in the record.
  EXPECT_EQ(task.due, 10);
  EXPECT_EQ(task.flags & timerTaskArmed, 0);
  // Past the time that the task was due, so a run that was still pending would fail the test.
  platform::putClockForward(20);
  RemoveTimerTask(nullptr);

  task.procedure = [](TimerTask*) {};
  PrimeTimerTask(&task, 5);
  platform::letTimePass(10);
  RemoveTimerTask(&task);
  EXPECT_EQ(task.due, 0) << "it has run";
}

TEST(Timers, LongOnesHoldNoShorterOnesUp) {
  const platform::StoppedClock clock;
  Runs runs;
  NotingTask distant(runs, 1), near(runs, 2);
  InstallTimerTask(&distant);
  InstallTimerTask(&near);
  // Whatever the clock shows, one of these due times lies beyond its signed middle.
  for (int quarter = 0; quarter < 4; ++quarter) {
    // Just short of 2^31 milliseconds, so that a signed comparison of the due times themselves
    // would put some of them in the wrong order.
    PrimeTimerTask(&distant, 0x7FFFFF00);
    PrimeTimerTask(&near, 10);
    platform::putClockForward(10);
    runs.waitFor(1);
    // A task that is still armed ignores being primed, so it is taken out before the next round.
    RemoveTimerTask(&distant);
    // A quarter of the 32-bit range; four rounds lead the clock through the whole of it.
    platform::putClockForward(0x40000000);
  }
  EXPECT_EQ(runs.tasks, (std::vector{2, 2, 2, 2}));
}

TEST(Timers, ARecordIsFreeOnceItsTaskIsFinished) {
  static std::binary_semaphore inside{0}, mayGoOn{0};
  static std::atomic<int> begun, ended;
  begun = ended = 0;
  auto* task = new TimerTask{.procedure = [](TimerTask* self) {
    // Only the first run stops here, which lets the test remove the task in the middle of its
    // procedure.
    if (begun++ == 0) {
      inside.release();
      mayGoOn.acquire();
    }
    PrimeTimerTask(self, 0);  // again and again, until its owner is about to free it
    ++ended;
  }};
  InstallTimerTask(task);
  PrimeTimerTask(task, 0);
  inside.acquire();
  // The procedure is waiting for mayGoOn, which is released further down, so waiting for it here
  // would not end.
  RemoveTimerTask(task);  // doesn't wait
  EXPECT_EQ(ended, 0);
  // On a thread of its own, as finishTimerTask has to wait for the procedure that is still held
  // up.
  std::thread owner([task] {
    finishTimerTask(task);
    EXPECT_GT(ended, 0);
    // No run is under way and none will begin, although the procedure has armed the task again, so
    // the record can be deleted.
    EXPECT_EQ(ended, begun);
    delete task;
  });
  mayGoOn.release();
  owner.join();
}

TEST(ServiceTasks, RunInTheirOrderWithoutTheLibraryLock) {
  struct Noted {
    std::vector<Word> arguments;
    std::binary_semaphore done{0};
  };
  static Noted noted;
  noted.arguments.clear();
  const auto note = [](Word argument) {
    DestroyHandle(AllocateHandle(10));  // doesn't wait for the lock that the test holds
    noted.arguments.push_back(argument);
    // The last one queued. If the order is kept, the other two have been noted by then.
    if (argument == 3) noted.done.release();
  };
  ServiceTask tasks[3] = {{nullptr, 0, note, 1}, {nullptr, 0, note, 2}, {nullptr, 0, note, 3}};
  for (ServiceTask& each : tasks) QueueServiceThreadTask(&each);
  noted.done.acquire();
  EXPECT_EQ(noted.arguments, (std::vector<Word>{1, 2, 3}));
  // A task leaves the queue as it is run, so there is nothing to take out.
  EXPECT_EQ(dequeueServiceThreadTask(&tasks[0]), -1);
}

TEST(ServiceTasks, ThatWaitForTheirThreadRunWhenItStarts) {
  const platform::StoppedClock clock;
  static std::atomic<int> served;
  served = 0;
  ServiceTask task = {nullptr, 0, [](Word) { ++served; }, 0};
  for (int start = 1; start <= 10; ++start) {
    StopTimerAndServiceThreads();
    // There is no thread to run it yet; it has to stay queued until the start below.
    QueueServiceThreadTask(&task);
    StartTimerAndServiceThreads();
    // No time passes, but the check right after relies on the task having been served when this
    // returns.
    platform::letTimePass(0);
    EXPECT_EQ(served, start);
  }
}

TEST(Queues, KeepTheirElementsWhenManyThreadsUseThem) {
  QueueHeader queue;
  InitQueueHeader(&queue);
  constexpr int perThread = 200;
  std::vector<std::thread> threads;
  // Made in full beforehand: the queue links the elements themselves, so they must not move.
  std::vector<QueueElement> elements(4 * perThread);
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      // Interrupt threads don't take the library lock, so the queue has to keep its links in order
      // without it.
      RegisterInterruptThread(static_cast<std::uint32_t>(gettid()), nullptr);
      for (int k = 0; k < perThread; ++k) {
        QueueElement& element = elements[static_cast<std::size_t>(i * perThread + k)];
        EnqueueElement(&element, &queue);
        EnqueueElement(&element, &queue);  // already there
        // Those with an even number stay in the queue, 100 a thread and 400 in all.
        if (k % 2 == 0) continue;
        EXPECT_EQ(DequeueElement(&element, &queue), 0);
      }
    });
  }
  for (std::thread& each : threads) each.join();
  int left = 0;
  while (queue.first) {
    EXPECT_EQ(DequeueElement(queue.last, &queue), 0);
    ++left;
  }
  EXPECT_EQ(left, 4 * perThread / 2);
  EXPECT_EQ(queue.last, nullptr);
  // What isn't in the queue can't be taken out, and null is answered in the same way.
  EXPECT_EQ(DequeueElement(&elements[0], &queue), -1);
  EXPECT_EQ(DequeueElement(nullptr, &queue), -1);
  CloseQueueHeader(&queue);
}
