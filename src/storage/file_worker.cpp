// Asynchronous transfers. The thread that asks settles where in the fork the transfer takes place
// and holds the open; the worker moves the bytes, tells the caller and lets the open go.

#include <lumenfold/threads.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <thread>

#include "frame/threads.h"
#include "storage/transfers.h"

namespace lumenfold {
namespace {

struct Job {
  PlannedTransfer plan;
  FileParamBlock* block;
};

/// The result goes last: from then on a caller who watches it may use the block again.
void tellCaller(FileParamBlock* block, const TransferRequest& outcome, ErrorCode result) {
  const auto completion = block->completion;
  block->transfer.actualCount = outcome.moved;
  block->transfer.offset = outcome.position;
  std::atomic_ref(block->result).store(result, std::memory_order_release);
  if (completion) completion(block);
}

/// The open is let go before the caller hears of it: a completion routine may start the next
/// transfer or close the file.
void perform(Job job) {
  const std::int64_t moved = moveBytes(job.plan);
  const ErrorCode result = settleTransfer(job.plan, moved);
  TransferRequest outcome = {};
  outcome.moved = static_cast<std::int32_t>(moved > 0 ? moved : 0);
  outcome.position = reportedPosition(*job.plan.open);
  job.plan.open->idle.release();
  job.plan.open.reset();
  tellCaller(job.block, outcome, result);
}

class FileWorker {
 public:
  FileWorker() : thread_([this] { run(); }) {}
  ~FileWorker() {
    {
      const std::lock_guard lock(mutex_);
      ends_ = true;
    }
    wake_.notify_one();
    thread_.join();
  }

  /// False when the worker has as much as it takes.
  bool take(Job& job) {
    {
      const std::lock_guard lock(mutex_);
      if (taken_ == mostJobs) return false;
      ++taken_;
      jobs_.push_back(std::move(job));
    }
    wake_.notify_one();
    return true;
  }

  /// For a completion routine that waits for an open: its transfer may be the next one in the
  /// queue.
  void waitFor(OpenFork& open) {
    while (!open.idle.try_acquire())
      if (!performNext()) std::this_thread::yield();
  }

  bool isThisThread() const { return std::this_thread::get_id() == thread_.get_id(); }

 private:
  static constexpr int mostJobs = 32;

  void run() {
    const std::uint32_t id = currentThreadId();
    RegisterInterruptThread(id, nullptr);
    while (waitForJob()) performNext();
    UnregisterInterruptThread(id);
  }

  /// False at the end, when nothing is left to do.
  bool waitForJob() {
    std::unique_lock lock(mutex_);
    wake_.wait(lock, [this] { return ends_ || !jobs_.empty(); });
    return !jobs_.empty();
  }

  bool performNext() {
    std::unique_lock lock(mutex_);
    if (jobs_.empty()) return false;
    Job job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    perform(std::move(job));
    lock.lock();
    --taken_;  // only now: a slot is taken until its completion routine has run
    return true;
  }

  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<Job> jobs_;
  int taken_ = 0;
  bool ends_ = false;
  std::thread thread_;
};

std::unique_ptr<FileWorker> worker;

}  // namespace

void waitUntilIdle(OpenFork& open) {
  if (worker && worker->isThisThread()) {
    worker->waitFor(open);
  } else {
    open.idle.acquire();
  }
}

void startFileWorker() { worker = std::make_unique<FileWorker>(); }
void stopFileWorker() { worker.reset(); }

ErrorCode startTransfer(FileParamBlock* block, Direction direction) {
  const FileParamBlock::Transfer& asked = block->transfer;
  if (asked.requestedCount < 0 || !asked.buffer) return parameterError;
  auto open = findOpenFork(block->file);
  if (!open) return fileNotOpenError;
  TransferRequest request = {direction, asked.buffer, asked.requestedCount, asked.positioning,
                             asked.offset};
  std::atomic_ref(block->result).store(1, std::memory_order_relaxed);

  const bool untilNewline = asked.positioning & 0x80;
  TransferScope scope(*open);
  if (open->deferred || untilNewline) {  // neither is worth a journey
    scope.release();
    const ErrorCode result = transfer(block->file, &request);
    tellCaller(block, request, result);
    return noError;
  }
  Job job = {{}, block};
  if (const ErrorCode error = planTransfer(open, request, &job.plan); error != noError) {
    request.position = reportedPosition(*open);
    scope.release();
    tellCaller(block, request, error);
    return noError;
  }
  scope.handOver();
  if (!worker || !worker->take(job)) perform(std::move(job));
  return noError;
}

}  // namespace lumenfold
