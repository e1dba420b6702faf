// The files that the file data handlers read, and the memory that their read-ahead buffers may
// take. Under the library lock.
#pragma once

#include <lumenfold/files.h>

#include <memory>
#include <optional>
#include <vector>

#include "handlers/data/file_reader.h"

namespace lumenfold {

struct PlaybackHints {
  std::int32_t firstOffset = 0, endOffset = 0, bytesPerSecond = 0;
  friend bool operator==(const PlaybackHints&, const PlaybackHints&) = default;
};

/// Shared by all handlers that read the file.
class ReadFile {
 public:
  static ErrorCode open(Handle locator, std::shared_ptr<ReadFile>& file);
  /// Null when nobody reads it.
  static ReadFile* find(const FileSpec&);
  /// Bytes that all buffers may take together.
  static inline std::int32_t budget = 0;

  ReadFile(const FileSpec&, FileReference shared, FileReference own);
  ~ReadFile();

  const FileSpec& spec() const { return spec_; }
  FileReference reference() const { return shared_; }
  FileReader& reader() { return *reader_; }

  /// The buffer follows what its users need together. A user who leaves has no hints.
  void setHints(const void* user, std::optional<PlaybackHints>);
  /// Takes the buffer of a file that rests, when it has none. False when it still has none.
  bool findBuffer();

 private:
  struct User {
    const void* name;
    PlaybackHints hints;
    std::int64_t demand;  // bytes per second, together with those who read at the same time
  };
  void forgetUser(const void* name);
  void addUser(const void* name, const PlaybackHints&);

  const FileSpec spec_;
  const FileReference shared_;  // with all who have the movie file open
  const FileReference own_;     // so that reading ahead moves nobody's position; may be 0
  std::optional<FileReader> reader_;
  std::vector<User> users_;  // in no order; there may be thousands
};

}  // namespace lumenfold
