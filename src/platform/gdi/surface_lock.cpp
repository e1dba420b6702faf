#include "platform/gdi/surface_lock.h"

#include <algorithm>

namespace lumenfold::platform {

static std::vector<const SurfaceLock*>& taken() {
  static auto& all = *new std::vector<const SurfaceLock*>;
  return all;
}

SurfaceLock::~SurfaceLock() {
  const auto lock = lockGdi();
  give();
}

void SurfaceLock::take() {
  give();
  owner_ = std::this_thread::get_id();
  since_ = std::chrono::steady_clock::now();
  taken().push_back(this);
}

bool SurfaceLock::give() { return std::erase(taken(), this) > 0; }

std::unique_lock<std::recursive_mutex> lockStillScreen() {
  constexpr std::chrono::seconds patience{1};
  const auto begin = std::chrono::steady_clock::now();
  for (auto lock = lockGdi();; lock.lock()) {
    const auto now = std::chrono::steady_clock::now();
    const bool mustWait = std::ranges::any_of(taken(), [&](const SurfaceLock* each) {
      return each->owner_ != std::this_thread::get_id() &&
             now < std::min(begin, each->since_) + patience;
    });
    if (!mustWait) return lock;
    lock.unlock();
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
}

}  // namespace lumenfold::platform
