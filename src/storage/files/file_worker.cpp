// Asynchronous transfers. The thread that asks settles where in the fork the transfer takes place
// and holds the open; the worker moves the bytes, tells the caller and lets the open go.

#include <atomic>
#include <deque>
#include <thread>

#include "frame/threads/worker_thread.h"
#include "storage/files/transfers.h"

namespace lumenfold {
namespace {

struct Job {
  FileParamBlock* block;
  PlannedTransfer plan;
  TransferScope scope;
};

/// The result goes last: from then on a caller who watches it may use the block again. The open is
/// let go between the result and the completion routine, which may start the next transfer or close
/// the file.
void tellCaller(FileParamBlock* block, const FileTransfer& outcome, ErrorCode result,
                TransferScope& scope) {
  const auto completion = block->completion;
  block->transfer.actualCount = outcome.moved;
  block->transfer.offset = outcome.position;
  std::atomic_ref(block->result).store(result, std::memory_order_release);
  scope.release();
  if (completion) completion(block);
}

void perform(Job job) {
  const std::int64_t moved = moveBytes(job.plan);
  const ErrorCode result = settleTransfer(job.plan, moved);
  FileTransfer outcome = {};
  outcome.moved = in32Bits(moved);
  outcome.position = reportedPosition(*job.plan.open);
  tellCaller(job.block, outcome, result, job.scope);
}

class JobQueue {
 public:
  /// False when it has as much as it takes.
  bool take(Job& job) {
    const std::lock_guard lock(mutex_);
    if (taken_ == mostJobs) return false;
    ++taken_;
    jobs_.push_back(std::move(job));
    return true;
  }

  /// False when there is nothing to do.
  bool performNext() {
    std::unique_lock lock(mutex_);
    if (jobs_.empty()) return false;
    Job job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    perform(std::move(job));
    lock.lock();
    --taken_;  // only now: a job keeps its place until its completion routine has run
    return true;
  }

 private:
  static constexpr int mostJobs = 32;

  std::mutex mutex_;
  std::deque<Job> jobs_;
  int taken_ = 0;
};

JobQueue jobs;
std::atomic<bool> workerRuns{false};
thread_local bool isWorker = false;
WorkerThread worker;

void work(WorkerThread::Direction& direction) {
  isWorker = true;
  while (true) {
    while (jobs.performNext()) {
    }
    if (direction.stopping()) break;
    direction.wait();
  }
}

}  // namespace

/// For a completion routine: whoever has what it waits for may be waiting for the next transfer in
/// the queue.
template <typename Attempt>
static void performJobsUntil(Attempt succeeds) {
  while (!succeeds())
    if (!jobs.performNext()) std::this_thread::yield();
}

void waitUntilIdle(OpenFork& open) {
  if (!isWorker) return open.idle.acquire();
  performJobsUntil([&] { return open.idle.try_acquire(); });
}

void TransferMutex::lock() {
  if (!isWorker) return mutex_.lock();
  performJobsUntil([&] { return mutex_.try_lock(); });
}

void startFileWorker() { workerRuns = worker.start(work) == noError; }

void stopFileWorker() {
  workerRuns = false;
  worker.stop();
}

ErrorCode startTransfer(FileParamBlock* block, Direction direction) {
  const FileParamBlock::Transfer& asked = block->transfer;
  if (asked.requestedCount < 0 || !asked.buffer) return parameterError;
  auto open = findOpenFork(block->file);
  if (!open) return fileNotOpenError;
  FileTransfer request = {direction, asked.buffer, asked.requestedCount, asked.positioning,
                          asked.offset};
  std::atomic_ref(block->result).store(1, std::memory_order_relaxed);

  const bool untilNewline = asked.positioning & 0x80;
  TransferScope scope(*open);
  if (open->deferred || untilNewline) {  // neither is worth a journey
    const ErrorCode result = transferHeld(open, &request);
    tellCaller(block, request, result, scope);
    return noError;
  }
  PlannedTransfer plan;
  if (const ErrorCode error = planTransfer(open, request, &plan)) {
    request.position = reportedPosition(*open);
    tellCaller(block, request, error, scope);
    return noError;
  }
  Job job = {block, std::move(plan), std::move(scope)};
  if (workerRuns && jobs.take(job)) {
    worker.wake();
  } else {
    perform(std::move(job));
  }
  return noError;
}

}  // namespace lumenfold
