/*
 * Keeps the table of open forks and takes each from its path to a handle and a reference number.
 * openFork finds the fork's place or shares that of an earlier open, opens the file, measures it
 * and only then enters it in the table. Lookups hand out shared pointers, so an open that
 * closeFork has removed lives on until its last user lets go. A resource fork that doesn't exist
 * yet can be entered as deferred; makeDeferredFork creates its file later.
 */
#include "storage/files/open_forks.h"

#include <algorithm>

#include "storage/files/file_errors.h"
#include "storage/files/forks.h"

namespace lumenfold {
namespace {

using platform::FileAccess;
using platform::FileCreation;
using platform::FileHandle;

// Guards the table and lastReference. Lookups by path work on a copy from allOpenForks, so the
// mutex isn't held while the disk is asked.
std::mutex tableMutex;
std::vector<std::shared_ptr<OpenFork>> table;  // the newest last
FileReference lastReference = 99;

/// Numbers start at 100 and are not soon used again. With the table's mutex held.
FileReference newReference() {
  // After 32767 the count starts over at 100, and numbers that are still open are passed over.
  do {
    lastReference = lastReference == 0x7FFF ? 100 : lastReference + 1;
  } while (std::ranges::find(table, lastReference, &OpenFork::reference) != table.end());
  return lastReference;
}

FileReference enter(std::shared_ptr<OpenFork> open) {
  const std::lock_guard lock(tableMutex);
  open->reference = newReference();
  table.push_back(std::move(open));
  return table.back()->reference;
}

/// What can be said of a fork that is not open yet.
ErrorCode locate(const std::string& path, ForkKind kind, ForkPlace* out) {
  if (kind == ForkKind::data) return findDataFork(path, out);
  const ErrorCode error = findResourceFork(path, out);
  if (error != noForkConventionError) return error;
  // endOfFileError means here that the file exists but has no resource fork yet. openFork and
  // deferFork both rely on this to tell it from a missing file.
  return platform::GetFileAttributesExA(path) ? endOfFileError : lastSearchError();
}

ErrorCode shareFork(const std::string& path, ForkKind kind, std::shared_ptr<SharedFork>* out) {
  // A deferred fork has no place on the disk to share. The search then goes on to locate, and the
  // callers look for the deferred open themselves.
  if (const auto other = findOpenFork(path, kind); other && !other->deferred) {
    *out = other->fork;
    return noError;
  }
  auto fork = std::make_shared<SharedFork>();
  fork->kind = kind;
  fork->dataPath = path;
  if (const ErrorCode error = locate(path, kind, &fork->place)) return error;
  if (kind == ForkKind::resource) fork->resourceConvention = fork->place.convention;
  *out = std::move(fork);
  return noError;
}

int withoutHints(FilePermission permission) {
  constexpr int hints = static_cast<int>(FilePermission::unbufferedHint) |
                        static_cast<int>(FilePermission::sequentialHint);
  return static_cast<int>(permission) & ~hints;
}

/// Opens the fork's file as the permission allows.
ErrorCode openFile(OpenFork& open, FilePermission permission) {
  const auto wanted = FilePermission{static_cast<std::int8_t>(withoutHints(permission))};
  const ForkPlace& place = open.fork->place;
  const bool isInTrailer =
      open.fork->kind == ForkKind::resource && place.convention == trailerConvention;
  if (wanted != FilePermission::read && !isInTrailer) {
    open.file = platform::CreateFileA(place.path, FileAccess::readWrite, FileCreation::existing);
    open.writable = open.file != FileHandle::none;
    if (open.writable) return noError;
    // Whoever asked expressly for writing gets the error. Other permissions fall back to a handle
    // for reading.
    if (wanted == FilePermission::write || wanted == FilePermission::readWrite)
      return lastFileError();
    open.fellBackToReading = true;
  }
  open.file = platform::CreateFileA(place.path, FileAccess::read, FileCreation::existing);
  return open.file == FileHandle::none ? lastFileError() : noError;
}

/// Takes what was written to a deferred fork to the disk; on failure no file is left behind.
ErrorCode createWith(const std::string& path, const DeferredContents& contents, FileHandle* out) {
  // createNew fails when a file has appeared there meanwhile, so another program's fork is not
  // overwritten.
  const FileHandle file =
      platform::CreateFileA(path, FileAccess::readWrite, FileCreation::createNew);
  if (file == FileHandle::none) return lastFileError();
  // A fork that nobody has written to begins empty; any other has the size of an empty resource
  // file, whatever part of it has been written.
  const std::size_t size = contents.length > 0 ? contents.bytes.size() : 0;
  if (platform::WriteFile(file, 0, contents.bytes.data(), size) ==
      static_cast<std::int64_t>(size)) {
    *out = file;
    return noError;
  }
  // Taken before the clean-up, so that a failure there can't hide the reason.
  const ErrorCode error = lastWriteError();
  platform::CloseHandle(file);
  platform::DeleteFileA(path);
  return error;
}

}  // namespace

void SharedFork::setLength(std::int64_t length) {
  // Must come before the range changes, as length() still has to give the old length. With a range
  // from 100 to 300 in a file of 300, a new length of 250 makes both the end and the file size
  // 350.
  place.fileSize += length - this->length();
  place.range.end = place.range.start + length;
}

OpenFork::~OpenFork() {
  if (file != FileHandle::none) platform::CloseHandle(file);
}

std::shared_ptr<OpenFork> findOpenFork(FileReference reference) {
  const std::lock_guard lock(tableMutex);
  const auto found = std::ranges::find(table, reference, &OpenFork::reference);
  return found == table.end() ? nullptr : *found;
}

bool isStillThere(const OpenFork& open) {
  return open.deferred || platform::leadsTo(open.fork->place.path, open.file);
}

std::shared_ptr<OpenFork> findOpenFork(std::string_view dataPath, ForkKind kind) {
  const auto opens = allOpenForks();
  // Searches from the newest. An open whose file has since been replaced at its path doesn't
  // count, so a later open gets a SharedFork of its own for the new file.
  const auto found = std::find_if(opens.rbegin(), opens.rend(), [&](const auto& open) {
    return open->fork->kind == kind && open->fork->dataPath == dataPath && isStillThere(*open);
  });
  return found == opens.rend() ? nullptr : *found;
}

std::vector<std::shared_ptr<OpenFork>> allOpenForks() {
  const std::lock_guard lock(tableMutex);
  return table;
}

ErrorCode openFork(std::string_view name, ForkKind kind, FilePermission permission,
                   FileReference* out) {
  const std::string path = canonicalPath(name);
  auto open = std::make_shared<OpenFork>();
  ErrorCode error = shareFork(path, kind, &open->fork);
  // An open that may write joins a deferred fork under the same number, without an entry of its
  // own. One for reading only gets endOfFileError.
  if (error == endOfFileError && withoutHints(permission) != int(FilePermission::read)) {
    if (const auto deferred = findOpenFork(path, kind)) {
      *out = deferred->reference;
      return noError;
    }
  }
  if (error == noError) error = openFile(*open, permission);
  if (error != noError) return error;
  {  // another program may have replaced it since it was found
    const std::lock_guard lock(open->fork->mutex);
    // Changes the shared length, hence the fork's mutex. On failure the open was never entered,
    // and its destructor closes the handle.
    if ((error = measureFork(*open))) return error;
  }
  *out = enter(std::move(open));
  return noError;
}

FileReference deferFork(std::string_view name) {
  const std::string path = canonicalPath(name);
  std::shared_ptr<SharedFork> existing;
  // Only a file that exists without a resource fork can be deferred; everything else answers -1.
  if (shareFork(path, ForkKind::resource, &existing) != endOfFileError) return -1;
  if (const auto deferred = findOpenFork(path, ForkKind::resource)) return deferred->reference;
  auto open = std::make_shared<OpenFork>();
  open->fork = std::make_shared<SharedFork>();
  open->fork->kind = ForkKind::resource;
  open->fork->dataPath = path;
  open->fork->resourceConvention = besideConvention;
  open->deferred = std::make_unique<DeferredContents>();
  open->writable = true;
  return enter(std::move(open));
}

// Both callers hold a TransferScope on the open. When the file can't be created the deferred
// contents are kept, as they are dropped only after the place is set.
ErrorCode makeDeferredFork(OpenFork& open) {
  std::string path;
  ErrorCode error = resourceForkPath(open.fork->dataPath, besideConvention, &path);
  if (error == noError) error = createWith(path, *open.deferred, &open.file);
  if (error != noError) return error;
  const std::int64_t size = open.deferred->length > 0 ? open.deferred->bytes.size() : 0;
  const std::lock_guard lock(open.fork->mutex);
  open.fork->place = {besideConvention, path, {0, size}, size};
  open.deferred.reset();
  return noError;
}

ErrorCode closeFork(FileReference reference) {
  const auto open = findOpenFork(reference);
  if (!open) return noError;
  const TransferScope waitForTransfer(*open);
  {
    // Removed before anything is written, so the number is gone even when the disk then refuses
    // the contents.
    const std::lock_guard lock(tableMutex);
    std::erase(table, open);
  }
  if (open->deferred) {
    const ErrorCode error = makeDeferredFork(*open);
    // Only disk errors reach the caller as they are; any other reason becomes fileNotOpenError.
    const bool isOfDisk = error == inputOutputError || error == diskFullError;
    if (error != noError) return isOfDisk ? error : fileNotOpenError;
  }
  return platform::CloseHandle(std::exchange(open->file, FileHandle::none)) ? noError
                                                                            : badFileReferenceError;
}

ErrorCode measureFork(const OpenFork& open) {
  SharedFork& fork = *open.fork;
  if (open.deferred || !isWholeFile(fork.place.convention)) return noError;
  const std::int64_t size = platform::GetFileSize(open.file);
  if (size < 0) return lastFileError();
  // A file that has become shorter than the fork's start counts as empty: 100 bytes with a start
  // of 128 give 0, not -28.
  fork.setLength(std::max<std::int64_t>(size - fork.place.range.start, 0));
  return noError;
}

ErrorCode testWritable(OpenFork& open) {
  if (!open.writable) return fileLockedError;
  SharedFork& fork = *open.fork;
  const std::lock_guard lock(fork.mutex);
  if (!isWholeFile(fork.place.convention)) return forkNotWritableError;
  // Looked up once and then remembered for all opens that share the fork. A data fork is thus
  // refused too when the file's resource fork is not a whole file; if none is found,
  // besideConvention is assumed.
  if (!fork.resourceConvention) {
    ForkPlace resource;
    fork.resourceConvention = findResourceFork(fork.dataPath, &resource) == noError
                                  ? resource.convention
                                  : besideConvention;
  }
  return isWholeFile(*fork.resourceConvention) ? noError : forkNotWritableError;
}

}  // namespace lumenfold
