// Other programs use the same files. Whoever writes into one that was there has locked it first,
// and then asks whether it is still what he has read:
//
//   const ForkLock lock(file);
//   if (lock.error()) return lock.error();  // another program's by now, or busy
//
// What an open file holds its reader tells by what he knows of it: a number in a resource map, a
// movie's atom. Of one that is closed meanwhile, a FileMark is kept.
#pragma once

#include <lumenfold/files.h>

#include <memory>
#include <optional>
#include <string_view>

#include "platform/system/files.h"

namespace lumenfold {

struct OpenFork;

/// Keeps other programs from a fork's file; where there are no locks, nobody. One inside another
/// costs nothing. While it waits for another program, a thread in a WaitScope lets others have the
/// library.
class ForkLock {
 public:
  explicit ForkLock(FileReference fork, platform::FileAccess = platform::FileAccess::readWrite,
                    std::uint32_t longestWait = 5000);  // milliseconds
  ~ForkLock();
  ForkLock(const ForkLock&) = delete;

  /// fileBusyError; or changedMeanwhileError when the file was deleted, or another has taken its
  /// place. One that was only renamed is written where it is.
  ErrorCode error() const { return error_; }

 private:
  std::shared_ptr<OpenFork> open_;
  ErrorCode error_ = noError;
  bool isLocked_ = false;
};

/// What is remembered of a file. Disks that are mounted anew and layered file systems give the same
/// file another identity; then its length and its beginning tell.
struct FileMark {
  static constexpr std::int64_t pieceSize = 0x10000;
  platform::FileIdentity identity;
  std::int64_t length;  // negative: nothing but the identity will do
  std::size_t beginning;

  bool operator==(const FileMark&) const = default;
  bool isOf(const FileMark& present) const {
    return identity == present.identity ||
           (length >= 0 && length == present.length && beginning == present.beginning);
  }
};
/// None when there is no file. Another piece may take the place of the beginning.
std::optional<FileMark> markOfFile(std::string_view path, std::int64_t offset = 0);

}  // namespace lumenfold
