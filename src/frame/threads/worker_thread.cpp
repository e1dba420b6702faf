/*
 * Runs work on a thread of its own, which others can wake and stop. Starter and thread share one
 * Direction by shared_ptr, so a thread that is left behind still has its state. Running workers
 * form a list, which stopAll empties from the head when the process exits.
 */
#include "frame/threads/worker_thread.h"

#include <chrono>
#include <future>
#include <system_error>

#include "frame/threads/library_lock.h"
#include "platform/system/process.h"
#include "platform/system/quiet_thread.h"
#include "platform/system/system.h"

namespace lumenfold {

using namespace std::chrono_literals;

static constinit std::mutex runningMutex;
static constinit WorkerThread* firstRunning = nullptr;

void WorkerThread::Direction::end() {
  const std::lock_guard lock(mutex_);
  hasEnded_ = true;
  ended_.notify_all();
}

// An end that came before the call counts too: hasEnded_ is looked at before any sleep.
bool WorkerThread::Direction::endsWithin(std::chrono::milliseconds time) {
  std::unique_lock lock(mutex_);
  return ended_.wait_for(lock, time, [this] { return hasEnded_; });
}

/// A client may leave main without stopping the library: no thread calls its procedures while the
/// process takes the client's globals down. One that waits for a lock of the ending thread is left.
void WorkerThread::stopAll() {
  for (;;) {
    WorkerThread* thread;
    {
      // Let go before stopWithin, which locks it again to unlink the worker.
      const std::lock_guard lock(runningMutex);
      thread = firstRunning;
    }
    if (!thread) return;
    thread->stopWithin(100ms);
  }
}

ErrorCode WorkerThread::start(Work work, platform::ClockFollower::Turn turn) {
  static constinit std::atomic<std::uint32_t> stopsAtExitOf{0};
  const std::uint32_t process = platform::GetCurrentProcessId();
  // Once per process id: a second start finds its own id there and registers nothing.
  if (stopsAtExitOf.exchange(process) != process) platform::atProcessExit(stopAll);
  const std::lock_guard lock(mutex_);
  // Already running: the new work is dropped, and the answer is still 0.
  if (direction_) return 0;
  const auto direction = std::make_shared<Direction>();
  direction->process_ = process;
  std::promise<void> follows;
  const std::future<void> following = follows.get_future();
  try {
    thread_ = platform::quietThread(
        [direction, turn, work = std::move(work), follows = std::move(follows)]() mutable {
          const platform::ClockFollower follower(direction->wake_, turn);
          follows.set_value();
          const InterruptLevelScope level;
          work(*direction);
          direction->end();
        });
  } catch (const std::system_error&) {
    return -1;
  }
  following.wait();  // from here on a stopped clock waits for the thread
  direction_ = direction;
  const std::lock_guard running(runningMutex);
  nextRunning_ = firstRunning;
  firstRunning = this;
  return 0;
}

void WorkerThread::wake() {
  const std::lock_guard lock(mutex_);
  if (direction_) direction_->wake_.signal();
}

void WorkerThread::stop() { stopWithin(5s); }

void WorkerThread::stopWithin(std::chrono::milliseconds patience) {
  std::shared_ptr<Direction> direction;
  std::thread thread;
  {
    const std::lock_guard lock(mutex_);
    // Of two stops at once, one gets the Direction; the other finds null and returns.
    direction.swap(direction_);
    thread.swap(thread_);
  }
  if (!direction) return;
  {
    const std::lock_guard running(runningMutex);
    WorkerThread** link = &firstRunning;
    while (*link != this) link = &(*link)->nextRunning_;
    *link = nextRunning_;
  }
  // Under another process id, as after a fork, the thread doesn't run here and no end would come.
  if (direction->process_ != platform::GetCurrentProcessId()) return thread.detach();
  // Set before the signal, so that the woken thread finds it.
  direction->stopping_ = true;
  direction->wake_.signalAtOnce();
  // A thread can't join itself. Any other is joined only once its work has ended; after the
  // patience, 5 s from stop or 100 ms from stopAll, it is detached.
  if (thread.get_id() != std::this_thread::get_id() && direction->endsWithin(patience))
    thread.join();
  else
    thread.detach();
}

}  // namespace lumenfold
