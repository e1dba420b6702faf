// Open files, as pictures, previews and importers use them.
#pragma once

#include <lumenfold/resources.h>

#include <span>

namespace lumenfold {

ErrorCode findSpecOfOpenFile(FileReference file, FileSpec& out);

// All of the bytes, or an error.
ErrorCode readFileAt(FileReference file, std::int32_t offset, std::span<std::uint8_t> out);
ErrorCode writeFileHere(FileReference file, std::span<const std::uint8_t> bytes);
ErrorCode writeFileAt(FileReference file, std::int32_t offset, std::span<const std::uint8_t> bytes);

/// Puts the file's position back at its end.
class FilePositionScope {
 public:
  explicit FilePositionScope(FileReference file) : file_(file) {
    GetFilePosition(file, &position_);
  }
  ~FilePositionScope() { SetFilePosition(file_, fromStart, position_); }
  FilePositionScope(const FilePositionScope&) = delete;

 private:
  FileReference file_;
  std::int32_t position_ = 0;
};

/// A file's resources, open for reading and current at first. What was open before stays so.
class ResourcesOfFile {
 public:
  explicit ResourcesOfFile(const FileSpec& file);
  ~ResourcesOfFile();
  ResourcesOfFile(const ResourcesOfFile&) = delete;

  bool isOpen() const { return file_ != -1; }
  ResourceFileRef reference() const { return file_; }

 private:
  ResourceFileRef file_;
  bool openedHere_;
};

/// Closed and deleted at the end.
class TemporaryFile {
 public:
  explicit TemporaryFile(FileReference beside);
  ~TemporaryFile();
  TemporaryFile(const TemporaryFile&) = delete;

  /// A negative error when there is none.
  FileReference reference() const { return file_; }

 private:
  FileSpec spec_;
  FileReference file_;
};

}  // namespace lumenfold
