// Timer tasks run on the timer thread when they are due, never before. Service tasks run on the
// service thread, which the timer thread wakes for them once it has run what was due itself.

#include "frame/threads/timers.h"

#include <algorithm>
#include <compare>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "frame/hooks.h"
#include "frame/math/fixed_math.h"
#include "frame/operations.h"
#include "frame/threads/worker_thread.h"
#include "platform/system/system.h"

namespace lumenfold {
namespace {

/// In the order in which the tasks run.
struct Place {
  std::int64_t due;      // milliseconds of a clock that doesn't wrap
  std::int64_t order;    // among those of one moment
  std::int64_t exactly;  // the same moment in microseconds: none runs before it
  auto operator<=>(const Place&) const = default;
};

struct TimerQueue {
  std::mutex mutex;
  std::map<Place, TimerTask*> tasks;
  std::unordered_map<const TimerTask*, Place> places;
  std::int64_t lastOrder = 0;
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

std::int64_t now() { return static_cast<std::int64_t>(platform::clockMicroseconds()); }

constexpr std::int64_t wholeMilliseconds(std::int64_t microseconds) {
  return (microseconds + 999) / 1000;
}

// ---- Timer tasks -------------------------------------------------------------------------------

TimerTask* install(TimerTask* task, std::uint16_t kind) {
  if (task) task->flags = static_cast<std::uint16_t>((task->flags & 0x1FFF) | kind);
  return task;
}
TimerTask* installTimerTask(TimerTask* task) { return install(task, 0); }
TimerTask* installDriftFreeTimerTask(TimerTask* task) {
  if (task) task->base = 0;
  return install(task, timerTaskDriftFree);
}

/// Before the first task when both are due at one moment, else behind all others of its moment.
void enqueue(TimerTask* task, std::int64_t exactly) {
  const std::int64_t due = exactly / 1000;
  const auto first = timers.tasks.begin();
  const bool goesFirst = first != timers.tasks.end() && first->first.due == due;
  const Place place{due, goesFirst ? first->first.order - 1 : ++timers.lastOrder, exactly};
  timers.tasks.emplace(place, task);
  timers.places.emplace(task, place);
}

/// Answers when it was due.
std::optional<std::int64_t> dequeue(const TimerTask* task) {
  const auto found = timers.places.find(task);
  if (found == timers.places.end()) return std::nullopt;
  const Place place = found->second;
  timers.places.erase(found);
  timers.tasks.erase(place);
  return place.exactly;
}

/// Whole milliseconds, so that no task runs before its time.
std::int32_t toMilliseconds(std::int32_t delay) {
  return delay < 0 ? static_cast<std::int32_t>(wholeMilliseconds(-std::int64_t{delay})) : delay;
}

void primeTimerTask(TimerTask* task, std::int32_t delay) {
  if (!task) return;
  {
    const std::lock_guard lock(timers.mutex);
    if (task->flags & timerTaskArmed || std::ranges::count(timers.finishing, task) > 0) return;
    task->flags |= timerTaskArmed;
    // The record has the low words of whole milliseconds, so a drift-free task keeps to those.
    const bool isDriftFree = task->flags & timerTaskDriftFree;
    const bool goesOn = isDriftFree && task->base != 0;
    const std::int64_t present = isDriftFree ? wholeMilliseconds(now()) * 1000 : now();
    const auto start = static_cast<std::int32_t>(present / 1000);
    task->due = wrappingAdd(goesOn ? task->base : start, toMilliseconds(delay));
    if (isDriftFree) task->base = task->due;
    dequeue(task);  // installed anew while it was armed
    enqueue(task, present + std::int64_t{wrappingSubtract(task->due, start)} * 1000);
    if (timers.tasks.begin()->second != task) return;
  }
  timerThread.wake();
}

void removeWhileLocked(TimerTask* task) {
  const std::int64_t toGo = wholeMilliseconds(dequeue(task).value_or(0) - now());
  task->due = static_cast<std::int32_t>(std::max<std::int64_t>(toGo, 0));
  task->flags &= static_cast<std::uint16_t>(~timerTaskArmed);
}

void removeTimerTask(TimerTask* task) {
  if (!task) return;
  const std::lock_guard lock(timers.mutex);
  removeWhileLocked(task);
}

/// Those that are due when it begins. One that primes itself again and again must keep neither the
/// service tasks waiting nor the thread from stopping.
void runDueTimerTasks(const WorkerThread::Direction& direction) {
  std::unique_lock lock(timers.mutex);
  timers.thread = std::this_thread::get_id();
  const std::int64_t present = now();
  while (!direction.stopping() && !timers.tasks.empty()) {
    const auto [place, task] = *timers.tasks.begin();
    if (place.exactly > present) return;
    dequeue(task);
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

/// Not how long it is until then: the clock may be put forward before the thread waits.
std::uint64_t whenFirstIsDue() {
  const std::lock_guard lock(timers.mutex);
  if (timers.tasks.empty()) return platform::WakeEvent::never;
  return static_cast<std::uint64_t>(timers.tasks.begin()->first.exactly);
}

// ---- Service tasks -----------------------------------------------------------------------------

bool unlink(ServiceTask* task) {
  for (ServiceTask** link = &firstService; *link; link = &(*link)->link) {
    if (*link != task) continue;
    *link = task->link;
    task->link = nullptr;
    return true;
  }
  return false;
}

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
    runDueTimerTasks(direction);
    if (hasServiceTasks()) serviceThread.wake();
    direction.waitUntil(whenFirstIsDue());
  }
}

void serviceThreadMain(WorkerThread::Direction& direction) {
  while (!direction.stopping()) {
    direction.wait();
    runServiceTasks();
  }
}

/// The timer thread begins by waking the other for what is queued already.
std::int16_t startTimerAndServiceThreads() {
  const ErrorCode serviceError = serviceThread.start(serviceThreadMain);
  const ErrorCode timerError = timerThread.start(timerThreadMain);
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
  return task && unlink(task) ? 0 : -1;
}

void finishServiceTask(ServiceTask* task) {
  if (!task) return;
  std::unique_lock lock(serviceMutex);
  serviceEnded.wait(lock, [task] {
    unlink(task);  // again and again: its procedure may queue it
    return runningService != task || servingThread == std::this_thread::get_id();
  });
}

void clearTimerAndServiceQueues() {
  {
    const std::lock_guard lock(timers.mutex);
    timers.tasks.clear();
    timers.places.clear();
  }
  const std::lock_guard lock(serviceMutex);
  firstService = nullptr;
}

}  // namespace lumenfold
