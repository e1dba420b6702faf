/*
 * Lets threads that draw straight into the screen take turns with those that need it still. Taken
 * surfaces and waiting lookers stand in two lists under the GDI lock: giving a surface back wakes
 * the lookers, and a looker that leaves wakes those who want to lock one.
 */
#include "platform/gdi/surface_lock.h"

#include <lumenfold/platform/clock.h>

#include <algorithm>
#include <condition_variable>

namespace lumenfold::platform {
namespace {

/// Under the GDI lock.
struct Surfaces {
  std::vector<const SurfaceLock*> taken;
  std::vector<WakeEvent*> lookers;  // who wait until none is taken
  std::condition_variable_any lookersLeft;
};

Surfaces& surfaces() {
  static auto& all = *new Surfaces;
  return all;
}

/// One that waits to look, for as long as this lives.
class Looker {
 public:
  Looker() { surfaces().lookers.push_back(&surfaceGiven_); }
  ~Looker() {
    std::erase(surfaces().lookers, &surfaceGiven_);
    surfaces().lookersLeft.notify_all();
  }
  Looker(const Looker&) = delete;

  void wait(GdiLock& lock, std::uint64_t microseconds) {
    // Without the lock, a surface's owner can give it back. The time is rounded up: 1500
    // microseconds become 2 ms.
    lock.unlock();
    surfaceGiven_.wait(static_cast<std::uint32_t>(microseconds / 1000 + 1));
    lock.lock();
  }

 private:
  WakeEvent surfaceGiven_;
};

}  // namespace

SurfaceLock::~SurfaceLock() {
  const auto lock = lockGdi();
  give();
}

void SurfaceLock::take() {
  // Taking again restarts the time and never lists the same lock twice.
  give();
  owner_ = std::this_thread::get_id();
  since_ = clockMicroseconds();
  surfaces().taken.push_back(this);
}

bool SurfaceLock::give() {
  if (std::erase(surfaces().taken, this) == 0) return false;
  for (WakeEvent* each : surfaces().lookers) each->signal();
  return true;
}

GdiLock lockStillScreen() {
  constexpr std::uint64_t patience = 1'000'000;
  auto lock = lockGdi();
  const std::uint64_t begin = clockMicroseconds();
  /// How long the others who draw can still be waited for.
  const auto timeLeft = [begin] {
    const std::uint64_t now = clockMicroseconds();
    std::uint64_t longest = 0;
    for (const SurfaceLock* each : surfaces().taken) {
      // A surface held for 0.6 s at `begin` is waited for 0.4 s more, and one taken later until a
      // second after `begin`. The thread's own don't count, or it would wait for itself.
      const std::uint64_t end = std::min(begin, each->since_) + patience;
      if (each->owner_ != std::this_thread::get_id() && now < end)
        longest = std::max(longest, end - now);
    }
    return longest;
  };
  if (timeLeft() == 0) return lock;
  Looker looker;
  while (const std::uint64_t time = timeLeft()) looker.wait(lock, time);
  return lock;
}

GdiLock lockCanvas(HDC context, HDC source) {
  auto lock = lockGdi();
  const auto isOnScreen = [](HDC each) {
    const auto* object = find<ContextObject>(each);
    return object && !object->bitmap;
  };
  if (surfaces().taken.empty() || lock.mutex()->isNested()) return lock;
  if (!isOnScreen(context) && !isOnScreen(source)) return lock;
  // lockStillScreen takes the lock itself and must be able to let go of it while it waits.
  lock.unlock();
  return lockStillScreen();
}

GdiLock lockToDraw() {
  auto lock = lockGdi();
  // While a surface is taken the lookers have to wait anyhow, so its owner can lock another
  // without waiting for them.
  surfaces().lookersLeft.wait(
      lock, [] { return surfaces().lookers.empty() || !surfaces().taken.empty(); });
  return lock;
}

}  // namespace lumenfold::platform
