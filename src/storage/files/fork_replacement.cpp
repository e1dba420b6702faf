// A fork's new contents are written to a file aside, which then takes the old file's place in one
// step. Every open of the fork already has a handle of the new file by then, so that nothing can
// fail afterwards. A file that can't be replaced unnoticed is written into instead.

#include <algorithm>

#include "platform/system/folders.h"
#include "storage/files/file_errors.h"
#include "storage/files/fork_lock.h"
#include "storage/files/forks.h"
#include "storage/files/open_forks.h"

namespace lumenfold {
namespace {

using platform::FileAccess;
using platform::FileCreation;
using platform::FileHandle;

/// The file aside, locked. Unless it is kept, it goes away with its handles.
class NewFile {
 public:
  NewFile() = default;
  ~NewFile() {
    for (const FileHandle handle : handles_) platform::CloseHandle(handle);
    if (!path_.empty()) platform::deleteOpen(path_, file_);
    platform::CloseHandle(file_);
  }
  NewFile(const NewFile&) = delete;

  /// Also clears away what killed programs have left of the same file.
  bool create(std::string_view beside) {
    const std::size_t nameStart = beside.rfind('\\') + 1;
    const auto name = std::hash<std::string_view>()(beside.substr(nameStart));
    const auto numbered = [&](int number) {
      return std::string(beside.substr(0, nameStart)) + ".lumenfold-saves-" + std::to_string(name) +
             "-" + std::to_string(number);
    };
    int number = 1;
    for (;; ++number) {
      std::string path = numbered(number);
      platform::deleteUnlocked(path);
      file_ = platform::CreateFileA(path, FileAccess::readWrite, FileCreation::createNew);
      if (file_ == FileHandle::none && lastFileError() != fileExistsError) return false;
      if (file_ == FileHandle::none) continue;
      path_ = std::move(path);
      // Another program may have taken it for a killed one's before it was locked.
      if (platform::lockFile(file_, FileAccess::readWrite) != platform::FileLocking::busy &&
          platform::leadsTo(path_, file_))
        break;
      platform::CloseHandle(std::exchange(file_, FileHandle::none));
      path_.clear();
    }
    platform::restrictToOwner(path_);  // until it gets the rights of the file that it replaces
    while (platform::deleteUnlocked(numbered(++number))) {
    }
    return true;
  }

  bool write(std::int64_t offset, std::span<const std::uint8_t> bytes) {
    return platform::WriteFile(file_, offset, bytes.data(), bytes.size()) ==
           static_cast<std::int64_t>(bytes.size());
  }
  bool flush() { return platform::FlushFileBuffers(file_); }

  bool openAgain(FileAccess access) {
    handles_.push_back(FileHandle::none);
    handles_.back() = platform::CreateFileA(path_, access, FileCreation::existing);
    return handles_.back() != FileHandle::none;
  }

  /// Takes a file's place; the handles then belong to the caller.
  bool replace(const std::string& path, std::vector<FileHandle>* handles) {
    if (!platform::ReplaceFileA(path, path_)) return false;
    path_.clear();
    platform::unlockFile(file_);
    *handles = std::exchange(handles_, {});
    return true;
  }

 private:
  std::string path_;
  FileHandle file_ = FileHandle::none;
  std::vector<FileHandle> handles_;
};

/// All opens of a fork's file, held for the time being. A file that is a resource fork as a whole
/// may be open as data too.
class HeldOpens {
 public:
  explicit HeldOpens(const OpenFork& open) {
    const auto pathOf = [](SharedFork& fork) {
      const std::lock_guard lock(fork.mutex);
      return fork.place.path;
    };
    const std::string path = pathOf(*open.fork);
    for (const auto& each : allOpenForks())
      if (each->fork == open.fork || (pathOf(*each->fork) == path && isStillThere(*each))) {
        opens_.push_back(each);
        held_.push_back(TransferScope(*each));
      }
  }
  const std::vector<std::shared_ptr<OpenFork>>& all() const { return opens_; }

 private:
  std::vector<std::shared_ptr<OpenFork>> opens_;
  std::vector<TransferScope> held_;
};

/// What lies before the fork in its file stays.
bool copyBeginning(const OpenFork& open, NewFile& file) {
  const std::int64_t start = open.fork->place.range.start;
  if (start == 0) return true;
  std::vector<std::uint8_t> bytes(static_cast<std::size_t>(start));
  const std::int64_t moved = platform::ReadFile(open.file, 0, bytes.data(), bytes.size());
  return moved >= 0 && file.write(0, bytes);
}

ErrorCode overwrite(const OpenFork& open, std::span<const std::uint8_t> contents) {
  const std::int64_t start = open.fork->place.range.start, size = std::ssize(contents);
  const auto write = [&](std::int64_t from, std::int64_t to) {
    return from >= to || platform::WriteFile(open.file, start + from, contents.data() + from,
                                             static_cast<std::size_t>(to - from)) == to - from;
  };
  // What is longer goes first: a full disk then leaves the old contents.
  const std::int64_t before = open.fork->length();
  if (!write(before, size)) {
    const ErrorCode error = lastFileError();
    platform::SetEndOfFile(open.file, start + before);
    return error;
  }
  const bool done = write(0, std::min(before, size)) &&
                    platform::SetEndOfFile(open.file, start + size) &&
                    platform::FlushFileBuffers(open.file);
  return done ? noError : lastFileError();
}

ErrorCode replaceFile(const std::string& path, const OpenFork& open, const HeldOpens& opens,
                      std::span<const std::uint8_t> contents) {
  NewFile file;
  if (!file.create(path) || !copyBeginning(open, file) ||
      !file.write(open.fork->place.range.start, contents) || !file.flush())
    return lastFileError();
  for (const auto& each : opens.all())
    if (!file.openAgain(each->writable ? FileAccess::readWrite : FileAccess::read))
      return lastFileError();
  std::vector<FileHandle> handles;
  if (!file.replace(path, &handles)) return lastFileError();
  for (std::size_t i = 0; i < handles.size(); ++i) {
    OpenFork& each = *opens.all()[i];
    const std::lock_guard lock(each.fork->mutex);
    if (each.fork->lockedThrough == each.file) {
      platform::unlockFile(each.file);
      platform::lockFile(each.fork->lockedThrough = handles[i], FileAccess::readWrite);
    }
    platform::CloseHandle(std::exchange(each.file, handles[i]));
  }
  return noError;
}

}  // namespace

ErrorCode testForkWritable(FileReference reference) {
  const auto open = findOpenFork(reference);
  return open ? testWritable(*open) : fileNotOpenError;
}

ErrorCode replaceFork(FileReference reference, std::span<const std::uint8_t> contents) {
  const auto open = findOpenFork(reference);
  if (!open) return fileNotOpenError;
  if (open->deferred) {
    const TransferScope scope(*open);
    if (const ErrorCode error = makeDeferredFork(*open)) return error;
  }
  if (const ErrorCode error = testWritable(*open)) return error;
  const ForkLock lock(reference);
  if (lock.error()) return lock.error();

  const HeldOpens opens(*open);
  const std::string path =
      isStillThere(*open) ? platform::pathBehindLinks(open->fork->place.path) : "";
  const ErrorCode error = platform::isReplaceable(path) ? replaceFile(path, *open, opens, contents)
                                                        : overwrite(*open, contents);
  if (error) return error;
  for (const auto& each : opens.all()) {
    const std::lock_guard lock(each->fork->mutex);
    each->fork->setLength(std::ssize(contents));
    each->position = std::min(each->position, each->fork->length());
  }
  return noError;
}

bool isForkStillThere(FileReference reference) {
  const auto open = findOpenFork(reference);
  return open && isStillThere(*open);
}

bool isSameOpenFork(FileReference a, FileReference b) {
  const auto first = findOpenFork(a);
  const auto second = findOpenFork(b);
  return first && second && first->fork == second->fork;
}

}  // namespace lumenfold
