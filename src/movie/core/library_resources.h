#pragma once

#include <lumenfold/movie_clients.h>
#include <lumenfold/resources.h>

#include <string>

#include "movie/core/error_reports.h"
#include "storage/resource_files.h"

namespace lumenfold {

/// While it lives, the library's own resources come before those of its client.
class LibraryResourcesScope {
 public:
  LibraryResourcesScope()
      : error_(withoutReports([this] { return OpenLibraryResourceFile(&file_); })) {
    if (!error_) SelectResourceFile(file_);
  }
  ~LibraryResourcesScope() {
    if (!error_) CloseLibraryResourceFile(file_);
  }
  LibraryResourcesScope(const LibraryResourcesScope&) = delete;

  ErrorCode error() const { return error_; }

  /// Empty when the list has no such text.
  std::string text(std::int16_t listId, std::int16_t index) const {
    CountedString found;
    GetIndexedStringResource(found, listId, index);
    return std::string(found.view());
  }

 private:
  const ResourceSettingsScope before_;
  ResourceFileRef file_ = -1;
  const ErrorCode error_;
};

}  // namespace lumenfold
