#include <lumenfold/platform/clock.h>

#include <atomic>
#include <chrono>
#include <thread>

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

constinit std::mutex eventsMutex;
constinit WakeEvent* firstEvent = nullptr;

}  // namespace

std::uint64_t clockMicroseconds() {
  const std::uint64_t stopped = stoppedAt;
  return stopped != running ? stopped : machineMicroseconds() + ahead;
}

void sleepOnClock(std::uint32_t milliseconds) {
  if (stoppedAt == running) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
  } else {
    putClockForward(milliseconds);
    std::this_thread::yield();
  }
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
  const std::lock_guard lock(mutex_);
  signalled_ = true;
  changed_.notify_all();
}

bool WakeEvent::wait(std::uint32_t milliseconds) {
  std::unique_lock lock(mutex_);
  const std::uint64_t end = clockMicroseconds() + std::uint64_t{milliseconds} * 1000;
  while (!signalled_) {
    const std::uint64_t now = clockMicroseconds();
    if (milliseconds != forever && now >= end) return false;
    if (milliseconds == forever || stoppedAt != running)
      changed_.wait(lock);
    else
      changed_.wait_for(lock, std::chrono::microseconds(end - now));
  }
  signalled_ = false;
  return true;
}

void putClockForward(std::uint32_t milliseconds) {
  const std::uint64_t step = std::uint64_t{milliseconds} * 1000;
  (stoppedAt == running ? ahead : stoppedAt) += step;
  const std::lock_guard lock(eventsMutex);
  for (WakeEvent* each = firstEvent; each; each = each->next_) {
    const std::lock_guard waiting(each->mutex_);  // not between its look at the clock and its wait
    each->changed_.notify_all();
  }
}

StoppedClock::StoppedClock() { stoppedAt = clockMicroseconds(); }

StoppedClock::~StoppedClock() {
  ahead = stoppedAt - machineMicroseconds();  // goes on from where it stands
  stoppedAt = running;
  putClockForward(0);  // those who wait for a time look again
}

}  // namespace lumenfold::platform
