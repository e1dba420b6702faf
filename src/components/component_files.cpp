// The files that components come from, and the code in them.

#include <lumenfold/resources.h>

#include <algorithm>

#include "components/manager.h"
#include "frame/globals.h"
#include "frame/operations.h"
#include "frame/text.h"
#include "platform/system/modules.h"

namespace lumenfold {
namespace {

ComponentManager& manager = componentManager;

// ---- The file table ----------------------------------------------------------------------------

// Paths go by their lengths: CountedStringsEqual would take one of 112 characters for a literal.
bool namesSameFile(const FileSpec& a, const FileSpec& b) {
  return a.volume == b.volume && a.directory == b.directory &&
         equalsIgnoringCase(a.path(), b.path());
}

// Only entries in use are compared: releaseFileEntry leaves the old path in an entry whose count
// has reached 0, and that must not match any more.
ComponentFileEntry* findFileEntry(const FileSpec& file) {
  for (ComponentFileEntry& entry : manager.files)
    if (entry.useCount > 0 && namesSameFile(entry.fileSpec, file)) return &entry;
  return nullptr;
}

// Takes one use of the file's entry, which releaseFileEntry gives back. Components refer to
// entries by index, so a freed one stays in its place and is filled again with the next new file.
std::int16_t useFile(const FileSpec& file) {
  auto& files = manager.files;
  ComponentFileEntry* entry = findFileEntry(file);
  if (!entry) {
    const auto free = std::find_if(files.begin(), files.end(), [](const ComponentFileEntry& each) {
      return each.useCount == 0;
    });
    if (free == files.end() && files.size() == maximumComponents) return noComponentFile;
    entry = free == files.end() ? &files.emplace_back() : &*free;
    entry->fileSpec = file;
  }
  ++entry->useCount;
  return static_cast<std::int16_t>(entry - files.data());
}

// ---- Code --------------------------------------------------------------------------------------

struct LoadedCode {
  Word library;
  ComponentRoutine entryPoint;
};

/// By its entry point's name, from the library itself or from the file at a path. Loading a file
/// runs code in it, so one without a name, such as an alias's, stays untouched.
ErrorCode loadEntryPoint(const char* path, const char* name, LoadedCode& out) {
  if (!name) return componentEntryNotFoundError;
  const platform::HMODULE module = path ? platform::LoadLibraryA(path) : platform::libraryModule();
  if (!module) return componentCodeNotLoadedError;
  const auto entryPoint =
      reinterpret_cast<ComponentRoutine>(platform::GetProcAddress(module, name));
  if (!entryPoint) {
    // Only a module that was loaded here is given back; the library's own was not loaded by this
    // function.
    if (path) platform::FreeLibrary(module);
    return componentEntryNotFoundError;
  }
  out = {path ? toWord(module) : codeInLibraryItself, entryPoint};
  return noError;
}

/// The path of a component's code; empty when it is in the library itself.
std::string codePathOf(const ComponentRecord& component) {
  if (component.fileIndex < 0) return {};
  const FileSpec& file = manager.files[static_cast<std::size_t>(component.fileIndex)].fileSpec;
  // The library's own path is asked for once, at the first call that gets here. A component in
  // that file gives an empty path, so useCode passes null and no module is loaded for it.
  static const FileSpec own(platform::GetModuleFileNameA(platform::libraryModule()));
  return equalsIgnoringCase(file.path(), own.path()) ? std::string() : std::string(file.path());
}

ErrorCode loadComponentCode(ComponentReference reference, ComponentRecord** record,
                            ComponentRoutine* entryPoint, Word* unused) {
  if (unused) *unused = 0;
  ComponentRecord* component = findComponent(reference);
  const ErrorCode error = component ? useCode(*component) : badComponentError;
  if (record) *record = error == noError ? component : nullptr;
  // The entry point is handed out even after an error: useCode has then set it to null. For an
  // unknown reference it isn't written at all, so callers must go by the error.
  if (entryPoint && component) *entryPoint = component->entryPoint;
  return error;
}

ErrorCode releaseComponentCode(ComponentReference reference) {
  ComponentRecord* component = findComponent(reference);
  if (!component) return badComponentError;
  releaseCode(*component);
  return noError;
}

constexpr Implementation operations[] = {
    implements<LoadComponentCode, loadComponentCode>(),
    implements<ReleaseComponentCode, releaseComponentCode>(),
};
const OperationList codeOperations{operations};

}  // namespace

std::int16_t useFileOfResource(Handle resource) {
  ResourceFileRef file = ResourceHomeFileRef(resource);
  // A home file of 0 stands for the system's resource file here; a negative one leaves nothing to
  // ask about and ends in noComponentFile.
  if (file == 0) file = globals().systemResourceFile;
  CountedString path;
  FileParamBlock block;
  block.file = file;
  block.name = path;
  if (file < 0 || GetOpenFileInfoByParamBlock(&block) != noError) return noComponentFile;
  return useFile(FileSpec(path.view()));
}

void releaseFileEntry(std::int16_t index) {
  if (index < 0 || static_cast<std::size_t>(index) >= manager.files.size()) return;
  if (--manager.files[static_cast<std::size_t>(index)].useCount > 0) return;
  // With its last use gone the index is free for another file. Copies cached under it must go too,
  // or copyCachedResource would answer requests for the new file with the old one's data.
  std::erase_if(manager.resourceCache, [index](const CachedComponentResource& cached) {
    if (cached.fileIndex != index) return false;
    DestroyHandle(cached.data);
    return true;
  });
}

bool isKnownComponentFile(std::string_view path) {
  return findFileEntry(FileSpec(path)) != nullptr;
}

ErrorCode useCode(ComponentRecord& component) {
  // Code is loaded for the first use only; later ones just count. A component registered with its
  // entry point has nothing to load.
  if (component.fileIndex != registeredWithEntryPoint && component.useCount == 0) {
    LoadedCode code = {};
    const std::string path = codePathOf(component);
    const ErrorCode error =
        loadEntryPoint(path.empty() ? nullptr : path.c_str(), component.entryName, code);
    // Both are stored even on failure, when they are 0 and null, so no stale entry point stays
    // behind. The count isn't raised then, and no release is due.
    component.library = code.library;
    component.entryPoint = code.entryPoint;
    if (error != noError) return error;
  }
  ++component.useCount;
  return noError;
}

void releaseCode(ComponentRecord& component) {
  if (component.useCount == 0 || --component.useCount > 0) return;
  if (!(component.originFlags & componentFromResource)) return;
  // codeInLibraryItself marks code that loadEntryPoint found without loading a module, so there is
  // none to free.
  if (component.library != codeInLibraryItself)
    platform::FreeLibrary(fromWord<platform::HMODULE>(component.library));
  component.library = 0;
  component.entryPoint = nullptr;
}

}  // namespace lumenfold
