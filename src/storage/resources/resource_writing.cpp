// Changing resource files. Adding and marking only change the map in memory; a changed handle can't
// be purged until its data is written. An update builds the whole fork anew, without gaps, and puts
// it in place as one step.

#include <algorithm>

#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "storage/byte_order.h"
#include "storage/files/fork_lock.h"
#include "storage/files/forks.h"
#include "storage/resources/resource_converters.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

constexpr std::size_t lengthSize = 4;  // of the length in front of an item
constexpr std::uint8_t marksOfChange = resourceFileChanged | resourceFileNeedsCompaction;

/// A map may write only what it has read, or written, itself.
ErrorCode testCurrent(ResourceMap& map, const ForkLock& lock) {
  if (lock.error()) return lock.error();
  const ErrorCode error = lookForChanges(map);
  return !error && map.outdated ? changedMeanwhileError : error;
}

// ---- Room --------------------------------------------------------------------------------------

/// Whether a file may be changed, and its fork become longer by so much.
ErrorCode testGrowth(const ResourceMap& map, std::int64_t growth) {
  constexpr std::int64_t roomForMap = 280;
  if (map.attributes & resourceFileReadOnly) return resourceFileReadOnlyError;
  if (const ErrorCode error = testForkWritable(map.file)) return error;
  std::int32_t length = 0;
  if (const ErrorCode error = GetFileLength(map.file, &length)) return error;
  const bool isTooLong = length + map.reserved + growth + roomForMap >= largestResourceFork;
  return isTooLong ? endOfFileError : noError;
}

std::int64_t itemSize(Handle handle) {
  return GetHandleLength(handle) + static_cast<std::int64_t>(lengthSize);
}

/// By how much a resource's data has outgrown its item and what was reserved for it before.
std::int64_t outgrowth(const ResourceRecord& record) {
  StoredItem item;
  const bool isStored =
      record.item != ResourceRecord::notStored && findStoredItem(record, &item) == noError;
  const std::int64_t room = isStored ? item.length + std::int64_t{lengthSize} : 0;
  return std::max<std::int64_t>(0, itemSize(record.handle) - room - record.reserved);
}

void markChanged(ResourceRecord& record, std::int64_t growth) {
  record.reserved += growth;
  record.map->reserved += growth;
  record.map->attributes |= marksOfChange;
  if (record.attributes & resourceChanged) return;
  record.attributes |= resourceChanged;
  record.purgeableOnceWritten = GetHandleFlags(record.handle) & handlePurgeable;
  MarkHandleUnpurgeable(record.handle);
}

void markWritten(ResourceRecord& record) {
  record.attributes &= ~resourceChanged;
  if (record.purgeableOnceWritten && record.handle) MarkHandlePurgeable(record.handle);
  record.purgeableOnceWritten = false;
  record.map->reserved -= std::exchange(record.reserved, 0);
}

/// Whether the handle, and not the item, holds what counts. One without a block was emptied.
bool hasNewData(const ResourceRecord& record) {
  return record.attributes & resourceChanged && record.handle && *record.handle;
}

// ---- Data in stored order ----------------------------------------------------------------------

/// A copy of a handle's data as it is stored; what is in memory stays as it is.
ErrorCode copyStoredData(FourCharacterCode type, Handle handle, std::vector<std::uint8_t>* out) {
  if (!hasResourceConverter(type)) {
    const auto bytes = bytesOf(handle);
    out->assign(bytes.begin(), bytes.end());
    return noError;
  }
  const OwnedHandle copy(newHandleCopy(handle));
  if (!copy) return GetMemoryErrorWord();
  const ErrorCode error = convertResource(type, copy, ResourceDirection::toStored);
  const auto bytes = bytesOf(copy);
  out->assign(bytes.begin(), bytes.end());
  return error;
}

ErrorCode readStoredData(const ResourceRecord& record, std::vector<std::uint8_t>* out) {
  out->clear();
  if (record.item == ResourceRecord::notStored) return noError;
  StoredItem item;
  if (const ErrorCode error = findStoredItem(record, &item)) return error;
  out->resize(static_cast<std::size_t>(item.length));
  return readFork(record.map->file, item.position, *out);
}

// ---- The whole file ----------------------------------------------------------------------------

/// What stands in front of the data is the file's own; forks whose map comes first get a new start.
ErrorCode readBeginning(const ResourceMap& map, std::vector<std::uint8_t>* out) {
  const std::uint32_t length = map.header.dataOffset;
  if (length > map.header.mapOffset) {
    out->assign(ResourceForkHeader().dataOffset, 0);
    return noError;
  }
  if (length >= largestResourceFork) return endOfFileError;
  out->resize(length);
  return readFork(map.file, 0, *out);
}

/// The stored items, read at once: a large file has thousands.
class StoredItems {
 public:
  ErrorCode read(const ResourceMap& map) {
    const std::int64_t start = map.header.dataOffset;
    std::int32_t length = 0;
    if (const ErrorCode error = GetFileLength(map.file, &length)) return error;
    bytes_.resize(static_cast<std::size_t>(std::max<std::int64_t>(length - start, 0)));
    return readFork(map.file, start, bytes_);
  }

  ErrorCode find(std::int64_t item, std::span<const std::uint8_t>* out) const {
    BigEndianReader in(bytes_);
    in.seek(static_cast<std::size_t>(item));
    *out = in.take(in.u32());
    return in.failed() ? endOfFileError : noError;
  }

 private:
  std::vector<std::uint8_t> bytes_;
};

struct MovedItem {
  ResourceRecord* record;
  std::int64_t item;  // where it is in the new fork
};

/// Lets the map tell the new fork's version, and the records where their items are there. Unless
/// that fork comes to be, they go back to the old one.
class NewPlaces {
 public:
  NewPlaces(ResourceMap& map, std::vector<MovedItem>& moved) : map_(map), moved_(moved) {
    ++map_.version;
    exchange();
  }
  ~NewPlaces() {
    if (kept_) return;
    --map_.version;
    exchange();
  }
  NewPlaces(const NewPlaces&) = delete;
  void keep() { kept_ = true; }

 private:
  void exchange() {
    for (MovedItem& each : moved_) std::swap(each.record->item, each.item);
  }
  ResourceMap& map_;
  std::vector<MovedItem>& moved_;
  bool kept_ = false;
};

/// Adds every item to the new fork, in the order of the old one, the new ones last.
ErrorCode collectItems(const ResourceMap& map, ResourceForkBuilder& fork,
                       std::vector<MovedItem>* moved) {
  map.forEach([&](ResourceRecord& record) { moved->push_back({&record, record.item}); });
  std::ranges::stable_sort(*moved, {}, [](const MovedItem& each) {
    return static_cast<std::uint64_t>(each.item);  // notStored is the largest
  });
  StoredItems stored;
  if (const ErrorCode error = stored.read(map)) return error;
  std::vector<std::uint8_t> changed;
  std::int64_t lastOld = ResourceRecord::notStored, lastNew = 0;
  for (MovedItem& each : *moved) {
    const std::int64_t old = each.item;
    const bool isNew = hasNewData(*each.record);
    if (!isNew && old != ResourceRecord::notStored && old == lastOld) {
      each.item = lastNew;  // resources that share an item go on doing so
      continue;
    }
    std::span<const std::uint8_t> data;
    ErrorCode error = noError;
    if (isNew) {
      error = copyStoredData(each.record->type, each.record->handle, &changed);
      data = changed;
    } else if (old != ResourceRecord::notStored) {
      error = stored.find(old, &data);
    }
    if (error) return error;
    each.item = fork.addItem(data);
    if (!fork.fits()) return endOfFileError;
    if (!isNew) lastOld = old, lastNew = each.item;
  }
  return noError;
}

}  // namespace

ErrorCode updateResourceMap(ResourceMap& map) {
  if (map.attributes & resourceFileReadOnly) return resourceMapReadOnlyError;
  if (!(map.attributes & resourceFileChanged)) return noError;
  const ForkLock lock(map.file);
  if (const ErrorCode error = testCurrent(map, lock)) return error;
  if (!map.fits()) return resourceNotAddedError;

  std::vector<std::uint8_t> beginning;
  if (const ErrorCode error = readBeginning(map, &beginning)) return error;
  ResourceForkBuilder fork(std::move(beginning));
  std::vector<MovedItem> moved;
  if (const ErrorCode error = collectItems(map, fork, &moved)) return error;

  NewPlaces places(map, moved);
  if (const ErrorCode error = replaceFork(map.file, fork.finish(map))) return error;
  places.keep();
  map.header = fork.header();
  map.attributes &= ~marksOfChange;
  map.forEach(markWritten);
  return noError;
}

namespace {

// ---- Single items ------------------------------------------------------------------------------

ErrorCode raiseVersion(ResourceMap& map) {
  std::uint8_t version[sizeof map.version];
  storeBigEndian(version, map.version + 1);
  const auto place = std::int64_t{map.header.mapOffset} + resourceMapVersionOffset;
  const ErrorCode error = writeFork(map.file, place, version);
  if (!error) ++map.version;
  return error;
}

/// The stored map leads other programs to an item that has moved, once the disk has that: after a
/// power cut it could lead nowhere. One that is new, or has another name now, waits for the next
/// update.
ErrorCode storePlace(const ResourceRecord& record, std::int64_t item) {
  std::unique_ptr<ResourceMap> stored;
  if (const ErrorCode error = readResourceMap(record.map->file, &stored)) return error;
  ResourceRecord* const there = stored->find(record.type, record.id);
  if (!there || there->item != record.item) return noError;
  there->item = item;
  FileParamBlock block;
  block.file = record.map->file;
  if (const ErrorCode error = FlushFileByParamBlock(&block)) return error;
  const auto bytes = stored->write(stored->header);
  return bytes.size() == stored->header.mapLength
             ? writeFork(record.map->file, stored->header.mapOffset, bytes)
             : noError;
}

/// Writes an item where it is when it fits, otherwise behind everything else: the next update
/// closes the gap.
ErrorCode writeItem(ResourceRecord& record, std::span<const std::uint8_t> data) {
  ResourceMap& map = *record.map;
  const ForkLock lock(map.file);
  if (const ErrorCode error = testCurrent(map, lock)) return error;
  std::int64_t item = record.item;
  StoredItem present;
  const bool fits = item != ResourceRecord::notStored &&
                    findStoredItem(record, &present) == noError &&
                    static_cast<std::int64_t>(data.size()) <= present.length;
  if (!fits) {
    std::int32_t length = 0;
    if (const ErrorCode error = GetFileLength(map.file, &length)) return error;
    item = length - std::int64_t{map.header.dataOffset};
    if (length + static_cast<std::int64_t>(lengthSize + data.size()) >= largestResourceFork)
      return endOfFileError;
  }
  std::vector<std::uint8_t> bytes(lengthSize + data.size());
  storeBigEndian(bytes.data(), static_cast<std::uint32_t>(data.size()));
  std::ranges::copy(data, bytes.begin() + lengthSize);
  if (const ErrorCode error = writeFork(map.file, map.header.dataOffset + item, bytes))
    return error;
  if (item != record.item)
    if (const ErrorCode error = storePlace(record, item)) return error;
  record.item = item;
  map.attributes |= marksOfChange;
  return raiseVersion(map);
}

ErrorCode writeChanged(ResourceRecord& record) {
  if (!(record.attributes & resourceChanged)) return noError;
  if (hasNewData(record)) {
    std::vector<std::uint8_t> data;
    if (const ErrorCode error = copyStoredData(record.type, record.handle, &data)) return error;
    if (const ErrorCode error = writeItem(record, data)) return error;
  }
  markWritten(record);
  return noError;
}

/// Gives the stored item a length; what is new in it is 0. A change in memory is written first, or
/// the next update would undo the length.
ErrorCode resizeItem(ResourceRecord& record, std::int64_t size) {
  if (const ErrorCode error = writeChanged(record)) return error;
  std::vector<std::uint8_t> data;
  if (const ErrorCode error = readStoredData(record, &data)) return error;
  data.resize(static_cast<std::size_t>(size));
  return writeItem(record, data);
}

// ---- Operations --------------------------------------------------------------------------------

ErrorCode addToCurrentFile(Handle handle, FourCharacterCode type, std::int16_t id,
                           std::string_view name) {
  if (!handle || resourceOfHandle(handle)) return resourceNotAddedError;
  ResourceMap* map = currentResourceMap();
  if (!map) return noResourceFileError;
  if (map->find(type, id)) return resourceNotAddedError;
  const std::int64_t growth = itemSize(handle);
  if (const ErrorCode error = GetMemoryErrorWord()) return error;  // not a handle
  if (const ErrorCode error = testGrowth(*map, growth)) return error;
  ResourceRecord* record = map->add(type, id, name);
  if (!record) return resourceNotAddedError;
  try {
    setResourceHandle(*record, handle);
  } catch (...) {
    map->remove(record);  // or an empty resource would stay
    throw;
  }
  markChanged(*record, growth);
  return noError;
}

void addResource(Handle handle, FourCharacterCode type, std::int16_t id, ConstCountedText name) {
  reportResourceError(addToCurrentFile(handle, type, id, nameOf(name)));
}

void removeResource(Handle handle) {
  withResource(handle, [](ResourceRecord& record) {
    ResourceMap& map = *record.map;
    if (record.attributes & resourceProtected) return resourceProtectedError;
    markWritten(record);
    setResourceHandle(record, nullptr);
    map.attributes |= marksOfChange;
    map.remove(&record);
    return noError;
  });
}

void setIdAndName(Handle handle, std::int16_t id, ConstCountedText name) {
  withResource(handle, [&](ResourceRecord& record) {
    if (record.attributes & resourceProtected) return resourceProtectedError;
    if (const ErrorCode error = testGrowth(*record.map, 0)) return error;
    if (!record.map->rename(&record, id, nameOf(name))) return resourceNotAddedError;
    record.map->attributes |= resourceFileChanged;
    return noError;
  });
}

void markResourceChanged(Handle handle) {
  withResource(handle, [](ResourceRecord& record) {
    if (record.attributes & resourceProtected) return resourceProtectedError;
    const std::int64_t growth = outgrowth(record);
    if (const ErrorCode error = testGrowth(*record.map, growth)) return error;
    markChanged(record, growth);
    return noError;
  });
}

void writeChangedResource(Handle handle) {
  withResource(handle, [](ResourceRecord& record) {
    return record.map->attributes & resourceFileReadOnly ? noError : writeChanged(record);
  });
}

/// The bytes to write: the buffer's, in stored order when it is a handle's block.
ErrorCode storedPart(FourCharacterCode type, const void* buffer, std::int32_t count,
                     std::vector<std::uint8_t>* out) {
  const auto* bytes = static_cast<const std::uint8_t*>(buffer);
  const Handle source = HandleFromBlockPointer(buffer);
  const std::int32_t whole = source ? GetHandleLength(source) : 0;
  if (!source || count > whole) {
    out->assign(bytes, bytes + count);
    return noError;
  }
  if (const ErrorCode error = copyStoredData(type, source, out)) return error;
  if (count < whole) out->resize(std::min(out->size(), static_cast<std::size_t>(count)));
  return noError;
}

void writeResourcePart(Handle handle, std::int32_t offset, const void* buffer, std::int32_t count) {
  withResource(handle, [&](ResourceRecord& record) {
    ResourceMap& map = *record.map;
    if (map.attributes & resourceFileReadOnly) return resourceMapReadOnlyError;
    const ForkLock lock(map.file);
    if (const ErrorCode error = testCurrent(map, lock)) return error;
    if (!buffer || offset < 0 || count < 0) return parameterError;
    std::vector<std::uint8_t> part;
    if (const ErrorCode error = storedPart(record.type, buffer, count, &part)) return error;

    // A change in memory goes first, or the next update would write it over the part.
    if (const ErrorCode error = writeChanged(record)) return error;

    const std::int64_t end = offset + static_cast<std::int64_t>(part.size());
    StoredItem item;
    ErrorCode error = findStoredItem(record, &item);
    if (error == resourceNotFoundError || (!error && end > item.length)) {
      if (end >= largestResourceFork) return resourceTooLargeError;
      if (const ErrorCode resizing = resizeItem(record, end)) return resizing;
      error = findStoredItem(record, &item);
    }
    if (!error) error = writeFork(map.file, item.position + offset, part);
    return error ? error : raiseVersion(map);
  });
}

void setResourceDataSize(Handle handle, std::int32_t size) {
  withResource(handle, [&](ResourceRecord& record) {
    constexpr std::uint32_t tooLarge = 0xFFFFFF;
    if (record.map->attributes & resourceFileReadOnly) return resourceMapReadOnlyError;
    if (static_cast<std::uint32_t>(size) >= tooLarge) return resourceTooLargeError;
    return resizeItem(record, size);
  });
}

constexpr Implementation operations[] = {
    implements<AddResourceToCurrentFile, addResource>(),
    implements<RemoveResourceFromFile, removeResource>(),
    implements<SetResourceIdAndName, setIdAndName>(),
    implements<MarkResourceChanged, markResourceChanged>(),
    implements<WriteChangedResource, writeChangedResource>(),
    implements<WriteResourcePart, writeResourcePart>(),
    implements<SetResourceDataSize, setResourceDataSize>(),
};
const OperationList resourceWritingOperations{operations};

}  // namespace
}  // namespace lumenfold
