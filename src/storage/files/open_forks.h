// The open forks. Client threads come here under the library lock, interrupt-level threads and the
// file worker without it: the table has a mutex, and who has looked up a fork keeps its record.
#pragma once

#include <lumenfold/files.h>

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <semaphore>
#include <utility>
#include <vector>

#include "platform/system/files.h"
#include "storage/files/fork_conventions.h"

namespace lumenfold {

enum class ForkKind { data, resource };

/// One fork of one path, shared by its opens. The mutex guards what changes here, and the opens'
/// positions.
struct SharedFork {
  ForkKind kind;
  std::string dataPath;
  ForkPlace place;  // its range and file size grow and shrink with the fork
  /// The convention of the file's resource fork, which decides whether either fork can be written;
  /// found when first needed.
  std::optional<ForkConvention> resourceConvention;
  bool isFlushed = false;  // nothing was written since
  int locks = 0;           // ForkLocks
  platform::FileHandle lockedThrough = platform::FileHandle::none;
  std::mutex mutex;

  std::int64_t length() const { return place.range.length(); }
  /// Moves the end of the fork and of its file.
  void setLength(std::int64_t length);
};

/// What is written to a fork that does not exist yet: as much as an empty resource file has.
struct DeferredContents {
  std::array<std::uint8_t, 286> bytes = {};
  std::int64_t length = 0;
};

/// One open of a fork.
struct OpenFork {
  FileReference reference;
  std::shared_ptr<SharedFork> fork;
  platform::FileHandle file = platform::FileHandle::none;  // none while deferred
  std::unique_ptr<DeferredContents> deferred;
  bool writable = false;
  bool fellBackToReading = false;
  std::int64_t position = 0;
  /// Taken for a whole transfer; for an asynchronous one the file worker gives it back.
  std::binary_semaphore idle{1};

  ~OpenFork();
};

/// Takes the open's semaphore, also on the file worker's thread.
void waitUntilIdle(OpenFork& open);

/// A recursive mutex that may be held while one waits for a transfer: a completion routine that
/// wants it lets the transfers behind its own go on.
class TransferMutex {
 public:
  void lock();
  void unlock() { mutex_.unlock(); }

 private:
  std::recursive_mutex mutex_;
};

/// Holds an open's semaphore, for a scope or until the transfer is done.
class TransferScope {
 public:
  explicit TransferScope(OpenFork& open) : open_(&open) { waitUntilIdle(open); }
  TransferScope(TransferScope&& other) : open_(std::exchange(other.open_, nullptr)) {}
  ~TransferScope() { release(); }
  void release() {
    if (open_) std::exchange(open_, nullptr)->idle.release();
  }

 private:
  OpenFork* open_;
};

/// Null when the reference is not open.
std::shared_ptr<OpenFork> findOpenFork(FileReference reference);
/// Whether the open's path still leads to its file. Another program may have put one in its place.
bool isStillThere(const OpenFork& open);
/// The newest open of a path's fork, as it lies there now; null when there is none.
std::shared_ptr<OpenFork> findOpenFork(std::string_view dataPath, ForkKind kind);
std::vector<std::shared_ptr<OpenFork>> allOpenForks();

ErrorCode openFork(std::string_view path, ForkKind kind, FilePermission permission,
                   FileReference* out);
ErrorCode closeFork(FileReference reference);

/// Makes the file of a deferred fork and writes what was kept for it.
ErrorCode makeDeferredFork(OpenFork& open);

/// Takes the length of a fork that has a file of its own from the disk: other programs write, too.
/// Its mutex is held.
ErrorCode measureFork(const OpenFork& open);

/// noError, or why the fork can't be written.
ErrorCode testWritable(OpenFork& open);

}  // namespace lumenfold
