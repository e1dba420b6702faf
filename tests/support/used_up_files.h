// A process that can't open another file.
#pragma once

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <vector>

/// The sanitizer looks at objects through a pipe: so that one always opens.
extern "C" [[gnu::used]] inline int pipe(int* ends) noexcept {
  static constinit std::mutex limitMutex;
  const std::lock_guard lock(limitMutex);
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit widest{limit.rlim_max, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &widest);
  const int result = pipe2(ends, 0);
  setrlimit(RLIMIT_NOFILE, &limit);
  return result;
}

namespace lumenfold {

/// No descriptor is left in its scope.
class UsedUpFiles {
 public:
  UsedUpFiles() {
    getrlimit(RLIMIT_NOFILE, &before_);
    constexpr rlim_t few = 256;
    const rlimit lower{std::min(few, before_.rlim_cur), before_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &lower);
    for (int file; (file = open("/dev/null", O_RDONLY | O_CLOEXEC)) >= 0;) taken_.push_back(file);
  }
  ~UsedUpFiles() {
    for (const int file : taken_) close(file);
    setrlimit(RLIMIT_NOFILE, &before_);
  }
  UsedUpFiles(const UsedUpFiles&) = delete;

 private:
  rlimit before_{};
  std::vector<int> taken_;
};

}  // namespace lumenfold
