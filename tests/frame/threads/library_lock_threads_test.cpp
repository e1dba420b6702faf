/*
 * Checks which thread has the library lock, and at what depth. The tests run procedures inside
 * library calls by means of two operations of their own and ask for the depth there, where -1
 * means that the asking thread doesn't have the lock. Ordinary threads must wait for it and hand
 * it over in suspensions and sleeps, while interrupt threads pass without it. The last tests turn
 * to the dispatcher behind the calls: selectors without an operation, the movie error, and the
 * procedures of group 3.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <unistd.h>

#include <atomic>
#include <latch>
#include <stdexcept>
#include <thread>
#include <vector>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "frame/threads/worker_thread.h"
#include "support/used_up_files.h"

using namespace lumenfold;

namespace {

// Operations of the test's own, in slots that no other has: they run a procedure inside a call.
using Procedure = void (*)();
constexpr Operation<0x18, 0, void(Procedure)> RunInside;
constexpr Operation<0x15, 0, void(Procedure)> RunInsideHeap;
constexpr Implementation operations[] = {
    implements<RunInside, +[](Procedure procedure) { procedure(); }>(),
    implements<RunInsideHeap, +[](Procedure procedure) { procedure(); }>(),
};
const OperationList testOperations{operations};

// The system's number for the calling thread, by which interrupt threads are registered.
std::uint32_t ownId() { return static_cast<std::uint32_t>(gettid()); }

// Joins the threads before it returns, so work may refer to the caller's locals, and what it wrote
// can be read afterwards.
void onThreads(int count, auto work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work);
  for (std::thread& each : threads) each.join();
}

}  // namespace

TEST(LibraryLock, IsHeldToItsDepth) {
  EXPECT_EQ(libraryLockDepth(), -1);
  // Must not count below -1, or the first call afterwards would not come to depth 1.
  leaveLibraryLock();  // not held: nothing
  RunInside([] {
    EXPECT_EQ(libraryLockDepth(), 1);
    RunInsideHeap([] { EXPECT_EQ(libraryLockDepth(), 2); });
    EXPECT_EQ(libraryLockDepth(), 1);
  });
  EXPECT_EQ(libraryLockDepth(), -1);
}

TEST(LibraryLock, GoesFromThreadToThreadInSuspensionsAndYields) {
  static int count;  // no atomic: the lock guards it
  count = 0;
  onThreads(4, [] {
    for (int round = 0; round < 50; ++round) {
      RunInside([] {
        ++count;
        RunInside([] {
          // Gives the lock up from depth 2 at once, so that other threads can go between. The
          // depth must come back in full, or the two calls around this would leave a lock that
          // they don't have.
          SuspendLibraryLock();
          EXPECT_EQ(libraryLockDepth(), -1);
          RunInside([] { ++count; });  // takes the lock at the depth that was kept, and keeps it
          ResumeLibraryLock();
          EXPECT_EQ(libraryLockDepth(), 2);
          ++count;
        });
        // The count is read under the lock, so only some rounds sleep. Other threads may change it
        // during the yield, but the depth must be 1 again afterwards.
        if (count % 16 == 0) {
          const WaitScope waits;
          YieldTimeSlice();
        }
        EXPECT_EQ(libraryLockDepth(), 1);
        ++count;
      });
    }
    ResumeLibraryLock();  // outside a call: nothing
    EXPECT_EQ(libraryLockDepth(), -1);
  });
  // Four steps a round, 800 in all. If two threads were ever inside at once, steps could get lost.
  EXPECT_EQ(count, 4 * 50 * 4);
}

TEST(LibraryLock, ASleepLetsAWaitingThreadWork) {
  // Static, because RunInside takes a plain function pointer, and so its lambda can't capture
  // anything.
  static std::atomic<bool> worked;
  worked = false;
  std::latch waits{1};
  enterLibraryLock();
  std::thread other([&waits] {
    // Has to come before the call, which blocks until the lock is free. The other way round, the
    // test would wait for the latch with the lock in its hands, and neither thread would get on.
    waits.count_down();
    RunInside([] { worked = true; });
  });
  waits.wait();
  EXPECT_FALSE(worked);
  {
    const WaitScope waits;
    while (!worked) YieldTimeSlice();
  }
  // The end of the wait has brought the lock back at its old depth.
  EXPECT_EQ(libraryLockDepth(), 1);
  leaveLibraryLock();
  other.join();
}

/// For a thread that has the lock. The other one works once it is given up.
std::thread expectToKeepItWhileWaiting() {
  static std::atomic<bool> worked;
  worked = false;
  std::latch waits{1};
  std::thread other([&waits] {
    waits.count_down();
    RunInside([] { worked = true; });
  });
  waits.wait();
  // Each of these calls waits or lets others run. None may give up the lock here, as the caller is
  // still in the middle of something that needs it.
  ToolboxEvent event;
  EventGetNext(eventMask::keyDown, &event);
  EventWaitNext(eventMask::keyDown, &event, 1, nullptr);
  EventAvailable(eventMask::keyDown, &event);
  EventYield();
  DelayTicks(1, nullptr);
  EXPECT_FALSE(worked);
  // Handed back unjoined: it can't end before the caller gives up the lock, so a join here would
  // not return.
  return other;
}

TEST(LibraryLock, IsKeptByWhoWaitsInsideAnotherCall) {
  static std::thread other;
  RunInside([] { other = expectToKeepItWhileWaiting(); });
  other.join();
}

TEST(LibraryLock, IsKeptByWhoHasTheScreen) {
  DrawingPort* const port = GetCurrentPort(nullptr);
  BeginScreenAccess(port);
  // Must have no effect as long as the screen is held; the waiting calls that follow show that the
  // lock was kept.
  SuspendLibraryLock();
  std::thread other = expectToKeepItWhileWaiting();
  EndScreenAccess(port);
  other.join();
}

TEST(LibraryLock, IsGivenBackWhenAnExceptionLeavesCalls) {
  static int cleanUps;
  cleanUps = 0;
  const auto before = hooks::endScreenAccess;
  hooks::endScreenAccess = [] { ++cleanUps; };
  const auto fail = [] {
    RunInsideHeap([] {
      RunInside([] {
        // The exception leaves the third call deep while the lock is suspended, so the calls are
        // unwound without having it.
        SuspendLibraryLock();
        throw std::runtime_error("no");
      });
    });
  };
  EXPECT_THROW(RunInside(fail), std::runtime_error);
  hooks::endScreenAccess = before;
  EXPECT_EQ(cleanUps, 1);  // by the outermost call
  EXPECT_EQ(libraryLockDepth(), -1);
  // On another thread, as this one could enter a lock that it still had. If one had been left
  // behind, this would hang.
  onThreads(1, [] { DestroyHandle(AllocateHandle(1)); });  // both locks are free again
}

TEST(InterruptThreads, DoNotWaitForTheLock) {
  // Held until the other thread has ended, so anything in there that waited for it would stall the
  // test.
  enterLibraryLock();
  onThreads(1, [] {
    EXPECT_EQ(RegisterInterruptThread(ownId(), nullptr), 0);
    // Registering twice counts once: the first removal below succeeds and the second finds
    // nothing.
    EXPECT_EQ(RegisterInterruptThread(ownId(), nullptr), 0);
    RunInside([] { EXPECT_EQ(libraryLockDepth(), -1); });
    DestroyHandle(AllocateHandle(10));
    EXPECT_EQ(UnregisterInterruptThread(ownId()), 0);
    EXPECT_EQ(UnregisterInterruptThread(ownId()), -1);
  });
  leaveLibraryLock();
  onThreads(1, [] { RunInside([] { EXPECT_EQ(libraryLockDepth(), 1); }); });
}

TEST(InterruptThreads, KnowThatTheyAreOnesWhileNothingCanBeOpened) {
  const auto expectToPass = [] { RunInside([] { EXPECT_EQ(libraryLockDepth(), -1); }); };
  onThreads(1, [&] {
    ASSERT_EQ(RegisterInterruptThread(ownId(), nullptr), 0);
    // From here on no file can be opened, so whether a thread is an interrupt thread must be found
    // out without opening one.
    const UsedUpFiles none;
    std::latch worked{1};
    WorkerThread own;
    own.start([&](WorkerThread::Direction&) {
      // This thread hasn't registered itself, and still has to pass without the lock.
      expectToPass();
      worked.count_down();
    });
    worked.wait();
    onThreads(1, [&] {
      EXPECT_EQ(RegisterInterruptThread(ownId(), nullptr), 0);
      expectToPass();
    });
    expectToPass();  // it asks anew, since the others have come
  });
}

TEST(InterruptThreads, FindRoomAgainWhenOthersHaveEnded) {
  EXPECT_EQ(RegisterInterruptThread(0x7FFFFFFF, nullptr), -1);  // no such thread
  static std::atomic<int> registered;
  static std::latch* all;
  // Keeps the 70 threads alive until each has tried to register, so that no place becomes free in
  // between: 63 find room and 7 don't. The single thread of the second round then gets a place,
  // although none of the earlier ones was unregistered.
  std::latch latch(70);
  all = &latch;
  for (int round = 0; round < 2; ++round) {
    registered = 0;
    // A latch can be used once only, and another arrival would take it below zero.
    if (round == 1) all = nullptr;
    onThreads(round == 0 ? 70 : 1, [] {
      if (RegisterInterruptThread(ownId(), nullptr) == 0) ++registered;
      if (all) all->arrive_and_wait();
    });
    EXPECT_EQ(registered, round == 0 ? 63 : 1);
  }
}

TEST(Dispatcher, RunsNothingForASelectorWithoutAnOperation) {
  const Word words[8] = {};
  for (const std::uint32_t selector :
       {0x050001u, 0x2c0001u, 0xff0000u, 0x0801f4u, 0x08fff0u, 0x150035u, 0x03ff94u, 0x030088u}) {
    EXPECT_FALSE(hasOperation(selector)) << std::hex << selector;
    EXPECT_EQ(theLFMLDispatcher(selector, words), 0);
  }
  EXPECT_TRUE(hasOperation(AllocateHandle.selector));
  EXPECT_TRUE(hasOperation(0x030022));
}

TEST(Dispatcher, ClearsTheMovieErrorUnlessToldToKeepIt) {
  MovieErrorSet(invalidMovieError);
  GetMemoryErrorWord();
  // The order matters: the plain call in the next line clears the error before it looks, so the
  // one that keeps it has to come first.
  EXPECT_EQ(MovieErrorPeek.keepingError(), invalidMovieError);
  EXPECT_EQ(MovieErrorPeek(), noError);
}

TEST(Dispatcher, AnswersGroup3OperationsAsProcedures) {
  EXPECT_EQ(GetGroup3Implementation(-1),
            reinterpret_cast<AnyRoutine>(
                decltype(GetGroup3Implementation)::Routine(GetGroup3Implementation)));
  // An empty place within the table answers with a procedure that can be called, an index outside
  // it with null.
  for (const std::int16_t empty : {2, 34, 64}) {
    ASSERT_NE(GetGroup3Implementation(empty), nullptr);
    GetGroup3Implementation(empty)();
  }
  for (const std::int16_t index : {-108, 136, -107 - 1}) {
    EXPECT_EQ(GetGroup3Implementation(index), nullptr);
  }
}
