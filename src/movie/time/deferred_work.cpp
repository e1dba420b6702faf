// Callbacks that are due wait in their client's queue until the thread that they belong on comes
// by.

#include <algorithm>

#include "frame/operations.h"
#include "frame/threads/timers.h"
#include "movie/core/clients.h"
#include "movie/time/time_records.h"

namespace lumenfold {
namespace {

// The mask covers every thread bit, and the masked value is compared whole. A test for nonzero
// bits would mix up the clock thread and the service thread, which share this mask.
bool belongsTo(const CallbackRecord& callback, std::uint8_t mode) {
  const std::uint16_t thread = callback.type & callbackOnServiceThread;
  return (mode == deferredForClient && thread == 0) ||
         (mode == deferredForClock && thread == callbackOnClockThread) ||
         (mode == deferredForService && thread == callbackOnServiceThread);
}

// The queue is read from its front on every pass, since a procedure may queue or dequeue tasks
// while the lock is given up. A task queued by a procedure still runs in this same loop.
void runTasks(TimeLock& lock, DeferredWork& work) {
  while (!work.tasks.empty()) {
    DeferredTask* task = work.tasks.front();
    // Taken out before it runs, so that its procedure may queue it again: `queueTask` adds no task
    // that is still in the list.
    work.tasks.erase(work.tasks.begin());
    const TimeUnlocked unlocked(lock);
    if (task->procedure) task->procedure(task);
  }
}

/// Only those that wait now: one that comes back at once has its turn in the next run.
void runCallbacks(TimeLock& lock, DeferredWork& work, std::uint8_t mode) {
  for (const SharedCallback& callback : work.callbacks)
    if (belongsTo(*callback, mode)) callback->selected = true;
  // The thread is checked again because another mode's run may have marked callbacks of its own in
  // the same list while the lock was given up.
  const auto hasItsTurn = [mode](const SharedCallback& callback) {
    return callback->selected && belongsTo(*callback, mode);
  };
  // Each search starts over, since the list may change while a procedure runs. This ends because
  // `runCallback` clears `selected`, and one that is queued again comes back unmarked.
  for (;;) {
    const auto next = std::ranges::find_if(work.callbacks, hasItsTurn);
    if (next == work.callbacks.end()) return;
    // A copy, not a reference: erasing would destroy the element that it refers to.
    const SharedCallback callback = *next;
    work.callbacks.erase(next);
    runCallback(lock, callback);
  }
}

void wakeServiceThread(DeferredWork& work) {
  const auto waitsForIt = [](const SharedCallback& each) {
    return belongsTo(*each, deferredForService);
  };
  if (work.closed || std::ranges::none_of(work.callbacks, waitsForIt)) return;
  if (!work.serviceTask.procedure) {
    work.serviceTask.argument = toWord(&work);
    work.serviceTask.procedure = [](Word argument) {
      TimeLock lock;
      const auto kept = fromWord<DeferredWork*>(argument)->shared_from_this();
      runDeferredWork(lock, *kept, deferredForService);
    };
  }
  QueueServiceThreadTask(&work.serviceTask);
}

void runForClient(MovieClient* client, std::uint8_t mode) {
  if (!client) return;
  // Declared before the lock, so the lock is released before this reference goes.
  const std::shared_ptr<DeferredWork> work = client->deferred;  // a procedure may end the client
  TimeLock lock;
  runDeferredWork(lock, *work, mode);
}

ErrorCode queueTask(DeferredTask* task) {
  if (!task) return parameterError;
  const std::shared_ptr<DeferredWork> work = currentDeferredWork();
  if (!work) return noMovieClientError;
  const TimeLock lock;
  if (!std::ranges::count(work->tasks, task)) work->tasks.push_back(task);
  return noError;
}

// A task that `runTasks` has already taken out counts as not queued, even while its procedure is
// running.
ErrorCode dequeueTask(DeferredTask* task) {
  constexpr ErrorCode notQueued = -1;
  if (!task) return parameterError;
  const std::shared_ptr<DeferredWork> work = currentDeferredWork();
  if (!work) return noMovieClientError;
  const TimeLock lock;
  return std::erase(work->tasks, task) ? noError : notQueued;
}

constexpr Implementation operations[] = {
    implements<MovieClientRunDeferred, runForClient>(),
    implements<DeferredTaskQueue, queueTask>(),
    implements<DeferredTaskDequeue, dequeueTask>(),
};
const OperationList deferredOperations{operations};

}  // namespace

void runCallback(TimeLock& lock, const SharedCallback& callback) {
  // Cleared before the call, or an arming done by the procedure itself would be wiped out.
  callback->armed = callback->deferred = callback->selected = false;
  const TimeCallbackProc procedure = callback->procedure;
  const Word reference = callback->reference;
  const Visitors::Visit visit(callback->visitors, lock);
  procedure(callback.get(), reference);
}

void runDeferredWork(TimeLock& lock, DeferredWork& work, std::uint8_t mode) {
  if (mode == deferredForClient) runTasks(lock, work);
  runCallbacks(lock, work, mode);
  if (mode == deferredForClock) wakeServiceThread(work);
}

// The service task is finished last and without the lock, because its procedure takes the time
// lock itself. With `closed` set first, `wakeServiceThread` can't queue it anew.
void closeDeferredWork(const std::shared_ptr<DeferredWork>& work) {
  disposeTimeBasesOf(*work);
  {
    const TimeLock lock;
    work->closed = true;
    work->tasks.clear();
  }
  finishServiceTask(&work->serviceTask);
}

}  // namespace lumenfold
