// The Component Manager's state and what its files call of each other. All of it is used under the
// library lock, except for a call to an open instance.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/files.h>

#include <deque>
#include <span>
#include <unordered_map>
#include <vector>

namespace lumenfold {

// Both tables have their full length from the beginning, so that nothing in them moves while a call
// on another thread goes through it. The system gives memory only to the pages that are used.
inline constexpr int maximumComponents = 0x7FFF;
inline constexpr int maximumInstances = 0x8000;
extern ComponentRecord componentRecords[maximumComponents];
extern ComponentInstanceRecord componentInstances[maximumInstances];

/// ComponentRecord::stateFlags
inline constexpr std::uint8_t componentCaptured = 1;
inline constexpr std::uint8_t componentAutoVersion = 4;
inline constexpr std::uint8_t componentHasIconFamily = 8;
inline constexpr std::uint8_t componentWantsUnregister = 16;
inline constexpr std::uint8_t componentWasOpened = 32;
inline constexpr std::uint8_t componentVersionComparesFlags = 64;

/// ComponentRecord::originFlags
inline constexpr std::uint16_t componentFromResource = 16;
inline constexpr std::uint16_t componentIsAlias = 32;
inline constexpr std::uint16_t componentFromDocument = 64;

/// ComponentRecord::fileIndex, when it is not one of the file table
inline constexpr std::int16_t noComponentFile = -1;
inline constexpr std::int16_t registeredWithEntryPoint = -2;

/// ComponentRecord::library
inline constexpr Word codeInLibraryItself = -1;

/// A file that components were registered from. It is opened again when one of them needs it.
struct ComponentFileEntry {
  std::uint16_t useCount;  // 0 when free
  FileSpec fileSpec;
};

/// A purgeable copy of a resource of such a file.
struct CachedComponentResource {
  std::int16_t fileIndex, id;
  FourCharacterCode type;
  Handle data;
};

struct ComponentManager {
  bool started = false;
  std::uint32_t changeCount = 0;
  std::unordered_map<FourCharacterCode, std::uint32_t> typeChangeCounts;
  std::unordered_map<std::uint64_t, int> trustedCounts;  // by kindOf; without those of documents
  int recordCount = 0, slotCount = 0;
  int openInstanceCount = 0;
  ComponentRecord* first = nullptr;  // of the registered ones, in the order of a search
  ComponentRecord* firstFree = nullptr;
  std::vector<ComponentFileEntry> files;
  std::vector<CachedComponentResource> resourceCache;
  Word clientWord = 0;
};
extern ComponentManager componentManager;

void startComponentManager();
void stopComponentManager();

/// Starts the manager and registers the library's own components and those of extension files.
void startComponents();

// ---- Records (registry.cpp) --------------------------------------------------------------------

/// The component that a reference to it or to an instance of it names, or null.
ComponentRecord* findComponent(ComponentReference reference);
ComponentReference referenceOf(const ComponentRecord& component);

/// The first match behind a record, or the first of all for null.
ComponentRecord* findMatch(const ComponentRecord* after, const ComponentDescription& description);

/// A record without name, info and icon; null when there is no room.
ComponentRecord* registerRecord(const ComponentDescription& description, ComponentRoutine routine,
                                std::int16_t options, std::uint16_t originFlags = 0);
ErrorCode unregisterComponent(ComponentReference reference);
ErrorCode destroyComponent(ComponentReference reference);

// ---- Instances (instances.cpp) -----------------------------------------------------------------

ComponentInstanceRecord* findInstance(InstanceReference reference);
InstanceReference referenceOf(const ComponentInstanceRecord& instance);
std::int32_t closeInstance(InstanceReference reference);
ErrorCode growInstanceTable(int count);
void closeInstancesWithStorageIn(Word first, Word last);

// ---- Files, code and resources (component_files.cpp, component_resources.cpp) ------------------

/// The table's entry for the file that a resource is of, with one more use; -1 when there is none.
std::int16_t useFileOfResource(Handle resource);
void releaseFileEntry(std::int16_t index);
bool isKnownComponentFile(std::string_view path);

/// Counts a use, and for the first one finds the entry point of a component from a resource.
ErrorCode useCode(ComponentRecord& component);
void releaseCode(ComponentRecord& component);

/// The component that an alias stands for, or null.
ComponentRecord* findAliasTarget(const ComponentRecord& alias);

/// The component's 'thng' or 'thga' resource as a handle of the caller, or null.
Handle copyOwnRecordResource(const ComponentRecord& component);

/// A name, info or icon that lies in the component's file and is not loaded yet.
inline const Handle textNotLoaded = reinterpret_cast<Handle>(1);
inline bool isLoadedText(Handle text) { return text && text != textNotLoaded; }

}  // namespace lumenfold
