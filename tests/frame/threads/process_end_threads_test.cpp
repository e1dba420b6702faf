/*
 * Checks that a process can take signals, fork and exit while the library's threads are running.
 * Each scenario runs in a process of its own as a death test and reports through its exit status:
 * 7 means that it came to its end, anything else or a signal that it didn't. The threadsafe style
 * starts the test program afresh for that process, so it isn't a bare fork of one that has threads
 * already.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <thread>

#include "frame/threads/library_lock.h"
#include "platform/audio/wave_out.h"

using namespace lumenfold;

namespace {

std::atomic<int> rounds{0};

void allocateForEver(Word) {
  for (;; ++rounds) DestroyHandle(AllocateHandle(100));
}

[[noreturn]] void leaveWhileATaskAllocates() {
  LibraryTerminate();
  LibraryInitialize(0);
  // Static, since its procedure doesn't return: the record stays in use until the process ends.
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
  // Blocked before it is sent, so that it stays pending for sigwait. A library thread that left it
  // unblocked could receive it, and its default action would end the process.
  pthread_sigmask(SIG_BLOCK, &interrupt, nullptr);
  kill(getpid(), SIGINT);
  int taken = 0;
  sigwait(&interrupt, &taken);
  std::exit(taken == SIGINT ? 7 : 1);
}

/// What its parent's other threads do stays undone: one plays, and one is in the middle of a call.
[[noreturn]] void endAForkedChild() {
  unsetenv("LUMENFOLD_DESKTOP");
  setenv("SDL_AUDIODRIVER", "dummy", 1);
  platform::HWAVEOUT out = nullptr;
  const platform::WAVEFORMATEX format{platform::WAVE_FORMAT_PCM, 1, 22050, 44100, 2, 16};
  platform::waveOutOpen(&out, 0, &format, nullptr, nullptr, 0);
  std::promise<void> calls;
  std::thread([&] {
    enterLibraryLock();
    calls.set_value();
    pause();
  }).detach();
  // The fork must find the lock held by a thread that the child won't have.
  calls.get_future().wait();

  // Registered before the fork, so that the child inherits it and stops the library as it exits.
  std::atexit([] { LibraryTerminate(); });
  const pid_t child = fork();
  if (child == 0) {
    // Set in the child, as a fork doesn't pass alarms on.
    alarm(600);
    std::exit(7);
  }
  int status = 0;
  waitpid(child, &status, 0);
  // Without the exit handlers, so that only the child's ending is tested, and its status is passed
  // on.
  _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 1);
}

TEST(TheProcess, LeavesSignalsToTheClient) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(takeASignal(), testing::ExitedWithCode(7), "");
}

TEST(TheProcess, MayForkAChildThatExits) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(endAForkedChild(), testing::ExitedWithCode(7), "");
}

TEST(TheProcess, MayEndWhileTheLibraryRuns) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(leaveWhileATaskAllocates(), testing::ExitedWithCode(7), "");
}

}  // namespace
