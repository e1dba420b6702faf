// Timer tasks run on the timer thread when they are due. Service tasks run on the service thread,
// which the timer thread wakes for them as soon as it has nothing due itself.

#include "frame/threads/timers.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "frame/hooks.h"
#include "frame/math/fixed_math.h"
#include "frame/operations.h"
#include "frame/threads/worker_thread.h"
#include "platform/system/system.h"

namespace lumenfold {
namespace {

constexpr std::int32_t dueTogether = 3;  // milliseconds: tasks so near run in one pass

struct TimerQueue {
  std::mutex mutex;
  TimerTask* first = nullptr;    // in the order of their due times
  TimerTask* running = nullptr;  // its procedure runs now
  std::thread::id thread;        // on this thread
  std::condition_variable procedureEnded;
  std::vector<const TimerTask*> finishing;  // their owners wait for the end: no new delay starts
};
TimerQueue timers;

std::mutex serviceMutex;
ServiceTask* firstService = nullptr;
const ServiceTask* runningService = nullptr;  // its procedure runs now
std::thread::id servingThread;                // on this thread
std::condition_variable serviceEnded;

WorkerThread timerThread, serviceThread;

/// The clock wraps, so two times compare by their difference.
std::int32_t difference(std::int32_t later, std::int32_t earlier) {
  return wrappingSubtract(later, earlier);
}

std::int32_t now() { return static_cast<std::int32_t>(platform::timeGetTime()); }

template <typename Task>
bool unlink(Task*& first, Task* task) {
  for (Task** link = &first; *link; link = &(*link)->link) {
    if (*link != task) continue;
    *link = task->link;
    task->link = nullptr;
    return true;
  }
  return false;
}

// ---- Timer tasks -------------------------------------------------------------------------------

TimerTask* install(TimerTask* task, std::uint16_t kind) {
  if (task) task->flags = static_cast<std::uint16_t>((task->flags & 0x1FFF) | kind);
  return task;
}
TimerTask* installTimerTask(TimerTask* task) { return install(task, 0); }
TimerTask* installDriftFreeTimerTask(TimerTask* task) { return install(task, timerTaskDriftFree); }

/// Before the first task when that is not due earlier, else behind all that are not due later.
void insertByDueTime(TimerTask* task) {
  TimerTask** link = &timers.first;
  if (*link && difference((*link)->due, task->due) < 0) {
    while (*link && difference((*link)->due, task->due) <= 0) link = &(*link)->link;
  }
  task->link = *link;
  *link = task;
}

void primeTimerTask(TimerTask* task, std::int32_t delay) {
  if (!task) return;
  if (delay < 0) delay /= -1000;
  {
    const std::lock_guard lock(timers.mutex);
    if (!(task->flags & timerTaskArmed) && std::ranges::count(timers.finishing, task) == 0) {
      task->flags |= timerTaskArmed;
      if (task->flags & timerTaskDriftFree) {
        if (task->base == 0) task->base = now();
        task->due = task->base = wrappingAdd(task->base, delay);
      } else {
        task->due = wrappingAdd(now(), delay);
      }
      insertByDueTime(task);
    }
  }
  timerThread.wake();
}

void removeWhileLocked(TimerTask* task) {
  if (task->flags & timerTaskArmed) task->due = difference(task->due, now());
  if (task->due < 0) task->due = 0;
  task->flags &= static_cast<std::uint16_t>(~timerTaskArmed);
  unlink(timers.first, task);
  task->link = nullptr;
}

void removeTimerTask(TimerTask* task) {
  if (!task) return;
  const std::lock_guard lock(timers.mutex);
  removeWhileLocked(task);
}

/// A task that primes itself again and again must not keep the thread from stopping.
void runDueTimerTasks(const WorkerThread::Direction& direction) {
  std::unique_lock lock(timers.mutex);
  timers.thread = std::this_thread::get_id();
  while (!direction.stopping() && timers.first &&
         difference(timers.first->due, now()) <= dueTogether) {
    TimerTask* task = timers.first;
    timers.first = task->link;
    task->link = nullptr;
    task->flags &= static_cast<std::uint16_t>(~timerTaskArmed);
    if (!task->procedure) continue;
    timers.running = task;
    lock.unlock();
    task->procedure(task);  // may free the record
    lock.lock();
    timers.running = nullptr;
    timers.procedureEnded.notify_all();
  }
}

std::int32_t untilFirstIsDue() {
  const std::lock_guard lock(timers.mutex);
  return timers.first ? difference(timers.first->due, now()) : 0x7FFFFFFF;
}

// ---- Service tasks -----------------------------------------------------------------------------

std::int16_t queueServiceThreadTask(ServiceTask* task) {
  if (!task) return 0;
  {
    const std::lock_guard lock(serviceMutex);
    ServiceTask** link = &firstService;
    while (*link && *link != task) link = &(*link)->link;
    if (!*link) {
      *link = task;
      task->link = nullptr;
    }
  }
  timerThread.wake();
  return 0;
}

bool hasServiceTasks() {
  const std::lock_guard lock(serviceMutex);
  return firstService != nullptr;
}

/// Ends the run of the task before, and begins that of the next one.
ServiceTask* takeServiceTask() {
  const std::lock_guard lock(serviceMutex);
  ServiceTask* task = firstService;
  if (task) firstService = task->link;
  runningService = task;
  servingThread = std::this_thread::get_id();
  serviceEnded.notify_all();
  return task;
}

void runServiceTasks() {
  try {
    while (const ServiceTask* task = takeServiceTask()) task->procedure(task->argument);
  } catch (...) {
    if (hooks::endScreenAccess) hooks::endScreenAccess();
    throw;
  }
}

// ---- The threads -------------------------------------------------------------------------------

void timerThreadMain(WorkerThread::Direction& direction) {
  platform::raiseThreadPriority();
  while (!direction.stopping()) {
    const std::int32_t wait = untilFirstIsDue();
    if (wait <= 1) {
      runDueTimerTasks(direction);
      continue;
    }
    if (hasServiceTasks()) serviceThread.wake();
    direction.wait(static_cast<std::uint32_t>(wait));
  }
}

void serviceThreadMain(WorkerThread::Direction& direction) {
  while (!direction.stopping()) {
    direction.wait();
    runServiceTasks();
  }
}

std::int16_t startTimerAndServiceThreads() {
  const ErrorCode timerError = timerThread.start(timerThreadMain);
  const ErrorCode serviceError = serviceThread.start(serviceThreadMain);
  return timerError ? timerError : serviceError;
}

std::int16_t stopTimerAndServiceThreads() {
  timerThread.stop();
  serviceThread.stop();
  return 0;
}

std::int32_t installTaskRecord(Word) { return 0; }

constexpr Implementation operations[] = {
    implements<InstallTimerTask, installTimerTask>(),
    implements<InstallDriftFreeTimerTask, installDriftFreeTimerTask>(),
    implements<PrimeTimerTask, primeTimerTask>(),
    implements<RemoveTimerTask, removeTimerTask>(),
    implements<InstallTaskRecordNoOp, installTaskRecord>(),
    implements<QueueServiceThreadTask, queueServiceThreadTask>(),
    implements<StartTimerAndServiceThreads, startTimerAndServiceThreads>(),
    implements<StopTimerAndServiceThreads, stopTimerAndServiceThreads>(),
};
const OperationList timerOperations{operations};

}  // namespace

void finishTimerTask(TimerTask* task) {
  if (!task) return;
  std::unique_lock lock(timers.mutex);
  removeWhileLocked(task);
  if (timers.running != task || timers.thread == std::this_thread::get_id()) return;
  timers.finishing.push_back(task);
  timers.procedureEnded.wait(lock, [task] { return timers.running != task; });
  timers.finishing.erase(std::ranges::find(timers.finishing, task));
}

bool isTimerTaskArmed(const TimerTask* task) {
  const std::lock_guard lock(timers.mutex);
  return task->flags & timerTaskArmed;
}

std::int16_t dequeueServiceThreadTask(ServiceTask* task) {
  const std::lock_guard lock(serviceMutex);
  return task && unlink(firstService, task) ? 0 : -1;
}

void finishServiceTask(ServiceTask* task) {
  if (!task) return;
  std::unique_lock lock(serviceMutex);
  serviceEnded.wait(lock, [task] {
    unlink(firstService, task);  // again and again: its procedure may queue it
    return runningService != task || servingThread == std::this_thread::get_id();
  });
}

void clearTimerAndServiceQueues() {
  {
    const std::lock_guard lock(timers.mutex);
    timers.first = nullptr;
  }
  const std::lock_guard lock(serviceMutex);
  firstService = nullptr;
}

}  // namespace lumenfold
