// Between a resource's handle and its item in the fork.

#include <limits>

#include "frame/memory.h"
#include "storage/byte_order.h"
#include "storage/resources/compressed_resources.h"
#include "storage/resources/resource_converters.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

FileParamBlock transferAt(FileReference fork, std::int64_t position, void* buffer,
                          std::size_t size) {
  FileParamBlock block;
  block.file = fork;
  block.transfer = {buffer, static_cast<std::int32_t>(size), 0, fromStart,
                    static_cast<std::int32_t>(position)};
  return block;
}

/// Forks and their transfers are measured in 31 bits.
bool isPossible(std::int64_t position, std::size_t size) {
  // The size is checked before it is cast to a signed type. A position of 2147483640 leaves room
  // for 7 bytes, not for 8.
  return position >= 0 && size <= INT32_MAX && position + std::int64_t(size) <= INT32_MAX;
}

/// Reads an item into a handle, which takes the size that it needs. Still in stored byte order.
ErrorCode readItem(const ResourceRecord& record, Handle into) {
  StoredItem item;
  if (const ErrorCode error = findStoredItem(record, &item)) return error;
  const FileReference fork = record.map->file;
  if (record.attributes & resourceCompressed) {
    // findStoredItem has compared the length with the fork's, which limits what is allocated here.
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(item.length));
    if (const ErrorCode error = readFork(fork, item.position, bytes)) return error;
    // The attribute alone doesn't decide: an item without the header is read below as it stands.
    if (isCompressedResource(bytes)) return expandResource(bytes, into);
  }
  ReplaceHandleBlock(into, static_cast<std::int32_t>(item.length));
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  return readFork(fork, item.position, bytesOf(into));
}

}  // namespace

ErrorCode readFork(FileReference fork, std::int64_t position, std::span<std::uint8_t> into) {
  if (!isPossible(position, into.size())) return endOfFileError;
  if (into.empty()) return noError;
  FileParamBlock block = transferAt(fork, position, into.data(), into.size());
  return ReadFileByParamBlock(&block);
}

ErrorCode writeFork(FileReference fork, std::int64_t position,
                    std::span<const std::uint8_t> bytes) {
  if (!isPossible(position, bytes.size())) return endOfFileError;
  if (bytes.empty()) return noError;
  FileParamBlock block =
      transferAt(fork, position, const_cast<std::uint8_t*>(bytes.data()), bytes.size());
  return WriteFileByParamBlock(&block);
}

ErrorCode lookForChanges(ResourceMap& map) {
  std::uint8_t start[ResourceForkHeader::size], version[sizeof map.version];
  if (const ErrorCode error = readFork(map.file, 0, start)) return error;
  // The header comes first because it tells where the version lies. A header that can't be
  // understood compares unequal too, and the full read below then gives the error.
  if (readResourceForkHeader(start, std::numeric_limits<std::uint64_t>::max()) == map.header) {
    const auto place = std::int64_t{map.header.mapOffset} + resourceMapVersionOffset;
    if (const ErrorCode error = readFork(map.file, place, version)) return error;
    if (loadBigEndian<std::uint32_t>(version) == map.version) return noError;
  }
  std::unique_ptr<ResourceMap> present;
  if (const ErrorCode error = readResourceMap(map.file, &present)) return error;
  // Nothing changes until the present map has been read, so an error leaves the old one intact.
  // Records keep their handles and only get new places; those missing from the file become
  // notStored.
  map.outdated = true;
  map.header = present->header;
  map.version = present->version;
  map.forEach([&](ResourceRecord& record) {
    const ResourceRecord* found = present->find(record.type, record.id);
    record.item = found ? found->item : ResourceRecord::notStored;
  });
  return noError;
}

ErrorCode findStoredItem(const ResourceRecord& record, StoredItem* item) {
  // This may move record.item and the header's offsets, so it has to come before either is used.
  if (const ErrorCode error = lookForChanges(*record.map)) return error;
  if (record.item == ResourceRecord::notStored) return resourceNotFoundError;
  const FileReference fork = record.map->file;
  // With the data at 256 and the item at 100, the length is read at 356 and the bytes begin at
  // 360. A length of 40 then needs a fork of at least 400 bytes.
  const std::int64_t start = record.map->header.dataOffset + record.item;
  std::uint8_t length[4];
  if (const ErrorCode error = readFork(fork, start, length)) return error;
  std::int32_t forkLength = 0;
  if (const ErrorCode error = GetFileLength(fork, &forkLength)) return error;
  *item = {start + 4, loadBigEndian<std::uint32_t>(length)};
  return item->position + item->length > forkLength ? endOfFileError : noError;
}

ErrorCode loadResource(ResourceRecord& record, bool withData) {
  const bool isNew = !record.handle;
  // A handle whose block was purged is filled again rather than replaced, so that copies of it
  // held by clients stay valid.
  if (!isNew && (*record.handle || !withData)) return noError;
  const Handle handle = isNew ? AllocateEmptyHandle() : record.handle;
  if (!handle) return GetMemoryErrorWord();
  if (withData) {
    std::uint8_t flags = GetHandleFlags(handle);
    SetHandleFlags(handle, 0);  // neither locked nor purged while it is filled
    ErrorCode error = readItem(record, handle);
    if (!error) error = convertResource(record.type, handle, ResourceDirection::toHost);
    // A new handle isn't registered yet and can simply go. One that clients may hold is emptied
    // instead, so that half-converted data doesn't pass for loaded at the next call.
    if (error && isNew) return DestroyHandle(handle), error;
    if (error) DiscardHandleBlock(handle);
    if (record.attributes & resourcePurgeable) flags |= handlePurgeable;
    if (record.attributes & resourceLocked) flags |= handleLocked;
    // Comes before the error is returned, as an existing handle must get its flags back either
    // way.
    SetHandleFlags(handle, flags);
    if (error) return error;
  }
  // Registered last, so a failed load leaves the record without a handle.
  if (isNew) setResourceHandle(record, handle);
  return noError;
}

}  // namespace lumenfold
