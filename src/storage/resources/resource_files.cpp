// Opening and closing resource files, and the chain that they form.

#include "storage/resources/resource_files.h"

#include <cstdio>
#include <string>

#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "platform/system/modules.h"
#include "storage/files/fork_lock.h"
#include "storage/files/forks.h"
#include "storage/resources/resource_converters.h"

namespace lumenfold {
namespace {

// Clients pass 0 for the library's own file, which mapOfResourceFile translates into its real
// reference; closing 0 goes through the whole chain. Closing 2 does nothing.
constexpr ResourceFileRef noFile = -1, libraryFile = 0, reservedFile = 2;

// Owns the whole chain: each map holds the next one, and the file opened last is on top.
std::unique_ptr<ResourceMap> topMap;

/// The library's own file once more, as one that clients may select and close.
ResourceFileRef moduleFile = noFile;

/// The resources that handles belong to.
std::unordered_map<Handle, ResourceRecord*> resourcesByHandle;

// ---- Opening -----------------------------------------------------------------------------------

/// Reads what asks to be there from the start. The last one's result counts.
ErrorCode preload(ResourceMap& map) {
  ErrorCode last = noError;
  map.forEach([&](ResourceRecord& record) {
    if (record.attributes & resourcePreload) last = loadResource(record, true);
  });
  return last;
}

ResourceFileRef openFile(const FileSpec& spec, FilePermission permission) {
  FileReference fork = noFile;
  if (const ErrorCode error = OpenFileSpecResourceFork(&spec, permission, &fork))
    return answerResource(error, noFile);
  std::unique_ptr<ResourceMap> map;
  if (const ErrorCode error = readResourceMap(fork, &map)) {
    // No map has taken over the fork yet, so it must be closed here.
    CloseFileRef(fork);
    return answerResource(error, noFile);
  }
  // The old top has to move into the new map before topMap is overwritten, or the chain would be
  // destroyed.
  map->next = std::move(topMap);
  topMap = std::move(map);
  globals().currentResourceFile = fork;
  // A failed preload is reported but doesn't close the file: the caller gets both the error and a
  // valid reference.
  return answerResource(globals().resourceLoad ? preload(*topMap) : noError, fork);
}

FileSpec makeSpec(std::int16_t volume, std::int32_t directory, ConstCountedText name) {
  FileSpec spec;
  spec.volume = volume;
  spec.directory = directory;
  spec.setPath(nameOf(name));
  return spec;
}

ResourceFileRef openResourceFileAt(std::int16_t volume, std::int32_t directory,
                                   ConstCountedText name, FilePermission permission) {
  return openFile(makeSpec(volume, directory, name), permission);
}

ResourceFileRef openResourceFileInDirectory(ConstCountedText name, std::int16_t volume,
                                            FilePermission permission) {
  return openResourceFileAt(volume, 0, name, permission);
}

ResourceFileRef openResourceFileByName(ConstCountedText name) {
  return openResourceFileAt(0, 0, name, FilePermission::whatIsAllowed);
}

ResourceFileRef openResourceFileFromSpec(const FileSpec* spec, FilePermission permission) {
  return spec ? openFile(*spec, permission) : answerResource(parameterError, noFile);
}

// ---- Creating ----------------------------------------------------------------------------------

/// Opens the fork to be filled, and first makes what is not there yet of file and fork.
ErrorCode openNewFork(const FileSpec& spec, FileReference* fork) {
  // Success means that the fork exists already, and falls to the last branch with noError;
  // createFile then decides by its length.
  const ErrorCode error = OpenFileSpecResourceFork(&spec, FilePermission::whatIsAllowed, fork);
  if (error == endOfFileError) {
    *fork = deferFork(spec.path());  // the file is there, only its fork isn't
    // Without a deferred fork, control goes on to open it once more, and that result counts.
    if (*fork != noFile) return noError;
  } else if (error == fileNotFoundError) {
    if (const ErrorCode failed = CreateFileFromSpec(&spec, 0, 0, 0)) return failed;
    if (const ErrorCode failed = createResourceForkFile(spec.path())) return failed;
  } else {
    return error;
  }
  return OpenFileSpecResourceFork(&spec, FilePermission::whatIsAllowed, fork);
}

ErrorCode createFile(const FileSpec& spec) {
  FileReference fork = noFile;
  if (const ErrorCode error = openNewFork(spec, &fork)) return error;
  std::int32_t length = 0;
  ErrorCode error = GetFileLength(fork, &length);
  // Resources that are already there are never overwritten: only a fork of length 0 gets the empty
  // map.
  if (!error && length != 0) error = fileExistsError;
  if (!error) error = writeFork(fork, 0, ResourceForkBuilder().finish(ResourceMap()));
  const ErrorCode closing = CloseFileRef(fork);
  // The file is closed in any case, but an earlier error matters more than that of closing.
  return error ? error : closing;
}

void createResourceFileAt(std::int16_t volume, std::int32_t directory, ConstCountedText name) {
  reportResourceError(createFile(makeSpec(volume, directory, name)));
}

void createResourceFileByName(ConstCountedText name) { createResourceFileAt(0, 0, name); }

void createResourceFileFromSpec(const FileSpec* spec, FourCharacterCode, FourCharacterCode,
                                std::int16_t) {
  reportResourceError(spec ? createFile(*spec) : parameterError);
}

// ---- Closing -----------------------------------------------------------------------------------

std::unique_ptr<ResourceMap> takeOutOfChain(const ResourceMap& map) {
  // Points at the owner of the map in question, be it topMap or the next of the map above, so that
  // both are unlinked alike. The map must be in the chain, as the loop has no other end.
  std::unique_ptr<ResourceMap>* link = &topMap;
  while (link->get() != &map) link = &(*link)->next;
  std::unique_ptr<ResourceMap> taken = std::move(*link);
  *link = std::move(taken->next);
  // The file below becomes the current one. When B is closed in a chain of C, B and A while it is
  // current, A takes its place; below the last there is none.
  if (globals().currentResourceFile == taken->file)
    globals().currentResourceFile = *link ? (*link)->file : noFile;
  return taken;
}

/// Closes the file even when its changes can't be written, so that a full disk doesn't keep it open
/// for ever; UpdateResourceFile tells beforehand.
ErrorCode closeMap(ResourceMap& map) {
  // Such a file counts as closed without an error. stopResourceManager clears the attribute first
  // to close it after all.
  if (map.attributes & resourceFileStaysOpen) return noError;
  const bool isChanged = map.attributes & resourceFileChanged;
  // Writing comes first, while the map is still in the chain and its fork and handles exist.
  const ErrorCode updating = isChanged ? updateResourceMap(map) : noError;
  const auto closed = takeOutOfChain(map);
  closed->forEach([](ResourceRecord& record) {
    const Handle handle = record.handle;
    if (!handle) return;
    // The handle leaves the table before it is destroyed, since the memory manager may give the
    // same one out again.
    setResourceHandle(record, nullptr);
    DestroyHandle(handle);
  });
  const ErrorCode closing = CloseFileRef(closed->file);
  return updating ? updating : closing;
}

/// From the top, so that the library's own file is the last.
ErrorCode closeEveryMap() {
  ErrorCode result = noError;
  for (ResourceMap* map = topMap.get(); map;) {
    // Fetched beforehand, as closeMap may destroy the map.
    ResourceMap* next = map->next.get();
    const ErrorCode error = closeMap(*map);
    if (!result) result = error;
    map = next;
  }
  return result;
}

void closeResourceFile(ResourceFileRef file) {
  // Returns without touching the last resource error.
  if (file == noFile || file == reservedFile) return;
  if (file == libraryFile) return reportResourceError(closeEveryMap());
  ResourceMap* map = mapOfResourceFile(file);
  reportResourceError(map ? closeMap(*map) : noResourceFileError);
}

// ---- Open files --------------------------------------------------------------------------------

/// While another program writes the file, other threads have their turn, and may close it.
void updateResourceFile(ResourceFileRef file) {
  std::optional<ForkLock> lock;
  if (const ResourceMap* map = mapOfResourceFile(file);
      map && map->attributes & resourceFileChanged) {
    // Its scope ends with this block, so waiting is over before the map is looked up again. The
    // lock lives on until the function returns, and so covers the writing.
    const WaitScope waits;
    lock.emplace(map->file);
  }
  // The pointer from above may be stale after the wait, so the file is looked up afresh.
  ResourceMap* const map = mapOfResourceFile(file);
  if (!map) return reportResourceError(noResourceFileError);
  reportResourceError(lock && lock->error() ? lock->error() : updateResourceMap(*map));
}

std::uint8_t getResourceFileAttributes(ResourceFileRef file) {
  const ResourceMap* map = mapOfResourceFile(file);
  return map ? answerResource(noError, map->attributes)
             : answerResource(noResourceFileError, std::uint8_t{0});
}

void setResourceFileAttributes(ResourceFileRef file, std::uint8_t attributes) {
  // Replaces the whole byte, including the bits for a changed file and one that stays open. An
  // unknown file is passed over, and noError is reported even then.
  if (ResourceMap* map = mapOfResourceFile(file)) map->attributes = attributes;
  reportResourceError(noError);
}

ErrorCode lastResourceError() { return globals().resourceError; }

ResourceFileRef currentResourceFileRef() { return globals().currentResourceFile; }

void selectResourceFile(ResourceFileRef file) {
  if (file == noFile) return;
  const ResourceMap* map = mapOfResourceFile(file);
  // Stores the map's own reference, so that a 0 from the client is not kept as the current file.
  if (map) globals().currentResourceFile = map->file;
  reportResourceError(map ? noError : noResourceFileError);
}

void setResourceLoadFlag(std::uint8_t load) { globals().resourceLoad = load; }

void resourceFileNoOp(Word) {}

constexpr Implementation operations[] = {
    implements<OpenResourceFileByName, openResourceFileByName>(),
    implements<OpenResourceFileInDirectory, openResourceFileInDirectory>(),
    implements<OpenResourceFileAt, openResourceFileAt>(),
    implements<OpenResourceFileFromSpec, openResourceFileFromSpec>(),
    implements<CreateResourceFileByName, createResourceFileByName>(),
    implements<CreateResourceFileAt, createResourceFileAt>(),
    implements<CreateResourceFileFromSpec, createResourceFileFromSpec>(),
    implements<CloseResourceFile, closeResourceFile>(),
    implements<UpdateResourceFile, updateResourceFile>(),
    implements<GetResourceFileAttributes, getResourceFileAttributes>(),
    implements<SetResourceFileAttributes, setResourceFileAttributes>(),
    implements<LastResourceError, lastResourceError>(),
    implements<CurrentResourceFileRef, currentResourceFileRef>(),
    implements<SelectResourceFile, selectResourceFile>(),
    implements<SetResourceLoadFlag, setResourceLoadFlag>(),
    implements<ResourceFileNoOp, resourceFileNoOp>(),
};
const OperationList resourceFileOperations{operations};

}  // namespace

// ---- For the other sources ---------------------------------------------------------------------

ErrorCode readResourceMap(FileReference fork, std::unique_ptr<ResourceMap>* out) {
  // The fork stays the caller's: it isn't closed here after an error.
  std::int32_t length = 0;
  if (const ErrorCode error = GetFileLength(fork, &length)) return error;
  std::uint8_t start[ResourceForkHeader::size];
  if (const ErrorCode error = readFork(fork, 0, start)) return error;
  const auto header = readResourceForkHeader(start, static_cast<std::uint32_t>(length));
  // A header or map that can't be understood gives the same error as a fork that is too short.
  if (!header) return endOfFileError;

  std::vector<std::uint8_t> bytes(header->mapLength);
  if (const ErrorCode error = readFork(fork, header->mapOffset, bytes)) return error;
  *out = ResourceMap::read(bytes);
  if (!*out) return endOfFileError;
  (*out)->header = *header;
  (*out)->file = fork;
  return noError;
}

ResourceMap* mapOfResourceFile(ResourceFileRef file) {
  // While the library's file isn't open this gives noFile, which matches no open map.
  if (file == libraryFile) file = globals().systemResourceFile;
  for (ResourceMap& map : ResourceMaps::fromTop(ResourceScope::chain))
    if (map.file == file) return &map;
  return nullptr;
}

/// Leaves the result of the thread's last operation alone, and a file that has been closed.
void ResourceSettingsScope::exchange() {
  // Trades the settings held for those in force, so a second call puts the first ones back. The
  // current file changes only if the one held is still open.
  LibraryGlobalBlock& block = globals();
  std::swap(load_, block.resourceLoad);
  const ResourceFileRef current = block.currentResourceFile;
  if (mapOfResourceFile(current_)) block.currentResourceFile = current_;
  current_ = current;
}

ResourceMap* currentResourceMap() { return mapOfResourceFile(globals().currentResourceFile); }

ResourceMaps ResourceMaps::fromTop(ResourceScope scope) {
  if (scope == ResourceScope::currentFile) return {currentResourceMap(), true};
  return {topMap.get(), false};
}

ResourceMaps ResourceMaps::fromCurrentFile(ResourceScope scope) {
  ResourceMap* current = currentResourceMap();
  if (scope == ResourceScope::currentFile) return {current, true};
  // With no current file the search starts at the top of the chain.
  return {current ? current : topMap.get(), false};
}

ResourceRecord* resourceOfHandle(Handle handle) {
  const auto found = handle ? resourcesByHandle.find(handle) : resourcesByHandle.end();
  return found == resourcesByHandle.end() ? nullptr : found->second;
}

void setResourceHandle(ResourceRecord& record, Handle handle) {
  // Beyond this line the old and the new handle differ. Erasing the old one's entry therefore
  // leaves owner valid, as an unordered map keeps its other elements in place.
  if (record.handle == handle) return;
  // A client that disposed a resource's handle itself may get it back from the memory manager.
  ResourceRecord** owner = handle ? &resourcesByHandle[handle] : nullptr;
  if (record.handle) {
    ClearHandleResourceFlag(record.handle);
    resourcesByHandle.erase(record.handle);
  }
  record.handle = handle;
  if (!handle) return;
  SetHandleResourceFlag(handle);
  // A record that still claims this handle loses it, so that two records never share one and
  // closing their files doesn't destroy it twice.
  if (*owner) (*owner)->handle = nullptr;
  *owner = &record;
}

void reportResourceError(ErrorCode error) { globals().resourceError = error; }

void startResourceManager() {
  LibraryGlobalBlock& block = globals();
  block.resourceLoad = 1;
  // Set before the first file is opened, so that lookups find nothing until then.
  block.systemResourceFile = block.currentResourceFile = noFile;
  const FileSpec library(platform::GetModuleFileNameA(platform::libraryModule()));
  // Opened first, this one lies at the bottom of the chain. The second opening lands above it and
  // becomes the current file.
  block.systemResourceFile = openFile(library, FilePermission::read);
  moduleFile = openFile(library, FilePermission::whatIsAllowed);
  if (moduleFile == noFile)
    std::fprintf(stderr,
                 "Lumenfold: %.*s holds no resources (error %d). Stripping the library removes "
                 "them: install it without --strip.\n",
                 library.name[0], reinterpret_cast<const char*>(library.name + 1),
                 block.resourceError);
}

ResourceFileRef moduleResourceFile() { return moduleFile; }

void stopResourceManager() {
  // Without this, closeMap would skip files marked to stay open, and they would remain in the
  // chain.
  for (ResourceMap& map : ResourceMaps::fromTop(ResourceScope::chain))
    map.attributes &= ~resourceFileStaysOpen;
  closeEveryMap();
  resourcesByHandle.clear();
  forgetInstalledConverters();
}

}  // namespace lumenfold
