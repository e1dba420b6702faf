// The open resource files, as the resource manager's own sources share them.
#pragma once

#include <lumenfold/globals.h>
#include <lumenfold/resources.h>

#include <span>
#include <string_view>

#include "frame/threads/library_lock.h"
#include "storage/resources/resource_map.h"

namespace lumenfold {

void startResourceManager();
void stopResourceManager();

/// The library's own file as an ordinary open one, current after start-up; -1 when it holds no
/// resources.
ResourceFileRef moduleResourceFile();

/// Where an operation looks: through the chain, or in the current file alone.
enum class ResourceScope { chain, currentFile };

/// The maps of a scope, for a range-based for. The chain goes from the newest file to the library's
/// own; looking up by id or name enters it at the current file.
class ResourceMaps {
 public:
  static ResourceMaps fromTop(ResourceScope scope);
  static ResourceMaps fromCurrentFile(ResourceScope scope);

  class Iterator {
   public:
    Iterator(ResourceMap* map, bool alone) : map_(map), alone_(alone) {}
    ResourceMap& operator*() const { return *map_; }
    Iterator& operator++() {
      map_ = alone_ ? nullptr : map_->next.get();
      return *this;
    }
    bool operator!=(const Iterator& other) const { return map_ != other.map_; }

   private:
    ResourceMap* map_;
    bool alone_;
  };
  Iterator begin() const { return {first_, alone_}; }
  Iterator end() const { return {nullptr, alone_}; }

 private:
  ResourceMaps(ResourceMap* first, bool alone) : first_(first), alone_(alone) {}
  ResourceMap* first_;
  bool alone_;
};

/// Null when the file is not open; 0 means the library's own.
ResourceMap* mapOfResourceFile(ResourceFileRef file);
ResourceMap* currentResourceMap();

/// The resource that a handle holds, or null.
ResourceRecord* resourceOfHandle(Handle handle);
/// Binds a resource to its handle, or to none, and marks the handle as a resource's.
void setResourceHandle(ResourceRecord& record, Handle handle);

/// Puts back, at its end, the resource file that was current and the load flag.
class ResourceSettingsScope final : ProcessSettingScope {
 public:
  ResourceSettingsScope()
      : current_(CurrentResourceFileRef()), load_(GetResourceLoadFlagGlobal()) {}
  ~ResourceSettingsScope() {
    resumeLibraryLock();  // an exception may come out of a suspension
    SetResourceLoadFlag(load_);
    SelectResourceFile(current_);
  }

 private:
  void exchange() override;

  ResourceFileRef current_;
  std::uint8_t load_;
};

/// Keeps the result of an operation for LastResourceError.
void reportResourceError(ErrorCode error);
template <typename Result>
Result answerResource(ErrorCode error, Result result) {
  reportResourceError(error);
  return result;
}

/// Runs a routine on the resource that a handle holds; its answer is the operation's result.
template <typename Use>
void withResource(Handle handle, Use use) {
  ResourceRecord* record = resourceOfHandle(handle);
  reportResourceError(record ? use(*record) : resourceNotFoundError);
}

/// A resource's or file's name as callers give it; null is none.
inline std::string_view nameOf(ConstCountedText name) { return name ? textOf(name) : ""; }

// ---- Stored data -------------------------------------------------------------------------------

/// A stored item's bytes in the fork, behind their length.
struct StoredItem {
  std::int64_t position = 0, length = 0;
};
/// The map as the fork has it now, without a place in the chain.
ErrorCode readResourceMap(FileReference fork, std::unique_ptr<ResourceMap>* out);
/// Asks whether another has written the fork since the map was read: another program, or another
/// map of this one. Then the items are where the fork says by now, and this map is outdated.
ErrorCode lookForChanges(ResourceMap& map);

/// endOfFileError when the item does not lie inside the fork.
ErrorCode findStoredItem(const ResourceRecord& record, StoredItem* item);
ErrorCode readFork(FileReference fork, std::int64_t position, std::span<std::uint8_t> into);
ErrorCode writeFork(FileReference fork, std::int64_t position, std::span<const std::uint8_t> bytes);

/// String `index` (from 1) of a loaded 'STR#' resource's data; empty when it doesn't lie there
/// whole.
std::string_view stringOfList(std::span<const std::uint8_t> list, std::int16_t index);

/// Gives a resource a handle and, if asked, its data, unless it has them.
ErrorCode loadResource(ResourceRecord& record, bool withData);

/// Writes what has changed in a file. After a failure the fork has its old contents and every
/// change its mark.
ErrorCode updateResourceMap(ResourceMap& map);

}  // namespace lumenfold
