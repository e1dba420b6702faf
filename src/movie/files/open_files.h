// The movie files that are open: each shares its forks among its users, and gathers the samples
// that are appended to it.
#pragma once

#include <lumenfold/movie_files.h>

#include <list>
#include <mutex>
#include <optional>
#include <vector>

#include "storage/files/open_forks.h"

namespace lumenfold {

/// A fork that is open for so many users.
struct SharedOpen {
  FileReference file = 0;
  std::uint16_t uses = 0;

  bool is(FileReference reference) const { return uses > 0 && file == reference; }
};

struct MovieFork {
  SharedOpen reading, writing;

  bool has(FileReference file) const { return reading.is(file) || writing.is(file); }
  bool isOpen() const { return reading.uses > 0 || writing.uses > 0; }
};

struct MovieFileEntry {
  const MovieClient* client;
  FileSpec spec;
  std::uint32_t flags;  // the hints of the permission that it was made for
  MovieFork data = {}, resources = {};

  bool unbuffered = false;
  /// Appended bytes that are not written yet. While there are any, the file is longer than they
  /// reach: its room is reserved some buffers at a time.
  std::vector<std::uint8_t> waiting = {};
  std::int32_t waitingOffset = 0, roomEnd = 0;
  /// An end of the fork of which it is known that samples may follow it.
  std::optional<std::int32_t> checkedEnd = {};

  /// Whether its path leads to what is open.
  bool isStillThere() const;
};

/// Client threads come here under the library lock, scheduled reads without it. The mutex guards
/// the list and its entries; it is not held while a completion routine runs, nor for long while
/// another program has the file.
struct OpenMovieFiles {
  TransferMutex mutex;
  std::list<MovieFileEntry> entries;  // the newest first

  /// By any of its references; null when there is none.
  MovieFileEntry* find(FileReference file);
};
extern OpenMovieFiles openMovieFiles;

/// Under the mutex.
ErrorCode writeOutWaiting(MovieFileEntry& entry);

/// What the disk has for a file to which a data handler writes: the highest number when there is no
/// such file, or nobody knows.
std::int64_t roomOnDisk(InstanceReference dataHandler);

/// Drops the bytes that wait for a data fork if they lie behind the offset, where it is to be cut.
void forgetWaiting(FileReference file, std::int32_t from);

/// When a client goes: its samples are written, and its forks stay open.
void forgetMovieFiles(const MovieClient& client);

/// OpenMovieFileRecord for a file that is known by its path. It reports nothing.
ErrorCode openMovieDataFork(const FileSpec& spec, FilePermission permission, FileReference* out);

/// Closes a fork of a movie file when it goes out of scope.
class OwnedMovieFile {
 public:
  OwnedMovieFile() = default;
  ~OwnedMovieFile() { close(); }
  OwnedMovieFile(const OwnedMovieFile&) = delete;

  operator FileReference() const { return file_; }
  FileReference* place() { return &file_; }
  ErrorCode close() { return CloseMovieFileRecord(std::exchange(file_, 0)); }

 private:
  FileReference file_ = 0;
};

}  // namespace lumenfold
