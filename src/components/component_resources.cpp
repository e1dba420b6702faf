// What a component keeps in its resource file: its record, texts, strings and other resources. The
// file is opened for each look and closed again.

#include <lumenfold/resources.h>

#include <algorithm>

#include "components/component_records.h"
#include "components/manager.h"
#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

ComponentManager& manager = componentManager;

// A negative index names no file, so the sign is tested before the cast would make it a huge
// number.
bool hasFileEntry(const ComponentRecord& component) {
  return component.fileIndex >= 0 &&
         static_cast<std::size_t>(component.fileIndex) < manager.files.size();
}

// ---- Opening the file --------------------------------------------------------------------------

ErrorCode openOwnFile(const ComponentRecord& component, ResourceFileRef* file) {
  *file = -1;
  if (!hasFileEntry(component)) return parameterError;
  const FileSpec fileSpec = manager.files[static_cast<std::size_t>(component.fileIndex)].fileSpec;
  const std::uint8_t load = globals().resourceLoad;
  // With loading off, opening doesn't read in the data of the file's resources. The caller's flag
  // is put back on success and failure alike, and the error is taken before that.
  SetResourceLoadFlag(0);
  const ResourceFileRef opened = OpenResourceFileFromSpec(&fileSpec, FilePermission::read);
  const ErrorCode error = LastResourceError();
  SetResourceLoadFlag(load);
  if (error == noError && opened > 0) {
    *file = opened;
    return noError;
  }
  // A file that opened with an error is closed again, so the caller gets either an open file or
  // -1. No error and no file counts as a lack of memory.
  if (opened > 0) CloseResourceFile(opened);
  return error != noError ? error : memoryFullError;
}

// An alias isn't followed here: its own file is opened. openComponentFileRefWithError opens the
// file of what it stands for.
ErrorCode openComponentResourceFileEntry(ComponentReference reference, std::int16_t* file) {
  const ComponentRecord* component = findComponent(reference);
  return component ? openOwnFile(*component, file) : badComponentError;
}

ErrorCode openComponentFileRefWithError(ComponentReference reference, std::int16_t* file) {
  *file = -1;
  const ComponentRecord* component = findComponent(reference);
  if (!component) return badComponentError;
  if (component->originFlags & componentIsAlias) component = findAliasTarget(*component);
  return component ? openOwnFile(*component, file) : noComponentError;
}

std::int16_t openComponentFileRef(ComponentReference reference) {
  std::int16_t file;
  openComponentFileRefWithError(reference, &file);
  return file;
}

/// No open file has this number. To close it makes the newest file the current one.
constexpr ResourceFileRef reservedFile = 2;

ErrorCode closeComponentFileRef(std::int16_t file) {
  if (file == reservedFile) {
    const ResourceMaps open = ResourceMaps::fromTop(ResourceScope::chain);
    if (open.begin() != open.end()) SelectResourceFile((*open.begin()).file);
  }
  // Numbers up to 2 are never closed, and -1 is among them. So a ComponentFileScope whose open
  // failed, or was never called, can end without a check.
  if (file <= reservedFile) return noError;
  CloseResourceFile(file);
  return LastResourceError();
}

/// Loads the data of resources, and closes the component's own file at its end.
class ComponentFileScope {
 public:
  ComponentFileScope() { SetResourceLoadFlag(1); }
  ~ComponentFileScope() { CloseComponentFileRef(file_); }
  ComponentFileScope(const ComponentFileScope&) = delete;

  /// Makes a component's own file the current one for this scope.
  ErrorCode open(const ComponentRecord& component) { return openOwnFile(component, &file_); }

 private:
  // Declared first, so it is built before the constructor turns loading on and destroyed after the
  // destructor has closed the file.
  const ResourceSettingsScope before_;
  ResourceFileRef file_ = -1;
};

/// A resource as a handle of the caller. The resource's own may have other users: it stays with its
/// file.
ErrorCode copyResource(Handle resource, Handle* out) {
  *out = nullptr;
  if (!resource) return resourceNotFoundError;
  // The data may not be in memory, as after a purge or with loading off, so it is brought in
  // before the copy.
  ReloadResourceData(resource);
  if (const ErrorCode error = LastResourceError()) return error;
  *out = newHandleCopy(resource);
  return *out ? noError : memoryFullError;
}

// ---- The cache ---------------------------------------------------------------------------------

Handle copyCachedResource(std::int16_t file, FourCharacterCode type, std::int16_t id) {
  for (const CachedComponentResource& cached : manager.resourceCache) {
    if (cached.fileIndex != file || cached.type != type || cached.id != id) continue;
    // Cached data is purgeable: once purged, its master pointer is null and the entry counts as a
    // miss. So does a copy that fails, and the caller goes on to the file.
    if (const Handle copy = *cached.data ? newHandleCopy(cached.data) : nullptr) return copy;
  }
  return nullptr;
}

void cacheResource(Handle data, std::int16_t file, FourCharacterCode type, std::int16_t id) {
  auto& cache = manager.resourceCache;
  // Purged entries are swept first. copyOwnResource comes here after a miss, which may be due to a
  // purged entry of the same resource, and the new copy then takes its place.
  std::erase_if(cache, [](const CachedComponentResource& cached) {
    const bool purged = !*cached.data;
    if (purged) DestroyHandle(cached.data);
    return purged;
  });
  // The caller owns the data and may change or destroy it, so the cache keeps a copy. Without
  // memory for one, the resource just isn't cached.
  const Handle copy = newHandleCopy(data);
  if (!copy) return;
  MarkHandlePurgeable(copy);
  cache.push_back({file, id, type, copy});
}

/// From the component's own file, or the cache.
ErrorCode copyOwnResource(const ComponentRecord& component, FourCharacterCode type, std::int16_t id,
                          Handle* out) {
  const std::int16_t file = component.fileIndex;
  *out = copyCachedResource(file, type, id);
  if (*out) return noError;
  ComponentFileScope scope;
  if (const ErrorCode error = scope.open(component)) return error;
  const ErrorCode error = copyResource(LoadResourceByIdInCurrentFile(type, id), out);
  if (error == noError) cacheResource(*out, file, type, id);
  return error;
}

// ---- Resources and strings ---------------------------------------------------------------------

ErrorCode getComponentResourceHandle(ComponentReference reference, FourCharacterCode type,
                                     std::int16_t id, Handle* out) {
  if (!out || type == 0) return parameterError;
  *out = nullptr;
  const ComponentRecord* component = findComponent(reference);
  if (!component) return badComponentError;
  // Without a file entry there is no file to open, so the resource is sought by LoadResourceById
  // rather than in the current file only. This is decided before an alias is followed.
  if (!hasFileEntry(*component)) {
    const ComponentFileScope scope;
    return copyResource(LoadResourceById(type, id), out);
  }
  if (component->originFlags & componentIsAlias) component = findAliasTarget(*component);
  return component ? copyOwnResource(*component, type, id, out) : noComponentError;
}

ErrorCode getComponentIndexedString(ComponentReference reference, CountedText out,
                                    std::int16_t listId, std::int16_t index) {
  if (!out) return parameterError;
  out[0] = 0;
  Handle list;
  const ErrorCode error = getComponentResourceHandle(reference, "STR#"_4cc, listId, &list);
  if (error != noError) return error;
  storeCounted(out, stringOfList(bytesOf(list), index));
  DestroyHandle(list);
  return noError;
}

// ---- Names, infos and icons --------------------------------------------------------------------

using TextField = Handle ComponentRecord::*;
using TextOfComponent = ComponentCodeSpec (ComponentResource::*)() const;

// Ties a text's handle in the record to the method that tells where the resource keeps it, so that
// one loop serves name, info and icon.
struct WantedText {
  TextField field;
  TextOfComponent source;
  Handle out;  // null when nobody asks
};

// A text has three states: textNotLoaded is still to be looked up, a handle to null was purged,
// and a null handle means there is none. Only the first two are worth a look in the file.
bool needsLoading(Handle text) { return text == textNotLoaded || (text && !*text); }

/// From the current file, for a component that was registered from it.
void loadTexts(ComponentRecord& component, std::span<const WantedText> wanted) {
  const Handle thing = LoadResourceByIdInCurrentFile(component.resourceType, component.resourceId);
  for (const WantedText& each : wanted) {
    Handle& text = component.*each.field;
    if (!each.out || !needsLoading(text)) continue;
    if (isLoadedText(text)) DestroyHandle(text);
    // Null is stored before the look, and copyResource leaves it on failure. needsLoading then
    // takes the component to have no such text, so it isn't sought again at each request.
    text = nullptr;
    const ComponentCodeSpec from = (ComponentResource(bytesOf(thing)).*each.source)();
    if (from.type == 0) continue;
    if (copyResource(LoadResourceByIdInCurrentFile(from.type, from.id), &text) == noError)
      MarkHandlePurgeable(text);
  }
  if (thing) FreeResourceHandle(thing);
}

/// Loads the same texts of all components of the type and file: who asks for one name mostly goes
/// on to the next.
void loadTextsLike(const ComponentRecord& component, std::span<const WantedText> wanted) {
  ComponentFileScope scope;
  if (hasFileEntry(component)) {
    // When the file can't be opened the texts keep their state, and the next request tries again.
    if (scope.open(component) != noError) return;
  } else {
    SelectResourceFile(0);
  }
  for (ComponentRecord* each = manager.first; each; each = each->next)
    if (each->type == component.type && each->fileIndex == component.fileIndex)
      loadTexts(*each, wanted);
}

void fillHandle(Handle out, Handle text) {
  const std::int32_t length = isLoadedText(text) && *text ? GetHandleLength(text) : 0;
  // The text is purgeable, and making room may purge it.
  if (length > 0) MarkHandleUnpurgeable(text);
  ResizeHandle(out, length);
  // If the handle can't be resized, a new block is tried, as its old contents aren't needed. When
  // that fails too, the caller's handle ends up empty.
  if (length > 0 && GetMemoryErrorWord() != noError) ReplaceHandleBlock(out, length);
  if (length > 0 && GetMemoryErrorWord() == noError)
    std::memcpy(*out, *text, static_cast<std::size_t>(length));
  else
    ResizeHandle(out, 0);
}

ErrorCode loadComponentInfoTexts(ComponentReference reference, Handle name, Handle info,
                                 Handle icon) {
  ComponentRecord* component = findComponent(reference);
  if (!component) return badComponentError;
  const WantedText wanted[] = {
      {&ComponentRecord::name, &ComponentResource::name, name},
      {&ComponentRecord::info, &ComponentResource::info, info},
      {&ComponentRecord::icon, &ComponentResource::icon, icon},
  };
  // A component registered without a resource has texts that can't be loaded again, so they are
  // neither sought nor made purgeable here.
  const bool fromResource = component->resourceType != 0;
  if (fromResource &&
      std::any_of(std::begin(wanted), std::end(wanted), [&](const WantedText& each) {
        return each.out && needsLoading(component->*each.field);
      }))
    loadTextsLike(*component, wanted);
  for (const WantedText& each : wanted) {
    const Handle text = component->*each.field;
    if (each.out) fillHandle(each.out, text);
    // Ends the hold that fillHandle put on the text. It may be purged again, and needsLoading will
    // notice.
    if (fromResource && isLoadedText(text)) MarkHandlePurgeable(text);
  }
  return noError;
}

// 0 for an unknown reference, for one that is no alias and for an alias without a match.
ComponentReference resolveAliasTarget(ComponentReference reference) {
  const ComponentRecord* component = findComponent(reference);
  const ComponentRecord* target = component ? findAliasTarget(*component) : nullptr;
  return target ? referenceOf(*target) : 0;
}

constexpr Implementation operations[] = {
    implements<OpenComponentFileRef, openComponentFileRef>(),
    implements<OpenComponentFileRefWithError, openComponentFileRefWithError>(),
    implements<OpenComponentResourceFileEntry, openComponentResourceFileEntry>(),
    implements<CloseComponentFileRef, closeComponentFileRef>(),
    implements<GetComponentResourceHandle, getComponentResourceHandle>(),
    implements<GetComponentIndexedString, getComponentIndexedString>(),
    implements<LoadComponentInfoTexts, loadComponentInfoTexts>(),
    implements<ResolveAliasTarget, resolveAliasTarget>(),
};
const OperationList resourceOperations{operations};

}  // namespace

// The caller owns the copy and must destroy it. Null for a component that was registered without a
// resource, and when its file or the resource can't be had.
Handle copyOwnRecordResource(const ComponentRecord& component) {
  Handle resource = nullptr;
  if (component.resourceType != 0)
    copyOwnResource(component, component.resourceType, component.resourceId, &resource);
  return resource;
}

ComponentRecord* findAliasTarget(const ComponentRecord& alias) {
  if (!(alias.originFlags & componentIsAlias)) return nullptr;
  // An alias in use stays with the target stored in its record, even if another component would
  // match by now. One that isn't in use is matched afresh at each call.
  if (alias.useCount > 0) return alias.aliasTarget;
  const Handle resource = copyOwnRecordResource(alias);
  if (!resource) return nullptr;
  const auto target = ComponentResource(bytesOf(resource)).aliasTarget();
  DestroyHandle(resource);
  ComponentRecord* const match = target ? findMatch(nullptr, *target) : nullptr;
  // A component of another type would take the requests for something else.
  const bool isForeign =
      match && alias.originFlags & componentFromDocument && match->type != alias.type;
  return isForeign ? nullptr : match;
}

}  // namespace lumenfold
