/*
 * Judges by the clock whether the oldest waiting band should be dropped. bandBegins notes when
 * decoding starts; isTooLate, given the band that ended, turns this into a load, the percentage of
 * the interval between bands that was used, and averages up to 15 of them. Too high an average or
 * a due time already past sets behind_, which lasts until a band is dropped or the queue begins
 * again.
 */
#include "codecs/base/lateness.h"

#include <lumenfold/base_decompressor.h>
#include <lumenfold/time_bases.h>

#include <numeric>

namespace lumenfold {
namespace {

constexpr TimeScale milliseconds = 1000;
constexpr int mostLoad = 75;  // percent

std::int64_t millisecondsBetween(const QueuedBand& first, const QueuedBand& second) {
  ScaledTime interval{std::int64_t{second.time} - first.time, second.scale, nullptr};
  ScaledTimeConvertScale(&interval, milliseconds);
  return interval.value;
}

}  // namespace

void Lateness::reset() {
  const std::lock_guard lock(mutex_);
  loadCount_ = 0;
  behind_ = false;
}

void Lateness::bandBegins(TimeBase timeBase) {
  const TimeValue now = timeBase ? TimeBaseGetTime(timeBase, milliseconds, nullptr) : 0;
  const std::lock_guard lock(mutex_);
  bandBegan_ = now;
}

void Lateness::bandWasDropped() {
  const std::lock_guard lock(mutex_);
  addLoad(0);
  behind_ = false;
}

void Lateness::addLoad(std::int64_t percent) { loads_[loadCount_++ % loads_.size()] = percent; }

bool Lateness::isTooLate(TimeBase timeBase, const QueuedBand* ended, const QueuedBand& oldest,
                         const QueuedBand& next, const QueuedBand& newest) {
  if (oldest.dropClass == neverDropBand) return false;
  const std::int64_t interval = ended ? millisecondsBetween(*ended, oldest) : 0;
  const std::int64_t nowInMilliseconds = TimeBaseGetTime(timeBase, milliseconds, nullptr);
  const TimeValue now = TimeBaseGetTime(timeBase, oldest.scale, nullptr);
  const std::int64_t direction = oldest.rate < 0 ? -1 : 1;

  const std::lock_guard lock(mutex_);
  // Without an ended band the interval is 0, which also keeps the division below from failing.
  if (interval * direction > 0) {
    // Begun at 1000 and now 1080 with an interval of 100 gives 80, over the limit if the average
    // is like it. Played backwards, both differences are negative and the load is still positive.
    addLoad((nowInMilliseconds - bandBegan_) * 100 / interval);
    const auto count = static_cast<std::int64_t>(std::min(loadCount_, loads_.size()));
    const std::int64_t sum = std::reduce(loads_.begin(), loads_.begin() + count);
    if (sum / count > mostLoad) behind_ = true;
  }
  if (behind_) {  // a quarter of a second in hand is enough to go on with
    if ((std::int64_t{newest.time} - oldest.time) * direction >= oldest.scale / 4) return false;
  } else {
    if (oldest.time * direction >= now * direction) return false;
    behind_ = true;
  }
  // A dropBeforeWholeFrame band goes only if the next has that class too.
  return oldest.dropClass == alwaysDropBand ||
         (oldest.dropClass == dropBeforeWholeFrame && next.dropClass == dropBeforeWholeFrame);
}

}  // namespace lumenfold
