// For fuzzers whose input is a resource of a client's file.
#pragma once

#include <lumenfold/memory.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/resources.h>
#include <lumenfold/startup.h>

#include "support/temporary_folder.h"

namespace lumenfold {

/// The first time: starts the library on a desktop, and opens an empty file.
inline void startWithResourceFile(const platform::desktop::Mode& mode) {
  static const TemporaryFolder folder;
  static const ResourceFileRef file = [&mode] {
    platform::desktop::setMode(mode);
    LibraryInitialize(startWithoutSound);
    CreateResourceFileByName(CountedString(folder.path("resources")));
    return OpenResourceFileByName(CountedString(folder.path("resources")));
  }();
  if (file == -1) std::abort();
}

/// In the open file, until the end of its scope.
class AddedResource {
 public:
  static constexpr std::int16_t id = 128;

  AddedResource(FourCharacterCode type, const void* bytes, std::size_t size) : type_(type) {
    Handle handle = nullptr;
    NewHandleFromBytes(bytes, &handle, static_cast<std::int32_t>(size));
    AddResourceToCurrentFile(handle, type, id, CountedString());
  }
  ~AddedResource() {
    const Handle handle = LoadResourceById(type_, id);
    RemoveResourceFromFile(handle);
    if (handle) DestroyHandle(handle);
  }
  AddedResource(const AddedResource&) = delete;

 private:
  FourCharacterCode type_;
};

}  // namespace lumenfold
