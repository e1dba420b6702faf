// The registry: records, the order they are searched in, and what finds and changes them.

#include <lumenfold/capabilities.h>

#include <algorithm>
#include <tuple>

#include "components/manager.h"
#include "frame/hooks.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {

// A component reference keeps its record's position in this array in its low 16 bits, so a record
// stays in its slot for as long as it is registered. Free records and registered ones are threaded
// through the same next field, so a record is in one of the two lists at a time.
constinit ComponentRecord componentRecords[maximumComponents] = {};
ComponentManager componentManager;

namespace {

ComponentManager& manager = componentManager;

constexpr std::int32_t managerVersion = 7;
constexpr std::int16_t memoryCleanupId = 2999;
constexpr Word thisProcess = 1;  // the owner of what is not registered globally

void countChange(FourCharacterCode type) {
  ++manager.changeCount;
  ++manager.typeChangeCounts[type];
}

// Hands the next count slots of the fixed array to the free list. They are pushed from the highest
// down, so the lowest is used first: with 32 records and a count of 8, slots 39 to 32 are pushed
// and 32 becomes the first free one.
ErrorCode growComponentTable(std::int16_t count) {
  // A refused count leaves the table as it was. A count of 0 passes and adds no record.
  if (count < 0 || manager.recordCount + count > maximumComponents) return memoryFullError;
  for (int i = count; i-- > 0;) {
    ComponentRecord& record = componentRecords[manager.recordCount + i];
    record.next = manager.firstFree;
    manager.firstFree = &record;
  }
  manager.recordCount += count;
  // A call takes any reference's index for an instance's first.
  if (manager.slotCount < manager.recordCount)
    growInstanceTable(manager.recordCount - manager.slotCount);
  return noError;
}

// ---- The order of a search ---------------------------------------------------------------------

/// Type, subtype and manufacturer; the type has room for one behind the last.
using SortKey = std::tuple<std::uint64_t, FourCharacterCode, FourCharacterCode>;

/// Puts a record before the first one that has this key or a greater one.
void insertRecord(ComponentRecord& record, const SortKey& key) {
  // Walks the links and not the records, so that insertion at the front or into an empty list
  // needs no case of its own. Since the walk stops at an equal key, a new record is found before
  // older ones with the same key.
  ComponentRecord** place = &manager.first;
  while (*place && SortKey((*place)->type, (*place)->subtype, (*place)->manufacturer) < key)
    place = &(*place)->next;
  record.next = *place;
  *place = &record;
}

// Answers false, and changes nothing, for a record that is not in the search order. The removed
// record's own next is left as it is, for the caller to overwrite.
bool removeRecord(ComponentRecord& record) {
  ComponentRecord** place = &manager.first;
  while (*place && *place != &record) place = &(*place)->next;
  if (!*place) return false;
  *place = record.next;
  return true;
}

/// Type and subtype as one key.
std::uint64_t kindOf(const ComponentRecord& record) {
  // The type is widened before the shift, because its upper half would otherwise be lost.
  // Registering, unregistering and hiding must all use this same key for trustedCounts.
  return std::uint64_t{record.type} << 32 | record.subtype;
}

bool isFromDocument(const ComponentRecord& record) {
  return record.originFlags & componentFromDocument;
}

/// What a document brings is never found in place of another component of its kind.
bool isHidden(const ComponentRecord& record) {
  // Hiding affects searches alone: findComponent still reaches a hidden record by its reference.
  // For a document's component it is the presence of the key that counts, not the number stored
  // under it.
  return record.stateFlags & componentCaptured ||
         (isFromDocument(record) && manager.trustedCounts.contains(kindOf(record)));
}

bool matches(const ComponentRecord& record, const ComponentDescription& wanted) {
  // Zero in a field of the description accepts anything. Flags are compared only where the mask
  // has a bit: record flags 0110 and wanted flags 0010 differ in 0100, which a mask of 0011
  // ignores, so they match.
  return (wanted.type == 0 || wanted.type == record.type) &&
         (wanted.subtype == 0 || wanted.subtype == record.subtype) &&
         (wanted.manufacturer == 0 || wanted.manufacturer == record.manufacturer) &&
         ((record.flags ^ wanted.flags) & wanted.flagsMask) == 0 && !isHidden(record);
}

// ---- Coming and going --------------------------------------------------------------------------

Handle copyText(Handle text) { return isLoadedText(text) ? newHandleCopy(text) : text; }

/// A name written as a literal "pName" becomes a counted text.
void countMarkedName(Handle name) {
  // An empty text has no first byte to look at.
  if (!isLoadedText(name) || GetHandleLength(name) == 0) return;
  auto* bytes = static_cast<std::uint8_t*>(*name);
  // Changes the caller's own text, in place. The five bytes of "pName" become the count 4 followed
  // by "Name".
  if (bytes[0] == 'p') bytes[0] = static_cast<std::uint8_t>(GetHandleLength(name) - 1);
}

ComponentReference registerComponentEntry(const ComponentDescription* description,
                                          ComponentRoutine routine, std::int16_t options,
                                          Handle name, Handle info, Handle icon) {
  // A missing description and a registration that is refused both end in the answer 0.
  ComponentRecord* record = description ? registerRecord(*description, routine, options) : nullptr;
  if (!record) return 0;
  // Comes after the registration, so that a refused one leaves the caller's name alone, and before
  // the copy, so that the record gets the counted form.
  countMarkedName(name);
  // The record owns these copies until freeRecord destroys them. A handle that holds no loaded
  // text is stored as it was given, and freeRecord doesn't destroy it.
  record->name = copyText(name);
  record->info = copyText(info);
  record->icon = copyText(icon);
  return referenceOf(*record);
}

/// Back to the free ones, under the next generation.
void freeRecord(ComponentRecord& record) {
  // The record must have left the search order first, since its next field is about to link it
  // into the free list.
  for (const Handle text : {record.name, record.info, record.icon})
    if (isLoadedText(text)) DestroyHandle(text);
  releaseFileEntry(record.fileIndex);
  delete[] record.entryName;
  // Generations run from 1 to 127 and then start again at 1: 5 gives 6, and 127 gives 1.
  // References to the slot's last occupant stop matching, and 0 is never given out, which
  // findComponent relies on.
  const int generation = record.generation % 127 + 1;
  record = {.generation = static_cast<std::uint8_t>(generation),
            .fileIndex = registeredWithEntryPoint,
            .next = manager.firstFree};
  manager.firstFree = &record;
}

}  // namespace

// The generation lies above the 16 bits of the index: slot 5 in generation 2 gives 0x20005.
ComponentReference referenceOf(const ComponentRecord& component) {
  const auto index = static_cast<ComponentReference>(&component - componentRecords);
  return component.generation << 16 | index;
}

// Takes a component's reference or an instance's, and answers the component's record for both.
// What is built on it therefore accepts instances as well.
ComponentRecord* findComponent(ComponentReference reference) {
  const int generation = reference >> 16, index = reference & 0xFFFF;
  // Refuses 0 and negative references before they can match a slot that was never used, whose
  // generation is 0.
  if (generation <= 0) return nullptr;
  if (index < manager.recordCount && componentRecords[index].generation == generation)
    return &componentRecords[index];
  const ComponentInstanceRecord* instance = findInstance(reference);
  return instance ? instance->component : nullptr;
}

// Starts behind the given record, or at the front for null, so that passing each result back in
// visits all matches in search order.
ComponentRecord* findMatch(const ComponentRecord* after, const ComponentDescription& description) {
  ComponentRecord* record = after ? after->next : manager.first;
  while (record && !matches(*record, description)) record = record->next;
  return record;
}

ComponentRecord* registerRecord(const ComponentDescription& description, ComponentRoutine routine,
                                std::int16_t options, std::uint16_t originFlags) {
  // A document can't use up the table.
  const bool mayGrow =
      !(originFlags & componentFromDocument) || manager.recordCount < maximumComponents / 2;
  // Free slots go to anyone, but once they run out a document may add more only while the table is
  // under half its maximum. The table grows by 8 at a time.
  if (!manager.firstFree && (!mayGrow || growComponentTable(8) != noError)) return nullptr;
  ComponentRecord& record = *manager.firstFree;
  // The free list must move on before the assignment below, which clears the record's next.
  manager.firstFree = record.next;
  // All fields that aren't named go back to their defaults. A slot's first use raises its
  // generation from 0 to 1, while a reused slot keeps the one that freeRecord chose.
  record = {.entryPoint = routine,
            .type = description.type,
            .subtype = description.subtype,
            .manufacturer = description.manufacturer,
            .flags = description.flags,
            .generation = std::max(record.generation, std::uint8_t{1}),
            .fileIndex = registeredWithEntryPoint,
            .owner = options & registerGlobally ? 0 : thisProcess,
            .originFlags = originFlags};
  // From the first such registration of a kind, isHidden keeps documents' components of that kind
  // out of searches.
  if (!isFromDocument(record)) ++manager.trustedCounts[kindOf(record)];
  // With this option the key is the type plus one, which lies behind all records of the type,
  // whatever their subtype. Otherwise the record goes in front of its equals.
  if (options & registerAfterExisting)
    insertRecord(record, {std::uint64_t{record.type} + 1, 0, 0});
  else
    insertRecord(record, {record.type, record.subtype, record.manufacturer});
  countChange(record.type);
  return &record;
}

ErrorCode unregisterComponent(ComponentReference reference) {
  ComponentRecord* record = findComponent(reference);
  if (!record) return badComponentError;
  if (record->useCount > 0) return componentInUseError;
  // Only a component that wants the request and has been opened is asked.
  constexpr int asksBefore = componentWantsUnregister | componentWasOpened;
  if ((record->stateFlags & asksBefore) == asksBefore) {
    record->stateFlags &= ~componentWantsUnregister;  // asked once, whatever the component does
    UnregisterRequest(referenceOf(*record));
    // The component's code has run in between and may have opened an instance.
    if (record->useCount > 0) return componentInUseError;
  }
  // A reference can also lead to a record that isn't in the search order. It is refused here,
  // before any count or text is touched.
  if (!removeRecord(*record)) return badComponentError;
  // Kept because freeRecord wipes the record before the change is counted.
  const FourCharacterCode type = record->type;
  // The entry has to go when it reaches 0, since isHidden only asks whether there is one. Left
  // behind, it would keep documents' components of this kind hidden.
  if (!isFromDocument(*record) && --manager.trustedCounts[kindOf(*record)] == 0)
    manager.trustedCounts.erase(kindOf(*record));
  freeRecord(*record);
  countChange(type);
  return noError;
}

ErrorCode destroyComponent(ComponentReference reference) {
  ComponentRecord* record = findComponent(reference);
  if (!record) return badComponentError;
  // An alias's instance uses the component that the alias stands for.
  const auto uses = [record](const ComponentInstanceRecord& instance) {
    // A slot without a component is not in use, and must be ruled out before its alias is looked
    // at.
    return instance.component &&
           (instance.component == record || instance.component->aliasTarget == record);
  };
  for (int i = 0; i < manager.slotCount && record->useCount > 0; ++i) {
    if (!uses(componentInstances[i])) continue;
    const InstanceReference instance = referenceOf(componentInstances[i]);
    // The hook hears of the instance while it is still open.
    if (hooks::instanceGoes) hooks::instanceGoes(instance);
    closeInstance(instance);
  }
  // Drops whatever count is left, so that unregisterComponent doesn't refuse at once. It can still
  // answer componentInUseError if the component opens an instance when it is asked.
  record->useCount = 0;
  // The reference is made anew, because the one passed in may have been that of an instance closed
  // above.
  return unregisterComponent(referenceOf(*record));
}

void startComponentManager() {
  registerMemoryCleanupProc(closeInstancesWithStorageIn, memoryCleanupId);
  // Only the first start adds records; a repeated one would otherwise take another 32 slots.
  if (!manager.started) growComponentTable(32);
  manager.started = true;
  SetCapability("cpnt"_4cc, managerVersion);
}

// A component that opens an instance when asked to go survives one round of the loop. The
// request's flag is cleared by then, so the next round finds nothing to ask.
void stopComponentManager() {
  unregisterMemoryCleanupProc(closeInstancesWithStorageIn);
  while (manager.first) destroyComponent(referenceOf(*manager.first));
  // The counts in the manager limit both fills, so it is reset last.
  std::fill_n(componentRecords, manager.recordCount, ComponentRecord{});
  std::fill_n(componentInstances, manager.slotCount, ComponentInstanceRecord{});
  manager = {};
}

namespace {

void initComponentManager(Word* unused) {
  if (unused) *unused = 0;
  startComponentManager();
}

std::int32_t getComponentManagerVersion() { return managerVersion; }

std::int32_t countMatchingComponents(const ComponentDescription* description) {
  std::int32_t count = 0;
  if (!description) return count;
  for (auto* match = findMatch(nullptr, *description); match;
       match = findMatch(match, *description))
    ++count;
  return count;
}

ComponentReference findNextMatchingComponent(ComponentReference after,
                                             const ComponentDescription* description) {
  if (!description) return 0;
  // An earlier reference of 0, or one that finds no record, starts the search at the front.
  const ComponentRecord* match = findMatch(findComponent(after), *description);
  return match ? referenceOf(*match) : 0;
}

ErrorCode getComponentDescription(ComponentReference reference, ComponentDescription* description,
                                  Handle name, Handle info, Handle icon) {
  const ComponentRecord* record = findComponent(reference);
  if (!record) return badComponentError;
  if (description)
    *description = {record->type, record->subtype, record->manufacturer, record->flags,
                    static_cast<std::uint32_t>(referenceOf(*record))};
  // The texts are loaded only if the caller passes a handle for at least one of them.
  return name || info || icon ? LoadComponentInfoTexts(reference, name, info, icon) : noError;
}

// Hides a component from searches and answers its reference, through which it can still be
// reached. The capturing component only has to exist and isn't recorded. A component that is
// captured already gives 0.
ComponentReference captureComponentEntry(ComponentReference reference,
                                         ComponentReference capturing) {
  ComponentRecord* record = findComponent(reference);
  if (!record || !findComponent(capturing)) return badComponentError;
  if (record->stateFlags & componentCaptured) return 0;
  record->stateFlags |= componentCaptured;
  countChange(record->type);
  return referenceOf(*record);
}

ErrorCode uncaptureComponentEntry(ComponentReference reference) {
  ComponentRecord* record = findComponent(reference);
  if (!record) return badComponentError;
  if (!(record->stateFlags & componentCaptured)) return componentNotCapturedError;
  record->stateFlags &= ~componentCaptured;
  countChange(record->type);
  return noError;
}

ErrorCode setDefaultComponentEntry(ComponentReference reference, std::int16_t flags) {
  ComponentRecord* record = findComponent(reference);
  // The record is taken out within the condition, and goes back in below under another key.
  if (!record || !removeRecord(*record)) return badComponentError;
  // A zero in the key sorts ahead of real codes. With both flags the record comes before all
  // others of its type, and with the manufacturer's alone before those of its type and subtype.
  // The record's own fields stay the same; only its place changes.
  insertRecord(*record, {record->type, flags & defaultForAnySubtype ? 0 : record->subtype,
                         flags & defaultForAnyManufacturer ? 0 : record->manufacturer});
  return noError;
}

std::uint32_t getRegistryChangeCount() { return manager.changeCount; }

std::uint32_t lookUpRegistryPair(FourCharacterCode type) {
  // Looks without the index operator, which would add an entry for each unknown type that is asked
  // about.
  const auto found = manager.typeChangeCounts.find(type);
  return found == manager.typeChangeCounts.end() ? 0 : found->second;
}

Word getComponentRecordWord(ComponentReference reference) {
  const ComponentRecord* record = findComponent(reference);
  return record ? record->userWord : 0;
}

void setComponentRecordWord(ComponentReference reference, Word word) {
  if (ComponentRecord* record = findComponent(reference)) record->userWord = word;
}

std::int32_t getComponentOpenCount(ComponentReference reference) {
  const ComponentRecord* record = findComponent(reference);
  return record ? record->useCount : 0;
}

void setManagerGlobalWord(Word word) { manager.clientWord = word; }
Word getManagerGlobalWord() { return manager.clientWord; }

ErrorCode unsupportedReturnsMemFull(Word, Word* word) {
  if (word) *word = 0;
  return memoryFullError;
}

// Ties each public operation to the function that performs it. Several of these functions are also
// called directly within the library, so a change to one shows in both places.
constexpr Implementation operations[] = {
    implements<RegisterComponentEntry, registerComponentEntry>(),
    implements<UnregisterComponentEntry, unregisterComponent>(),
    implements<DestroyComponentEntry, destroyComponent>(),
    implements<CountMatchingComponents, countMatchingComponents>(),
    implements<FindNextMatchingComponent, findNextMatchingComponent>(),
    implements<GetComponentDescription, getComponentDescription>(),
    implements<CaptureComponentEntry, captureComponentEntry>(),
    implements<UncaptureComponentEntry, uncaptureComponentEntry>(),
    implements<SetDefaultComponentEntry, setDefaultComponentEntry>(),
    implements<GetRegistryChangeCount, getRegistryChangeCount>(),
    implements<LookUpRegistryPair, lookUpRegistryPair>(),
    implements<GetComponentRecordWord, getComponentRecordWord>(),
    implements<SetComponentRecordWord, setComponentRecordWord>(),
    implements<GetComponentOpenCount, getComponentOpenCount>(),
    implements<InitComponentManager, initComponentManager>(),
    implements<GetComponentManagerVersion, getComponentManagerVersion>(),
    implements<ResolveComponentReference, findComponent>(),
    implements<GrowComponentTable, growComponentTable>(),
    implements<SetManagerGlobalWord, setManagerGlobalWord>(),
    implements<GetManagerGlobalWord, getManagerGlobalWord>(),
    implements<UnsupportedReturnsMemFull, unsupportedReturnsMemFull>(),
};
const OperationList registryOperations{operations};

}  // namespace
}  // namespace lumenfold
