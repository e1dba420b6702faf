// Registering components that resources describe: one, all of a file, and those of the extension
// files beside the application and the library.

#include <lumenfold/capabilities.h>
#include <lumenfold/resources.h>

#include <algorithm>
#include <memory>

#include "components/component_records.h"
#include "components/manager.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "platform/system/files.h"
#include "platform/system/modules.h"
#include "storage/files/fork_conventions.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode thing = "thng"_4cc, alias = "thga"_4cc, thingList = "thn#"_4cc;

/// An option byte with this bit registers without an entry in the file table.
constexpr std::int16_t withoutFile = 0x80;

std::optional<std::int16_t> platformNumber() {
  std::int32_t number;
  if (GetCapability("sysa"_4cc, &number) != noError) return {};
  return static_cast<std::int16_t>(number);
}

std::optional<PlatformEntry> platformEntryOf(const ComponentResource& resource) {
  const auto platform = platformNumber();
  return platform ? resource.entryFor(*platform) : std::nullopt;
}

std::int16_t getComponentPlatformEntry(Handle resource, ComponentDescription* description,
                                       ComponentCodeSpec* code) {
  const ComponentResource stored(bytesOf(resource));
  if (description) *description = stored.description();
  if (code) *code = stored.code();
  const auto entry = platformEntryOf(stored);
  if (!entry) return 0;
  if (description) description->flags = entry->flags;
  if (code) *code = entry->entryName;
  return *platformNumber();
}

// ---- One component -----------------------------------------------------------------------------

/// The entry point's name in a resource of the current file; null when it is missing or empty.
std::unique_ptr<char[]> loadEntryName(const ComponentCodeSpec& from) {
  const Handle resource = LoadResourceByIdInCurrentFile(from.type, from.id);
  const auto text = bytesOf(resource);
  std::unique_ptr<char[]> name;
  if (!text.empty() && text[0] != 0) {
    name = std::make_unique<char[]>(text.size() + 1);  // the stored final 0 may be missing
    std::memcpy(name.get(), text.data(), text.size());
  }
  if (resource) FreeResourceHandle(resource);
  return name;
}

std::uint8_t stateFlagsOf(const ThingExtension& extension) {
  std::uint8_t state = 0;
  if (extension.registrationFlags & thingHasAutoVersion) {
    state |= componentAutoVersion;
    if (extension.registrationFlags & thingVersionComparesFlags)
      state |= componentVersionComparesFlags;
  }
  if (extension.registrationFlags & thingWantsUnregister) state |= componentWantsUnregister;
  if (extension.iconFamily != 0) state |= componentHasIconFamily;
  return state;
}

/// An alias that a document brought never stands for, or against, what somebody else registers.
bool describeSameComponent(const ComponentRecord& a, const ComponentRecord& b) {
  return a.type == b.type && a.subtype == b.subtype && a.manufacturer == b.manufacturer &&
         a.owner == b.owner && !((a.originFlags ^ b.originFlags) & componentFromDocument);
}

bool isDuplicate(const ComponentRecord& component) {
  for (const auto* each = componentManager.first; each; each = each->next)
    if (each != &component && describeSameComponent(*each, component) &&
        each->flags == component.flags && each->resourceId == component.resourceId)
      return true;
  return false;
}

/// From the component's record resource or, when that has none, from the component.
std::int32_t versionOf(const ComponentRecord& component) {
  std::int32_t version = 0;
  if (component.resourceType == thing) {
    const Handle resource = copyOwnRecordResource(component);
    version = ComponentResource(bytesOf(resource)).extension().version;
    if (resource) DestroyHandle(resource);
  }
  return version != 0 ? version : std::max(0, VersionRequest(referenceOf(component)));
}

/// Another registration of the component, when one of the two wants only the newest to stay.
const ComponentRecord* findOtherVersion(const ComponentRecord& component) {
  for (const auto* other = componentManager.first; other; other = other->next) {
    if (other == &component || !describeSameComponent(*other, component)) continue;
    const int state = other->stateFlags | component.stateFlags;
    const bool sameFlags =
        !(state & componentVersionComparesFlags) || other->flags == component.flags;
    if (state & componentAutoVersion && sameFlags) return other;
  }
  return nullptr;
}

/// Ends older registrations of the component; false when there is one that is as new.
bool replacesOlderVersions(const ComponentRecord& component, std::int32_t version) {
  while (const ComponentRecord* other = findOtherVersion(component)) {
    if (version == 0) version = versionOf(component);
    if (version <= versionOf(*other)) return false;
    if (destroyComponent(referenceOf(*other)) != noError) return false;
  }
  return true;
}

/// What the resource tells of a component beyond its description. Texts are loaded when asked for.
void fillRecord(ComponentRecord& component, const ComponentResource& stored, FourCharacterCode type,
                std::int16_t id) {
  const auto asText = [](const ComponentCodeSpec& text) {
    return text.type != 0 ? textNotLoaded : nullptr;
  };
  component.name = asText(stored.name());
  component.info = asText(stored.info());
  component.icon = asText(stored.icon());
  component.stateFlags = type == thing ? stateFlagsOf(stored.extension()) : 0;
  component.resourceType = type;
  component.resourceId = id;
}

/// Only a document's components are registered without its code.
std::uint16_t originOf(FourCharacterCode type, std::int16_t options) {
  if (type == thing) return componentFromResource;
  return options & registerAliasesOnly ? componentIsAlias | componentFromDocument
                                       : componentIsAlias;
}

ComponentReference registerComponentFromResource(Handle resource, std::int16_t options) {
  std::int16_t id = 0;
  FourCharacterCode type = 0;
  GetResourceIdTypeAndName(resource, &id, &type, nullptr);
  if (LastResourceError() != noError || (type != thing && type != alias)) return 0;

  const auto data = bytesOf(resource);
  const std::vector<std::uint8_t> copy(data.begin(), data.end());
  const ComponentResource stored(copy);
  ComponentDescription description = stored.description();
  std::unique_ptr<char[]> entryName;
  if (type == thing) {
    const auto entry = platformEntryOf(stored);
    if (!entry) return wrongPlatformError;
    description.flags = entry->flags;
    if (entry->entryName.id != -1 && !(entryName = loadEntryName(entry->entryName))) return 0;
  } else if (!stored.aliasTarget()) {
    return 0;
  }
  std::int16_t file = noComponentFile;
  if (!(options & withoutFile) && (file = useFileOfResource(resource)) == noComponentFile) return 0;

  ComponentRecord* component =
      registerRecord(description, nullptr, options, originOf(type, options));
  if (!component) {
    releaseFileEntry(file);
    return 0;
  }
  fillRecord(*component, stored, type, id);
  component->fileIndex = file;
  component->entryName = entryName.release();

  const ComponentReference reference = referenceOf(*component);
  const std::int32_t version = type == thing ? stored.extension().version : 0;
  const bool refused = (options & registerWithoutDuplicates && isDuplicate(*component)) ||
                       (description.flags & wantsRegisterRequest && RegisterRequest(reference)) ||
                       !replacesOlderVersions(*component, version);
  if (!refused) return reference;
  unregisterComponent(reference);
  return 0;
}

// ---- A file's components -----------------------------------------------------------------------

/// Loads the resources of a type that the current file holds and calls `visit` with each.
template <typename Visit>
void forEachResource(FourCharacterCode type, Visit visit) {
  const std::int16_t count = CountResourcesOfTypeInCurrentFile(type);
  for (std::int16_t index = 1; index <= count; ++index)
    if (const Handle resource = LoadIndexedResourceInCurrentFile(type, index)) visit(resource);
}

std::int32_t registerCurrentFile(std::int16_t options) {
  std::int32_t count = 0;
  const auto add = [&](Handle resource) {
    if (registerComponentFromResource(resource, options) != 0) ++count;
  };
  if (!(options & registerAliasesOnly)) {
    std::vector<ComponentCodeSpec> listed;
    forEachResource(thingList, [&](Handle list) {
      const auto things = readThingList(bytesOf(list));
      listed.insert(listed.end(), things.begin(), things.end());
    });
    for (const ComponentCodeSpec& each : listed)
      if (const Handle resource = LoadResourceByIdInCurrentFile(each.type, each.id)) add(resource);
    forEachResource(thing, [&](Handle resource) {
      std::int16_t id = 0;
      GetResourceIdTypeAndName(resource, &id, nullptr, nullptr);
      const bool isListed = std::any_of(listed.begin(), listed.end(), [id](const auto& each) {
        return each.type == thing && each.id == id;
      });
      if (!isListed) add(resource);
    });
  }
  forEachResource(alias, add);
  return count;
}

std::int32_t registerComponentResourceFile(ResourceFileRef file, std::int16_t options) {
  const ResourceSettingsScope before;
  SetResourceLoadFlag(1);
  SelectResourceFile(file);
  const ErrorCode error = LastResourceError();
  return error == noError ? registerCurrentFile(options) : error;
}

// ---- Extension files ---------------------------------------------------------------------------

void scanExtensionFolder(std::string_view folder) {
  for (const std::string& name : platform::FindFiles(folder, "*.LFX")) {
    const std::string path = std::string(folder) + name;
    if (path.size() > longestPath || isKnownComponentFile(path)) continue;
    const ResourceFileRef file = OpenResourceFileByName(CountedString(path));
    if (file <= 0) continue;
    registerComponentResourceFile(file, registerGlobally);
    CloseResourceFile(file);
  }
}

void registerExtensionFiles() {
  const ResourceSettingsScope before;
  const std::string application = platform::GetModuleFileNameA(nullptr);
  const std::string library = platform::GetModuleFileNameA(platform::libraryModule());
  scanExtensionFolder(folderOf(application));
  if (folderOf(library) != folderOf(application)) scanExtensionFolder(folderOf(library));
}

constexpr Implementation operations[] = {
    implements<RegisterComponentFromResource, registerComponentFromResource>(),
    implements<RegisterComponentResourceFile, registerComponentResourceFile>(),
    implements<RegisterExtensionFiles, registerExtensionFiles>(),
    implements<GetComponentPlatformEntry, getComponentPlatformEntry>(),
};
const OperationList registrationOperations{operations};

}  // namespace

void startComponents() {
  startComponentManager();
  RegisterComponentResourceFile(CurrentResourceFileRef(), registerGlobally);  // the library's own
  RegisterExtensionFiles();
}

}  // namespace lumenfold
