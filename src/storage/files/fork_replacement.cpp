// A fork's new contents are written to a file aside, which then takes the old file's place in one
// step. Every open of the fork already has a handle of the new file by then, so that nothing can
// fail afterwards. A file that can't be replaced unnoticed is written into instead.
//
// Another program may save the same file at the same moment. So whoever replaces a file has locked
// it, and then looks whether it is still the one that lies there.

#include <algorithm>

#include "platform/system/folders.h"
#include "storage/files/file_errors.h"
#include "storage/files/forks.h"
#include "storage/files/locked_file.h"
#include "storage/files/open_forks.h"

namespace lumenfold {
namespace {

using platform::FileAccess;
using platform::FileCreation;
using platform::FileHandle;

/// A program that was killed while it wrote a file aside has left it there, unlocked.
bool deleteAbandoned(const std::string& path) {
  const bool isAbandoned = bool(LockedFile(path, false));
  return isAbandoned && platform::DeleteFileA(path);
}

/// The file aside, locked. Unless it is kept, it goes away with its handles.
class NewFile {
 public:
  explicit NewFile(const std::string& beside) {
    const auto name = [&](int number) { return beside + "~" + std::to_string(number); };
    for (int i = 1; i < 100 && !isThere(); ++i) {
      if (create(name(i))) break;
      if (lastFileError() != fileExistsError) return;
      for (int old = i; deleteAbandoned(name(old));) ++old;
      create(name(i));
    }
    if (isThere()) platform::lockFile(file_, true);
  }
  ~NewFile() {
    for (const FileHandle handle : handles_) platform::CloseHandle(handle);
    if (file_ != FileHandle::none) platform::CloseHandle(file_);
    if (!path_.empty()) platform::DeleteFileA(path_);
  }
  NewFile(const NewFile&) = delete;

  bool isThere() const { return !path_.empty(); }

  bool write(std::int64_t offset, std::span<const std::uint8_t> bytes) {
    return platform::WriteFile(file_, offset, bytes.data(), bytes.size()) ==
           static_cast<std::int64_t>(bytes.size());
  }
  bool flush() { return platform::FlushFileBuffers(file_); }

  bool openAgain(FileAccess access) {
    handles_.push_back(platform::CreateFileA(path_, access, FileCreation::existing));
    if (handles_.back() != FileHandle::none) return true;
    handles_.pop_back();
    return false;
  }

  /// Takes a file's place; the handles then belong to the caller.
  bool replace(const std::string& path, std::vector<FileHandle>* handles) {
    if (!platform::ReplaceFileA(path, path_)) return false;
    path_.clear();
    *handles = std::exchange(handles_, {});
    return true;
  }

 private:
  bool create(const std::string& path) {
    file_ = platform::CreateFileA(path, FileAccess::readWrite, FileCreation::createNew);
    if (file_ == FileHandle::none) return false;
    path_ = path;
    platform::restrictToOwner(path);  // until it gets the rights of the file that it replaces
    return true;
  }

  std::string path_;
  FileHandle file_ = FileHandle::none;
  std::vector<FileHandle> handles_;
};

std::string pathOf(SharedFork& fork) {
  const std::lock_guard lock(fork.mutex);
  return fork.place.path;
}

/// All opens of a fork's file, held for the time being. A file that is a resource fork as a whole
/// may be open as data too; a deferred fork has no file yet.
class HeldOpens {
 public:
  explicit HeldOpens(SharedFork& fork) {
    const std::string path = pathOf(fork);
    for (const auto& each : allOpenForks())
      if (each->fork.get() == &fork ||
          (!path.empty() && pathOf(*each->fork) == path && isStillThere(*each))) {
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

ErrorCode replaceFile(const OpenFork& open, const HeldOpens& opens,
                      std::span<const std::uint8_t> contents) {
  const ForkPlace& place = open.fork->place;
  NewFile file(place.path);
  if (!file.isThere() || !copyBeginning(open, file) || !file.write(place.range.start, contents) ||
      !file.flush())
    return lastFileError();
  for (const auto& each : opens.all())
    if (!file.openAgain(each->writable ? FileAccess::readWrite : FileAccess::read))
      return lastFileError();
  std::vector<FileHandle> handles;
  if (!file.replace(place.path, &handles)) return lastFileError();
  for (std::size_t i = 0; i < handles.size(); ++i) {
    OpenFork& each = *opens.all()[i];
    const std::lock_guard lock(each.fork->mutex);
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
  const HeldOpens opens(*open->fork);
  if (open->deferred) {
    if (const ErrorCode error = makeDeferredFork(*open)) return error;
  }
  if (const ErrorCode error = testWritable(*open)) return error;

  const LockedFile lock(open->fork->place.path, true);
  if (!isStillThere(*open)) return resourceMapReadOnlyError;
  if (!lock) return lastFileError();
  const ErrorCode error = platform::isReplaceable(open->fork->place.path)
                              ? replaceFile(*open, opens, contents)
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
