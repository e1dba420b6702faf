// Finding resources, and what can be asked of one.

#include <algorithm>
#include <random>

#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/byte_order.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

using Scope = ResourceScope;

/// The handle of a resource that was found, with its data unless the client wants none.
Handle answerHandle(ResourceRecord& record) {
  // Loading comes before the handle is read, since it may be what gives the record its handle.
  // With resourceLoad off the client gets a handle whose data may still be absent; a failed load
  // is answered with null and its error.
  const ErrorCode error = loadResource(record, globals().resourceLoad);
  return answerResource(error, error ? nullptr : record.handle);
}

// ---- By id, name and index ---------------------------------------------------------------------

/// A missing id is no error, as opposed to a missing name.
template <Scope scope>
Handle loadById(FourCharacterCode type, std::int16_t id) {
  // The first map with the id decides, so a resource in the current file hides one with the same
  // type and id further along the chain. A failed load of that first match also ends the search:
  // later maps are not tried as a substitute.
  for (ResourceMap& map : ResourceMaps::fromCurrentFile(scope))
    if (ResourceRecord* record = map.find(type, id)) return answerHandle(*record);
  return answerResource(noError, Handle{});
}

// A null handle means either that no map has the id or that loading failed, and both lead to one
// more full search. The error left for the client is then that of the second search.
Handle loadByIdWithRetry(FourCharacterCode type, std::int16_t id) {
  const Handle handle = loadById<Scope::chain>(type, id);
  return handle ? handle : loadById<Scope::chain>(type, id);
}

template <Scope scope>
Handle loadByName(FourCharacterCode type, ConstCountedText name) {
  for (ResourceMap& map : ResourceMaps::fromCurrentFile(scope))
    if (ResourceRecord* record = map.find(type, nameOf(name))) return answerHandle(*record);
  return answerResource(resourceNotFoundError, Handle{});
}

template <Scope scope>
Handle loadIndexed(FourCharacterCode type, std::int16_t index) {
  // The index counts from 1 through all maps together. With index 5, 3 records of the type in the
  // top map and 4 in the next, left starts at 4, is not below 3, becomes 1, and picks the second
  // record of the next map. An index below 1 must not get here: the cast to size_t would turn it
  // into a huge number.
  if (index >= 1) {
    auto left = static_cast<std::size_t>(index - 1);
    for (ResourceMap& map : ResourceMaps::fromTop(scope)) {
      const ResourceType* present = map.find(type);
      if (!present) continue;
      if (left < present->records.size()) return answerHandle(*present->records[left]);
      left -= present->records.size();
    }
  }
  return answerResource(resourceNotFoundError, Handle{});
}

// Counts are answered in 16 signed bits, so 40000 records are told as 32767 instead of wrapping to
// a negative number.
std::int16_t clampCount(std::size_t count) {
  return static_cast<std::int16_t>(std::min<std::size_t>(count, INT16_MAX));
}

template <Scope scope>
std::int16_t countOfType(FourCharacterCode type) {
  // A resource that several files have under the same id is counted once for each file.
  // loadIndexed walks the maps in the same order and counts the same way, so the indexes from 1 up
  // to this count are the ones it can find.
  std::size_t count = 0;
  for (ResourceMap& map : ResourceMaps::fromTop(scope))
    if (const ResourceType* present = map.find(type)) count += present->records.size();
  return answerResource(noError, clampCount(count));
}

// Types stand in the order of their first appearance from the top map on. countTypes and
// indexedType both rely on this list, which is built anew for each call, so opening or closing a
// file between two calls can shift the indexes.
std::vector<FourCharacterCode> distinctTypes(Scope scope) {
  std::vector<FourCharacterCode> types;
  for (ResourceMap& map : ResourceMaps::fromTop(scope))
    for (const ResourceType& each : map.types)
      if (std::ranges::find(types, each.type) == types.end()) types.push_back(each.type);
  return types;
}

template <Scope scope>
std::int16_t countTypes() {
  return answerResource(noError, clampCount(distinctTypes(scope).size()));
}

template <Scope scope>
void indexedType(FourCharacterCode* out, std::int16_t index) {
  const auto types = distinctTypes(scope);
  const bool isThere = index >= 1 && static_cast<std::size_t>(index) <= types.size();
  // An index outside 1 to the number of types gives type 0 and still reports no error, unlike
  // loadIndexed, which reports a missing resource.
  if (out) *out = isThere ? types[static_cast<std::size_t>(index - 1)] : 0;
  reportResourceError(noError);
}

// Looks in the maps only and loads nothing, so trying many ids costs no file access.
bool isIdUsed(Scope scope, FourCharacterCode type, std::int16_t id) {
  for (ResourceMap& map : ResourceMaps::fromTop(scope))
    if (map.find(type, id)) return true;
  return false;
}

template <Scope scope>
std::int16_t uniqueId(FourCharacterCode type) {
  // Candidates are 128 to 32767, which makes 32640 of them; lower ids are never handed out. The
  // search starts at a random place and wraps: with start 32639 the first candidate is 32767 and
  // the next 128. Each candidate is therefore tried at most once.
  constexpr int first = 128, count = INT16_MAX - first + 1;
  // The generator lives on between calls and has the default seed, so the sequence of starting
  // places is the same in each run of the program. Each scope has a generator of its own, as the
  // function is a template.
  static std::minstd_rand random;
  const auto start = static_cast<int>(random() % count);
  for (int i = 0; i < count; ++i) {
    const auto id = static_cast<std::int16_t>(first + (start + i) % count);
    if (!isIdUsed(scope, type, id)) return answerResource(noError, id);
  }
  return answerResource(noError, std::int16_t{first});
}

void getIndexedString(CountedText out, std::int16_t id, std::int16_t index) {
  // The length byte is cleared first, so out is a valid empty string whatever happens while the
  // list is loaded.
  out[0] = 0;
  const Handle list = loadById<Scope::chain>("STR#"_4cc, id);
  // The found string is a view into the list's own bytes, so it has to be copied to out before
  // anything can move or free that handle.
  storeCounted(out, stringOfList(bytesOf(list), index));
}

Handle getPictureResource(std::int16_t id) { return LoadResourceById("PICT"_4cc, id); }

// ---- Of one resource ---------------------------------------------------------------------------

ResourceFileRef homeFile(Handle handle) {
  const ResourceRecord* record = resourceOfHandle(handle);
  // File number 0 is an answer of its own, for the system file below, so a handle that is no
  // resource has to give -1.
  if (!record) return answerResource(resourceNotFoundError, ResourceFileRef{-1});
  const ResourceFileRef file = record->map->file;
  return answerResource(noError, file == globals().systemResourceFile ? ResourceFileRef{0} : file);
}

void reloadData(Handle handle) {
  // The fixed true overrides the resourceLoad setting that answerHandle obeys: data asked for here
  // is read even while automatic loading is off.
  withResource(handle, [](ResourceRecord& record) { return loadResource(record, true); });
}

void freeHandle(Handle handle) {
  withResource(handle, [&](ResourceRecord& record) {
    // Changes that are not yet written exist only in this handle, so it is kept, and the call
    // still counts as a success. detachHandle refuses the same case with an error.
    if (record.attributes & resourceChanged) return noError;
    // The record lets go of the handle before it is destroyed; in the other order it would for a
    // moment refer to a dead one.
    setResourceHandle(record, nullptr);
    DestroyHandle(handle);
    return noError;
  });
}

void detachHandle(Handle handle) {
  withResource(handle, [](ResourceRecord& record) {
    if (record.attributes & resourceChanged) return resourceProtectedError;
    // Only the link is cut. The handle and its data live on and are now the client's to free.
    setResourceHandle(record, nullptr);
    return noError;
  });
}

std::uint8_t getAttributes(Handle handle) {
  std::uint8_t attributes = 0;
  withResource(handle, [&](const ResourceRecord& record) {
    attributes = record.attributes;
    return noError;
  });
  return attributes;
}

void setAttributes(Handle handle, std::uint8_t attributes) {
  withResource(handle, [&](ResourceRecord& record) {
    // What was never written stays marked, or nothing would be left of it.
    const bool isNew = record.item == ResourceRecord::notStored;
    // For a resource that is already stored, the whole byte is replaced, so the client can also
    // clear the changed mark and with it the protection in freeHandle and detachHandle.
    record.attributes = attributes | (isNew ? record.attributes & resourceChanged : 0);
    return noError;
  });
}

void getIdTypeAndName(Handle handle, std::int16_t* id, FourCharacterCode* type, CountedText name) {
  withResource(handle, [&](const ResourceRecord& record) {
    if (id) *id = record.id;
    if (type) *type = record.type;
    // Each output may be null and is then skipped. A resource without a name gives an empty
    // string, so name never keeps its old contents.
    if (name) storeCounted(name, record.name ? record.name->text : "");
    return noError;
  });
}

std::int32_t dataSize(Handle handle) {
  std::int64_t size = -1;
  withResource(handle, [&](const ResourceRecord& record) {
    // Data in memory is measured there, as it may have been resized since it was read. An empty
    // handle is measured by its item in the file, without loading it. If neither works, the answer
    // stays -1.
    if (*handle) {
      size = GetHandleLength(handle);
      return noError;
    }
    StoredItem item;
    const ErrorCode error = findStoredItem(record, &item);
    if (!error) size = item.length;
    return error;
  });
  return static_cast<std::int32_t>(size);
}

void readPart(Handle handle, std::int32_t offset, void* buffer, std::int32_t count) {
  withResource(handle, [&](const ResourceRecord& record) {
    StoredItem item;
    if (const ErrorCode error = findStoredItem(record, &item)) return error;
    // A negative count has to be refused before the clamp, whose upper bound must not lie below
    // its lower bound of 0.
    if (!buffer || offset < 0 || count < 0) return parameterError;
    // Reading stops at the end of the item: of 100 stored bytes, offset 90 and count 20 give 10.
    // The bytes come from the file even when the handle holds changed data in memory.
    const std::int64_t there = std::clamp<std::int64_t>(item.length - offset, 0, count);
    return readFork(record.map->file, item.position + offset,
                    {static_cast<std::uint8_t*>(buffer), static_cast<std::size_t>(there)});
  });
}

std::int16_t unsupportedQuery(Word) {
  return answerResource(resourceNotFoundError, std::int16_t{-1});
}

// The chain and current-file forms of an operation share one template and differ only in its
// argument, so a change to the template reaches both.
constexpr Implementation operations[] = {
    implements<LoadResourceById, loadById<Scope::chain>>(),
    implements<LoadResourceByIdInCurrentFile, loadById<Scope::currentFile>>(),
    implements<LoadResourceByIdWithRetry, loadByIdWithRetry>(),
    implements<LoadResourceByName, loadByName<Scope::chain>>(),
    implements<LoadResourceByNameInCurrentFile, loadByName<Scope::currentFile>>(),
    implements<LoadIndexedResource, loadIndexed<Scope::chain>>(),
    implements<LoadIndexedResourceInCurrentFile, loadIndexed<Scope::currentFile>>(),
    implements<CountResourcesOfType, countOfType<Scope::chain>>(),
    implements<CountResourcesOfTypeInCurrentFile, countOfType<Scope::currentFile>>(),
    implements<CountResourceTypes, countTypes<Scope::chain>>(),
    implements<CountResourceTypesInCurrentFile, countTypes<Scope::currentFile>>(),
    implements<GetIndexedResourceType, indexedType<Scope::chain>>(),
    implements<GetIndexedResourceTypeInCurrentFile, indexedType<Scope::currentFile>>(),
    implements<UniqueResourceId, uniqueId<Scope::chain>>(),
    implements<UniqueResourceIdInCurrentFile, uniqueId<Scope::currentFile>>(),
    implements<GetIndexedStringResource, getIndexedString>(),
    implements<GetPictureResource, getPictureResource>(),
    implements<ResourceHomeFileRef, homeFile>(),
    implements<ReloadResourceData, reloadData>(),
    implements<FreeResourceHandle, freeHandle>(),
    implements<DetachResourceHandle, detachHandle>(),
    implements<GetResourceAttributes, getAttributes>(),
    implements<SetResourceAttributes, setAttributes>(),
    implements<GetResourceIdTypeAndName, getIdTypeAndName>(),
    implements<ResourceDataSize, dataSize>(),
    implements<ReadResourcePart, readPart>(),
    implements<UnsupportedResourceQuery, unsupportedQuery>(),
};
const OperationList resourceOperations{operations};

}  // namespace

std::string_view stringOfList(std::span<const std::uint8_t> list, std::int16_t index) {
  ByteCursor<const std::uint8_t> in(list);
  const auto countBytes = in.take(2);
  if (in.failed()) return {};
  std::uint16_t count;
  std::memcpy(&count, countBytes.data(), sizeof count);  // in host order by now
  // Both sides are compared as int, so a negative index passes this test. Index 0 and below then
  // read the first string, as index 1 does; index 3 in a list of 2 gives an empty string.
  if (count < index) return {};
  std::span<const std::uint8_t> text;
  // Strings have no table of positions, so each one before the wanted one is stepped over by its
  // length byte. An exhausted cursor gives no length byte, which must not be read then.
  for (int i = 0; i < std::max<int>(index, 1); ++i) {
    const auto length = in.take(1);
    text = in.take(length.empty() ? 0 : length[0]);
  }
  // A list that ends before its count promises gives an empty string, not a partial one.
  return in.failed() ? std::string_view() : charactersOf(text);
}

}  // namespace lumenfold
