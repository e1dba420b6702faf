#include <lumenfold/platform/clock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <utility>

#include "platform/system/sleeping.h"

namespace lumenfold::platform {
namespace {

std::uint64_t machineMicroseconds() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return static_cast<std::uint64_t>(
      std::chrono::duration_cast<std::chrono::microseconds>(now).count());
}

constexpr std::uint64_t running = 0;

/// Where the clock stands, or `running`; then it is ahead of the machine's by so much.
constinit std::atomic<std::uint64_t> stoppedAt{running};
constinit std::atomic<std::uint64_t> ahead{0};

/// A stopped clock stands at whole milliseconds, also when somebody waits for less.
constexpr std::uint64_t wholeMilliseconds(std::uint64_t microseconds) {
  return (microseconds + 999) / 1000 * 1000;
}

/// A follower that is stuck holds the clock back no longer than this.
constexpr std::chrono::seconds longestWork{60};

constinit std::mutex eventsMutex;
constinit WakeEvent* firstEvent = nullptr;
constinit thread_local bool isFollower = false;

std::condition_variable& followerRests() {
  static auto& condition = *new std::condition_variable;  // outlives every thread
  return condition;
}

}  // namespace

/// What is done to all events at once, under their mutex.
struct WakeEvents {
  static bool isDue(const WakeEvent& event) {
    return event.signalled_ || event.waitsUntil_ <= clockMicroseconds();
  }

  /// Those who work last only do so once they have their turn.
  static void wakeThoseDue() {
    for (WakeEvent* each = firstEvent; each; each = each->next_)
      if (each->mayWork() && (isDue(*each) || !clockIsStopped())) each->changed_.notify_all();
  }

  /// For a moment that nobody sees through to its end.
  static void giveAllTheirTurn() {
    for (WakeEvent* each = firstEvent; each; each = each->next_)
      if (isDue(*each)) each->hasTurn_ = true;
  }

  /// Whether all that is due by now has been done. Once the others rest, the oldest of those who
  /// work last gets its turn.
  static bool momentIsOver() {
    WakeEvent* next = nullptr;
    for (WakeEvent* each = firstEvent; each; each = each->next_) {
      if (!each->followed_ || !isDue(*each)) continue;
      const bool works = each->waitsUntil_ == 0;
      if (works || each->mayWork()) return false;
      next = each;
    }
    if (!next) return true;
    next->hasTurn_ = true;
    next->changed_.notify_all();
    return false;
  }

  /// When the first follower has work again.
  static std::uint64_t nextWork() {
    std::uint64_t next = WakeEvent::never;
    for (const WakeEvent* each = firstEvent; each; each = each->next_)
      if (each->followed_) next = std::min(next, each->waitsUntil_);
    return next;
  }
};

std::uint64_t clockMicroseconds() {
  const std::uint64_t stopped = stoppedAt;
  return stopped != running ? stopped : machineMicroseconds() + ahead;
}

bool clockIsStopped() { return stoppedAt != running; }

static constinit std::atomic<SleepRunner> sleepRunner{[](const auto& sleep) { sleep(); }};

bool runSleepsThrough(SleepRunner runner) {
  sleepRunner = runner;
  return true;
}

void runSleep(const std::function<void()>& sleep) { sleepRunner.load()(sleep); }

void sleepOnClock(std::uint32_t milliseconds) {
  runSleep([milliseconds] {
    if (clockIsStopped())
      letTimePass(milliseconds);
    else
      std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
  });
}

WakeEvent::WakeEvent() {
  const std::lock_guard lock(eventsMutex);
  next_ = firstEvent;
  if (next_) next_->previous_ = this;
  firstEvent = this;
}

WakeEvent::~WakeEvent() {
  const std::lock_guard lock(eventsMutex);
  (previous_ ? previous_->next_ : firstEvent) = next_;
  if (next_) next_->previous_ = previous_;
}

void WakeEvent::signal() {
  const std::lock_guard lock(eventsMutex);
  signalled_ = true;
  if (mayWork()) changed_.notify_all();
}

bool WakeEvent::mayWork() const { return !worksLast_ || hasTurn_ || !clockIsStopped(); }

void WakeEvent::signalAtOnce() {
  const std::lock_guard lock(eventsMutex);
  worksLast_ = false;
  signalled_ = true;
  changed_.notify_all();
}

bool WakeEvent::wait(std::uint32_t milliseconds) {
  return waitUntil(milliseconds == untilSignalled
                       ? never
                       : clockMicroseconds() + std::uint64_t{milliseconds} * 1000);
}

bool WakeEvent::waitUntil(std::uint64_t moment) {
  std::unique_lock lock(eventsMutex);
  waitsUntil_ = moment;
  hasTurn_ = false;
  if (followed_) followerRests().notify_all();
  for (;;) {
    const std::uint64_t now = clockMicroseconds();
    if (mayWork() && (signalled_ || now >= moment)) break;
    if (moment == never || clockIsStopped())
      changed_.wait(lock);
    else
      changed_.wait_for(lock, std::chrono::microseconds(moment - now));
  }
  waitsUntil_ = 0;
  return std::exchange(signalled_, false);
}

ClockFollower::ClockFollower(WakeEvent& event, Turn turn) : event_(event) {
  const std::lock_guard lock(eventsMutex);
  isFollower = event_.followed_ = true;
  event_.worksLast_ = turn == Turn::last;
}

ClockFollower::~ClockFollower() {
  const std::lock_guard lock(eventsMutex);
  isFollower = event_.followed_ = false;
  followerRests().notify_all();
}

void putClockForward(std::uint32_t milliseconds) {
  const std::lock_guard lock(eventsMutex);
  (clockIsStopped() ? stoppedAt : ahead) += std::uint64_t{milliseconds} * 1000;
  WakeEvents::giveAllTheirTurn();
  WakeEvents::wakeThoseDue();
}

void letTimePass(std::uint32_t milliseconds) {
  if (isFollower) {  // it would wait for itself
    putClockForward(milliseconds);
    return std::this_thread::yield();
  }
  const std::uint64_t end = clockMicroseconds() + std::uint64_t{milliseconds} * 1000;
  std::unique_lock lock(eventsMutex);
  for (;;) {
    const bool inTime = followerRests().wait_for(lock, longestWork, WakeEvents::momentIsOver);
    if (!clockIsStopped() || stoppedAt >= end) break;
    stoppedAt = inTime ? wholeMilliseconds(std::min(end, WakeEvents::nextWork())) : end;
    if (!inTime) WakeEvents::giveAllTheirTurn();
    WakeEvents::wakeThoseDue();
    if (!inTime) break;
  }
  lock.unlock();
  std::this_thread::yield();  // the caller may be waiting for a thread that follows no clock
}

StoppedClock::StoppedClock() {
  const std::lock_guard lock(eventsMutex);  // nobody is between his look at the time and his rest
  stoppedAt = wholeMilliseconds(clockMicroseconds());
}

StoppedClock::~StoppedClock() {
  ahead = stoppedAt - machineMicroseconds();  // goes on from where it stands
  stoppedAt = running;
  putClockForward(0);  // those who wait for a time look again
}

}  // namespace lumenfold::platform
