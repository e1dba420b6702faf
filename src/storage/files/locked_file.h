// Programs that change one file agree by locking it. Whoever has waited for the lock looks whether
// the file is still the one that lies there, and whether it holds what it did.
#pragma once

#include <string>

#include "platform/system/files.h"

namespace lumenfold {

/// A file that is open for as long as it is locked.
class LockedFile {
 public:
  LockedFile(const std::string& path, bool waits)
      : file_(platform::CreateFileA(path, platform::FileAccess::read,
                                    platform::FileCreation::existing)),
        isLocked_(file_ != platform::FileHandle::none && platform::lockFile(file_, waits)) {}
  ~LockedFile() {
    if (file_ != platform::FileHandle::none) platform::CloseHandle(file_);
  }
  LockedFile(const LockedFile&) = delete;

  explicit operator bool() const { return isLocked_; }

 private:
  const platform::FileHandle file_;
  const bool isLocked_;
};

}  // namespace lumenfold
