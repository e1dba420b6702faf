/*
 * Locks an open fork's file against other programs, once however many ForkLocks this program nests
 * on it: the count is in the SharedFork, under its mutex, and the last ForkLock to go releases the
 * file. The constructor polls for the lock, then asks whether the path still leads to the opened
 * file. Apart from that, markOfFile samples a file by path for a later comparison.
 */
#include "storage/files/fork_lock.h"

#include <lumenfold/platform/clock.h>

#include <string>
#include <utility>

#include "storage/files/open_forks.h"

namespace lumenfold {
namespace {

/// Another file lies at its path, or none does any more at any.
bool isLost(const OpenFork& open) {
  if (isStillThere(open)) return false;
  return platform::identityOf(open.fork->place.path) || platform::isDeleted(open.file);
}

/// False while another program has it.
bool tryLocking(const OpenFork& open, platform::FileAccess access) {
  SharedFork& fork = *open.fork;
  const std::lock_guard lock(fork.mutex);
  if (fork.locks == 0) {
    // Anything but busy counts as locked, so a file system without locks doesn't stop the writer.
    if (platform::lockFile(open.file, access) == platform::FileLocking::busy) return false;
    fork.lockedThrough = open.file;
  }
  ++fork.locks;
  return true;
}

}  // namespace

ForkLock::ForkLock(FileReference fork, platform::FileAccess access, std::uint32_t longestWait)
    : open_(findOpenFork(fork)) {
  if (!open_) {
    error_ = fileNotOpenError;
    return;
  }
  const std::uint64_t end = platform::clockMicroseconds() + std::uint64_t{longestWait} * 1000;
  while (!(isLocked_ = tryLocking(*open_, access))) {
    if (platform::clockMicroseconds() >= end) {
      error_ = fileBusyError;
      return;
    }
    platform::sleepOnClock(1);
  }
  // The lock is held even with this error, and the destructor still gives it back.
  if (isLost(*open_)) error_ = changedMeanwhileError;
}

ForkLock::~ForkLock() {
  if (!isLocked_) return;
  SharedFork& fork = *open_->fork;
  const std::lock_guard lock(fork.mutex);
  if (--fork.locks == 0)
    platform::unlockFile(std::exchange(fork.lockedThrough, platform::FileHandle::none));
}

std::optional<FileMark> markOfFile(std::string_view path, std::int64_t offset) {
  const auto identity = platform::identityOf(path);
  if (!identity) return std::nullopt;
  std::string beginning(FileMark::pieceSize, 0);
  const platform::FileHandle file =
      platform::CreateFileA(path, platform::FileAccess::read, platform::FileCreation::existing);
  const std::int64_t length = platform::GetFileSize(file);
  const std::int64_t read = platform::ReadFile(file, offset, beginning.data(), beginning.size());
  platform::CloseHandle(file);
  if (length < 0 || read < 0) return FileMark{*identity, -1, 0};
  // A short file is hashed by its own bytes only, not by the zeros behind them.
  beginning.resize(static_cast<std::size_t>(read));
  return FileMark{*identity, length, std::hash<std::string>()(beginning)};
}

}  // namespace lumenfold
