// The sound clock: microseconds of real time, bent towards the sound that has been played. About
// once a second it compares how long the reported frames should have taken with how long they took,
// and spreads the mean difference of the last fifty such periods over the next.

#include <lumenfold/component_tables.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/sound_components.h>
#include <lumenfold/time_bases.h>

#include <cmath>
#include <mutex>

namespace lumenfold {
namespace {

constexpr std::int64_t second = 1'000'000;

std::int64_t realTime() {
  Wide64 now;
  GetMicrosecondCount64(&now);
  return toInteger(now);
}

double durationOf(std::uint32_t frames, SampleRate rate) {
  return rate == 0 ? 0 : static_cast<double>(second) * fixedOne * frames / rate;
}

/// The time that all instances tell. Any thread may call it.
class SoundTime {
 public:
  int users = 0;  // under the library lock

  std::int64_t now() {
    const std::int64_t real = realTime();
    const std::lock_guard lock(mutex_);
    const std::int64_t time = real + offset_;
    return lastAnswer_ = lastAnswer_ != 0 ? std::max(time, lastAnswer_ + 1) : time;
  }

  void halt() {
    const std::lock_guard lock(mutex_);
    halted_ = true;
    period_ = 0;
  }

  /// The period under way may have begun anywhere within a block.
  void trustPeriod() {
    const std::lock_guard lock(mutex_);
    periodIsExact_ = true;
  }

  void sync(double exactDuration) {
    const std::int64_t real = realTime();
    const std::lock_guard lock(mutex_);
    const std::int64_t duration = std::llround(exactDuration + partOfMicrosecond_);
    partOfMicrosecond_ += exactDuration - static_cast<double>(duration);
    if (duration != 0 && period_ == 0) period_ = second - second % duration;
    if (std::exchange(halted_, false))
      startAfresh(real);
    else
      correctGradually(real);
    if (expected_ + duration / 2 > period_) closePeriod(real);  // blocks differ by a microsecond
    // Hardware starts with full buffers, so its first block is reported when one has played.
    if (expected_ == 0) periodStart_ = real;
    expected_ += duration;
  }

 private:
  static constexpr int historyLength = 50;

  void startAfresh(std::int64_t real) {
    history_ = {};
    periodStart_ = real;
    expected_ = 0;
    offset_ += correction_ - applied_;
    correction_ = applied_ = 0;
  }

  void correctGradually(std::int64_t real) {
    const std::int64_t elapsed = real - periodStart_;
    const std::int64_t due = elapsed < period_ ? correction_ * elapsed / period_ : correction_;
    if (due == applied_ || (due < applied_) != (correction_ < 0)) return;
    offset_ += due - applied_;
    applied_ = due;
  }

  void closePeriod(std::int64_t real) {
    std::rotate(history_.begin(), history_.begin() + 1, history_.end());
    history_.back() = std::exchange(periodIsExact_, false) ? 0 : expected_ - (real - periodStart_);
    std::int64_t gained = 0;
    for (const std::int64_t difference : history_) gained += difference;
    correction_ += std::llround(static_cast<double>(gained) / historyLength) - applied_;
    applied_ = 0;
    periodStart_ = real;
    expected_ = 0;
  }

  std::mutex mutex_;
  std::int64_t offset_ = -realTime();  // from real time to the clock's
  std::int64_t lastAnswer_ = 0;
  std::int64_t correction_ = 0, applied_ = 0;  // for this period, and how much of it is done
  std::int64_t period_ = 0;                    // whole blocks; 0 until one is known
  std::int64_t periodStart_ = 0, expected_ = 0;
  double partOfMicrosecond_ = 0;  // of the blocks so far; they add up to hours
  std::array<std::int64_t, historyLength> history_ = {};  // expected less measured
  bool halted_ = true, periodIsExact_ = true;
};

class SoundClock {
 public:
  OwnedInstance delegate;  // watches over the callbacks

  std::int32_t open(InstanceReference self) {
    delegate = OwnedInstance(OpenFirstMatchingInstance(clockComponentType, "micr"_4cc));
    if (!delegate) return noHandlerComponentError;
    self_ = self;
    time_ = fromWord<SoundTime*>(GetComponentRecordWord(self));
    if (!time_) SetComponentRecordWord(self, toWord(time_ = new SoundTime));
    ++time_->users;
    time_->trustPeriod();
    return noError;
  }

  ~SoundClock() {
    if (!time_ || --time_->users > 0) return;
    SetComponentRecordWord(self_, 0);
    delete time_;
  }

  std::int32_t getTime(ScaledTime* out) {
    *out = {time_->now(), second, nullptr};
    return noError;
  }
  std::int32_t sync(std::uint32_t frames, SampleRate rate) {
    time_->sync(durationOf(frames, rate));
    return noError;
  }
  std::int32_t halt() {
    time_->halt();
    return noError;
  }

 private:
  InstanceReference self_ = 0;
  SoundTime* time_ = nullptr;  // kept in the component's record
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word SoundClockComponent(
    const ComponentParamBlock* request, Word storage) {
  using Table =
      ComponentSelectorTable<SoundClock, 0x20000, Answers<ClockGetTime, &SoundClock::getTime>,
                             Answers<SoundClockSync, &SoundClock::sync>,
                             Answers<SoundClockHalt, &SoundClock::halt>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
