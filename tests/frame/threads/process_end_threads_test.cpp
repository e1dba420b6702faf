#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>

using namespace lumenfold;

namespace {

std::atomic<int> rounds{0};

void allocateForEver(Word) {
  for (;; ++rounds) DestroyHandle(AllocateHandle(100));
}

[[noreturn]] void leaveWhileATaskAllocates() {
  LibraryTerminate();
  LibraryInitialize(0);
  static ServiceTask task{.procedure = allocateForEver};
  QueueServiceThreadTask(&task);
  while (rounds < 100) std::this_thread::yield();
  alarm(600);  // a stall ends the process with a signal
  std::exit(7);
}

/// A client that takes its signals itself blocks them in its own threads.
[[noreturn]] void takeASignal() {
  sigset_t interrupt;
  sigemptyset(&interrupt);
  sigaddset(&interrupt, SIGINT);
  pthread_sigmask(SIG_BLOCK, &interrupt, nullptr);
  kill(getpid(), SIGINT);
  int taken = 0;
  sigwait(&interrupt, &taken);
  std::exit(taken == SIGINT ? 7 : 1);
}

TEST(TheProcess, LeavesSignalsToTheClient) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(takeASignal(), testing::ExitedWithCode(7), "");
}

TEST(TheProcess, MayEndWhileTheLibraryRuns) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(leaveWhileATaskAllocates(), testing::ExitedWithCode(7), "");
}

}  // namespace
