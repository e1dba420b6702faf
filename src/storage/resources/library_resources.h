// Dialogs, texts and tables from the library's own resource file.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/resources.h>

#include <string>

#include "storage/resources/resource_files.h"

namespace lumenfold {

/// While it lives, resources are looked for in the library's own file alone: a document that is
/// open may have some with the same ids.
class OwnResourcesScope {
 public:
  OwnResourcesScope() {
    SetResourceLoadFlag(true);
    SelectResourceFile(moduleResourceFile());
  }

 private:
  const ResourceSettingsScope before_;
};

/// While it lives, the library's own resources come before those of its client.
class LibraryResourcesScope {
 public:
  LibraryResourcesScope() {
    OpenLibraryResourceFile(&file_);  // its answer may be an earlier error of a movie operation
    if (!error()) SelectResourceFile(file_);
  }
  ~LibraryResourcesScope() {
    if (!error()) CloseLibraryResourceFile(file_);
  }
  LibraryResourcesScope(const LibraryResourcesScope&) = delete;

  ErrorCode error() const { return file_ == -1 ? noResourceFileError : noError; }

  /// Empty when the list has no such text.
  std::string text(std::int16_t listId, std::int16_t index) const {
    CountedString found;
    GetIndexedStringResource(found, listId, index);
    return std::string(found.view());
  }

 private:
  const ResourceSettingsScope before_;
  ResourceFileRef file_ = -1;
};

}  // namespace lumenfold
